// Closes a hole in space: cuts off the corner of its border that fits best, again and again.
//
//     FillHole3D::Compute({}, {&mesh, &hole});
//
// The hole is empty afterwards. When filling fails, the triangles made so far stay, and the hole is what is still open.
//
// A tension bends the patch by the normals of the border's vertices. Compute them first: without, it bends too
// little or not at all.
#pragma once

#include <optional>

#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/Fwd.h"

namespace kyl::Data {
namespace Primitive {
class TriangleSearch;
}
}  // namespace kyl::Data

namespace kyl::Algo::Reconstruction {

class MeshHole;

class FillHole3DExt {
public:
    struct Input {
        std::optional<double> MaxTriLength = {};  // of the sides of new triangles
        bool ForceFilling = false;                // takes bad triangles where there are no good ones
        bool StopIfIntersection = false;          // no triangle that cuts the mesh
        double Tension = 0.0;                     // other than 0: the patch becomes a smooth surface, as tight as that
        General::Thermometer* ProgressBar = nullptr;
        std::optional<double> WallThickness = {};  // of the wall with the hole: its sides stay apart
        bool StopIfFolding = false;   // with StopIfIntersection: no triangle either that lies on one beside the hole
        bool StopIfCovering = false;  // with StopIfIntersection: no triangle either that lies on another in its plane
    };
    struct InOut {
        Data::Surface::Mesh* Mesh = nullptr;
        MeshHole* Hole = nullptr;
        Data::Primitive::TriangleSearch* TriangleSearch = nullptr;  // of the mesh, learns of new triangles; or null
    };
    static FillHole::ExitCode Compute(const Input& iParam, const InOut& ioParam);
};

class FillHole3D {
public:
    struct Input {  // as above
        std::optional<double> MaxTriLength = {};
        bool ForceFilling = false;
        bool StopIfIntersection = false;
        double Tension = 0.0;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh* Mesh = nullptr;
        MeshHole* Hole = nullptr;
    };
    static FillHole::ExitCode Compute(const Input& iParam, const InOut& ioParam);
};

}  // namespace kyl::Algo::Reconstruction
