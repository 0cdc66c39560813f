// Fast marching on triangles (Kimmel and Sethian, "Computing geodesic paths on manifolds", 1998). Vertices become final
// in the order of their distances, as in Dijkstra's search; but a vertex gets its distance from a straight front that
// crosses a triangle whose two other corners are final.
//
// That works for acute corners only. An obtuse one is split beforehand by a virtual edge, to a vertex found by
// unfolding the triangles beyond it into its plane. A corner with a virtual edge waits for the far end, and such waits
// may hold the front up; it is then pushed on without virtual edges, in a repair sweep.
#include "kyl/algo/analysis/GeodesicDistance.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <queue>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::Algo::Analysis {

using namespace Data::Primitive;
using ExitCode = GeodesicDistance::ExitCode;

namespace {

constexpr double Unreached = GeodesicDistance::UnreachedDistance;
constexpr int MostSweeps = 100;
constexpr int LongestStrip = 100;  // in triangles; without a bound, one could circle a vertex for ever

// ---- Virtual edges

struct VirtualEdge {
    const MeshVertex* Far = nullptr;
    double Length = 0.0;  // unfolded
};

class VirtualEdges {
public:
    explicit VirtualEdges(const Mesh& mesh)
        : m_Edges(3 * std::size_t(mesh.GetTriangleCount())), m_HasAny(mesh.GetVertexCount()) {
        for (const MeshVertex* const v : mesh.GetVertices())
            WalkFan(v->TriUsing, v, [&](const Triangle& t, int corner) {
                if (corner >= 0) SplitIfObtuse(t, corner);
            });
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

        // The strip turns about one end of the first edge: it is given up when both have been left behind.
        const Triangle* last = &t;
        for (int step = 0; step < LongestStrip && (left.Vertex == a || right.Vertex == b); ++step) {
            const Triangle* const next = last->Neighbor[last->GetEdge(left.Vertex, right.Vertex)];
            const int entry = next ? next->GetEdge(left.Vertex, right.Vertex) : -1;
            if (entry < 0) return;
            const MeshVertex* const third = next->Vertex[PreviousCorner(entry)];
            if (third == t.Vertex[corner]) return;
            const GVector3 image = Unfold(left, right, *third);
            if (std::abs(image.y) < steepest * std::abs(image.x)) {
                AddUnlessTaken(t, corner, {third, image.Length()});
                AddUnlessTaken(*next, PreviousCorner(entry), {t.Vertex[corner], image.Length()});
                return;
            }
            (image.y <= 0.0 ? left : right) = {third, image};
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
          m_VirtualEdges(mesh),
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
        for (const std::uint32_t start : starts)
            ForEachNeighbor(m_Mesh.GetVertex(start), [&](const MeshVertex& v) { RecomputeAround(v); });
    }

    // False when some vertices stay unreached.
    bool Sweep() {
        for (int sweep = 0; sweep < MostSweeps && !m_IsBroken; ++sweep) {
            DrainBand();
            if (std::ranges::find(m_Distances, Unreached) == m_Distances.end()) return true;
            Repair();
            if (m_Band.empty()) break;  // further sweeps would find the same
        }
        return false;
    }

    bool MetBrokenLinks() const { return m_IsBroken; }
    GeodesicDistance::Output TakeOutput() { return {std::move(m_Distances), std::move(m_Starts)}; }

private:
    enum class Edges { Real, RealAndVirtual };

    template <class Visit>
    void ForEachCorner(const MeshVertex& v, const Visit& visit) {
        const auto state = WalkFan(v.TriUsing, &v, [&](const Triangle& t, int corner) {
            if (corner >= 0) visit(t, corner);
        });
        if (state == TriangleFanCursor::State::Broken) m_IsBroken = true;
    }

    template <class Visit>
    void ForEachNeighbor(const MeshVertex& v, const Visit& visit) {
        ForEachCorner(v, [&](const Triangle& t, int corner) {
            visit(*t.Vertex[NextCorner(corner)]);
            if (!t.Neighbor[PreviousCorner(corner)]) visit(*t.Vertex[PreviousCorner(corner)]);
        });
    }

    void DrainBand() {
        while (!m_Band.empty()) {
            const std::uint32_t nearest = m_Band.top().second;
            m_Band.pop();
            if (m_IsFinal[nearest]) continue;  // it was in the band with a smaller distance, too
            m_IsFinal[nearest] = true;
            RecomputeAround(m_Mesh.GetVertex(nearest));
        }
    }

    void Repair() {
        for (const MeshVertex* const v : m_Mesh.GetVertices())
            if (!m_IsFinal[v->TableIndex]) Recompute(*v, Edges::Real);
    }

    // The centre has just become final. What its neighbours are offered by triangles without it, they know already; a
    // virtual edge may have changed that, since it leads from afar.
    void RecomputeAround(const MeshVertex& centre) {
        ForEachNeighbor(centre, [&](const MeshVertex& v) {
            if (!m_IsFinal[v.TableIndex] && m_VirtualEdges.HasAny(v)) Recompute(v, Edges::RealAndVirtual);
        });
        ForEachCorner(centre, [&](const Triangle& t, int corner) {
            for (const int k : {NextCorner(corner), PreviousCorner(corner)}) {
                const MeshVertex& v = *t.Vertex[k];
                if (m_IsFinal[v.TableIndex] || m_VirtualEdges.HasAny(v)) continue;
                const double before = m_Distances[v.TableIndex];
                Offer(t, k, Edges::Real);
                PutInBand(v, before);
            }
        });
    }

    void Recompute(const MeshVertex& v, Edges edges) {
        const double before = m_Distances[v.TableIndex];
        ForEachCorner(v, [&](const Triangle& t, int corner) { Offer(t, corner, edges); });
        PutInBand(v, before);
    }

    void PutInBand(const MeshVertex& v, double before) {
        const std::uint32_t i = v.TableIndex;
        if (m_Distances[i] < before) m_Band.emplace(m_Distances[i], i);
    }

    // A distance never grows again: what a repair has found stays, even if the virtual edges offer nothing.
    void Offer(const Triangle& t, int corner, Edges edges) {
        const MeshVertex& v = *t.Vertex[corner];
        const std::uint32_t i = v.TableIndex;
        const auto offer = [&](double distance, const Source& nearer) {
            if (distance < m_Distances[i]) m_Distances[i] = distance, m_Starts[i] = nearer.Start;
        };
        const auto p = SourceFor(v, *t.Vertex[NextCorner(corner)]), q = SourceFor(v, *t.Vertex[PreviousCorner(corner)]);
        if (!p && !q) return;
        const VirtualEdge& bridge = m_VirtualEdges.At(t, corner);
        if (edges == Edges::Real || !bridge.Far) {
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
    const VirtualEdges m_VirtualEdges;
    std::vector<double> m_Distances;
    std::vector<std::uint32_t> m_Starts;
    std::vector<bool> m_IsFinal;
    std::priority_queue<Waiting, std::vector<Waiting>, std::greater<>> m_Band;
    bool m_IsBroken = false;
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

    March march(mesh);
    march.Seed(iParam.StartVertices);
    const bool hasReachedAll = march.Sweep();
    if (march.MetBrokenLinks()) return {{}, ExitCode::InvalidMesh};
    if (!hasReachedAll) WarnOfUnreachedVertices(mesh);
    return {march.TakeOutput(), ExitCode::Success};
}

}  // namespace

Result<GeodesicDistance::Output, ExitCode> GeodesicDistance::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Analysis
