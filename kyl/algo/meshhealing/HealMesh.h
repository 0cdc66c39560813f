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
    };
    struct Output {
        kyl::Mesh Mesh;  // a new one
        // Parts on which a step failed. They are in the mesh as far as they have got.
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

// What is closed once it is welded has an inside, and so has what only lacks single triangles, or holes less than half
// as wide as itself. A bent sheet whose outline has three edges passes for a solid that lacks one triangle. Of all such
// solids the outer surface stays, exactly: they may cross, touch, lie in each other and run through themselves, as
// noisy scans do. A wall goes when it has solid on both sides, or lies within a solid, and what is thinner than the
// tolerance counts as none: a noisy scan may still cross itself by less than that. Where solids only touch, each gets
// an edge or a vertex of its own. A solid with holes of more than three edges hides nothing, and neither does one that
// it crosses: what lies in them stays, unless it is a closed body that touches them. So a room drawn as one layer that
// faces outwards loses the closed things that stand on its floor: heal these by themselves. But a hole that a closed
// body runs through is closed around that.
//
// Open sheets are joined where their borders meet, and cut where they cross each other or a solid. Each then goes on
// beyond the cut, also into a solid, with vertices of its own. A sheet that only ends at another surface stays as it
// is, and so do a solid and a sheet that lie on each other, as a box and its floor; but a triangle that both have, one
// for each side, is there once. Nothing goes but what is there twice, sheets that lie wholly within a closed solid, and
// a few crumbs that stand on one: less than a thousandth of the area in all. An edge in which three sheets meet stays
// one. A tangle in which most triangles cross well over a hundred others isn't cut.
//
// Triangles that face against their neighbours are turned: a sheet then faces as most of its area did. Solids face
// outwards, unless all triangles agree that the mesh is inside out, as a room is. What faces inwards within a solid is
// a cavity. If it touches the wall there, it is a solid that was inside out; but among pieces with holes, or loose
// triangles, nothing tells, and their common face stays as a sheet. A closed sheet with two sides is a wall within a
// solid, but furniture in a room: so shells of which one fills the other must face outwards, or some are lost. Holes
// stay open, and thin triangles stay: Details::HealMesh has steps for both.
//
// The patch of a large hole that was filled before may run in front of other parts of the surface. Both may go then,
// with Success.
struct HealMesh {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;  // required; only read
        // A length, which should be above what the mesh's file rounds. Vertices of different pieces, and those at
        // borders, are welded within it; borders within 10 times, and T-junctions within 100 times as much, but for
        // those across a gap that is wider than the edges beside it are long, and those between surfaces that lie over
        // each other within 8 degrees, as the two skins of sheet metal. Borders with some edges shorter than 10 times
        // may keep slits between them. Where welding would make more than a hundredth of the surface vanish or fold, as
        // with edges shorter than that, it is an error.
        double Tolerance = 0.001;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        kyl::Mesh Mesh;                     // a new one
        std::uint32_t FailedPartCount = 0;  // where sheets still cross something, and 1 more if solids do, or stayed
    };
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        Success = 1,
        Error = 2,  // also after a stop, and when the tolerance is too large for the triangles
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace Experimental
}  // namespace kyl::Algo::MeshHealing
