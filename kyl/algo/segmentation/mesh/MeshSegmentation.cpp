// Region growing, then best-first merging under up to four criteria, then a fit for each region. The regions and their
// growth are in RegionGrowing_internal.h, the merging in RegionMerging_internal.h, and what decides on both in
// MergeCriteria_internal.h.
#include "kyl/algo/segmentation/mesh/MeshSegmentation.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/segmentation/mesh/MergeCriteria_internal.h"
#include "kyl/algo/segmentation/mesh/RegionMerging_internal.h"
#include "kyl/algo/selection/IndexSets.h"
#include "kyl/data/surface/edit/SharpEdges_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/WithNormals_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation {

using namespace Details;
using Data::Primitive::NextCorner;
using ExitCode = MeshSegmentation::ExitCode;

namespace {

// An AngleThreshold of 0.2 lets regions merge up to about 0.267 radians apart. From 0.75 on, the
// cap below decides instead.
constexpr double MergeAngleFactor = 1.33333;   // whole regions may differ by more than a triangle from its region
constexpr double LargestMergeAngle = 1.0;      // in radians
constexpr double DefaultMergeDistance = 0.05;  // of the mesh's size
constexpr double CosineOfSharpEdges = 0.819;   // 35 degrees; the facets of a coarse bore bend less

// Each alternative of the variant has to convert to GFeature, so none of them can stand for "no
// feature". Type alone tells whether one was found, and Feature stays null where it is None.
MeshSegmentation::Segment SegmentOf(const Region& region) {
    MeshSegmentation::Segment segment{Selection::TrianglesToIndices(region.Triangles), region.Type, nullptr};
    const auto copy = [&]<class F>(const F& feature) { segment.Feature = std::make_unique<F>(feature); };
    if (region.Type != FeatureType::None) std::visit(copy, region.Feature);
    return segment;
}

// See RegionGrowing. Normals that are averaged over the edge of a chamfer let the patches of its bore bulge, and no
// cylinder suits those.
Mesh PatchesOf(const Mesh& mesh, Thermometer* progress) {
    // The copy loses links while the mesh keeps its own, and comparing the two below shows which
    // edges were cut. That needs the triangles of both in the same order, as the TableIndex of one
    // is used in the other.
    Mesh patches(GPolyhedron(mesh.Convert(), /*withOptimStruct=*/false));
    patches.Convert().UpdateCompressedNormal(GPolyhedron::NormalUpdate::Triangles);
    StopGauge onlyForStop(progress);
    General::ThermProgress steps(&onlyForStop, double(mesh.GetVertexCount()) + mesh.GetTriangleCount());
    Data::Surface::RemoveLinksBetweenSharpEdges(patches.Convert(), CosineOfSharpEdges, steps);
    // Edge k runs from corner k to the next. If it has a neighbour in the mesh but none here, it
    // was cut, and the normals at both ends are dropped to be computed anew. A free edge of the
    // mesh has no neighbour in either, so it doesn't count as cut.
    for (const Triangle* const t : patches.Convert().Triangles)  // elsewhere, vertices keep their normals
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k] && mesh.GetTriangle(t->TableIndex).Neighbor[k])
                for (const int end : {k, NextCorner(k)}) t->Vertex[end]->ResetCompressedNormal();
    patches.Convert().UpdateCompressedNormal(GPolyhedron::NormalUpdate::MissingVertices);
    return patches;
}

Result<MeshSegmentation::Output, ExitCode> Run(const MeshSegmentation::Input& iParam) {
    DebugTool::Dump().Mesh("MeshSegmentation", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    // The negated comparisons turn NaN away, too. The first check that fails gives the code.
    if (!(iParam.AngleThreshold >= 0.0)) return {{}, ExitCode::InvalidAngleThreshold};
    if (iParam.MergeMaxDistance && !(*iParam.MergeMaxDistance >= 0.0)) return {{}, ExitCode::InvalidMergeMaxDistance};
    if (iParam.MinRegionArea && !(*iParam.MinRegionArea > 0.0)) return {{}, ExitCode::InvalidMinRegionArea};
    if (iParam.FittingTolerance && !(*iParam.FittingTolerance >= 0.0)) return {{}, ExitCode::InvalidFittingTolerance};

    // A negative cosine counts as a right angle: a threshold of 2.0 gives -0.416, which becomes 0.
    const double growthCosine = std::clamp(std::cos(iParam.AngleThreshold), 0.0, 1.0);
    const double mergeCosine = std::cos(std::min(MergeAngleFactor * iParam.AngleThreshold, LargestMergeAngle));
    // Vertices that no triangle uses don't widen this box; a stray one far away would otherwise
    // raise the limit. A largest side of 30 gives 1.5.
    const double distance = iParam.MergeMaxDistance.value_or(
        DefaultMergeDistance * Data::Surface::BoxOfTriangles(iParam.Mesh.Convert()).GetMaxDimension());
    const std::uint32_t small = iParam.SmallRegionTriangleCount;
    const FeatureExtraction wanted = iParam.FeaturesToExtract;

    // The shares add up to 1: growth, merging by normals, spheres, cylinders and cones, then
    // classification. The ifs below call Next() before their condition, so a stage that is skipped
    // still uses up its share and later ones keep theirs.
    ProgressStages progress(iParam.ProgressBar, {0.05, 0.05, 0.1, 0.5, 0.1, 0.2});
    const Mesh mesh = Data::Surface::WithNormals(iParam.Mesh);  // regions merge by them
    RegionGrowing growing(mesh);
    // It lives as long as the passes below, since growing keeps a pointer to it.
    std::optional<Mesh> patches;
    if (HasAny(wanted, FeatureExtraction::Sphere | FeatureExtraction::Cylinder | FeatureExtraction::Cone))
        growing.Patches = &patches.emplace(PatchesOf(mesh, iParam.ProgressBar));
    GrowRegions(growing, progress.Next(), growthCosine);
    MergeCompatibleRegions<BoundaryNormalVoting>(growing, progress.Next(), small, mergeCosine);
    if (Thermometer* const stage = progress.Next(); HasAny(wanted, FeatureExtraction::Sphere))
        MergeCompatibleRegions<SphereFitting>(growing, stage, small, distance);
    // This pass also runs when only cones are wanted. Classify still gets just the kinds that were
    // asked for.
    if (Thermometer* const stage = progress.Next();
        HasAny(wanted, FeatureExtraction::Cylinder | FeatureExtraction::Cone))
        MergeCompatibleRegions<CylinderFitting>(growing, stage, small, distance);
    if (Thermometer* const stage = progress.Next(); HasAny(wanted, FeatureExtraction::Cone))
        MergeCompatibleRegions<ConeFitting>(growing, stage, small, distance);
    // This comes after all merging, or the strips of a large face would be measured one by one and
    // dropped. It comes before the fits, so none is spent on what is dropped.
    if (iParam.MinRegionArea) growing.CleanRegions(*iParam.MinRegionArea);
    if (Thermometer* const stage = progress.Next(); iParam.FittingTolerance)
        growing.Classify(*iParam.FittingTolerance, wanted, stage);

    MeshSegmentation::Output output;
    output.Segments.reserve(growing.Regions.size());
    for (const Region& region : growing.Regions) output.Segments.push_back(SegmentOf(region));
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<MeshSegmentation::Output, ExitCode> MeshSegmentation::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.AngleThreshold, iParam.MergeMaxDistance, iParam.MinRegionArea);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
