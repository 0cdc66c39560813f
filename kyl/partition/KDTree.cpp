// The points are halved across the longest side of their box, in its middle, until a leaf holds them. So the cells stay
// compact, also in a scan of a street that is a thousand times as long as high.
//
// A node knows the gap between its halves, the highest coordinate of the lower one and the lowest of the upper one, and
// where the halves are: the place of a node in m_Nodes, or for a leaf the complement of its place in m_Blocks. The
// lowest bits of the two are those of the axis.
//
// A leaf takes a few whole blocks, that is cache lines. Its n points follow a header: n times x, n times y, n times z,
// and then the indices, each as long as two floats. So four points are compared at once, and the memory of a leaf is
// read in one go.
//
// A search goes into the nearer half first, and into the other one only if its cell is near enough. Distances to cells
// are summed in the same order as distances to points. Rounding keeps order, so the distance to a cell is never larger
// than that to a point in it, and a search misses nothing that comparing all points would find.
#include "kyl/partition/KDTree.h"

#include <tbb/parallel_invoke.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstring>
#include <tuple>
#include <utility>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/storage/GCloudSubsetIterator.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/Simd_internal.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Thread.h"

namespace kyl::Partition::Octree3D {
namespace {

using Data::Cloud::GCloudSubset;
namespace TBBHelper = Multithread::TBBHelper;

constexpr float Infinity = std::numeric_limits<float>::infinity();
constexpr std::size_t Lanes = 4;
constexpr std::size_t SampleSize = 61;      // a prime, so that it doesn't follow the rows of a grid
constexpr std::size_t ParallelSize = 4096;  // fewer points are handled faster on one thread

std::size_t LeafCapacity(std::size_t count) { return (count / 5'000'000 + 1) * 50; }

using namespace Simd;

template <class Value, class Number>
Value Load(const Number* from) {
    Value value;
    std::memcpy(&value, from, sizeof value);
    return value;
}
// A bit for each value below the limit.
unsigned Below(Float4 values, float limit) {
#ifdef __SSE2__
    return unsigned(_mm_movemask_ps(_mm_cmplt_ps(values, _mm_set1_ps(limit))));
#else
    return unsigned(values[0] < limit) | unsigned(values[1] < limit) << 1 | unsigned(values[2] < limit) << 2 |
           unsigned(values[3] < limit) << 3;
#endif
}
// Of the first three values, from the left.
float Sum(Float4 v) {
    return (v + __builtin_shufflevector(v, v, 1, 1, 1, 1) + __builtin_shufflevector(v, v, 2, 2, 2, 2))[0];
}

template <class Call>
void ForEachBit(std::uint64_t bits, const Call& call) {
    for (; bits != 0; bits &= bits - 1) call(unsigned(std::countr_zero(bits)));
}

// For a float: whether it is below the result is the same as whether it is below the value.
float RoundUp(double value) {
    const float rounded = float(value);
    return double(rounded) < value ? std::nextafter(rounded, Infinity) : rounded;
}

// The floats are the most precise around the middle of the box. But one stray can take that far away from all other
// points: then the median of a sample of them serves.
GPointDouble ChooseCenter(const GPointDouble& middle, std::vector<GPointDouble> sample) {
    constexpr double FarAway = 100.0;  // times the reach of the points: it would cost two of their seven digits
    std::erase_if(sample, [](const GPointDouble& p) { return !p.IsValid(); });
    if (sample.empty()) return middle;
    const auto select = [&](std::size_t rank, const auto& measure) {
        std::ranges::nth_element(sample, sample.begin() + std::ptrdiff_t(rank), {}, measure);
        return measure(sample[rank]);
    };
    GPointDouble median;
    for (int a = 0; a < 3; ++a) median[a] = select(sample.size() / 2, [a](const GPointDouble& p) { return p[a]; });
    const double reach = select(sample.size() * 3 / 4, [&](const GPointDouble& p) { return (p - median).MaxAbs(); });
    const double rounding = GVector3(median).MaxAbs() * std::numeric_limits<float>::epsilon();  // of the sample
    return middle.IsValid() && (middle - median).MaxAbs() <= FarAway * (reach + rounding) ? middle : median;
}

// The halves of a node, with the axis.
constexpr std::int32_t Pack(std::int32_t half, std::uint32_t bit) { return half * 2 + std::int32_t(bit); }
constexpr std::int32_t Unpack(std::int32_t packed) { return packed >> 1; }

}  // namespace

// ---- Building

class KDTree::Builder {
public:
    Builder(Entry* entries, std::size_t count) : m_Entries(entries), m_LeafCapacity(LeafCapacity(count)) {}

    // Appends the tree of these entries, and returns its place, which for leaves is still that in the part. The cell
    // becomes their tight box.
    std::int32_t Build(std::size_t first, std::size_t last, Box& cell, Part& part) {
        if (last - first <= m_LeafCapacity) return MakeLeaf(first, last, cell, part);

        const unsigned axis = FindLongSide(first, last, cell);
        Box lower = cell, upper = cell;
        const std::size_t split = Split(first, last, axis, cell, lower, upper);
        assert(first < split && split < last);  // so the halves get smaller

        const std::size_t place = part.Nodes.size();
        part.Nodes.emplace_back();
        std::int32_t lowerPlace = 0, upperPlace = 0;
        if (last - first < ParallelSize) {
            lowerPlace = Build(first, split, lower, part);
            upperPlace = Build(split, last, upper, part);
        } else {
            Multithread::TBBHelper::ReserveWorkers();
            Part other;
            tbb::parallel_invoke([&] { lowerPlace = Build(first, split, lower, part); },
                                 [&] { upperPlace = Build(split, last, upper, other); });
            upperPlace = Append(part, other, upperPlace);
        }
        part.Nodes[place] = {{lower.High[axis], upper.Low[axis]},
                             {Pack(lowerPlace, axis & 1), Pack(upperPlace, axis >> 1)}};
        for (int a = 0; a < 3; ++a) {
            cell.Low[a] = std::min(lower.Low[a], upper.Low[a]);
            cell.High[a] = std::max(lower.High[a], upper.High[a]);
        }
        return std::int32_t(place);
    }

private:
    std::int32_t MakeLeaf(std::size_t first, std::size_t last, Box& cell, Part& part) {
        cell = {{Infinity, Infinity, Infinity}, {-Infinity, -Infinity, -Infinity}};
        for (std::size_t i = first; i < last; ++i) {
            for (int a = 0; a < 3; ++a) {
                cell.Low[a] = std::min(cell.Low[a], m_Entries[i].Position[a]);
                cell.High[a] = std::max(cell.High[a], m_Entries[i].Position[a]);
            }
        }
        part.Leaves.push_back({first, last, cell});
        return ~std::int32_t(part.Leaves.size() - 1);
    }

    // Returns the new place of what had the given one in the other part.
    static std::int32_t Append(Part& part, const Part& other, std::int32_t place) {
        const auto nodes = std::int32_t(part.Nodes.size()), leaves = std::int32_t(part.Leaves.size());
        const auto moved = [=](std::int32_t old) { return old < 0 ? old - leaves : old + nodes; };
        const auto movedHalf = [=](std::int32_t half) { return Pack(moved(Unpack(half)), half & 1); };
        for (const Node& node : other.Nodes)
            part.Nodes.push_back(
                {{node.Ends[0], node.Ends[1]}, {movedHalf(node.Halves[0]), movedHalf(node.Halves[1])}});
        part.Leaves.insert(part.Leaves.end(), other.Leaves.begin(), other.Leaves.end());
        return moved(place);
    }

    // The axis of a side that is at least half as long as any other. The cell may be larger than the box of its points,
    // and becomes as long along this axis.
    unsigned FindLongSide(std::size_t first, std::size_t last, Box& cell) const {
        std::array<float, 3> sides;
        for (int a = 0; a < 3; ++a) sides[a] = cell.High[a] - cell.Low[a];
        for (;;) {
            unsigned axis = sides[1] > sides[0] ? 1 : 0;
            if (sides[2] > sides[axis]) axis = 2;
            std::tie(cell.Low[axis], cell.High[axis]) = Extrema(first, last, axis);
            const float before = std::exchange(sides[axis], cell.High[axis] - cell.Low[axis]);
            if (!(2.0f * sides[axis] < before)) return axis;
        }
    }

    // Cuts the cell, and returns the first entry of the upper half.
    std::size_t Split(std::size_t first, std::size_t last, unsigned axis, const Box& cell, Box& lower, Box& upper) {
        const float low = cell.Low[axis], high = cell.High[axis];
        const float value = std::max(low, std::min(high, low / 2 + high / 2));
        lower.High[axis] = upper.Low[axis] = value;

        // Below the value, at the value, above it. What lies at the value goes where it balances the halves.
        Entry* const end = m_Entries + last;
        Entry* const equal =
            Partition(m_Entries + first, end, [=](const Entry& entry) { return entry.Position[axis] < value; });
        Entry* const above = Partition(equal, end, [=](const Entry& entry) { return entry.Position[axis] <= value; });
        const std::size_t middle = first + (last - first) / 2;
        const std::size_t split =
            std::min(std::max(middle, std::size_t(equal - m_Entries)), std::size_t(above - m_Entries));
        // Coordinates that are no numbers could leave a half empty. No search finds them, wherever they are.
        return split == first || split == last ? middle : split;
    }

    // Exchanges the outermost pair on the wrong sides, then the next one; what it leaves is the same on all machines.
    // The entries to exchange are listed first, a few at a time: the processor would guess every second jump wrong.
    template <class IsLower>
    static Entry* Partition(Entry* first, Entry* last, const IsLower& isLower) {
        Entry* const middle = first + std::count_if(first, last, isLower);
        constexpr std::ptrdiff_t Most = 128;         // entries on each side that are listed at a time
        std::array<Entry*, Most> highOnes, lowOnes;  // on the wrong sides
        std::size_t highCount = 0, lowCount = 0, nextHigh = 0, nextLow = 0;
        for (;;) {
            while (nextHigh == highCount && first != middle) {
                nextHigh = highCount = 0;
                for (Entry* const end = first + std::min(Most, middle - first); first != end; ++first) {
                    highOnes[highCount] = first;
                    highCount += !isLower(*first);
                }
            }
            while (nextLow == lowCount && last != middle) {
                nextLow = lowCount = 0;
                for (Entry* const end = last - std::min(Most, last - middle); last != end;) {
                    lowOnes[lowCount] = --last;
                    lowCount += isLower(*last);
                }
            }
            const std::size_t count = std::min(highCount - nextHigh, lowCount - nextLow);
            if (count == 0) return middle;
            for (std::size_t i = 0; i < count; ++i) std::swap(*highOnes[nextHigh++], *lowOnes[nextLow++]);
        }
    }

    std::pair<float, float> Extrema(std::size_t first, std::size_t last, unsigned axis) const {
        using Range = std::pair<float, float>;
        const auto widen = [&](const auto& chunk, Range range) {
            for (auto i = *chunk.begin(); i != *chunk.end(); ++i) {
                const float x = m_Entries[i].Position[axis];
                range = {std::min(range.first, x), std::max(range.second, x)};
            }
            return range;
        };
        const auto join = [](const Range& a, const Range& b) {
            return Range(std::min(a.first, b.first), std::max(a.second, b.second));
        };
        const auto all = Multithread::Indices(first, last);
        const Range none(Infinity, -Infinity);
        return last - first < ParallelSize ? widen(all, none)
                                           : TBBHelper::ParallelDeterministicReduce(all, none, widen, join);
    }

    Entry* m_Entries;
    std::size_t m_LeafCapacity;
};

KDTree::Entry KDTree::MakeEntry(const GPointDouble& point, std::uint64_t index) const {
    return {{float(point.x - m_Centre.x), float(point.y - m_Centre.y), float(point.z - m_Centre.z)}, index};
}

void KDTree::BuildTree(std::size_t count, const GPointDouble& low, const GPointDouble& high, const Fill& fill) {
    Clear();
    if (count == 0) return;
    const auto entries = std::make_unique_for_overwrite<Entry[]>(count);
    AdviseLargePages(entries.get(), count * sizeof(Entry));

    m_Centre = {};
    std::vector<GPointDouble> sample(std::min(count, SampleSize));
    for (std::size_t k = 0; k < sample.size(); ++k) {
        const std::size_t i = k * count / sample.size();
        fill(i, i + 1, entries.get());
        sample[k] = {entries[i].Position[0], entries[i].Position[1], entries[i].Position[2]};
    }
    m_Centre = ChooseCenter((low + high) * 0.5, std::move(sample));

    TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, count),
                                [&](const auto& chunk) { fill(*chunk.begin(), *chunk.end(), entries.get()); });

    const Entry a = MakeEntry(low, 0), b = MakeEntry(high, 0);
    std::copy_n(a.Position, 3, m_Box.Low);
    std::copy_n(b.Position, 3, m_Box.High);
    Part tree;
    Builder(entries.get(), count).Build(0, count, m_Box, tree);
    WriteLeaves(tree.Leaves, entries.get());
    m_Nodes = std::move(tree.Nodes);
    for (Node& node : m_Nodes)
        for (std::int32_t& half : node.Halves)
            if (half < 0) half = Pack(~std::int32_t(tree.Leaves[std::uint32_t(~Unpack(half))].Place), half & 1);
    SummarizeNodes();
    assert(SummaryOf(m_Nodes.empty() ? ~0 : 0).Count == count);
}

void KDTree::SummarizeNodes() {
    m_Summaries.resize(m_Nodes.size());
    for (std::size_t i = m_Nodes.size(); i-- > 0;) {  // the halves stand behind their node
        const Summary &a = SummaryOf(Unpack(m_Nodes[i].Halves[0])), &b = SummaryOf(Unpack(m_Nodes[i].Halves[1]));
        Summary& both = m_Summaries[i];
        for (int axis = 0; axis < 3; ++axis) {
            both.Bounds.Low[axis] = std::min(a.Bounds.Low[axis], b.Bounds.Low[axis]);
            both.Bounds.High[axis] = std::max(a.Bounds.High[axis], b.Bounds.High[axis]);
        }
        both.Count = a.Count + b.Count;
        both.FindableCount = a.FindableCount + b.FindableCount;
    }
}

// Of a leaf with so many points.
std::size_t KDTree::BlockCount(std::size_t pointCount) {
    const std::size_t floats = sizeof(Summary) / sizeof(float) + 5 * pointCount;
    return (floats * sizeof(float) + sizeof(Block) - 1) / sizeof(Block);
}

// Also notes where they are.
void KDTree::WriteLeaves(std::vector<Leaf>& leaves, const Entry* entries) {
    std::size_t size = 0;
    for (Leaf& leaf : leaves) {
        leaf.Place = size;
        size += BlockCount(leaf.Last - leaf.First);
    }
    if (size > std::numeric_limits<std::int32_t>::max() / 2) throw std::bad_alloc();  // 64 GB
    m_Blocks = std::make_unique_for_overwrite<Block[]>(size);
    AdviseLargePages(m_Blocks.get(), size * sizeof(Block));
    TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, leaves.size(), 64), [&](std::size_t i) {
        const Leaf& leaf = leaves[i];
        const std::size_t count = leaf.Last - leaf.First;
        auto* const header = new (m_Blocks[leaf.Place].Bytes) Summary{leaf.Bounds, std::uint32_t(count), 0};
        auto* const points = const_cast<float*>(PointsOf(*header));
        for (std::size_t j = 0; j < count; ++j) {
            const Entry& entry = entries[leaf.First + j];
            header->FindableCount += std::ranges::none_of(entry.Position, [](float x) { return std::isnan(x); });
            for (std::size_t a = 0; a < 3; ++a) points[a * count + j] = entry.Position[a];
            std::memcpy(points + 3 * count + 2 * j, &entry.Index, sizeof entry.Index);
        }
    });
}

KDTree::KDTree(std::span<const GPointDouble> points) {
    using Corners = std::pair<GPointDouble, GPointDouble>;
    Corners box;
    GPointDouble::BoundingBox_Init(box.first, box.second);
    const auto widen = [&](const auto& chunk, Corners corners) {
        for (auto i = *chunk.begin(); i != *chunk.end(); ++i)
            points[i].BoundingBox_Update(corners.first, corners.second);
        return corners;
    };
    const auto join = [](Corners a, const Corners& b) {
        b.first.BoundingBox_Update(a.first, a.second);
        b.second.BoundingBox_Update(a.first, a.second);
        return a;
    };
    box = TBBHelper::ParallelDeterministicReduce(Multithread::Indices(points), box, widen, join);
    BuildTree(points.size(), box.first, box.second, [&](std::size_t first, std::size_t last, Entry* entries) {
        for (std::size_t i = first; i < last; ++i) entries[i] = MakeEntry(points[i], i);
    });
}

KDTree::KDTree(const GCloud& cloud)
    : KDTree(PointCloud(const_cast<GCloud*>(&cloud), Data::Conversion::DontTakeOwnership())) {}

KDTree::KDTree(const PointCloud& cloud) {
    const Data::Primitive::GBBox box = cloud.ComputeBoundingBox();
    using Coordinates = Data::Cloud::CloudRange<1, Data::Cloud::Component::Coordinate>;
    const auto fill = [&](std::size_t first, std::size_t last, Entry* entries) {
        for (const GPointDouble& point : Coordinates(cloud, first, last, {})) {
            entries[first] = MakeEntry(point, first);
            ++first;
        }
    };
    BuildTree(cloud.GetPointCount(), box.GetLowerPt(), box.GetUpperPt(), fill);
}

KDTree::KDTree(const GCloudSubset& subset) {
    const auto fill = [&](std::size_t first, std::size_t last, Entry* entries) {
        GCloudSubset::Iterator point(subset, first, false);
        for (std::size_t i = first; i < last; ++i, point.Increment())
            entries[i] = MakeEntry(point.GetWorldPoint(), point.GetPosition());
    };
    BuildTree(subset.GetNumber(), subset.GetLowerPoint(), subset.GetUpperPoint(), fill);
}

KDTree::KDTree(const GPolyhedron& mesh) {
    GPointDouble low, high;
    if (mesh.GetBoundingBox(low, high, 1) != 0) return;
    const auto fill = [&](std::size_t first, std::size_t last, Entry* entries) {
        GPointDouble nowhere;  // for places without a vertex: no search finds it
        nowhere.InitInvalid();
        for (std::size_t i = first; i < last; ++i)
            entries[i] = MakeEntry(mesh.Vertices[i] ? mesh.Vertices[i]->Position : nowhere, i);
    };
    BuildTree(mesh.Vertices.size(), low, high, fill);
}

// The leaves stand in the order of the cells.
std::vector<std::uint64_t> KDTree::IndicesByPlace() const {
    std::vector<std::uint64_t> indices;
    if (IsEmpty()) return indices;
    const std::size_t count = SummaryOf(m_Nodes.empty() ? ~0 : 0).Count;
    ReserveLarge(indices, count);
    for (std::size_t leaf = 0; indices.size() < count;) {
        const Summary& header = HeaderOf(std::int64_t(leaf));
        const std::size_t first = indices.size();
        indices.resize(first + header.Count);
        std::memcpy(&indices[first], PointsOf(header) + 3 * header.Count, header.Count * sizeof indices[0]);
        leaf += BlockCount(header.Count);
    }
    return indices;
}

// ---- Searching

// The walk, the same for all searches. The rule says what is near enough, and takes what is:
//
//     float Limit() const;                // of squared distances; it may shrink on the way
//     bool WantsLeaf(std::size_t count);  // asked before each leaf, with the number of its points
//     // Points of the leaf, from "first" on: those whose bits are set in "near", in this order.
//     void Take(std::size_t leaf, std::size_t first, std::uint64_t near, const float* squareDistances);
//     void TakeAll(unsigned count);  // only in rules that needn't know the points: those of a cell within the limit
template <class Rule>
class KDTree::Descent {
public:
    Descent(const KDTree& tree, const GPointDouble& query, Rule& rule)
        : m_Tree(tree), m_Nodes(tree.m_Nodes.data()), m_Rule(rule) {
        if (tree.IsEmpty()) return;
        const Entry local = tree.MakeEntry(query, 0);
        m_Query = Float4{local.Position[0], local.Position[1], local.Position[2], 0.0f};
        Walk({SquareDistances(tree.m_Box), tree.m_Nodes.empty() ? ~0 : 0});
    }

private:
    // A part of the tree, and the squared distances to its cell along the axes.
    struct Place {
        Float4 ToCell;
        std::int32_t Half;  // of a node
    };

    Float4 SquareDistances(const Box& box) const {
        const Float4 low{box.Low[0], box.Low[1], box.Low[2]}, high{box.High[0], box.High[1], box.High[2]};
        const Float4 away = Max(Max(low - m_Query, m_Query - high), Float4{});
        return away * away;
    }

    void Walk(Place place) {
        std::array<Place, 48> waiting;  // the farther halves
        std::size_t count = 0;
        for (;;) {
            if (!IsTakenAsAWhole(place.Half)) {
                if (place.Half >= 0 && count < waiting.size()) {
                    waiting[count++] = GoToNearerHalf(place);
                    continue;
                }
                place.Half < 0 ? VisitLeaf(std::uint32_t(~place.Half)) : Walk(place);
            }
            do {
                if (count == 0) return;
                place = waiting[--count];
            } while (!(Sum(place.ToCell) < m_Rule.Limit()));
        }
    }

    // Distances to the farthest corner are summed as those to points, so none in the cell is farther.
    bool IsTakenAsAWhole(std::int32_t half) {
        if constexpr (requires { m_Rule.TakeAll(0u); }) {
            const Summary& cell = m_Tree.SummaryOf(half);
            const Box& box = cell.Bounds;
            const Float4 low{box.Low[0], box.Low[1], box.Low[2]}, high{box.High[0], box.High[1], box.High[2]};
            const Float4 reach = Max(high - m_Query, m_Query - low);
            if (!(Sum(reach * reach) < m_Rule.Limit())) return false;
            m_Rule.TakeAll(cell.FindableCount);
            return true;
        }
        return false;
    }

    // Returns the other half. There is no jump in here, as the processor would guess every second one wrong.
    Place GoToNearerHalf(Place& place) const {
        static constexpr Int4 OnAxis[3] = {{-1, 0, 0, 0}, {0, -1, 0, 0}, {0, 0, -1, 0}};
        const Node& node = m_Nodes[place.Half];
        const std::uint32_t axis = (node.Halves[0] & 1) | (node.Halves[1] & 1) << 1;
        const float at = m_Query[axis], toLower = at - node.Ends[0], toUpper = node.Ends[1] - at;
        const float away = std::max(toLower, toUpper), cut = away * away;
        const bool isUpper = toUpper <= toLower;
        const Place other{OnAxis[axis] ? Float4{cut, cut, cut, cut} : place.ToCell, Unpack(node.Halves[!isUpper])};
        place.Half = Unpack(node.Halves[isUpper]);
        return other;
    }

    void VisitLeaf(std::size_t leaf) {
        const float limit = m_Rule.Limit();
        const Summary& header = m_Tree.HeaderOf(std::int64_t(leaf));
        if (!(Sum(SquareDistances(header.Bounds)) < limit)) return;
        const std::size_t count = header.Count;
        if (!m_Rule.WantsLeaf(count)) return;

        const float* const x = PointsOf(header);
        const Float4 query = m_Query;
        for (std::size_t first = 0; first < count; first += 64) {
            alignas(16) std::array<float, 64> distances;
            std::uint64_t near = 0;
            const std::size_t size = std::min<std::size_t>(count - first, 64);
            for (std::size_t i = 0; i < size; i += Lanes) {
                const float* const at = x + first + i;
                const Float4 dx = Load<Float4>(at) - query[0], dy = Load<Float4>(at + count) - query[1],
                             dz = Load<Float4>(at + 2 * count) - query[2];
                const Float4 d = dx * dx + dy * dy + dz * dz;
                std::memcpy(&distances[i], &d, sizeof d);
                near |= std::uint64_t(Below(d, limit)) << i;
            }
            near &= ~std::uint64_t(0) >> (64 - size);
            if (near != 0) m_Rule.Take(leaf, first, near, distances.data());
        }
    }

    const KDTree& m_Tree;
    const Node* m_Nodes;
    Float4 m_Query{};
    Rule& m_Rule;
};

KNNResult KDTree::MakeResult(std::uint64_t leaf, std::uint64_t i, float squareDistance) const {
    const Summary& header = HeaderOf(std::int64_t(leaf));
    const std::uint64_t count = header.Count;
    const float* const x = PointsOf(header);
    return {Load<std::uint64_t>(x + 3 * count + 2 * i), squareDistance, {x[i], x[count + i], x[2 * count + i]}};
}

// Keeps the k nearest points in order. Each is one number that sorts by distance, then by the order of finding: the
// bits of the float distance stand above the place in the list of all points found on the way. Read as a double, such
// numbers sort in the same way, and a double goes to its place by minima and maxima, without a jump that the processor
// could guess wrong.
struct KDTree::NearestRule {
    struct OfOne;

    static constexpr std::size_t Many = 48, Stride = 32;
    static constexpr std::uint64_t Offset = std::uint64_t(1) << 52;  // keeps the doubles out of the denormal range

    static double Key(const float& squareDistance, std::uint32_t place) {
        std::uint32_t bits;  // straight from memory: by way of a float register, g++ 12 makes a slow detour
        std::memcpy(&bits, &squareDistance, sizeof bits);
        return std::bit_cast<double>((std::uint64_t(bits) << 32) + Offset + place);
    }
    static float SquareDistance(double key) {
        return std::bit_cast<float>(std::uint32_t((std::bit_cast<std::uint64_t>(key) - Offset) >> 32));
    }
    static std::uint32_t Place(double key) { return std::uint32_t(std::bit_cast<std::uint64_t>(key)); }

    NearestRule(const KDTree& tree, KNNResultSet& set)
        : m_Tree(tree), m_Capacity(set.m_Capacity), m_Nearest(set.m_Nearest), m_Found(set.m_Found) {
        m_Nearest.assign(m_Capacity + m_Capacity % 2, Key(Infinity, 0));
    }

    float Limit() const { return m_Limit; }
    bool WantsLeaf(std::size_t count) {
        if (m_Found.size() < m_Count + count) m_Found.resize(2 * (m_Count + count));
        return true;
    }
    void Take(std::size_t leaf, std::size_t first, std::uint64_t near, const float* squareDistances) {
        double* const nearest = m_Nearest.data();
        std::uint64_t* const found = m_Found.data();
        const std::size_t capacity = m_Capacity;
        std::uint32_t count = m_Count;
        ForEachBit(near, [&](unsigned i) {
            found[count] = std::uint64_t(leaf) << 24 | (first + i);  // no leaf has 2^24 points
            const double k = Key(squareDistances[i], count++);
            const Double2 key{k, k};
            Double2 before{};
            std::size_t j = 0, end = capacity;
            if (capacity >= Many) {  // then it pays to pass over most of the nearer ones, and over empty places
                end = std::min<std::size_t>(capacity, count);
                while (j + Stride < end && nearest[j + Stride - 1] < k) j += Stride;
            }
            for (; j < end; j += 2) {
                const auto here = Load<Double2>(nearest + j);
                const Double2 moved = Max(__builtin_shufflevector(before, here, 1, 2), Min(here, key));
                std::memcpy(nearest + j, &moved, sizeof moved);
                before = here;
            }
        });
        m_Count = count;
        m_Limit = SquareDistance(nearest[capacity - 1]);
    }

    void Write(std::vector<KNNResult>& results) const {
        const std::size_t count = std::min<std::size_t>(m_Count, m_Capacity);
        results.resize(count);
        for (std::size_t j = 0; j < count; ++j) {
            const std::uint64_t found = m_Found[Place(m_Nearest[j])];
            results[j] = m_Tree.MakeResult(found >> 24, found & 0xffffff, SquareDistance(m_Nearest[j]));
        }
    }

    const KDTree& m_Tree;
    const std::size_t m_Capacity;
    std::vector<double>& m_Nearest;
    std::vector<std::uint64_t>& m_Found;
    std::uint32_t m_Count = 0;
    float m_Limit = Infinity;
};

// The nearest point alone: the first leaf has some fifty candidates, and most need no place in an order.
struct KDTree::NearestRule::OfOne {
    float Limit() const { return m_Limit; }
    bool WantsLeaf(std::size_t) const { return true; }
    void Take(std::size_t leaf, std::size_t first, std::uint64_t near, const float* squareDistances) {
        ForEachBit(near, [&](unsigned i) {
            const bool isNearer = squareDistances[i] < m_Limit;
            m_Limit = isNearer ? squareDistances[i] : m_Limit;
            m_Found = isNearer ? first + i : m_Found;
        });
        m_Leaf = leaf;  // only leaves with a nearer point come here
    }

    void Write(std::vector<KNNResult>& results) const {
        results.clear();
        if (m_Limit < Infinity) results.push_back(m_Tree.MakeResult(m_Leaf, m_Found, m_Limit));
    }

    const KDTree& m_Tree;
    std::size_t m_Leaf = 0, m_Found = 0;
    float m_Limit = Infinity;
};

// As the NearestRule, for points that a filter accepts.
struct KDTree::FilteredNearestRule : NearestRule {
    FilteredNearestRule(const KDTree& tree, KNNResultSet& set, const Filter& accept)
        : NearestRule(tree, set), m_Accept(accept) {}

    void Take(std::size_t leaf, std::size_t first, std::uint64_t near, const float* squareDistances) {
        std::uint64_t accepted = 0;
        ForEachBit(near, [&](unsigned i) {
            if (m_Accept(m_Tree.MakeResult(leaf, first + i, squareDistances[i]))) accepted |= std::uint64_t(1) << i;
        });
        NearestRule::Take(leaf, first, accepted, squareDistances);
    }

    const Filter& m_Accept;
};

// Hands on what lies within the radius. Once no more is wanted, no cell counts as near enough.
template <class WantsMore, class Visit>
struct KDTree::WithinRule {
    float Limit() const { return m_Limit; }
    bool WantsLeaf(std::size_t) {
        if (!m_WantsMore()) m_Limit = 0.0f;
        return m_Limit > 0.0f;
    }
    void Take(std::size_t leaf, std::size_t first, std::uint64_t near, const float* squareDistances) const {
        ForEachBit(near, [&](unsigned i) { m_Visit(m_Tree.MakeResult(leaf, first + i, squareDistances[i])); });
    }

    const KDTree& m_Tree;
    float m_Limit;
    const WantsMore& m_WantsMore;
    const Visit& m_Visit;
};

struct KDTree::CountRule {
    float Limit() const { return m_Limit; }
    bool WantsLeaf(std::size_t) const { return true; }
    void Take(std::size_t, std::size_t, std::uint64_t near, const float*) { m_Count += unsigned(std::popcount(near)); }
    void TakeAll(unsigned count) { m_Count += count; }

    const float m_Limit;
    unsigned m_Count = 0;
};

template <class WantsMore, class Visit>
void KDTree::VisitWithin(const GPointDouble& query, double squareRadius, const WantsMore& wantsMore,
                         const Visit& visit) const {
    WithinRule<WantsMore, Visit> rule{*this, RoundUp(squareRadius), wantsMore, visit};
    Descent(*this, query, rule);
}

void KDTree::ToWorld(std::vector<KNNResult>& results) const {
    for (KNNResult& result : results) result.Point += m_Centre;
}

void KDTree::KnnSearch(const GPointDouble& query, KNNResultSet& found, bool toWorld, const Filter& accept) const {
    const auto search = [&](auto rule) {
        Descent(*this, query, rule);
        rule.Write(found.m_Results);
    };
    if (found.m_Capacity == 0) {
        found.m_Results.clear();
    } else if (accept) {
        search(FilteredNearestRule(*this, found, accept));
    } else if (found.m_Capacity == 1) {
        search(NearestRule::OfOne{*this});
    } else {
        search(NearestRule(*this, found));
    }
    if (toWorld) ToWorld(found.m_Results);
}

void KDTree::RadiusSearch(const GPointDouble& query, RadiusResultSet& found, bool toWorld, const Filter& accept) const {
    std::vector<KNNResult>& results = found.Results;
    results.clear();
    const auto hasRoom = [&] { return results.size() < found.MaximumCount; };
    VisitWithin(query, found.SquareRadius, hasRoom, [&](const KNNResult& point) {
        if (hasRoom() && (!accept || accept(point))) results.push_back(point);
    });
    if (toWorld) ToWorld(results);
}

void KDTree::RadiusSearch(const GPointDouble& query, LightRadiusResultSet& found) const {
    CountRule rule{RoundUp(found.SquareRadius)};
    Descent(*this, query, rule);
    found.Count = rule.m_Count;
}

void KDTree::RadiusSearch(const GPointDouble& query, double squareRadius, Visitor& visitor) const {
    VisitWithin(
        query, squareRadius, [&] { return visitor.WantsMore(); },
        [&](const KNNResult& point) { visitor.Visit(point); });
}

// ---- Searches among points of like normals

void KDTree::FilteredKnnSearch(const GPointDouble& query, KNNResultSet& found, bool toWorld,
                               const NormalFilter& filter) const {
    if (!filter.Normal.IsValid()) return KnnSearch(query, found, toWorld);
    const GVector3 own = filter.Normal.Normalized();
    KnnSearch(query, found, toWorld, [&](const KNNResult& point) {
        const GVector3& normal = filter.Normals[point.Index];
        return !normal.IsValid() || Dot(own, normal.Normalized()) >= filter.LeastCosine;
    });
}

void KDTree::FilteredRadiusSearch(const GPointDouble& query, RadiusResultSet& found, bool toWorld,
                                  const NormalFilter& filter) const {
    // Nothing is like a null normal then. It would take long to find out, for a scan may have a million in one place.
    if (!filter.Normal.IsValid() && filter.LeastCosine > 0.0) return found.Results.clear();
    RadiusSearch(query, found, toWorld, [&](const KNNResult& point) {
        return Dot(filter.Normal, filter.Normals[point.Index]) >= filter.LeastCosine;
    });
}

}  // namespace kyl::Partition::Octree3D
