/*
 * Selects the triangles near a polyline and returns their table indices. Run refuses unusable
 * input, makes one octree root from the mesh and hands it to InBand if a direction is given,
 * otherwise to InTube. Compute wraps Run, so that what goes wrong unexpectedly ends as an exit
 * code.
 */
#include "kyl/algo/selection/SelectTrianglesWithMultiline.h"

#include "kyl/algo/selection/IndexSets.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriCnt1.h"
#include "kyl/partition/selection/triangle/SelPrcTriPipe.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Selection {

using namespace Partition::Selection;
using ExitCode = SelectTrianglesWithMultiline::ExitCode;
using Input = SelectTrianglesWithMultiline::Input;

namespace {

std::vector<unsigned> InTube(const VoxOcExplo3D& root, const Input& iParam) {
    SelPrcTriPipe pipe(iParam.Mesh.Convert(), iParam.Mlt.Convert(), iParam.Radius, SelPrcTriPipe::Touching);
    // No list is passed, unlike in InBand: this procedure gathers its hits itself, in m_Selected.
    Select(root, pipe, {.Progress = iParam.ProgressBar});
    std::vector<bool> isListed(iParam.Mesh.GetTriangleCount());  // searches on other threads may bring some back
    // Of equal entries the first stays, so 7, 3, 7 becomes 7, 3 and the order is kept. The flags
    // live outside the lambda, because the algorithm may copy its predicate and the copies must
    // share them.
    std::erase_if(pipe.m_Selected, [&](const Triangle* t) {
        const bool wasListed = isListed[t->TableIndex];
        isListed[t->TableIndex] = true;
        return wasListed;
    });
    return TrianglesToIndices(pipe.m_Selected);
}

std::vector<unsigned> InBand(const VoxOcExplo3D& root, const Input& iParam) {
    // With the facings named, the walk lists its triangles even when it finds them all.
    constexpr std::uint32_t Options = ContourView::Front | ContourView::Back | ContourView::InsideOrCrossing;
    // Dereferenced without a check: Run comes here only when there is a direction.
    SelPrcTriCnt1 band(iParam.Mlt.Convert(), *iParam.Direction, iParam.Radius, Options, nullptr, nullptr);
    SelectedList listed;
    Select(root, band, {.Selected = &listed, .Progress = iParam.ProgressBar});
    std::vector<unsigned> indices;
    indices.reserve(listed.size());
    for (const SelectedComp& comp : listed) indices.push_back(static_cast<const Triangle*>(comp.m_Comp)->TableIndex);
    return indices;
}

Result<SelectTrianglesWithMultiline::Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().Mesh("SelectTrianglesWithMultiline_Mesh", iParam.Mesh);
    DebugTool::Dump().Multiline("SelectTrianglesWithMultiline_Multiline", iParam.Mlt);
    const std::optional<GVector3>& d = iParam.Direction;
    // Negated so that NaN, for which each comparison is false, is refused as well. A radius of 0
    // passes.
    if (!(iParam.Radius >= 0.0)) return {{}, ExitCode::NegativeRadius};
    if (iParam.Mlt.GetPointCount() < 2) return {{}, ExitCode::NotEnoughPoints};
    // Only the exact null vector is refused. A tiny one such as (0, 0, 1e-9) goes on.
    if (d && d->x == 0.0 && d->y == 0.0 && d->z == 0.0) return {{}, ExitCode::NullDirection};
    // This must precede the next step, which makes its root from the octree.
    if (!iParam.Mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) return {{}, ExitCode::NoSpaceTree};

    const VoxOcExplo3D root = Partition::Octree3D::ConstructVoxOcExplo3D(iParam.Mesh);
    return {{d ? InBand(root, iParam) : InTube(root, iParam)}, ExitCode::Success};
}

}  // namespace

Result<SelectTrianglesWithMultiline::Output, ExitCode> SelectTrianglesWithMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Mlt, iParam.Radius, iParam.Direction);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Selection
