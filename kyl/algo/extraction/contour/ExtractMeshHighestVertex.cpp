/*
 * Finds the vertex of a mesh that lies farthest along a direction. Run checks the mesh and then
 * the direction, and passes Details::HighestPoint a function that gives the position for an index.
 * An exception ends in the same exit code as a search without result.
 */
#include "kyl/algo/extraction/contour/ExtractMeshHighestVertex.h"

#include <cmath>

#include "kyl/algo/extraction/contour/HighestPoint_internal.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

using Output = ExtractMeshHighestVertex::Output;
using ExitCode = ExtractMeshHighestVertex::ExitCode;

namespace {

Result<Output, ExitCode> Run(const ExtractMeshHighestVertex::Input& iParam) {
    DebugTool::Dump().Mesh("ExtractMeshHighestVertex_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.Direction.IsValid()) return {{}, ExitCode::InvalidDirection};

    const auto pointAt = [&](std::uint32_t i) {
        const MeshVertex& v = iParam.Mesh.GetVertex(i);
        // Vertices that no triangle uses get NaN, which compares as false with every number,
        // instead of being filtered out: so the indices stay those of the mesh.
        return v.TriUsing ? v.Position : GPointDouble(NAN, NAN, NAN);  // left by a part that was deleted
    };
    const auto highest = Details::HighestPoint(iParam.Mesh.GetVertexCount(), pointAt, iParam.Direction);
    if (!highest) return {{}, ExitCode::VertexNotFound};
    return {{*highest}, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractMeshHighestVertex::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Direction);
    return RunAlgorithm(ExitCode::VertexNotFound, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
