// Deletes the triangles of a mesh that span holes of the cloud from which it was made.
//
// A triangle spans a hole when some place on it has no point within half the hole size. As with DeleteMarkedTriangles,
// one that can't go without pinching a vertex stays, and vertices that are left unused go too.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/Fwd.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Deformation {

struct RemoveTrianglesOnHoles {
    struct Input {
        const PointCloud& Cloud;    // with a space tree
        double MinHoleSize = 0.0;   // above 0
        bool UseSelection = false;  // only selected triangles may go
        // A triangle stays all the same when a point lies straight above or below it, at most so far, with no other
        // triangle in between. 0: none does.
        double MaxDistToCloud = 0.0;
        // Only points fill a hole whose scanning direction fits the triangle's normal within it. Beyond pi / 2, all do.
        std::optional<Unit::Radian> MaxAngle = {};
        Thermometer* Thermo = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        EmptyCloud = 2,
        InvalidMinHoleSize = 3,
        InvalidMaxDistToCloud = 4,
        InvalidMaxAngle = 5,
        NoSpaceTree = 6,
        NoScanningDirection = 7,  // on some point, although an angle is given
        UnexpectedError = 8,      // also when the user stops it; then nothing is deleted
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
