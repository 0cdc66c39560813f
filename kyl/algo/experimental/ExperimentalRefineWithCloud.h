// Pulls a mesh onto a cloud and refines it where it bends, in place. It is RemeshWithCloudInterpolated, which tells
// what the input means, with these differences:
//
// - A vertex whose edges are fine enough goes on following the cloud in the later rounds. It may overshoot beside
//   a fixed border that lies off the cloud.
// - With WorkOnSelection, the vertices on the border of the selection stay too. Without it, all vertices take part.
// - Edges between normals more than 72 degrees apart are never split.
// - The marks of the mesh's edges are lost.
// - After a failure or a stop, the mesh is as it came.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/Fwd.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Experimental::Polish {

struct ExperimentalRefineWithCloud {
    struct Input {
        const PointCloud& Cloud;
        double DeviationError = 0.0;
        double MinimalTriangleSize = 0.0;
        std::int32_t MaximalNumberOfTriangle = 1'000'000;
        std::optional<double> DistanceWrongPoint = {};
        std::optional<Unit::Radian> MaxAngle = {};
        bool MoveFreeBorders = false;
        bool ExtendFreeBorders = false;  // if growing spoils the mesh, they only move
        bool MoveNonCoveredVertices = false;
        bool WorkOnSelection = false;  // the triangles keep their selection; without it, all ends as selected
        bool ReorganizeOnSharpEdges = false;
        bool AvoidLateSmoothing = false;
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Mesh& MeshToRemesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        EmptyMesh = 2,
        InvalidParameters = 3,  // a length is negative, or no number
        UnexpectedError = 4,    // or a requested stop
    };

    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Experimental::Polish
