// The points look for their triangles on all cores, each writing its own slot. They are summed afterwards in their
// order, so no bit of a sum depends on the threads.
#include "kyl/algo/analysis/TriangleMeasures_internal.h"

#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Analysis::Details {

using namespace Inspection_internal;
using Data::Primitive::NoTableIndex;
using Projection::ProjectPointOnMesh;

// Runs in two passes: the points are projected in parallel into two tables with one entry each,
// then one loop adds these up by triangle.
std::vector<DistanceAccumulator> ComputeDistancePerTriangle(const PointCloud& cloud, Mesh& mesh,
                                                            Thermometer* progress) {
    StopGauge onlyForStop(progress);
    // This has to come before MeasurePoints, whose threads all search the same mesh.
    Data::Surface::Details::OptimStructWithProgress(CoreOf(mesh), &onlyForStop);
    // NoTableIndex stands until a projection succeeds, so the loop below can skip a point without
    // one, such as a point with a NaN coordinate.
    std::vector<std::uint32_t> triangles(cloud.GetPointCount(), NoTableIndex);
    std::vector<double> squareDistances(triangles.size());
    const auto project = [&](const InspectedPoint& point) {
        const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = point.Position});
        if (code == ProjectPointOnMesh::ExitCode::Success) {
            triangles[point.Index] = foot.ProjectionTriangle->TableIndex;
            squareDistances[point.Index] = (point.Position - foot.ProjectedPoint).SquareLength();
        }
        // The result already stands in the two tables, so the deviation stays empty.
        return Deviation();
    };
    MeasurePoints(cloud.Convert(), Order::ByPlace, project, progress);

    // A triangle that is nearest to no point keeps a count of 0, which a caller must check before
    // dividing.
    std::vector<DistanceAccumulator> sums(mesh.GetTriangleCount());
    for (std::size_t i = 0; i < triangles.size(); ++i) {
        if (triangles[i] == NoTableIndex) continue;
        // Points at distances 3 and 4 leave 9 + 16 = 25 and a count of 2, so the RMSE is the root
        // of 12.5.
        sums[triangles[i]].SquaredDistanceSum += squareDistances[i];
        ++sums[triangles[i]].Count;
    }
    return sums;
}

}  // namespace kyl::Algo::Analysis::Details
