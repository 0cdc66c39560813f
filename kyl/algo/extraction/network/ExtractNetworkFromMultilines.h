// The network that crossing and touching polylines make: its edges from node to node, and on request its nodes and the
// loops around its cells. Four lines across four give 24 edges, 16 nodes and 10 loops: nine cells, and the rim.
//
//     const auto [network, code] = ExtractNetworkFromMultilines::Compute(
//         {.Multilines = lines, .AccuracyIntersection = 0.01, .ComputeLoops = true});
//
// What bounds no cell is dropped: branches that end in the void, closed polylines that meet nothing, and small loops
// that hang on one node (of fewer than six segments, or shorter than some ten of their end segments). Of segments with
// the same two ends, before or after the cuts, one is kept. Other overlaps stay side by side, and may spoil their
// loops.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractNetworkFromMultilines {
    struct Input {
        const std::vector<Data::Line::Multiline>& Multilines;
        // On which they lie. It gives the nodes their normals, and a crossing doesn't count when its two segments lie
        // apart, over triangles that differ by more than 20 degrees. It gets a search octree, if it has none.
        std::optional<Data::Surface::Mesh> Mesh = {};
        // Segments that pass each other so closely cross, and are bent to meet halfway. One that stops short of the
        // other must come within the absolute accuracy. Below 0: that part of the diagonal of all lines. 2e37: a tenth
        // of the shorter segment.
        double AccuracyIntersection = 0.0;
        // Two polylines that meet end to end, and turn by at most 16 degrees there, go on as one, without a node. If
        // they don't turn at all they do so anyway, unless there is a mesh.
        bool MergeOption = false;
        bool ComputeLoops = false;
        bool ComputeSegmentNormals = false;  // with a mesh: the turns between nodes are measured about its normals
        bool ComputeNodes = false;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        // The edges. One that joins the ends of a given polyline runs as that does.
        std::vector<Data::Line::Multiline> Multilines;
        // Indices of edges, in the order of a walk that turns left at each node. A side of an edge belongs to at most
        // one loop. A walk that comes to nodes again more than once, as across a bridge, is no loop.
        // Cells may be missed where they are about as narrow as the gaps between the lines or, without a mesh, where
        // the lines run over sharp creases. There only ComputeSegmentNormals tells cells from rims reliably.
        std::vector<std::vector<std::size_t>> Loops;
        std::vector<std::size_t> NegativeTurnLoops;  // indices of those that turn right on the whole: the rims
        // Where at least two edges meet, and which, in their order around the node.
        std::vector<std::pair<Math::Algebra::GPointDouble, std::vector<std::size_t>>> Nodes;
    };
    enum class ExitCode : std::uint32_t { Success = 0, NoMultiline = 1, ExceptionRaised = 6 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
