// Each vertex and each edge is laid on the mesh by itself. At the borders, the faces then tell what an edge is:
// interior if one of its faces lies wholly on the mesh, and of no interest if none of them touches it.
#include <algorithm>
#include <cassert>
#include <map>

#include "kyl/algo/fieldremesher/Algorithm_internal.h"
#include "kyl/algo/fieldremesher/extraction/NetworkLines_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using Edge = std::pair<std::uint32_t, std::uint32_t>;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

constexpr std::size_t Grain = 64;  // a vertex or an edge takes many microseconds

// The smaller end comes first, so that two faces name their common edge alike: a side from 7 to 3
// and one from 3 to 7 both arrive as (3, 7). A side whose two ends are the same vertex is passed
// over.
template <class Visit>
void ForEachSide(const MatrixXu& F, std::uint32_t f, const Visit& visit) {
    for (std::uint32_t e = F.rows() * f; e < F.rows() * f + side_count(F, f); ++e)
        if (const std::uint32_t a = F.from(e), b = F.to(e); a != b) visit(Edge(std::minmax(a, b)));
}

// Sorting brings the copies that neighbouring faces give side by side, where unique can drop them,
// and it leaves the order that the binary search in ForEachFace needs. Pieces gets its full size
// here, so that the parallel loop of TraceNetwork only fills slots and never resizes.
TracedNetwork WithoutPieces(const MatrixXu& F) {
    TracedNetwork network;
    for (std::uint32_t f = 0; f < F.cols(); ++f) ForEachSide(F, f, [&](Edge edge) { network.Edges.push_back(edge); });
    std::ranges::sort(network.Edges);
    network.Edges.erase(std::ranges::unique(network.Edges).begin(), network.Edges.end());
    network.Pieces.resize(network.Edges.size());
    return network;
}

// Calls visit with the numbers of the edges around each face. A fan is one face.
template <class Visit>
void ForEachFace(const TracedNetwork& network, const MatrixXu& F, const Visit& visit) {
    // The columns of a fan needn't follow each other, so their sides are gathered here and visited
    // only after the last column.
    std::map<std::uint32_t, VectorXu> fans;  // by their centres
    for (std::uint32_t f = 0; f < F.cols(); ++f) {
        VectorXu quad;
        VectorXu& sides = is_fan_column(F, f) ? fans[F(2, f)] : quad;
        ForEachSide(F, f, [&](Edge edge) {
            // The search is right only if the network was built from these same faces: for an edge
            // that isn't in the list, it would give the number of another one.
            sides.push_back(std::uint32_t(std::ranges::lower_bound(network.Edges, edge) - network.Edges.begin()));
            assert(std::ranges::binary_search(network.Edges, edge));
        });
        // Still empty for a column of a fan, whose sides went into the map.
        if (!quad.empty()) visit(quad);
    }
    for (const auto& [centre, sides] : fans) visit(sides);
}

void AddLine(Collection::TableSimpleDOf<GMultiLine>& lines, const EdgePiece& piece) {
    if (piece.Points.size() >= 2) lines.Add(new GMultiLine(piece.Points));
}

// The pieces of an edge that are at or beyond a border. Gives the first of them if the edge is all bridges.
const EdgePiece* SortLeavingPieces(const EdgePieces& pieces, SortedLines& lines) {
    // A piece with fewer than two points can't be drawn. It counts as a bridge, so that it alone
    // doesn't make an edge touch the mesh.
    const auto isBridge = [](const EdgePiece& piece) {
        return piece.Points.size() < 2 || piece.Kind == EdgePieceKind::Bridge;
    };
    if (std::ranges::all_of(pieces, isBridge)) {
        const auto first =
            std::ranges::find_if(pieces, [](const EdgePiece& piece) { return piece.Points.size() >= 2; });
        // Points into the network's own pieces, so the network must stay unchanged while the
        // pointer is in use. An edge without any pieces also comes here and gives null.
        return first != pieces.end() ? &*first : nullptr;
    }
    EdgePieces leaving;
    // A piece that runs to the border is listed twice: by itself among the border lines, and as a
    // part of what leaves the mesh.
    for (const EdgePiece& piece : pieces) {
        if (piece.Kind == EdgePieceKind::ToBorder) AddLine(lines.Border, piece);
        if (piece.Kind != EdgePieceKind::OnMesh && piece.Points.size() >= 2) leaving.push_back(piece);
    }
    if (leaving.empty()) return nullptr;
    // The leaving pieces become an outer line only if they join into a single polyline. An edge
    // that leaves in two separate places adds none.
    if (std::vector<Multiline> merged = Merged(leaving); merged.size() == 1)
        lines.Outer.Add(new GMultiLine(std::move(merged.front().Convert())));
    return nullptr;
}

}  // namespace

TracedNetwork StraightNetwork(const NetworkGraph& graph, const GPointDouble& centre) {
    TracedNetwork network = WithoutPieces(graph.F);
    for (std::size_t e = 0; e < network.Edges.size(); ++e) {
        const GPointDouble a = centre + ToDouble(graph.O[network.Edges[e].first]);
        const GPointDouble b = centre + ToDouble(graph.O[network.Edges[e].second]);
        // An edge too short to draw keeps its slot with no pieces, so that the numbers of Edges
        // and Pieces still match.
        if ((a - b).SquareLength() > Math::Utility::s_AbsoluteAccuracySquare)
            network.Pieces[e] = {{{a, b}, EdgePieceKind::OnMesh}};
    }
    return network;
}

// Works in two passes, since an edge needs the final places of both its ends. The first finds a
// place for each vertex and, where there is one, the curve it snaps to; the second traces the
// edges between these places and reads only the normals from the graph.
TracedNetwork TraceNetwork(NetworkGraph& graph, const GPointDouble& centre, const Surface& surface,
                           Thermometer* progress) {
    // The ends stay in double precision: rounded like the graph, they would lie beside a large mesh.
    std::vector<EdgeEnd> ends(graph.O.size());
    std::vector<const Multiline*> curves(graph.O.size());
    const auto anchor = [&](std::size_t v) {
        ends[v] = AnchorVertex(surface, centre + ToDouble(graph.O[v]), ToDouble(graph.N[v]));
        if (const auto snapped = surface.Curves.empty() ? std::nullopt : SnapVertexToCurve(surface, ends[v].Point)) {
            ends[v] = snapped->Place;
            curves[v] = snapped->Curve;
        }
    };
    StopGauge onlyForStop(progress);
    ParallelForEach(Indices(0, ends.size(), Grain), anchor, &onlyForStop);
    // A vertex that found no anchor keeps its old place in the graph.
    for (std::size_t v = 0; v < ends.size(); ++v)
        if (ends[v].Anchor) graph.O[v] = ToFloat(ends[v].Point - centre);

    TracedNetwork network = WithoutPieces(graph.F);
    const auto trace = [&](std::size_t e) {
        const auto [a, b] = network.Edges[e];
        EdgePieces& pieces = network.Pieces[e];
        pieces = TraceEdge(surface, ends[a], ends[b], ToDouble((graph.N[a] + graph.N[b]).normalized()));
        // Only an edge whose ends snapped to the very same curve may follow it, hence the
        // comparison of pointers. If FollowCurve gives nothing, the traced pieces stay as they
        // are.
        if (pieces.empty() || !curves[a] || curves[a] != curves[b]) return;
        if (auto stretch = FollowCurve(surface, pieces, *curves[a])) pieces = {std::move(*stretch)};
    };
    ParallelForEach(Indices(0, network.Edges.size(), Grain), trace, progress);
    return network;
}

SortedLines LinesOnMesh(const TracedNetwork& network) {
    SortedLines lines;
    for (const EdgePieces& pieces : network.Pieces)
        for (const EdgePiece& piece : pieces)
            if (piece.Kind != EdgePieceKind::Bridge) AddLine(lines.Interior, piece);
    return lines;
}

// Goes from edges to faces and back. SortLeavingPieces first files what leaves the mesh and picks
// out the edges that are all bridges; then the faces mark their edges; and the last two loops file
// the remaining edges by these marks.
SortedLines SortAtBorders(const TracedNetwork& network, const MatrixXu& faces, const std::vector<Multiline>& contours) {
    SortedLines lines;
    for (const Multiline& contour : contours) lines.Border.Add(new GMultiLine(contour.Convert()));
    const std::size_t count = network.Edges.size();
    std::vector<const EdgePiece*> bridges(count);
    for (std::size_t e = 0; e < count; ++e) bridges[e] = SortLeavingPieces(network.Pieces[e], lines);

    const auto isBridge = [&](std::uint32_t e) { return bridges[e] != nullptr; };
    // The first piece decides.
    const auto isOnMesh = [&](std::uint32_t e) {
        return !network.Pieces[e].empty() && network.Pieces[e].front().Kind == EdgePieceKind::OnMesh;
    };
    Flags isInterior(count), isOfFaceNearMesh(count);
    ForEachFace(network, faces, [&](const VectorXu& sides) {
        const bool liesOnMesh = std::ranges::all_of(sides, isOnMesh), isNear = !std::ranges::all_of(sides, isBridge);
        // One face is enough to set a mark, and no other face can clear it. So an edge between a
        // face that lies wholly on the mesh and one that leaves it is interior.
        for (const std::uint32_t e : sides) {
            isInterior[e] |= liesOnMesh;
            isOfFaceNearMesh[e] |= isNear;
        }
    });

    // These edges weren't filed by SortLeavingPieces. One that lies only between faces made of
    // bridges is left out altogether.
    for (std::uint32_t e = 0; e < count; ++e)
        if (isBridge(e) && isOfFaceNearMesh[e]) AddLine(lines.Outer, *bridges[e]);
    for (std::uint32_t e = 0; e < count; ++e) {
        if (isInterior[e]) {
            AddLine(lines.Interior, network.Pieces[e].front());
        } else if (isOnMesh(e)) {
            // The edge is on the mesh, but each face beside it has a side that isn't. It bounds
            // both regions, so each list gets a line of its own.
            AddLine(lines.Border, network.Pieces[e].front());
            AddLine(lines.Outer, network.Pieces[e].front());
        }
    }
    return lines;
}

}  // namespace kyl::Algo::FieldRemesher
