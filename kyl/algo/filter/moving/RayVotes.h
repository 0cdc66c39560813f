// The votes that rays cast against the points of a mobile scan, and what becomes of them: for callers of
// MovingObjectsFilterOnMobileMappingData who trace rays of their own, or want a say in what goes.
//
//     MovingObjectsFilterOnMobileMappingData_internal ballot(cloud, 0.02, 0.2, 2.0);
//     MovingObjectsFilterOnMobileMappingData_internal::ThreadContext context;  // one for each thread
//     for (const auto& [scanner, measured, time] : rays) ballot.Trace(scanner, measured, time, context);
//     ballot.Consolidate(0.5, progress, [&](const PointCloud&, auto& removals) { std::erase(removals, keptPoint); });
//
// Trace all rays, on any number of threads, and then consolidate once. Nobody edits the cloud meanwhile.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Filter::Details {

class MovingObjectsFilterOnMobileMappingData_internal {
public:
    using KDTree = Partition::Octree3D::KDTree;

    // The neighbours of a place, and their moments: working data of Trace.
    struct PlaneFitRadiusResultSet final : KDTree::Visitor {
        static constexpr std::size_t Capacity = 1024;  // the leaf of the tree that reaches it is taken whole

        bool WantsMore() override { return Neighbours.size() < Capacity; }
        void Visit(const Partition::Octree3D::KNNResult& point) override;

        std::vector<std::pair<std::uint64_t, float>> Neighbours;  // point index and squared distance
        CovarianceAccumulator Moments;                            // about the place, in the frame of the tree
    };
    struct ThreadContext {
        ThreadContext() { Around.Neighbours.reserve(Around.Capacity); }

        PlaneFitRadiusResultSet Around;
        Partition::Octree3D::KNNResultSet Nearest{1};
    };

    using RemovalList = std::deque<std::uint64_t>;  // as SetFlagGlobal of the cloud takes them
    using Callback = std::function<void(const PointCloud& cloud, RemovalList& removals)>;

    // The cloud is borrowed. It has points, all with a CloudTimestampExtraData. See the filter's Input for the others.
    MovingObjectsFilterOnMobileMappingData_internal(PointCloud& cloud, double distanceToRay,
                                                    double distanceToStaticObjects, double timestampThreshold);

    // The ray from the scanner to what it measured at that time. True when it has cast a vote.
    bool Trace(const GPointDouble& from, const GPointDouble& to, double time, ThreadContext& context);
    std::uint32_t GetVotes(std::uint64_t point) const { return m_Votes[point]; }

    // Removes the points that moved. These are at first those with more than 2 votes; then neighbourhoods are made
    // alike, see SimilarityPercentage in the filter's Input. The callback sees them before, in their order, and may
    // change the list: what it then holds is removed. The gauge may be null; a stop throws, and removes none.
    void Consolidate(double similarityPercentage, Thermometer* progress, const std::optional<Callback>& callback = {});

private:
    enum class Label : std::uint8_t { Moving, Static };
    using Labels = std::vector<Label>;

    // RayVoting.cpp
    bool IsOfOtherTime(std::uint64_t point, double time) const;
    bool VoteAround(const GPointDouble& place, const GVector3& direction, double time, ThreadContext& context);
    static GVector3 ComputeNeighbourhoodNormal(const ThreadContext& context);

    // LabelConsolidation.cpp
    bool VisibilityConsolidation(Labels& labels, Label overruled, double similarityPercentage,
                                 Thermometer* progress) const;
    void Grow(Labels& labels, Thermometer* progress) const;

    PointCloud& m_Cloud;
    const GBBox m_Box;
    const double m_DistanceToRay, m_DistanceToStaticObjects, m_TimestampThreshold;
    const KDTree m_Tree;
    std::vector<std::atomic<std::uint32_t>> m_Votes;  // by point index, as are the times
    std::vector<double> m_Timestamps;
};

}  // namespace kyl::Algo::Filter::Details
