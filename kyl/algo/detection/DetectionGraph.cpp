// Meshes from CAD have few vertices, in grids and on sharp creases, where an estimate of curvature means little; scans
// have no sharp edges, but good curvatures. What lies around the start of a path tells which kind it is.
#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "kyl/algo/detection/DetectionGraph_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Detection {

using Multithread::TBBHelper::ParallelForEach;

namespace {

constexpr double BorderFlatness = 2.0;  // flatter than any edge, so that paths don't take borders for creases

constexpr double EqualLengths = 0.005;           // relative
constexpr double OppositeCosine = -0.98;         // within 11 degrees
constexpr int FewMatches = 5, ManyMatches = 30;  // a grid has a few of both kinds, or many of one
constexpr double FlatEdge = 0.99, SharpEdge = 0.93, VerySharpEdge = 0.9;  // 8, 22 and 26 degrees

// The vertex must have a triangle, and the normals of the whole mesh must be ready, since those
// across the edges are read too. Neighbours come from the ring and flatness from the fan, matched
// by vertex.
std::vector<DijkstraData::Edge> EdgesAt(const MeshVertex& v, const std::vector<GVector3>& normals) {
    // The tables take what is found even where a triangle is turned over or degenerate, as in many a file from CAD.
    Collection::TableSimpleOf<MeshVertex> ring;
    Collection::TableSimpleOf<Triangle> others;
    v.TriUsing->VerticesAroundVertex(&v, &ring);
    v.TriUsing->TriangleAroundVertex(&v, others);
    std::vector<const Triangle*> fan(others.begin(), others.end());
    // Should this triangle be in the table already, its second pair of entries does no harm,
    // because only the first entry for a neighbour is read.
    fan.push_back(v.TriUsing);

    // In the order of the fan, where the first triangle at an edge counts.
    std::vector<std::pair<const MeshVertex*, double>> flatness;
    flatness.reserve(2 * fan.size());
    for (const Triangle* const t : fan) {
        for (int k = 0; k < 3; ++k) {
            const MeshVertex *const start = t->Vertex[k], *const end = t->Vertex[Data::Primitive::NextCorner(k)];
            // This drops the edge opposite the vertex, which leaves two entries for an ordinary
            // triangle.
            if (start != &v && end != &v) continue;
            const Triangle* const across = t->Neighbor[k];
            // Without the sign, a triangle that is turned over still counts as flat beside its
            // neighbour.
            flatness.emplace_back(
                start == &v ? end : start,
                across ? std::abs(Dot(normals[t->TableIndex], normals[across->TableIndex])) : BorderFlatness);
        }
    }
    constexpr auto EndOf = &std::pair<const MeshVertex*, double>::first;
    // The sort must be stable: among the entries for one neighbour, that of the earliest triangle
    // stays in front, where lower_bound finds it.
    std::ranges::stable_sort(flatness, std::less<>(), EndOf);
    const auto flatnessTo = [&](const MeshVertex* w) {
        const auto at = std::ranges::lower_bound(flatness, w, std::less<>(), EndOf);
        return at != flatness.end() && at->first == w ? at->second : BorderFlatness;
    };
    std::vector<DijkstraData::Edge> edges;
    edges.reserve(ring.size());
    // A degenerate triangle can name the vertex as its own neighbour, which would give an edge
    // without length or direction.
    for (const MeshVertex* const w : ring)
        if (w != &v) edges.push_back({w->TableIndex, flatnessTo(w)});
    return edges;
}

double SampleMeanEdge(const MeshCore& mesh) {
    const std::size_t n = mesh.Triangles.size();
    // Up to 1,000 triangles all are read, above that a sample: 5,000 give a step of 50 and 100
    // triangles, 2,000,000 a step of 2,000 and 1,000 triangles.
    const std::size_t step = n > 10'000'000 ? n / 10'000 : n > 1'000'000 ? n / 1'000 : n > 1'000 ? n / 100 : 1;
    double sum = 0.0, count = 0.0;
    for (std::size_t i = 0; i < n; i += step, count += 3.0) {
        const Triangle& t = *mesh.Triangles[i];
        for (int k = 0; k < 3; ++k) sum += (t.Corner(Data::Primitive::NextCorner(k)) - t.Corner(k)).Length();
    }
    // A mesh without triangles still gets a mean, so there is no division by zero.
    return count > 0.0 ? sum / count : Math::Utility::s_AbsoluteAccuracy;
}

// Pairs of edges at the vertex that are equally long or opposite make a pattern. In a grid it recurs at their ends.
bool IsInGrid(const std::vector<DijkstraData>& vertices, const DijkstraData& centre) {
    // 10 and 10.04 are equal, as they differ by 0.4 percent, but 10 and 10.06 are not. If the
    // first length is zero the quotient is infinite or NaN, and the answer is no.
    const auto areEqual = [](double a, double b) { return std::abs((a - b) / a) < EqualLengths; };
    std::vector<GVector3> spokes;
    for (const auto& edge : centre.Neighbours) spokes.push_back(vertices[edge.To].Position - centre.Position);

    std::vector<double> lengths;
    std::vector<GVector3> directions;
    std::vector<bool> isInPattern(spokes.size());
    for (std::size_t i = 0; i < spokes.size(); ++i) {
        for (std::size_t j = i + 1; j < spokes.size(); ++j) {
            const GVector3 u = spokes[i].Normalized(), v = spokes[j].Normalized();
            const bool isEqual = areEqual(spokes[i].Length(), spokes[j].Length()),
                       isOpposite = Dot(u, v) < OppositeCosine;
            // There is one entry for each pair, not for each length. Four equal spokes make six
            // pairs, so a single outer edge of that length later scores six matches at once.
            if (isEqual) lengths.push_back((spokes[i].Length() + spokes[j].Length()) / 2.0);
            if (isOpposite) directions.insert(directions.end(), {u, v});
            if (isEqual || isOpposite) isInPattern[i] = isInPattern[j] = true;
        }
    }

    std::ptrdiff_t lengthMatches = 0, directionMatches = 0;
    for (std::size_t i = 0; i < spokes.size(); ++i) {
        if (!isInPattern[i]) continue;
        // The spokes were gathered in the order of the neighbours, so the same index serves both.
        const DijkstraData& w = vertices[centre.Neighbours[i].To];
        for (const auto& edge : w.Neighbours) {
            GVector3 u = vertices[edge.To].Position - w.Position;
            const double length = u.Normalize();
            lengthMatches += std::ranges::count_if(lengths, [&](double other) { return areEqual(length, other); });
            // The edge back to the centre is its own spoke reversed; the test for the exact
            // negative keeps it from counting as a repeated direction.
            directionMatches += std::ranges::count_if(
                directions, [&](const GVector3& other) { return Dot(other, u) < OppositeCosine && !(u == -other); });
            // Five matches of each kind are enough, or 31 of one kind alone. The sums run on over
            // all the spokes in the pattern.
            if (std::min(lengthMatches, directionMatches) >= FewMatches ||
                std::max(lengthMatches, directionMatches) > ManyMatches)
                return true;
        }
    }
    return false;
}

// The classes overlap: a flatness of 0.85 counts as sharp and as very sharp, 0.95 as neither sharp
// nor flat. A border edge, with its 2, counts as flat.
bool IsOnCrease(const DijkstraData& vertex) {
    int flat = 0, sharp = 0, verySharp = 0;
    for (const auto& edge : vertex.Neighbours) {
        flat += edge.Flatness > FlatEdge;
        sharp += edge.Flatness < SharpEdge;
        verySharp += edge.Flatness < VerySharpEdge;
    }
    return flat >= 2 && sharp >= 2 && verySharp >= 1;
}

}  // namespace

DetectionGraph::DetectionGraph(const MeshCore& mesh, const Curvatures& raw, const Curvatures& smooth)
    : Vertices(mesh.Vertices.size()), Tolerance(0.25 * SampleMeanEdge(mesh)) {
    // All normals must be there before the next loop, which reads those of adjacent triangles. In
    // both loops a task writes only the element of its own index, so they need no lock.
    std::vector<GVector3> normals(mesh.Triangles.size());
    ParallelForEach(Multithread::Indices(normals),
                    [&](std::size_t t) { normals[t] = std::as_const(*mesh.Triangles[t]).GetNormal(0).Normalized(); });
    ParallelForEach(Multithread::Indices(Vertices), [&](std::size_t i) {
        const MeshVertex& v = *mesh.Vertices[i];
        DijkstraData& data = Vertices[i];
        data.Position = v.Position;
        // A vertex without triangles keeps its position, but has no neighbours and isn't a
        // candidate.
        if (!v.TriUsing) return;
        data.Neighbours = EdgesAt(v, normals);
        data.RawCurvature = raw[i];
        data.SmoothCurvature = smooth[i];
        data.Candidate = true;
    });
}

// This only gives the type. DetectionType stays as it is until the caller sets it, and the costs
// and CurvatureOfType go by that.
DetectionGraph::Type DetectionGraph::GuessType(std::uint32_t vertex) const {
    return IsOnCrease(Vertices[vertex]) || IsInGrid(Vertices, Vertices[vertex]) ? Type::Crease : Type::Curvature;
}

float DetectionGraph::CurvatureOfType(const DijkstraData& vertex) const {
    return std::abs(DetectionType == Type::Crease ? vertex.RawCurvature : vertex.SmoothCurvature);
}

// Clear the flags with this before GrowCandidates if its region is to be complete, since that
// takes any candidate as visited.
void DetectionGraph::SetAllCandidates(bool value) {
    for (DijkstraData& v : Vertices) v.Candidate = value;
}

// A flood from neighbour to neighbour, in which the flag also marks what was visited and the
// result serves as the queue. The seed gets in untested. Distance is measured straight to the
// seed, not along the surface. The least curvature is compared by DetectionType, which must be set
// before.
DetectionGraph::Indices DetectionGraph::GrowCandidates(std::uint32_t seed, std::optional<float> leastCurvature,
                                                       bool sameConvexity, std::optional<double> maxDistance) {
    const DijkstraData& centre = Vertices[seed];
    const auto passes = [&](const DijkstraData& v) {
        return (!leastCurvature || *leastCurvature <= CurvatureOfType(v)) &&
               (!sameConvexity || v.IsConvex() == centre.IsConvex()) &&
               (!maxDistance || (v.Position - centre.Position).Length() < *maxDistance);
    };
    Indices region{seed};
    Vertices[seed].Candidate = true;
    for (std::size_t next = 0; next < region.size(); ++next) {
        for (const auto& edge : Vertices[region[next]].Neighbours) {
            DijkstraData& v = Vertices[edge.To];
            if (v.Candidate || !passes(v)) continue;
            v.Candidate = true;
            region.push_back(edge.To);
        }
    }
    return region;
}

// Only the claim of the piece is lifted; candidates and validated vertices stay as they are. The
// id must not be 0, which would list all the unclaimed vertices.
DetectionGraph::Indices DetectionGraph::UnmarkPiece(int pieceId) {
    Indices released;
    for (std::uint32_t i = 0; i < Vertices.size(); ++i) {
        if (Vertices[i].PieceId != pieceId) continue;
        released.push_back(i);
        Vertices[i].PieceId = 0;
    }
    return released;
}

}  // namespace kyl::Algo::Detection
