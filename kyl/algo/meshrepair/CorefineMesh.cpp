// Searching and cutting take turns. One round is enough in general position; but pieces have rounded corners, and two
// triangles in one plane are cut along different diagonals, so a search may find new crossings among the pieces.
//
// Until the end, pieces have common vertices, so that a later cut through an edge reaches both sides of it. Repeated
// triangles go as soon as a search finds them. Left for later, they would lie on the pieces of their originals, in
// almost the same plane, and cross those at random.
#include "kyl/algo/meshrepair/CorefineMesh.h"

#include <algorithm>
#include <array>
#include <limits>
#include <memory>
#include <optional>
#include <set>
#include <unordered_set>
#include <utility>
#include <variant>

#include "kyl/algo/meshhealing/CutTriangles_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshrepair/ComputeMeshDefects_internal.h"
#include "kyl/algo/meshrepair/SnapMeshVertices.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/PointCells_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::MeshRepair {

using Data::Surface::MeshEdit;
using MeshHealing::Details::CutTriangles;
using MeshHealing::Details::DeleteWithVertices;
using MeshHealing::Details::RaiseToRounding;
using MeshHealing::Details::TriangleIntersection;
using ExitCode = CorefineMesh::ExitCode;

namespace {

constexpr int MostRounds = 15;  // each cuts what the cuts before have made to cross
constexpr int MostStalls = 2;   // rounds in a row that leave no fewer crossings, or more contacts

using PieceMarks = Data::Surface::ScratchOf<Triangle, std::monostate>;

// Moves pieces to the end of the mesh, onto vertices of their own.
void SetApart(MeshCore& mesh, const std::vector<Triangle*>& pieces) {
    if (pieces.empty()) return;
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    for (Triangle* const t : pieces) mesh.RemoveTriFromTable(t);
    for (Triangle* const t : pieces) {
        std::array<std::unique_ptr<MeshVertex>, 3> own;
        for (int k = 0; k < 3; ++k) {
            own[std::size_t(k)] = std::make_unique<MeshVertex>(t->Corner(k));
            Data::Surface::CompleteNewVertex(*own[std::size_t(k)], mesh, *t);
        }
        for (int k = 0; k < 3; ++k) {
            Data::Surface::CutLink(*t, k);
            t->Vertex[k] = own[std::size_t(k)].get();
            mesh.Vertices.RecordNewElm(own[std::size_t(k)].release());
        }
        mesh.InsertInTable(t);
    }
    mesh.UpdateTriUsing(MeshCore::DeleteUnused | MeshCore::RebuildAll);
}

// But for triangles that repeat others, and are about to go.
std::vector<TriangleIntersection> ToContacts(const Mesh& mesh, const std::vector<Intersections>& meetings,
                                             const std::set<std::uint32_t>& repeats) {
    std::vector<TriangleIntersection> contacts;
    for (const Intersections& meeting : meetings) {
        if (repeats.contains(meeting.TriangleIndex2)) continue;
        contacts.push_back(
            {{&mesh.GetTriangle(meeting.TriangleIndex1), &mesh.GetTriangle(meeting.TriangleIndex2)}, {}});
        for (const auto& [start, end] : meeting.Segments) contacts.back().Segments.emplace_back(start, end);
    }
    return contacts;
}

CutTriangles Cut(Mesh& mesh, const std::vector<TriangleIntersection>& contacts, double tolerance,
                 Thermometer* progress) {
    return CutTriangles::Compute(mesh.Convert(), contacts, RaiseToRounding(tolerance, mesh),
                                 CutTriangles::Corners::KeepApart, progress);
}

// Appends all pairs of triangles around vertices that lie within some tolerances of each other. False where there would
// be more pairs than "most", as where edges are no longer than that.
bool AddAroundCloseVertices(const Mesh& mesh, double tolerance, std::size_t most, Details::TrianglePairs& pairs) {
    const double reach = 30.0 * tolerance;
    const std::uint32_t count = mesh.GetVertexCount();
    Partition::PointCells cells(count, reach, 4.0);  // larger ones would hold many vertices of a fine mesh
    Collection::DisjointSets groups(count);
    std::vector<bool> isInGroup(count);
    std::size_t compared = 0;
    for (const MeshVertex* const v : mesh.GetVertices()) {
        cells.ForEachNear(v->Position, [&](std::uint32_t i) {
            ++compared;
            if (!((mesh.GetVertex(i).Position - v->Position).Length() < reach)) return;
            groups.unite_lock_free(i, v->TableIndex);
            isInGroup[i] = isInGroup[v->TableIndex] = true;
        });
        if (compared > most) return false;
        cells.Add(v->TableIndex, v->Position);
    }
    const Collection::PackedLists<std::uint32_t> around(count, [&](const auto& add) {
        for (const Triangle* const t : mesh.GetTriangles())
            for (const MeshVertex* const v : t->Vertex)
                if (isInGroup[v->TableIndex]) add(groups.find(v->TableIndex), t->TableIndex);
    });
    for (std::size_t group = 0; group < around.size(); ++group) {
        const std::span<const std::uint32_t> triangles = around[group];
        if (pairs.size() + triangles.size() * triangles.size() / 2 > most) return false;
        for (std::size_t i = 0; i < triangles.size(); ++i)
            for (std::size_t j = 0; j < i; ++j)
                if (triangles[i] != triangles[j]) pairs.push_back(std::minmax(triangles[i], triangles[j]));
    }
    return true;
}

// The triangles that came close to each other in a search. A cut moves nothing by more than some tolerances: so after
// it, only their pieces can meet, those of one triangle, and what lies around vertices that have come so near.
class CloseTriangles {
public:
    CloseTriangles(const Mesh& mesh, const Details::TrianglePairs& pairs, const std::set<std::uint32_t>& repeats) {
        for (const auto& [i, j] : pairs)  // repeated triangles are about to go
            if (!repeats.contains(i) && !repeats.contains(j))
                m_Pairs.emplace_back(&mesh.GetTriangle(i), &mesh.GetTriangle(j));
    }

    // Nothing where these are so many that a search among all is quicker, as where a town stands on one triangle.
    std::optional<Details::TrianglePairs> FindPairsOfPieces(const Mesh& mesh, const CutTriangles& cut,
                                                            double tolerance) const {
        constexpr std::size_t MostForEach = 32;  // triangle of the mesh
        const std::size_t most = MostForEach * mesh.GetTriangleCount();
        const Collection::PackedLists<const Triangle*> furtherOf(mesh.GetTriangleCount(), [&](const auto& add) {
            for (const auto& [t, piece] : cut.FurtherPieces) add(t->TableIndex, piece);
        });
        const std::unordered_set<const Triangle*> gone(cut.Gone.begin(), cut.Gone.end());
        Details::TrianglePairs pairs;
        const auto add = [&](const Triangle* a, const Triangle* b) {
            pairs.push_back(std::minmax(a->TableIndex, b->TableIndex));
        };
        for (const auto& [a, b] : m_Pairs) {
            if (gone.contains(a) || gone.contains(b)) continue;
            const auto furtherOfA = furtherOf[a->TableIndex], furtherOfB = furtherOf[b->TableIndex];
            if (pairs.size() + (furtherOfA.size() + 1) * (furtherOfB.size() + 1) > most) return {};
            add(a, b);
            for (const Triangle* const pieceOfB : furtherOfB) add(a, pieceOfB);
            for (const Triangle* const pieceOfA : furtherOfA) {
                add(pieceOfA, b);
                for (const Triangle* const pieceOfB : furtherOfB) add(pieceOfA, pieceOfB);
            }
        }
        for (const Triangle* const t : mesh.GetTriangles()) {
            const auto further = furtherOf[t->TableIndex];
            if (pairs.size() + further.size() * (further.size() + 1) / 2 > most) return {};
            for (std::size_t i = 0; i < further.size(); ++i) {
                add(t, further[i]);
                for (std::size_t j = 0; j < i; ++j) add(further[j], further[i]);
            }
        }
        if (!AddAroundCloseVertices(mesh, tolerance, most, pairs)) return {};
        return pairs;
    }

private:
    std::vector<std::pair<const Triangle*, const Triangle*>> m_Pairs;
};

// Pieces may come as close as the tolerance, and then seem to touch along an edge, wherever it is cut again.
bool DoCross(const Mesh& mesh, const Intersections& record, double tolerance) {
    const Triangle &a = mesh.GetTriangle(record.TriangleIndex1), &b = mesh.GetTriangle(record.TriangleIndex2);
    if (record.AreCoplanar) {
        const auto isLong = [&](const auto& s) { return (s.second - s.first).Length() > tolerance; };
        return std::ranges::any_of(record.Segments, isLong) && !IsDegenerateTriangle(a, 2.0 * tolerance) &&
               !IsDegenerateTriangle(b, 2.0 * tolerance);
    }
    constexpr double LeastDepth = 0.1;  // in tolerances. Those that only seem to cross stay below a thousandth
    return Data::Surface::Details::DoCrossDeeply(CornersOf(a), CornersOf(b), LeastDepth * tolerance);
}

// Success, or NotConverged.
ExitCode CutInRounds(Mesh& mesh, double tolerance, PieceMarks& isPiece, Thermometer* progress) {
    std::uint64_t before = std::numeric_limits<std::uint64_t>::max();
    std::size_t contactsBefore = std::numeric_limits<std::size_t>::max();
    std::optional<Details::TrianglePairs> among;  // else among all
    for (int round = 0, stalls = 0;; ++round) {
        Thermometer halfOfTheRest(0.5, ThermoShare::OfRest, progress);
        ProgressStages stages(&halfOfTheRest, {1, 1});
        Details::TrianglePairs pairs;
        const auto defects =
            Details::FindMeshDefects(mesh.Convert(), tolerance, stages.Next(), among ? &*among : nullptr, &pairs);
        among.reset();

        const std::vector<Intersections>& meetings = defects.TriangleIntersections;
        const auto count = std::uint64_t(std::ranges::count_if(
            meetings, [&](const Intersections& meeting) { return DoCross(mesh, meeting, tolerance); }));
        const std::vector<TriangleIntersection> contacts = ToContacts(mesh, meetings, defects.SimilarTriangles);
        const bool isStuck = count >= before || contacts.size() > contactsBefore;
        stalls = isStuck ? stalls + 1 : 0;
        if (count > 0 && (stalls == MostStalls || round == MostRounds)) return ExitCode::NotConverged;
        before = count;
        contactsBefore = contacts.size();

        const CloseTriangles close(mesh, pairs, defects.SimilarTriangles);
        DeleteWithVertices(mesh, {defects.SimilarTriangles.begin(), defects.SimilarTriangles.end()});
        // Triangles that touch are cut, too, but once.
        if (contacts.empty() || (count == 0 && round > 0)) return ExitCode::Success;
        const CutTriangles cut = Cut(mesh, contacts, tolerance, stages.Next());
        for (Triangle* const t : cut.Pieces) isPiece[*t];
        among = close.FindPairsOfPieces(mesh, cut, tolerance);
    }
}

Result<std::uint64_t, ExitCode> Run(const CorefineMesh::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("CorefineMesh_Mesh", mesh.Convert());
    if (mesh.IsEmpty()) return {0, ExitCode::EmptyMesh};
    if (!(iParam.Tolerance > 0.0)) return {0, ExitCode::InvalidTolerance};

    ProgressStages progress(iParam.ProgressBar, {1, 4});
    SnapMeshVertices::InOut snapped{&mesh};
    if (SnapMeshVertices::Compute({iParam.Tolerance, progress.Next()}, snapped) !=
            SnapMeshVertices::ExitCode::Success ||
        mesh.IsEmpty())
        return {0, ExitCode::UnexpectedError};
    PieceMarks isPiece(mesh.Convert());
    const ExitCode code = CutInRounds(mesh, iParam.Tolerance, isPiece, progress.Next());
    std::vector<Triangle*> pieces;
    for (Triangle* const t : CoreOf(mesh).Triangles)
        if (isPiece.Find(t)) pieces.push_back(t);
    SetApart(CoreOf(mesh), pieces);
    StopGauge onlyForStop(iParam.ProgressBar);
    Data::Surface::Details::OptimStructWithProgress(CoreOf(mesh), &onlyForStop);
    if (code == ExitCode::Success) return {0, code};
    const auto left = Details::FindMeshDefects(mesh.Convert(), iParam.Tolerance, &onlyForStop);
    return {left.IntersectingPairs.size(), code};
}

}  // namespace

void Details::SplitMeshByIntersections(Mesh& mesh, const std::vector<Intersections>& records, double tolerance,
                                       Thermometer& progress) {
    const MeshEdit edit(mesh.Convert());
    SetApart(CoreOf(mesh), Cut(mesh, ToContacts(mesh, records, {}), tolerance, &progress).Pieces);
}

Result<std::uint64_t, ExitCode> CorefineMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.Tolerance, iParam.ProgressBar, ioParam.Mesh.Convert());
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::MeshRepair
