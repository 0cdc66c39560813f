// A flood fill decides which triangles to turn; they are turned when it is over.
#include "kyl/algo/meshhealing/MeshAlignNormals.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = MeshAlignNormals::ExitCode;

namespace {

// Open means that no flood has come by yet; none is left open when Judge is done. Verdicts are
// indexed by the triangle's TableIndex.
enum class Verdict : std::uint8_t { Open, Stays, Turns };

// On a one-sided surface, the flood ends in a seam anywhere, often right through what was sound. It is only worth that
// where it is shorter than the one that was there.
void KeepShorterSeams(const Mesh& mesh, const EdgeTable& edges, std::vector<Verdict>& verdicts) {
    if (std::ranges::find(verdicts, Verdict::Turns) == verdicts.end()) return;
    Collection::DisjointSets sheets(verdicts.size());
    const auto forEachShared = [&](const auto& visit) {
        edges.ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
            // Only edges with exactly two sides join triangles into a sheet or count as seams;
            // borders and edges with three or more sides do neither.
            if (sides.size() == 2) visit(low, sides[0], sides[1]);
        });
    };
    forEachShared([&](std::uint32_t, const EdgeTable::Side& a, const EdgeTable::Side& b) {
        sheets.unite_lock_free(a.Owner, b.Owner);
    });
    std::vector<double> gains(verdicts.size());  // the length of the seams that go, by sheet
    forEachShared([&](std::uint32_t low, const EdgeTable::Side& a, const EdgeTable::Side& b) {
        if (verdicts[a.Owner] == verdicts[b.Owner]) return;
        const double length = (mesh.GetVertex(a.High).Position - mesh.GetVertex(low).Position).Length();
        // Sides that rise alike run along the edge in the same direction, which is a seam now.
        // Turning just one of the two closes it, while at a sound edge it opens one. A sheet that
        // closes 3 and opens 5 has a gain of -2.
        gains[sheets.find(a.Owner)] += a.Rises == b.Rises ? length : -length;
    });
    // A sheet is turned as judged or left alone as a whole, since undoing only a part would make
    // new seams. A tie leaves it alone, and so does a gain that is not a number.
    for (std::uint32_t t = 0; t < verdicts.size(); ++t)
        if (!(gains[sheets.find(t)] > 0.0)) verdicts[t] = Verdict::Stays;
}

std::vector<Verdict> Judge(const Mesh& mesh, bool useMergedChunkId) {
    const EdgeTable edges(mesh);
    std::vector<Verdict> verdicts(mesh.GetTriangleCount(), Verdict::Open);
    const auto spreadFrom = [&](std::vector<std::uint32_t> references) {
        // References get their verdict before the flood starts, because each step derives the next
        // verdict from that of the triangle it comes from.
        for (const std::uint32_t t : references) verdicts[t] = Verdict::Stays;
        edges.Flood(references, [&](std::uint32_t from, std::uint32_t to, bool isSameWay) {
            // The first flood to arrive decides; refusing judged triangles also ends the flood on
            // closed surfaces.
            if (verdicts[to] != Verdict::Open) return false;
            // Two triangles that run along their edge the same way need opposite verdicts, others
            // equal ones. So from one that turns, a neighbour running the same way stays, and one
            // running the other way turns along.
            verdicts[to] = isSameWay != (verdicts[from] == Verdict::Turns) ? Verdict::Turns : Verdict::Stays;
            return true;
        });
    };

    std::vector<std::uint32_t> firstOfChunks;
    std::unordered_set<std::uint32_t> chunks;
    for (const Triangle* const t : mesh.GetTriangles()) {
        const MeshHealingInfoExtraData& record = *GetHealingEd(t);
        // The first triangle of each chunk in table order sets the direction. Every triangle must
        // have its healing record by now, as it is dereferenced here.
        if (chunks.insert(useMergedChunkId ? record.MergedChunkId : record.ChunkId).second)
            firstOfChunks.push_back(t->TableIndex);
    }
    spreadFrom(std::move(firstOfChunks));
    // Whatever no chunk's first triangle could reach over edges takes its own lowest triangle as
    // reference.
    for (std::uint32_t t = 0; t < verdicts.size(); ++t)
        if (verdicts[t] == Verdict::Open) spreadFrom({t});
    KeepShorterSeams(mesh, edges, verdicts);
    return verdicts;
}

ExitCode Run(const MeshAlignNormals::Input& iParam, Mesh& mesh) {
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    ProgressStages progress(iParam.TheThermometer, {0.2, 0.8});

    MeshTriangleAnalysis::InOut inOut{&mesh};
    const auto analysed =
        MeshTriangleAnalysis::Compute({0.0, false, MeshTriangleAnalysis::Analysis::AllChunks, progress.Next()}, inOut);
    if (analysed != MeshTriangleAnalysis::ExitCode::Success) return ExitCode::Error;
    const std::vector<Verdict> verdicts = Judge(mesh, iParam.UseMergedChunkId);
    // This is the last stop before triangles are turned; up to here the verdicts are only a list.
    ThrowIfStopped(progress.Next());

    constexpr short AllThatTurnsAlong = 0xFF;
    mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (Triangle* const t : mesh.GetTriangles()) {
        if (verdicts[t->TableIndex] == Verdict::Turns) t->Invert(AllThatTurnsAlong);
        // Triangles that stay are marked too: the flag says that the direction is settled, not
        // that it was changed.
        GetHealingEd(t)->OrientationFixed = 1;
    }
    TidyUp(mesh);
    return ExitCode::Success;
}

}  // namespace

// The mesh must be set, as it is dereferenced before Run can look whether it is empty.
ExitCode MeshAlignNormals::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam, *ioParam.Mesh);
}

}  // namespace kyl::Algo::MeshHealing::Details
