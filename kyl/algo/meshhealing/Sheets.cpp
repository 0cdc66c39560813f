#include "kyl/algo/meshhealing/Sheets_internal.h"

#include <algorithm>
#include <cstdint>
#include <set>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/ComputeSelfIntersections.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MendFolds_internal.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/algo/meshhealing/SuppressDoubleChunk.h"
#include "kyl/algo/meshhealing/TriangleContact.h"
#include "kyl/algo/meshhealing/TrianglesSplit.h"
#include "kyl/data/extradata/TriangleLayeredIndices.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/repair/CrossingPairs_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::Details::FanOf;
using Data::Surface::Details::FindDeepCrossingPairs;
using Data::Surface::Details::IsTangle;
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

// Where a surface only ends or bends at another one, or lies on a solid, neither is cut. Sheets in one plane are, and
// then count once. The first layered indices are those of sheets.
bool GoesThrough(const TriangleIntersection& meeting, std::uint32_t sheetTriangles, double tolerance) {
    const auto& [first, second] = meeting.Triangles;
    if (SelfIntersection::AreParallel(first->GetNormal(0).Normalized(), second->GetNormal(0).Normalized()))
        return std::max(Data::ExtraData::GetLayeredIndex(*first), Data::ExtraData::GetLayeredIndex(*second)) <
               sheetTriangles;

    const SimpleSegment& line = meeting.Segments[0];
    const auto passes = [&](const Triangle& t, const Triangle& other) {
        const GVector3 normal = other.GetNormal(0).Normalized();
        const auto heightOf = [&](const MeshVertex* v) { return Dot(v->Position - line.Origin(), normal); };
        for (int k = 0; k < 3; ++k) {
            const MeshVertex *const a = t.Vertex[k], *const b = t.Vertex[NextCorner(k)];
            const auto isOnEdge = [&](const GPointDouble& p) {
                return IsAligned({a->Position, p, b->Position}, tolerance);
            };
            if (!isOnEdge(line.Origin()) || !isOnEdge(line.End())) continue;
            const Triangle* const next = t.Neighbor[k];
            if (!next) return false;
            const auto beyond =
                std::ranges::find_if(next->Vertex, [=](const MeshVertex* v) { return v != a && v != b; });
            const auto [low, high] = std::minmax({heightOf(t.Vertex[PreviousCorner(k)]), heightOf(*beyond)});
            return low < -tolerance && high > tolerance;
        }
        return true;
    };
    return line.IsNotNull(tolerance) && passes(*first, *second) && passes(*second, *first);
}

// Where sheets or solids cross, each goes on with its own triangles, and a sheet that meets itself goes straight on.
// Each is a set, by the layered indices that its triangles had before the cut; the first ones are those of sheets.
// Once only one of two triangles in one place is left, a sheet in the same plane goes on at its border, and what else
// has no neighbour.
void LinkSheets(Mesh& mesh, const Collection::DisjointSets& owners, std::uint32_t sheetTriangles) {
    const auto indexOf = [&](const EdgeTable::Side& side) {
        return Data::ExtraData::GetLayeredIndex(mesh, side.Owner);
    };
    constexpr double Straight = -0.999;
    struct Joint {
        int Misfit;   // 2 between two of them, and 1 if they face opposite ways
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
        const bool isEven = sides.size() % 2 == 0;  // then parts may only touch here, and their faces tell which
        std::vector<Joint> joints;
        for (const EdgeTable::Side& a : sides) {
            mesh.GetTriangle(a.Owner).Neighbor[a.Edge] = nullptr;
            for (const EdgeTable::Side* b = &a + 1; b != sides.data() + sides.size(); ++b) {
                const double bend = Dot(across(a), across(*b));
                const bool areInOnePlane =
                    !isEven && bend < Straight && std::max(indexOf(a), indexOf(*b)) < sheetTriangles;
                const bool areApart = !areInOnePlane && owners.find(indexOf(a)) != owners.find(indexOf(*b));
                joints.push_back({2 * areApart + (isEven && a.Rises == b->Rises), bend, &a, b});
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
}

// Cuts a part where it crosses itself. False where that can't be done.
bool CutCrossings(Mesh& mesh, const Collection::DisjointSets& owners, std::uint32_t sheetTriangles, double tolerance,
                  Thermometer* progress) {
    using Find = ComputeSelfIntersections;
    mesh.DeleteTriangleExtraData(GetHealingTypeId());  // its labels name only parts, and would pass for chunks
    if (IsTangle(mesh.Convert(), progress)) return false;
    const double enlargement = Data::Surface::Details::EnlargementOf(mesh.Convert());
    const Data::Surface::Details::EnlargedScope enlarged(mesh, enlargement);  // contacts have an absolute tolerance
    const double contact = ContactToleranceFor(mesh, enlargement * tolerance);
    ProgressStages stages(progress, {1, 1, 1});
    auto [found, code] = Find::Compute({&mesh, contact, ComputeIntersectionTriTriType::All, stages.Next()});
    if (code != Find::ExitCode::Success) return code == Find::ExitCode::NoIntersectionDetected;
    std::erase_if(found.Intersections,
                  [&](const auto& meeting) { return !GoesThrough(meeting, sheetTriangles, 2.0 * contact); });
    const auto cut =
        TrianglesSplit::Compute({&mesh, &found.Intersections, contact, /*KeepOverlappingChunks=*/true, stages.Next()});
    if (cut.ExitCode != TrianglesSplit::ExitCode::Success)
        return cut.ExitCode == TrianglesSplit::ExitCode::EmptyIntersections;
    // Only sheets in one plane count once: a solid and the sheet that it stands on may have triangles in common.
    std::vector<unsigned> ofSheets, ofSolids;
    for (const Triangle* const t : cut.Output.Mesh.GetTriangles())
        (Data::ExtraData::GetLayeredIndex(*t) < sheetTriangles ? ofSheets : ofSolids).push_back(t->TableIndex);
    Mesh sheets = PartOf(cut.Output.Mesh, ofSheets);
    LinkSheets(sheets, owners, sheetTriangles);  // tells a sheet that is there twice from two that only touch
    const auto single = SuppressDoubleChunk::Compute({&sheets, false, stages.Next()});
    if (single.ExitCode != SuppressDoubleChunk::ExitCode::Success) return false;
    mesh = single.Output.Mesh;
    mesh.AddMesh(PartOf(cut.Output.Mesh, ofSolids), false, nullptr);
    return true;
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
    ProgressStages stages(progress, {1, 2, 1});
    const double area = sheets.ComputeSurface() + solids.ComputeSurface();
    Mesh bordering = Welded(sheets, 10.0 * tolerance, Weld::Borders, area, progress), joined;
    CloseCracks(bordering, tolerance);
    TidyUp(bordering, progress);
    joined.AddMesh(bordering, false, nullptr);  // without the triangles that close up beside solids
    if (joined.IsEmpty()) return HealMesh::Output{solids};
    const std::optional<Parts> parts = FindParts(joined, solids, tolerance, stages.Next());
    if (!parts) return {};

    Collection::DisjointSets owners(joined.GetTriangleCount() + solids.GetTriangleCount());
    EdgeTable(joined).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides) owners.unite_lock_free(sides[0].Owner, side.Owner);
    });
    for (const Triangle* const t : parts->WithSheets.GetTriangles())
        for (const Triangle* const n : t->Neighbor)
            if (n) owners.unite_lock_free(t->TableIndex, n->TableIndex);
    const Data::ExtraData::ScopeWithLayeredIndices indices(parts->WithSheets);
    std::optional<std::vector<Mesh>> cut = ExplodeByPartIds(parts->WithSheets, nullptr);
    if (!cut) return {};
    HealMesh::Output healed;
    Thermometer* const cutting = stages.Next();
    for (Mesh& part : *cut) {
        ThrowIfStopped(progress);
        Thermometer share(1.0 / double(cut->size()), cutting);
        healed.FailedPartCount += !CutCrossings(part, owners, joined.GetTriangleCount(), tolerance, &share);
    }
    healed.Mesh.AddMesh(std::move(*cut), false, nullptr);
    LinkSheets(healed.Mesh, owners, joined.GetTriangleCount());
    SeparateFans(healed.Mesh.Convert(), FanOf::Links);
    Data::ExtraData::RemoveLayeredIndices(healed.Mesh);
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(healed.Mesh.Convert());
    TidyUp(healed.Mesh, progress);
    MendFolds(healed.Mesh, progress, nullptr, {&parts->WithSheets.Convert()});  // slivers beside cuts
    healed.FailedPartCount = std::max(healed.FailedPartCount, CountCrossedParts(healed.Mesh, tolerance, stages.Next()));
    healed.Mesh.AddMesh(parts->Solids, false, nullptr);
    SeparateFans(healed.Mesh.Convert(), FanOf::Links);  // that has welded all that touches
    return healed;
}

}  // namespace kyl::Algo::MeshHealing::Details
