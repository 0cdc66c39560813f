/*
 * Turns the sums that are gathered per triangle into root mean squares. Compute runs the work
 * through RunAlgorithm; Run refuses empty input, an empty cloud first, and writes values only once
 * all distances are known.
 */
#include "kyl/algo/analysis/MeshCloudRMSE.h"

#include <cmath>

#include "kyl/algo/analysis/TriangleMeasures_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Analysis {

using Datum = Data::ExtraData::MeshCloudRMSEExtraData;
using ExitCode = MeshCloudRMSE::ExitCode;

namespace {

ExitCode Run(const MeshCloudRMSE::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Cloud("MeshCloudRMSECloud", iParam.Cloud);
    DebugTool::Dump().Mesh("MeshCloudRMSEMesh", mesh);
    if (iParam.Cloud.IsEmpty()) return ExitCode::EmptyCloud;
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;

    mesh.UpdateNormals();
    const auto sums = Details::ComputeDistancePerTriangle(iParam.Cloud, mesh, iParam.ProgressBar);
    if (!mesh.AddTriangleExtraData(General::GetFactoryTypeId<Datum>(), nullptr)) return ExitCode::InternalError;
    for (Triangle* const t : mesh.GetTriangles()) {
        // The sums are found by the triangle's place in the mesh, so the order of triangles must
        // not change after they were gathered.
        const auto& [sum, count] = sums[t->TableIndex];
        // Distances of 3 and 4 give sqrt(25 / 2), about 3.54. Without points, 0 / 0 would store a
        // NaN.
        if (count > 0) Details::ScalarOf<Datum>(*t) = std::sqrt(sum / double(count));
    }
    return ExitCode::Success;
}

}  // namespace

ExitCode MeshCloudRMSE::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.ProgressBar, iParam.Cloud, ioParam.Mesh);
    return RunAlgorithm(ExitCode::InternalError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Analysis
