// The band of a mesh around the lines of RemeshSharpEdge, and what is to become of its vertices.
#pragma once

#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Polish {

struct SharpEdgeBand {
    struct Move {
        MeshVertex* Vertex;
        GPointDouble Target;
    };
    struct Removal {
        MeshVertex* Vertex;
        std::optional<GPointDouble> Place;  // on a flank, where it would crowd the guide
    };

    std::vector<Multiline> Guides;   // where the edges are to be
    std::vector<Multiline> Borders;  // on the mesh, at the radius from the guides
    double SquareRadius = 0.0;
    double Step = 0.0;  // the longest edge along a guide; 0 without a border

    // Nothing when the mesh or the lines are empty, or the border misses the mesh.
    static std::optional<SharpEdgeBand> Around(const Mesh& mesh, const std::vector<Multiline>& lines,
                                               const GPointDouble& onBorder, Thermometer* progress);

    // The guides with no segment longer than the step. Nothing when that takes too many points.
    std::optional<std::vector<Multiline>> ResampledGuides() const;

    // Both lists are in the order of the table, and no vertex is on both. The mesh should have a search octree.
    struct Fates {
        std::vector<Removal> Removals;
        std::vector<Move> Moves;
    };
    Fates Classify(const Mesh& mesh, Thermometer* progress) const;
};

}  // namespace kyl::Algo::Polish
