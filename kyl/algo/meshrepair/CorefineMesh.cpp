// Searching and cutting take turns. One round is enough in general position; but pieces have rounded corners, and two
// triangles in one plane are cut along different diagonals, so a search may find new crossings among the pieces.
//
// Repeated triangles go as soon as a search finds them. Left for later, they would lie on the pieces of their
// originals, in almost the same plane, and cross those at random.
#include "kyl/algo/meshrepair/CorefineMesh.h"

#include <algorithm>
#include <array>
#include <limits>
#include <map>
#include <memory>

#include "kyl/algo/meshrepair/ComputeMeshDefects.h"
#include "kyl/algo/meshrepair/RetriangulateByIntersections.h"
#include "kyl/algo/meshrepair/SnapMeshVertices.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshRepair {

using Details::TriangleCorners;
using ExitCode = CorefineMesh::ExitCode;

namespace {

constexpr int MostRounds = 15;
constexpr int MostStalls = 2;  // rounds in a row that leave no fewer crossings

struct Cut {
    std::uint32_t triangle;
    std::vector<Intersections> records;
    std::vector<TriangleCorners> pieces = {};
};

// In the order of the triangles.
std::vector<Cut> PlanCuts(const Mesh& mesh, const std::vector<Intersections>& records, double tolerance,
                          Thermometer* progress) {
    std::map<std::uint32_t, std::vector<Intersections>> byTriangle;
    for (const Intersections& record : records)
        for (const std::uint32_t i : {record.TriangleIndex1, record.TriangleIndex2}) byTriangle[i].push_back(record);
    std::vector<Cut> cuts;
    for (auto& [i, own] : byTriangle) cuts.push_back({i, std::move(own)});

    const auto findPieces = [&](Cut& cut) {
        const Triangle& t = mesh.GetTriangle(cut.triangle);
        cut.pieces =
            Details::RetriangulateByIntersections({t.Corner(0), t.Corner(1), t.Corner(2)}, cut.records, tolerance);
    };
    Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(cuts, 16), findPieces, progress);
    std::erase_if(cuts, [](const Cut& cut) { return cut.pieces.size() < 2; });
    return cuts;
}

// A piece of a triangle, with vertices of its own.
struct LooseTriangle {
    std::array<std::unique_ptr<MeshVertex>, 3> Corners;
    std::unique_ptr<Triangle> Face;  // destroyed before its corners
};

LooseTriangle MakePiece(const GPolyhedron& mesh, const Triangle& whole, const TriangleCorners& corners) {
    LooseTriangle piece;
    for (std::size_t k = 0; k < 3; ++k) {
        piece.Corners[k] = std::make_unique<MeshVertex>(corners[k]);
        Data::Surface::CompleteNewVertex(*piece.Corners[k], mesh, whole);
    }
    piece.Face = std::make_unique<Triangle>(piece.Corners[0].get(), piece.Corners[1].get(), piece.Corners[2].get());
    Data::Surface::TriangleHeritage(whole).GiveTo(*piece.Face);
    return piece;
}

// The triangles that are given go too, without pieces.
void ApplyCuts(Mesh& mesh, const std::vector<Cut>& cuts, std::vector<unsigned> deleted) {
    if (cuts.empty() && deleted.empty()) return;
    const Data::Surface::MeshEdit edit(mesh.Convert());
    std::vector<LooseTriangle> pieces;
    for (const Cut& cut : cuts) {
        deleted.push_back(cut.triangle);
        for (const TriangleCorners& corners : cut.pieces)
            pieces.push_back(MakePiece(mesh.Convert(), mesh.GetTriangle(cut.triangle), corners));
    }
    mesh.DeleteTriangles(deleted);
    for (LooseTriangle& piece : pieces) {
        for (auto& v : piece.Corners) mesh.Convert().Vertices.RecordNewElm(v.release());
        mesh.Convert().InsertInTable(piece.Face.release());
    }
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused | GPolyhedron::RebuildAll);
}

void SplitAndDeleteRepeats(Mesh& mesh, ComputeMeshDefects::Defects& defects, double tolerance, Thermometer* progress) {
    const auto& repeats = defects.SimilarTriangles;
    std::erase_if(defects.TriangleIntersections,
                  [&](const Intersections& r) { return repeats.contains(r.TriangleIndex2); });
    ApplyCuts(mesh, PlanCuts(mesh, defects.TriangleIntersections, tolerance, progress),
              {repeats.begin(), repeats.end()});
}

// Where triangles touch in a point, one of them may have it so near to a corner that no piece between them is thicker
// than the tolerance. Such pairs stay, and don't cross.
bool DoCross(const Intersections& record, double tolerance) {
    return std::ranges::any_of(record.Segments,
                               [&](const auto& s) { return (s.second - s.first).Length() > tolerance; });
}

Result<std::uint64_t, ExitCode> CutInRounds(Mesh& mesh, double tolerance, Thermometer* progress) {
    std::uint64_t before = std::numeric_limits<std::uint64_t>::max();
    for (int round = 0, stalls = 0;; ++round) {
        Thermometer halfOfTheRest(0.5, ThermoShare::OfRest, progress);
        ProgressStages stages(&halfOfTheRest, {1, 1});
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        auto [defects, code] = ComputeMeshDefects::Compute({mesh, tolerance, stages.Next()});
        if (code != ComputeMeshDefects::ExitCode::Success) return {0, ExitCode::UnexpectedError};

        const std::uint64_t count = defects.TriangleIntersections.size();
        stalls = count < before ? 0 : stalls + 1;
        const bool isLast = count == 0 || stalls == MostStalls || round == MostRounds;
        if (isLast) {
            if (std::ranges::any_of(defects.TriangleIntersections,
                                    [&](const Intersections& r) { return DoCross(r, tolerance); }))
                return {count, ExitCode::NotConverged};
            defects.TriangleIntersections.clear();
        }
        SplitAndDeleteRepeats(mesh, defects, tolerance, stages.Next());
        if (isLast) return {0, ExitCode::Success};
        before = count;
    }
}

Result<std::uint64_t, ExitCode> Run(const CorefineMesh::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("CorefineMesh_Mesh", mesh.Convert());
    if (mesh.IsEmpty()) return {0, ExitCode::EmptyMesh};
    if (!(iParam.Tolerance > 0.0)) return {0, ExitCode::InvalidTolerance};

    ProgressStages progress(iParam.ProgressBar, {1, 4});
    SnapMeshVertices::InOut snapped{&mesh};
    if (SnapMeshVertices::Compute({iParam.Tolerance, progress.Next()}, snapped) != SnapMeshVertices::ExitCode::Success)
        return {0, ExitCode::UnexpectedError};
    return CutInRounds(mesh, iParam.Tolerance, progress.Next());
}

}  // namespace

void Details::SplitMeshByIntersections(Mesh& mesh, const std::vector<Intersections>& records, double tolerance,
                                       Thermometer& progress) {
    ApplyCuts(mesh, PlanCuts(mesh, records, tolerance, &progress), {});
}

Result<std::uint64_t, ExitCode> CorefineMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.Tolerance, iParam.ProgressBar, ioParam.Mesh.Convert());
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::MeshRepair
