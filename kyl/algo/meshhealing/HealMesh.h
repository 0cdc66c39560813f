// A sound mesh from a defective one.
//
//     const auto [healed, exitCode] = Experimental::HealMesh::Compute({&mesh, 1e-6});
//
// Experimental::HealMesh has the standard steps; Details::HealMesh takes any, and writes a log.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/meshhealing/HealingStep.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshHealing {
namespace Details {

// The initial steps run on a copy of the whole mesh, the parallel ones on each of its parts (see ExplodeMeshByParts),
// and the final ones on all parts together. HealingStep.h tells what each step does.
struct HealMesh {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;  // required; only read
        double Tolerance = 0.001;         // a length, not negative: far below that of the shortest edge that matters
        std::vector<HealingStep> InitialSteps = {};
        std::vector<HealingStep> ParallelSteps = {};  // without any, the mesh isn't taken apart
        std::vector<HealingStep> FinalSteps = {};
        OptionalLog LogStream = {};          // gets a line for each step: status, duration and message
        bool Parallel = true;                // several parts at once; the log then leaves out their steps
        Thermometer* ProgressBar = nullptr;  // may be null
        // Where a part ends with longer borders, more non-manifold edges, new crossings or folds, or without surface
        // that could be seen, that place becomes what it was, and the part counts as failed. Few new crossings may stay
        // where fifty times as many went for them. Not for FillHoles and Remesh, which edit in place. A part in which
        // thousands of triangles cross dozens or hundreds of others each stays as it is, and counts as failed, too.
        bool UndoHarm = false;
    };
    struct Output {
        kyl::Mesh Mesh;  // a new one
        // Parts on which a step failed, or was undone somewhere. They are in the mesh as far as they have got.
        std::uint32_t FailedPartCount = 0;
    };
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        NoStep = 1,
        Success = 2,
        Error = 3,  // an initial or final step failed, the tolerance is no length, or a stop was requested
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace Details

namespace Experimental {

// Welds vertices, removes doubled triangles and sheets, closes cracks, cuts the mesh where it crosses itself, and
// orients each piece alike. Of a sheet that is there for both sides, one stays, with the texture that it had. Fins that
// stand on a surface go where they are a few crumbs or can't be seen, as within a solid. Of solids that cross or touch,
// their union stays, with an edge or a vertex for each where they only touch in one; of a closed surface that runs
// through itself, as noisy scans do, the outside, if it faces outwards; of other sheets, the two largest of those that
// meet in an edge, but for hidden ones where one that can be seen would go. Where triangles of the mesh contradict each
// other, or most are there for both sides, its closed pieces turn outwards; else the mesh keeps the side that it has.
// It neither fills holes nor removes degenerated triangles, beyond those that welding collapses: Details::HealMesh has
// steps for both.
//
// Solids may have holes. Where a part would fail, they are closed for the time of the work, so that what lies within
// can be told and goes. They are open again afterwards, but for one that another piece of the part runs through: there
// the gap is closed.
//
// Neighbours that lie on each other are the last to go, where that costs no more than crumbs: as at flat tetrahedra, or
// at the bottom of slits without width. Others open by a hair, where there is room.
//
// Solids that touch in faces, edges and corners, but don't cross, as voxels do, only lose the walls between them, also
// where some are there twice or inside out, or a few triangles are lost. Of others that meet, a Boolean may make the
// union: at once, or where the steps miss it. Those that cross themselves are healed one by one before.
//
// Where files round places, triangles may cross by a trace. So in a mesh with crossings, faces that are square to an
// axis, or in a turned model to its largest faces, get into one plane with those within the tolerance of them. If a
// part would fail, vertices move out of crossings, by at most 10 times the tolerance.
//
// A part keeps its non-manifold edges when one of its sheets runs on through such an edge, as at a fin. A place stays
// as it was, and its part counts as failed, when healing would open it, leave it less manifold, or cost more than half
// a percent of the part's area that can be seen: as where the line of a crossing ends at a border, or a third sheet is
// no crumb. All other places are healed, and cost a fifth of a percent together. A million triangles take 1.4 GB.
struct HealMesh {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;  // required; only read
        // A length. Vertices within it are welded, borders within 10 times and T-junctions within 100 times as much;
        // all within less, where that would tear the mesh.
        double Tolerance = 0.001;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    using Output = Details::HealMesh::Output;
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        Success = 1,
        Error = 2,  // also after a stop, and when a part failed and the mesh would be more open than it came
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace Experimental
}  // namespace kyl::Algo::MeshHealing
