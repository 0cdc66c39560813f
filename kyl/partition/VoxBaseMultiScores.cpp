// The point that stands for a node, and how densely the points lie in a leaf.
//
// ComputeRepresentativePoints turns the octree into a voxel grid filter, from the bottom up. Leaves that are smaller
// than the target, or have too few points, are joined once all their siblings want the same. A leaf that ends up larger
// than the target holds only lonely points, and is dropped. Sides differ by factors of two, so the 1 % in their
// comparisons only absorbs rounding.
#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/NeighbourCells_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Partition::Octree3D {

// ---- Representative points

namespace {

// The first leaf with enough points on the way down through the first inner nodes, else the fullest one on it.
const VoxOctree3D* FindRepresentativeLeaf(const VoxOctree3D* node, std::uint32_t enough) {
    const VoxOctree3D* fullest = nullptr;
    while (node) {
        const VoxOctree3D* below = nullptr;
        for (const VoxOctree3D* child : node->children) {
            if (!child) continue;
            if (child->IsInternal()) {
                below = child;
                break;
            }
            const std::uint32_t count = child->GetPointCount();
            if (count > (fullest ? fullest->GetPointCount() : 0)) fullest = child;
            if (count > 0 && count >= enough) return child;
        }
        node = below;
    }
    return fullest;
}

}  // namespace

PointInfo VoxBaseMulti::GetRepresentativPoint(const VoxOctree3D* node, GVector3* normalOut,
                                              const VoxOctree3D** voxelOut) const {
    if (!node) return {};
    if (node->IsInternal()) {
        node = FindRepresentativeLeaf(node, minimumCount);
        if (!node) return {};
    } else if (node->GetPointCount() < minimumCount || node->GetPointCount() == 0) {
        return {};
    }
    if (normalOut) *normalOut = {node->leaf.normal[0], node->leaf.normal[1], node->leaf.normal[2]};
    if (voxelOut) *voxelOut = node;
    return VoxOctree3D::GetLeafPoint(node, node->GetRepresentativeIndex());
}

namespace {

struct Coarsening {
    VoxBaseMulti& octree;
    const bool useCentroid;
    const double targetSide;
    const short* const stop;
    const int levelsInParallel;  // from the root on

    enum class Fate { Stays, WantsToJoin, Goes };

    Fate ComputeRepresentativePointsRec(VoxOctree3D& node, const Cell<3>& cell, int level = 0) const {
        if (stop && std::atomic_ref(const_cast<short&>(*stop)).load(std::memory_order_relaxed) != 0) return Fate::Stays;
        if (!node.IsInternal()) return JudgeLeaf(node, cell);
        std::array<Fate, 8> fates;
        const auto judge = [&](int i) {
            fates[std::size_t(i)] = node.children[i]
                                        ? ComputeRepresentativePointsRec(*node.children[i], cell.Child(i), level + 1)
                                        : Fate::Goes;
        };
        if (level < levelsInParallel)
            Multithread::TBBHelper::ParallelForEach(Multithread::Indices<int>(0, 8, 1), judge);
        else
            for (int i = 0; i < 8; ++i) judge(i);

        for (int i = 0; i < 8; ++i) {
            if (!node.children[i] || fates[std::size_t(i)] != Fate::Goes) continue;
            delete std::exchange(node.children[i], nullptr);
            Change(octree.leafCount, -1);
        }
        if (std::ranges::count(fates, Fate::Stays) > 0) return Fate::Stays;
        JoinChildren(node);
        return JudgeLeaf(node, cell);
    }

    // Other threads may do so at the same time.
    static void Change(std::uint32_t& count, int by) {
        std::atomic_ref(count).fetch_add(std::uint32_t(by), std::memory_order_relaxed);
    }

    Fate JudgeLeaf(VoxOctree3D& leaf, const Cell<3>& cell) const {
        const double side = 4 * cell.Quarter;
        if (targetSide != 0.0 && side > 1.01 * targetSide) {
            leaf.Clear();
            return Fate::Goes;
        }
        if (leaf.GetPointCount() < octree.minimumCount || side < 0.99 * targetSide) return Fate::WantsToJoin;
        leaf.UpdateRepresentativePoints(useCentroid ? nullptr : &cell.Centre);
        return Fate::Stays;
    }

    void JoinChildren(VoxOctree3D& node) const {
        VoxOctree3D joined;
        joined.PointerTableCreate();
        std::uint32_t count = 0;
        for (const VoxOctree3D* child : node.children) count += child ? child->GetPointCount() : 0;
        joined.leaf.points.Reserve(count);
        for (const VoxOctree3D* child : node.children) {
            if (!child) continue;
            joined.leaf.points.Append(child->leaf.points);
            Change(octree.leafCount, -1);
        }
        Change(octree.leafCount, 1);
        Change(octree.internalCount, -1);
        node.Swap(joined);
    }
};

}  // namespace

void VoxBaseMulti::ComputeRepresentativePoints(int useCentroid, double targetSide, short* stop) {
    if (!m_Root) return;
    RestartLevelExploration();
    ForgetCounts();
    constexpr std::uint32_t ManyLeaves = 1000;
    const int levelsInParallel = leafCount >= ManyLeaves ? 3 : 0;
    Coarsening{*this, useCentroid != 0, targetSide, stop, levelsInParallel}.ComputeRepresentativePointsRec(
        *m_Root, {rootCentre, rootSide / 4});
}

// ---- Scores

namespace {

// Writes score(leaf, cell, level) into each leaf below a node, and returns the greatest one.
template <class Score>
float ScoreLeaves(VoxOctree3D& node, const Cell<3>& cell, std::uint16_t level, const Score& score) {
    if (!node.IsInternal()) return score(node, cell, level);
    float greatest = 0.0f;
    for (int i = 0; i < 8; ++i)
        if (VoxOctree3D* child = node.children[i])
            greatest = std::max(greatest, ScoreLeaves(*child, cell.Child(i), std::uint16_t(level + 1), score));
    return greatest;
}

}  // namespace

// Points for each unit of area. Leaves higher up, where few points lie around, count for less.
float VoxBaseMulti::ComputeFilteringScore(VoxOctree3D* node, const GPointDouble& centre, double side,
                                          std::uint16_t level) const {
    if (!m_Root) return 0.0f;
    const auto score = [&](VoxOctree3D& leaf, const Cell<3>& cell, std::uint16_t at) {
        const auto leafSide = float(4 * cell.Quarter);
        const float share = depth > 0 ? float(at) / float(depth) : 1.0f;
        return leaf.leaf.score = float(leaf.GetPointCount()) / (leafSide * leafSide) * share;
    };
    if (!node) return ScoreLeaves(*m_Root, {rootCentre, rootSide / 4}, 0, score);
    return ScoreLeaves(*node, {centre, side / 4}, level, score);
}

// The points in a leaf and around it. Only the smallest leaves are judged.
float VoxBaseMulti::ComputeNoiseReductionScore(VoxOctree3D* node, const GPointDouble& centre, double side,
                                               std::uint16_t level, General::ThermProgress& progress) {
    if (!m_Root) return 0.0f;
    const auto score = [&](VoxOctree3D& leaf, const Cell<3>& cell, std::uint16_t at) {
        if (at != depth) return 0.0f;
        progress.Progress(progress.GetStep(), ProgressMode::Increment);
        const NearbyNodes nodes(*this, cell.Centre);
        float faces = 0.0f, edges = 0.0f, corners = 0.0f;
        for (int i = 0; i < int(NeighborDirections.size()); ++i) {
            Cell<3> found;
            const VoxOctree3D* const neighbour =
                nodes.Find(cell.Centre + StepBeyond(4 * cell.Quarter, NeighborDirections[i]), found);
            if (!neighbour || !neighbour->IsPointLeaf()) continue;
            (i < FaceCount ? faces : i < FaceAndEdgeCount ? edges : corners) += float(neighbour->GetPointCount());
        }
        return leaf.leaf.score = float(leaf.GetPointCount()) + faces / 3 + edges / 6 + corners * 0.125f;
    };
    if (!node) return ScoreLeaves(*m_Root, {rootCentre, rootSide / 4}, 0, score);
    return ScoreLeaves(*node, {centre, side / 4}, level, score);
}

}  // namespace kyl::Partition::Octree3D
