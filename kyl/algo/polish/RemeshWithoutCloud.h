// What RemeshWithCloudInterpolated does before and after its rounds. No vertex moves, and no triangle is added: the
// normals of the vertices are computed anew, the selection is set as there, and on request edges are flipped once.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/Fwd.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Polish {

struct RemeshWithoutCloud {
    struct Input {
        // These have no effect, but the lengths must not be negative.
        double DeviationError = 0.0;
        double MinimalTriangleSize = 0.0;
        std::int32_t MaximalNumberOfTriangle = 1'000'000;
        std::optional<double> DistanceWrongPoint = {};
        std::optional<Unit::Radian> MaxAngle = {};
        bool MoveFreeBorders = false;
        bool ExtendFreeBorders = false;
        bool MoveNonCoveredVertices = false;

        bool WorkOnSelection = false;         // only the selected triangles; else all become selected
        bool ReorganizeOnSharpEdges = false;  // either of these two asks for the flips
        bool AvoidLateSmoothing = false;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct InOut {
        Mesh& MeshToRemesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidParameters = 2,  // a length is negative, or no number
        UnexpectedError = 3,    // or a requested stop; the flips so far stay
    };

    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Polish
