/*
 * Selects the triangles of a mesh whose circumradius exceeds Alpha, leaving the measuring and
 * sorting to SelectRejected.
 */
#include "kyl/algo/selection/AlphaShape.h"

#include "kyl/algo/selection/AlphaShape_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Selection {

namespace {

Result<AlphaShape::Output, AlphaShape::ExitCode> Run(const AlphaShape::Input& iParam) {
    using ExitCode = AlphaShape::ExitCode;
    DebugTool::Dump().Mesh("AlphaShape_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    // The classification reads a parameter of 0 or less as a factor relative to the surroundings,
    // so such an Alpha must not get that far.
    if (iParam.Alpha <= 0.0) return {{}, ExitCode::InvalidAlpha};
    return Details::AlphaShape_internal::SelectRejected<AlphaShape>(iParam, iParam.Alpha);
}

}  // namespace

Result<AlphaShape::Output, AlphaShape::ExitCode> AlphaShape::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Alpha, iParam.Direction);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Selection
