// The meshes of the grids are reduced before they are stitched: each on its own core, and the stitching has less to do.
// The bands along their borders are selected, which lets a second reduction find the seams again.
#include "kyl/scanner/grid/GridFinalize.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <climits>
#include <numbers>
#include <set>
#include <unordered_map>
#include <vector>

#include "kyl/algo/deformation/reduction/ReduceCurvature.h"
#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/fusion/stitch/StitchMeshes.h"
#include "kyl/algo/polish/RemeshWithCloudInterpolated.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/algo/reconstruction/FillContours.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/EdgeCounts_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/scanner/grid/GridTable.h"

namespace kyl::GridFinalize {

namespace {

using Multithread::Indices;
using Scanner::FinalizeOptions;
using Scanner::ScanningScoreVertexExtraData;
using Meshes = std::vector<std::unique_ptr<GPolyhedron>>;
using Marks = GPolyhedron::SelectionMarks;
namespace TBBHelper = Multithread::TBBHelper;

// The handle refers to the mesh without owning it, so the algorithms edit the caller's mesh in
// place and its owner still deletes it. The mesh must outlive the handle.
Mesh Borrowed(GPolyhedron& mesh) { return Mesh(&mesh, Data::Conversion::DontTakeOwnership()); }

// By the search number that its triangles bear.
std::unordered_map<std::uint32_t, int> SizesOfPieces(GPolyhedron& mesh) {
    // The numbers stay on the triangles after the return, and callers use them to look up a
    // triangle's piece. The map is good only until something numbers the pieces anew.
    std::unordered_map<std::uint32_t, int> sizes;
    mesh.GetNumberOfPieces(true);  // which stamps each piece with a number of its own
    for (const Triangle* const t : mesh.Triangles) ++sizes[t->SearchNumber];
    return sizes;
}

// Converting a double beyond the range of int is undefined, so the count is cut to INT_MAX first.
// Negative counts and NaN give 0, and fractions are dropped: 2.7 becomes 2.
int ToCount(double count) { return count > 0.0 ? int(std::min(count, double(INT_MAX))) : 0; }

// Each task writes only its own slot of a vector that has its full size beforehand. So no lock is
// needed, and the meshes keep the order of the grids whichever task ends first.
Meshes MeshGrids(Scanner::GridTable& table, std::uint32_t minTriangles, Thermometer* progress) {
    Meshes meshes(table.GetNumberOfGrids());
    const auto meshGrid = [&](unsigned k) {
        GridHex& grid = *table.GetGrid(k);
        // The scores must be computed before the mesh is made, since its vertices are given them.
        grid.ComputeCurvatureNew(GridHex::CurvatureType::SmoothedCubic);
        std::unique_ptr<GPolyhedron> mesh(grid.CreateGPoly({.WithScanningScore = true, .SkipPinchedVertices = true}));
        // The total is tested first, because RemoveSmallPieces spares a mesh of a single piece.
        // With a minimum of 50, one piece of 40 triangles is dropped here, while two pieces of 30
        // pass with 60 and are then both removed, which leaves the slot null.
        if (mesh->Triangles.size() < minTriangles) return;
        RemoveSmallPieces(*mesh, ToCount(minTriangles));
        if (mesh->Triangles.size() > 0) meshes[k] = std::move(mesh);
    };
    TBBHelper::ParallelForEach(Indices(0, table.GetNumberOfGrids(), 1), meshGrid, progress);
    std::erase(meshes, nullptr);
    return meshes;
}

// A mesh that fails to be reduced is still good.
void Reduce(GPolyhedron& mesh, double cellSize, const FinalizeOptions& options, bool selectedOnly,
            Thermometer* progress) {
    using Algo::Deformation::ReduceCurvature;
    Mesh handle = Borrowed(mesh);
    ReduceCurvature::InOut edited{handle};
    ReduceCurvature::Compute({.MaxEdgeLength = cellSize * options.MaxEdgeLengthFactor,
                              .RemeshLocally = true,
                              .ReduceOnFreeEdges = true,
                              .UseSelection = selectedOnly,
                              .FreeEdgeDeviation = 0.1 * cellSize,
                              .ProgressBar = progress},
                             edited);
    // What Compute returns is not read, but a mesh left half done by a requested stop must not go
    // on to the next step, so the stop becomes an exception here.
    ThrowIfStopped(progress);
}

// Selects the triangles that touch a free border, and spreads from each, depth first, through those not yet selected.
void SelectBorderBand(GPolyhedron& mesh, std::int64_t depth) {
    // Old selections must go first, since the spreading halts at selected triangles.
    mesh.UnselectAllAttribSelect(Marks::Triangles);
    std::vector<std::pair<Triangle*, std::int64_t>> pending;
    for (Triangle* const seed : mesh.Triangles) {
        if (seed->IsOnFreeBorder()) pending.emplace_back(seed, 0);
        while (!pending.empty()) {
            const auto [t, step] = pending.back();
            pending.pop_back();
            // A seed, at step 0, spreads even if an earlier band has selected it already. Any
            // other triangle is skipped once selected; otherwise the walk would run back and forth
            // between neighbours, and its work would multiply with the depth.
            if (step > 0 && t->IsSelected()) continue;
            t->Flags |= Triangle::SelectedFlag;
            // The edges are pushed from 2 down to 0, so that edge 0 is popped first, as in a
            // recursion. As selected triangles stop the spreading, this order has a say in what
            // the band reaches. With a depth of 0, just the border triangles are selected.
            for (int edge = 2; edge >= 0 && step < depth; --edge)
                if (t->Neighbor[edge]) pending.emplace_back(t->Neighbor[edge], step + 1);
        }
    }
}

std::unique_ptr<GPolyhedron> StitchAll(Meshes meshes, double tolerance, std::uint32_t minTriangles,
                                       Thermometer* progress) {
    // Stitching pairs neighbours in this order, so meshes of like size meet first. Equal counts
    // keep the order of the grids. There must be at least one mesh and no null among them.
    std::ranges::stable_sort(meshes, {}, [](const auto& mesh) { return mesh->Triangles.size(); });
    Collection::TableSimpleOf<GPolyhedron> table;
    for (const auto& mesh : meshes) table.Add(mesh.get());
    const GPolyhedron* const stitched = Stitching(table, tolerance, minTriangles, progress);
    assert(std::ranges::count(meshes, stitched, &std::unique_ptr<GPolyhedron>::get) == 1);
    // Only the result is moved out. The other meshes hold leftovers by now and are deleted along
    // with the parameter.
    return std::move(*std::ranges::find(meshes, stitched, &std::unique_ptr<GPolyhedron>::get));
}

std::vector<Multiline> ContoursUpTo(double maxLength, GPolyhedron& mesh) {
    std::vector<Multiline> contours =
        Algo::Extraction::ExtractMeshAllFreeContour::Compute({Borrowed(mesh)}).Output.Contours;
    // The negated comparison also drops a contour whose length is NaN, which a plain "greater
    // than" would keep.
    std::erase_if(contours, [&](const Multiline& contour) { return !(contour.GetLength() <= maxLength); });
    return contours;
}

// Where holes touch, the patch of one may run through an edge as another triangle does already. One of the two goes.
void RemoveDoubled(GPolyhedron& mesh) {
    if (Data::Surface::EdgeCounts(mesh).Doubled == 0) return;
    // In a consistently oriented mesh, two neighbours run through their common edge in opposite
    // directions, so a directed edge that occurs twice is a conflict. After (a, b, c), the
    // triangle (a, b, d) is doubled, but (b, a, d) is not.
    std::set<std::pair<const MeshVertex*, const MeshVertex*>> edges;
    std::vector<Triangle*> doubled;
    for (Triangle* const t : mesh.Triangles) {
        bool isDoubled = false;
        for (int k = 0; k < 3; ++k) isDoubled |= edges.contains({t->Vertex[k], t->Vertex[(k + 1) % 3]});
        // Of two in conflict, the earlier in the list stays. The edges of a doubled one are not
        // entered, so a triangle that goes can't cost a later one its place.
        if (isDoubled)
            doubled.push_back(t);
        else
            for (int k = 0; k < 3; ++k) edges.emplace(t->Vertex[k], t->Vertex[(k + 1) % 3]);
    }
    mesh.RemoveTriFromPoly(doubled);
}

void Fill(GPolyhedron& mesh, const std::vector<Multiline>& contours) {
    using Algo::Reconstruction::FillContours;
    if (contours.empty()) return;
    Mesh handle = Borrowed(mesh);
    FillContours::InOut edited{&handle};
    FillContours::Compute({.Contours = contours, .IsFilling2D = true}, edited);
    RemoveDoubled(mesh);
}

// Where several grids meet, the stitching leaves some pinholes. One missing cell makes a hole that is six cells long,
// so what is shorter was no gap in the scan; unless it is the outline of a tiny piece.
void CloseCracks(GPolyhedron& mesh, double cellSize) {
    constexpr int MostInTinyPiece = 20;  // triangles: as a rule strays
    // With cells of 0.5, contours up to 2.95 are taken, just below the 3.0 around one missing
    // cell.
    std::vector<Multiline> cracks = ContoursUpTo(5.9 * cellSize, mesh);
    if (cracks.empty()) return;
    // The pieces are numbered after the contours are extracted, and nothing may number them again
    // before the loop below has looked up its triangles.
    const std::unordered_map<std::uint32_t, int> sizes = SizesOfPieces(mesh);
    const auto place = [](const GPointDouble& p) { return std::array{p.x, p.y, p.z}; };
    // Contours are compared with the corners by exact coordinates, not by vertex.
    std::set<std::array<double, 3>> inTinyPieces;
    for (const Triangle* const t : mesh.Triangles)
        if (sizes.at(t->SearchNumber) <= MostInTinyPiece)
            for (int k = 0; k < 3; ++k) inTinyPieces.insert(place(t->Corner(k)));
    // An outline belongs to one piece, so its first point is enough to tell.
    std::erase_if(cracks, [&](const Multiline& contour) { return inTinyPieces.contains(place(contour[0])); });
    Fill(mesh, cracks);
}

// Stitching and filling have made vertices without scores. They count as flat.
void CompleteScores(GPolyhedron& mesh) {
    const int typeId = General::GetFactoryTypeId<ScanningScoreVertexExtraData>();
    // Scores that a vertex already has are kept. In the new ones the 255 is the curvature field.
    for (MeshVertex* const v : mesh.Vertices)
        if (!v->ExtraData.GetExtraData(typeId))
            v->ExtraData.AddExtraData(*new ScanningScoreVertexExtraData({0, 0, 0, 255, 0}));
}

bool Treat(GPolyhedron& mesh, const PointCloud& cloud, double cellSize, const FinalizeOptions& options,
           Thermometer* progress) {
    using Algo::Polish::MeshSmoothing;
    using Remesh = Algo::Polish::RemeshWithCloudInterpolated;
    Mesh handle = Borrowed(mesh);
    // False makes Finalize return null and delete the mesh. Only the remeshing has its exit code
    // checked; the smoothing counts as done.
    switch (options.FinalTreatment) {
        case FinalizeOptions::Treatment::None:
            return true;
        case FinalizeOptions::Treatment::Smoothing:
            MeshSmoothing::Compute(
                {.Intensity = options.SmoothingIntensity, .SmoothFreeBorders = true, .Thermo = progress}, {handle});
            return true;
        case FinalizeOptions::Treatment::Remeshing: {
            Remesh::InOut edited{handle};
            return Remesh::Compute({.Cloud = cloud,
                                    .DeviationError = cellSize * options.DeviationErrorFactor,
                                    .MinimalTriangleSize = cellSize * options.MinimalTriangleSizeFactor,
                                    .MaximalNumberOfTriangle = options.MaximalNumberOfTriangle,
                                    .MaxAngle = Unit::Radian(1.47062891),  // its cosine is 0.1
                                    .ReorganizeOnSharpEdges = true,
                                    .ProgressBar = progress},
                                   edited) == Remesh::ExitCode::Success;
        }
        default:
            return false;
    }
}

// Returns the one of the two that holds both.
GPolyhedron* StitchPair(GPolyhedron& base, GPolyhedron& overlapping, double tolerance, Thermometer* progress) {
    using Algo::Fusion::StitchMeshes;
    Mesh baseHandle = Borrowed(base), overlappingHandle = Borrowed(overlapping);
    StitchMeshes::InOut both{baseHandle, overlappingHandle};
    const StitchMeshes::ExitCode code = StitchMeshes::Compute(
        {.ToleranceDistance = tolerance, .KeepTriangleOrientation = true, .ProgressBar = progress}, both);
    // The stop is checked before the exit code, so that an interrupted stitching is not handled as
    // a failed one.
    ThrowIfStopped(progress);
    const bool failed =
        code == StitchMeshes::ExitCode::StitchingFailed || code == StitchMeshes::ExitCode::BadToleranceDistance;
    // The triangles are appended unstitched, so a failure loses no part of the scan. A mesh paired
    // with itself is left alone, as it would be doubled.
    if (failed && &base != &overlapping) base.AddCompound(overlapping, /*orient=*/0, nullptr);
    return &baseHandle.Convert();
}

}  // namespace

GPolyhedron* Finalize(Scanner::GridTable& table, const PointCloud& cloud, FinalizeOptions options,
                      Thermometer* thermometer) {
    const Scanner::GridOptions gridOptions = table.GetOptions();
    const double cellSize = table.GetGridCellSize();
    const bool reduces = !options.SkipReduction;
    // The weights add up to 1, one for each call of Next below. The stages of the reductions are
    // taken even when these are skipped, or the later steps would get the wrong shares.
    ProgressStages progress(thermometer, {0.05, 0.2, 0.5, 0.05, 0.2});

    Meshes meshes = MeshGrids(table, options.MinTrianglesPerPiece, progress.Next());
    if (meshes.empty()) return nullptr;

    Thermometer* stage = progress.Next();
    if (reduces) {
        TBBHelper::ParallelForEach(Indices(0, meshes.size(), 1), [&](std::size_t k) {
            Thermometer share(1.0 / double(meshes.size()), stage);
            Reduce(*meshes[k], cellSize, options, /*selectedOnly=*/false, &share);
            // The band is selected after the reduction, which changes the triangles. The product
            // is taken in 64 bits, so that a large radius doesn't overflow.
            SelectBorderBand(*meshes[k], std::int64_t{4} * gridOptions.BorderRadius);
        });
    }

    std::unique_ptr<GPolyhedron> mesh =
        StitchAll(std::move(meshes), gridOptions.MaxMergingDist, options.MinTrianglesPerPiece, progress.Next());
    CloseCracks(*mesh, cellSize);
    // The limit is the circumference of a circle whose radius is MaxHoleSize: a size of 5 admits
    // contours up to about 31.4.
    if (options.DoFillHoles) FillHoles(*mesh, 2.0 * std::numbers::pi * gridOptions.MaxHoleSize);

    stage = progress.Next();
    if (reduces) {
        // This has to follow the filling, which adds vertices, and precede the reduction, so that
        // no vertex enters it without a score.
        CompleteScores(*mesh);
        Reduce(*mesh, cellSize, options, /*selectedOnly=*/true, stage);
        // The selection has done its work, and would otherwise stay on the mesh that the caller
        // gets.
        mesh->ResetAttribSelect(Marks::Both);
    }

    const bool isTreated = Treat(*mesh, cloud, cellSize, options, progress.Next());
    // Asked before the outcome of the treatment, so that a stop throws and doesn't end as the null
    // of a failed remeshing. On both ways out, the unique_ptr deletes the mesh.
    ThrowIfStopped(thermometer);
    if (!isTreated) return nullptr;
    mesh->DeleteVertexExtraData(General::GetFactoryTypeId<ScanningScoreVertexExtraData>());
    mesh->SetType(GPolyhedron::NoValue);
    return mesh.release();
}

GPolyhedron* Stitching(Collection::TableSimpleOf<GPolyhedron>& meshes, double toleranceDistance,
                       double minTriangleCount, Thermometer* thermometer) {
    for (const GPolyhedron* const mesh : meshes) DebugTool::Dump().Mesh("Stitching_InputMesh", *mesh);
    const auto join = [&](GPolyhedron* base, GPolyhedron* overlapping) {
        // Null is the neutral element of the reduction below and may stand on either side; the
        // other operand is then passed on as it is.
        if (!base || !overlapping) return base ? base : overlapping;
        // Joining n meshes takes n - 1 steps, so the shares add up to 1. Both operands are meshes
        // here, so there are at least two and the divisor isn't 0.
        Thermometer share(1.0 / (meshes.size() - 1), thermometer);
        GPolyhedron* const joined = StitchPair(*base, *overlapping, toleranceDistance, &share);
        RemoveSmallPieces(*joined, ToCount(minTriangleCount));
        return joined;
    };
    // The body returns just the first mesh of its range, so the grain must stay 1, or meshes would
    // be dropped. The splitting doesn't depend on the threads: of four meshes, the first two and
    // the last two are joined, then both results.
    GPolyhedron* const result = TBBHelper::ParallelDeterministicReduce(
        TBBHelper::MakeBlockedRange(meshes, 1), static_cast<GPolyhedron*>(nullptr),
        [](const auto& single, GPolyhedron*) { return *single.begin(); }, join);
    if (result) DebugTool::Dump().Mesh("Stitching_ResultMesh", *result);
    return result;
}

void FillHoles(GPolyhedron& mesh, double maxContourLength) { Fill(mesh, ContoursUpTo(maxContourLength, mesh)); }

void RemoveSmallPieces(GPolyhedron& mesh, int minTriangleCount) {
    // Every piece has at least one triangle, so a minimum of 1 or less removes nothing.
    if (minTriangleCount <= 1) return;
    std::unordered_map<std::uint32_t, int> sizes = SizesOfPieces(mesh);
    // Two or more pieces may all be too small. The mesh then ends up empty, and callers have to
    // expect that.
    if (sizes.size() < 2) return;
    // The triangles are collected first, because removing them changes the list that the loop
    // walks.
    std::vector<Triangle*> removed;
    for (Triangle* t : mesh.Triangles)
        if (sizes[t->SearchNumber] < minTriangleCount) removed.push_back(t);
    mesh.RemoveTriFromPoly(removed);
}

}  // namespace kyl::GridFinalize
