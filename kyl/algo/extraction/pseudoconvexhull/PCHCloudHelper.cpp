/*
 * Builds loose triangles from the nearest neighbours in a cloud, and measures signed distances of
 * points from a mesh. For a whole cloud, one octree is built over the mesh and shared by all the
 * point queries. Their results go into a clone of the cloud, first value by value, then as a
 * common range.
 */
#include "kyl/algo/extraction/pseudoconvexhull/PCHCloudHelper.h"

#include <array>
#include <numeric>
#include <optional>
#include <utility>

#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/primitive/PointOnMesh.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Algo::Extraction::Details::PCHCloudHelper {

using namespace Analysis::Inspection_internal;
using namespace Multithread;
using Data::Primitive::TriangleSearchOctree;

Mesh GenerateTriSoup(PointCloud& cloud, double radius) {
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    std::vector<GPointDouble> points;
    points.reserve(cloud.GetPointCount());
    for (const GPointDouble& p : std::as_const(cloud)) points.push_back(p);

    const Partition::Octree3D::KDTree tree(points);
    // One slot for each point: the parallel tasks write only to their own, without a lock, and the
    // triangles come out in point order however the tasks are scheduled.
    std::vector<std::optional<std::array<std::uint64_t, 3>>> triangles(points.size());
    TBBHelper::ParallelForEach(
        Indices(points),
        [&](std::size_t i) {
            // Three results, because the tree also holds the point itself, at distance zero.
            Partition::Octree3D::KNNResultSet nearest(3);
            tree.KnnSearch(points[i], nearest, false);
            const auto& found = nearest.GetResults();
            // The last result is the farthest, so testing it covers both neighbours. The limit
            // itself is excluded: with radius 2, neighbours at 1 and 1.5 give a triangle, at 1 and
            // 2 none.
            if (found.size() < 3 || (radius > 0.0 && !((points[found[2].Index] - points[i]).Length() < radius))) return;
            triangles[i] = {found[0].Index, found[1].Index, found[2].Index};
        },
        nullptr);

    std::vector<GPointDouble> corners;
    for (const auto& triangle : triangles)
        if (triangle)
            for (const std::uint64_t i : *triangle) corners.push_back(points[i]);
    // The corners were copied for each triangle, so plain counting serves as the index list: two
    // triangles use 0 to 5.
    std::vector<unsigned> indices(corners.size());
    std::iota(indices.begin(), indices.end(), 0u);
    return Reconstruction::CreateMesh::Compute({corners, indices}).Output;
}

PointCloud CompareInspectCloudMesh(const PointCloud& cloud, const Mesh& mesh) {
    PointCloud inspected = cloud.Clone();
    TriangleSearchOctree octree(mesh.Convert(), nullptr);
    const auto measure = [&](const InspectedPoint& point) {
        const double distance = CompareInspectPointMesh(point.Position, octree);
        // The marker for a missing distance becomes an empty deviation, so it isn't stored as if
        // it were a measured number.
        return distance == NoValue ? Deviation() : Deviation{distance};
    };
    const ValueRange range = StoreDeviations(inspected.Convert(), 0, Order::ByPlace, measure, nullptr);
    range.GiveTo(inspected.Convert());
    return inspected;
}

double CompareInspectPointMesh(const GPointDouble& point, TriangleSearchOctree& octree) {
    const auto nearest = NearestTriangleTo(octree, point, NoLimit);
    // Happens when the octree finds no triangle at all, since the search has no distance limit.
    if (!nearest.Found) return NoValue;
    return Data::Primitive::PointOnMesh::Below(point, *nearest.Found, nearest.Where).SignedDistance();
}

}  // namespace kyl::Algo::Extraction::Details::PCHCloudHelper
