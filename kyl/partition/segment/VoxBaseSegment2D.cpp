// Segments are stored as SegmentTree_internal.h says. To build the grid over many, the most crowded cells are halved
// first, until there are enough of them to keep all threads busy; then each is filled by itself. The cells don't depend
// on the number of threads, and neither does the grid.
#include "kyl/partition/segment/VoxBaseSegment2D.h"

#include <algorithm>
#include <array>
#include <utility>

#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/segment/SegmentTree_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Partition::Segment {

using Collection::TableIndexOf;
using Math::Utility::s_AbsoluteAccuracy;
using Octree2D::VoxOctree2D;
using Tree = SegmentTree<2, 3, VoxOctree2D, KylSeg2D>;

namespace {

struct CrowdedCell {
    VoxOctree2D* node;
    Cell<2> cell;
    std::vector<KylSeg2D*> segments;  // that cross it
};

constexpr std::size_t EnoughCells = 96, FewSegments = 200;  // for all cores to stay busy; not worth another cut

// Gives the node a child for each quarter that segments cross, and appends these children.
void Halve(const CrowdedCell& crowded, std::vector<CrowdedCell>& cells) {
    std::vector<std::array<bool, 4>> meets(crowded.segments.size());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(meets), [&](std::size_t s) {
        for (int i = 0; i < 4; ++i) meets[s][i] = Tree::Meets(*crowded.segments[s], crowded.cell.Child(i));
    });
    std::array<std::vector<KylSeg2D*>, 4> quarters;
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<int>(0, 4, 1), [&](int i) {
        for (std::size_t s = 0; s < meets.size(); ++s)
            if (meets[s][i]) quarters[i].push_back(crowded.segments[s]);
    });
    for (int i = 0; i < 4; ++i) {
        if (quarters[i].empty()) continue;
        crowded.node->children[i] = new VoxOctree2D;
        cells.push_back({crowded.node->children[i], crowded.cell.Child(i), std::move(quarters[i])});
    }
}

void AppendSegments(const std::vector<GPointDouble>& points, TableIndexOf<KylSeg2D>& segments) {
    if (points.size() < 2) return;
    std::vector<std::unique_ptr<KylSeg2D>> made(points.size() - 1);
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(made), [&](std::size_t i) {
        const GPointDouble &p = points[i], &q = points[i + 1];
        if (!p.IsValid() || !q.IsValid()) return;
        made[i] = std::make_unique<KylSeg2D>(p, q);
        if (made[i]->Length < s_AbsoluteAccuracy) made[i].reset();
    });
    for (std::unique_ptr<KylSeg2D>& segment : made)
        if (segment) segments.RecordNewElm(segment.release());
}

}  // namespace

void VoxBaseSegment2D::Clear() { delete std::exchange(Root, nullptr); }

void VoxBaseSegment2D::Init(const std::vector<Data::Line::Multiline>& lines, TableIndexOf<KylSeg2D>& segments,
                            Thermometer* progress) {
    Init(DistinctPoints2D(lines), segments, progress);
}

void VoxBaseSegment2D::Init(const std::vector<PolylinePoints>& lines, TableIndexOf<KylSeg2D>& segments,
                            Thermometer* progress) {
    Clear();
    const std::uint32_t countBefore = segments.size();
    for (const PolylinePoints& line : lines) AppendSegments(line.Points, segments);
    if (segments.size() == countBefore) return;

    GPointDouble low, high;
    GPointDouble::BoundingBox_Init(low, high);
    for (const KylSeg2D* segment : segments) {
        segment->P0.BoundingBox_Update(low, high);
        segment->P1.BoundingBox_Update(low, high);
    }
    // A little beside the middle, so that segments of a regular drawing don't run along the borders of cells.
    const double extent = std::max(high.x - low.x, high.y - low.y);
    Centre = (low + high) / 2 + Math::Algebra::GVector3(0.005123456987 * extent, 0.004123456987 * extent, 0.0);
    Side = 1.02 * extent;
    Root = new VoxOctree2D;

    std::vector<CrowdedCell> cells;
    Halve({Root, {Centre, Side / 4}, {segments.begin(), segments.end()}}, cells);
    const auto hasFewer = [](const CrowdedCell& a, const CrowdedCell& b) {
        return a.segments.size() < b.segments.size();
    };
    for (std::size_t made = cells.size(); made < EnoughCells;) {
        const auto largest = std::max_element(cells.begin(), cells.end(), hasFewer);
        if (largest->segments.size() < FewSegments) break;
        const CrowdedCell crowded = std::move(*largest);
        cells.erase(largest);
        const std::size_t left = cells.size();
        Halve(crowded, cells);
        made += cells.size() - left;
    }
    std::stable_sort(cells.rbegin(), cells.rend(), hasFewer);
    Multithread::TBBHelper::ParallelForEach(
        Multithread::TBBHelper::MakeBlockedRange(cells, 1),
        [](const CrowdedCell& crowded) { Tree::InsertAll(crowded.segments, crowded.cell, *crowded.node); }, progress);
}

void VoxBaseSegment2D::Insert(KylSeg2D* seg) {
    Cell<2> cell{Centre, Side / 4};
    Tree::InsertAndGrow(seg, cell, Root);
    Centre = cell.Centre;
    Side = cell.Quarter * 4;
}

int VoxBaseSegment2D::Remove(const KylSeg2D* seg) {
    if (!Root) return 1;
    if (Tree::Remove(seg, {Centre, Side / 4}, Root)) Root = nullptr;
    return 0;
}

void VoxBaseSegment2D::Insert(KylSeg2D* seg, double quarter, const GPointDouble& centre, VoxOctree2D* node) {
    if (seg) Tree::Insert(seg, {centre, quarter}, *node);
}

int VoxBaseSegment2D::Remove(const KylSeg2D* seg, double quarter, const GPointDouble& centre, VoxOctree2D* node) {
    return Tree::Remove(seg, {centre, quarter}, node);
}

}  // namespace kyl::Partition::Segment
