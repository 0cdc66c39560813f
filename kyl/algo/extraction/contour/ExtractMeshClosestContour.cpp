/*
 * Finds the border of a mesh that a point projects onto. Run refuses bad input, takes all borders
 * from ExtractMeshAllFreeContour, lets ProjectPointOnClosestMultiline choose among them, and
 * copies the chosen one into the output together with the place of the projection. The checks go
 * from the mesh to the direction to the aperture, so the first of several faults decides the exit
 * code.
 */
#include "kyl/algo/extraction/contour/ExtractMeshClosestContour.h"

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/data/line/ProjectPointOnClosestMultiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

using Projection::ProjectPointOnClosestMultiline;
using Output = ExtractMeshClosestContour::Output;
using ExitCode = ExtractMeshClosestContour::ExitCode;

namespace {

Result<Output, ExitCode> Run(const ExtractMeshClosestContour::Input& iParam) {
    DebugTool::Dump().Mesh("ExtractMeshClosestContour_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Direction && iParam.Direction->equals({})) return {{}, ExitCode::NullDirection};
    if (iParam.Aperture && *iParam.Aperture <= 0.0) return {{}, ExitCode::InvalidAperture};

    const auto contours = ExtractMeshAllFreeContour::Compute({iParam.Mesh}).Output.Contours;
    if (contours.empty()) return {{}, ExitCode::NoContour};
    const auto [closest, code] = ProjectPointOnClosestMultiline::Compute(
        {.Point = iParam.Point, .Multilines = contours, .Direction = iParam.Direction, .Aperture = iParam.Aperture});
    if (code != ProjectPointOnClosestMultiline::ExitCode::Success) return {{}, ExitCode::NoProjection};
    // MultilineIndex counts within the list that was passed to the projection, so it must be
    // looked up in that same list, in the same order.
    return {{contours[std::size_t(closest.MultilineIndex)], closest.ProjectedPoint, closest.SquaredDistance,
             std::uint32_t(closest.SegmentIndex)},
            ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractMeshClosestContour::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Point, iParam.Direction, iParam.Aperture);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
