/*
 * Counts the points nearest to each triangle and divides by its area. Compute runs the work
 * through RunAlgorithm; Run checks the input, gathers the counts, and only then touches the values
 * of the mesh.
 */
#include "kyl/algo/analysis/MeshCloudDensity.h"

#include "kyl/algo/analysis/TriangleMeasures_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Analysis {

using Datum = Data::ExtraData::MeshCloudDensityExtraData;
using ExitCode = MeshCloudDensity::ExitCode;

namespace {

ExitCode Run(const MeshCloudDensity::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Cloud("MeshCloudDensityCloud", iParam.Cloud);
    DebugTool::Dump().Mesh("MeshCloudDensityMesh", mesh);
    if (iParam.Cloud.IsEmpty()) return ExitCode::EmptyCloud;
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;

    mesh.Convert().UpdateCompressedNormal(GPolyhedron::NormalUpdate::Triangles);
    // Comes before the extra data is added, so a stop during this long step leaves the old values.
    const auto sums = Details::ComputeDistancePerTriangle(iParam.Cloud, mesh, iParam.ProgressBar);
    if (!mesh.AddTriangleExtraData(General::GetFactoryTypeId<Datum>(), nullptr)) return ExitCode::InternalError;
    for (Triangle* const t : mesh.GetTriangles()) {
        const double area = t->GetArea();
        // 12 points on an area of 0.5 give 24. A triangle without points is written too, as 0, so
        // no value of an earlier run remains.
        Details::ScalarOf<Datum>(*t) = area > 0.0 ? double(sums[t->TableIndex].Count) / area : 0.0;
    }
    return ExitCode::Success;
}

}  // namespace

ExitCode MeshCloudDensity::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.ProgressBar, iParam.Cloud, ioParam.Mesh);
    return RunAlgorithm(ExitCode::InternalError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Analysis
