// Points from coarse to fine, counts, distances and neighbours.
//
// Counts are sums of integers over subtrees that threads share out: they don't depend on who did which.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <numeric>

#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/ClosestPoint_internal.h"
#include "kyl/partition/CoarseToFineWalk_internal.h"
#include "kyl/partition/Subtrees_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

namespace TBBHelper = Multithread::TBBHelper;

// ---- Points from coarse to fine

PointInfo VoxBaseMulti::GetNextPoint(int allPoints, GVector3* normalOut, const VoxOctree3D** voxelOut) {
    if (!m_Root) return {};
    if (!m_Exploration) m_Exploration = std::make_shared<CoarseToFineWalk>(*this, false);
    const PointInfo point = m_Exploration->Next(allPoints != 0, normalOut, voxelOut);
    if (!point.Point && (allPoints || !m_Exploration->IsInRounds())) RestartLevelExploration();
    return point;
}

PointInfo VoxBaseMulti::GetNextAllPoint(const VoxOctree3D** voxelOut) {
    return m_Root && m_Exploration ? m_Exploration->NextOfRound(voxelOut) : PointInfo{};
}

bool VoxBaseMulti::ResetVisitedFlags() {
    if (m_Root) m_Root->ClearLeafMarks();
    return true;
}

// ---- Counts

namespace {

struct CountArgs {
    std::uint32_t internalNodes = 0;
    std::uint32_t leaves = 0;
    std::uint16_t deepestLeaf = 0;
};

// Several threads may count the same tree, and find the same.
void StoreCount(VoxOctree3D& node, std::uint32_t count) {
    std::atomic_ref(node.count).store(count, std::memory_order_relaxed);
}

std::uint32_t CountBelow(VoxOctree3D& node, std::uint16_t level, CountArgs& args) {
    if (!node.IsInternal()) {
        ++args.leaves;
        args.deepestLeaf = std::max(args.deepestLeaf, level);
        return node.GetPointCount();
    }
    ++args.internalNodes;
    std::uint32_t count = 0;
    for (VoxOctree3D* child : node.children)
        if (child) count += CountBelow(*child, std::uint16_t(level + 1), args);
    StoreCount(node, count);
    return count;
}

std::uint32_t CountInParallel(VoxOctree3D* root, CountArgs& args) {
    const Subtrees subtrees(root);
    args = TBBHelper::ParallelReduce(
        Multithread::Indices<std::size_t>(0, subtrees.parts.size(), 1), CountArgs(),
        [&](const auto& chunk, CountArgs sum) {
            for (const std::size_t i : chunk) CountBelow(*subtrees.parts[i].node, subtrees.parts[i].level, sum);
            return sum;
        },
        [](const CountArgs& a, const CountArgs& b) {
            return CountArgs{a.internalNodes + b.internalNodes, a.leaves + b.leaves,
                             std::max(a.deepestLeaf, b.deepestLeaf)};
        });
    args.internalNodes += std::uint32_t(subtrees.top.size());
    for (std::size_t i = subtrees.top.size(); i-- > 0;) {
        VoxOctree3D& node = *subtrees.top[i].node;
        std::uint32_t count = 0;
        for (const VoxOctree3D* child : node.children)
            if (child) count += child->GetPointCount();
        StoreCount(node, count);
    }
    return root->GetPointCount();
}

// Sums by level over a whole tree: add(node, level, sums) does it for a subtree.
template <class Add>
std::vector<std::uint32_t> SumByLevel(const VoxBaseMulti& octree, const Add& add) {
    using Sums = std::vector<std::uint32_t>;
    const Subtrees subtrees(octree.GetRoot());
    return TBBHelper::ParallelReduce(
        Multithread::Indices<std::size_t>(0, subtrees.parts.size(), 1), Sums(octree.depth + 1u),
        [&](const auto& chunk, Sums sums) {
            for (const std::size_t i : chunk) add(subtrees.parts[i].node, subtrees.parts[i].level, sums.data());
            return sums;
        },
        [](Sums a, const Sums& b) {
            std::transform(a.begin(), a.end(), b.begin(), a.begin(), std::plus());
            return a;
        });
}

template <class F>
void ForEachLeafWithLevel(const VoxOctree3D& node, std::uint16_t level, const F& f) {
    if (node.IsPointLeaf()) {
        f(node, level);
    } else if (node.IsInternal()) {
        for (const VoxOctree3D* child : node.children)
            if (child) ForEachLeafWithLevel(*child, std::uint16_t(level + 1), f);
    }
}

}  // namespace

std::uint32_t VoxBaseMulti::Count() const {
    if (!m_Root) return 0;
    if (m_CountsAreValid) return m_Root->GetPointCount();
    CountArgs args;
    const std::uint32_t count = CountInParallel(m_Root, args);
    m_CountsAreValid = true;
    return count;
}

std::uint32_t VoxBaseMulti::Count(bool parallel, std::uint32_t& internalNodes, std::uint32_t& leaves,
                                  std::uint16_t& deepestLeaf) const {
    CountArgs args;
    std::uint32_t count = 0;
    if (m_Root) count = parallel ? CountInParallel(m_Root, args) : CountBelow(*m_Root, 0, args);
    internalNodes = args.internalNodes;
    leaves = args.leaves;
    deepestLeaf = args.deepestLeaf;
    return count;
}

std::uint32_t VoxBaseMulti::GetNumberOfFullVoxel(std::uint16_t level) const {
    if (!m_Root) return 0;
    const auto leaves = SumByLevel(*this, [&](VoxOctree3D* node, std::uint16_t from, std::uint32_t* sums) {
        GetNumberOfFullVoxelRecursive(node, from, sums);
    });
    return std::accumulate(leaves.begin(), leaves.begin() + std::min(level, depth) + 1, std::uint32_t(0));
}

void VoxBaseMulti::GetNumberOfFullVoxelRecursive(VoxOctree3D* node, std::uint16_t level,
                                                 std::uint32_t* leavesPerDepth) const {
    if (!node) {
        std::fill_n(leavesPerDepth, depth + 1, 0);
        if (!m_Root) return;
        node = m_Root;
        level = 0;
    }
    ForEachLeafWithLevel(*node, level, [&](const VoxOctree3D&, std::uint16_t at) { ++leavesPerDepth[at]; });
}

void VoxBaseMulti::ComputeDistribution(const VoxOctree3D* node, std::uint16_t level, std::uint32_t* pointsPerDepth,
                                       std::uint32_t* leavesPerDepth, std::uint32_t minPoints) const {
    if (!node) {
        std::fill_n(pointsPerDepth, depth + 1, 0);
        if (leavesPerDepth) std::fill_n(leavesPerDepth, depth + 1, 0);
        if (!m_Root) return;
        node = m_Root;
        level = 0;
    }
    ForEachLeafWithLevel(*node, level, [&](const VoxOctree3D& leaf, std::uint16_t at) {
        if (leaf.leaf.points.size() <= minPoints) return;
        pointsPerDepth[at] += leaf.leaf.points.size();
        if (leavesPerDepth) ++leavesPerDepth[at];
    });
}

// ---- The distance between points

namespace {

// The points are numbered leaf by leaf. All inner nodes have been counted.
PointInfo PointAt(const VoxOctree3D* node, std::uint32_t i) {
    while (node->IsInternal()) {
        for (const VoxOctree3D* child : node->children) {
            if (!child) continue;
            if (i < child->GetPointCount()) {
                node = child;
                break;
            }
            i -= child->GetPointCount();
        }
    }
    return VoxOctree3D::GetLeafPoint(node, i);
}

}  // namespace

// The spacing of a surface with d points per unit of area is 1 / sqrt(d). It is measured around some hundred points
// all over the octree. The mean of the middle half counts: so strays don't, nor do spots where many points coincide.
// Where a few do, as in a cloud that was merged with itself, they count once: else they would seem to fill gaps.
double VoxBaseMulti::GetAvgDistPoint() const {
    constexpr std::uint32_t Samples = 256, Neighbours = 24;  // noise of a whole spacing then adds an eighth
    if (!m_Root) return 0.0;
    if (const double known = m_AverageDistance; known >= 0.0) return known;

    const std::uint32_t count = Count(), samples = std::min(count, Samples);
    // Of a small cloud only a quarter, lest they reach across to another part of it.
    const std::uint32_t neighbours = std::min({count - 1, std::max(count / 4, 1u), Neighbours});
    std::vector<double> spacings(samples);
    TBBHelper::ParallelForEach(Multithread::Indices<std::uint32_t>(0, neighbours > 0 ? samples : 0, 8), [&](auto i) {
        const PointInfo point = PointAt(m_Root, std::uint32_t(std::uint64_t(count) * (2 * i + 1) / (2 * samples)));
        const GPointDouble place = point.Subset->GetMatrix() * GPointDouble(*point.Point);
        const auto [squareRadius, placeCount] = FindNeighbourhood(*this, place, neighbours + 1);  // with the point
        spacings[i] = std::sqrt(squareRadius) * std::min(1.0, std::sqrt(std::numbers::pi / double(placeCount - 1)));
    });
    std::erase_if(spacings, [](double spacing) { return !(spacing > 0.0 && std::isfinite(spacing)); });
    std::sort(spacings.begin(), spacings.end());
    const std::size_t quarter = spacings.size() / 4;
    const double sum = std::accumulate(spacings.begin() + quarter, spacings.end() - quarter, 0.0);
    // Points in one place lie as far apart as an octree can tell.
    const double distance =
        spacings.empty() ? rootSide * std::exp2(-double(depth)) : sum / double(spacings.size() - 2 * quarter);
    m_AverageDistance = distance;
    return distance;
}

// ---- Neighbours

// As in a sum of binary numbers: a step beyond the border of a cell is carried over to the cell above.
VoxOctree3D* VoxBaseMulti::FindNeighbour(std::vector<VoxOctree3D*>& path, VoxelSide sideX, VoxelSide sideY,
                                         VoxelSide sideZ, std::uint16_t& level) {
    if (path.size() < 2) return nullptr;
    int carry[3] = {int(sideX), int(sideY), int(sideZ)};
    std::size_t at = path.size() - 1;
    std::vector<int> way;  // the children to take, last one first
    while (carry[0] != 0 || carry[1] != 0 || carry[2] != 0) {
        if (at == 0) return nullptr;
        const VoxOctree3D* const node = path[at--];
        const auto& siblings = path[at]->children;
        const int slot = int(std::find(siblings, siblings + 8, node) - siblings);
        int target = 0;
        for (int a = 0; a < 3; ++a) {
            const int sum = Cell<3>::IsUpper(slot, a) + carry[a];
            target = 2 * target + (sum & 1);
            carry[a] = sum >> 1;
        }
        way.push_back(target);
    }
    VoxOctree3D* node = path[at];
    for (; node && !way.empty(); way.pop_back(), ++at) node = node->IsInternal() ? node->children[way.back()] : nullptr;
    level = std::uint16_t(at);
    return node;
}

}  // namespace kyl::Partition::Octree3D
