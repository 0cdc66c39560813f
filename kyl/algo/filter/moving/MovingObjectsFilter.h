// Takes passers-by, cars and opened doors out of a cloud of several static scans.
//
//     MovingObjectsFilter::InOut inOut{scans};
//     const auto [output, code] = MovingObjectsFilter::Compute({.DepthThreshold = 0.05}, inOut);
//
// A point goes when a scan from another position has seen through its place. The scans must be registered, and their
// points lie in patches that tell the scanner position; points outside all patches stay. What only one position could
// see stays too, and so does what stood before the sky for the others.
//
// Each position gets a map of what it saw in each direction. Its cells must be coarser than the scan: a direction
// counts only where the cells around it hold points too. So thin a scan out afterwards, not before. Time grows with the
// points times the positions that overlap.
// For a moving scanner, see MovingObjectsFilterOnMobileMappingData.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Filter {

class MovingObjectsFilter {
public:
    struct Input {
        static constexpr std::uint32_t FitToScan = 0xFFFFFFFF;

        // Cells around the full turn, and as many from zenith to nadir: 2 to 65,535. Each takes 8 bytes for each
        // position. With 0 no point goes. FitToScan takes 1000, or as many as the scan from that position can fill.
        std::uint32_t DepthMapSize = FitToScan;
        double DepthThreshold = 0.05;  // how much farther the other scan must have seen; above noise and misalignment
        bool FillFilteredPoints = false;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud Cloud;  // keeps its order; its AutoCompacts is on afterwards
    };
    struct Output {
        PointCloud FilteredPoints;  // those that went, with their extra data
    };
    // After all but Success, the cloud has all its points.
    enum class ExitCode : std::uint32_t {
        Success = 0,
        // Positions are those of stripes or tiles only, or some differ by less than the absolute accuracy.
        InconsistentScanPositions = 1,
        ScanPositionsUnavailable = 2,  // no point, no position, or a patch without one
        ComputationFailed = 3,         // a map size that is refused, a requested stop, or an exception
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Filter
