// Error quadrics after Garland and Heckbert, but each written about its own minimum. So they have no linear term, and
// nothing cancels far from the origin. Below, t1 and t2 are the shares of the two weights, A1 and A2 the matrices, A
// their mean, and d leads from the second vertex to the first.
#include <cmath>

#include "kyl/algo/meshsimplification/Graph_internal.h"

namespace vg::meshsimplification {

using math::Vector3;

namespace {

using Symmetric = std::array<double, 6>;
enum { xx, xy, xz, yy, yz, zz };

// The matrices are means of unit normals' products, so this has no unit. Below it the planes are too nearly parallel to
// meet in a point that can be trusted.
constexpr double SmallestDeterminant = 1e-7;

Vector3 times(const Symmetric& m, const Vector3& v) {
    return {m[xx] * v.x + m[xy] * v.y + m[xz] * v.z, m[xy] * v.x + m[yy] * v.y + m[yz] * v.z,
            m[xz] * v.x + m[yz] * v.y + m[zz] * v.z};
}

Symmetric adjugateOf(const Symmetric& m) {
    return {m[yy] * m[zz] - m[yz] * m[yz], m[xz] * m[yz] - m[xy] * m[zz], m[xy] * m[yz] - m[xz] * m[yy],
            m[xx] * m[zz] - m[xz] * m[xz], m[xy] * m[xz] - m[xx] * m[yz], m[xx] * m[yy] - m[xy] * m[xy]};
}

}  // namespace

Vertex mergeQuadrics(const Vertex& a, const Vertex& b) {
    const double weight = a.weight + b.weight, t1 = a.weight / weight, t2 = b.weight / weight, tau = t1 * t2;
    const Vector3 d = a.position - b.position;
    Vertex merged{weight, t1 * a.error + t2 * b.error, b.position + t1 * d};
    for (std::size_t i = 0; i < 6; ++i) merged.quadric[i] = t1 * a.quadric[i] + t2 * b.quadric[i];

    // On a tilted plane these are rounding noise. Of different signs, they would throw the vertex far off its edge.
    const Vector3 a1d = times(a.quadric, d), a2d = times(b.quadric, d);
    const double e1 = std::max(Dot(d, a1d), 0.0), e2 = std::max(Dot(d, a2d), 0.0);
    const double s = t1 * e1 + t2 * e2;  // d^T A d
    if (s == 0.0) return merged;

    const Symmetric& m = merged.quadric;
    const Symmetric adjugate = adjugateOf(m);
    const double determinant = m[xx] * adjugate[xx] + m[xy] * adjugate[xy] + m[xz] * adjugate[xz];
    const Vector3 g = tau * (a1d - a2d), step = (1.0 / determinant) * times(adjugate, g);
    // All planes of a cone meet in its tip, which is no place for an edge far below.
    const bool doMeetHere = determinant > SmallestDeterminant && step.SquareLength() <= d.SquareLength();
    if (!doMeetHere) {  // the minimum along the edge
        merged.position += (tau * (e1 - e2) / s) * d;
        merged.error += tau * e1 * e2 / s;
    } else {
        merged.position += step;
        merged.error = std::max((t2 - t1) * Dot(d, g) + (s * tau + merged.error) - Dot(g, step), 0.0);
    }
    return merged;
}

Vertex mergeVertices(const Vertex& a, const Vertex& b, const QuadricSettings& settings) {
    if (a.weight + b.weight <= 0.0) return {.position = 0.5 * (a.position + b.position)};
    Vertex merged = mergeQuadrics(a, b);
    merged.error += settings.edgeLengthWeight * std::sqrt((a.position - b.position).Length());
    return merged;
}

void Graph::evaluateEdges(const QuadricSettings& settings) {
    forEachIndex(edges.size(), [&](std::uint32_t e) {
        EdgeState& state = edgeStates[e];
        if (state == EdgeState::Free) {
            edgeCosts[e] = collapseCost(vertices[edges[e].first], vertices[edges[e].second], settings);
            if (!std::isfinite(edgeCosts[e])) state = EdgeState::Fixed;  // a point that isn't finite doesn't spread
        } else if (state == EdgeState::Matched || state == EdgeState::Blocked) {
            state = EdgeState::Free;
        }
    });
}

}  // namespace vg::meshsimplification
