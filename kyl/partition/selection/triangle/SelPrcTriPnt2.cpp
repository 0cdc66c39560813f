// A cell's score is the smallest depth of its points: so the cells come in the order in which the line may hit
// something in them, and the search ends where the next cell begins behind the best crossing.
#include "kyl/partition/selection/triangle/SelPrcTriPnt2.h"

#include <algorithm>
#include <cstddef>
#include <functional>
#include <limits>
#include <memory_resource>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"
#include "kyl/partition/triangle/SliverTree_internal.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/selection/GCompSel.h"

namespace kyl::Partition::Selection {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Graphics::GCompSelClippingPlane;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Octree3D::SliverTree;
using Octree3D::TriangleTree;
using Octree3D::VoxOctree3D;

namespace {

double SumOfSizes(const GVector3& v) { return std::abs(v.x) + std::abs(v.y) + std::abs(v.z); }

// The line and the margin are measured as the box is.
bool LineMeets(const SliverTree::Box& box, const GVector3& origin, const GVector3& direction, double margin) {
    double first = -std::numeric_limits<double>::infinity(), last = -first;
    for (const auto& [axis, low, high] : box.Ranges) {
        const GVector3 along(axis[0], axis[1], axis[2]);
        const double at = Dot(origin, along), slope = Dot(direction, along);
        const double toLow = low - margin - at, toHigh = high + margin - at;
        // Such a line runs along the two planes, so it is between them everywhere or nowhere.
        // Dividing by the slope would tell nothing.
        if (std::abs(slope) < Math::Utility::EPSIL_DBLE) {
            if (toLow > 0.0 || toHigh < 0.0) return false;
            continue;
        }
        // With a negative slope the line meets the high side first, hence the smaller and the
        // larger of the two. For a range from -1 to 1 without margin, a start at 3 and a slope of
        // -2, it enters at 1 and leaves at 2.
        first = std::max(first, std::min(toLow / slope, toHigh / slope));
        last = std::min(last, std::max(toLow / slope, toHigh / slope));
    }
    return first <= last;
}

}  // namespace

// The direction may have any length; normalized, it makes depths true lengths. Members are
// initialized in the order of their declaration, so m_Direction has to stay ahead of m_OriginDepth
// and m_DirL1, which are computed from it.
SelPrcTriPnt2::SelPrcTriPnt2(const GPointDouble& origin, const GVector3& direction, std::uint32_t options,
                             const GVector3* normalDir, double minCos)
    : m_Origin(origin),
      m_Direction(direction.Normalized()),
      m_OriginDepth(Dot(GVector3(origin), m_Direction)),
      m_SearchNum(Triangle::SearchNumInit()),
      m_FromOrigin(options & FromOrigin),
      m_Unsigned(options & Unsigned),
      m_HasNormalFilter(normalDir),
      m_NormalDir(normalDir ? normalDir->Normalized() : GVector3()),
      m_MinCos(minCos),
      m_DirL1(SumOfSizes(m_Direction)) {}

// All options stay off, so a crossing behind the origin counts too. The direction is taken as the
// pick holds it and needs unit length, on which Depth and CubeAperture rely.
SelPrcTriPnt2::SelPrcTriPnt2(const kyl::Selection::GCompSel& request)
    : m_Origin(request.m_Point),
      m_Direction(request.m_ProjDir.value_or(GVector3())),
      m_OriginDepth(Dot(GVector3(m_Origin), m_Direction)),
      m_SearchNum(Triangle::SearchNumInit()),
      m_DirL1(SumOfSizes(m_Direction)) {
    if (request.m_ProjPoint) m_BestDepth = Depth(*request.m_ProjPoint);
}

void SelPrcTriPnt2::SetCurrentScore(const GPointDouble* hit) { m_BestDepth = hit ? KeptDepth(*hit) : 1e38; }

double SelPrcTriPnt2::Depth(const GPointDouble& p) const { return Dot(GVector3(p), m_Direction) - m_OriginDepth; }

double SelPrcTriPnt2::KeptDepth(const GPointDouble& p) const {
    return m_FromOrigin && m_Unsigned ? std::abs(Depth(p)) : Depth(p);
}

// ---- Cells ----

int SelPrcTriPnt2::CubeAperture(const VoxOcExplo3D& cell) const {
    const double half = cell.size * 0.5;
    const GVector3 fromCenter = m_Origin - cell.centre;
    // From the cell's centre straight to the nearest point of the line. With the centre at 0, the
    // origin (3, 0.2, 0) and the direction (1, 0, 0) this is (0, 0.2, 0).
    const GVector3 toLine = fromCenter - Dot(fromCenter, m_Direction) * m_Direction;
    const double square = toLine.SquareLength();
    if (square > 3.0 * half * half) return 1;  // beyond the sphere through the corners
    // The line enters the sphere that touches the faces from within, so it meets the cube for
    // certain. Only distances between the two spheres need the exact test.
    if (square <= half * half) return 0;
    // Wider by what rounding may do. A triangle stands in every cell that it touches, so the cell with the crossing is
    // enough.
    VoxOcExplo3D wider = cell;
    wider.size += 1e-6 * wider.size + 4.0 * s_AbsoluteAccuracy;
    return InsideCube(wider, cell.centre + toLine, m_Direction, nullptr) ? 0 : 1;
}

int SelPrcTriPnt2::EvalDistCube(VoxOcExplo3D& cell) const {
    double depth = Depth(cell.centre);
    const double reach = cell.size * 0.5 * m_DirL1;
    if (m_FromOrigin && !m_Unsigned && depth + reach < 0.0) return 1;  // behind the origin
    // The score must not exceed the kept depth of any point in the cell, or the search could end
    // too early. At depth -5 with a reach of 1 the points lie from -6 to -4, and the score becomes
    // 4, the smallest of their sizes.
    if (m_FromOrigin && m_Unsigned) depth = std::abs(depth);
    cell.score = depth - reach;
    return m_BestDepth <= cell.score ? 1 : 0;
}

SelProc_VoxSelectedOutput SelPrcTriPnt2::VoxSelected(VoxOcExplo3D* cell) const {
    if (m_ClippingPlane && m_ClippingPlane->IsCubeVisible(cell->centre, cell->size * 0.5, s_AbsoluteAccuracy) ==
                               GCompSelClippingPlane::EVisibilityState::Hidden) {
        return SelProc_VoxAllOut;
    }
    // EvalDistCube also writes the score by which the cells are ordered, so it has to run for
    // every cell that is explored.
    return CubeAperture(*cell) || EvalDistCube(*cell) ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

// ---- Triangles ----

SelProc_CompSelectedOutput SelPrcTriPnt2::CompSelected(void* triangle, const GCloudSubset*, SelectedComp* current) {
    Triangle& t = *static_cast<Triangle*>(triangle);
    return IsFirstVisit(t, m_SearchNum) ? Test(t, nullptr, current) : SelProc_CompOut;
}

bool SelPrcTriPnt2::IsCrowd(const VoxOctree3D& leaf) {
    return leaf.kind == Octree3D::VoxelType::TwoTables &&
           TriangleTree::TrianglesOf(leaf).size() >= SliverTree::WorthTriangles;
}

// In the order in which the walk would take them one by one.
SelProc_CompSelectedOutput SelPrcTriPnt2::SelectFromCrowd(const VoxOcExplo3D& leaf, SelectedComp* current) {
    const std::span triangles = TriangleTree::TrianglesOf(std::as_const(*leaf.voxel));
    // The place is a little larger than the cell. A crossing on the face between two cells thus
    // belongs to both of them, where rounding might else leave it to neither.
    const Cell<3> cell{leaf.centre, leaf.size / 4}, place{cell.Centre, cell.Quarter * (1 + 1e-8) + s_AbsoluteAccuracy};
    std::byte room[1024];
    std::pmr::monotonic_buffer_resource memory(room, sizeof room);
    std::pmr::vector<std::uint32_t> near(&memory);
    if (const SliverTree* const slivers = SliverTree::Of(*leaf.voxel, cell)) {
        // The tree measures in half edges of the cell, from its centre. For a size of 8 the
        // quarter is 2 and the scale 0.25, so a face, 4 from the centre, lies at 1. The direction
        // needs no scaling, as only the start of the line moves.
        const double scale = 0.5 / cell.Quarter, margin = 1e-6 + 2 * s_AbsoluteAccuracy * scale;
        const GVector3 toOrigin = m_Origin - cell.Centre;
        const GVector3 nearest = (toOrigin - Dot(toOrigin, m_Direction) * m_Direction) * scale;  // point of the line
        near.reserve(64);
        slivers->ForEachWhere([&](const SliverTree::Box& box) { return LineMeets(box, nearest, m_Direction, margin); },
                              [&](std::uint32_t i) { near.push_back(i); });
        // The indices run downwards in both branches: three triangles without a tree give 2, 1, 0.
        // Of equally deep crossings the first one tested stays, so another order could give
        // another triangle.
        std::ranges::sort(near, std::greater());
    } else {
        near.resize(triangles.size());
        std::iota(near.rbegin(), near.rend(), 0u);
    }
    SelProc_CompSelectedOutput best = SelProc_CompOut;
    for (const std::uint32_t i : near) {
        if (!IsFirstVisit(*triangles[i], m_SearchNum)) continue;
        const SelProc_CompSelectedOutput answer = Test(*triangles[i], &place, current);
        if (answer == SelProc_CompStopIn) return answer;
        if (answer == SelProc_CompIn) best = answer;
    }
    return best;
}

// Of the crossings in the place, if there is one, or of all.
SelProc_CompSelectedOutput SelPrcTriPnt2::Test(Triangle& t, const Cell<3>* place, SelectedComp* current) {
    if (m_Filter && m_Filter(&t)) return SelProc_CompOut;
    if (m_HasNormalFilter && !IsFacing(t.GetNormal(0), m_NormalDir, m_MinCos)) return SelProc_CompOut;

    GPointDouble crossing;
    if (!FindCrossing(t, crossing)) return SelProc_CompOut;
    // The crossing belongs to another cell. Taking back the visit lets that cell test the triangle
    // again; otherwise the crossing would be lost.
    if (place && !place->Contains(crossing)) return ForgetVisit(t), SelProc_CompOut;
    if (m_ClippingPlane && !m_ClippingPlane->IsPointVisible(crossing, s_AbsoluteAccuracy)) return SelProc_CompOut;
    const double depth = KeptDepth(crossing);
    if (!(depth < m_BestDepth) || (m_FromOrigin && !m_Unsigned && depth <= 0.0)) return SelProc_CompOut;

    m_BestDepth = depth;
    if (current) current->m_Comp = &t, current->m_Score = depth;
    // With FromOrigin alone, a depth of 0 was turned away above, so only FromOriginEitherSide
    // stops here, where nothing can be nearer.
    return depth == 0.0 && m_FromOrigin ? SelProc_CompStopIn : SelProc_CompIn;  // else some may lie behind the origin
}

// Seen along the direction, the line is a point. It lies in the triangle when it is on the same side of all edges.
bool SelPrcTriPnt2::FindCrossing(const Triangle& t, GPointDouble& crossing) const {
    constexpr double zeroSine = 1e-15;  // what rounding makes of a line through an edge
    bool anyLeft = false, anyRight = false;
    // The sign of the dot product tells on which side of the edge the line passes. For the corners
    // (0, 0), (1, 0), (0, 1) and the direction (0, 0, 1), an origin above (0.2, 0.2) gives -0.2,
    // -0.6 and -0.2, which is inside. Above (1, 1) the first is -1 and the second 1, which is
    // outside.
    for (int i = 0; i < 3; ++i) {
        const GVector3 side = Cross(t.Corner(NextCorner(i)) - t.Corner(i), m_Direction);
        const GVector3 toOrigin = m_Origin - t.Corner(i);
        const double dot = Dot(toOrigin, side);
        // A line through an edge counts for neither side, so it hits both triangles there and
        // can't slip through between them.
        if (dot * dot <= zeroSine * zeroSine * side.SquareLength() * toOrigin.SquareLength()) continue;  // on the edge
        (dot > 0.0 ? anyLeft : anyRight) = true;
    }
    if (anyLeft && anyRight) return false;
    // A line in the plane of the triangle gives zero for all edges. One beside the plane but
    // parallel to it gets both signs and has already been turned away.
    const bool isSeenFromTheSide = !anyLeft && !anyRight;
    if (!isSeenFromTheSide &&
        Math::Projection::ProjPtPlane(crossing, t.Corner(0), t.GetNormal(0), m_Origin, m_Direction) == 0) {
        return true;
    }
    return FindCrossingInPlane(t, crossing);
}

// The line lies in the triangle's plane: the first edge that it crosses.
bool SelPrcTriPnt2::FindCrossingInPlane(const Triangle& t, GPointDouble& crossing) const {
    bool isFound = false;
    for (const int i : {2, 0, 1}) {
        const GPointDouble &a = t.Corner(i), &b = t.Corner(NextCorner(i));
        GPointDouble p;
        const unsigned flags = Math::Intersection::IntLine3D(p, a, b, m_Origin, m_Origin + m_Direction, 0.0);
        using namespace Math::Intersection;
        if (!(flags & Line3DFound) || !(flags & (Line3DAtA1 | Line3DInsideA | Line3DAtA2))) continue;
        if (!m_Unsigned && !(flags & Line3DInsideB)) continue;
        if (Math::Distance::SquareDistPtLine3D(p, a, b) > s_AbsoluteAccuracySquare) continue;
        // The first crossing has to beat the best of the whole search, the next ones the crossing
        // found here. m_BestDepth itself is left to Test, which may still reject the result.
        if (!(KeptDepth(p) < (isFound ? KeptDepth(crossing) : m_BestDepth))) continue;
        crossing = p;
        isFound = true;
    }
    return isFound;
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriPnt2&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
