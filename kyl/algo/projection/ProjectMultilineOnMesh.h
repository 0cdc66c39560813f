// Lays a polyline on a mesh, along a direction or to the closest points.
//
//     // A line that follows the surface from each vertex to the next:
//     ProjectMultilineOnMesh::Compute({.Mesh = mesh, .MultilineToProject = line, .UseAlongDirection = true});
//
// With a selection mode, or with a direction and UseAlongDirection, this is ProjectMultilineOnMeshAlongDirection.
// Otherwise each vertex is projected, as by GMultiLine::ProjectOnPoly_Private. The mesh may get a search octree; one
// call at a time on a mesh.
#pragma once

#include <optional>

#include "kyl/algo/projection/ProjectMultilineOnMeshAlongDirection.h"

namespace kyl::Algo::Projection {

struct ProjectMultilineOnMesh {
    using SelectionMode = ProjectMultilineOnMeshAlongDirection::SelectionMode;
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Data::Line::Multiline& MultilineToProject;
        std::optional<GVector3> Direction = {};                                   // none: to the closest points
        std::optional<ProjectMultilineOnMesh::SelectionMode> SelectionMode = {};  // needs a direction; none: Hard
        bool UseAlongDirection = false;  // the result lies on the mesh between the vertices too, even without direction
        // Vertex by vertex only:
        bool ProjectionOption1 = false;  // a vertex that misses the mesh, or stands beside it, stays where it is
        bool ProjectionOption3 = false;  // vertices keep their values
        bool SignedProjection = false;   // not against the direction
        // Not vertex by vertex; see ProjectMultilineOnMeshAlongDirection:
        bool FillHoles = false;
        bool KeepUnprojectedPointsAndLines = false;
        Thermometer* ProgressBar = nullptr;
    };
    using Output = ProjectMultilineOnMeshAlongDirection::Output;
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMultiline = 1,
        EmptyMesh = 2,
        InvalidDirection = 3,
        NothingProjected = 4,
        HoleFillingFailed = 5,
        ExceptionCaught = 6,   // also a selection mode without a direction
        ProjectionFailed = 7,  // vertex by vertex: the line would be interrupted, or no vertex meets the mesh
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Projection
