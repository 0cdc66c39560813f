// From a broken mesh to a sound one: lists the defects, heals, fills the holes, reduces, and tells what remains.
//
//     repair_mesh broken.stl sound.stl
//     repair_mesh broken.stl light.stl 5000     with so many triangles
//     repair_mesh                               a generated ring
#include <algorithm>
#include <charconv>
#include <cstdint>
#include <iomanip>
#include <iostream>
#include <numeric>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "Files.h"
#include "kyl/algo/deformation/reduction/ReduceMesh.h"
#include "kyl/algo/meshhealing/ExtractEdgeInfo.h"
#include "kyl/algo/meshhealing/HealMesh.h"
#include "kyl/algo/meshrepair/ComputeMeshDefects.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "Samples.h"

using namespace kyl;
using namespace kyl::Examples;

namespace {

// Built from the same lists of formats that the program reads and writes, so the help follows when
// those change.
const std::string Usage = "usage: repair_mesh [INPUT OUTPUT [TRIANGLES]]\n  INPUT      a mesh: " + MeshesRead +
                          "\n  OUTPUT     the repaired one: " + MeshesWritten + R"(
  TRIANGLES  how many it may have; without a number it isn't reduced
Without files, a sample is written into the current folder, and repaired.)";

struct Defects {
    std::size_t Open = 0, NonManifold = 0, Misoriented = 0;  // edges: of one triangle, of three or more, of two opposed
    std::size_t Flat = 0, Repeated = 0, Crossing = 0;        // triangles, and pairs of them
};

// Takes the triangle defects from ComputeMeshDefects and the edge defects from a walk over the
// edges. The mesh can't be const, since a search tree is created in it first.
Defects FindDefects(Mesh& mesh) {
    using Algo::MeshHealing::Details::ExtractEdgeInfo;
    using Algo::MeshRepair::ComputeMeshDefects;
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    // The tolerance grows with the mesh: one 2000 across is checked with 2e-6, whatever its unit.
    const auto [found, foundCode] = ComputeMeshDefects::Compute({mesh, 1e-9 * mesh.ComputeMaxDimension()});
    const auto [edges, edgesCode] = ExtractEdgeInfo::Compute({&mesh});
    if (foundCode != ComputeMeshDefects::ExitCode::Success || edgesCode != ExtractEdgeInfo::ExitCode::Success)
        throw std::runtime_error("the mesh can't be checked");
    Defects defects{.Flat = found.DegenerateTriangles.size(),
                    .Repeated = found.SimilarTriangles.size(),
                    .Crossing = found.IntersectingPairs.size()};
    for (const auto& [signature, edge] : edges.Edges) {
        // True if t goes round from FirstVertex to SecondVertex. When FirstVertex is its last
        // corner, at index 2, the remainder (2 + 1) % 3 leads back to the corner at index 0.
        const auto runsForward = [&](const Triangle* t) {
            return t->Vertex[(t->FindVertexIndex(edge.FirstVertex) + 1) % 3] == edge.SecondVertex;
        };
        defects.Open += edge.Triangles.size() == 1;
        defects.NonManifold += edge.Triangles.size() > 2;
        // Two neighbours that face the same way run along their common edge in opposite
        // directions, so equal answers mean that one of them is turned over. An edge of three or
        // more triangles has no such pair and counts as non-manifold only.
        defects.Misoriented +=
            edge.Triangles.size() == 2 && runsForward(edge.Triangles[0]) == runsForward(edge.Triangles[1]);
    }
    return defects;
}

// Welds, removes what is there twice, cuts along crossings and drops what lies inside.
Mesh Heal(const Mesh& mesh) {
    using Algo::MeshHealing::Experimental::HealMesh;
    constexpr double Rounding = 1e-5;  // of the size: files keep six digits
    ProgressLine line("Healing");
    // A mesh 200 across is healed with a tolerance of 0.002.
    const auto [healed, exitCode] = HealMesh::Compute({&mesh, Rounding * mesh.ComputeMaxDimension(), line.Gauge()});
    if (exitCode != HealMesh::ExitCode::Success) throw std::runtime_error("the healing failed");
    // Parts that failed don't end the program: the mesh goes on to the next steps, and the table
    // of Tell shows what is still wrong with it.
    if (healed.FailedPartCount > 0) line.Remark("not all of it");
    return healed.Mesh;
}

// But for the outlines of flat sheets, and those that could only be closed across another part. Bent ones get a patch.
void FillHoles(Mesh& mesh) {
    using namespace Algo::Reconstruction;
    ProgressLine line("Filling");
    std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
    std::size_t filled = 0;
    for (MeshHole& hole : holes) {
        // Each hole gets an equal share of the bar, so with four holes each one moves it by a
        // quarter. Without holes the loop body isn't entered, and nothing is divided by zero.
        Thermometer share(1.0 / double(holes.size()), line.Gauge());
        // This relies on new triangles going to the end of the table: the count from before is
        // then the index of the first one that the filling adds.
        const std::uint32_t before = mesh.GetTriangleCount();
        if (FillHole::Compute({.StopIfIntersection = true, .ProgressBar = &share}, {&mesh, &hole}) ==
            FillHole::ExitCode::Success) {
            ++filled;
            continue;
        }
        // A filling that stops halfway may leave triangles behind. If there were 100 before and
        // there are 104 now, the indices 100 to 103 are deleted, and the hole is as open as it
        // was.
        std::vector<unsigned> unfinished(mesh.GetTriangleCount() - before);
        std::iota(unfinished.begin(), unfinished.end(), before);
        mesh.DeleteTriangles(unfinished);
    }
    line.Remark(std::to_string(filled) + " of " + std::to_string(holes.size()) + " borders closed");
}

// A triangle that had its back beside it is open once that has gone. Such scraps are next to nothing, all together;
// more than that is a sheet.
void DropScraps(Mesh& mesh) {
    constexpr double NextToNothing = 1e-4;  // of the area
    std::vector<unsigned> open;
    double area = 0.0;
    for (const std::vector<Triangle*>& piece : Data::Surface::PiecesOf(mesh.Convert().Triangles)) {
        // One triangle on a free border makes the whole piece open, and then all its triangles are
        // collected, not just those at the border.
        if (std::ranges::none_of(piece, [](const Triangle* t) { return t->IsOnFreeBorder(); })) continue;
        for (const Triangle* const t : piece) {
            open.push_back(t->TableIndex);
            area += t->GetArea();
        }
    }
    // Either all open pieces go or none does. On a surface of 50,000 the limit is 5. A mesh that
    // is itself one open sheet has its full area in the sum and so stays.
    if (open.empty() || area >= NextToNothing * mesh.ComputeSurface()) return;
    mesh.DeleteTriangles(open);
    mesh.Convert().UpdateTriUsing(Data::Surface::GPolyhedron::DeleteUnused);  // their corners, too
    std::cout << "Triangles left out, as they would stay open: " << open.size() << "\n";
}

Mesh Reduce(const Mesh& mesh, std::uint64_t count) {
    using Algo::Deformation::ReduceMesh;
    ProgressLine line("Reducing");
    const auto [light, exitCode] =
        ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = count, .ProgressBar = line.Gauge()});
    if (exitCode == ReduceMesh::ExitCode::Failed) throw std::runtime_error("the reduction failed");
    // Success alone makes the reduced mesh count; with other codes that aren't Failed, the mesh is
    // returned as it came.
    const Mesh& result = exitCode == ReduceMesh::ExitCode::Success ? light : mesh;
    if (result.GetTriangleCount() > count) line.Remark("its shape needs more triangles");
    return result;
}

// Pointers to the members let one loop print both columns of a row and gather the defects that are
// left.
void Tell(const Defects& before, const Defects& after) {
    std::string remains;
    // The width of 34 is that of the indent, the name and the first number, 2 + 24 + 8, so the
    // heading ends where the numbers below it end.
    std::cout << std::setw(34) << "before" << std::setw(8) << "after"
              << "\n";
    for (const auto& [name, count] : {std::pair{"open edges", &Defects::Open},
                                      {"non-manifold edges", &Defects::NonManifold},
                                      {"misoriented edges", &Defects::Misoriented},
                                      {"flat triangles", &Defects::Flat},
                                      {"repeated triangles", &Defects::Repeated},
                                      {"crossing pairs", &Defects::Crossing}}) {
        std::cout << "  " << std::left << std::setw(24) << name << std::right << std::setw(8) << before.*count
                  << std::setw(8) << after.*count << "\n";
        if (after.*count > 0) remains += (remains.empty() ? "" : ", ") + std::to_string(after.*count) + " " + name;
    }
    std::cout << (remains.empty() ? "The mesh is manifold and closed" : "What remains: " + remains) << ".\n";
}

// Text after the digits, as in "5000x", stops the parser before the end, and so does a minus sign
// at the start. Empty text and a number too large for 64 bits do reach the end, but leave the
// count at 0, which the second test turns down.
std::uint64_t ToCount(const std::string& text) {
    std::uint64_t count = 0;
    const char* const end = text.data() + text.size();
    if (std::from_chars(text.data(), end, count).ptr != end || count == 0)
        throw std::runtime_error("the number of triangles must be 1 or more, not \"" + text + "\"");
    return count;
}

}  // namespace

int main(int argc, char** argv) try {
    std::vector<std::string> arguments(argv + 1, argv + argc);
    if (arguments.empty()) {
        arguments = {"ring.stl", "ring_repaired.stl", "5000"};
        std::cout << "A sample: " << arguments[0] << "\n";
        WriteMesh(Samples::BrokenRing(), arguments[0]);
    } else if (arguments.size() != 2 && arguments.size() != 3) {
        std::cerr << Usage << "\n";
        return 2;
    }
    // Here 0 means that nothing is reduced. It can't come from the user, as ToCount rejects it. A
    // wrong number is reported before the mesh is read.
    const std::uint64_t target = arguments.size() == 3 ? ToCount(arguments[2]) : 0;
    RequireOutput(arguments[1], MeshesWritten, "mesh");

    Mesh mesh = ReadMesh(arguments[0]);
    const std::uint32_t triangles = mesh.GetTriangleCount();
    // Measured now, because the healed mesh takes the place of this one and the last message needs
    // the old area.
    const double area = mesh.ComputeSurface();
    const Defects before = FindDefects(mesh);
    mesh = Heal(mesh);
    // The order matters: DropScraps takes whatever still has a free border for a leftover, so the
    // holes must have had their chance to be closed. Reducing comes last, so that the patches
    // count towards the target, too.
    FillHoles(mesh);
    DropScraps(mesh);
    if (target > 0) mesh = Reduce(mesh, target);

    WriteMesh(mesh, arguments[1]);
    Mesh written = ReadMesh(arguments[1]);  // as others see it: there, parts that touch in an edge share it
    Tell(before, FindDefects(written));
    // The volume has a sign, which is negative when the triangles face inwards.
    if (mesh.ComputeVolume() < 0.0) std::cout << "The mesh faces inwards: that suits a room, but no solid.\n";
    std::cout << triangles << " triangles became " << mesh.GetTriangleCount() << ", with " << std::fixed
              << std::setprecision(1) << 100.0 * mesh.ComputeSurface() / area << " % of the area: " << arguments[1]
              << "\n";
    return 0;
} catch (const std::exception& error) {
    return TellFailure("repair_mesh", error);
}
