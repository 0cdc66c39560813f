// A depth map is a spherical range image. It errs on the near side only: a cell holds its nearest point, and then the
// nearest of the cells around. So a wall that is seen at a slant, or the edge of a pillar, never counts as seen
// through.
#include "kyl/algo/filter/moving/ScanDepthMaps.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <stdexcept>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Containers.h"

namespace kyl::Algo::Filter::Details {

namespace TBBHelper = Multithread::TBBHelper;
using Multithread::Indices;

namespace {

using DepthMap = MovingObjectsFilter_internal::DepthMap;
// Being the largest double, an empty cell gives way to whatever distance is recorded first, with
// no special case in AddPoint.
constexpr double EmptyCell = ScannerDepthInfo::EmptyCell;

// Azimuth and polar angle, each from 0 to 1, and the distance.
GPointDouble SphericalOf(const GVector3& d) {
    // The direction (0, 1, 0) gives 0.75, 0.5 and a distance of 1. A zero vector has a polar angle
    // that is no number, and CellOf has to cope with it.
    const double r = d.Length();
    return {std::atan2(d.y, d.x) * std::numbers::inv_pi * 0.5 + 0.5, std::acos(d.z / r) * std::numbers::inv_pi, r};
}

// Filling holes needs Mirror: with Repeat, an empty cell in the first or last row would count as
// its own empty neighbour, and so would never be filled.
enum class AtPoles { Mirror, Repeat };  // which row stands in for the one beyond the first or the last

// Each cell that is chosen by its value gets the least of its 3 by 3 block, or is emptied when one of the eight around
// it is empty. Columns wrap around.
template <class IsChosen>
bool TakeLeastAround(DepthMap& map, int side, AtPoles atPoles, const IsChosen& isChosen) {
    const auto n = std::size_t(side);
    if (!MovingObjectsFilter_internal::IsDepthMapSizeValid(std::uint32_t(side)) || map.size() != n * n) return false;
    const std::size_t inset = atPoles == AtPoles::Mirror ? 1 : 0;
    // The results go to a copy, since rows run in parallel and a cell must see its neighbours as
    // they were, not as already filled or lowered.
    DepthMap filtered = map;
    TBBHelper::ParallelForEach(Indices(0, n, 1), [&](std::size_t row) {
        const double* const own = &map[n * row];
        const double* const above = &map[n * (row == 0 ? inset : row - 1)];
        const double* const below = &map[n * (row == n - 1 ? row - inset : row + 1)];
        for (std::size_t column = 0; column < n; ++column) {
            if (!isChosen(own[column])) continue;
            const std::size_t left = (column == 0 ? n : column) - 1, right = column == n - 1 ? 0 : column + 1;
            const auto [least, most] = std::minmax({above[left], above[column], above[right], own[left], own[right],
                                                    below[left], below[column], below[right]});
            // With 7 as the least of the eight around, a cell of 9 becomes 7 and one of 5 stays 5.
            // An empty cell that was chosen becomes 7 too, as it is larger than any distance.
            filtered[n * row + column] = most == EmptyCell ? EmptyCell : std::min(least, own[column]);
        }
    });
    map.swap(filtered);
    return true;
}

bool IsHeld(const ScannerDepthInfo& scan) { return !scan.DepthMap.empty(); }

// The side comes from the map itself and not from m_Side, because RestartDepthMap may have given
// this map another one.
std::size_t SideOf(const DepthMap& map) { return std::size_t(std::lround(std::sqrt(double(map.size())))); }

// Holes must be filled first: otherwise MinFiltering would empty the eight cells around a lone
// hole.
bool FilterMap(DepthMap& map) {
    const int side = int(SideOf(map));
    return MovingObjectsFilter_internal::FillSmallHoles(map, side) &&
           MovingObjectsFilter_internal::MinFiltering(map, side);
}

}  // namespace

MovingObjectsFilter_internal::MovingObjectsFilter_internal(const ScanPositions& positions,
                                                           const MovingObjectsFilter::Input& input,
                                                           std::uint64_t bundleSize)
    : m_Side(input.DepthMapSize == MovingObjectsFilter::Input::FitToScan ? FinestFittedSide : input.DepthMapSize),
      m_DepthThreshold(input.DepthThreshold),
      m_BundleSize(bundleSize == 0 ? positions.size() : bundleSize) {
    if (!IsDepthMapSizeValid(m_Side)) throw std::invalid_argument("invalid size of a depth map");
    m_Scans.reserve(positions.size());
    for (const auto& [id, position] : positions) {
        m_IndexOfId[id] = std::uint32_t(m_Scans.size());
        // Scans after the first bundle start without cells, which is what IsHeld looks at. With
        // five positions and a bundle of 2, the first two get maps.
        m_Scans.emplace_back(position, m_Side, m_Scans.size() < m_BundleSize);
    }
}

// Also for angles that are no numbers, as those of the scanner position itself.
std::size_t MovingObjectsFilter_internal::CellOf(const GPointDouble& angles, const DepthMap& map) {
    const std::size_t side = SideOf(map);
    // An azimuth of 1 is the same direction as 0 and wraps to column 0, while a polar angle of 1
    // belongs to the last row. With a side of 1000, the angles 0.75 and 0.5 give column 750 of row
    // 500, which is cell 500750. NaN fails both comparisons, and so ends in the first column of
    // the last row.
    const std::size_t column = angles.x < 1.0 ? std::size_t(double(side) * std::max(angles.x, 0.0)) : 0;
    const std::size_t row = angles.y < 1.0 ? std::size_t(double(side) * std::max(angles.y, 0.0)) : side - 1;
    return side * row + column;
}

void MovingObjectsFilter_internal::AddPoint(std::uint32_t id, const GPointDouble& p) {
    const auto index = m_IndexOfId.find(id);
    // A map that isn't held has no cell to refer to, so this check has to come before
    // GetRefOnDepthValue.
    if (index == m_IndexOfId.end() || !IsHeld(m_Scans[index->second])) return;
    ScannerDepthInfo& scan = m_Scans[index->second];
    const GPointDouble seen = SphericalOf(p - scan.Position);
    double& depth = GetRefOnDepthValue(seen, scan.DepthMap);
    if (depth > seen.z) depth = seen.z;
}

// Unlike AddPoint, this also works for scans whose map isn't held, so the boxes don't depend on
// the bundle.
void MovingObjectsFilter_internal::UpdateScanBoundingBox(std::uint32_t id, const GPointDouble& p) {
    if (const auto index = m_IndexOfId.find(id); index != m_IndexOfId.end())
        m_Scans[index->second].BoundingBox.Update(p);
}

double MovingObjectsFilter_internal::GetUsableShare(std::uint32_t id) const {
    const auto countFilled = [](const DepthMap& map) {
        return double(map.size()) - double(std::ranges::count(map, EmptyCell));
    };
    // The filters run on a copy, so the recorded map stays as it is and can take more points. A
    // map without filled cells gives 0, as the divisor is at least 1.
    DepthMap map = m_Scans[m_IndexOfId.at(id)].DepthMap;
    const double before = countFilled(map);
    FilterMap(map);
    return countFilled(map) / std::max(before, 1.0);
}

void MovingObjectsFilter_internal::RestartDepthMap(std::uint32_t id, std::uint32_t side) {
    m_Scans[m_IndexOfId.at(id)].DepthMap.assign(std::size_t(side) * side, EmptyCell);
}

bool MovingObjectsFilter_internal::FillSmallHoles(DepthMap& map, int side) {
    return TakeLeastAround(map, side, AtPoles::Mirror, [](double depth) { return depth == EmptyCell; });
}

bool MovingObjectsFilter_internal::MinFiltering(DepthMap& map, int side) {
    return TakeLeastAround(map, side, AtPoles::Repeat, [](double depth) { return depth != EmptyCell; });
}

bool MovingObjectsFilter_internal::FilterNeighborhood() {
    std::atomic<bool> isDone = true;
    TBBHelper::ParallelForEach(TBBHelper::MakeBlockedRange(m_Scans, 1), [&](ScannerDepthInfo& scan) {
        // Each map is a task of its own. One that fails only clears the flag, and the others are
        // still filtered.
        if (IsHeld(scan) && !FilterMap(scan.DepthMap)) isDone = false;
    });
    return isDone;
}

void MovingObjectsFilter_internal::ComputeScanOverlap() {
    // The boxes must be complete by now. The pointers stay valid because m_Scans is filled in the
    // constructor and doesn't grow later.
    for (ScannerDepthInfo& scan : m_Scans) {
        scan.OverlappingScans.clear();
        for (const ScannerDepthInfo& other : m_Scans) {
            if (&other != &scan && scan.BoundingBox.Intersects(other.BoundingBox, false))
                scan.OverlappingScans.push_back(&other);
        }
    }
}

bool MovingObjectsFilter_internal::IsPersistent(std::uint32_t id, const GPointDouble& p) const {
    return std::ranges::none_of(m_Scans[At(m_IndexOfId, id, "invalid unordered_map<K, T> key")].OverlappingScans,
                                [&](const ScannerDepthInfo* other) {
                                    if (!IsHeld(*other)) return false;
                                    const GPointDouble seen = SphericalOf(p - other->Position);
                                    const double depth = GetDepthValue(seen, other->DepthMap);
                                    // With a threshold of 0.5, a point 10 away from the other
                                    // scanner is seen through if the cell holds 12, but not if it
                                    // holds 10.3, nor if it holds 8, where something nearer hides
                                    // the point. Empty cells must be ruled out first, or their
                                    // huge value would count as seen through.
                                    return depth != EmptyCell && depth - seen.z > m_DepthThreshold;
                                });
}

void MovingObjectsFilter_internal::InitializeNextScanPosBundle() {
    // The held maps form one run, which is released before new ones are allocated. Five scans with
    // a bundle of 2 go from 0 and 1 to 2 and 3, then to 4 alone, and then back to 0 and 1. When no
    // map is held, it starts with the first scan.
    auto next = std::ranges::find_if(m_Scans, IsHeld);
    // Swapping with a temporary gives the memory back, whereas clear would keep the capacity.
    for (; next != m_Scans.end() && IsHeld(*next); ++next) DepthMap().swap(next->DepthMap);
    if (next == m_Scans.end()) next = m_Scans.begin();
    for (std::uint64_t i = 0; i < m_BundleSize && next != m_Scans.end(); ++i, ++next)
        next->DepthMap.assign(std::size_t(m_Side) * m_Side, EmptyCell);
}

bool MovingObjectsFilter_internal::IsScanPosInBundle(std::uint32_t id) const {
    const auto index = m_IndexOfId.find(id);
    return index != m_IndexOfId.end() && IsHeld(m_Scans[index->second]);
}

}  // namespace kyl::Algo::Filter::Details
