/*
 * Validates the input, then builds an engine for this one call from the cloud and the values that
 * choose its points, and passes it the remaining values to cut the mesh.
 */
#include "kyl/algo/reconstruction/spherical/SphericalMesh.h"

#include "kyl/algo/reconstruction/spherical/SphericalMeshingEngine.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Reconstruction {

using ExitCode = SphericalMesh::ExitCode;

namespace {

Result<Mesh, ExitCode> Run(const SphericalMesh::Input& iParam) {
    // Negated so that NaN is refused too: NaN >= 0.0 is false.
    if (!(iParam.SamplingDistance >= 0.0)) return {{}, ExitCode::InvalidSamplingDistance};
    if (iParam.MaxVertexCount == 0) return {{}, ExitCode::InvalidMaxVertexCount};
    // The first failed check decides: a distance of -1 with an empty cloud gives
    // InvalidSamplingDistance.
    if (iParam.CloudOfPoints->IsEmpty()) return {{}, ExitCode::EmptyCloud};

    const auto engine = SphericalMeshingEngine::Create(*iParam.CloudOfPoints, *iParam.Center, iParam.SamplingDistance,
                                                       iParam.DistanceThreshold, iParam.MaxVertexCount);
    if (!engine) return {{}, ExitCode::EngineCreationFailed};
    return {engine->ComputeMesh(iParam.FinishValue, iParam.LowerLimit, iParam.UpperLimit, nullptr, iParam.FinishCount,
                                iParam.ProgressBar),
            ExitCode::Success};
}

}  // namespace

Result<Mesh, ExitCode> SphericalMesh::Compute(const Input& iParam) {
    // A requested stop also ends as this code.
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Reconstruction
