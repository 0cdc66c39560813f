// Longest-edge bisection. The edge from a to b gets the new vertex w, and each of its triangles becomes two:
//
//              c
//            / | \            the triangle (a, b, c) keeps its number as (w, c, a); (w, b, c) is new
//          a - w - b
//            \ | /            the triangle (b, a, d) keeps its number as (w, a, d); (w, d, b) is new
//              d
//
// Bisection alone cuts a needle into needles: the fan of a disc into millions, and most flat faces of designed parts
// into three times as many triangles as would do. So edges between triangles in one plane are flipped all along, by
// Lawson's algorithm, to keep these Delaunay.
//
// Edges change their numbers as this goes on. The queue isn't told: an entry counts only while the edge of its number
// still has its length.
#include "kyl/algo/fieldremesher/field/Subdivision_internal.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <queue>
#include <tuple>

#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::FieldRemesher {
namespace {

class Bisector {
public:
    Bisector(MatrixXu& F, MatrixXf& V, DirectedEdges& edges, float maxLength)
        : m_F(F), m_V(V), m_Edges(edges), m_Opposite(edges.edgeToOpposite), m_MaxSquaredLength(maxLength * maxLength) {}

    void FlipFlatEdges() {
        MarkCommonEdges();
        for (std::uint32_t e = 0; e < m_F.size(); ++e)
            if (m_Opposite[e] > e) m_Unsettled.push_back(e);
        Settle();
    }

    void QueueLongEdges(const ProgressSink& progress) {
        for (std::uint32_t e = 0; e < m_F.size(); ++e) {
            ReportItem(progress, "Subdividing mesh (1/2)", e, m_F.size());
            if (m_Edges.nonManifold[m_F.from(e)] || m_Edges.nonManifold[m_F.to(e)]) continue;
            if (m_Opposite[e] > e) QueueIfLong(e);  // INVALID is larger too
        }
    }

    void SplitAll(const ProgressSink& progress) {
        for (std::size_t taken = 1; !m_Queue.empty(); ++taken) {
            if (taken % ProgressBlock == 0) ReportStart(progress, "Subdividing mesh (1/2)");  // to hear of a stop
            const auto [squaredLength, e] = m_Queue.top();
            m_Queue.pop();
            if (SquaredLength(e) != squaredLength) continue;
            Split(e);
            Settle();
        }
    }

private:
    float SquaredLength(std::uint32_t e) const { return (m_V[m_F.to(e)] - m_V[m_F.from(e)]).squaredNorm(); }

    void QueueIfLong(std::uint32_t e) {
        const float squaredLength = SquaredLength(e);
        if (squaredLength > m_MaxSquaredLength) m_Queue.emplace(squaredLength, e);
    }

    void Pair(std::uint32_t e, std::uint32_t opposite) {
        m_Opposite[e] = opposite;
        if (opposite != INVALID) m_Opposite[opposite] = e;
    }

    // These two give the first edge of the triangle.
    std::uint32_t AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
        if (m_F.size() >= INVALID - 3) throw std::bad_alloc();  // more edges than can be numbered
        m_F.appendCol({a, b, c});
        m_Opposite.resize(m_F.size(), INVALID);
        return m_F.size() - 3;
    }
    std::uint32_t ReplaceTriangleOf(std::uint32_t e, std::uint32_t a, std::uint32_t b, std::uint32_t c) {
        m_F.setCol(e / 3, {a, b, c});
        return e / 3 * 3;
    }

    void Split(std::uint32_t ab) {
        const std::uint32_t ba = m_Opposite[ab];
        const std::uint32_t a = m_F.from(ab), b = m_F.to(ab), c = m_F.from(m_F.prev(ab));
        const Vector3f middle = (m_V[a] + m_V[b]) * 0.5f;
        if (middle == m_V[a] || middle == m_V[b]) return;  // floats have no place between them

        const auto w = std::uint32_t(m_V.size());
        m_V.push_back(middle);
        m_Edges.boundary.push_back(ba == INVALID);
        m_Edges.nonManifold.push_back(false);
        m_IsCommon.push_back(m_IsCommon[a] && m_IsCommon[b]);

        const std::uint32_t ac = m_Opposite[m_F.prev(ab)], cb = m_Opposite[m_F.next(ab)];
        const std::uint32_t wca = ReplaceTriangleOf(ab, w, c, a), wbc = AddTriangle(w, b, c);
        Pair(wca, wbc + 2);
        Pair(wca + 1, ac);
        Pair(wbc + 1, cb);
        m_Opposite[wca + 2] = INVALID;
        m_Edges.vertexToEdge.push_back(wca);
        m_Edges.vertexToEdge[a] = wca + 2;
        m_Edges.vertexToEdge[b] = wbc + 1;
        m_Edges.vertexToEdge[c] = wca + 1;
        m_Unsettled.insert(m_Unsettled.end(), {wca + 1, wbc + 1});

        if (ba != INVALID) {
            // Read only now: the two triangles may share a second edge, which has just been renumbered.
            const std::uint32_t bd = m_Opposite[m_F.prev(ba)], da = m_Opposite[m_F.next(ba)];
            const std::uint32_t d = m_F.from(m_F.prev(ba));
            const std::uint32_t wad = ReplaceTriangleOf(ba, w, a, d), wdb = AddTriangle(w, d, b);
            Pair(wad, wca + 2);
            Pair(wad + 1, da);
            Pair(wad + 2, wdb);
            Pair(wdb + 1, bd);
            Pair(wdb + 2, wbc);
            m_Edges.vertexToEdge[d] = wad + 2;
            m_Unsettled.insert(m_Unsettled.end(), {wad + 1, wdb + 1});
            for (const std::uint32_t e : {wad + 1, wad + 2, wdb + 1}) QueueIfLong(e);
        }
        for (const std::uint32_t e : {wca, wca + 1, wca + 2, wbc, wbc + 1}) QueueIfLong(e);
    }

    // ---- Flips

    GVector3 WayBetween(std::uint32_t from, std::uint32_t to) const {
        const Vector3f &p = m_V[from], &q = m_V[to];
        return GVector3(double(q.x) - p.x, double(q.y) - p.y, double(q.z) - p.z);
    }
    // Whether the triangles of two edges in the same place lie in one plane.
    bool AreInOnePlane(std::uint32_t ab, std::uint32_t other) const {
        constexpr double MostApart = 1e-4;  // the lines ab and cd, in lengths of the longest edge
        const std::uint32_t a = m_F.from(ab), c = m_F.from(m_F.prev(ab)), d = m_F.from(m_F.prev(other));
        const GVector3 across = Cross(WayBetween(a, m_F.to(ab)), WayBetween(c, d));
        const double volume = Dot(across, WayBetween(a, c));
        return volume * volume <= MostApart * MostApart * m_MaxSquaredLength * across.SquareLength();
    }

    // Two sheets may run through each other along an edge that each of them has. It stays, or they would cross. Sheets
    // that lie on each other, as in a part that is stored twice, don't.
    void MarkCommonEdges() {
        m_IsCommon.assign(m_V.size(), false);
        VectorXu order(m_V.size()), places(m_V.size());
        std::iota(order.begin(), order.end(), 0u);
        const auto placeOf = [&](std::uint32_t v) { return std::tie(m_V[v].x, m_V[v].y, m_V[v].z); };
        std::ranges::sort(order, {}, placeOf);
        Flags isShared(m_V.size());  // a place, by several vertices
        for (std::uint32_t i = 0, place = 0; i < order.size(); ++i) {
            if (i > 0 && placeOf(order[i - 1]) == placeOf(order[i]))
                isShared[place] = true;
            else
                place = i;
            places[order[i]] = place;
        }
        std::vector<std::array<std::uint32_t, 3>> edges;  // their places, and a number
        for (std::uint32_t e = 0; e < m_F.size(); ++e) {
            const auto [a, b] = std::minmax(places[m_F.from(e)], places[m_F.to(e)]);
            if (isShared[a] || isShared[b]) edges.push_back({a, b, e});
        }
        std::ranges::sort(edges);
        constexpr std::size_t InOneSheet = 2;  // triangles
        const auto isInFlatSheet = [&](const auto& edge) {
            const std::uint32_t opposite = m_Opposite[edge[2]];
            return opposite != INVALID && AreInOnePlane(edge[2], opposite);
        };
        const auto areBent = [&](const auto& one, const auto& other) { return !AreInOnePlane(one[2], other[2]); };
        for (auto first = edges.begin(), end = first; first != edges.end(); first = end) {
            end = std::find_if(first, edges.end(),
                               [&](const auto& edge) { return edge[0] != (*first)[0] || edge[1] != (*first)[1]; });
            if (std::size_t(end - first) <= InOneSheet || std::none_of(first, end, isInFlatSheet) ||
                std::adjacent_find(first, end, areBent) == end)
                continue;
            for (auto edge = first; edge != end; ++edge)
                m_IsCommon[m_F.from((*edge)[2])] = m_IsCommon[m_F.to((*edge)[2])] = true;
        }
    }

    // Each flip unsettles the four edges around it.
    void Settle() {
        constexpr std::uint64_t MostForEach = 100;  // edge: on a surface that isn't quite flat, nothing proves an end
        while (!m_Unsettled.empty()) {
            const std::uint32_t e = m_Unsettled.back();
            m_Unsettled.pop_back();
            if (m_FlipCount < MostForEach * m_F.size() && WantsFlip(e)) Flip(e), ++m_FlipCount;
        }
    }

    // Whether the triangles at an edge lie in one plane, and the other diagonal would give them larger angles.
    bool WantsFlip(std::uint32_t ab) const {
        const std::uint32_t ba = m_Opposite[ab];
        if (ba == INVALID) return false;
        const std::uint32_t ca = m_F.prev(ab), db = m_F.prev(ba);
        const std::array corners{m_F.from(ab), m_F.to(ab), m_F.from(ca), m_F.from(db)};
        if (corners[2] == corners[3] || (m_IsCommon[corners[0]] && m_IsCommon[corners[1]]) ||
            std::ranges::any_of(corners, [&](std::uint32_t v) { return m_Edges.nonManifold[v] != 0; }))
            return false;
        const auto way = [&](int from, int to) { return WayBetween(corners[from], corners[to]); };
        const GVector3 normalC = Cross(way(2, 0), way(2, 1)), normalD = Cross(way(3, 1), way(3, 0));
        const double areaC = normalC.Length(), areaD = normalD.Length();
        // The angles at c and d together are above 180 degrees where the sine of their sum is negative.
        constexpr double ForRounding = 1e-6;
        const double sine = Dot(way(2, 0), way(2, 1)) * areaD + Dot(way(3, 0), way(3, 1)) * areaC;
        if (!(sine < -ForRounding * areaC * areaD) || Dot(normalC, normalD) < 0.0) return false;
        return AreInOnePlane(ab, ba) && !AreJoined(ca, db);
    }

    // The neighbours of a vertex, one after the other.
    struct FanWalk {
        std::uint32_t first, edge;
        bool isBackwards = false;
    };
    // False at the end.
    bool Step(FanWalk& walk) const {
        const std::uint32_t opposite = m_Opposite[walk.isBackwards ? m_F.prev(walk.edge) : walk.edge];
        if (opposite == INVALID && !walk.isBackwards) return walk = {walk.first, walk.first, true}, Step(walk);
        walk.edge = opposite == INVALID || walk.isBackwards ? opposite : m_F.next(opposite);
        return walk.edge != INVALID && walk.edge != walk.first;
    }
    // Whether an edge joins the vertices where these two begin: a search that ends with the smaller fan.
    bool AreJoined(std::uint32_t fromC, std::uint32_t fromD) const {
        const std::uint32_t c = m_F.from(fromC), d = m_F.from(fromD);
        const auto leadsTo = [&](std::uint32_t e, std::uint32_t v) {
            return m_F.to(e) == v || m_F.from(m_F.prev(e)) == v;
        };
        FanWalk aroundC{fromC, fromC}, aroundD{fromD, fromD};
        do {
            if (leadsTo(aroundC.edge, d) || leadsTo(aroundD.edge, c)) return true;
        } while (Step(aroundC) && Step(aroundD));
        return false;
    }

    // The triangles become (a, d, c) and (b, c, d). Two of their edges keep their numbers, and need no new entry.
    void Flip(std::uint32_t ab) {
        const std::uint32_t ba = m_Opposite[ab], bc = m_F.next(ab), ca = m_F.prev(ab), ad = m_F.next(ba),
                            db = m_F.prev(ba);
        const std::uint32_t beyondBC = m_Opposite[bc], beyondAD = m_Opposite[ad], c = m_F.from(ca), d = m_F.from(db);
        m_F(bc % 3, bc / 3) = d;
        m_F(ad % 3, ad / 3) = c;
        Pair(ab, beyondAD);
        Pair(ba, beyondBC);
        Pair(bc, ad);
        for (const std::uint32_t e : {ab, ba, bc, ad}) m_Edges.vertexToEdge[m_F.from(e)] = e;
        for (const std::uint32_t e : {ab, ba, bc}) QueueIfLong(e);
        m_Unsettled.insert(m_Unsettled.end(), {ab, ca, ba, db});
    }

    MatrixXu& m_F;
    MatrixXf& m_V;
    DirectedEdges& m_Edges;
    VectorXu& m_Opposite;
    float m_MaxSquaredLength;
    std::priority_queue<std::pair<float, std::uint32_t>> m_Queue;  // squared lengths and edges
    VectorXu m_Unsettled;                                          // edges that may have to be flipped
    std::uint64_t m_FlipCount = 0;
    Flags m_IsCommon;  // the vertex ends an edge that several sheets have
};

}  // namespace

void subdivide_to_edge_length(MatrixXu& F, MatrixXf& V, DirectedEdges& edges, float maxLength,
                              const ProgressSink& progress) {
    assert(maxLength > 0.0f);
    const LoggedStep step("Subdividing mesh .. ");
    ReportStart(progress, "Subdividing mesh");
    const std::size_t oldCount = V.size();

    Bisector bisector(F, V, edges, maxLength);
    bisector.FlipFlatEdges();
    bisector.QueueLongEdges(progress);
    bisector.SplitAll(progress);
    F.shrinkToFit();
    V.shrink_to_fit();
    step.Done("split {} edges, took {}, new V={}, F={}, ", V.size() - oldCount, step.Elapsed(), V.size(), F.cols());
}

}  // namespace kyl::Algo::FieldRemesher
