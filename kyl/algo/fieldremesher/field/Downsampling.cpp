// A greedy matching. A link scores by how well the normals at its ends agree, times the ratio of the larger area to the
// smaller: flat places merge before bent ones, and small vertices are soon absorbed, which keeps the levels even.
#include "kyl/algo/fieldremesher/field/Downsampling_internal.h"

#include <cassert>

#include "kyl/algo/fieldremesher/field/ParallelSort_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

// A link from i to j in the fine graph. The higher its order, the sooner it is offered for
// merging.
struct Entry {
    std::uint32_t i, j;
    float order;
};

// Always finite: a score that isn't a number would derail the sort.
float AreaRatio(float a, float b) {
    // Equal areas are handled first because 0 / 0 isn't a number. Areas of 0 and 2 divide to
    // infinity, which is cut to the largest float: infinity times a dot product of 0 would again
    // not be a number.
    return a == b ? 1.0f : std::min(std::numeric_limits<float>::max(), std::max(a, b) / std::min(a, b));
}

std::vector<Entry> BestLinksFirst(const AdjacencyMatrix& adjacency, const MatrixXf& normals, const VectorXf& areas,
                                  bool deterministic, const ProgressSink& progress) {
    std::vector<Entry> entries(adjacency.linkCount());
    ForEachIndex(adjacency.size(), progress, "Downsampling graph (1/6)", [&](std::uint32_t i) {
        // Each vertex fills its own stretch of the entries, so threads never write to the same
        // place.
        std::uint32_t place = adjacency.firstLink(i);
        for (const Link& link : adjacency[i])
            entries[place++] = {i, link.id, dot(normals[i], normals[link.id]) * AreaRatio(areas[i], areas[link.id])};
    });
    const auto report = [&progress] { ReportStart(progress, "Downsampling graph (2/6)"); };
    report();
    sort_records(
        entries, [](const Entry& a, const Entry& b) { return a.order > b.order; }, deterministic, report);
    return entries;
}

// Fills the two maps between the levels, and returns the number of pairs.
std::uint32_t Match(const std::vector<Entry>& entries, std::uint32_t fineCount, CoarseLevel& coarse) {
    VectorXu& parents = coarse.fineToCoarse;
    MatrixXu& children = coarse.coarseToFine;
    parents.assign(fineCount, INVALID);
    children = MatrixXu(2, 0);
    // This stays sequential, as each choice depends on those before it. If the links 0-1, 1-2 and
    // 2-3 come in that order, 0 and 1 become coarse vertex 0, 1-2 is passed over because 1 is
    // taken, and 2 and 3 become coarse vertex 1.
    for (const auto& [i, j, order] : entries) {
        // A link from a vertex to itself would pair it with itself. The second direction of a link
        // already used fails here too, since its ends have parents.
        if (i == j || parents[i] != INVALID || parents[j] != INVALID) continue;
        parents[i] = parents[j] = children.cols();
        children.appendCol({i, j});
    }
    // Pairs fill the columns below this number and single vertices those from it on.
    // downsample_graph relies on that split.
    const std::uint32_t pairCount = children.cols();
    for (std::uint32_t i = 0; i < fineCount; ++i) {
        if (parents[i] != INVALID) continue;
        parents[i] = children.cols();
        children.appendCol({i, INVALID});
    }
    children.shrinkToFit();
    return pairCount;
}

// The links of a coarse vertex, from those of its children.
void GatherRow(const AdjacencyMatrix& fine, const CoarseLevel& coarse, std::uint32_t k, std::vector<Link>& row) {
    row.clear();
    for (const std::uint32_t child : coarse.coarseToFine.col(k)) {
        if (child == INVALID) continue;
        // Links between the two children would lead from k to itself and are dropped.
        for (const Link& link : fine[child])
            if (const std::uint32_t id = coarse.fineToCoarse[link.id]; id != k) row.push_back({id, link.weight});
    }
    std::ranges::sort(row, {}, &Link::id);
    // Merges in place, which is sound because count never passes the link being read. Links to 5,
    // 5 and 7 with weights 1, 2 and 1 become 5 with weight 3 and 7 with weight 1.
    std::size_t count = 0;
    for (const Link& link : row) {
        if (count > 0 && row[count - 1].id == link.id)
            row[count - 1].weight += link.weight;
        else
            row[count++] = link;
    }
    row.resize(count);
}

AdjacencyMatrix LinkCoarseVertices(const AdjacencyMatrix& fine, const CoarseLevel& coarse,
                                   const ProgressSink& progress) {
    // Every row is gathered twice, first for its size and then for its links, because the matrix
    // needs all sizes before it can be laid out. This spares keeping all rows in memory between
    // the passes.
    VectorXu sizes(coarse.coarseToFine.cols());
    const auto forEachRow = [&](const char* message, const auto& use) {
        ForEachChunk(sizes.size(), progress, message, [&](std::uint32_t begin, std::uint32_t end) {
            std::vector<Link> row;
            for (std::uint32_t k = begin; k < end; ++k) {
                GatherRow(fine, coarse, k, row);
                use(k, row);
            }
        });
    };
    forEachRow("Downsampling graph (5/6)",
               [&](std::uint32_t k, const auto& row) { sizes[k] = std::uint32_t(row.size()); });
    AdjacencyMatrix adjacency(sizes);
    forEachRow("Downsampling graph (6/6)", [&](std::uint32_t k, const auto& row) {
        // Holds because GatherRow depends only on the fine graph and the two maps, which don't
        // change between the passes.
        assert(row.size() == adjacency[k].size());
        std::ranges::copy(row, adjacency[k].begin());
    });
    return adjacency;
}

}  // namespace

CoarseLevel downsample_graph(const AdjacencyMatrix& adjacency, const MatrixXf& positions, const MatrixXf& normals,
                             const VectorXf& areas, bool deterministic, const ProgressSink& progress) {
    const LoggedStep step("  Collapsing .. ");
    CoarseLevel coarse;
    // The matching must come first: it decides how many coarse vertices there are and which fine
    // ones each stands for.
    const std::uint32_t pairCount =
        Match(BestLinksFirst(adjacency, normals, areas, deterministic, progress), adjacency.size(), coarse);
    const std::uint32_t count = coarse.coarseToFine.cols();

    coarse.positions.resize(count);
    coarse.normals.resize(count);
    coarse.areas.resize(count);
    ForEachIndex(pairCount, progress, "Downsampling graph (3/6)", [&](std::uint32_t k) {
        const std::uint32_t i = coarse.coarseToFine(0, k), j = coarse.coarseToFine(1, k);
        const float area = areas[i] + areas[j];
        // The mean is weighted by area: areas 1 and 3 at x = 0 and x = 4 give 12 / 4 = 3. When the
        // areas nearly vanish, the midpoint avoids the division.
        coarse.positions[k] = area > SmallestDivisor ? (areas[i] * positions[i] + areas[j] * positions[j]) / area
                                                     : (positions[i] + positions[j]) * 0.5f;
        // Opposite normals of equal weight cancel out and leave no direction, hence the fallback.
        coarse.normals[k] = (areas[i] * normals[i] + areas[j] * normals[j]).normalizedOr(FallbackNormal);
        // Areas are added, so the total is kept from level to level, apart from rounding.
        coarse.areas[k] = area;
    });
    // A vertex without a partner passes to the coarse level unchanged. Its second child is INVALID
    // and must not be used as an index.
    ForEachIndex(count - pairCount, progress, "Downsampling graph (4/6)", [&](std::uint32_t single) {
        const std::uint32_t k = pairCount + single, i = coarse.coarseToFine(0, k);
        coarse.positions[k] = positions[i];
        coarse.normals[k] = normals[i];
        coarse.areas[k] = areas[i];
    });

    coarse.adjacency = LinkCoarseVertices(adjacency, coarse, progress);
    step.Done("{} -> {} vertices, ", adjacency.size(), count);
    return coarse;
}

}  // namespace kyl::Algo::FieldRemesher
