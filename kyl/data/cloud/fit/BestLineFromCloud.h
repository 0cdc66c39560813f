// The best line of a cloud with outliers: the points farthest from the line of FitLineToCloud are left out, and the
// rest is fitted again, until the fit stays the same or for ten rounds.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

struct BestLineFromCloud {
    struct Input {  // the first five: see FitLineToCloud
        const Data::Cloud::PointCloud* Cloud = nullptr;
        bool ComputeExtremities = false;
        bool ComputeDeviations = false;
        std::optional<Math::Algebra::GPointDouble> Point = {};
        Math::Algebra::GVector3 Direction = {};
        std::uint32_t NumberOfPointsToRemove = 0;  // in all: each round chooses anew among all points
        bool OutputKeptPoints = false;
        bool OutputRemovedPoints = false;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        Data::Feature::FLine Line;  // without a length
        double MaxDistance = -1.0;  // of the points that are kept; -1 unless asked for
        double RMSDistance = -1.0;
        Data::Line::Multiline Extremities;  // far enough apart for the removed points too, but for far strays
        // Both have their distances from the segment between the extremities as intensities, see GCloud::SetType.
        Data::Cloud::PointCloud KeptPoints;
        Data::Cloud::PointCloud RemovedPoints;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        Failed = 1,
        NotEnoughPoints = 2,  // fewer than 2 are there, or are kept
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
