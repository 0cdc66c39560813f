// Around the starts, distances are exact (see ExactGeodesics.cpp): on a mesh of some thousand triangles all of them.
// That would take too long on a fine mesh, so a front goes on from there.
//
// Fast marching on triangles (Kimmel and Sethian, "Computing geodesic paths on manifolds", 1998). Vertices become final
// in the order of their distances, as in Dijkstra's search; but a vertex also gets a distance from a front that crosses
// a triangle whose two other corners are final. Where both were reached from one start, the front is round, as in
// Novotni and Klein, "Computing geodesic distances on triangular meshes", 2002: so distances in a plane are exact.
//
// That works for acute corners only. An obtuse one is split beforehand by virtual edges, to vertices found by unfolding
// the triangles beyond it into its plane. The way along each edge always counts as well: no distance is longer than the
// shortest path of edges. A vertex that became final with too long a distance is opened again.
#include "kyl/algo/analysis/GeodesicDistance_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <optional>
#include <queue>
#include <span>

#include "kyl/algo/analysis/ExactGeodesics_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::Analysis {

using namespace Data::Primitive;
using ExitCode = GeodesicDistance::ExitCode;

namespace {

constexpr double Unreached = GeodesicDistance::UnreachedDistance;
constexpr double Rounding = 1e-9;              // of lengths, after thousands of triangles
constexpr std::uint32_t BetweenPauses = 4096;  // vertices or triangles
constexpr int LongestStrip = 100;              // in triangles; without a bound, one could circle a vertex for ever

bool HasBrokenLinks(const Mesh& mesh) {
    return std::ranges::any_of(mesh.GetTriangles(), [](const Triangle* t) {
        return std::ranges::any_of(t->Vertex, [t](const MeshVertex* v) {
            TriangleFanCursor across(t, v);
            across.Forward();
            return across.GetState() == TriangleFanCursor::State::Broken;
        });
    });
}

// The third corner of the triangle beyond an edge; null where there is none.
const MeshVertex* VertexBeyond(const Triangle& t, int edge) {
    const Triangle* const next = t.Neighbor[edge];
    const int entry = next ? next->GetEdge(t.Vertex[edge], t.Vertex[NextCorner(edge)]) : -1;
    return entry < 0 ? nullptr : next->Vertex[PreviousCorner(entry)];
}

// ---- Virtual edges

// From an obtuse corner across the opposite side, as long as it is unfolded.
struct VirtualEdge {
    const MeshVertex* Far;
    const Triangle* Last;  // where it ends
    double Length;
    double CosineBefore, CosineAfter;  // of the angles with its neighbours: the virtual edges or sides beside it
};

class VirtualEdges {
public:
    VirtualEdges(const Mesh& mesh, const std::function<void()>& pause) : m_Starts(1) {
        m_Starts.reserve(3 * std::size_t(mesh.GetTriangleCount()) + 1);
        for (const Triangle* const t : mesh.GetTriangles()) {
            if (t->TableIndex % BetweenPauses == 0) pause();
            for (const int corner : {0, 1, 2}) {
                SplitIfObtuse(*t, corner);
                m_Starts.push_back(std::uint32_t(m_Edges.size()));
            }
        }
    }
    // From the side to the next corner to that to the previous one.
    std::span<const VirtualEdge> At(const Triangle& t, int corner) const {
        const std::size_t i = 3 * std::size_t(t.TableIndex) + std::size_t(corner);
        return {m_Edges.data() + m_Starts[i], m_Edges.data() + m_Starts[i + 1]};
    }

private:
    // A vertex of the strip, and where it comes to lie in the plane z = 0. The obtuse corner is the origin there, and
    // its bisector the x axis.
    struct Unfolded {
        const MeshVertex* Vertex;
        GVector3 Image;
        const Triangle* In = nullptr;

        double Direction() const { return std::atan2(Image.y, Image.x); }
    };

    // The image of the third corner of the triangle beyond an edge.
    static GVector3 Unfold(const Unfolded& left, const Unfolded& right, const MeshVertex& third) {
        const GVector3 edge = right.Vertex->Position - left.Vertex->Position,
                       way = third.Position - left.Vertex->Position;
        const double share = Dot(way, edge) / edge.SquareLength(), height = (way - share * edge).Length();
        const GVector3 along = right.Image - left.Image;
        return left.Image + share * along + height * GVector3(along.y, -along.x, 0.0).Normalized();
    }

    void SplitIfObtuse(const Triangle& t, int corner) {
        const MeshVertex *const a = t.Vertex[NextCorner(corner)], *const b = t.Vertex[PreviousCorner(corner)];
        const GVector3 toA = a->Position - t.Corner(corner), toB = b->Position - t.Corner(corner);
        if (Dot(toA, toB) > 0.0) return;
        const double half = 0.5 * std::acos(std::clamp(Dot(toA.Normalized(), toB.Normalized()), -1.0, 0.0));
        const Unfolded first{a, toA.Length() * GVector3(std::cos(half), -std::sin(half), 0.0)},
            last{b, toB.Length() * GVector3(std::cos(half), std::sin(half), 0.0)};
        m_Seen.clear();
        const bool isSplit = LookThrough(t, corner, first, last, half);
        std::ranges::sort(m_Seen, {}, &Unfolded::Direction);
        m_Seen.insert(m_Seen.begin(), first);
        m_Seen.push_back(last);
        if (isSplit) DropWhatLiesBehind();
        for (std::size_t i = 1; i + 1 < m_Seen.size(); ++i) {
            const Unfolded& seen = m_Seen[i];
            const GVector3 way = seen.Image.Normalized();
            m_Edges.push_back({seen.Vertex, seen.In, seen.Image.Length(), Dot(way, m_Seen[i - 1].Image.Normalized()),
                               Dot(way, m_Seen[i + 1].Image.Normalized())});
        }
    }

    // Gathers what is seen from the corner through the opposite side, in a strip of triangles that follows the
    // bisector. It ends with a vertex that leaves two acute parts; false if there is none.
    bool LookThrough(const Triangle& t, int corner, Unfolded left, Unfolded right, double half) {
        const double widest = (1.0 + Rounding) * (0.5 * std::numbers::pi - half);
        double lowest = -half, highest = half;  // only what lies between the sides of the strip so far can be seen
        const Triangle* last = &t;
        for (int step = 0; step < LongestStrip && lowest < widest && -widest < highest; ++step) {
            const int edge = last->GetEdge(left.Vertex, right.Vertex);
            const MeshVertex* const third = VertexBeyond(*last, edge);
            if (!third || third == t.Vertex[corner]) return false;
            last = last->Neighbor[edge];
            const Unfolded found{third, Unfold(left, right, *third), last};
            const double direction = found.Direction();
            if (lowest < direction && direction < highest) {
                m_Seen.push_back(found);
                if (std::abs(direction) <= widest) return true;
            }
            if (direction <= 0.0)
                left = found, lowest = std::max(lowest, direction);
            else
                right = found, highest = std::min(highest, direction);
        }
        return false;
    }

    // A front that has passed its two neighbours has also passed a vertex that lies behind the line between them.
    void DropWhatLiesBehind() {
        const auto isBehind = [](const Unfolded& before, const Unfolded& seen, const Unfolded& after) {
            const GVector3 &a = before.Image, &b = after.Image;
            const double tolerance = Rounding * a.Length() * b.Length();
            return Dot(a, b) > tolerance && Cross(b - a, seen.Image - a).z < -tolerance;
        };
        std::size_t kept = 1;
        for (std::size_t i = 1; i < m_Seen.size(); ++i) {
            while (kept > 1 && isBehind(m_Seen[kept - 2], m_Seen[kept - 1], m_Seen[i])) --kept;
            m_Seen[kept++] = m_Seen[i];
        }
        m_Seen.resize(kept);
    }

    std::vector<VirtualEdge> m_Edges;
    std::vector<std::uint32_t> m_Starts;  // in these; three for each triangle, and the end
    std::vector<Unfolded> m_Seen;         // from the corner at work
};

// ---- The front in one triangle

// A final vertex, as seen from the one whose distance is wanted.
struct Source {
    const MeshVertex* Vertex;
    double Length;  // of the edge to it, which may be a virtual one
    double Distance;
    std::uint32_t Start;
};

// When a straight front that has passed both sources arrives; Unreached if it doesn't come from between them.
double StraightArrival(const Source& first, const Source& second, double cosine) {
    const Source& later = second.Distance > first.Distance ? second : first;
    const Source& earlier = &later == &first ? second : first;

    // The letters are those of the first paper. The front takes u from the earlier source to the later, and t to the
    // vertex.
    const double u = later.Distance - earlier.Distance, a = later.Length, b = earlier.Length;
    const double alpha = a * a + b * b - 2.0 * a * b * cosine, beta = 2.0 * b * u * (a * cosine - b);
    const double gamma = b * b * (u * u - (1.0 - cosine * cosine) * a * a);
    const double discriminant = beta * beta - 4.0 * alpha * gamma;
    if (!(alpha > 0.0 && discriminant >= 0.0)) return Unreached;
    const double t = (std::sqrt(discriminant) - beta) / (2.0 * alpha);
    if (t <= u) return Unreached;
    const double s = (t - u) * b / t;
    return a * cosine < s && s * cosine < a ? earlier.Distance + t : Unreached;
}

// The same for a round front. Its start is unfolded into the plane of the three: there the first source is the origin,
// the second one lies on the x axis, the vertex above it, and the start below.
double RoundArrival(const Source& first, const Source& second, double cosine) {
    const double a = first.Length, b = second.Length, d = first.Distance, e = second.Distance;
    const double width = std::sqrt(a * a + b * b - 2.0 * a * b * cosine);
    if (!(width > 0.0)) return Unreached;
    const double x = a * (a - b * cosine) / width, y = a * b * std::sqrt(std::max(0.0, 1.0 - cosine * cosine)) / width;
    const double startX = 0.5 * ((d - e) * (d + e) / width + width), depth = std::sqrt((d - startX) * (d + startX));
    const double crossing = (startX * y + x * depth) / (y + depth);
    return 0.0 <= crossing && crossing <= width ? std::hypot(x - startX, y + depth) : Unreached;
}

// ---- The march

// Goes on from what is known exactly around the starts.
class March {
public:
    March(const Mesh& mesh, ExactGeodesics&& known, const std::function<void()>& pause)
        : m_Pause(pause),
          m_VirtualEdges(mesh, pause),
          m_Links(mesh.GetVertexCount(), [&](const auto& add) { ForEachLink(mesh, add); }),
          m_Distances(std::move(known.Distances)),
          m_Starts(std::move(known.Starts)),
          m_IsFinal(mesh.GetVertexCount()),
          m_ExactUpTo(known.Reach) {}

    GeodesicDistance::Output Run() && {
        for (std::uint32_t i = 0; i < m_Distances.size(); ++i)
            if (m_Distances[i] < Unreached) m_Band.emplace(m_Distances[i], i);
        for (std::uint32_t step = 0; !m_Band.empty(); ++step) {
            if (step % BetweenPauses == 0) m_Pause();
            const std::uint32_t nearest = m_Band.top().second;
            m_Band.pop();
            if (m_IsFinal[nearest]) continue;  // it was in the band with a smaller distance, too
            m_IsFinal[nearest] = true;
            for (const Link& link : m_Links[nearest]) Approach(link);
        }
        return {std::move(m_Distances), std::move(m_Starts)};
    }

private:
    // From a vertex to a corner that it may bring the front to. The corner sees, side by side, its next corner, the
    // ends of its virtual edges and its previous corner: these have the places from 0 on.
    struct Link {
        const Triangle* In;
        int Corner, Place;
    };

    // Calls add(vertex, link).
    template <class Add>
    void ForEachLink(const Mesh& mesh, const Add& add) const {
        for (const Triangle* const t : mesh.GetTriangles()) {
            for (const int corner : {0, 1, 2}) {
                int place = 0;
                add(t->Vertex[NextCorner(corner)]->TableIndex, Link{t, corner, place++});
                for (const VirtualEdge& edge : m_VirtualEdges.At(*t, corner))
                    add(edge.Far->TableIndex, Link{t, corner, place++});
                add(t->Vertex[PreviousCorner(corner)]->TableIndex, Link{t, corner, place});
            }
        }
    }

    // Gives the vertex in a corner the way from one that has just become final, or from between it and those beside it,
    // if that is shorter.
    void Approach(const Link& link) {
        const Triangle& t = *link.In;
        const MeshVertex& v = *t.Vertex[link.Corner];
        const std::uint32_t i = v.TableIndex;
        if (m_Distances[i] <= m_ExactUpTo) return;
        double nearest = m_IsFinal[i] ? m_Distances[i] * (1.0 - Rounding) : m_Distances[i];
        std::uint32_t start = GeodesicDistance::UnreachedMark;
        const auto offer = [&](double distance, const Source& nearer) {
            if (distance < nearest) nearest = distance, start = nearer.Start;
        };
        const auto offerBetween = [&](const Source& a, const Source& b, double cosine, const Triangle& in) {
            offer(Arrival(a, b, cosine, in), a.Length < b.Length ? a : b);
        };

        const std::span<const VirtualEdge> edges = m_VirtualEdges.At(t, link.Corner);
        const int last = int(edges.size()) + 1;
        const auto sourceAt = [&](int place) {
            if (place > 0 && place < last) return SourceAt(*edges[place - 1].Far, edges[place - 1].Length);
            const MeshVertex& w = *t.Vertex[place == 0 ? NextCorner(link.Corner) : PreviousCorner(link.Corner)];
            return m_IsFinal[w.TableIndex] ? SourceAt(w, (w.Position - v.Position).Length()) : std::nullopt;
        };
        const std::optional<Source> source = sourceAt(link.Place);
        if (!source) return;
        offer(source->Distance + source->Length, *source);
        if (link.Place == 0 || link.Place == last) {
            if (const std::optional<Source> other = sourceAt(last - link.Place)) {
                const GVector3 way = source->Vertex->Position - v.Position,
                               toOther = other->Vertex->Position - v.Position;
                const double cosine = Dot(way, toOther) / (source->Length * other->Length);
                link.Place == 0 ? offerBetween(*source, *other, cosine, t) : offerBetween(*other, *source, cosine, t);
            }
        }
        for (const int place : {link.Place - 1, link.Place + 1}) {
            const std::optional<Source> beside =
                edges.empty() || place < 0 || place > last ? std::nullopt : sourceAt(place);
            if (!beside) continue;
            const int later = std::max(place, link.Place);
            const VirtualEdge& edge = edges[std::min(later, last - 1) - 1];
            const double cosine = later < last ? edge.CosineBefore : edge.CosineAfter;
            place == later ? offerBetween(*source, *beside, cosine, *edge.Last)
                           : offerBetween(*beside, *source, cosine, *edge.Last);
        }

        if (start == GeodesicDistance::UnreachedMark) return;
        m_Distances[i] = nearest, m_Starts[i] = start, m_IsFinal[i] = false;
        m_Band.emplace(nearest, i);
    }

    std::optional<Source> SourceAt(const MeshVertex& v, double length) const {
        const std::uint32_t i = v.TableIndex;
        return m_IsFinal[i] ? std::optional(Source{&v, length, m_Distances[i], m_Starts[i]}) : std::nullopt;
    }

    // Of a front between two sources, which may be joined by an edge of the triangle.
    double Arrival(const Source& a, const Source& b, double cosine, const Triangle& in) const {
        if (cosine < -Rounding) return Unreached;
        const int edge = in.GetEdge(a.Vertex, b.Vertex);
        if (edge >= 0 && !in.Neighbor[edge]) return Unreached;  // nothing comes over a border
        if (a.Start != b.Start) {
            // From a start itself, the way along the edge is the shortest.
            const bool isFromStart = a.Distance == 0.0 || b.Distance == 0.0;
            return isFromStart ? Unreached : StraightArrival(a, b, cosine);
        }
        return RoundArrival(a, b, cosine);
    }

    using Waiting = std::pair<double, std::uint32_t>;  // the distance and the index of a vertex

    const std::function<void()>& m_Pause;
    const VirtualEdges m_VirtualEdges;
    const Collection::PackedLists<Link> m_Links;  // by vertex
    std::vector<double> m_Distances;
    std::vector<std::uint32_t> m_Starts;
    std::vector<bool> m_IsFinal;
    const double m_ExactUpTo;
    std::priority_queue<Waiting, std::vector<Waiting>, std::greater<>> m_Band;
};

GeodesicDistance::Output FindDistances(const Mesh& mesh, const std::vector<std::uint32_t>& starts,
                                       const std::function<void()>& pause) {
    // Takes some 20 ms. Fronts err by a share of an edge, so what counts is that the first dozens of edges are exact.
    constexpr std::size_t Effort = 50'000;
    ExactGeodesics known = FindExactGeodesics(mesh, starts, Effort);
    if (std::isinf(known.Reach)) return {std::move(known.Distances), std::move(known.Starts)};
    return March(mesh, std::move(known), pause).Run();
}

void WarnOfUnreachedVertices(const Mesh& mesh) {
    DebugTool::LoggerEmpty& log = DebugTool::DebugToolsManager::GetInstance().Log();
    if (!log.IsActivated()) return;
    log.LogFormatted(Log::Verbosity::Error, "Geodesic Distance: max loop reached. Emergency break. Mesh is {}.\n",
                     mesh.IsManifold() == Mesh::ExitCodeManifold::NotManifold ? "non-manifold" : "manifold");
}

Result<GeodesicDistance::Output, ExitCode> Run(const GeodesicDistance::Input& iParam,
                                               const std::function<void()>& pause) {
    const Mesh& mesh = iParam.Mesh;
    DebugTool::Dump().Mesh("GeodesicDistance_Mesh", mesh);
    if (mesh.IsEmpty() || mesh.CountPieces(/*recount=*/false) > 1) return {{}, ExitCode::InvalidMesh};
    if (iParam.StartVertices.empty() || std::ranges::max(iParam.StartVertices) >= mesh.GetVertexCount())
        return {{}, ExitCode::InvalidStartVertices};
    if (HasBrokenLinks(mesh)) return {{}, ExitCode::InvalidMesh};

    GeodesicDistance::Output output = FindDistances(mesh, iParam.StartVertices, pause);
    assert(std::ranges::equal(output.Distances, output.NearestStartVertices, [](double distance, std::uint32_t start) {
        return (distance == Unreached) == (start == GeodesicDistance::UnreachedMark);
    }));
    if (std::ranges::find(output.Distances, Unreached) != output.Distances.end()) WarnOfUnreachedVertices(mesh);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<GeodesicDistance::Output, ExitCode> Details::ComputeGeodesicDistance(const GeodesicDistance::Input& iParam,
                                                                            const std::function<void()>& pause) {
    KYL_TRACE(iParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, pause);
}

Result<GeodesicDistance::Output, ExitCode> GeodesicDistance::Compute(const Input& iParam) {
    return Details::ComputeGeodesicDistance(iParam, [] {});
}

}  // namespace kyl::Algo::Analysis
