// The tree is built from the top by the surface area heuristic: a ray meets a box about as often as its surface is
// large, so a split is worth the areas of its two boxes, weighted by what they hold. Large ranges try the planes
// between eight bins along their longest axis; small ones are sorted, and try every place on every axis.
//
// A subtree of m primitives needs at most 2m - 1 nodes. With so many slots set aside for each, threads build subtrees
// side by side, and the gaps are closed at the end.
//
// The heuristic bounds neither the depth nor the size of a leaf. Where it finds no split of a large range, or the tree
// has grown deep, the range is halved instead. So only a pile of primitives at one place makes a large leaf.
#include "kyl/algo/fieldremesher/field/BVH_internal.h"

#include <array>
#include <cassert>
#include <numeric>

#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

namespace TBBHelper = Multithread::TBBHelper;
using Multithread::Indices;

constexpr float TraversalCost = 2.0f;               // of an inner node, where testing a primitive costs 1
constexpr std::size_t LargeRange = 32;              // from here on, bins are cheaper than sorting
constexpr std::size_t WorthATask = 2048;            // primitives
constexpr int HeuristicDepth = BVH::MaxDepth - 32;  // halving needs at most 32 levels more
constexpr int BinCount = 8;                         // along an axis: splits are only looked for between them

// Also the starting value of the parallel reduction, so a fresh one must add nothing to what it is
// joined with.
struct Bins {
    std::array<std::uint32_t, BinCount> counts{};
    std::array<Box, BinCount> boxes;
};

// The first "count" primitives of a range go left. A count of 0: no split.
struct Split {
    std::size_t count = 0;
    Box left, right;
};

// Sorts bvh.indices in place while it splits, so that each subtree ends up with one unbroken range
// of them. Siblings have separate ranges and separate slots, which lets threads build them without
// locks.
class TreeBuilder {
public:
    using Range = std::span<std::uint32_t>;

    // The indices must be filled by now: their number sizes both arrays, and the centroids, which
    // all sorting and binning reads, are computed from it once.
    TreeBuilder(BVH& bvh, const ProgressSink& progress)
        : m_Bvh(bvh), m_Progress(progress), m_Centroids(bvh.indices.size()), m_Slots(2 * bvh.indices.size()) {
        ForEachIndex(m_Centroids.size(), [&](std::uint32_t p) { m_Centroids[p] = bvh.centroid(p); });
    }

    // Fills the slot and those after it that the range may need. Large ranges try bins, then
    // sweeps, then halves; small ones only sweeps. From HeuristicDepth on, large ranges are only
    // halved and small ones become leaves at once, which bounds the depth.
    void BuildSubtree(std::uint32_t slot, Range range, const Box& box, int depth) {
        const bool isLarge = range.size() >= LargeRange;
        Split split;
        if (depth < HeuristicDepth && isLarge) split = SplitByBins(range, box);
        if (depth < HeuristicDepth && split.count == 0) split = SplitBySweeps(range, box);
        if (isLarge && split.count == 0) split = SplitInHalves(range);

        const auto start = std::uint32_t(range.data() - m_Bvh.indices.data());
        if (split.count == 0) {
            // The count is stored as an odd number, 7 for 3 primitives, while an inner node has 0
            // there. So the two kinds can't be confused.
            m_Slots[slot] = {box, std::uint32_t(2 * range.size() + 1), start};
            // Each primitive ends up in exactly one leaf, so reporting at the leaves alone adds up
            // to the total.
            ReportRange(m_Progress, "Constructing Bounding Volume Hierarchy", start,
                        start + std::uint32_t(range.size()), m_Centroids.size());
            return;
        }
        // The left subtree needs at most 2 * count - 1 slots after this one. With slot 10 and 3
        // primitives on the left, it may use 11 to 15, and the right one starts at 16.
        const auto right = std::uint32_t(slot + 2 * split.count);
        m_Slots[slot] = {box, 0, right};
        const auto buildChild = [&](int child) {
            if (child == 0) return BuildSubtree(slot + 1, range.first(split.count), split.left, depth + 1);
            BuildSubtree(right, range.subspan(split.count), split.right, depth + 1);
        };
        if (range.size() >= WorthATask) return TBBHelper::ParallelForEach(Indices(0, 2, 1), buildChild);
        for (const int child : {0, 1}) buildChild(child);
    }

    std::vector<BVHNode> TakeSlots() { return std::move(m_Slots); }

private:
    // Without faces the primitives are the points themselves. A triangle counts with all its
    // corners, so the boxes of two siblings may overlap although their centroids are separated.
    void Include(Box& box, std::uint32_t primitive) const {
        if (m_Bvh.F.empty()) return expand_box(box, m_Bvh.V[primitive]);
        for (const std::uint32_t corner : m_Bvh.F.col(primitive)) expand_box(box, m_Bvh.V[corner]);
    }

    // The range must already be in order, with those for the left in front.
    Split SplitAt(Range range, std::size_t count) const {
        Split split;
        split.count = count;
        for (std::size_t i = 0; i < range.size(); ++i) Include(i < count ? split.left : split.right, range[i]);
        return split;
    }

    auto Along(int axis) const {
        return [this, axis](std::uint32_t primitive) { return m_Centroids[primitive][axis]; };
    }

    Split SplitByBins(Range range, const Box& box) const {
        const int axis = box.largestAxis();
        // A box without extent makes the scale infinite, and the product below may then be not a
        // number.
        const float low = box.boxMin[axis], binsPerUnit = BinCount / (box.boxMax[axis] - low);
        const auto binOf = [&](std::uint32_t primitive) {
            const float bin = (m_Centroids[primitive][axis] - low) * binsPerUnit;
            // Not a number fails the comparison and goes to bin 0. The cap comes before the
            // conversion, as an infinite float has no int. With low = 0 and an extent of 4, a
            // centroid at 3.1 gives 6.2 and bin 6; one at 4 gives 8 and is capped to bin 7.
            return bin > 0.0f ? int(std::min(bin, BinCount - 1.0f)) : 0;
        };
        const auto fill = [&](const auto& chunk, Bins bins) {
            for (const std::uint32_t primitive : chunk) {
                const int bin = binOf(primitive);
                ++bins.counts[bin];
                Include(bins.boxes[bin], primitive);
            }
            return bins;
        };
        const auto join = [](Bins a, const Bins& b) {
            for (int bin = 0; bin < BinCount; ++bin) {
                a.counts[bin] += b.counts[bin];
                a.boxes[bin] = merge_boxes(a.boxes[bin], b.boxes[bin]);
            }
            return a;
        };
        const Bins bins = range.size() < WorthATask
                              ? fill(range, Bins())
                              : TBBHelper::ParallelReduce(TBBHelper::MakeBlockedRange(range), Bins(), fill, join);

        Bins upTo;  // each entry with all bins before it
        std::partial_sum(bins.counts.begin(), bins.counts.end(), upTo.counts.begin());
        std::partial_sum(bins.boxes.begin(), bins.boxes.end(), upTo.boxes.begin(), merge_boxes);
        Split best;
        int lastLeftBin = 0;
        // The cost of a leaf, which tests each primitive. A split has to be cheaper than that.
        float bestCost = float(range.size());
        Box right;
        // Runs backwards so that the right box can grow by one bin at a time, while the left one
        // is read from the running totals.
        for (int bin = BinCount - 2; bin >= 0; --bin) {
            right = merge_boxes(right, bins.boxes[bin + 1]);
            const std::size_t count = upTo.counts[bin];
            // A split with an empty side would hand the same range down again.
            if (count == 0 || count == range.size()) continue;
            const float cost = CostOf(upTo.boxes[bin].surfaceArea(), count, right.surfaceArea(), range, box);
            if (!(cost < bestCost)) continue;
            best = {count, upTo.boxes[bin], right};
            bestCost = cost;
            lastLeftBin = bin;
        }
        // Has to use the same binOf as the counting, or the first best.count primitives wouldn't
        // be those that the left box was measured for.
        if (best.count > 0) std::ranges::partition(range, [&](std::uint32_t p) { return binOf(p) <= lastLeftBin; });
        return best;
    }

    Split SplitBySweeps(Range range, const Box& box) const {
        // A split costs at least 2, so it can't beat a leaf of one or two primitives.
        if (float(range.size()) <= TraversalCost) return {};
        std::array<float, LargeRange> fewAreas;
        // Ranges above 32 get here only when the bins found no split; the others do without an
        // allocation.
        VectorXf manyAreas(range.size() > LargeRange ? range.size() : 0);
        float* const leftAreas = manyAreas.empty() ? fewAreas.data() : manyAreas.data();

        float bestCost = float(range.size());
        int bestAxis = 0;
        std::size_t bestCount = 0;
        for (int axis = 0; axis < 3; ++axis) {
            std::ranges::sort(range, {}, Along(axis));
            Box left, right;
            for (std::size_t i = 0; i < range.size(); ++i) {
                Include(left, range[i]);
                leftAreas[i] = left.surfaceArea();
            }
            // Here the right box holds the primitives from count on, and leftAreas[count - 1] is
            // the area of those before it, in the order of the same axis.
            for (std::size_t count = range.size() - 1; count > 0; --count) {
                Include(right, range[count]);
                const float cost = CostOf(leftAreas[count - 1], count, right.surfaceArea(), range, box);
                if (!(cost < bestCost)) continue;
                bestCost = cost;
                bestAxis = axis;
                bestCount = count;
            }
        }
        if (bestCount == 0) return {};
        // The last sweep left the range sorted along z. Ties may fall differently this time, but
        // SplitAt measures the boxes of what is there now.
        std::ranges::sort(range, {}, Along(bestAxis));
        return SplitAt(range, bestCount);
    }

    Split SplitInHalves(Range range) const {
        Box ofCentroids;
        for (const std::uint32_t primitive : range) expand_box(ofCentroids, m_Centroids[primitive]);
        // No plane can part centroids that coincide. The range becomes a leaf, however large.
        if (ofCentroids.boxMin == ofCentroids.boxMax) return {};
        const std::size_t half = range.size() / 2;
        // Puts the median in its place without sorting the rest. Of 33 primitives, 16 go left and
        // 17 right.
        std::ranges::nth_element(range, range.begin() + half, {}, Along(ofCentroids.largestAxis()));
        return SplitAt(range, half);
    }

    // Not a number, and so never the best, in a box without area.
    static float CostOf(float leftArea, std::size_t leftCount, float rightArea, Range range, const Box& box) {
        // For 32 primitives, halved into boxes of half the area each: 2 + (0.5 * 16 + 0.5 * 16) =
        // 18, against 32 for a leaf.
        return TraversalCost +
               (leftArea * float(leftCount) + rightArea * float(range.size() - leftCount)) / box.surfaceArea();
    }

    BVH& m_Bvh;
    const ProgressSink& m_Progress;
    MatrixXf m_Centroids;
    std::vector<BVHNode> m_Slots;
};

// Copies the nodes in depth-first order, so a left child still directly follows its parent. Where
// the right child goes is known only after the whole left subtree is written, so that link is set
// late. It is set by index, since appending may move the nodes. In a leaf the field is a place in
// the indices and stays as it is.
void AppendSubtree(const std::vector<BVHNode>& slots, std::uint32_t slot, std::vector<BVHNode>& nodes) {
    const std::size_t node = nodes.size();
    nodes.push_back(slots[slot]);
    if (slots[slot].isLeaf()) return;
    AppendSubtree(slots, slot + 1, nodes);
    nodes[node].startOrRight = std::uint32_t(nodes.size());
    AppendSubtree(slots, slots[slot].startOrRight, nodes);
}

// Calls visit(primitive, squared distance) for those within the squared reach, which it may shorten. Nearer boxes
// first.
template <class Visit>
void VisitWithin(const BVH& bvh, const Vector3f& p, const float& reach, bool includeSelf, const Visit& visit) {
    if (bvh.nodes.empty()) return;
    struct Deferred {
        std::uint32_t node;
        float distance;
    };
    const auto measured = [&](std::uint32_t node) { return Deferred{node, bvh.nodes[node].squaredDistanceTo(p)}; };
    // Each inner node is replaced by its two children, so the stack grows by at most one entry per
    // level.
    std::array<Deferred, BVH::MaxDepth + 1> stack;
    std::size_t height = 0;
    stack[height++] = measured(0);
    while (height > 0) {
        const auto [index, boxDistance] = stack[--height];
        // Checked on taking it off the stack: the reach may have become shorter since the node was
        // put there.
        if (boxDistance > reach) continue;
        const BVHNode& node = bvh.nodes[index];
        if (!node.isLeaf()) {
            assert(height + 2 <= stack.size());  // no subtree lies deeper than MaxDepth
            const Deferred left = measured(index + 1), right = measured(node.startOrRight);
            const bool isRightNearer = right.distance <= left.distance;
            // The nearer child goes on top. What is found there shortens the reach, often enough
            // to skip the other.
            stack[height++] = isRightNearer ? left : right;
            stack[height++] = isRightNearer ? right : left;
            continue;
        }
        for (const std::uint32_t primitive : bvh.primitives(node)) {
            const float distance = (bvh.centroid(primitive) - p).squaredNorm();
            // Distances are measured to the centroid, also for triangles. Without includeSelf,
            // everything at distance 0 is passed over, so doubles of the query point as well. A
            // tie with the reach doesn't count.
            if (distance < reach && (distance != 0.0f || includeSelf))
                visit(primitive, distance);
            else if (node.count() >= LargeRange)
                break;  // the rest of the pile is just as far
        }
    }
}

}  // namespace

// The order matters: the indices come first, then the tree in its loose slots, then the count of
// nodes really used, which sizes the compact copy. The disks come last, since their radius is
// found by searching the finished tree.
void BVH::build(const ProgressSink& progress) {
    indices.resize(F.empty() ? V.size() : F.cols());
    // Leaves no nodes, on which searches find nothing.
    if (indices.empty()) return;
    std::iota(indices.begin(), indices.end(), 0u);

    const LoggedStep building("Constructing Bounding Volume Hierarchy .. ");
    TreeBuilder builder(*this, progress);
    builder.BuildSubtree(0, indices, m_Bounds, 0);
    nodes = builder.TakeSlots();
    const auto [cost, nodeCount] = subtree_sah_cost(0);
    building.Done("SAH cost = {}, nodes = {}, ", cost, nodeCount);

    const LoggedStep compressing(General::KylStringUtils::FormatBraces(
        "Compressing BVH node storage to {:.4g}% of its original size .. ", nodeCount * 100.0 / double(nodes.size())));
    std::vector<BVHNode> compact;
    compact.reserve(nodeCount);
    AppendSubtree(nodes, 0, compact);
    assert(compact.size() == nodeCount);
    nodes = std::move(compact);
    compressing.Done();

    if (F.empty()) assign_disk_radius(progress);
}

// Follows the links from the root, so unused slots aren't counted. Two leaves of 3 primitives,
// each with half the area of their parent, cost 2 + 1.5 + 1.5 = 5 and make 3 nodes.
std::pair<float, std::uint32_t> BVH::subtree_sah_cost(std::uint32_t index) const {
    const BVHNode& node = nodes[index];
    if (node.isLeaf()) return {float(node.count()), 1};
    const auto [leftCost, leftNodes] = subtree_sah_cost(index + 1);
    const auto [rightCost, rightNodes] = subtree_sah_cost(node.startOrRight);
    const float below = nodes[index + 1].surfaceArea() * leftCost + nodes[node.startOrRight].surfaceArea() * rightCost;
    return {TraversalCost + below / node.surfaceArea(), leftNodes + rightNodes + 1};
}

// Sets the radius to three times the mean distance to the nearest neighbour: distances of 1, 2 and
// 3 give 6. A point for which none is found adds nothing to the sum but still counts in the mean.
void BVH::assign_disk_radius(const ProgressSink& progress) {
    const LoggedStep step("Assigning disk radius .. ");
    const auto addDistances = [&](const auto& chunk, double sum) {
        for (const std::uint32_t place : chunk) {
            float distance = Infinity;
            if (nearest_query(V[indices[place]], distance) >= 0) sum += distance;
        }
        ReportRange(progress, "Assigning disk radius", *chunk.begin(), *chunk.end(), V.size());
        return sum;
    };
    // The deterministic reduction splits and joins in the same way each time, so rounding of the
    // sum doesn't vary with the scheduling of threads.
    const double sum =
        TBBHelper::ParallelDeterministicReduce(Indices(0, std::uint32_t(V.size())), 0.0, addDistances, std::plus());
    diskRadius = float(3.0 * (sum / double(V.size())));
    refit_to_disks(0);
    step.Done();
}

// Widens the boxes from the points to the disks around them. Children go first, since a parent is
// the union of the two.
void BVH::refit_to_disks(std::uint32_t index) {
    BVHNode& node = nodes[index];
    Box box;
    if (node.isLeaf()) {
        for (const std::uint32_t point : primitives(node)) {
            const auto [b, c] = tangent_frame(N[point]);
            // The corners of a square around the disk, so its box holds the whole disk.
            for (const Vector3f& corner : {b + c, b - c, c - b, -b - c})
                expand_box(box, V[point] + diskRadius * corner);
        }
    } else {
        refit_to_disks(index + 1);
        refit_to_disks(node.startOrRight);
        box = merge_boxes(nodes[index + 1], nodes[node.startOrRight]);
    }
    // Replaces the box alone; the count and the link of the node stay.
    static_cast<Box&>(node) = box;
}

// Takes the largest distance in radius and returns the one found there. If nothing is nearer than
// that, radius stays unchanged and the result is -1.
std::int32_t BVH::nearest_query(const Vector3f& p, float& radius, bool includeSelf) const {
    std::int32_t nearest = -1;
    float reach = radius * radius;
    VisitWithin(*this, p, reach, includeSelf, [&](std::uint32_t primitive, float distance) {
        nearest = std::int32_t(primitive);
        reach = distance;
    });
    if (nearest >= 0) radius = std::sqrt(reach);
    return nearest;
}

// Collects up to k primitives as pairs of squared distance and index, in no particular order. The
// radius shrinks to the farthest of them only if more than k were met; otherwise it stays as
// given.
void BVH::k_nearest_query(const Vector3f& p, const Vector3f& n, std::uint32_t k, float& radius, Neighbours& result,
                          float maxAngle, bool includeSelf) const {
    result.clear();
    // Otherwise the list below would be empty after the first removal, and have no front to read.
    if (k == 0) return;
    const auto leastCosine = float(std::cos(maxAngle * Degree));
    const auto normalOf = [&](std::uint32_t i) { return F.empty() ? N[i] : N[F(0, i)] + N[F(1, i)] + N[F(2, i)]; };
    float reach = radius * radius;
    bool isHeap = false;  // with the farthest on top
    VisitWithin(*this, p, reach, includeSelf, [&](std::uint32_t primitive, float distance) {
        // Comes before anything is stored, so primitives that face elsewhere don't shorten the
        // reach. For unit normals, 60 degrees means a product above 0.5.
        if (!(dot(normalOf(primitive), n) > leastCosine)) return;
        result.emplace_back(distance, primitive);
        if (result.size() <= k) return;
        // The list becomes a heap only when it first exceeds k; from then on each newcomer is
        // pushed. With k = 2 and squared distances 5, 9 and 4, the third builds the heap, 9 is
        // removed, and the reach becomes 5.
        if (std::exchange(isHeap, true))
            std::ranges::push_heap(result);
        else
            std::ranges::make_heap(result);
        std::ranges::pop_heap(result);
        result.pop_back();
        reach = result.front().first;
    });
    if (isHeap) radius = std::sqrt(reach);
}

// The bounds become the box of the root, which is not measured again before the first split, so
// they should enclose all primitives. The progress bar may be null.
std::unique_ptr<BVH> build_bvh(const MatrixXu& F, const MatrixXf& V, const MatrixXf& N, const Box& bounds,
                               IProgressBar* progressBar) {
    if (progressBar) progressBar->StartPhase("Building BVH", 1);
    auto bvh = std::make_unique<BVH>(F, V, N, bounds);
    bvh->build(SinkOf(progressBar));
    return bvh;
}

}  // namespace kyl::Algo::FieldRemesher
