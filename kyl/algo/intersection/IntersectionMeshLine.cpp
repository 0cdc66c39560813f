/*
 * Finds where an endless line passes through a mesh. Run turns down input that can't be walked,
 * then hands the line as a start and a unit direction to a LineWalk, which appends the crossings
 * to the output.
 */
#include "kyl/algo/intersection/IntersectionMeshLine.h"

#include <limits>

#include "kyl/algo/intersection/LineWalk_internal.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Intersection {

using Output = IntersectionMeshLine::Output;
using ExitCode = IntersectionMeshLine::ExitCode;

namespace {

Result<Output, ExitCode> Run(const IntersectionMeshLine::Input& iParam) {
    DebugTool::Dump().Mesh("IntersectionMeshLine_Mesh", iParam.Mesh);
    DebugTool::Dump().Feature("IntersectionMeshLine_Line", iParam.Line);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    // Waits for an octree that is still being built, so NoSpaceTree means that there is none to
    // wait for.
    if (!iParam.Mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) return {{}, ExitCode::NoSpaceTree};
    if (iParam.Line.Normal.equals({})) return {{}, ExitCode::NullDirection};

    // The walk takes a range along the direction; infinite ends make it reach beyond the line's
    // own.
    constexpr double Endless = std::numeric_limits<double>::infinity();
    // The start only fixes where position 0 lies. A null direction has to be ruled out before, as
    // it can't be normalized.
    const Details::LineWalk walk{iParam.Mesh, iParam.Line.GetStart(), iParam.Line.Normal.Normalized()};
    Output output;
    if (!walk.AppendCrossings(-Endless, Endless, output.Points, iParam.ProgressBar))
        return {{}, ExitCode::ProjectionFailed};
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> IntersectionMeshLine::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, static_cast<const Data::Feature::GFeature&>(iParam.Line), iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ProjectionFailed, Run, iParam);
}

}  // namespace kyl::Algo::Intersection
