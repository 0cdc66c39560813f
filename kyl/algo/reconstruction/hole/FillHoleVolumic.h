// Fills many holes of a mesh at once, with faces of the tetrahedra between the vertices around them. Borders that lie
// in a plane, or nearly so, as a cut through a pipe leaves them, are closed there.
//
//     const std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
//     FillHoleVolumic::InOut inOut{mesh};
//     const auto [output, exitCode] = FillHoleVolumic::Compute({holes, 25.0}, inOut);
//
// Unlike FillHole, it needs no new vertices, and its triangles cross neither each other nor the mesh. It joins an
// island to the border around it, too. In return, a hole for which it finds no such faces stays open. A triangle beside
// a hole that can't be a face of the tetrahedra may be replaced. The work grows with the holes, not with the mesh, once
// that has its search octree; it gets one here. Where thousands of slivers around one vertex touch the holes, each may
// take milliseconds instead of some 30 microseconds. And where a border of thousands of edges bends out of its plane,
// the tetrahedra grow with the square of these: 5,000 take ten seconds. There, FillHole is quicker.
//
// Weld the mesh first: the two sides of an unwelded seam are holes in one place, and neither is filled. Where
// holes touch each other, gaps may stay between the patches, which a second call often closes.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

struct FillHoleVolumic {
    struct Input {
        const std::vector<MeshHole>& Holes;  // of the mesh; stale afterwards
        double MaxSqEdgeLength = 1e38;       // the squared length that new edges should keep to; 0: any
        // Unless 0, the patches are refined, and curved by the normals of their vertices; but not where they would cut
        // the mesh.
        double Tension = 0.0;
        // Drops a patch unless one of its own borders lies wholly on the mesh. Along hundreds of ragged edges a few
        // corners often stay open: then the whole hole does, and without the check only these.
        bool CheckBorderMatch = true;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    struct Output {
        // Of its own: the triangles around the holes, and all that was found to close them. Patches that lie in a plane
        // are pieces apart there.
        Data::Surface::Mesh Mesh;
        std::uint32_t OpenEdges = 0;  // of the holes, that no new triangle has
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also when some holes stay open
        EmptyMesh = 1,
        EmptyHoles = 2,
        NegativeLength = 3,
        // Also for an empty hole, and when no triangle around the holes is of use. A requested stop leaves
        // the mesh as it was, or with all patches, some of them flat.
        ExceptionOccurred = 4,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Reconstruction
