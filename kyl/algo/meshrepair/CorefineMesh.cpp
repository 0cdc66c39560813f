// Searching and cutting take turns. One round is enough in general position; but pieces have rounded corners, and two
// triangles in one plane are cut along different diagonals, so a search may find new crossings among the pieces.
//
// Until the end, pieces have common vertices, so that a later cut through an edge reaches both sides of it. Repeated
// triangles go as soon as a search finds them. Left for later, they would lie on the pieces of their originals, in
// almost the same plane, and cross those at random.
#include "kyl/algo/meshrepair/CorefineMesh.h"

#include <algorithm>
#include <array>
#include <functional>
#include <limits>
#include <memory>
#include <set>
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

namespace kyl::Algo::MeshRepair {

using Data::Surface::MeshEdit;
using MeshHealing::Details::CutTriangles;
using MeshHealing::Details::DeleteWithVertices;
using MeshHealing::Details::RaiseToRounding;
using MeshHealing::Details::TriangleIntersection;
using ExitCode = CorefineMesh::ExitCode;

namespace {

constexpr int MostRounds = 15;    // each cuts what the cuts before have made to cross
constexpr int MostStalls = 2;     // rounds in a row that leave no fewer crossings
constexpr double Fineness = 0.2;  // of the tolerance, after the first round

using PieceMarks = Data::Surface::ScratchOf<Triangle, std::monostate>;
using VertexMarks = Data::Surface::ScratchOf<MeshVertex, std::monostate>;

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

// Moves the vertices that a cut has made to the nearest ones within the tolerance. All others stay where they are.
void SnapNewVertices(Mesh& mesh, double tolerance, VertexMarks& isSettled) {
    MeshCore& core = CoreOf(mesh);
    const MeshEdit edit(core, MeshEdit::Octree::Drop);
    Partition::PointCells cells(core.Vertices.size(), tolerance, 4.0);
    for (const MeshVertex* const v : core.Vertices)
        if (isSettled.Find(v)) cells.Add(v->TableIndex, v->Position);
    for (MeshVertex* const v : core.Vertices) {
        if (isSettled.Find(v)) continue;
        isSettled[*v];
        std::pair nearest(tolerance, v->TableIndex);
        cells.ForEachNear(v->Position, [&](std::uint32_t i) {
            nearest = std::min(nearest, std::pair((core.Vertices[i]->Position - v->Position).Length(), i));
        });
        if (nearest.second == v->TableIndex) cells.Add(v->TableIndex, v->Position);
        v->Position = core.Vertices[nearest.second]->Position;
    }
    std::vector<unsigned> collapsed;
    for (const Triangle* const t : core.Triangles)
        if (std::ranges::any_of(std::array{0, 1, 2},
                                [&](int k) { return (t->Corner(k) - t->Corner((k + 1) % 3)).SquareLength() == 0.0; }))
            collapsed.push_back(t->TableIndex);
    DeleteWithVertices(mesh, collapsed);
}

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

// The first round joins what lies within the tolerance. From then on vertices keep that far apart, and only real
// crossings matter: within the whole tolerance, sheets at a small angle would seem to touch far beyond their crossing.
// Success, or NotConverged.
ExitCode CutInRounds(Mesh& mesh, double wholeTolerance, PieceMarks& isPiece, Thermometer* progress) {
    std::uint64_t before = std::numeric_limits<std::uint64_t>::max();
    VertexMarks isSettled(mesh.Convert());
    for (MeshVertex* const v : CoreOf(mesh).Vertices) isSettled[*v];
    for (int round = 0, stalls = 0;; ++round) {
        const double tolerance = round == 0 ? wholeTolerance : Fineness * wholeTolerance;
        Thermometer halfOfTheRest(0.5, ThermoShare::OfRest, progress);
        ProgressStages stages(&halfOfTheRest, {1, 1});
        auto defects = Details::FindMeshDefects(mesh.Convert(), tolerance, stages.Next());

        std::vector<Intersections>& meetings = defects.TriangleIntersections;
        const auto doCross = [&](const Intersections& meeting) { return DoCross(mesh, meeting, tolerance); };
        const auto count = std::uint64_t(std::ranges::count_if(meetings, doCross));
        stalls = count >= before ? stalls + 1 : 0;
        if (count > 0 && (stalls == MostStalls || round == MostRounds)) return ExitCode::NotConverged;
        before = count;

        if (round > 0) std::erase_if(meetings, std::not_fn(doCross));  // triangles that touch are cut, too, but once
        const std::vector<TriangleIntersection> contacts = ToContacts(mesh, meetings, defects.SimilarTriangles);
        DeleteWithVertices(mesh, {defects.SimilarTriangles.begin(), defects.SimilarTriangles.end()});
        if (contacts.empty()) return ExitCode::Success;
        for (Triangle* const t : Cut(mesh, contacts, tolerance, stages.Next()).Pieces) isPiece[*t];
        SnapNewVertices(mesh, wholeTolerance, isSettled);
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
