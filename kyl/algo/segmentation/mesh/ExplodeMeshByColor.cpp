/*
 * Cuts a mesh into pieces of connected triangles whose colours fall into the same cluster, as told
 * by the caller's ColorToCluster. GrowColorRegions collects triangle indices by flooding from
 * seeds; Run sorts these regions by size, drops those beyond the limit and has the rest copied
 * into meshes.
 */
#include "kyl/algo/segmentation/mesh/ExplodeMeshByColor.h"

#include <algorithm>
#include <unordered_map>

#include "kyl/algo/segmentation/mesh/Pieces_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation {

using ExitCode = ExplodeMeshByColor::ExitCode;

namespace {

using Regions = std::vector<std::vector<unsigned>>;  // triangle indices

// Each triangle not yet taken becomes a seed, and the flood shares isTaken with the later ones, so
// that no triangle lands in two regions. TableIndex must be the triangle's position in
// mesh.Triangles.
Regions GrowColorRegions(const ExplodeMeshByColor::Input& iParam, Thermometer* gauge) {
    const MeshCore& mesh = CoreOf(iParam.Mesh);
    General::ThermProgress progress(gauge, mesh.Triangles.size());
    Regions regions;
    std::unordered_map<unsigned, std::size_t> firstRegionOf;  // by cluster
    std::vector<bool> isTaken(mesh.Triangles.size());
    for (Triangle* const seed : mesh.Triangles) {
        if (isTaken[seed->TableIndex]) continue;
        // One corner stands for the whole seed, even when its others lie in different clusters.
        const unsigned cluster = iParam.ColorToCluster(seed->Vertex[1]->Colour);
        // One matching corner is enough to let the flood in. A triangle across a colour border
        // thus goes to whichever region reaches it first, which depends on the order of the
        // triangles.
        const auto leadsIntoCluster = [&](const Triangle& from, int edge) {
            return std::ranges::any_of(from.Neighbor[edge]->Vertex, [&](const MeshVertex* v) {
                return iParam.ColorToCluster(v->Colour) == cluster;
            });
        };
        const std::vector<Triangle*> reached = Data::Surface::FloodTriangles(seed, leadsIntoCluster, isTaken);

        std::size_t region = regions.size();
        // If cluster 7 first appears when there are 3 regions, it is entered with 3 and a new
        // region is added. A later seed of cluster 7 gets 3 back and adds its triangles there,
        // though they aren't connected.
        if (iParam.MergeSameClusterRegions) region = firstRegionOf.try_emplace(cluster, region).first->second;
        if (region == regions.size()) regions.emplace_back();
        for (const Triangle* const t : reached) regions[region].push_back(t->TableIndex);
        progress.Progress(double(reached.size()), ProgressMode::Increment);
    }
    return regions;
}

Result<ExplodeMeshByColor::Output, ExitCode> Run(const ExplodeMeshByColor::Input& iParam) {
    DebugTool::Dump().Mesh("MeshToExplodeByColor", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    const int type = CoreOf(iParam.Mesh).GetType();
    if (!(type & (MeshCore::FloatValue | MeshCore::RgbColor))) return {{}, ExitCode::NoColor};

    ProgressStages progress(iParam.ProgressBar, {1, 1});
    Regions regions = GrowColorRegions(iParam, progress.Next());
    // Largest first, so that the limit cuts off the smallest. Of sizes 5, 9 and 5 with a limit of
    // 2, the 9 and the earlier 5 stay.
    std::ranges::stable_sort(regions, std::greater(), [](const auto& region) { return region.size(); });
    // Too many regions is no failure: the largest are still returned, with TooManyClusters, and
    // the triangles of the others are in no piece.
    const bool areTooMany = iParam.MaxNumberOfClusters && regions.size() > *iParam.MaxNumberOfClusters;
    if (areTooMany) regions.resize(*iParam.MaxNumberOfClusters);

    progress.Next();
    auto pieces = Details::CopyPieces(iParam.Mesh, regions, Details::PieceTextures::Drop);
    if (!pieces) return {{}, ExitCode::Failure};
    // Where the mesh has both kinds of colour, the pieces are set to FloatValue.
    for (Mesh& piece : *pieces)
        CoreOf(piece).SetType(type & MeshCore::FloatValue ? MeshCore::FloatValue : MeshCore::RgbColor);
    return {{std::move(*pieces)}, areTooMany ? ExitCode::TooManyClusters : ExitCode::Success};
}

}  // namespace

Result<ExplodeMeshByColor::Output, ExitCode> ExplodeMeshByColor::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.MaxNumberOfClusters);
    return RunAlgorithm(ExitCode::Failure, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
