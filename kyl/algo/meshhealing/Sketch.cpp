/*
 * Lays one triangle and the vertices in and on it out in a plane, and splits it along cuts. The
 * constructor numbers the outline, AddInner continues from there, and cuts, seams and outline
 * edges are pairs of these numbers, which index m_Vertices and m_Places alike. A cut is dropped if
 * one of its vertices has no number yet, so vertices come before cuts. CutAtVertices splits just
 * the cuts that exist when it is called. Triangulate changes nothing and turns the whole into
 * pieces.
 */
#include "kyl/algo/meshhealing/Sketch_internal.h"

#include <cassert>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>
#include <ranges>

#include "kyl/algo/meshrepair/RetriangulateByIntersections.h"
#include "kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"
#include "kyl/math/geometry/Predicates.h"

namespace kyl::Algo::MeshHealing::Details {

using Math::Algebra::Point2D;
using Math::Algebra::Vector2D;

Sketch::Sketch(const Corners& corners, const std::array<std::span<MeshVertex* const>, 3>& onEdges,
               std::size_t innerCount, double tolerance)
    : m_Tol(tolerance) {
    const std::size_t count = 3 + onEdges[0].size() + onEdges[1].size() + onEdges[2].size() + innerCount;
    m_Vertices.reserve(count);
    m_Places.reserve(count);
    m_Numbers.Reserve(count);
    const GPointDouble& origin = corners[0]->Position;
    const GVector3 side = corners[1]->Position - origin, other = corners[2]->Position - origin;
    const GVector3 normal = Cross(side, other).Normalized();
    m_X = side.Normalized();
    m_Y = Cross(normal, m_X);
    m_Origin = origin;
    std::array<Point2D, 3> places{Point2D{0.0, 0.0}, Flatten(corners[1]->Position), Flatten(corners[2]->Position)};
    // The product is twice the area, as corner 1 lies on the x axis. The negated test also sends a
    // NaN to the substitute triangle, so that the outline encloses an area.
    if (!(places[1].x * places[2].y > tolerance * tolerance)) places = {{{0.0, 0.0}, {1.0, 0.0}, {0.0, 1.0}}};

    for (std::size_t k = 0; k < 3; ++k) {
        // Numbers follow the outline. With two vertices on edge 0, one on edge 1 and none on edge
        // 2, the corners get 0, 3 and 5, and m_OutlineSize becomes 6.
        const std::size_t next = (k + 1) % 3;
        m_EdgeStart[k] = std::uint32_t(m_Vertices.size());
        Add(corners[k], places[k]);
        // Places come from the part along the edge and not from Flatten, which keeps them on the
        // outline even if the vertex lies slightly off it.
        for (const auto& [part, v] : SortAlong(*corners[k], *corners[next], onEdges[k]))
            Add(v, places[k] + part * (places[next] - places[k]));
    }
    m_OutlineSize = std::uint32_t(m_Vertices.size());
}

bool Sketch::Join(const MeshVertex* a, const MeshVertex* b) {
    const std::uint32_t *const i = m_Numbers.Find(a), *const j = m_Numbers.Find(b);
    if (!i || !j) return false;
    const Edge edge = std::minmax(*i, *j);
    const auto isInItsWay = [&](const Edge& cut) { return cut == edge || FindCrossing(edge, cut).has_value(); };
    if (std::ranges::any_of(m_Cuts, isInItsWay)) return false;
    const std::size_t count = m_Cuts.size();
    AddCut(edge);
    // AddCut silently drops a cut along the outline or from a vertex to itself, so only the count
    // tells whether it was added.
    return m_Cuts.size() > count;
}

void Sketch::CutAtVertices() {
    if (m_Cuts.empty()) return;
    std::vector<std::uint32_t> byX(m_Places.size());
    std::iota(byX.begin(), byX.end(), 0u);
    const auto x = [&](std::uint32_t i) { return m_Places[i].x; };
    std::ranges::sort(byX, {}, x);
    std::vector<std::pair<double, std::uint32_t>> chain;
    // AddCut appends to m_Cuts, so the old cuts have to be moved out before the loop runs over
    // them.
    for (const auto& [a, b] : std::exchange(m_Cuts, {})) {
        const Point2D start = m_Places[a];
        const Vector2D way = m_Places[b] - start;
        const double length = way.Length();
        chain = {{0.0, a}, {length, b}};
        // The braces matter: they make minmax return values, where the form with two arguments
        // would return references to temporaries that are gone after this line.
        const auto [low, high] = std::minmax({x(a), x(b)});
        for (auto i = std::ranges::lower_bound(byX, low - m_Tol, {}, x); i != byX.end() && x(*i) <= high + m_Tol; ++i) {
            const Vector2D toVertex = m_Places[*i] - start;
            const double along = Dot(toVertex, way) / length;
            if (*i != a && *i != b && along > 0.0 && along < length &&
                std::abs(Math::Algebra::Cross(way, toVertex)) <= m_Tol * length)
                chain.emplace_back(along, *i);
        }
        std::ranges::sort(chain);
        // A cut {2, 9} of length 4 with vertex 5 at 1 and vertex 12 at 3 becomes {2, 5}, {5, 12}
        // and {9, 12}.
        for (std::size_t i = 1; i < chain.size(); ++i) AddCut(std::minmax(chain[i - 1].second, chain[i].second));
    }
    MeshRepair::Details::CleanConstraintEdges(m_Cuts);
    assert(std::ranges::all_of(m_Cuts, [&](const Edge& e) { return e.first < e.second && e.second < Size(); }));
}

std::optional<std::vector<Sketch::Corners>> Sketch::Triangulate() const {
    std::vector<Edge> edges;
    edges.reserve(m_Cuts.size() + m_Seams.size() + m_OutlineSize);
    edges.assign(m_Cuts.begin(), m_Cuts.end());
    std::ranges::copy_if(m_Seams, std::back_inserter(edges), [&](const Edge& seam) {  // cuts matter more
        return std::ranges::none_of(m_Cuts, [&](const Edge& cut) { return FindCrossing(seam, cut).has_value(); });
    });
    // The outline has to come last, because WithoutCrossings goes backwards and keeps what it
    // meets first.
    for (std::uint32_t i = 0; i < m_OutlineSize; ++i) edges.emplace_back(i, (i + 1) % m_OutlineSize);
    auto output = Reconstruction::ConstrainedDelaunay2D::Compute({m_Places, edges}).Output;
    if (output.Triangles.empty())
        output = Reconstruction::ConstrainedDelaunay2D::Compute({m_Places, WithoutCrossings(edges)}).Output;
    if (output.Triangles.empty()) return std::nullopt;
    std::vector<Corners> pieces;
    pieces.reserve(output.Triangles.size());
    for (const auto& [i, j, k] : output.Triangles) {
        MeshVertex *const a = m_Vertices[i], *const b = m_Vertices[j], *const c = m_Vertices[k];
        // A vertex with two places has two numbers, so a piece may have different numbers but the
        // same vertex twice. Such a piece has no area in the mesh.
        if (a != b && b != c && c != a && !IsBeyondEdge({i, j, k})) pieces.push_back({a, b, c});
    }
    return pieces;
}

std::vector<std::pair<double, MeshVertex*>> Sketch::SortAlong(const MeshVertex& start, const MeshVertex& end,
                                                              std::span<MeshVertex* const> onEdge) {
    constexpr double LeastGap = 1e-9;  // of the edge's length
    // Measuring from the end with the lower TableIndex gives both neighbours the same rounding,
    // whichever way they run along the edge.
    const bool isForward = start.TableIndex < end.TableIndex;
    const MeshVertex &from = isForward ? start : end, &to = isForward ? end : start;
    const GVector3 along = to.Position - from.Position;
    std::vector<std::pair<double, MeshVertex*>> sorted;
    sorted.reserve(onEdge.size());
    for (MeshVertex* const v : onEdge)
        sorted.emplace_back(Dot(v->Position - from.Position, along) / along.SquareLength(), v);
    std::ranges::sort(sorted, {}, [](const auto& p) { return std::pair(p.first, p.second->TableIndex); });
    // Each vertex leaves room for those after it. Parts of -0.1, 0.5 and 1.2 become 1e-9, 0.5 and
    // 1 - 1e-9; two at 0.5 end up 1e-9 apart. The max keeps the bounds of clamp in order, which it
    // requires.
    double least = LeastGap, most = 1.0 - LeastGap * double(sorted.size());
    for (auto& [part, v] : sorted) {
        part = std::clamp(part, least, std::max(least, most));
        least = part + LeastGap;
        most += LeastGap;
    }
    assert(std::ranges::adjacent_find(sorted, std::greater_equal(), &std::pair<double, MeshVertex*>::first) ==
           sorted.end());
    if (isForward) return sorted;
    std::ranges::reverse(sorted);
    for (auto& [part, v] : sorted) part = 1.0 - part;
    return sorted;
}

void Sketch::Add(MeshVertex* v, const Point2D& place) {
    const std::uint32_t number = std::uint32_t(m_Vertices.size());
    if (!m_Numbers.Add(v, number)) {
        const std::uint32_t first = *m_Numbers.Find(v);
        // Earlier seams end below the new number, so a new one crosses a seam exactly if it starts
        // strictly inside it. With {2, 5} there, {3, 7} is left out, while {1, 7} goes around it.
        const auto isBeside = [&](const Edge& seam) { return first <= seam.first || first >= seam.second; };
        if (std::ranges::all_of(m_Seams, isBeside)) m_Seams.emplace_back(first, number);
    }
    m_Vertices.push_back(v);
    m_Places.push_back(place);
}

bool Sketch::LiesOnEdge(const std::array<std::uint32_t, 3>& numbers) const {
    for (std::size_t k = 0; k < 3; ++k) {
        const std::uint32_t start = m_EdgeStart[k], end = k < 2 ? m_EdgeStart[k + 1] : m_OutlineSize;
        if (std::ranges::all_of(numbers, [&](std::uint32_t i) {
                // On edge 2, end is m_OutlineSize, which is also the number of the first inner
                // vertex; the extra comparison keeps that one out.
                return (i >= start && i <= end && i < m_OutlineSize) || (k == 2 && i == 0);
            }))
            return true;
    }
    return false;
}

bool Sketch::IsBeyondEdge(const std::array<std::uint32_t, 3>& piece) const {
    if (!LiesOnEdge(piece)) return false;
    // Starting at the least number makes the order comparable: {1, 2, 3} follows the outline and
    // stays, {1, 3, 2} runs against it and lies beyond.
    const auto least = std::ranges::min_element(piece) - piece.begin();
    const std::uint32_t second = piece[(least + 1) % 3], third = piece[(least + 2) % 3];
    // The pieces run anticlockwise, as the outline does; of edge 2, the end has the number 0.
    return second > third;
}

std::vector<Sketch::Edge> Sketch::WithoutCrossings(const std::vector<Edge>& edges) const {
    std::vector<Edge> kept;
    for (const Edge& edge : std::views::reverse(edges))
        if (std::ranges::none_of(kept, [&](const Edge& other) { return FindCrossing(edge, other).has_value(); }))
            kept.push_back(edge);
    return kept;
}

std::optional<double> Sketch::FindCrossing(const Edge& s, const Edge& t) const {
    // Edges that share a number meet at that vertex, which is no crossing.
    if (s.first == t.first || s.first == t.second || s.second == t.first || s.second == t.second) return std::nullopt;
    const Point2D &a = m_Places[s.first], &b = m_Places[s.second], &c = m_Places[t.first], &d = m_Places[t.second];
    if (std::max(a.y, b.y) < std::min(c.y, d.y) || std::max(c.y, d.y) < std::min(a.y, b.y)) return std::nullopt;
    using Math::Utility::Predicates::Orient;
    // Both ends have to lie strictly on opposite sides, for each edge in turn, so touching or
    // running along each other doesn't count.
    if (Orient(a, b, c) * Orient(a, b, d) >= 0 || Orient(c, d, a) * Orient(c, d, b) >= 0) return std::nullopt;
    const double before = Math::Algebra::Cross(d - c, a - c), after = Math::Algebra::Cross(d - c, b - c);
    // The two values have opposite signs and grow with the distance from t: 4 and -12 give 4 / 16
    // = 0.25. Rounding may make them equal, and the middle then avoids a division by 0.
    return before == after ? 0.5 : std::clamp(before / (before - after), 0.0, 1.0);
}

}  // namespace kyl::Algo::MeshHealing::Details
