/*
 * Checks the mesh and then the threshold, and leaves the measuring and choosing to a helper of the
 * alpha shapes, which fills this struct's own result.
 */
#include "kyl/algo/selection/SelectTrianglesWithBadAspect.h"

#include "kyl/algo/selection/AlphaShape_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Selection {

namespace {

Result<SelectTrianglesWithBadAspect::Output, SelectTrianglesWithBadAspect::ExitCode> Run(
    const SelectTrianglesWithBadAspect::Input& iParam) {
    using ExitCode = SelectTrianglesWithBadAspect::ExitCode;
    DebugTool::Dump().Mesh("SelectTrianglesWithBadAspect_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    // A NaN fails the comparison and is refused as well, while exactly 1 passes.
    if (!(iParam.AspectThreshold >= 1.0)) return {{}, ExitCode::InvalidAspectThreshold};
    // The threshold goes in with its sign turned: 3 becomes -3. After the check above it is at
    // most -1, so the helper never gets a zero or a positive number from here.
    return Details::AlphaShape_internal::SelectRejected<SelectTrianglesWithBadAspect>(iParam, -iParam.AspectThreshold);
}

}  // namespace

Result<SelectTrianglesWithBadAspect::Output, SelectTrianglesWithBadAspect::ExitCode>
SelectTrianglesWithBadAspect::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.AspectThreshold, iParam.Direction);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Selection
