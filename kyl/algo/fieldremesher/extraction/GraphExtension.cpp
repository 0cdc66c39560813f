// An advancing front, which runs along the border with the faces to its left. Each vertex on it lacks some faces to be
// surrounded: a convex corner three, a vertex on a straight stretch two, a notch one. A strip is begun by laying a
// quadrilateral against one edge. That makes notches on both sides of it, closing these makes the next ones, and so the
// strip runs around the border until it meets a corner, or itself. Faces are only laid against fixed vertices, which
// keeps the ring one face wide.
//
// All this is topology. The new vertices get their places at the end, by continuing the lines that lead to them.
#include <cassert>
#include <numbers>
#include <stdexcept>
#include <unordered_map>

#include "kyl/algo/fieldremesher/extraction/GraphExtension_internal.h"
#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::FieldRemesher {
namespace {

enum class Kind {
    Corner,
    Straight,
    Blocked,  // straight, but with no edge inwards whose line could be continued
    Notch,
    Finished,
};

struct BorderNode {
    std::uint32_t incoming, outgoing;  // the directed edges of the front at the vertex
    Kind kind;
};

// The notches in a row, against the direction of the front, and if it is open the vertex beyond each end.
struct Chain {
    VectorXu vertices;
    bool isClosed = false;
};

float DegreesBetween(const Vector3f& a, const Vector3f& b) {
    return float(fast_acos(dot(a, b)) * 180.0f / std::numbers::pi);
}

class NetworkGraphExtentAlgorithm {
public:
    NetworkGraphExtentAlgorithm(NetworkGraph& graph, double maxReach2)
        : m_Graph(graph), F(graph.F), O(graph.O), N(graph.N), m_MaxReach2(maxReach2) {}

    bool Init();
    void Run();

private:
    // ---- Walks around a vertex, which skip the spokes of fans
    VectorXu EdgesAround(std::uint32_t v, std::uint32_t first) const;
    VectorXu NeighborsAround(std::uint32_t v, std::uint32_t first) const;
    std::uint32_t OtherEnd(std::uint32_t e, std::uint32_t v) const { return F.from(e) == v ? F.to(e) : F.from(e); }
    Vector3f TangentFrom(std::uint32_t a, std::uint32_t b) const { return tangential(O[b] - O[a], N[a]).normalized(); }

    // ---- The front
    Kind Classify(std::uint32_t v, const VectorXu& edges) const;
    void SetKind(std::uint32_t v, Kind kind);
    void AddCorner(std::uint32_t v, std::uint32_t incoming, std::uint32_t outgoing);
    void GiveFace(std::uint32_t v);
    std::uint32_t Successor(std::uint32_t v) const;
    std::uint32_t Predecessor(std::uint32_t v) const;
    void ApplyStripRule(std::uint32_t v);
    void ApplyNotchRule(std::uint32_t v);
    std::optional<Chain> CollectChain(std::uint32_t v) const;
    void CloseChain(const Chain& chain, const VectorXu& sides);
    void CloseAroundMiddle(const Chain& chain);

    // ---- Faces
    std::uint32_t AddVertex();
    VectorXu MakeFace(const VectorXu& corners);
    void MakeOpposite(std::uint32_t a, std::uint32_t b);

    // ---- Places
    void PlaceNewVertices();
    bool AssignVertexPosition(std::uint32_t v);
    std::uint32_t VertexBehind(std::uint32_t w, const VectorXu& neighbours) const;
    bool CompleteByParallelogram(std::uint32_t v, const Flags& isPlaced);
    bool PlaceAmidNeighbors(std::uint32_t v, const Flags& isPlaced);

    NetworkGraph& m_Graph;
    MatrixXu& F;
    MatrixXf &O, &N;
    const double m_MaxReach2;
    VectorXu m_Opposites;
    std::uint32_t m_InitialVertexCount = 0;
    Flags m_IsFixed;  // the vertices that were there, and those pinned in the middle of notches
    VertexSet m_BlockedVertices;
    std::unordered_map<std::uint32_t, BorderNode> m_BorderNodes;
    VertexSet m_StripQueue, m_NotchQueue;
    std::vector<std::pair<std::uint32_t, VectorXu>> m_CenterFaces;  // the centre of each new fan, and its ring
};

// ---- Walks

// One directed edge for each edge at v, from "first" on: counter-clockwise if that leaves v, clockwise if it ends
// there. A walk that meets the border ends with the edge there, which runs the other way.
VectorXu NetworkGraphExtentAlgorithm::EdgesAround(std::uint32_t v, std::uint32_t first) const {
    const bool leaves = F.from(first) == v;
    VectorXu edges;
    std::uint32_t e = first;
    do {
        if (e % 4 < side_count(F, e / 4)) edges.push_back(e);
        const std::uint32_t beside = leaves ? F.prev(e) : F.next(e);
        e = m_Opposites[beside];
        if (e == INVALID) edges.push_back(beside);
    } while (e != INVALID && e != first);
    return edges;
}

VectorXu NetworkGraphExtentAlgorithm::NeighborsAround(std::uint32_t v, std::uint32_t first) const {
    VectorXu neighbours = EdgesAround(v, first);
    for (std::uint32_t& entry : neighbours) entry = OtherEnd(entry, v);
    return neighbours;
}

// ---- The front

// The edges are those around v, from the outgoing to the incoming one.
Kind NetworkGraphExtentAlgorithm::Classify(std::uint32_t v, const VectorXu& edges) const {
    constexpr float Tolerance = 35.0f;  // in degrees
    const Vector3f back = TangentFrom(v, F.from(edges.back())), ahead = TangentFrom(v, F.to(edges.front()));
    const bool isConvex = dot(cross(back, ahead), N[v]) <= 0.0f;
    const float angle = DegreesBetween(back, ahead);
    const bool isStraight = std::abs(angle - 180.0f) < Tolerance;

    const std::size_t innerEdges = edges.size() - 2;
    if (innerEdges == 0) return isConvex && !isStraight ? Kind::Corner : Kind::Blocked;
    if (innerEdges > 1) return isStraight ? Kind::Straight : Kind::Notch;
    if (std::abs(angle - 90.0f) < Tolerance) return isConvex ? Kind::Corner : Kind::Notch;
    const float innerAngle = DegreesBetween(back, TangentFrom(v, F.to(edges[1])));
    return std::abs(innerAngle - 90.0f) > Tolerance ? Kind::Blocked : Kind::Straight;
}

bool NetworkGraphExtentAlgorithm::Init() {
    if (F.rows() != 4) return false;
    DirectedEdges edges = build_directed_edges(F, O);
    if (std::ranges::count(edges.nonManifold, 0) != std::ssize(O)) return false;
    m_Opposites = std::move(edges.edgeToOpposite);
    m_InitialVertexCount = std::uint32_t(O.size());
    m_IsFixed.assign(O.size(), true);

    for (std::uint32_t e = 0; e < F.size(); ++e) {
        const std::uint32_t v = F.from(e);
        if (e % 4 >= side_count(F, e / 4) || m_Opposites[e] != INVALID) continue;
        if (!edges.boundary[v] || m_BorderNodes.contains(v)) continue;
        const VectorXu around = EdgesAround(v, e);
        m_BorderNodes[v] = {around.back(), around.front(), Kind::Finished};
        SetKind(v, Classify(v, around));
    }
    return true;
}

// Puts the vertex into the queue of its kind. Corners wait in none, until a strip reaches them.
void NetworkGraphExtentAlgorithm::SetKind(std::uint32_t v, Kind kind) {
    m_BorderNodes.at(v).kind = kind;
    m_StripQueue.erase(v);
    m_NotchQueue.erase(v);
    if (kind == Kind::Blocked) m_BlockedVertices.insert(v);
    if (kind == Kind::Straight || kind == Kind::Blocked) m_StripQueue.insert(v);
    if (kind == Kind::Notch) m_NotchQueue.insert(v);
}

void NetworkGraphExtentAlgorithm::AddCorner(std::uint32_t v, std::uint32_t incoming, std::uint32_t outgoing) {
    m_BorderNodes[v] = {incoming, outgoing, Kind::Corner};
}

// A vertex that stays on the front now lacks one face less.
void NetworkGraphExtentAlgorithm::GiveFace(std::uint32_t v) {
    const Kind kind = m_BorderNodes.at(v).kind;
    if (kind != Kind::Finished) SetKind(v, kind == Kind::Corner ? Kind::Straight : Kind::Notch);
}

// INVALID where the front can't be followed: of two stretches that touch at a vertex, its node knows only one.
std::uint32_t NetworkGraphExtentAlgorithm::Successor(std::uint32_t v) const {
    const std::uint32_t e = m_BorderNodes.at(v).outgoing;
    const auto next = m_BorderNodes.find(F.to(e));
    return next != m_BorderNodes.end() && next->second.incoming == e ? next->first : INVALID;
}

std::uint32_t NetworkGraphExtentAlgorithm::Predecessor(std::uint32_t v) const {
    const std::uint32_t e = m_BorderNodes.at(v).incoming;
    const auto previous = m_BorderNodes.find(F.from(e));
    return previous != m_BorderNodes.end() && previous->second.outgoing == e ? previous->first : INVALID;
}

// Lays a quadrilateral against the edge that leaves v.
void NetworkGraphExtentAlgorithm::ApplyStripRule(std::uint32_t v) {
    m_StripQueue.erase(v);
    const std::uint32_t w = Successor(v);
    if (w == INVALID || (!m_IsFixed[v] && !m_IsFixed[w])) return;

    const std::uint32_t x = AddVertex(), y = AddVertex();
    const VectorXu sides = MakeFace({w, v, x, y});
    MakeOpposite(sides[0], m_BorderNodes.at(v).outgoing);
    AddCorner(x, sides[1], sides[2]);
    AddCorner(y, sides[2], sides[3]);
    m_BorderNodes.at(v).outgoing = sides[1];
    m_BorderNodes.at(w).incoming = sides[3];
    GiveFace(v);
    GiveFace(w);
}

std::optional<Chain> NetworkGraphExtentAlgorithm::CollectChain(std::uint32_t v) const {
    const auto isNotch = [&](std::uint32_t w) { return m_BorderNodes.at(w).kind == Kind::Notch; };
    std::uint32_t first = v;
    do {
        first = Successor(first);
        if (first == INVALID) return {};
    } while (first != v && isNotch(first));

    Chain chain{{first}};
    do {
        const std::uint32_t next = Predecessor(chain.vertices.back());
        if (next == INVALID) return {};
        chain.isClosed = next == first;
        if (!chain.isClosed) chain.vertices.push_back(next);
    } while (!chain.isClosed && isNotch(chain.vertices.back()));
    return chain;
}

// Closes the notch at v, and those next to it, with one face.
void NetworkGraphExtentAlgorithm::ApplyNotchRule(std::uint32_t v) {
    const std::optional<Chain> chain = CollectChain(v);
    if (!chain || std::ranges::none_of(chain->vertices, [&](std::uint32_t w) { return m_IsFixed[w]; }))
        return SetKind(v, Kind::Finished);

    const VectorXu& c = chain->vertices;
    if (chain->isClosed) {
        const VectorXu sides = c.size() > 2 ? MakeFace(c) : VectorXu();
        for (std::size_t i = 0; i < sides.size(); ++i) MakeOpposite(m_BorderNodes.at(c[i]).incoming, sides[i]);
        for (const std::uint32_t w : c) SetKind(w, Kind::Finished);
    } else if (c.size() == 3) {
        const std::uint32_t fourth = AddVertex();
        const VectorXu sides = MakeFace({c[0], c[1], c[2], fourth});
        AddCorner(fourth, sides[2], sides[3]);
        CloseChain(*chain, sides);
    } else if (c.size() == 4 && m_IsFixed[c[0]] && m_IsFixed[c[3]] && (O[c[0]] - O[c[3]]).squaredNorm() > m_MaxReach2) {
        CloseAroundMiddle(*chain);
    } else {
        CloseChain(*chain, MakeFace(c));
    }
}

// Of an open chain. The new sides begin with those against its edges; the others become the front.
void NetworkGraphExtentAlgorithm::CloseChain(const Chain& chain, const VectorXu& sides) {
    const VectorXu& c = chain.vertices;
    const std::size_t last = c.size() - 1;
    for (std::size_t i = 0; i < last; ++i) MakeOpposite(m_BorderNodes.at(c[i]).incoming, sides[i]);
    for (std::size_t i = 1; i < last; ++i) SetKind(c[i], Kind::Finished);
    m_BorderNodes.at(c.front()).incoming = sides.back();
    m_BorderNodes.at(c.back()).outgoing = sides[last];
    GiveFace(c.front());
    GiveFace(c.back());
}

// With three triangles, which meet in the middle of the opening.
void NetworkGraphExtentAlgorithm::CloseAroundMiddle(const Chain& chain) {
    const VectorXu& c = chain.vertices;
    const std::uint32_t middle = AddVertex();
    O[middle] = (O[c[0]] + O[c[3]]) * 0.5f;
    N[middle] = (N[c[0]] + N[c[3]]) * 0.5f;
    m_IsFixed[middle] = true;
    const VectorXu first = MakeFace({c[0], c[1], middle}), second = MakeFace({c[1], c[2], middle}),
                   third = MakeFace({c[2], c[3], middle});
    MakeOpposite(first[1], second[2]);
    MakeOpposite(second[1], third[2]);
    AddCorner(middle, third[1], first[2]);
    CloseChain(chain, {first[0], second[0], third[0], third[1], first[2]});
}

void NetworkGraphExtentAlgorithm::Run() {
    // Each vertex of the border brings a few faces; only pinned vertices could keep the front going.
    for (std::size_t stepsLeft = 100 * m_BorderNodes.size(); !m_NotchQueue.empty() || !m_StripQueue.empty();) {
        if (stepsLeft-- == 0) throw std::runtime_error("The extension of the network doesn't come to an end");
        if (!m_NotchQueue.empty())
            ApplyNotchRule(*m_NotchQueue.begin());
        else
            ApplyStripRule(*m_StripQueue.begin());
    }
    PlaceNewVertices();
    for (std::uint32_t f = std::uint32_t(m_Graph.Nf.size()); f < F.cols(); ++f)
        m_Graph.Nf.push_back(fitted_normal(m_Graph, F.col(f)));
    m_Graph.IsExtended = true;
}

// ---- Faces

std::uint32_t NetworkGraphExtentAlgorithm::AddVertex() {
    m_IsFixed.push_back(false);
    return m_Graph.AddVertex({}, {});
}

// A quadrilateral, or else a fan. Gives the directed edge of each side.
VectorXu NetworkGraphExtentAlgorithm::MakeFace(const VectorXu& corners) {
    const std::uint32_t first = F.size();
    if (corners.size() == 4) {
        F.appendCol({corners[0], corners[1], corners[2], corners[3]});
        m_Opposites.resize(F.size(), INVALID);
        return {first, first + 1, first + 2, first + 3};
    }
    const std::size_t n = corners.size();
    const std::uint32_t centre = AddVertex();
    m_CenterFaces.emplace_back(centre, corners);
    VectorXu sides;
    for (std::size_t i = 0; i < n; ++i) {
        sides.push_back(F.size());
        F.appendCol({corners[i], corners[(i + 1) % n], centre, centre});
    }
    m_Opposites.resize(F.size(), INVALID);
    for (std::size_t i = 0; i < n; ++i) MakeOpposite(sides[i] + 1, sides[(i + 1) % n] + 3);
    return sides;
}

void NetworkGraphExtentAlgorithm::MakeOpposite(std::uint32_t a, std::uint32_t b) {
    assert(F.from(a) == F.to(b) && F.to(a) == F.from(b));
    if (m_Opposites[a] != INVALID || m_Opposites[b] != INVALID) return;
    m_Opposites[a] = b;
    m_Opposites[b] = a;
}

// ---- Places

// The neighbour of w on the line that comes from the first one. Among many, it is the one most square to the border.
std::uint32_t NetworkGraphExtentAlgorithm::VertexBehind(std::uint32_t w, const VectorXu& neighbours) const {
    if (neighbours.size() < 4) return INVALID;
    const Vector3f border = TangentFrom(w, m_IsFixed[neighbours[1]] ? neighbours[1] : neighbours.back());
    std::uint32_t best = INVALID;
    float bestDeviation = 180.0f;
    for (std::size_t i = 2; i + 1 < neighbours.size(); ++i) {
        if (!m_IsFixed[neighbours[i]]) continue;
        const float deviation = std::abs(DegreesBetween(border, TangentFrom(w, neighbours[i])) - 90.0f);
        if (deviation < bestDeviation) best = neighbours[i], bestDeviation = deviation;
    }
    return best;
}

// By continuing the lines through its fixed neighbours. False if there is none.
bool NetworkGraphExtentAlgorithm::AssignVertexPosition(std::uint32_t v) {
    constexpr float Shortening = 0.9f;  // of the lines that go on: each new row of cells is narrower than the last
    constexpr float Bending = 1.5f;     // 1 would continue in the tangent plane, 2 along the circle
    Vector3f positionSum, normalSum;
    int count = 0;
    for (const std::uint32_t e : EdgesAround(v, m_BorderNodes.at(v).outgoing)) {
        const std::uint32_t w = OtherEnd(e, v);
        if (!m_IsFixed[w]) continue;
        const Vector3f n = N[w];
        const auto beyond = [&](const Vector3f& edge, const Vector3f& direction) {
            return O[w] + direction.normalized() * (Shortening * edge.norm());
        };
        const VectorXu neighbours = NeighborsAround(w, e);
        if (m_BlockedVertices.contains(w)) {  // square to its two edges on the border
            std::uint32_t previous = neighbours[1], next = neighbours.back();
            if (F.from(e) == w) std::swap(previous, next);
            if (!m_IsFixed[previous] || !m_IsFixed[next]) continue;
            const Vector3f arriving = O[w] - O[previous], leaving = O[next] - O[w];
            O[v] = (beyond(arriving, cross(arriving, n)) + beyond(leaving, cross(leaving, n))) * 0.5f;
            N[v] = n;
            return true;
        }
        const std::uint32_t behind = VertexBehind(w, neighbours);
        if (behind == INVALID) continue;
        const Vector3f edge = O[w] - O[behind];
        positionSum += beyond(edge, edge - n * (Bending * dot(edge, n)));
        normalSum += n;
        ++count;
    }
    if (count == 0) return false;
    O[v] = positionSum / float(count);
    N[v] = normalSum / float(count);
    return true;
}

bool NetworkGraphExtentAlgorithm::CompleteByParallelogram(std::uint32_t v, const Flags& isPlaced) {
    const std::uint32_t e = m_BorderNodes.at(v).incoming;
    const std::uint32_t previous = F.from(e), next = F.to(F.next(e)), across = F.from(F.prev(e));
    if (is_fan_column(F, e / 4) || !isPlaced[previous] || !isPlaced[next] || !isPlaced[across]) return false;
    O[v] = O[previous] + O[next] - O[across];
    N[v] = (N[previous] + N[next]) * 0.5f;
    return true;
}

// The last resort: left as it is, the vertex would draw its lines to the middle of the input.
bool NetworkGraphExtentAlgorithm::PlaceAmidNeighbors(std::uint32_t v, const Flags& isPlaced) {
    VectorXu neighbours = NeighborsAround(v, m_BorderNodes.at(v).outgoing);
    std::erase_if(neighbours, [&](std::uint32_t w) { return !isPlaced[w]; });
    if (neighbours.empty()) return false;
    O[v] = mean_of(O, neighbours);
    N[v] = mean_of(N, neighbours);
    return true;
}

void NetworkGraphExtentAlgorithm::PlaceNewVertices() {
    Flags isPlaced = m_IsFixed;
    VectorXu waiting;
    for (std::uint32_t v = m_InitialVertexCount; v < O.size(); ++v)
        if (!m_IsFixed[v] && m_BorderNodes.contains(v)) waiting.push_back(v);
    const auto placeBy = [&](const auto& rule) {
        return std::erase_if(waiting, [&](std::uint32_t v) { return isPlaced[v] = rule(v); }) != 0;
    };
    placeBy([&](std::uint32_t v) { return AssignVertexPosition(v); });
    while (placeBy([&](std::uint32_t v) { return CompleteByParallelogram(v, isPlaced); }) ||
           placeBy([&](std::uint32_t v) { return PlaceAmidNeighbors(v, isPlaced); })) {
    }
    assert(waiting.empty());
    for (const auto& [centre, ring] : m_CenterFaces) {
        O[centre] = mean_of(O, ring);
        N[centre] = mean_of(N, ring).normalized();
    }
}

}  // namespace

std::unique_ptr<NetworkGraph> ExtendGraph(const NetworkGraph& graph, double reach, Thermometer* progress) {
    General::ThermProgress steps(progress, 1);
    std::unique_ptr<NetworkGraph> extended;
    try {
        auto copy = std::make_unique<NetworkGraph>(graph);
        NetworkGraphExtentAlgorithm algorithm(*copy, reach * reach);
        if (!algorithm.Init()) return nullptr;
        algorithm.Run();
        extended = std::move(copy);
    } catch (...) {
        HandleException();
    }
    steps.Progress(1, ProgressMode::Increment);
    return extended;
}

}  // namespace kyl::Algo::FieldRemesher
