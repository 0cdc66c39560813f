// The edges of a network as polylines, in the caller's coordinates: those of the network plus a centre.
#pragma once

#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"
#include "kyl/algo/fieldremesher/extraction/Surface_internal.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Algo::FieldRemesher {

struct TracedNetwork {
    std::vector<std::pair<std::uint32_t, std::uint32_t>> Edges;  // each once, the smaller end first; ascending
    std::vector<EdgePieces> Pieces;                              // of each edge
};

TracedNetwork StraightNetwork(const NetworkGraph& graph, const GPointDouble& centre);
// Moves the vertices onto the surface.
TracedNetwork TraceNetwork(NetworkGraph& graph, const GPointDouble& centre, const Surface& surface,
                           Thermometer* progress);

// As IAlgorithm::ExtractEdges tells them.
struct SortedLines {
    Collection::TableSimpleDOf<GMultiLine> Interior, Border, Outer;
};

SortedLines LinesOnMesh(const TracedNetwork& network);  // all but bridges, as interior ones
SortedLines SortAtBorders(const TracedNetwork& network, const MatrixXu& faces, const std::vector<Multiline>& contours);

}  // namespace kyl::Algo::FieldRemesher
