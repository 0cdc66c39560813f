// Makes a polyline that lies on a mesh part of it: its points become vertices, and its segments edges. The surface
// keeps its shape.
//
//     auto [laid, code] = ProjectMultilineOnMeshAlongDirection::Compute(
//         {.Mesh = mesh, .MultilineToProject = line, .Direction = GVector3::ZDir, .StoreProjectionLocation = true});
//     InsertMultilineInMesh::Compute({}, {laid.ProjectedMultilines[0], mesh});
//
// Each point must carry a ProjectionLocationExtraData for the mesh as it is now: an insertion replaces triangles, which
// outdates the locations of other polylines. A segment whose ends share no triangle doesn't become an edge. New
// vertices and triangles get the colours, textures and extra data of their places.
//
// Triangles without area, as in many models from CAD, can't take a point. GPolyhedron::FlatTriangleRepair removes them
// before the projection.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {

struct InsertMultilineInMesh {
    struct Input {
        bool SkipUnlocatedPoints = false;  // points of the LocationType None are left out, and break the polyline
    };
    struct InOut {
        Multiline& MultilineToInsert;  // afterwards its points are located on their vertices
        Mesh& MeshToModify;            // keeps its search octree, if it has one
    };
    // The codes 1 to 5 leave the mesh and the locations as they were.
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        EmptyMultiline = 2,
        MissingLocations = 3,  // some point hasn't the extra datum
        UnlocatedPoint = 4,
        // No point is located, a location is wrong, a triangle has no area, or segments cross inside one.
        InsertionFailed = 5,
        UnexpectedError = 6,
    };
    static ExitCode Compute(const Input& iParam, const InOut& ioParam);
};

}  // namespace kyl::Algo::Reconstruction
