// Two octrees over the same cube are walked together, a pair of nodes at a time. Where both are inner nodes, children
// that the target lacks change hands as they are, and the others make new pairs. Where one is a leaf, its points are
// inserted below the other one. Pairs concern different cells, so threads never meet.
#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThreadAlgo.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/NodeAt_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/Thread.h"

namespace kyl::Partition::Octree3D {
namespace {

struct VoxOcExploFusionPair {
    VoxOctree3D* source;
    VoxOctree3D* target;
    Cell<3> cell;  // of both
    std::uint16_t level;
};

// Each slot counts the nodes that it makes, less those that it empties, in measures of its own.
using Slot = Multithread::ThreadAlgo::StackSlot<VoxOcExploFusionPair, PartialVoxBaseMulti*>;

void Insert(const VoxOcExploFusionPair& pair, const PointInfo& point, PartialVoxBaseMulti& measures, bool atFront) {
    InsertBelow(measures, point, pair.target, pair.cell, pair.level, atFront);
}

void Fuse(const VoxOcExploFusionPair& pair, Slot& slot) {
    VoxOctree3D &source = *pair.source, &target = *pair.target;
    PartialVoxBaseMulti& measures = *slot.Value;
    if (source.IsInternal() && target.IsInternal()) {
        for (int i = 0; i < 8; ++i) {
            if (!source.children[i]) continue;
            if (!target.children[i]) {
                target.children[i] = std::exchange(source.children[i], nullptr);
            } else {
                slot.Stack.push_back({source.children[i], target.children[i], pair.cell.Child(i),
                                      static_cast<std::uint16_t>(pair.level + 1)});
            }
        }
        --measures.internalCount;
        return;
    }
    const bool isTargetLeaf = source.IsInternal();
    if (isTargetLeaf) target.Swap(source);
    const LeafPoints points = std::exchange(source.leaf.points, {});
    for (std::uint32_t i = 0; i < points.size(); ++i) {
        Insert(pair, points[isTargetLeaf ? points.size() - 1 - i : i], measures, isTargetLeaf);
    }
    --measures.leafCount;
}

}  // namespace

void VoxBaseMulti::Merge(VoxBaseMulti& source, const short* stop, General::Thermometer* thermometer) {
    if (!source.m_Root || &source == this) return;
    const GPointDouble &c = rootCentre, &d = source.rootCentre;
    if (rootSide != source.rootSide || c.x != d.x || c.y != d.y || c.z != d.z) {
        throw Exception::InvalidArgumentsException();
    }
    ForgetCounts();
    source.ForgetCounts();
    depth = std::max(depth, source.depth);
    leafCount += source.leafCount;
    internalCount += source.internalCount;
    if (!m_Root) {
        m_Root = std::exchange(source.m_Root, nullptr);
        return;
    }

    PartialVoxBaseMulti start(*this);
    start.leafCount = start.internalCount = 0;
    std::vector<PartialVoxBaseMulti> measures(Multithread::TBBHelper::GetMaxThreadCount(), start);
    const double largeQuarter = rootSide / 32;  // the root and three levels below: all pairs may go to other threads
    const auto action = [&](const VoxOcExploFusionPair& pair, Slot& slot) {
        const std::size_t before = slot.Stack.size();
        Fuse(pair, slot);
        if (stop && std::atomic_ref(const_cast<short&>(*stop)).load(std::memory_order_relaxed) != 0) {
            throw Exception::E_StopParallelLoop();
        }
        const auto pushed = std::uint32_t(slot.Stack.size() - before);
        if (pushed > 0 && (pair.cell.Quarter >= largeQuarter || ++slot.Counter % 128 == 0)) slot.Share = pushed;
    };
    const std::vector<VoxOcExploFusionPair> pairs{{source.m_Root, m_Root, {rootCentre, rootSide / 4}, 0}};
    Multithread::ThreadAlgo::ParallelForEachStack(
        pairs, [&](std::uint32_t slot) { return &measures[slot]; }, action, thermometer);
    for (const PartialVoxBaseMulti& part : measures) {
        depth = std::max(depth, part.depth);
        leafCount += part.leafCount;
        internalCount += part.internalCount;
    }
    source.Empty();
}

}  // namespace kyl::Partition::Octree3D
