// The second walk is a best-first search with a bounded heap: cells come by their distance from the plane, and once the
// heap is full, its farthest point bounds the walk. So it reads little more than what it keeps.
#include "kyl/algo/extraction/tunnel/SelPrcTunnelExtract.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "kyl/algo/extraction/tunnel/AveragePoints.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

using namespace Partition::Selection;
using std::numbers::pi;

SelPrcTunnelExtract::SelPrcTunnelExtract(const GPointDouble& center, const GVector3& direction,
                                         const Matrix3x4& matrixWorld2Local)
    : m_Center(center), m_Direction(direction), m_MatrixWorld2Local(matrixWorld2Local) {
    // The half extent of a unit cube along the direction: 0.5 when that runs along a cube edge,
    // about 0.87 when it runs along the diagonal. Scaled by a cell's size, it tells whether the
    // plane cuts the cell.
    const GVector3 unit = direction.Normalized();
    const double halfExtent = 0.5 * (std::abs(unit.x) + std::abs(unit.y) + std::abs(unit.z));
    m_UnitCellHalfExtentSquare = halfExtent * halfExtent;
}

SelProc_VoxSelectedOutput SelPrcTunnelExtract::VoxSelected(VoxOcExplo3D* cell) {
    if (m_Mode == Mode::Finished) return SelProc_VoxStopOut;
    // At most 0 for a cell that the plane cuts.
    const double excess = Math::Distance::SquareDistPtPlane(m_Center, m_Direction, cell->centre) -
                          cell->size * cell->size * m_UnitCellHalfExtentSquare;
    if (m_Mode == Mode::Accumulation) {
        // The second walk turns no cell away. Those that the plane cuts score 0 and so come before
        // the others, which CompSelected relies on when it counts off the slab's points.
        cell->score = std::max(0.0, excess);
        return SelProc_VoxExplore;
    }
    // Written as a negation so that a NaN excess is turned away too.
    if (!(excess <= 0.0)) return SelProc_VoxAllOut;
    if (cell->voxel->IsInternal()) return SelProc_VoxExplore;
    if (cell->voxel->GetPointCount() == 0) return SelProc_VoxAllOut;

    const GPointDouble local = m_MatrixWorld2Local * cell->centre;
    // Rounded to the nearest degree, with 360 wrapping to 0, so both sides of the seam at pi share
    // a bin: an angle of pi gives 360.5, cut to 360, then 0.
    const auto degree = std::size_t((std::atan2(local.z, local.x) + pi) * (180.0 / pi) + 0.5) % 360;
    m_CutLeaves.push_back({degree, std::hypot(local.x, local.z)});
    m_NbPointsInSlab += cell->voxel->GetPointCount();
    return SelProc_VoxAllIn;
}

SelProc_CompSelectedOutput SelPrcTunnelExtract::CompSelected(void* point, const GCloudSubset* subset,
                                                             SelectedComp* bound) {
    if (m_Mode != Mode::Accumulation) return SelProc_CompStopOut;
    const GPointDouble p = WorldPoint(point, subset);
    // The first m_NbPointsInSlab points to arrive are taken for the slab's and go straight to the
    // grid. Only later ones compete for the m_Capacity places in the heap.
    if (m_NbPointsAdded < m_NbPointsInSlab) {
        m_AveragePoints->AddPointInGrid(p);
        ++m_NbPointsAdded;
        return SelProc_CompIn;
    }
    if (m_Capacity == 0) return SelProc_CompStopOut;
    if (!p.IsValid()) return SelProc_CompIgnore;

    const double along = (m_MatrixWorld2Local * p).y;
    m_KeptRecords.push_back({p, float(along * along)});
    std::push_heap(m_KeptRecords.begin(), m_KeptRecords.end());
    // With a capacity of 2 and keys 1, 4 and 2.25, the 4 leaves again and the bound becomes 2.25.
    // No bound is set until a point has had to leave.
    if (m_KeptRecords.size() > m_Capacity) {
        std::pop_heap(m_KeptRecords.begin(), m_KeptRecords.end());
        m_KeptRecords.pop_back();
        if (bound) bound->m_Score = m_KeptRecords.front().Key;
    }
    return SelProc_CompIn;
}

double SelPrcTunnelExtract::ComputeMaxRho() const {
    // A stray far away lies in a huge leaf, which most planes cut. In a thin scan a few of these would make up the
    // tenth.
    constexpr double StrayRadius = 10.0;  // in medians
    if (m_CutLeaves.empty()) return -1.0;
    std::vector<CutLeaf> leaves = m_CutLeaves;
    const auto median = leaves.begin() + std::ssize(leaves) / 2;
    std::ranges::nth_element(leaves, median, {}, &CutLeaf::Radius);

    std::array<double, 360> radii;  // the largest in each degree
    radii.fill(-1.0);
    for (const CutLeaf& leaf : leaves)
        if (leaf.Radius <= StrayRadius * median->Radius) radii[leaf.Degree] = std::max(radii[leaf.Degree], leaf.Radius);
    std::ranges::sort(radii, std::greater());
    const auto filled = std::ranges::count_if(radii, [](double radius) { return radius > 0.0; });
    // With all 360 degrees filled the index is 36, so 36 directions reach at least as far; with
    // four filled it is 0, the largest. Empty degrees hold -1 and sort to the end.
    return radii[std::size_t(0.1 * double(filled) + 0.5)];
}

void SelPrcTunnelExtract::StartAccumulation(std::uint32_t target, AveragePoints* averagePoints) {
    m_AveragePoints = averagePoints;
    m_Mode = Mode::Accumulation;
    // Subtracting the minimum keeps the unsigned difference from wrapping: a target of 1000 leaves
    // room for 300 points beyond a slab of 700, and for none beyond one of 1200. The counters and
    // the heap are never reset, so one object serves one accumulation.
    m_Capacity = target - std::min(target, m_NbPointsInSlab);
}

void SelPrcTunnelExtract::FinishAccumulation() {
    for (const TunnelPointRecord& record : m_KeptRecords) m_AveragePoints->AddPointInGrid(record.Point);
    m_AveragePoints->ComputeAveragePointsFromGrid();
    m_Mode = Mode::Finished;
}

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal

namespace kyl::Partition::Selection {
template int Select(Span<VoxOcExplo3D>, Algo::Extraction::TunnelExtractorInternal::SelPrcTunnelExtract&, SelectedList*,
                    SelectedList*, SelectedComp*, Thermometer*);
}
