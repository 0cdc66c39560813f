// The line that fits all points of a cloud best, by least squares; it may be held to a point, a direction, or both.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

struct FitLineToCloud {
    struct Input {
        const Data::Cloud::PointCloud* Cloud = nullptr;  // required; borrowed, only read
        bool ComputeExtremities = false;
        bool ComputeDeviations = false;
        std::optional<Math::Algebra::GPointDouble> Point = {};  // that the line must pass through
        Math::Algebra::GVector3 Direction = {};                 // that it must have; null: any
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        Data::Feature::FLine Line;          // without a length; at Point, or else midway between the extremities
        std::optional<double> MaxDistance;  // of the points from the segment between the extremities
        std::optional<double> RMSDistance;
        // The outermost feet of the points on the line. With a point or a direction: of the corners of their box.
        Data::Line::Multiline Extremities;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        // All points lie in one place, or one isn't finite; or the extremities lie in one place, if they or deviations
        // are asked for.
        Failed = 1,
        NotEnoughPoints = 2,  // fewer than 2
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
