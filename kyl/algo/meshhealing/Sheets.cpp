#include "kyl/algo/meshhealing/Sheets_internal.h"

#include <algorithm>
#include <cstdint>
#include <set>
#include <utility>
#include <vector>

#include "kyl/algo/fusion/TJunctions_internal.h"
#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MendFolds_internal.h"
#include "kyl/algo/meshhealing/MeshAlignNormals.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/data/extradata/TriangleLayeredIndices.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::PreviousCorner;
using Data::Surface::Details::FanOf;
using Data::Surface::Details::SeparateFans;

namespace {

struct Parts {
    Mesh WithSheets, Solids;  // the latter may be empty
};

// Solids that no sheet meets need no cuts. Nothing after an error.
std::optional<Parts> FindParts(const Mesh& sheets, const Mesh& solids, double tolerance, Thermometer* progress) {
    Mesh all = sheets.Clone();
    all.AddMesh(solids, false, nullptr);
    MeshTriangleAnalysis::InOut inOut{&all};
    if (MeshTriangleAnalysis::Compute({tolerance, false, MeshTriangleAnalysis::Analysis::Parts, progress}, inOut) !=
        MeshTriangleAnalysis::ExitCode::Success)
        return {};
    std::set<std::uint32_t> withSheets;
    std::vector<unsigned> met, others;
    for (const Triangle* const t : all.GetTriangles()) {
        const std::uint32_t part = GetHealingEd(t)->PartId;
        if (t->TableIndex < sheets.GetTriangleCount()) withSheets.insert(part);
        (withSheets.contains(part) ? met : others).push_back(t->TableIndex);
    }
    return Parts{PartOf(all, met), PartOf(all, others)};
}

// Where sheets cross, each goes on with its own triangles, and one that crosses itself goes straight on. Each set is a
// sheet, by the layered indices that its triangles had before the cut; what lies beyond belongs to the last one. An odd
// number meets where a face ends that was there twice: the one that is left may be of either sheet, and goes straight
// on.
void LinkSheets(Mesh& mesh, const Collection::DisjointSets& sheets) {
    const auto sheetOf = [&](const EdgeTable::Side& side) {
        return sheets.find(std::min(Data::ExtraData::GetLayeredIndex(mesh, side.Owner), sheets.size() - 1));
    };
    constexpr double Straight = -0.999;
    struct Joint {
        int Misfit;   // 2 between two sheets, and 1 if they face opposite ways
        double Bend;  // the cosine of the angle between the two, as seen along the edge
        const EdgeTable::Side *First, *Second;
    };
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
        if (sides.size() < 2) return;
        const GPointDouble& start = mesh.GetVertex(low).Position;
        const GVector3 along = (mesh.GetVertex(sides[0].High).Position - start).Normalized();
        const auto across = [&](const EdgeTable::Side& side) {
            const GVector3 way = mesh.GetTriangle(side.Owner).Corner(PreviousCorner(side.Edge)) - start;
            return (way - Dot(way, along) * along).Normalized();
        };
        const bool isOdd = sides.size() % 2 == 1;
        std::vector<Joint> joints;
        for (const EdgeTable::Side& a : sides) {
            mesh.GetTriangle(a.Owner).Neighbor[a.Edge] = nullptr;
            for (const EdgeTable::Side* b = &a + 1; b != sides.data() + sides.size(); ++b) {
                const double bend = Dot(across(a), across(*b));
                const bool goesOn = isOdd && bend < Straight;
                const int misfit = goesOn ? 0 : 2 * (sheetOf(a) != sheetOf(*b)) + (a.Rises == b->Rises);
                joints.push_back({misfit, bend, &a, b});
            }
        }
        std::ranges::stable_sort(joints, {}, [](const Joint& j) { return std::pair(j.Misfit, j.Bend); });
        for (const auto& [misfit, bend, a, b] : joints) {
            Triangle &first = mesh.GetTriangle(a->Owner), &second = mesh.GetTriangle(b->Owner);
            if (first.Neighbor[a->Edge] || second.Neighbor[b->Edge]) continue;
            first.Neighbor[a->Edge] = &second;
            second.Neighbor[b->Edge] = &first;
        }
    });
    SeparateFans(mesh.Convert(), FanOf::Links);
}

// How many parts still have triangles that cross each other.
std::uint32_t CountCrossedParts(Mesh& mesh, double tolerance, Thermometer* progress) {
    const auto crossings = FindDeepCrossingPairs(mesh.Convert(), tolerance, progress);
    if (crossings.empty()) return 0;
    Collection::DisjointSets parts(mesh.GetTriangleCount());
    for (const auto& [a, b] : crossings) parts.unite_lock_free(a, b);
    for (const Triangle* const t : mesh.GetTriangles())
        for (const Triangle* const n : t->Neighbor)
            if (n) parts.unite_lock_free(t->TableIndex, n->TableIndex);
    std::set<std::uint32_t> crossed;
    for (const auto& pair : crossings) crossed.insert(parts.find(pair.first));
    return std::uint32_t(crossed.size());
}

}  // namespace

std::optional<HealMesh::Output> JoinAndCut(const Mesh& sheets, const Mesh& solids, double tolerance,
                                           Thermometer* progress) {
    using enum HealingStep;
    ProgressStages stages(progress, {1, 2, 1});
    Mesh joined = Welded(sheets, 10.0 * tolerance, Weld::Borders);
    Fusion::Details::CloseTJunctions(joined.Convert(), 100.0 * tolerance, 10.0 * tolerance, nullptr);
    TidyUp(joined, progress);
    const std::optional<Parts> parts = FindParts(joined, solids, tolerance, stages.Next());
    if (!parts) return {};

    Collection::DisjointSets sheetOf(joined.GetTriangleCount() + 1);  // the last one is for solids
    EdgeTable(joined).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides) sheetOf.unite_lock_free(sides[0].Owner, side.Owner);
    });
    const Data::ExtraData::ScopeWithLayeredIndices indices(parts->WithSheets);
    auto [healed, code] = HealMesh::Compute({.Mesh = &parts->WithSheets,
                                             .Tolerance = tolerance,
                                             .InitialSteps = {ReorientNormals, MeshAnalysis},
                                             .ParallelSteps = {SplitTriangleByIntersections},
                                             .ProgressBar = stages.Next()});
    if (code != HealMesh::ExitCode::Success) return {};
    LinkSheets(healed.Mesh, sheetOf);
    Data::ExtraData::RemoveLayeredIndices(healed.Mesh);
    MeshAlignNormals::InOut linked{&healed.Mesh};
    if (MeshAlignNormals::Compute({}, linked) != MeshAlignNormals::ExitCode::Success) return {};
    MendFolds(healed.Mesh, progress, Mending::Strict, nullptr, &parts->WithSheets.Convert());  // slivers beside cuts
    healed.FailedPartCount = std::max(healed.FailedPartCount, CountCrossedParts(healed.Mesh, tolerance, stages.Next()));
    healed.Mesh.AddMesh(parts->Solids, false, nullptr);
    SeparateFans(healed.Mesh.Convert(), FanOf::Links);  // that has welded all that touches
    return std::move(healed);
}

}  // namespace kyl::Algo::MeshHealing::Details
