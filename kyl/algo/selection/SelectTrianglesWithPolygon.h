// The triangles of a mesh that a user catches with a lasso, in a parallel or a perspective view.
//
//     mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
//     SelectTrianglesWithPolygon::Input input{.Mesh = mesh, .Polygon = lasso, .Direction = camera.GetDirection()};
//     if (camera.IsPerspective()) input.CameraPosition = camera.GetPosition();
//     input.OnlyVisible = true;
//     const auto [output, exitCode] = SelectTrianglesWithPolygon::Compute(input);
//
// Camera::GetPointUnderPixel makes the lasso's points. Triangles in hidden parts of the mesh are never selected.
//
// The time follows what is selected, not the size of the mesh. Other threads may read the mesh meanwhile, also with
// selections and measurements of their own.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Graphics {
class GCompSelClippingPlane;
}

namespace kyl::Algo::Selection {

struct SelectTrianglesWithPolygon {
    // Against Direction, also with a camera. Triangles seen edge-on always pass.
    enum class Orientation : std::uint32_t { Front = 0, Back = 1, FrontAndBack = 2 };
    // A corner within the absolute accuracy of the polygon's image is neither inside nor outside.
    enum class Type : std::uint32_t {
        StrictlyInside = 0,   // with all three corners, even if an edge leaves a concave polygon
        Inside = 1,           // with a corner; or crossing
        Crossing = 2,         // with corners on both sides, or an edge that crosses the polygon
        Outside = 3,          // with a corner; or crossing
        StrictlyOutside = 4,  // with all three corners
    };

    struct Input {
        const Data::Surface::Mesh& Mesh;
        // In space, before the camera. It is taken for closed; if it crosses itself, inside is all it winds around.
        const Data::Line::Multiline& Polygon;
        Math::Algebra::GVector3 Direction;  // into the scene, of any length; with a camera its sign doesn't matter
        SelectTrianglesWithPolygon::Orientation Orientation = Orientation::FrontAndBack;
        SelectTrianglesWithPolygon::Type Type = Type::Inside;
        bool OnlyVisible = false;                                        // those whose centroid the mesh doesn't hide
        std::optional<Math::Algebra::GPointDouble> CameraPosition = {};  // what lies wholly behind it isn't selected
        // With OnlyVisible: just the patch that hangs together with the foremost triangle. If that one is hidden, the
        // foremost visible one stands in; with a camera, the one nearest to it in x and y.
        bool HighestTriangle = false;
        Graphics::GCompSelClippingPlane* Planes = nullptr;  // what they cut away isn't selected, and hides nothing
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<unsigned> SelectedTriangles;  // by table index, each once; a patch breadth first from its seed
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPolygonPoints = 1,  // fewer than 3
        NullDirection = 2,
        NoSpaceTree = 3,  // the mesh has no search octree; none is built
        ComputationError = 4,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
