/*
 * Makes a GPolyhedron from the mesh, has DivideZones cut it up, and turns each piece into a mesh,
 * in the order they come. Compute runs this through RunAlgorithm, and an empty mesh is turned away
 * before any conversion.
 */
#include "kyl/algo/segmentation/mesh/MeshExplode.h"

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Segmentation {

using ExitCode = MeshExplode::ExitCode;

namespace {

Result<MeshExplode::Output, ExitCode> Run(const MeshExplode::Input& iParam) {
    DebugTool::Dump().Mesh("MeshExplode", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};

    MeshExplode::Output output;
    // The last false asks for pieces by connection, not by marks in Scratch.
    for (auto& piece : GPolyhedron::DivideZones(std::make_unique<GPolyhedron>(iParam.Mesh.Convert(), false), false))
        output.Meshes.emplace_back(std::move(piece));
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<MeshExplode::Output, ExitCode> MeshExplode::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh);
    return RunAlgorithm(ExitCode::Failure, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
