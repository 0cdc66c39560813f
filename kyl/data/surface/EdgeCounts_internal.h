// For edits that check their own result.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "kyl/data/surface/MeshCore.h"

namespace kyl::Data::Surface {

struct EdgeCounts {
    explicit EdgeCounts(const MeshCore& mesh) {
        std::vector<std::pair<unsigned, unsigned>> edges;
        for (const Triangle* const t : mesh.Triangles) {
            for (int k = 0; k < 3; ++k) {
                edges.emplace_back(t->Vertex[k]->TableIndex, t->Vertex[Primitive::NextCorner(k)]->TableIndex);
                Free += !t->Neighbor[k];
            }
        }
        std::ranges::sort(edges);
        Doubled = std::ranges::unique(edges).size();
    }

    std::size_t Free = 0;
    std::size_t Doubled = 0;  // that run from one vertex to another as an earlier one does
};

}  // namespace kyl::Data::Surface
