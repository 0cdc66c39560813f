// Longest-edge bisection. The edge from a to b gets the new vertex w, and each of its triangles becomes two:
//
//              c
//            / | \            the triangle (a, b, c) keeps its number as (w, c, a); (w, b, c) is new
//          a - w - b
//            \ | /            the triangle (b, a, d) keeps its number as (w, a, d); (w, d, b) is new
//              d
//
// Edges change their numbers as this goes on. The queue isn't told: an entry counts only while the edge of its number
// still has its length.
#include "kyl/algo/fieldremesher/field/Subdivision_internal.h"

#include <queue>

#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

class Bisector {
public:
    Bisector(MatrixXu& F, MatrixXf& V, DirectedEdges& edges, float maxLength)
        : m_F(F), m_V(V), m_Edges(edges), m_Opposite(edges.edgeToOpposite), m_MaxSquaredLength(maxLength * maxLength) {}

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
            if (SquaredLength(e) == squaredLength) Split(e);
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
            for (const std::uint32_t e : {wad + 1, wad + 2, wdb + 1}) QueueIfLong(e);
        }
        for (const std::uint32_t e : {wca, wca + 1, wca + 2, wbc, wbc + 1}) QueueIfLong(e);
    }

    MatrixXu& m_F;
    MatrixXf& m_V;
    DirectedEdges& m_Edges;
    VectorXu& m_Opposite;
    float m_MaxSquaredLength;
    std::priority_queue<std::pair<float, std::uint32_t>> m_Queue;  // squared lengths and edges
};

}  // namespace

void subdivide_to_edge_length(MatrixXu& F, MatrixXf& V, DirectedEdges& edges, float maxLength,
                              const ProgressSink& progress) {
    assert(maxLength > 0.0f);
    const LoggedStep step("Subdividing mesh .. ");
    ReportStart(progress, "Subdividing mesh");
    const std::size_t oldCount = V.size();

    Bisector bisector(F, V, edges, maxLength);
    bisector.QueueLongEdges(progress);
    bisector.SplitAll(progress);
    F.shrinkToFit();
    V.shrink_to_fit();
    step.Done("split {} edges, took {}, new V={}, F={}, ", V.size() - oldCount, step.Elapsed(), V.size(), F.cols());
}

}  // namespace kyl::Algo::FieldRemesher
