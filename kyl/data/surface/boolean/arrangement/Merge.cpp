#include "kyl/data/surface/boolean/arrangement/Merge_internal.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <utility>

#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface::Details {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// What is left of the pieces' edges when those of each triangle are merged.
struct Borders {
    struct Joint {                     // at a vertex
        std::uint32_t Count = 0;       // of such edges that end there
        std::array<Vertex, 2> Ends{};  // of the first two
        std::uint32_t Beside = 0;      // a facet there
        bool IsIdle = false;           // there are just two, which continue each other straight on
    };
    std::vector<Joint> Joints;                 // by the indices of vertices
    std::vector<std::array<bool, 3>> IsThere;  // for each edge of each facet

    Borders(const std::vector<Facet>& facets, const Edges& edges, const std::vector<bool>& isOuter,
            const GridSurface& solids)
        : Joints(solids.Vertices.size()), IsThere(facets.size()) {
        for (std::size_t e = 0; e < edges.size(); ++e) {
            const Wing* beside = nullptr;
            ForEachPair(edges[e], isOuter, [&](const Wing& one, const Wing& next) {
                if (facets[one.Owner].Origin != facets[next.Owner].Origin) beside = &one;
            });
            if (!beside) continue;
            for (const Wing& wing : edges[e]) IsThere[wing.Owner][wing.Edge] = true;
            const std::array<Vertex, 3>& corners = facets[beside->Owner].At;
            const Vertex from = corners[beside->Edge], to = corners[(beside->Edge + 1) % 3];
            for (const auto& [at, end] : {std::pair(from, to), std::pair(to, from)}) {
                Joint& joint = Joints[at->Index];
                if (joint.Count < joint.Ends.size()) joint.Ends[joint.Count] = end;
                ++joint.Count;
                joint.Beside = beside->Owner;
            }
        }
        ParallelForEach(Indices(Joints), [&](std::size_t v) {
            if (Joints[v].Count != 2) return;
            const auto& [a, b] = Joints[v].Ends;
            const View& view = solids.Faces[facets[Joints[v].Beside].Origin].Seen;
            Joints[v].IsIdle = view.FindTurn(*a, *solids.Vertices[v], *b) == 0;
        });
    }

    // The end of an edge with all that continue it straight on.
    Vertex FindEnd(Vertex from, Vertex to) const {
        while (Joints[to->Index].IsIdle) {
            const auto& [a, b] = Joints[to->Index].Ends;
            from = std::exchange(to, a == from ? b : a);
        }
        return to;
    }
};

// New triangles for the pieces of one.
std::vector<Facet> MergePieces(std::span<const std::uint32_t> pieces, const std::vector<Facet>& facets,
                               const Borders& borders, const GridSurface& solids) {
    const std::uint32_t origin = facets[pieces[0]].Origin;
    const Face& face = solids.Faces[origin];
    std::vector<FlatLine> lines;
    for (const std::uint32_t i : pieces)
        for (const int k : {0, 1, 2}) {
            const Vertex from = facets[i].At[k];
            const Borders::Joint& joint = borders.Joints[from->Index];
            if (joint.Count == 0 || joint.IsIdle) continue;
            lines.emplace_back(face.Seen, from, from);
            for (const int other : {1, 2}) {
                if (!borders.IsThere[i][other == 1 ? k : (k + 2) % 3]) continue;
                const Vertex end = borders.FindEnd(from, facets[i].At[(k + other) % 3]);
                // It comes up at both ends.
                if (from->Index < end->Index) lines.emplace_back(face.Seen, from, end, 0u);
            }
        }
    std::vector<Facet> merged;
    for (const FlatFilling::Triangle& t : FillAreas(std::move(lines), face.Seen).Triangles) {
        const auto& [a, b, c] = t.At;
        merged.push_back({face.Turn > 0 ? std::array{a, b, c} : std::array{a, c, b}, origin, true});
    }
    return merged;
}

}  // namespace

std::vector<Facet> Merge(const std::vector<Facet>& facets, const Edges& edges, const std::vector<bool>& isOuter,
                         const GridSurface& solids) {
    const Borders borders(facets, edges, isOuter, solids);
    std::vector<Facet> merged;
    std::vector<std::uint32_t> pieces;
    for (std::uint32_t i = 0; i < facets.size(); ++i) {
        if (!isOuter[i]) continue;
        if (facets[i].IsPiece)
            pieces.push_back(i);
        else
            merged.push_back(facets[i]);
    }
    std::ranges::stable_sort(pieces, {}, [&](std::uint32_t i) { return facets[i].Origin; });
    std::vector<std::span<const std::uint32_t>> ofOne;
    for (auto first = pieces.begin(), last = first; first != pieces.end(); first = last) {
        last = std::find_if(first, pieces.end(), [&](auto i) { return facets[i].Origin != facets[*first].Origin; });
        ofOne.emplace_back(first, last);
    }
    std::vector<std::vector<Facet>> fresh(ofOne.size());
    ParallelForEach(Indices<std::size_t>(0, ofOne.size(), 16),
                    [&](std::size_t i) { fresh[i] = MergePieces(ofOne[i], facets, borders, solids); });
    for (const std::vector<Facet>& some : fresh) merged.insert(merged.end(), some.begin(), some.end());
    return merged;
}

}  // namespace kyl::Data::Surface::Details
