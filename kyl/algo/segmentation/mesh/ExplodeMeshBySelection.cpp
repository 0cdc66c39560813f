/*
 * Sorts the triangles of a mesh into selected and unselected ones and copies the parts asked for.
 * Run fills two lists of triangle indices, has CopyPieces make a mesh from each, and returns them
 * by position. The values of Parts double as indices of the lists and of the pieces, so Selected
 * must stay 0 and Unselected 1.
 */
#include "kyl/algo/segmentation/mesh/ExplodeMeshBySelection.h"

#include "kyl/algo/segmentation/mesh/Pieces_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Segmentation {

using ExitCode = ExplodeMeshBySelection::ExitCode;
using Parts = ExplodeMeshBySelection::Parts;

namespace {

Result<ExplodeMeshBySelection::Output, ExitCode> Run(const ExplodeMeshBySelection::Input& iParam) {
    DebugTool::Dump().Mesh("MeshToExplodeBySelection", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};

    const std::uint32_t wanted = iParam.PartsToExtract;
    std::vector<std::vector<unsigned>> lists(2);  // by part
    for (const Triangle* const t : iParam.Mesh.GetTriangles()) {
        const std::uint32_t part = t->IsSelected() ? Parts::Selected : Parts::Unselected;
        if (wanted == part || wanted == Parts::Both) lists[part].push_back(t->TableIndex);
    }
    // Both is 2 and would index past the two lists, so the value is checked before it is used as
    // an index.
    const bool wantsOne = wanted == Parts::Selected || wanted == Parts::Unselected;
    if (wantsOne && lists[wanted].empty()) return {{}, ExitCode::NothingToExtract};

    const auto pieces = Details::CopyPieces(iParam.Mesh, lists, Details::PieceTextures::Keep);
    if (!pieces) return {{}, ExitCode::Failure};
    return {{(*pieces)[Parts::Selected], (*pieces)[Parts::Unselected]}, ExitCode::Success};
}

}  // namespace

Result<ExplodeMeshBySelection::Output, ExitCode> ExplodeMeshBySelection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh);
    return RunAlgorithm(ExitCode::Failure, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
