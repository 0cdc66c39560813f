// Whether the points around a feature are dense enough to be measured, and the plane or the mesh through them.
#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/algo/reconstruction/constraint/MeshingOperations_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

// Both density checks begin here and end at once when this is false: spacing is judged only for
// data marked as noisy.
bool StartDensityCheck(const InputParameter& params) {
    LogStep(params, "check density");
    if (params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA)) return true;
    LogStep(params, "check density disabled on accurate data -> skip");
    return false;
}

void CheckAverageDistance(const InputParameter& params, OutputInformation& output, double average) {
    const double limit = params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE);
    // Stored before the comparison, so the output has the average whether or not it is too big.
    output.AveragePointDistance = average;
    LogDetail(params, "average distance between points: {} (threshold: {})", average, limit);
    if (average >= limit)
        Steps::ManageException(params, output, QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA, "average point spacing too big");
}

// Of the distances from each point to its nearest neighbour; infinite when a point isn't found in the tree.
double SumOfGaps(const PointCloud& cloud, std::size_t grain) {
    const Partition::Octree3D::KDTree tree(cloud);
    const Cloud::CloudRange points(cloud, Cloud::Component::Coordinate());
    const auto add = [&](const auto& chunk, double sum) {
        Partition::Octree3D::KNNResultSet found(2);  // the point itself is one of them
        for (const GPointDouble& p : chunk) {
            tree.KnnSearch(p, found, false);
            // Infinity outlasts all further adding, so one such chunk makes the whole sum
            // infinite, and CheckDensityWithKdTree can tell from the sum alone.
            if (found.GetResults().empty()) return std::numeric_limits<double>::infinity();
            // The last of the two results is the neighbour; the other is the point itself, at
            // distance 0.
            sum += std::sqrt(found.GetResults().back().SquareDistance);
        }
        return sum;
    };
    return TBBHelper::ParallelDeterministicReduce(TBBHelper::MakeBlockedRange(points, grain), 0.0, add, std::plus());
}

}  // namespace

void Steps::CheckDensity(const InputParameter& params, OutputInformation& output, Mesh& mesh) {
    if (!StartDensityCheck(params)) return;
    // The edges of the mesh join neighbouring points, so their average length stands for the point
    // spacing.
    CheckAverageDistance(params, output, mesh.ComputeAverageEdgeLength(false));

    const double limit = params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MAX_DISTANCE_PT_PT);
    // Lower than any length, so the first triangle replaces it.
    double longest = -1.0;
    for (const Triangle* t : mesh.Convert().Triangles) longest = std::max(longest, t->LongestEdge());
    // The spacing is given only when it reaches the limit, and -1 says that it stayed below. With
    // a limit of 2, a longest edge of 2.5 is stored as it is, and one of 1.5 as -1.
    output.AdjacentPointSpacing = longest >= limit ? longest : -1.0;
    if (longest > limit) {
        LogDetail(params, "maximum distance between two close points: {} (threshold: {})", longest, limit);
        ManageException(params, output, QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA, "adjacent point spacing too big");
    } else {
        LogDetail(params, "maximum distance between two close points: <less than the threshold {}>", limit);
    }
}

void Steps::CheckDensityWithKdTree(const InputParameter& params, OutputInformation& output, const PointCloud& cloud,
                                   bool parallel) {
    const std::size_t count = cloud.GetPointCount();
    // An empty cloud has no average: without this the sum would be divided by 0.
    if (!StartDensityCheck(params) || count == 0) return;
    // With the whole count as its grain the range is never split, so a single task does all the
    // work when "parallel" is false.
    const double sum = SumOfGaps(cloud, parallel ? TBBHelper::DefaultGrain : count);
    if (std::isfinite(sum))
        CheckAverageDistance(params, output, sum / double(count));
    else
        ManageException(params, output, QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA, "adjacent point spacing too big");
}

// The caller owns the plane returned. It is centred on the cloud and faces the side of the nominal
// normal; when none can be fitted, an exception is thrown instead.
FPlane* Steps::ComputeBestPlane(const InputParameter& params, OutputInformation& output, const PointCloud& ringBand,
                                const GVector3& nominalNormal) {
    constexpr double StableShare = 0.001;  // of the plane's diagonal, for the root mean square of the deviations

    LogStep(params, "best plane computation using the ring band points");
    GPointDouble point;
    GVector3 normal;
    Multiline drawing;  // the point, then a square around the cloud
    double largest = 0.0, rms = 0.0;
    if (BestPlaneOf(ringBand.Convert(), point, normal,
                    {.Drawing = &drawing, .MaxDeviation = &largest, .RmsDeviation = &rms}) != 0 ||
        drawing.GetPointCount() < 5)
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_PLANE, "error during best plane calculation");

    // From one corner of the square to the opposite one: entry 0 is the point, entries 1 to 4 are
    // the corners in turn. This is why fewer than 5 points were refused above.
    const GVector3 diagonal = drawing[3] - drawing[1];
    // The allowed deviation grows with the plane: a diagonal of 50 permits a root mean square of
    // 0.05.
    if (params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__CHECK_BEST_PLANE_STABILITY) &&
        rms > StableShare * diagonal.Length())
        ManageException(params, output, QZ_EXIT_CODE__BAD_INPUT_DATA, "points are too distant from best plane");

    // Half the diagonal leads to the middle of the square. The sign of a fitted normal is
    // arbitrary, so it is turned to agree with the nominal one. The smart pointer frees the plane
    // should something throw before its release.
    auto plane =
        std::make_unique<FPlane>(drawing[1] + diagonal / 2.0, Dot(normal, nominalNormal) < 0.0 ? -normal : normal);
    // The two sides that meet in the first corner.
    plane->Width = (drawing[2] - drawing[1]).Length();
    plane->Length = (drawing[4] - drawing[1]).Length();
    DumpOf(params).Feature("best_plane", *plane);
    return plane.release();
}

Mesh Steps::Compute2DMesh(const InputParameter& params, OutputInformation& output, const PointCloud& cloud,
                          const GVector3& direction, bool checkDensity, bool smooth) {
    // Smoothing takes both the wish for it and a defined deviation. Otherwise the deviation is 0,
    // which stands for no smoothing from here on.
    const double deviation = smooth && params.IsParameterDefined(QZ_COMPUTATION_STRATEGY__MAX_DEVIATION)
                                 ? params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MAX_DEVIATION)
                                 : 0.0;
    if (deviation != 0.0)
        LogStep(params, "compute a smooth mesh (using max deviation = {})", deviation);
    else
        LogStep(params, "compute mesh without smoothing");

    using Flag = GPolyhedron::Mesh2DFlag;
    Mesh mesh = Algo::Reconstruction::MeshSeenAlong(
        direction, cloud, {.Tolerance = deviation, .Flags = Flag::WithNormals | Flag::WithoutBadAspect});
    // An empty mesh goes back before it is dumped or checked for density, so callers have to
    // expect one.
    if (mesh.IsEmpty()) return {};
    DumpOf(params).Mesh("ComputedMesh", mesh);
    // The check may report the data as too sparse through ManageException, so it comes before the
    // mesh is handed out.
    if (checkDensity)
        CheckDensity(params, output, mesh);
    else
        LogDetail(params, "check computed mesh has been disabled");
    if (smooth) LogStep(params, "reorganize mesh to improve regularity -> not done");
    return mesh;
}

// Needs no viewing direction, unlike Compute2DMesh, and makes no density check. All points count,
// as the noise option is Keep.
Mesh Steps::Compute3DMesh(const PointCloud& cloud) {
    return Algo::Reconstruction::Mesh3D::Compute(
               {.CloudOfPoints = cloud, .NoiseOption = Algo::Reconstruction::ENoiseOption::Keep})
        .Output.Mesh;
}

}  // namespace kyl::Data::Feature::QZMM
