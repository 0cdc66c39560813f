// Fast marching on triangles (Kimmel and Sethian, "Computing geodesic paths on manifolds", 1998). Vertices become final
// in the order of their distances, as in Dijkstra's search; but a vertex also gets a distance from a straight front
// that crosses a triangle whose two other corners are final.
//
// That works for acute corners only. An obtuse one is split beforehand by a virtual edge, to a vertex found by
// unfolding the triangles beyond it into its plane. Among long, thin triangles fronts often come late or never, so the
// way along each edge always counts as well: no distance is longer than the shortest path of edges. Fronts may also
// come out of order there. So a vertex that became final with too long a distance is opened again.
#include "kyl/algo/analysis/GeodesicDistance.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <optional>
#include <queue>
#include <ranges>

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
constexpr int LongestStrip = 100;  // in triangles; without a bound, one could circle a vertex for ever

// ---- The triangles around each vertex

// Also where several fans touch in one vertex: a walk from one of its triangles would miss the others.
class Corners {
public:
    // Those that isListed(triangle, corner) accepts.
    template <class IsListed>
    Corners(const Mesh& mesh, const IsListed& isListed)
        : m_Triangles(mesh.GetVertexCount(), [&](const auto& add) {
              for (const Triangle* const t : mesh.GetTriangles())
                  for (const int corner : {0, 1, 2})
                      if (isListed(*t, corner)) add(t->Vertex[corner]->TableIndex, t);
          }) {}

    // visit(triangle, corner of the vertex), by falling indices of the triangles
    template <class Visit>
    void ForEachAt(const MeshVertex& v, const Visit& visit) const {
        for (const Triangle* const t : std::views::reverse(m_Triangles[v.TableIndex]))
            visit(*t, t->FindVertexIndex(&v));
    }

private:
    Collection::PackedLists<const Triangle*> m_Triangles;  // of each vertex
};

bool HasBrokenLinks(const Mesh& mesh) {
    return std::ranges::any_of(mesh.GetTriangles(), [](const Triangle* t) {
        return std::ranges::any_of(t->Vertex, [t](const MeshVertex* v) {
            TriangleFanCursor across(t, v);
            across.Forward();
            return across.GetState() == TriangleFanCursor::State::Broken;
        });
    });
}

// ---- Virtual edges

struct VirtualEdge {
    const MeshVertex* Far = nullptr;
    double Length = 0.0;  // unfolded
};

class VirtualEdges {
public:
    explicit VirtualEdges(const Mesh& mesh)
        : m_Edges(3 * std::size_t(mesh.GetTriangleCount())), m_HasAny(mesh.GetVertexCount()) {
        for (const Triangle* const t : mesh.GetTriangles())
            for (int corner = 0; corner < 3; ++corner) SplitIfObtuse(*t, corner);
    }
    const VirtualEdge& At(const Triangle& t, int corner) const { return m_Edges[SlotOf(t, corner)]; }
    bool HasAny(const MeshVertex& v) const { return m_HasAny[v.TableIndex]; }

private:
    // A vertex of the strip, and where it comes to lie in the plane z = 0. The obtuse corner is the origin there, and
    // its bisector the x axis.
    struct Unfolded {
        const MeshVertex* Vertex;
        GVector3 Image;
    };

    static std::size_t SlotOf(const Triangle& t, int corner) {
        return 3 * std::size_t(t.TableIndex) + std::size_t(corner);
    }

    void AddUnlessTaken(const Triangle& t, int corner, const VirtualEdge& edge) {
        if (At(t, corner).Far) return;
        m_Edges[SlotOf(t, corner)] = edge;
        m_HasAny[t.Vertex[corner]->TableIndex] = true;
    }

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
        const double angle = std::acos(std::clamp(Dot(toA.Normalized(), toB.Normalized()), -1.0, 0.0));
        const double steepest = std::tan(std::numbers::pi - angle);  // of a virtual edge, against the bisector
        const double cosine = std::cos(0.5 * angle), sine = std::sin(0.5 * angle);
        Unfolded left{a, toA.Length() * GVector3(cosine, -sine, 0.0)},
            right{b, toB.Length() * GVector3(cosine, sine, 0.0)};

        // The strip follows the bisector. Only what lies between the slopes of its sides so far can be seen through it.
        double lowest = -steepest, highest = steepest;
        const Triangle* last = &t;
        for (int step = 0; step < LongestStrip && lowest < highest; ++step) {
            const Triangle* const next = last->Neighbor[last->GetEdge(left.Vertex, right.Vertex)];
            const int entry = next ? next->GetEdge(left.Vertex, right.Vertex) : -1;
            if (entry < 0) return;
            const MeshVertex* const third = next->Vertex[PreviousCorner(entry)];
            if (third == t.Vertex[corner]) return;
            const GVector3 image = Unfold(left, right, *third);
            const double slope = image.y / image.x;
            if (lowest < slope && slope < highest) {
                AddUnlessTaken(t, corner, {third, image.Length()});
                AddUnlessTaken(*next, PreviousCorner(entry), {t.Vertex[corner], image.Length()});
                return;
            }
            (image.y <= 0.0 ? left : right) = {third, image};
            (image.y <= 0.0 ? lowest : highest) = image.y <= 0.0 ? std::max(lowest, slope) : std::min(highest, slope);
            last = next;
        }
    }

    std::vector<VirtualEdge> m_Edges;  // three for each triangle
    std::vector<bool> m_HasAny;        // by vertex
};

// ---- The front in one triangle

// A final vertex, as seen from the one whose distance is wanted.
struct Source {
    GVector3 Way;   // to it
    double Length;  // of the edge, which may be a virtual one
    double Distance;
    std::uint32_t Start;
};

// When a straight front that has passed both sources arrives; along an edge, if it doesn't come from between them.
double Arrival(const Source& first, const Source& second) {
    const Source& later = second.Distance > first.Distance ? second : first;
    const Source& earlier = &later == &first ? second : first;
    const double alongEdge = std::min(later.Length + later.Distance, earlier.Length + earlier.Distance);
    if (Dot(later.Way, earlier.Way) <= 0.0) return alongEdge;

    // The letters are those of the paper. The front takes u from the earlier source to the later, and t to the vertex.
    const double cosine = Dot(later.Way.Normalized(), earlier.Way.Normalized());
    const double u = later.Distance - earlier.Distance, a = later.Length, b = earlier.Length;
    const double alpha = a * a + b * b - 2.0 * a * b * cosine, beta = 2.0 * b * u * (a * cosine - b);
    const double gamma = b * b * (u * u - (1.0 - cosine * cosine) * a * a);
    const double discriminant = beta * beta - 4.0 * alpha * gamma;
    if (!(alpha > 0.0 && discriminant >= 0.0)) return alongEdge;
    const double t = (std::sqrt(discriminant) - beta) / (2.0 * alpha);
    if (t <= u) return alongEdge;
    const double s = (t - u) * b / t;
    return a * cosine < s && s < a / cosine ? earlier.Distance + t : alongEdge;
}

// ---- The march

class March {
public:
    explicit March(const Mesh& mesh)
        : m_Mesh(mesh),
          m_Corners(mesh, [](const Triangle&, int) { return true; }),
          m_VirtualEdges(mesh),
          m_SplitCorners(mesh, [this](const Triangle& t, int corner) { return m_VirtualEdges.At(t, corner).Far; }),
          m_Distances(mesh.GetVertexCount(), Unreached),
          m_Starts(mesh.GetVertexCount(), GeodesicDistance::UnreachedMark),
          m_IsFinal(mesh.GetVertexCount()) {}

    // The starts and their neighbours are final at once.
    void Seed(const std::vector<std::uint32_t>& starts) {
        for (const std::uint32_t start : starts) {
            const MeshVertex& origin = m_Mesh.GetVertex(start);
            m_Distances[start] = 0.0, m_Starts[start] = start, m_IsFinal[start] = true;
            ForEachNeighbor(origin, [&](const MeshVertex& v) {
                const std::uint32_t i = v.TableIndex;
                const double length = (v.Position - origin.Position).Length();
                if (length < m_Distances[i]) m_Distances[i] = length, m_Starts[i] = start, m_IsFinal[i] = true;
            });
        }
        // Nothing becomes final from here on, so once for each vertex is enough, however many starts it lies beside.
        std::vector<bool> isDone(m_IsFinal.size());
        const auto isFirstTime = [&](const MeshVertex& v) {
            const bool isFirst = !isDone[v.TableIndex];
            isDone[v.TableIndex] = true;
            return isFirst;
        };
        for (const std::uint32_t start : starts)
            ForEachNeighbor(m_Mesh.GetVertex(start), [&](const MeshVertex& v) {
                if (!isFirstTime(v)) return;
                ForEachNeighbor(v, [&](const MeshVertex& next) {
                    if (!m_IsFinal[next.TableIndex] && m_VirtualEdges.HasAny(next) && isFirstTime(next))
                        Recompute(next);
                });
                OfferAround(v);
            });
    }

    void Run() {
        while (!m_Band.empty()) {
            const std::uint32_t nearest = m_Band.top().second;
            m_Band.pop();
            if (m_IsFinal[nearest]) continue;  // it was in the band with a smaller distance, too
            // The far end of a virtual edge may have become final meanwhile.
            const MeshVertex& v = m_Mesh.GetVertex(nearest);
            if (m_VirtualEdges.HasAny(v)) Recompute(v);
            m_IsFinal[nearest] = true;
            RecomputeAround(v);
        }
    }

    GeodesicDistance::Output TakeOutput() { return {std::move(m_Distances), std::move(m_Starts)}; }

private:
    template <class Visit>
    void ForEachNeighbor(const MeshVertex& v, const Visit& visit) {
        ForEachEdge(v, [&](const MeshVertex& neighbor, const Triangle&, int) { visit(neighbor); });
    }
    // visit(other end, a triangle at the edge, the edge in it)
    template <class Visit>
    void ForEachEdge(const MeshVertex& v, const Visit& visit) {
        m_Corners.ForEachAt(v, [&](const Triangle& t, int corner) {
            const int last = PreviousCorner(corner);
            visit(*t.Vertex[NextCorner(corner)], t, corner);
            if (!t.Neighbor[last]) visit(*t.Vertex[last], t, last);
        });
    }

    // The centre has just become final. What its neighbours are offered by triangles without it, they know already; a
    // virtual edge may have changed that, since it leads from afar.
    void RecomputeAround(const MeshVertex& centre) {
        ForEachEdge(centre, [&](const MeshVertex& v, const Triangle& t, int edge) {
            if (m_IsFinal[v.TableIndex] || !m_VirtualEdges.HasAny(v)) return;
            // Of equal offers the first one counts, so they come in the order in which Recompute() makes them.
            m_Offering.assign(1, &t);
            if (t.Neighbor[edge]) m_Offering.push_back(t.Neighbor[edge]);
            m_SplitCorners.ForEachAt(v, [this](const Triangle& split, int) { m_Offering.push_back(&split); });
            std::ranges::sort(m_Offering, std::greater(), [](const Triangle* each) { return each->TableIndex; });
            const double before = m_Distances[v.TableIndex];
            for (const Triangle* const each : m_Offering) Offer(*each, each->FindVertexIndex(&v));
            PutInBand(v, before);
        });
        OfferAround(centre);
    }

    void ReopenIfLate(const MeshVertex& v, const MeshVertex& nearer) {
        constexpr double Rounding = 1e-9;
        const std::uint32_t i = v.TableIndex, from = nearer.TableIndex;
        const double late = m_Distances[i] * (1.0 - Rounding);
        if (m_Distances[from] >= late) return;
        const double distance = m_Distances[from] + (v.Position - nearer.Position).Length();
        if (distance >= late) return;
        m_Distances[i] = distance, m_Starts[i] = m_Starts[from], m_IsFinal[i] = false;
        m_Band.emplace(distance, i);
    }

    // To the neighbours without virtual edges.
    void OfferAround(const MeshVertex& centre) {
        m_Corners.ForEachAt(centre, [&](const Triangle& t, int corner) {
            for (const int k : {NextCorner(corner), PreviousCorner(corner)}) {
                const MeshVertex& v = *t.Vertex[k];
                if (m_IsFinal[v.TableIndex]) ReopenIfLate(v, centre);
                if (m_IsFinal[v.TableIndex] || m_VirtualEdges.HasAny(v)) continue;
                const double before = m_Distances[v.TableIndex];
                Offer(t, k);
                PutInBand(v, before);
            }
        });
    }

    void Recompute(const MeshVertex& v) {
        const double before = m_Distances[v.TableIndex];
        m_Corners.ForEachAt(v, [&](const Triangle& t, int corner) { Offer(t, corner); });
        PutInBand(v, before);
    }

    void PutInBand(const MeshVertex& v, double before) {
        const std::uint32_t i = v.TableIndex;
        if (m_Distances[i] < before) m_Band.emplace(m_Distances[i], i);
    }

    void Offer(const Triangle& t, int corner) {
        const MeshVertex& v = *t.Vertex[corner];
        const std::uint32_t i = v.TableIndex;
        const auto offer = [&](double distance, const Source& nearer) {
            if (distance < m_Distances[i]) m_Distances[i] = distance, m_Starts[i] = nearer.Start;
        };
        const auto p = SourceFor(v, *t.Vertex[NextCorner(corner)]), q = SourceFor(v, *t.Vertex[PreviousCorner(corner)]);
        if (!p && !q) return;
        if (p) offer(p->Distance + p->Length, *p);
        if (q) offer(q->Distance + q->Length, *q);
        const VirtualEdge& bridge = m_VirtualEdges.At(t, corner);
        if (!bridge.Far) {
            if (p && q) offer(Arrival(*p, *q), p->Length < q->Length ? *p : *q);
        } else if (auto far = SourceFor(v, *bridge.Far)) {
            far->Length = bridge.Length;
            if (p) offer(Arrival(*p, *far), p->Length < far->Length ? *p : *far);
            if (q) offer(Arrival(*far, *q), q->Length < far->Length ? *q : *far);
        }
    }

    std::optional<Source> SourceFor(const MeshVertex& v, const MeshVertex& other) const {
        const std::uint32_t i = other.TableIndex;
        if (!m_IsFinal[i]) return {};
        const GVector3 way = other.Position - v.Position;
        return Source{way, way.Length(), m_Distances[i], m_Starts[i]};
    }

    using Waiting = std::pair<double, std::uint32_t>;  // the distance and the index of a vertex

    const Mesh& m_Mesh;
    const Corners m_Corners;
    const VirtualEdges m_VirtualEdges;
    const Corners m_SplitCorners;  // those with a virtual edge
    std::vector<double> m_Distances;
    std::vector<std::uint32_t> m_Starts;
    std::vector<bool> m_IsFinal;
    std::vector<const Triangle*> m_Offering;
    std::priority_queue<Waiting, std::vector<Waiting>, std::greater<>> m_Band;
};

void WarnOfUnreachedVertices(const Mesh& mesh) {
    DebugTool::LoggerEmpty& log = DebugTool::DebugToolsManager::GetInstance().Log();
    if (!log.IsActivated()) return;
    log.LogFormatted(Log::Verbosity::Error, "Geodesic Distance: max loop reached. Emergency break. Mesh is {}.\n",
                     mesh.IsManifold() == Mesh::ExitCodeManifold::NotManifold ? "non-manifold" : "manifold");
}

Result<GeodesicDistance::Output, ExitCode> Run(const GeodesicDistance::Input& iParam) {
    const Mesh& mesh = iParam.Mesh;
    DebugTool::Dump().Mesh("GeodesicDistance_Mesh", mesh);
    if (mesh.IsEmpty() || mesh.CountPieces(/*recount=*/false) > 1) return {{}, ExitCode::InvalidMesh};
    if (iParam.StartVertices.empty() || std::ranges::max(iParam.StartVertices) >= mesh.GetVertexCount())
        return {{}, ExitCode::InvalidStartVertices};
    if (HasBrokenLinks(mesh)) return {{}, ExitCode::InvalidMesh};

    March march(mesh);
    march.Seed(iParam.StartVertices);
    march.Run();
    GeodesicDistance::Output output = march.TakeOutput();
    assert(std::ranges::equal(output.Distances, output.NearestStartVertices, [](double distance, std::uint32_t start) {
        return (distance == Unreached) == (start == GeodesicDistance::UnreachedMark);
    }));
    if (std::ranges::find(output.Distances, Unreached) != output.Distances.end()) WarnOfUnreachedVertices(mesh);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<GeodesicDistance::Output, ExitCode> GeodesicDistance::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Analysis
