// Selects the points in a ball. A cell of the octree is taken whole when its farthest corner is in the ball, and passed
// over when its nearest point isn't.
#include "kyl/partition/selection/shape/SelPrcSph.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

using Octree3D::VoxOctree3D;

namespace {

// The ball is closed.
template <class Ball>
SelProc_VoxSelectedOutput JudgeCell(const Ball& ball, const VoxOcExplo3D& cell) {
    // For a ball of radius 5 around the origin, a cell of side 2 centred at (4, 0, 0) has its
    // nearest point at square distance 9 and its farthest corner (5, 1, 1) at 27, so it is
    // explored. Centred at (3, 0, 0), the corner (4, 1, 1) is at 18, within 25, and the cell is
    // taken whole.
    const double half = cell.size * 0.5;
    if (!(SquareDistPtCube(ball.m_Center, half, cell.centre) <= ball.m_SqRadius)) return SelProc_VoxAllOut;
    return SquareDistPtFarCorner(ball.m_Center, half, cell.centre) <= ball.m_SqRadius ? SelProc_VoxAllIn
                                                                                      : SelProc_VoxExplore;
}

// Small means below a tenth of the box's diagonal: for a diagonal of 100, a radius of 9 is small
// and one of 10 isn't.
bool IsSmallBeside(double radius, const GPointDouble& lower, const GPointDouble& upper) {
    return (upper - lower).Length() / 10.0 > radius;
}

}  // namespace

// ---- All points

SelPrcSph::SelPrcSph(double radius, const GPointDouble& center, bool useStoredCoordinates)
    : m_UseStoredCoordinates(useStoredCoordinates) {
    Init(radius, center);
}

// Sets the radius and its square together. The tests of cells and points use the square alone, so
// a change to m_Radius by itself would leave them at the old size.
void SelPrcSph::Init(double radius, const GPointDouble& center) {
    m_Center = center;
    m_Radius = radius;
    m_SqRadius = radius * radius;
}

int SelPrcSph::ShouldSelLstBeSmaller(const GPointDouble& lower, const GPointDouble& upper) const {
    return IsSmallBeside(m_Radius, lower, upper);
}

SelProc_VoxSelectedOutput SelPrcSph::VoxSelected(VoxOcExplo3D* cell) const { return JudgeCell(*this, *cell); }

SelProc_CompSelectedOutput SelPrcSph::CompSelected(void* point, const GCloudSubset* subset,
                                                   SelectedComp* current) const {
    // Null in place of the subset leaves its frame out of the test, so the centre must then be
    // given in that frame. The record keeps the real subset.
    const double square = (WorldPoint(point, m_UseStoredCoordinates ? nullptr : subset) - m_Center).SquareLength();
    if (current) *current = {point, square, subset};
    return square <= m_SqRadius ? SelProc_CompIn : SelProc_CompOut;
}

// ---- One of each leaf

SelPrcSph2::SelPrcSph2(double radius, const GPointDouble& center)
    : m_Center(center), m_Radius(radius), m_SqRadius(radius * radius) {}

SelProc_VoxSelectedOutput SelPrcSph2::VoxSelected(VoxOcExplo3D* cell) {
    const auto answer = JudgeCell(*this, *cell);
    // From here on even a cell wholly inside is explored, since a point is picked for each leaf.
    if (answer == SelProc_VoxAllOut) return answer;
    const VoxOctree3D* const node = cell->voxel;
    if (!node || !node->IsPointLeaf()) return SelProc_VoxExplore;
    const auto points = node->leaf.points.GetPoints();
    for (std::size_t i = 0; i < points.size(); ++i) {
        const GCloudSubset* const subset = node->leaf.points.GetSubset(i);
        // In a leaf that lies wholly inside, the first point is taken without a test.
        if (answer != SelProc_VoxAllIn && !((WorldPoint(points[i], subset) - m_Center).SquareLength() < m_SqRadius)) {
            continue;
        }
        // The two lists grow together, so a point and its subset share an index.
        m_Points.push_back(points[i]);
        m_Subsets.push_back(subset);
        break;
    }
    // The leaf is settled here. Answering out keeps the walk from listing its points or testing
    // them one by one.
    return SelProc_VoxAllOut;
}

// ---- The first so many

SelPrcSph3::SelPrcSph3(double radius, const GPointDouble& center, std::uint32_t maxCount)
    : m_Center(center),
      m_Radius(radius),
      m_SqRadius(radius * radius),
      m_ResultSqRadius(m_SqRadius),
      m_MaxCount(maxCount) {}

// The centre waits at the largest float on each axis, far from ordinary coordinates. Squares of
// such distances still fit in a double.
SelPrcSph3::SelPrcSph3(double radius, std::uint32_t maxCount)
    : SelPrcSph3(radius, GPointDouble(1.0, 1.0, 1.0) * double(std::numeric_limits<float>::max()), maxCount) {}

int SelPrcSph3::ShouldSelLstBeSmaller(const GPointDouble& lower, const GPointDouble& upper) const {
    return IsSmallBeside(m_Radius, lower, upper);
}

SelProc_VoxSelectedOutput SelPrcSph3::VoxSelected(VoxOcExplo3D* cell) {
    if (m_Count >= m_MaxCount) return SelProc_VoxAllOut;
    // A cell wholly inside is explored as well, because CompSelected must see each point to record
    // it.
    return JudgeCell(*this, *cell) == SelProc_VoxAllOut ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcSph3::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) {
    // Asked again for each point, as the limit can be reached in the middle of a leaf. With a
    // limit of 0 nothing is recorded.
    if (m_Count >= m_MaxCount) return SelProc_CompOut;
    const GPointDouble p = WorldPoint(point, subset);
    const double square = (p - m_Center).SquareLength();
    // m_ResultSqRadius starts as the square of the radius. Lowering it narrows the results, while
    // cells are still judged by m_SqRadius.
    if (square < m_ResultSqRadius) {
        // The count and the results change without a lock, so the walk must stay on one thread.
        ++m_Count;
        m_Results.push_back({.SquareDistance = float(square), .Point = {float(p.x), float(p.y), float(p.z)}});
    }
    // Also the answer for a recorded point: the results are the procedure's own, and the walk
    // selects nothing.
    return SelProc_CompOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcSph&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcSph2&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcSph3&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcSph&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
