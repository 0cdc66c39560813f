// The triangles of the overlapping mesh that the base's border runs through, and what is left of them outside it.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/algo/fusion/stitch/BaseBorder_internal.h"

namespace kyl::Algo::Fusion::Stitch {

struct CutTriangle {
    // A crossing, as this triangle sees it. Going round the triangle, one leaves the base at an entry of the border,
    // and comes under it again at an exit.
    struct Cut {
        int Edge;
        double Along;  // that edge, from 0 to 1
        bool IsEntry;
        std::uint32_t BorderEdge, Crossing;  // its indices in the border
    };

    Triangle* Face;
    std::vector<Cut> Cuts;  // in their order round the triangle, from its first corner
};

std::vector<CutTriangle> GatherCutTriangles(const BaseBorder& border);  // by rising table index

// The parts outside the border, as triangles of base vertices that face like the base. "corners" stand for the cut
// triangle's own. A part is left out when the border breaks off on its outline, or contradicts itself.
using Corners = std::array<MeshVertex*, 3>;
std::vector<Corners> TriangulateOutside(const CutTriangle& cut, const Corners& corners, const BaseBorder& border);

}  // namespace kyl::Algo::Fusion::Stitch
