// Splits a cloud in two by a polyline: into the points in a tube around it and the others, or into those that it
// encloses like a lasso and the others. A lasso goes right through, to what lies behind: the guide shows under "In a
// viewer" how to take the front only. It never takes points in hidden parts of the cloud; a tube does. Both clouds get
// the parts of the whole one.
//
//     SeparatePointsWithMultiline::Input input{cloud, lasso};  // the lasso is closed
//     input.Method = SeparatePointsWithMultiline::SeparationMethod::SeparateWithPolygonalContour;
//     input.SelectionDir = camera.GetDirection();
//     if (camera.IsPerspective()) input.CameraPoint = camera.GetPosition();
//     const auto [parts, exitCode] = SeparatePointsWithMultiline::Compute(input);
//
// Camera::GetPointUnderPixel makes the lasso's points.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection {

struct SeparatePointsWithMultiline {
    enum class SeparationMethod : std::uint32_t { SeparateAroundMultiline = 0, SeparateWithPolygonalContour = 1 };
    struct Input {
        const PointCloud& Cloud;
        const Multiline& Line;
        SeparationMethod Method = SeparationMethod::SeparateAroundMultiline;
        double Tolerance = 0.0;  // the radius of the tube, whose surface is outside. A single point makes no tube
        // The contour is swept without end along this direction, which it needs. From a camera it widens. The sign of
        // the direction doesn't matter.
        std::optional<GVector3> SelectionDir = {};
        std::optional<GPointDouble> CameraPoint = {};
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {  // together, each point once
        PointCloud InCloud;
        PointCloud OutCloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        EmptyLine = 2,
        LineNotClosed = 3,        // for a contour
        InvalidTolerance = 4,     // for a tube: not above 0
        InvalidSelectionDir = 5,  // for a contour
        UnexpectedError = 6,      // also for an unknown method, and after a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
