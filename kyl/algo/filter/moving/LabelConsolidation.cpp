// Rays hit only some points of a thing that moved, and a few of the things that stayed. So the labels are smoothed by
// the majority of their neighbourhoods, spread to what was scanned along with the moving points, and smoothed again.
// Each pass reads the labels as they were before it: the order of the points doesn't matter.
#include <algorithm>
#include <cmath>

#include "kyl/algo/filter/moving/RayVotes.h"
#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Filter::Details {

namespace TBBHelper = Multithread::TBBHelper;
using Ballot = MovingObjectsFilterOnMobileMappingData_internal;
using Data::Cloud::CloudRange;
using Data::Cloud::Component::Coordinate;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::RadiusResultSet;

namespace {

constexpr std::uint32_t MostVotesOfStatic = 2;  // of those that a point gets for moving; one or two may err
constexpr unsigned MostNeighbors = 128, MostReached = 1024;  // so that dense places cost no more than others
constexpr double WidestGrowth = 10.0;                        // in neighbourhood radii

// Calls visit(point index, place, result set to search with) for the points with that label, in parallel.
template <class Label, class Visit>
void ForEachLabelled(const PointCloud& cloud, const std::vector<Label>& labels, Label label, Thermometer* progress,
                     const Visit& visit) {
    const auto visitChunk = [&](const auto& chunk) {
        RadiusResultSet found;
        for (auto p = chunk.begin(), end = chunk.end(); p != end; ++p) {
            if (labels[p.GetPointIndex()] == label) visit(p.GetPointIndex(), *p, found);
        }
    };
    const CloudRange points(cloud, Coordinate());
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(points), visitChunk, progress);
}

void Gather(const Ballot::KDTree& tree, const GPointDouble& place, double radius, unsigned most,
            RadiusResultSet& found) {
    found.SquareRadius = radius * radius, found.MaximumCount = most;
    tree.RadiusSearch(place, found, false);
}

template <class Label>
double CountOf(Label label, const std::vector<Label>& labels, const RadiusResultSet& found) {
    return double(std::ranges::count_if(found.Results, [&](const KNNResult& p) { return labels[p.Index] == label; }));
}

}  // namespace

// Points with the overruled label get the other one where enough of their neighbours have it. True when any does.
bool Ballot::VisibilityConsolidation(Labels& labels, Label overruled, double similarityPercentage,
                                     Thermometer* progress) const {
    const Labels before = labels;
    const Label other = overruled == Label::Moving ? Label::Static : Label::Moving;
    const auto judge = [&](std::uint64_t i, const GPointDouble& p, RadiusResultSet& found) {
        Gather(m_Tree, p, m_DistanceToStaticObjects, MostNeighbors, found);
        const auto count = double(found.Results.size());
        if (count > 0.0 && CountOf(other, before, found) >= count * similarityPercentage) labels[i] = other;
    };
    ForEachLabelled(m_Cloud, before, overruled, progress, judge);
    return labels != before;
}

// The more votes a moving point has, and the more of its neighbours move, the farther it spreads.
void Ballot::Grow(Labels& labels, Thermometer* progress) const {
    const Labels before = labels;
    if (std::ranges::find(before, Label::Moving) == before.end()) return;

    // In a tree of their own, the static points are found without wading through the moving thing each time.
    std::vector<GPointDouble> places;
    std::vector<std::uint64_t> indices;
    const CloudRange points(m_Cloud, Coordinate());
    for (auto p = points.begin(), end = points.end(); p != end; ++p) {
        if (before[p.GetPointIndex()] == Label::Static) places.push_back(*p), indices.push_back(p.GetPointIndex());
    }
    const KDTree staticPoints(places);

    const auto spread = [&](std::uint64_t i, const GPointDouble& p, RadiusResultSet& found) {
        Gather(m_Tree, p, m_DistanceToStaticObjects, MostNeighbors, found);
        const auto count = double(found.Results.size());
        const double weight = count > 0.0 ? CountOf(Label::Moving, before, found) / count * GetVotes(i) : 0.0;
        Gather(staticPoints, p, std::clamp(weight, 1.0, WidestGrowth) * m_DistanceToStaticObjects, MostReached, found);
        for (const KNNResult& reached : found.Results) {
            const std::uint64_t j = indices[reached.Index];
            if (std::abs(m_Timestamps[j] - m_Timestamps[i]) < m_TimestampThreshold)
                std::atomic_ref(labels[j]).store(Label::Moving, std::memory_order_relaxed);
        }
    };
    ForEachLabelled(m_Cloud, before, Label::Moving, progress, spread);
}

void Ballot::Consolidate(double similarityPercentage, Thermometer* gauge, const std::optional<Callback>& callback) {
    if (m_Cloud.IsEmpty()) return;
    Labels labels(m_Votes.size());
    for (std::size_t i = 0; i < labels.size(); ++i)
        labels[i] = GetVotes(i) > MostVotesOfStatic ? Label::Moving : Label::Static;

    ProgressStages progress(gauge, {1, 4, 2, 1, 4});
    const auto smooth = [&] {
        VisibilityConsolidation(labels, Label::Moving, similarityPercentage, progress.Next());
        VisibilityConsolidation(labels, Label::Static, similarityPercentage, progress.Next());
    };
    smooth();
    Grow(labels, progress.Next());
    smooth();

    CloudCore& cloud = CoreOf(m_Cloud);
    RemovalList removals;
    for (Data::Cloud::CloudCursor cursor(cloud, 0); !cursor.IsAtEnd(); cursor.Increment()) {
        if (labels[cursor.GetPointIndex()] == Label::Moving) removals.push_back(cursor.GetGlobalIndex());
    }
    if (callback) (*callback)(m_Cloud, removals);
    if (removals.empty()) return;
    const Data::Cloud::ScopeOctreeRegen once(cloud);
    for (const std::uint64_t global : removals) cloud.SetFlagGlobal(global, false);
}

}  // namespace kyl::Algo::Filter::Details
