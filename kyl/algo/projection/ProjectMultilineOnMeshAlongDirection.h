// Projects a polyline onto a mesh along a direction, with a vertex wherever it crosses an edge.
//
//     const auto [output, code] = ProjectMultilineOnMeshAlongDirection::Compute(
//         {.Mesh = terrain, .MultilineToProject = road, .Direction = GVector3::ZDir});
//
// The mesh gets a search octree if it has none, and its triangles are marked by the search: one call at a time on a
// mesh.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Projection {

struct ProjectMultilineOnMeshAlongDirection {
    // What is kept where the mesh has several layers, one behind the other.
    enum class SelectionMode : std::uint32_t {
        Without = 0,  // all of them
        Hard = 1,     // at each place the one nearest to the polyline; a step along the direction leads to the next
        Best = 2,     // of each segment, all the connected lines that are the nearest somewhere
    };
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Data::Line::Multiline& MultilineToProject;
        GVector3 Direction;  // of any length
        ProjectMultilineOnMeshAlongDirection::SelectionMode SelectionMode = SelectionMode::Hard;
        bool SignedProjection = false;  // only forwards
        // Hard and Best: gaps are crossed in straight steps, through the polyline's own vertices.
        bool FillHoles = false;
        // Hard without FillHoles, and any mode when the polyline passes far from the mesh.
        bool KeepUnprojectedPointsAndLines = false;
        bool StoreProjectionLocation = false;  // as ProjectionLocationExtraData of the vertices
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<Multiline> ProjectedMultilines;
        // For each gap: from the last projected point, through the vertices that miss the mesh, to the next one. What
        // is no wider than 1e-4, or a hundred thousandth of a small mesh, is a crack, and no gap.
        std::vector<Multiline> UnprojectedMultilines;
        std::vector<GPointDouble> UnprojectedPoints;  // those vertices
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMultiline = 1,
        EmptyMesh = 2,
        InvalidDirection = 3,
        NothingProjected = 4,   // what wasn't projected is still given
        HoleFillingFailed = 5,  // Best: the lines of a segment overlap. All lines are given, without filling
        ExceptionCaught = 6,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

// Appends the triangles of all octree cells that the polyline sweeps, both ways. True when there are any.
bool GetCandidateTrianglesAlongDirection(const Mesh& mesh, const Multiline& line, const GVector3& direction,
                                         std::vector<Triangle*>& candidates, Thermometer* progress);

}  // namespace kyl::Algo::Projection
