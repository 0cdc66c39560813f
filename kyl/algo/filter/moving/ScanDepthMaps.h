// The depth maps of all scanner positions, and the test whether one of them has seen through a point.
//
// Record the points of all scans, call FilterNeighborhood and ComputeScanOverlap, and then ask IsPersistent. Threads
// may record different scans together, and ask together. Maps that aren't in the bundle take no part.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "kyl/algo/filter/moving/MovingObjectsFilter.h"
#include "kyl/algo/filter/moving/ScannerDepthInfo.h"

namespace kyl::Algo::Filter::Details {

class MovingObjectsFilter_internal {
public:
    using ScanPositions = std::unordered_map<std::uint32_t, GPointDouble>;  // by their ids
    using DepthMap = std::vector<double>;

    // A single row has no neighbours to fill its holes from, and records count their cells in 32 bits.
    static bool IsDepthMapSizeValid(std::uint32_t side) { return side != 1 && side <= 0xFFFF; }
    static constexpr std::uint32_t FinestFittedSide = 1000;  // that of FitToScan, at first

    // The bundle is the number of maps that are in memory at a time, 0 for all: at first those that come first in the
    // table. Throws std::invalid_argument for a size that isn't valid.
    MovingObjectsFilter_internal(const ScanPositions& positions, const MovingObjectsFilter::Input& input,
                                 std::uint64_t bundleSize);
    MovingObjectsFilter_internal(const MovingObjectsFilter_internal&) = delete;  // the scans point at each other
    MovingObjectsFilter_internal& operator=(const MovingObjectsFilter_internal&) = delete;

    // Nothing happens for unknown ids.
    void AddPoint(std::uint32_t id, const GPointDouble& p);
    void UpdateScanBoundingBox(std::uint32_t id, const GPointDouble& p);

    // For FitToScan: how many of the cells with points FilterNeighborhood would leave, from 0 to 1; and an empty map of
    // another side.
    double GetUsableShare(std::uint32_t id) const;
    void RestartDepthMap(std::uint32_t id, std::uint32_t side);

    bool FilterNeighborhood();  // both of the following, on all maps
    // They are false, and change nothing, unless the map has that side, and that is valid.
    static bool FillSmallHoles(DepthMap& map, int side);  // a lone empty cell gets the least of its neighbours
    static bool MinFiltering(DepthMap& map, int side);    // each cell gets the least around; beside an empty one, none
    void ComputeScanOverlap();
    bool IsPersistent(std::uint32_t id, const GPointDouble& p) const;  // std::out_of_range for an unknown id

    // The x of the angles is the azimuth and y the polar angle, each from 0 to 1.
    double GetDepthValue(const GPointDouble& angles, const DepthMap& map) const { return map[CellOf(angles, map)]; }
    double& GetRefOnDepthValue(const GPointDouble& angles, DepthMap& map) const { return map[CellOf(angles, map)]; }

    void InitializeNextScanPosBundle();  // with empty maps; after the last one comes the first
    bool IsScanPosInBundle(std::uint32_t id) const;

private:
    static std::size_t CellOf(const GPointDouble& angles, const DepthMap& map);

    std::vector<ScannerDepthInfo> m_Scans;
    std::unordered_map<std::uint32_t, std::uint32_t> m_IndexOfId;
    std::uint32_t m_Side;
    double m_DepthThreshold;
    std::uint64_t m_BundleSize;
};

}  // namespace kyl::Algo::Filter::Details
