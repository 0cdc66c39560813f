// The planar groups near the seed are ranked by their points. The first one is chosen; each choice strikes out the
// groups that don't stand to it as they should, and the first of the rest is the next.
#include "kyl/algo/extraction/shape/ExtractCornerFromCloud.h"

#include <algorithm>
#include <cassert>

#include "kyl/algo/extraction/shape/PlanarGroups.h"
#include "kyl/algo/intersection/IntersectionBetweenPlanes.h"
#include "kyl/data/cloud/PointCloudExt.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {
namespace {

using Data::Feature::FPlane;
using Helpers::PointIdsAndPlane;
using Intersection::IntersectionBetweenPlanes;
using Groups = std::deque<PointIdsAndPlane>;
using Input = ExtractCornerFromCloud::Input;
using Output = ExtractCornerFromCloud::Output;
using ExitCode = ExtractCornerFromCloud::ExitCode;

// The angles between the planes are checked here, so the intersection is to take none for parallel.
constexpr double IntersectionAccuracy = 1e-32;

bool ArePerpendicular(const GVector3& a, const GVector3& b, double tolerance) {
    return std::abs(Dot(a, b)) < std::sin(tolerance);
}
bool IsVertical(const GVector3& normal, double tolerance) {
    return ArePerpendicular(normal, GVector3::ZDir, tolerance);
}
bool IsLevel(const GVector3& normal, double tolerance) { return std::abs(normal.z) > std::cos(tolerance); }

// The plane's rectangle becomes the box of the points along their principal axes.
void FitPlaneFrameAndSize(FPlane& plane, const std::vector<GPointDouble>& points) {
    CovarianceAccumulator moments;
    moments.Reference = points.front();
    for (const GPointDouble& p : points) moments.Add(p, 1.0);
    const Matrix3x3 scatter = SymmetricMatrixOf(moments.GetScatterMatrix());
    const Matrix3x3 toWorld = ComputeSymmetricEigenVectors(scatter, ComputeSymmetricEigenValues(scatter));
    const Matrix3x3 toAxes = toWorld.Transpose();

    GBBox box;
    for (const GPointDouble& p : points) box.Update(GPointDouble(toAxes * (p - moments.Reference)));
    const GVector3 diagonal = box.GetUpperPt() - box.GetLowerPt();
    std::array extents = {diagonal.x, diagonal.y, diagonal.z};
    std::ranges::sort(extents);

    const GVector3 normal = plane.Normal;
    const GPointDouble middle = moments.Reference + toWorld * GVector3(box.GetCenter());
    plane.Center = middle - Dot(middle - plane.Center, normal) * normal;
    if (plane.SetNormals(normal, toWorld.Column(0)) != 0) plane.SetNormalDir(normal);
    plane.Length = std::max(extents[2], Math::Utility::s_AbsoluteAccuracySquare);
    plane.Width = std::max(extents[1], Math::Utility::s_AbsoluteAccuracySquare);
}

// Furniture may hide a face around its corner, but one that ends far from the seed belongs elsewhere.
bool Reaches(const FPlane& plane, const GPointDouble& p) {
    constexpr double Reach = 4.0;  // in the extent of its points; 2 would lose corners behind kitchen units
    const GVector3 offset = p - plane.Center;
    return std::abs(Dot(offset, plane.XDir)) <= Reach * plane.Length / 2.0 &&
           std::abs(Dot(offset, plane.YDir)) <= Reach * plane.Width / 2.0;
}

void FilterPlanarGroups(Groups& groups, const Input& iParam) {
    std::erase_if(groups, [&](const PointIdsAndPlane& group) {
        return group.PointIds.size() <= iParam.MinimalNbOfPoints ||
               !(std::abs(FullDistanceFrom(group.Plane, iParam.SeedPoint)) < iParam.MaximalDistanceToSeed);
    });
    for (auto& [ids, plane] : groups) FitPlaneFrameAndSize(plane, Helpers::GetPointsOf(iParam.Cloud, ids));
    std::erase_if(groups, [&](const PointIdsAndPlane& group) { return !Reaches(group.Plane, iParam.SeedPoint); });
}

// By their extent, a few scattered points would come before a wall.
void RankPlanarGroups(Groups& groups) {
    std::ranges::stable_sort(groups, std::greater(), [](const auto& group) { return group.PointIds.size(); });
}

// A few points from all over the cloud, as with the slanted normals along edges, lie in one plane by chance, and would
// pass for a third face beside an edge. They are both far fewer and far sparser than the fullest group.
void DropScatteredGroups(Groups& groups) {
    assert(!groups.empty());
    constexpr double Negligible = 0.01;  // of the fullest group
    const auto countOf = [](const PointIdsAndPlane& group) { return double(group.PointIds.size()); };
    const auto densityOf = [&](const PointIdsAndPlane& group) { return countOf(group) / group.Plane.GetSurface(); };
    const PointIdsAndPlane& fullest = *std::ranges::max_element(groups, {}, countOf);
    const double fewest = Negligible * countOf(fullest), sparsest = Negligible * densityOf(fullest);
    std::erase_if(groups, [&](const auto& group) { return countOf(group) < fewest && densityOf(group) < sparsest; });
}

// A third plane that runs along the line of the first two, as a chamfer does, would meet it anywhere.
bool CrossesLineOf(const std::vector<FPlane>& two, const GVector3& normal, double tolerance) {
    return !ArePerpendicular(Cross(two[0].Normal, two[1].Normal).Normalized(), normal, tolerance);
}

bool MayFollow(const GVector3& normal, const GVector3& last, const Input& iParam) {
    if (!iParam.OrthogonalPlanes)
        return Helpers::ComputeCosAngleBetweenPlanes(last, normal) <= std::cos(iParam.MinimalAngleBetweenPlanes.Value);
    const double tolerance = iParam.AngularTolerance;
    return ArePerpendicular(last, normal, tolerance) &&
           (!iParam.UseVerticalAxis || IsVertical(normal, tolerance) || IsLevel(normal, tolerance));
}

GVector3 SquareOnVerticalAxis(const GVector3& normal, const GVector3& first, double tolerance) {
    return IsVertical(normal, tolerance) ? Cross(first, GVector3::ZDir) : GVector3::ZDir;
}

// The second plane keeps the direction of its line with the first; the third has no freedom left.
GVector3 SquareOnPreviousPlanes(const GVector3& normal, const std::vector<FPlane>& chosen) {
    const GVector3& first = chosen[0].Normal;
    const GVector3 squared = Cross(first, chosen.size() > 1 ? chosen[1].Normal : Cross(first, normal));
    return Dot(squared, normal) < 0.0 ? -squared : squared;
}

// Turns the plane about its middle, and its rectangle as little as can be.
void Turn(FPlane& plane, const GVector3& normal) {
    if (plane.SetNormals(normal, plane.XDir) != 0) plane.SetNormalDir(normal);
}

// False when there is no first plane.
bool ChoosePlanes(Groups& groups, const Input& iParam, Output& output) {
    const auto choose = [&](Groups::iterator group) {
        output.Planes.push_back(group->Plane);
        output.Clouds.push_back(Data::Cloud::GetSubCloud(iParam.Cloud, group->PointIds));
        groups.erase(group);
    };

    const auto first = std::ranges::find_if(groups, [&](const PointIdsAndPlane& group) {
        return !iParam.UseVerticalAxis || IsVertical(group.Plane.Normal, iParam.AngularTolerance);
    });
    if (first == groups.end()) return false;
    if (iParam.UseVerticalAxis) Turn(first->Plane, {first->Plane.Normal.x, first->Plane.Normal.y, 0.0});
    choose(first);

    while (output.Planes.size() < 3) {
        const GVector3 last = output.Planes.back().Normal;
        std::erase_if(groups, [&](const PointIdsAndPlane& group) {
            const GVector3& normal = group.Plane.Normal;
            return !MayFollow(normal, last, iParam) ||
                   (output.Planes.size() == 2 && !CrossesLineOf(output.Planes, normal, iParam.AngularTolerance));
        });
        if (groups.empty()) break;
        FPlane& next = groups.front().Plane;
        if (iParam.OrthogonalPlanes) {
            Turn(next, iParam.UseVerticalAxis
                           ? SquareOnVerticalAxis(next.Normal, output.Planes[0].Normal, iParam.AngularTolerance)
                           : SquareOnPreviousPlanes(next.Normal, output.Planes));
        }
        choose(groups.begin());
    }
    return true;
}

bool Intersect(const GPointDouble& seed, Output& output) {
    const auto [common, code] = IntersectionBetweenPlanes::Compute({output.Planes, IntersectionAccuracy});
    if (code != IntersectionBetweenPlanes::ExitCode::Success) return false;
    if (common.Point) {
        output.Corner = *common.Point;
    } else if (common.Line) {
        const GPointDouble& start = common.Line->GetFirstPoint();
        const GVector3 direction = (common.Line->GetLastPoint() - start).Normalized();
        output.Corner = start + Dot(seed - start, direction) * direction;
        output.Line = common.Line;
    }
    return common.Point || common.Line;
}

Result<Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().Cloud("ExtractCornerFromCloud_InputCloud", iParam.Cloud);
    DebugTool::Dump().Point("ExtractCornerFromCloud_SeedPoint", iParam.SeedPoint);
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (!iParam.SeedPoint.IsValid()) return {{}, ExitCode::InvalidSeedPoint};
    // Each point would be a group, and be tried against all others.
    if (!(iParam.Tolerance > 0.0)) return {{}, ExitCode::CornerNotFound};

    Groups groups =
        Helpers::ExtractPlanarPointIds(iParam.Cloud, iParam.Tolerance, iParam.AngularTolerance, iParam.Progress);
    FilterPlanarGroups(groups, iParam);
    if (groups.empty()) return {{}, ExitCode::CornerNotFound};
    RankPlanarGroups(groups);
    DropScatteredGroups(groups);

    Output output;
    if (!ChoosePlanes(groups, iParam, output)) return {{}, ExitCode::NoVerticalPlane};
    if (output.Planes.size() < 2 || !Intersect(iParam.SeedPoint, output)) return {{}, ExitCode::CornerNotFound};
    output.ClosestPointIndex = Helpers::FindClosestPoint(iParam.Cloud, output.Corner);
    if (iParam.Progress) iParam.Progress->ProgressUntilMaxi();
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractCornerFromCloud::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.SeedPoint, iParam.Tolerance, iParam.MinimalAngleBetweenPlanes,
              iParam.MinimalNbOfPoints);
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
