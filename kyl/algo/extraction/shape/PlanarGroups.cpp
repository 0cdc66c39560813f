// Binning by normal keeps the list of planes short that each point is tried against. It also cuts a face in two where
// its normal lies on the border of a bin, and a floor in ten; the merge puts these together again.
#include "kyl/algo/extraction/shape/PlanarGroups.h"

#include <algorithm>
#include <cassert>
#include <numbers>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/MeanPlane.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction::Helpers {
namespace {

using namespace Data::Cloud;
using Data::Feature::FPlane;
using Ids = std::vector<std::uint64_t>;

// Calls visit(index, place, stored point) in one walk forwards. Indices beyond the cloud are skipped.
template <class Visit>
void ForEachListed(const PointCloud& cloud, const Ids& ascending, const Visit& visit) {
    // The walk can't go back, so an index smaller than the one before it would yield the wrong
    // point.
    assert(std::ranges::is_sorted(ascending));
    const std::uint64_t count = cloud.GetPointCount();
    if (ascending.empty() || ascending.front() >= count) return;
    const CloudRange range(cloud, ascending.front(), count, Component::Coordinate(), Component::CloudPointInfo());
    auto point = range.begin();
    for (const std::uint64_t i : ascending) {
        if (i >= count) return;
        // A repeated index doesn't move the walk, so its point is visited again: 4, 4, 9 visits
        // point 4 twice and then steps on by 5.
        if (i > point.GetPointIndex()) point += std::ptrdiff_t(i - point.GetPointIndex());
        const auto [p, stored] = *point;
        visit(i, p, stored);
    }
}

// Null for a point that takes no part.
GVector3 NormalOf(const GPointDouble& p, const PointInfo& stored) {
    return p.IsValid() ? GCloudSubset::GetNormalExtraDataOfPoint(stored).Normalized() : GVector3();
}

std::uint64_t HashOf(const GVector3& normal) {
    // The upper clamp matters at the very end of the range, where a fraction of 1 would give 10
    // and spill into the next row of keys.
    const auto tenth = [](double fraction) { return std::uint64_t(std::clamp(10.0 * fraction, 0.0, 9.0)); };
    // For a vertical normal atan2 would depend on the signs of the zeros, giving pi for x = -0.0
    // and 0 for x = 0.0. A fixed azimuth keeps such normals in one bin.
    const double azimuth = normal.x == 0.0 && normal.y == 0.0 ? 0.0 : std::atan2(normal.y, normal.x);
    // Keys run from 0 to 99. Straight up gives 5 + 10 * 9 = 95, straight down 5, and a normal
    // along x gives 5 + 10 * 5 = 55.
    return tenth((azimuth / std::numbers::pi + 1.0) / 2.0) + 10 * tenth((normal.z + 1.0) / 2.0);
}

// A group while points are still being dealt out. Its plane shifts as points join, and those
// already in it aren't tried again.
struct PlaneCandidate {
    GPointDouble Point;
    GVector3 Normal;
    CovarianceAccumulator Moments;
    Ids PointIds;

    void Take(std::uint64_t index, const GPointDouble& p, const GVector3& normal) {
        PointIds.push_back(index);
        Moments.Add(p, 1.0);
        // Up to here the plane stays the tangent plane of the first point. Three points fit some
        // plane exactly however they scatter, so a fit to them would tell nothing.
        if (PointIds.size() <= 3) return;
        GVector3 fitted;
        // Without a usable fit the group keeps the plane it had.
        if (!Math::Utility::MeanPlane(PointIds.size(), Moments.GetScatterMatrix(), fitted)) return;
        Point = Moments.GetCentroid();
        Normal = Dot(fitted, normal) < 0.0 ? -fitted : fitted;
    }
};

// A group while it is merged. Its sums make a trial fit cost the same for any number of points.
struct MergingGroup {
    PointIdsAndPlane Group;
    std::vector<GPointDouble> Points;
    CovarianceAccumulator Moments;
    bool IsAbsorbed = false;

    MergingGroup(const PointIdsAndPlane& group, const PointCloud& cloud)
        : Group(group), Points(GetPointsOf(cloud, group.PointIds)) {
        // Sums taken about a point of the group itself stay small, and so keep their precision
        // where coordinates are large.
        if (!Points.empty()) Moments.Reference = Points.front();
        for (const GPointDouble& p : Points) Moments.Add(p, 1.0);
    }

    void TryToAbsorb(MergingGroup& other, double tolerance) {
        // The trial works on a copy, so a refused merge leaves this group as it was.
        CovarianceAccumulator both = Moments;
        // Sums can only be added when they are about the same reference, so the other's are moved
        // to this one first.
        both += other.Moments.About(both.Reference);
        // Two single points together have no plane of their own, so they stay apart.
        if (both.TotalWeight < 3.0) return;
        const GPointDouble centroid = both.GetCentroid();
        const GVector3 normal = DirectionOfLeastSpread(SymmetricMatrixOf(both.GetScatterMatrix()));
        const auto isNear = [&](const GPointDouble& p) { return std::abs(Dot(p - centroid, normal)) <= tolerance; };
        // Both sides are tested, because the common plane may have tilted away from points that
        // fitted their own group's plane well.
        if (!normal.IsValid() || !std::ranges::all_of(other.Points, isNear) || !std::ranges::all_of(Points, isNear))
            return;

        Group.Plane.Init(centroid, Dot(normal, Group.Plane.Normal) < 0.0 ? -normal : normal);
        // Leaves the indices out of order, and twice where both groups list a point; the merge
        // below tidies them once the group is complete.
        Group.PointIds.insert(Group.PointIds.end(), other.Group.PointIds.begin(), other.Group.PointIds.end());
        Points.insert(Points.end(), other.Points.begin(), other.Points.end());
        Moments = both;
        other.IsAbsorbed = true;
    }
};

}  // namespace

std::map<std::uint64_t, Ids> GroupPointIdsByNormalHash(const PointCloud& cloud) {
    std::map<std::uint64_t, Ids> bins;
    std::uint64_t index = 0;
    for (const auto [p, stored] : CloudRange(cloud, Component::Coordinate(), Component::CloudPointInfo())) {
        // Points come in the order of the cloud, so each bin is ascending as the split needs it.
        if (const GVector3 normal = NormalOf(p, stored); normal.IsValid()) bins[HashOf(normal)].push_back(index);
        // Counts skipped points too, since the index has to be that of the cloud.
        ++index;
    }
    return bins;
}

std::vector<PointIdsAndPlane> SplitPointIdsByPlane(const PointCloud& cloud, const Ids& pointIds,
                                                   const double& tolerance) {
    Ids ascending = pointIds;
    if (!std::ranges::is_sorted(ascending)) std::ranges::sort(ascending);

    std::vector<PlaneCandidate> candidates;
    ForEachListed(cloud, ascending, [&](std::uint64_t index, const GPointDouble& p, const PointInfo& stored) {
        const GVector3 normal = NormalOf(p, stored);
        if (!normal.IsValid()) return;
        auto home = std::ranges::find_if(
            candidates, [&](const PlaneCandidate& c) { return std::abs(Dot(p - c.Point, c.Normal)) < tolerance; });
        if (home == candidates.end()) {
            // The new group goes to the end, which keeps the list in order of age, and the search
            // above takes the first match.
            home = candidates.insert(home, {p, normal, {}, {}});
            home->Moments.Reference = p;
        }
        home->Take(index, p, normal);
    });

    std::vector<PointIdsAndPlane> groups;
    groups.reserve(candidates.size());
    for (PlaneCandidate& c : candidates) groups.push_back({std::move(c.PointIds), FPlane(c.Point, c.Normal)});
    return groups;
}

std::deque<PointIdsAndPlane> MergePointsWithSimilarPlane(const std::deque<PointIdsAndPlane>& groups,
                                                         const PointCloud& cloud, double tolerance, double angle,
                                                         Thermometer* progress) {
    General::ThermProgress steps(progress, double(groups.size()), "Merge points with similar planes...");
    std::vector<MergingGroup> merging;
    merging.reserve(groups.size());
    for (const PointIdsAndPlane& group : groups) merging.emplace_back(group, cloud);

    const double leastCosine = std::cos(angle);
    std::deque<PointIdsAndPlane> merged;
    // One sweep for each group: a later group refused here isn't tried again when this one has
    // grown, but gets its own turn as the first.
    for (auto first = merging.begin(); first != merging.end(); ++first) {
        steps.Progress(steps.GetStep(), ProgressMode::Increment);
        if (first->IsAbsorbed) continue;
        for (auto later = first + 1; later != merging.end(); ++later) {
            if (!later->IsAbsorbed &&
                ComputeCosAngleBetweenPlanes(first->Group.Plane.Normal, later->Group.Plane.Normal) >= leastCosine) {
                first->TryToAbsorb(*later, tolerance);
            }
        }
        Ids& ids = first->Group.PointIds;
        std::ranges::sort(ids);
        // Needs the sort before it, as unique only drops neighbours: 2, 5, 9 and 3, 5 end as 2, 3,
        // 5, 9.
        ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
        merged.push_back(std::move(first->Group));
    }
    return merged;
}

std::deque<PointIdsAndPlane> ExtractPlanarPointIds(const PointCloud& cloud, double tolerance, double angle,
                                                   Thermometer* progress) {
    ProgressStages stages(progress, {1, 1});
    const std::map<std::uint64_t, Ids> bins = GroupPointIdsByNormalHash(cloud);
    General::ThermProgress steps(stages.Next(), double(bins.size()), "Extracting clouds best planes...");
    std::deque<PointIdsAndPlane> groups;
    // The map yields its bins by ascending key, so the order of the groups, on which the merge
    // depends, is the same for the same cloud.
    for (const auto& [key, ids] : bins) {
        std::ranges::move(SplitPointIdsByPlane(cloud, ids, tolerance), std::back_inserter(groups));
        steps.Progress(steps.GetStep(), ProgressMode::Increment);
    }
    return MergePointsWithSimilarPlane(groups, cloud, tolerance, angle, stages.Next());
}

std::vector<GPointDouble> GetPointsOf(const PointCloud& cloud, const Ids& pointIds) {
    std::vector<GPointDouble> points;
    points.reserve(pointIds.size());
    ForEachListed(cloud, pointIds,
                  [&](std::uint64_t, const GPointDouble& p, const PointInfo&) { points.push_back(p); });
    return points;
}

double ComputeCosAngleBetweenPlanes(const GVector3& a, const GVector3& b) { return std::abs(Dot(a, b)); }

std::uint64_t FindClosestPoint(const PointCloud& cloud, const GPointDouble& point) {
    GPointDouble closest;
    // Stays at all ones, the answer for no point, unless the search writes an index.
    std::uint64_t index = ~std::uint64_t(0);
    ClosestPointOf(cloud.Convert(), point, closest, &index);
    return index;
}

}  // namespace kyl::Algo::Extraction::Helpers
