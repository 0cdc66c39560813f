/*
 * Copies several sets of triangles out of one mesh in parallel. Each task writes only the slot of
 * its own list, so the failure flag alone is shared and atomic.
 */
#include "kyl/algo/segmentation/mesh/Pieces_internal.h"

#include <atomic>

#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Segmentation::Details {

using MeshToolbox::GetSubMesh;

std::optional<std::vector<Mesh>> CopyPieces(const Mesh& mesh, const std::vector<std::vector<unsigned>>& lists,
                                            PieceTextures textures) {
    std::vector<Mesh> pieces(lists.size());
    std::atomic<bool> hasFailed = false;
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(lists), [&](std::size_t i) {
        // The slot keeps its default mesh, and an empty list can't count as a failure.
        if (lists[i].empty()) return;
        const auto [output, code] = GetSubMesh::Compute(
            {.OriginalMesh = mesh, .TrianglesToUse = lists[i], .KeepTextures = textures == PieceTextures::Keep});
        if (code != GetSubMesh::ExitCode::Success) hasFailed = true;
        pieces[i] = output.ExtractedMesh;
    });
    // One failed piece discards them all.
    if (hasFailed) return std::nullopt;
    return pieces;
}

}  // namespace kyl::Algo::Segmentation::Details
