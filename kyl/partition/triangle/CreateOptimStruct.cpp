// Bulk loading of a cloud's octree. Inserting points one by one walks down the tree for each of them, mostly through
// memory that no cache holds any more. Here the tree is built from the top instead, by a most-significant-digit radix
// sort of Morton codes, and the points of a node stay together.
//
// A point is a record of 8 bytes: its number, and its "way", the Morton code of its cell some levels below the node,
// three bits for each. A counting sort distributes the records of a node to its descendants of one to three levels
// below, which in turn distribute theirs, until a node has few enough for a leaf. Where the code is used up, a new one
// is computed from there. Large nodes are distributed, and their descendants built, in parallel. The sort is stable, so
// the points of a leaf come in the order of the cloud.
//
// A node is an inner one exactly when it gets more points than a leaf may hold and its cell may be split. This is also
// what insertion leads to, in any order.
#include "kyl/partition/triangle/CreateOptimStruct.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cassert>
#include <cmath>
#include <limits>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "kyl/data/cloud/CloudCursor.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/Progress.h"

namespace kyl::Partition::Octree3D {
namespace {

using Data::Cloud::CloudCursor;
using Data::Cloud::GCloudData;
using Data::Cloud::GCloudSubset;
using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

using Record = std::uint64_t;
constexpr int NumberBits = 34;  // 17 billion stored points
constexpr Record NumberMask = (Record(1) << NumberBits) - 1;
constexpr int MostKeyLevels = (64 - NumberBits) / 3;

constexpr std::size_t FewPoints = 1 << 16;  // more are worth several threads
constexpr std::size_t Grain = 1 << 14;      // points for each task

// The stored points of a cloud by their number, subset after subset.
class StoredPoints {
public:
    explicit StoredPoints(const GCloud& cloud) {
        std::uint64_t first = 0;
        for (const GCloudSubset* subset : cloud.GetSubsets()) {
            const std::uint64_t end = first + subset->GetTotalNumber();
            if (end > first) m_Blocks.push_back({first, end, subset, &subset->GetData().GetPoints()});
            first = end;
        }
        if (first > NumberMask) throw Exception::E_NotEnoughMemory();
    }

    struct Block {
        std::uint64_t first, end;
        const GCloudSubset* subset;
        const GCloudData::PointTable* points;
    };
    const Block& BlockOf(std::uint64_t number) const {
        assert(!m_Blocks.empty() && number < m_Blocks.back().end);
        return *std::upper_bound(m_Blocks.begin(), m_Blocks.end(), number,
                                 [](std::uint64_t n, const Block& block) { return n < block.end; });
    }

    class Reader {  // remembers the block: numbers mostly ascend
    public:
        explicit Reader(const StoredPoints& points) : m_Points(&points), m_Block(&points.m_Blocks.front()) {}
        PointInfo operator[](std::uint64_t number) {
            if (number < m_Block->first || number >= m_Block->end) [[unlikely]]
                m_Block = &m_Points->BlockOf(number);
            const std::uint64_t position = number - m_Block->first;
            return {const_cast<GPointSimple*>(&(*m_Block->points)[position]), m_Block->subset, std::uint32_t(position)};
        }

    private:
        const StoredPoints* m_Points;
        const Block* m_Block;
    };

private:
    std::vector<Block> m_Blocks;
};

// Where the centres of the cells below a node lie on an axis, for some levels. They are computed as every walk computes
// them, so that each point is found again where it was put.
class AxisCuts {
public:
    AxisCuts(double centre, double quarter, int levels) : m_Last((1 << levels) - 1), m_Cuts(m_Last + 2) {
        m_Low = centre - 2 * quarter;
        m_Scale = (m_Last + 1) / (4 * quarter);
        m_Cuts.front() = m_Cuts.back() = std::numeric_limits<double>::quiet_NaN();  // nothing lies beyond
        Cut(0, m_Last + 1, centre, quarter);
    }
    std::uint32_t CellOf(double x) const {
        const double guess = (x - m_Low) * m_Scale;
        int cell = guess > 0.0 ? int(std::min(guess, double(m_Last))) : 0;
        while (x < m_Cuts[cell]) --cell;
        while (x >= m_Cuts[cell + 1]) ++cell;
        return std::uint32_t(cell);
    }

private:
    void Cut(int first, int count, double centre, double quarter) {
        if (count == 1) return;
        m_Cuts[first + count / 2] = centre;
        Cut(first, count / 2, centre - quarter, quarter / 2);
        Cut(first + count / 2, count / 2, centre + quarter, quarter / 2);
    }

    int m_Last;
    double m_Low, m_Scale;
    std::vector<double> m_Cuts;
};

// The bits of a cell's number on an axis, three places apart.
constexpr auto Spread = [] {
    std::array<std::uint32_t, 1 << MostKeyLevels> spread{};
    for (std::uint32_t cell = 0; cell < spread.size(); ++cell)
        for (int bit = 0; bit < MostKeyLevels; ++bit) spread[cell] |= (cell >> bit & 1) << 3 * bit;
    return spread;
}();

class Builder {
public:
    struct Totals {
        std::uint32_t leaves = 0, inner = 0;
        int depth = 0;
        void operator+=(const Totals& other) {
            leaves += other.leaves;
            inner += other.inner;
            depth = std::max(depth, other.depth);
        }
    };

    Builder(const PartialVoxBaseMulti& measures, const GCloud& cloud, const short* stop, General::Thermometer* progress)
        : m_Measures(measures),
          m_LeafCapacity(std::max<int>(1, measures.maximumCount)),
          m_Points(cloud),
          m_Stop(stop),
          m_Progress(progress, double(cloud.GetNumber())) {}

    std::unique_ptr<VoxOctree3D> Build(const GCloud& cloud, Totals& totals) {
        const std::size_t count = cloud.GetNumber();
        const Records memory(static_cast<Record*>(Malloc(2 * count * sizeof(Record))));
        if (!memory) throw Exception::E_NotEnoughMemory();
        Record* const records = memory.get();
        TBBHelper::ParallelForRange(Indices<std::size_t>(0, count, Grain), [&](const auto& chunk) {
            ThrowIfStopped();
            CloudCursor cursor(cloud, *chunk.begin());
            for (const std::size_t i : chunk) {
                records[i] = cursor.GetGlobalIndex();
                cursor.Increment();
            }
        });
        VoxOctree3D aboveRoot;
        const Cell<3> cell{m_Measures.rootCentre, m_Measures.rootSide / 4};
        BuildNode(aboveRoot.children[0], {records, records + count, count}, {cell, 0, 0}, totals);
        return std::unique_ptr<VoxOctree3D>(std::exchange(aboveRoot.children[0], nullptr));
    }

private:
    struct FreeMemory {
        void operator()(Record* records) const { Free(records); }
    };
    using Records = std::unique_ptr<Record[], FreeMemory>;
    // The records of a node, and as much room for distributing them.
    struct Batch {
        Record* records;
        Record* spare;
        std::size_t count;
    };
    struct Place {
        Cell<3> cell;
        int level;
        int keyLevels;  // the levels below for which the records tell the way
    };
    using Starts = std::array<std::size_t, 513>;  // of the parts in which up to three levels divide a node

    void ThrowIfStopped() const {
        if (m_Stop && std::atomic_ref(const_cast<short&>(*m_Stop)).load(std::memory_order_relaxed) != 0) {
            throw Exception::E_StopParallelLoop();
        }
    }

    bool IsLeaf(std::size_t count, const Cell<3>& cell) const {
        return count <= m_LeafCapacity || !m_Measures.MaySplit(cell.Centre, 4 * cell.Quarter);
    }

    // The node goes to the slot, which is part of the tree already: so nothing is lost when memory runs out.
    void BuildNode(VoxOctree3D*& slot, Batch batch, Place place, Totals& totals) {
        if (IsLeaf(batch.count, place.cell)) return MakeLeaf(slot, batch, place.level, totals);

        const std::size_t leaves = batch.count / m_LeafCapacity;
        if (place.keyLevels == 0) {
            // On a surface there are four times as many leaves a level deeper.
            place.keyLevels = std::min(MostKeyLevels, int(std::bit_width(leaves)) / 2 + 2);
            FindWays(batch, place);
        }
        // One more level at a time while that leaves the parts of a surface some leaves each. With more than 512 parts,
        // the places that are written to would no longer stay in the cache.
        int levels = 1;
        while (levels < 3 && levels < place.keyLevels && leaves >> 2 * levels >= 16) ++levels;
        Starts starts;
        Distribute(batch, NumberBits + 3 * (place.keyLevels - levels), 1 << 3 * levels, starts);
        std::swap(batch.records, batch.spare);

        if (batch.count <= FewPoints) {
            Expand(slot, batch, place, starts.data(), 1 << 3 * levels, totals,
                   [&](VoxOctree3D*& child, const Batch& part, const Place& childPlace) {
                       BuildNode(child, part, childPlace, totals);
                   });
            return;
        }
        struct Task {
            VoxOctree3D** slot;
            Batch batch;
            Place place;
            Totals totals;
        };
        std::vector<Task> tasks;
        Expand(slot, batch, place, starts.data(), 1 << 3 * levels, totals,
               [&](VoxOctree3D*& child, const Batch& part, const Place& childPlace) {
                   tasks.push_back({&child, part, childPlace, {}});
               });
        TBBHelper::ParallelForEach(Indices<std::size_t>(0, tasks.size(), 1), [&](std::size_t i) {
            ThrowIfStopped();
            Task& task = tasks[i];
            BuildNode(*task.slot, task.batch, task.place, task.totals);
            if (task.batch.count <= FewPoints) m_Progress.Progress(double(task.batch.count), ProgressMode::Increment);
        });
        for (const Task& task : tasks) totals += task.totals;
    }

    // Makes the nodes above the parts, and hands each part that isn't empty to onPart.
    template <class OnPart>
    void Expand(VoxOctree3D*& slot, const Batch& batch, const Place& place, const std::size_t* starts, int parts,
                Totals& totals, const OnPart& onPart) {
        const std::size_t first = starts[0], count = starts[parts] - first;
        if (count == 0) return;
        const Batch own{batch.records + first, batch.spare + first, count};
        if (parts == 1) return onPart(slot, own, place);
        if (IsLeaf(count, place.cell)) {
            std::sort(own.records, own.records + count,
                      [](Record a, Record b) { return (a & NumberMask) < (b & NumberMask); });
            return MakeLeaf(slot, own, place.level, totals);
        }
        slot = new VoxOctree3D;
        slot->count = std::uint32_t(count);
        ++totals.inner;
        for (int i = 0; i < 8; ++i) {
            Expand(slot->children[i], batch, {place.cell.Child(i), place.level + 1, place.keyLevels - 1},
                   starts + i * parts / 8, parts / 8, totals, onPart);
        }
    }

    void MakeLeaf(VoxOctree3D*& slot, const Batch& batch, int level, Totals& totals) const {
        slot = new VoxOctree3D;
        slot->PointerTableCreate();
        LeafPoints& points = slot->leaf.points;
        points.Reserve(std::uint32_t(batch.count));
        StoredPoints::Reader read(m_Points);
        for (std::size_t i = 0; i < batch.count; ++i) points.Add(read[batch.records[i] & NumberMask]);
        ++totals.leaves;
        totals.depth = std::max(totals.depth, level);
    }

    // Writes into each record the way that its point takes through the next levels.
    void FindWays(const Batch& batch, const Place& place) const {
        const Cell<3>& cell = place.cell;
        const AxisCuts x(cell.Centre.x, cell.Quarter, place.keyLevels);
        const AxisCuts y(cell.Centre.y, cell.Quarter, place.keyLevels);
        const AxisCuts z(cell.Centre.z, cell.Quarter, place.keyLevels);
        TBBHelper::ParallelForRange(Indices<std::size_t>(0, batch.count, Grain), [&](const auto& chunk) {
            ThrowIfStopped();
            StoredPoints::Reader read(m_Points);
            for (const std::size_t i : chunk) {
                const Record number = batch.records[i] & NumberMask;
                const PointInfo point = read[number];
                const GPointDouble p = point.Subset->GetMatrix() * GPointDouble(*point.Point);
                const Record way = 4 * Spread[x.CellOf(p.x)] + 2 * Spread[y.CellOf(p.y)] + Spread[z.CellOf(p.z)];
                batch.records[i] = way << NumberBits | number;
            }
        });
    }

    // Copies the records to the spare room, ordered by some bits, and those with equal bits as they were.
    void Distribute(const Batch& batch, int shift, int parts, Starts& starts) const {
        const std::size_t chunks = std::clamp<std::size_t>(batch.count / (FewPoints / 2), 1, 64);
        std::array<std::size_t, 512> own;
        std::vector<std::size_t> shared(chunks > 1 ? chunks * parts : 0);
        std::size_t* const places = chunks > 1 ? shared.data() : own.data();  // for each chunk, by part
        const auto partOf = [=](Record record) { return record >> shift & (parts - 1); };
        const auto forEachChunk = [&](const auto& body) {
            if (chunks == 1) return body(places, batch.records, batch.records + batch.count);
            TBBHelper::ParallelForEach(Indices<std::size_t>(0, chunks, 1), [&](std::size_t c) {
                body(places + c * parts, batch.records + batch.count * c / chunks,
                     batch.records + batch.count * (c + 1) / chunks);
            });
        };
        forEachChunk([&](std::size_t* counts, const Record* first, const Record* last) {
            std::fill(counts, counts + parts, 0);
            for (; first != last; ++first) ++counts[partOf(*first)];
        });
        std::size_t place = 0;
        for (int part = 0; part < parts; ++part) {
            starts[part] = place;
            for (std::size_t c = 0; c < chunks; ++c) place += std::exchange(places[c * parts + part], place);
        }
        assert(place == batch.count);
        starts[parts] = place;
        forEachChunk([&](std::size_t* next, const Record* first, const Record* last) {
            for (; first != last; ++first) batch.spare[next[partOf(*first)]++] = *first;
        });
    }

    const PartialVoxBaseMulti& m_Measures;
    const std::size_t m_LeafCapacity;
    const StoredPoints m_Points;
    const short* const m_Stop;
    General::ThermProgress m_Progress;
};

}  // namespace

int CreateOptimStruct::FillCloudOctree(VoxBaseMulti& octree, const GCloud& cloud, const short* stop,
                                       General::Thermometer* thermometer) {
    if (cloud.GetNumber() == 0) return Result::Done;
    try {
        General::Thermometer gauge(1.0, thermometer);
        Builder::Totals totals;
        std::unique_ptr<VoxOctree3D> root = Builder(octree, cloud, stop, &gauge).Build(cloud, totals);
        octree.Empty();
        octree.m_Root = root.release();
        octree.leafCount = totals.leaves;
        octree.internalCount = totals.inner;
        octree.depth = std::uint16_t(totals.depth);
        octree.m_CountsAreValid = true;
        octree.isGrowing = true;
        return Result::Done;
    } catch (const Exception::E_StopParallelLoop&) {
        return Result::Stopped;
    } catch (const Exception::CriticalException&) {
        throw;
    } catch (const std::bad_alloc&) {
        throw;
    } catch (...) {
        HandleException();
        return Result::Failed;
    }
}

}  // namespace kyl::Partition::Octree3D
