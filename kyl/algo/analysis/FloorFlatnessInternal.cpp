// The points are sorted by the grid node nearest to them, row by row. A cylinder has the radius of one grid step, so
// its points are among those of the 3 by 3 nodes around it: three runs of the sorted list. Only nodes next to points
// are visited, so the cost follows the points and not the area of their box.
#include "kyl/algo/analysis/FloorFlatnessInternal.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <cmath>

#include "kyl/algo/analysis/FloorFlatness_internal.h"
#include "kyl/algo/analysis/LocalPlane_internal.h"
#include "kyl/algo/toolbox/FitToBoundingBox.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/CovarianceAccumulator.h"

namespace kyl::Algo::Analysis::Details {

using Inspection_internal::ValueRange;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

// Larger than the number of any node, since MeasureFlatness refuses grids with that many. It marks
// a point without a reading, and is also the cap of a count in GetNumberOfCylinders.
constexpr std::uint32_t NoNode = std::numeric_limits<std::uint32_t>::max();

// Nodes are numbered row by row.
struct Grid {
    GPointDouble Origin;
    double Step;
    std::uint32_t Columns, Rows;

    GPointDouble PlaceOf(std::uint32_t node) const {
        return Origin + GVector3(node % Columns * Step, node / Columns * Step, 0.0);
    }
    std::uint32_t NodeNearestTo(const GPointDouble& p) const {
        // Adds a half and cuts off, which rounds to the nearest node. No offset is negative, as
        // the origin is the lower corner of the points' box. The bound keeps points beyond the
        // last node in the grid: with step 1 and 7 columns, an offset of 6.9 gives 7.4 and then 6.
        const auto nearest = [&](double offset, std::uint32_t count) {
            return std::uint32_t(std::min(offset / Step + 0.5, count - 1.0));
        };
        return nearest(p.y - Origin.y, Rows) * Columns + nearest(p.x - Origin.x, Columns);
    }
    // Calls visit(first, last) with the nodes of each row of the 3 by 3 around this one; the last is included.
    template <class Visit>
    void ForEachRowAround(std::uint32_t node, const Visit& visit) const {
        const std::uint32_t column = node % Columns, row = node / Columns;
        // The maximum is taken before the subtraction, because 0 - 1 would wrap round in unsigned
        // numbers. At a corner of the grid, 2 by 2 nodes are left.
        const std::uint32_t left = std::max(column, 1u) - 1, right = std::min(column + 1, Columns - 1);
        for (std::uint32_t r = std::max(row, 1u) - 1; r <= std::min(row + 1, Rows - 1); ++r)
            visit(r * Columns + left, r * Columns + right);
    }
};

struct Entry {
    std::uint32_t Node;
    std::size_t Point;
};

// Points that aren't valid get no entry, so they enter no plane and their readings stay empty. The
// stable sort keeps the points of a node in their given order, so the sums for a plane are taken
// in the same order in each run.
std::vector<Entry> SortByNode(std::span<const GPointDouble> points, const Grid& grid) {
    std::vector<Entry> entries;
    entries.reserve(points.size());
    for (std::size_t i = 0; i < points.size(); ++i)
        if (points[i].IsValid()) entries.push_back({grid.NodeNearestTo(points[i]), i});
    std::ranges::stable_sort(entries, {}, &Entry::Node);
    return entries;
}

// Needs sorted entries: points of one node are then neighbours, and its surroundings are added
// only once. Those of different nodes overlap, so duplicates must go, or a cylinder would be laid
// several times.
std::vector<std::uint32_t> NodesNextToPoints(const std::vector<Entry>& entries, const Grid& grid) {
    std::vector<std::uint32_t> nodes;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        if (i > 0 && entries[i].Node == entries[i - 1].Node) continue;
        grid.ForEachRowAround(entries[i].Node, [&](std::uint32_t first, std::uint32_t last) {
            for (std::uint32_t node = first; node <= last; ++node) nodes.push_back(node);
        });
    }
    std::ranges::sort(nodes);
    nodes.erase(std::unique(nodes.begin(), nodes.end()), nodes.end());
    return nodes;
}

// The height of a point over the plane of one cylinder.
struct alignas(8) Reading {
    float Height = 0.0f;
    // With this mark even a height of 0 beats an empty reading: the magnitudes are equal, and any
    // real node is smaller.
    std::uint32_t Node = NoNode;

    // Of equal magnitudes the first cylinder's wins, so the order in which readings come doesn't matter.
    bool Beats(const Reading& other) const {
        const float own = std::abs(Height), others = std::abs(other.Height);
        return own != others ? own > others : Node < other.Node;
    }
};

// Cylinders that overlap may write to one point at the same time. A failed exchange loads the
// current reading into old, and the loop asks again whether the new one still beats it. Relaxed
// order is enough, as no other data depends on seeing a reading.
void KeepLarger(std::atomic<Reading>& kept, const Reading& reading) {
    Reading old = kept.load(std::memory_order_relaxed);
    while (reading.Beats(old) && !kept.compare_exchange_weak(old, reading, std::memory_order_relaxed)) {
    }
}

// Lays a cylinder at each node near points, fits a plane to the points inside, and keeps for each
// point the height of largest magnitude. Readings pile up in the object, so each grid gets a Floor
// of its own.
class Floor {
public:
    Floor(std::span<const GPointDouble> points, const Grid& grid, Rim rim)
        : m_Points(points), m_Grid(grid), m_Rim(rim), m_Entries(SortByNode(points, grid)), m_Readings(points.size()) {}

    // By the cylinders from a column or a row on.
    Flatness Measure(Thermometer* progress, std::uint32_t firstColumn = 0, std::uint32_t firstRow = 0) {
        assert(std::ranges::is_sorted(m_Entries, {}, &Entry::Node));
        std::vector<std::uint32_t> nodes = NodesNextToPoints(m_Entries, m_Grid);
        // Drops the nodes that a smaller grid with the same origin and step has already measured.
        // After 7 by 5 nodes, a grid of 8 by 6 keeps 13: the last column and the last row. With
        // the default zeros nothing is dropped.
        std::erase_if(nodes, [&](std::uint32_t node) {
            return node % m_Grid.Columns < firstColumn && node / m_Grid.Columns < firstRow;
        });
        const auto layRulers = [&](const auto& chunk, ValueRange range) {
            // One buffer for each chunk, emptied for each cylinder, so that threads don't share
            // it.
            std::vector<std::size_t> inside;
            for (const std::uint32_t node : chunk) {
                FindPointsInCylinder(node, inside);
                ReadHeights(node, inside, range);
            }
            return range;
        };
        Flatness flatness;
        flatness.Range = TBBHelper::ParallelReduce(TBBHelper::MakeBlockedRange(nodes, 4), ValueRange(), layRulers,
                                                   ValueRange::Join, progress);
        flatness.Heights.reserve(m_Readings.size());
        for (const Reading reading : m_Readings)
            flatness.Heights.push_back(reading.Node == NoNode ? Flatness::NotMeasured : reading.Height);
        return flatness;
    }

private:
    void FindPointsInCylinder(std::uint32_t node, std::vector<std::size_t>& inside) const {
        const GPointDouble centre = m_Grid.PlaceOf(node);
        // Squares are compared, without a root, and heights play no part: the cylinder is upright
        // and has no ends.
        const double limit = m_Grid.Step * m_Grid.Step;
        inside.clear();
        m_Grid.ForEachRowAround(node, [&](std::uint32_t first, std::uint32_t last) {
            // The nodes from first to last have consecutive numbers, so their points form one run
            // in the sorted entries, and one binary search finds where it begins.
            auto entry = std::ranges::lower_bound(m_Entries, first, {}, &Entry::Node);
            for (; entry != m_Entries.end() && entry->Node <= last; ++entry) {
                const GVector3 way = m_Points[entry->Point] - centre;
                const double square = way.x * way.x + way.y * way.y;
                if (square < limit || (square == limit && m_Rim == Rim::Inside)) inside.push_back(entry->Point);
            }
        });
    }

    void ReadHeights(std::uint32_t node, const std::vector<std::size_t>& inside, ValueRange& range) {
        // Fewer than three points determine no plane. They get no reading here, but may get one
        // from another cylinder.
        if (inside.size() < 3) return;
        CovarianceAccumulator moments;
        moments.Reference = m_Points[inside.front()];
        for (const std::size_t i : inside) moments.Add(m_Points[i], 1.0);
        const GVector3 up = UpwardNormal(moments);
        if (!up.IsValid()) return;
        const GPointDouble centroid = moments.GetCentroid();
        for (const std::size_t i : inside) {
            // Signed: positive above the plane, negative below. The range takes it even if the
            // point keeps a larger one.
            const auto height = float(Dot(m_Points[i] - centroid, up));
            range.Add(height);
            KeepLarger(m_Readings[i], {height, node});
        }
    }

    // Only borrowed: the caller's points must outlive the Floor.
    const std::span<const GPointDouble> m_Points;
    const Grid m_Grid;
    const Rim m_Rim;
    const std::vector<Entry> m_Entries;
    std::vector<std::atomic<Reading>> m_Readings;  // by point
};

}  // namespace

std::pair<std::uint32_t, std::uint32_t> FloorFlatnessInternal::GetNumberOfCylinders(const GBBox& box,
                                                                                    const GVector3& direction,
                                                                                    double spacing) {
    // Written this way round so that NaN is refused, too.
    if (!(spacing > 0.0)) return {0, 0};
    Data::Feature::FPlane plane(GPointDouble(), direction);
    FeatureToolbox::FitToBoundingBox(plane, box, /*recenter=*/true, /*factor=*/1.0, /*minSize=*/0.0);
    // The cap comes before the conversion, since a double too large for 32 bits must not be
    // converted. MeasureFlatness relies on Length running along x and Width along y when the
    // direction is ZDir.
    const auto countAlong = [&](double size) { return std::uint32_t(std::fmin(size / spacing + 1.0, double(NoNode))); };
    return {countAlong(plane.Length), countAlong(plane.Width)};
}

std::optional<Flatness> MeasureFlatness(std::span<const GPointDouble> points, double rulerLength, Rim rim,
                                        Thermometer* progress) {
    GBBox box;
    for (const GPointDouble& p : points)
        if (p.IsValid()) box.Update(p);
    // An infinite step would make the place of node 0 NaN, as 0 times infinity. A ruler of NaN
    // passes through and ends with no columns.
    const double radius = std::min(0.5 * rulerLength, std::numeric_limits<double>::max());
    const auto [columns, rows] = FloorFlatnessInternal::GetNumberOfCylinders(box, GVector3::ZDir, radius);
    // Side by side, cylinders cover all up to the root of 3/4 of their radius, and the last one its own radius around.
    // Where a floor ends farther out, another row of them measures what is left, and nothing else.
    const GVector3 size = box.GetDiagonal();
    // From the last axis to the end of the floor, in radii: a length of 6.9 with radius 1 has 7
    // axes, the last at 6, and 0.9 beyond it.
    const auto lengthBeyond = [&](double length, std::uint32_t count) {
        return count > 0 && count < NoNode ? (length - (count - 1.0) * radius) / radius : 0.0;
    };
    // Midway between two axes, half a radius from each, the cylinders reach out by the root of 1 -
    // 1/4.
    const double x = lengthBeyond(size.x, columns), y = lengthBeyond(size.y, rows), covered = std::sqrt(0.75);
    // If only the corner is bare, a column is enough. There y is at most 0.866 and x above 0.5, so
    // the corner is less than one radius from the new axis in the last row.
    const std::uint32_t moreColumns = columns + (x > covered || std::hypot(x, y) > 1.0),
                        moreRows = rows + (y > covered);
    // Multiplied in 64 bits, as the product could wrap round in 32.
    if (columns == 0 || std::uint64_t(moreColumns) * moreRows >= NoNode) return {};
    const bool isCovered = moreColumns == columns && moreRows == rows;
    ProgressStages stages(progress, {5.0, isCovered ? 0.0 : 1.0});
    Flatness flatness = Floor(points, {box.GetLowerPt(), radius, columns, rows}, rim).Measure(stages.Next());
    if (isCovered) return flatness;
    // These planes are fitted to all points in their cylinders, including those that already have
    // a height.
    const Flatness rest =
        Floor(points, {box.GetLowerPt(), radius, moreColumns, moreRows}, rim).Measure(stages.Next(), columns, rows);
    // Heights of the first grid stay, even where the second found larger ones. For that reason
    // only the heights taken over enter the range, and not the whole range of the rest.
    for (std::size_t i = 0; i < points.size(); ++i) {
        if (flatness.Heights[i] != Flatness::NotMeasured || rest.Heights[i] == Flatness::NotMeasured) continue;
        flatness.Heights[i] = rest.Heights[i];
        flatness.Range.Add(rest.Heights[i]);
    }
    return flatness;
}

}  // namespace kyl::Algo::Analysis::Details
