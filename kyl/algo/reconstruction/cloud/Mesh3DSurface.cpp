// From tetrahedra to a mesh. The surface extraction leaves holes where it was in doubt; the small ones are always
// filled. Then each point that lies off the mesh becomes a vertex of it.
#include <algorithm>
#include <limits>

#include "kyl/algo/reconstruction/cloud/InsertionGuard_internal.h"
#include "kyl/algo/reconstruction/cloud/iS3_GPolyMesh.h"
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/cloud/RefinementWork_internal.h"
#include "kyl/algo/reconstruction/cloud/ScannedWalls_internal.h"
#include "kyl/algo/reconstruction/cloud/SurfaceSides_internal.h"
#include "kyl/algo/reconstruction/cloud/ThinWalls_internal.h"
#include "kyl/algo/reconstruction/cloud/Untangle_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/cloud/filter/ScanNoise_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/volume/ContourMirror_internal.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/partition/CoarseToFine_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Surface;
using Data::Cloud::GCloudSubset;
using Data::Cloud::ScanFeatureStorage;
using Data::Primitive::TetraVertex;
using Data::Primitive::TriangleSearchOctree;
using Partition::Octree3D::VoxBaseMultiPointCursor;

// ---- Surface

void Mesh3D_internal::CreatePolyCont(bool withMesh) {
    constexpr double noLimit = -1.0;
    const double squareLimit = Input.SizeTriHole > 0.0 ? Input.SizeTriHole * Input.SizeTriHole : noLimit;
    const auto extract = [&] {
        if (Contour) {  // another takes its place
            Contour.reset();
            Volume->ForgetSurface();
        }
        Thermometer* const progress = StartStep(Extraction);
        Contour = std::make_unique<GPolyCont>();
        if (withMesh) Contour->Observer = std::make_unique<ContourMirror>();
        if (UseOldFindSurface()) {
            Volume->FindSurface(*Contour, Input.HoleOption, squareLimit, progress);
        } else {
            Contour->volume = Volume.get();
            Volume->FindSurface_New(*Contour, Input.HoleOption, squareLimit, progress);
        }
    };
    // Smoothing has turned directions into normals, by more points than became vertices.
    const bool knowsNormals = UsesScanningDirections && GetSmoothingRadius() > 0.0;
    std::vector<std::pair<TetraVertex*, GVector3>> walls;
    StopGauge onlyForStop(&m_Progress);
    const auto startWalls = [this] { return StartStep(WallsStep); };
    const auto findThinnest = [this] {
        return ThinnestWall ? *ThinnestWall : Data::Cloud::FindTypicalNoise(Input.CloudOfPoints, true).ThinnestWall;
    };
    if (!knowsNormals)
        walls = UsesScanningDirections ? FindScannedWalls(*Volume, startWalls, &onlyForStop)
                                       : FindThinWalls(*Volume, findThinnest, startWalls, &onlyForStop);
    // While the surface grows, these are normals, which always count: rays may graze it.
    const auto directWalls = [&](int kind) {
        for (const auto& [v, outwards] : walls) {
            v->AccumulatedNormal = outwards;
            v->SetCompressedNormal(outwards, kind);
        }
    };
    if (UsesScanningDirections) {
        std::vector<GVector3> directions;
        for (const auto& [v, outwards] : walls) directions.push_back(v->GetCompressedNormal());
        directWalls(TetraVertex::NormalKind::FromTriangles);
        extract();
        for (std::size_t i = 0; i < walls.size(); ++i)
            walls[i].first->SetCompressedNormal(directions[i], TetraVertex::NormalKind::Measured);
    } else {
        directWalls(TetraVertex::NormalKind::FromTriangles);
        extract();
        if (HasBorder(*Contour) && FindSides(*Volume, *Contour, StartStep(SidesStep), Cut)) {
            directWalls(TetraVertex::NormalKind::FromTriangles);  // they know better
            extract();
        }
        for (TetraVertex* const v : Volume->Vertices) v->ResetCompressedNormal();
        directWalls(TetraVertex::NormalKind::Measured);
        KnowsWalls = !walls.empty();
    }
    if (withMesh) Data::Surface::Details::OptimStructWithProgress(ContourMirror::Of(*Contour)->Mesh, &onlyForStop);
}

// ---- Holes

void Details::FillOrRestore(const FillHole3DExt::Input& input, Mesh& mesh, MeshHole& hole) {
    std::vector<Triangle*> around;
    hole.ForEachCell([&](const KylContTriExtCell& cell) {
        if (cell.BorderTriangle) around.push_back(cell.BorderTriangle);
    });
    GPolyhedron& polyhedron = mesh.Convert();
    const std::size_t count = polyhedron.Triangles.size();
    const FillHole::ExitCode exitCode = FillHole3DExt::Compute(input, {&mesh, &hole, nullptr});
    if (exitCode == FillHole::ExitCode::Success) return;
    if (exitCode == FillHole::ExitCode::UnexpectedError) throw Exception::E_Exception("A hole could not be filled.");
    if (hole.IsEmpty()) return;  // it is closed, and only the refinement of the new triangles failed
    while (polyhedron.Triangles.size() > count)
        polyhedron.RemoveTriAndDel(polyhedron.Triangles[polyhedron.Triangles.size() - 1]);
    for (Triangle* t : around)
        for (MeshVertex* v : t->Vertex) v->TriUsing = t;
}

void Mesh3D_internal::FillHoles() {
    Mesh& mesh = Output.Mesh;
    std::vector<MeshHole> holes = MeshHole_Helpers::ExtractAllHoles(mesh, nullptr);

    // Holes are filled up to one edge less than their limit. One that is in no piece has the limit 0: that is all.
    std::vector<unsigned> limits(holes.size(), 1);
    if (Input.HoleOption == Mesh3D::EHoleOption::FillInsideHoles)
        limits = MeshHole_Helpers::LargestHoleInPart(holes, mesh);
    else if (Input.HoleOption == Mesh3D::EHoleOption::CreateWaterTightMesh)
        std::fill(limits.begin(), limits.end(), std::numeric_limits<unsigned>::max());

    FillHole3DExt::Input input;
    if (Input.SizeTriHole > 0.0) input.MaxTriLength = input.WallThickness = Input.SizeTriHole;
    input.StopIfIntersection = Input.StopFillingIfIntersection;
    std::vector<std::vector<Triangle*>> patches;  // small ones that may cut the mesh
    for (std::size_t i = 0; i < holes.size(); ++i) {
        const bool isSmall = holes[i].Size() <= Details::AlwaysFilled;
        input.ForceFilling = isSmall || !Input.StopFillingIfIntersection;
        if (!isSmall && holes[i].Size() > limits[i] - 1) continue;
        const auto& triangles = mesh.Convert().Triangles;
        const std::uint32_t count = triangles.size();
        Details::FillOrRestore(input, mesh, holes[i]);
        if (isSmall && !input.StopIfIntersection) patches.emplace_back(triangles.begin() + count, triangles.end());
    }
    // Only now: the holes know the triangles around them as they were.
    for (const std::vector<Triangle*>& patch : patches) Details::Untangle(mesh.Convert(), patch);
}

// ---- Refinement

// Gives the number of points that became vertices.
std::uint64_t Mesh3D_internal::OfferPoints(TriangleSearchOctree& search, Details::RefinementWork& work,
                                           General::ThermProgress& shareDone) {
    constexpr std::uint64_t pointsPerMove = 100;  // of the gauge; a stop is heeded as often
    GPolyhedron& mesh = Output.Mesh.Convert();
    const double squareDeviation = Input.DeviationError * Input.DeviationError;
    const bool allPoints = Input.MiniAverageDist <= 0.0;

    Details::InsertionGuard guard(mesh, search);
    std::uint64_t count = 0, offered = 0;
    for (auto cursor = CoarseToFine(Octree, {.AllPoints = allPoints}); !cursor.IsAtEnd(); cursor.Next()) {
        if (offered++ % pointsPerMove == 0) shareDone.Progress(work.GetShareDone(), ProgressMode::Position);
        const PointInfo& point = cursor.GetCurrent();
        MeshVertex v(point.Subset->GetMatrix() * GPointDouble(*point.Point) + Translation);
        if (Input.TransferScanDirToPolyhedron && UsesScanningDirections)
            v.SetCompressedNormal(
                GCloudSubset::GetScanningDirectionOfPoint(point, true, ScanFeatureStorage::None).Normalized(),
                MeshVertex::NormalKind::Measured);
        const int answer = InsertNearby(mesh, v,
                                        {.MinimumSquare = squareDeviation,
                                         .MaximumSquare = 1000.0 * squareDeviation,
                                         .BorderDistance = MeanSpacing,
                                         .Search = &guard,
                                         .Border = GPolyhedron::BorderMode::Grow,
                                         .Reorganise = 1});
        // A refused point does no harm, but an insertion that broke off, as when memory runs out, leaves a mesh that
        // nobody should rely on.
        if (answer == GPolyhedron::Voro3D::Threw) throw Exception::ImpossibleOperation();
        const std::uint64_t inserted = guard.KeepIfSound();
        work.Count(inserted);
        count += inserted;
    }
    return count;
}

// A new vertex may lift the mesh off points that were near enough before. So all are offered again, until few are
// taken: each round takes about a tenth of the one before, unless the deviation is smaller than the noise.
void Mesh3D_internal::RefinePoly() {
    if (Input.DeviationError == 0.0) return;
    constexpr int mostRounds = 10;  // of refinement; each leaves fewer points too far off
    const double few = ShareOfFewInsertions * double(Input.CloudOfPoints.GetPointCount());
    GPolyhedron& mesh = Output.Mesh.Convert();
    mesh.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);  // one search is enough
    TriangleSearchOctree search(mesh, StartStep(SearchStep));
    General::ThermProgress shareDone(StartStep(Refinement), 1.0);
    Details::RefinementWork work = ExpectRefinement(mesh.Vertices.size());
    for (int round = 0; round < mostRounds; ++round) {
        if (double(OfferPoints(search, work, shareDone)) <= few) break;
        work.StartNextRound();
    }
}

// ---- Back to the cloud

void Mesh3D_internal::PostTreatment() {
    constexpr auto noPieces = "The pieces of the mesh could not be told apart.";
    Output.Mesh.Translate(-Translation);
    if (Output.Mesh.GetTriangleCount() == 0) {
        if (Input.OutputListOfPoly) Output.ListOfMeshes.push_back(Output.Mesh);
        return;
    }
    if (Input.OutputListOfPoly) {
        auto [pieces, exitCode] = Segmentation::MeshExplode::Compute({Output.Mesh});
        if (exitCode != Segmentation::MeshExplode::ExitCode::Success) throw Exception::E_Exception(noPieces);
        Output.ListOfMeshes = std::move(pieces.Meshes);
        Output.Mesh = Mesh();
    }
    if (Output.Mesh.IsEmpty() || Input.IgnoreScanDir) return;
    if (iS3_GPolyMesh::RevertWithScanDirection(Output.Mesh.Convert(), Input.CloudOfPoints, StartStep(Orientation)) ==
        iS3_GPolyMesh::RevertResult::NoPieces)
        throw Exception::E_Exception(noPieces);
}

}  // namespace kyl::Algo::Reconstruction
