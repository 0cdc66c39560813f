// A pass only reads the mesh. It notes which triangles and vertices go and which triangles come, with no two operations
// on the same triangle, and then builds a new mesh from arrays.
#include "kyl/algo/meshhealing/SuppressDegeneratedTriangles.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <numeric>
#include <optional>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "kyl/algo/meshhealing/ExtractEdgeInfo.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/MendFolds_internal.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = SuppressDegeneratedTriangles::ExitCode;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::HasRepeatedCorner;
using Data::Surface::Details::FanOf;
using Data::Surface::Details::SeparateFans;
using MeshRepair::Details::MergeDoubleVertices;
using Reconstruction::CreateMesh;

namespace {

constexpr int MostPasses = 11;       // removing some may flatten others; no reason known for just 11
constexpr double FlatCosine = 0.98;  // 11.5 degrees

using Triangles = std::vector<const Triangle*>;
using Vertices = std::vector<const MeshVertex*>;

double ShortestEdge(const Triangle& t) {
    return std::min({(t.Corner(1) - t.Corner(0)).Length(), (t.Corner(2) - t.Corner(1)).Length(),
                     (t.Corner(0) - t.Corner(2)).Length()});
}

bool IsDegenerated(const Triangle& t, double tolerance) {
    return HasRepeatedCorner(t) || ShortestEdge(t) < tolerance || t.GetArea() < tolerance * t.LongestEdge();
}

Triangles FindDegenerated(const Mesh& mesh, double tolerance) {
    Triangles found;
    for (const Triangle* const t : mesh.GetTriangles())
        if (IsDegenerated(*t, tolerance)) found.push_back(t);
    return found;
}

// A repeated one, else a blunt one, else the first.
int ChooseCorner(const Triangle& t) {
    for (int k = 0; k < 3; ++k)
        if (t.Vertex[k] == t.Vertex[NextCorner(k)]) return k;
    for (int k = 0; k < 3; ++k)
        if (Dot(t.Corner(NextCorner(k)) - t.Corner(k), t.Corner(PreviousCorner(k)) - t.Corner(k)) < 0.0) return k;
    return 0;
}

bool HasNormal(const Triangle& t) { return !t.IsDegenerated(0.0, 0.0); }

enum class StrategyToAdopt { Defer, CollapseFan, FlipOppositeEdge, DeleteTriangle };

struct NewTriangle {
    std::array<const MeshVertex*, 3> Corners;
    const Triangle* Origin;  // in whose place or neighbourhood it lies
};

// By their places. Where sheets touch, they have a vertex each in the same place.
struct VertexOrder {
    explicit VertexOrder(const Mesh& mesh)
        : Sorted(mesh.GetVertices().begin(), mesh.GetVertices().end()), IsTouching(Sorted.size()) {
        const auto placeOf = [](const MeshVertex* v) {
            return std::tuple(v->Position.x, v->Position.y, v->Position.z);
        };
        std::ranges::stable_sort(Sorted, {}, placeOf);
        for (std::size_t i = 1; i < Sorted.size(); ++i)
            if (placeOf(Sorted[i]) == placeOf(Sorted[i - 1]))
                IsTouching[Sorted[i]->TableIndex] = IsTouching[Sorted[i - 1]->TableIndex] = true;
    }
    Vertices Sorted;
    std::vector<bool> IsTouching;  // by table index
};

// Whose triangles take after those of the former one.
std::optional<Mesh> Build(const Mesh& former, const std::vector<GPointDouble>& points,
                          const std::vector<unsigned>& indices, const std::vector<const Triangle*>& origins) {
    auto [mesh, code] = CreateMesh::Compute({points, indices});
    if (code != CreateMesh::ExitCode::Success) return std::nullopt;
    if (Data::Surface::HasCarriedData(former.Convert())) Data::Surface::CarryOver(origins, mesh.Convert());
    return mesh;
}

enum class Welding {
    AllOver,     // whatever lies within the tolerance
    AlongEdges,  // sheets that touch keep their own vertices, and stay on each other
};

class Pass {
public:
    Pass(const Mesh& mesh, const Triangles& degenerated, double tolerance, Welding welding)
        : m_Mesh(mesh),
          m_Tolerance(tolerance),
          m_IsDegenerated(mesh.GetTriangleCount()),
          m_IsTriangleRemoved(mesh.GetTriangleCount()),
          m_IsVertexRemoved(mesh.GetVertexCount()),
          m_Stays(welding == Welding::AllOver ? std::vector<bool>(mesh.GetVertexCount())
                                              : VertexOrder(mesh).IsTouching) {
        for (const Triangle* const t : degenerated) {
            m_IsDegenerated[t->TableIndex] = true;
            m_Fans[t->Vertex[ChooseCorner(*t)]];
        }
        for (const Triangle* const t : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k)
                if (const auto fan = m_Fans.find(t->Vertex[k]); fan != m_Fans.end())
                    if (t->FindVertexIndex(t->Vertex[k]) == k) fan->second.push_back(t);
    }

    // False when the triangle needs another pass.
    bool Treat(const Triangle& t) {
        if (m_IsTriangleRemoved[t.TableIndex]) return false;
        const int corner = ChooseCorner(t);
        Vertices ring;
        switch (ExtractFanAtVertex(t, corner, ring)) {
            case StrategyToAdopt::Defer:
                return false;
            case StrategyToAdopt::CollapseFan:
                Collapse(t.Vertex[corner], ring);
                return true;
            case StrategyToAdopt::FlipOppositeEdge:
                return Flip(t, corner);
            case StrategyToAdopt::DeleteTriangle:
                break;
        }
        m_IsTriangleRemoved[t.TableIndex] = true;
        return true;
    }

    bool HasTreatedAny() const { return std::ranges::find(m_IsTriangleRemoved, true) != m_IsTriangleRemoved.end(); }

    std::optional<Mesh> Rebuild() const {
        std::vector<GPointDouble> points;
        std::vector<unsigned> numbers, indices;
        std::vector<const Triangle*> origins;
        for (const MeshVertex* const v : m_Mesh.GetVertices()) {
            numbers.push_back(unsigned(points.size()));
            if (!m_IsVertexRemoved[v->TableIndex]) points.push_back(v->Position);
        }
        const auto emit = [&](const auto& corners, const Triangle* origin) {
            for (const MeshVertex* const v : corners) {
                assert(!m_IsVertexRemoved[v->TableIndex]);
                indices.push_back(numbers[v->TableIndex]);
            }
            origins.push_back(origin);
        };
        for (const Triangle* const t : m_Mesh.GetTriangles())
            if (!m_IsTriangleRemoved[t->TableIndex]) emit(t->Vertex, t);
        for (const NewTriangle& made : m_Flipped) emit(made.Corners, made.Origin);
        for (const NewTriangle& made : m_Filled) emit(made.Corners, made.Origin);

        return Build(m_Mesh, points, indices, origins);
    }

private:
    // For CollapseFan, the ring gets the vertices around the corner, as the triangles turn.
    StrategyToAdopt ExtractFanAtVertex(const Triangle& t, int corner, Vertices& ring) const {
        using enum StrategyToAdopt;
        const Triangles& fan = m_Fans.at(t.Vertex[corner]);
        if (std::ranges::any_of(fan, [&](const Triangle* f) { return m_IsTriangleRemoved[f->TableIndex]; }))
            return Defer;
        if (fan.size() == 1) return CollapseFan;
        if (HasRepeatedCorner(t)) return DeleteTriangle;
        if (ShortestEdge(t) < m_Tolerance) return Defer;  // welding will see to it, and would fold what a flip made

        const Triangle* const neighbours[] = {t.Neighbor[NextCorner(corner)], t.Neighbor[PreviousCorner(corner)],
                                              t.Neighbor[corner]};
        const auto [opposite, before, after] = neighbours;
        if (opposite && (!before || !after)) return FlipOppositeEdge;
        if (!opposite && !before && !after) return DeleteTriangle;
        const auto reference = std::ranges::find_if(neighbours, [](const Triangle* n) { return n && HasNormal(*n); });
        if (reference == std::end(neighbours)) return Defer;
        if (std::ranges::count_if(fan, [&](const Triangle* f) { return m_IsDegenerated[f->TableIndex]; }) > 1)
            return Defer;
        if (m_Stays[t.Vertex[corner]->TableIndex]) return FlipOppositeEdge;
        return WalkRing(t, corner, fan.size(), (*reference)->GetNormal(1), ring);
    }

    static StrategyToAdopt WalkRing(const Triangle& t, int corner, std::size_t fanSize, const GVector3& normal,
                                    Vertices& ring) {
        using enum StrategyToAdopt;
        ring = {t.Vertex[PreviousCorner(corner)]};
        const Triangle* current = t.Neighbor[PreviousCorner(corner)];
        while (ring.size() < fanSize && current && current != &t) {
            if (!HasNormal(*current)) return Defer;
            const int k = current->FindVertexIndex(t.Vertex[corner]);
            if (k < 0 || current->Vertex[NextCorner(k)] != ring.back()) return FlipOppositeEdge;
            if (Dot(current->GetNormal(1), normal) < FlatCosine) return FlipOppositeEdge;
            ring.push_back(current->Vertex[PreviousCorner(k)]);
            current = current->Neighbor[PreviousCorner(k)];
        }
        if (current != &t || ring.size() < fanSize) return FlipOppositeEdge;  // a border, or a second fan

        // The hole is closed from its last vertex, which has to see all of it.
        for (std::size_t i = 0; i + 2 < ring.size(); ++i) {
            const GPointDouble &apex = ring.back()->Position, &a = ring[i]->Position, &b = ring[i + 1]->Position;
            if (Triangle::IsDegenerated(apex, a, b, 0.0, 0.0) || Dot(Cross(a - apex, b - apex), normal) <= 0.0)
                return FlipOppositeEdge;
        }
        return CollapseFan;
    }

    void Collapse(const MeshVertex* v, const Vertices& ring) {
        m_IsVertexRemoved[v->TableIndex] = true;
        for (const Triangle* const t : m_Fans.at(v)) m_IsTriangleRemoved[t->TableIndex] = true;
        for (std::size_t i = 0; i + 2 < ring.size(); ++i)
            m_Filled.push_back({{ring.back(), ring[i], ring[i + 1]}, m_Fans.at(v).front()});
    }

    // False when it has to wait: the neighbour is gone, sheets may touch in the edge, or the new one is there already.
    bool Flip(const Triangle& t, int corner) {
        const MeshVertex* const v = t.Vertex[corner];
        if (const Triangle* const n = t.Neighbor[NextCorner(corner)]) {
            const auto stays = [&](int k) { return m_Stays[t.Vertex[k]->TableIndex]; };
            if (m_IsTriangleRemoved[n->TableIndex] || (stays(NextCorner(corner)) && stays(PreviousCorner(corner))))
                return false;
            const int edge = n->GetEdge(t.Vertex[NextCorner(corner)], t.Vertex[PreviousCorner(corner)]);
            if (edge < 0) return false;
            const MeshVertex* const apex = n->Vertex[PreviousCorner(edge)];
            const auto hasApex = [&](const Triangle* f) { return f->FindVertexIndex(apex) >= 0; };
            if (std::ranges::any_of(m_Fans.at(v), hasApex) || !m_NewEdges.insert(EdgeSignature(v, apex)).second)
                return false;
            m_Flipped.push_back({{apex, n->Vertex[edge], v}, n});
            m_Flipped.push_back({{v, n->Vertex[NextCorner(edge)], apex}, n});
            m_IsTriangleRemoved[n->TableIndex] = true;
        }
        m_IsTriangleRemoved[t.TableIndex] = true;
        return true;
    }

    const Mesh& m_Mesh;
    double m_Tolerance;
    std::vector<bool> m_IsDegenerated, m_IsTriangleRemoved, m_IsVertexRemoved, m_Stays;
    std::unordered_map<const MeshVertex*, Triangles> m_Fans;  // all triangles at each chosen corner
    std::unordered_set<std::uint64_t> m_NewEdges;             // of the flips
    std::vector<NewTriangle> m_Flipped, m_Filled;
};

// Those that would leave no slit: the border gets no longer without them, or the whole piece is like that.
std::vector<unsigned> FindRemovable(const Mesh& mesh, double tolerance) {
    std::vector<unsigned> found;
    std::vector<bool> isReached(mesh.GetTriangleCount());
    for (const Triangle* const t : FindDegenerated(mesh, tolerance)) {
        double free = 0.0, joined = 0.0;
        for (const int k : {0, 1, 2})
            (t->Neighbor[k] ? joined : free) += (t->Corner(NextCorner(k)) - t->Corner(k)).Length();
        if (joined <= FaultyEdges::Slack * free) found.push_back(t->TableIndex);
        if (isReached[t->TableIndex]) continue;
        std::vector<unsigned> piece;
        bool isWhole = true;
        const auto isAlike = [&](const Triangle& from, int edge) {
            const bool isDegenerated = IsDegenerated(*from.Neighbor[edge], tolerance);
            isWhole &= isDegenerated;
            return isDegenerated;
        };
        Data::Surface::VisitFlooded(*mesh.Convert().Triangles[t->TableIndex], isAlike, isReached,
                                    [&](const Triangle& member) { piece.push_back(member.TableIndex); });
        if (isWhole) found.insert(found.end(), piece.begin(), piece.end());
    }
    std::ranges::sort(found);
    found.erase(std::unique(found.begin(), found.end()), found.end());
    return found;
}

// Only vertices that share an edge become one. Each joins the first one around it, but none that has come too far.
// Those where sheets touch come first, and in the order of their places: so the sheets stay on each other.
std::optional<Mesh> CollapseShortEdges(const Mesh& mesh, double tolerance) {
    VertexOrder vertices(mesh);
    Vertices& order = vertices.Sorted;
    std::ranges::stable_partition(order, [&](const MeshVertex* v) { return vertices.IsTouching[v->TableIndex]; });
    std::vector<unsigned> ranks(order.size()), joined(order.size());
    std::iota(joined.begin(), joined.end(), 0u);
    for (const unsigned rank : joined) ranks[order[rank]->TableIndex] = rank;
    std::vector<std::pair<unsigned, unsigned>> edges;  // from the later vertex
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) {
            const auto [first, last] =
                std::minmax(ranks[t->Vertex[k]->TableIndex], ranks[t->Vertex[NextCorner(k)]->TableIndex]);
            edges.emplace_back(last, first);
        }
    std::ranges::sort(edges);
    for (const auto& [last, first] : edges)
        if (joined[last] == last && (order[joined[first]]->Position - order[last]->Position).Length() < tolerance)
            joined[last] = joined[first];

    std::vector<GPointDouble> points;
    std::vector<unsigned> numbers(order.size()), indices;
    for (const MeshVertex* const v : mesh.GetVertices()) {
        const unsigned rank = ranks[v->TableIndex];
        if (joined[rank] != rank) continue;
        numbers[rank] = unsigned(points.size());
        points.push_back(v->Position);
    }
    std::vector<const Triangle*> origins;
    for (const Triangle* const t : mesh.GetTriangles()) {
        const auto corner = [&](int k) { return numbers[joined[ranks[t->Vertex[k]->TableIndex]]]; };
        if (corner(0) == corner(1) || corner(1) == corner(2) || corner(2) == corner(0)) continue;
        indices.insert(indices.end(), {corner(0), corner(1), corner(2)});
        origins.push_back(t);
    }
    return Build(mesh, points, indices, origins);
}

// Nothing when no triangle is left.
std::optional<Mesh> Weld(const Mesh& mesh, double tolerance) {
    const auto [merged, code] = MergeDoubleVertices::Compute({&mesh, tolerance * tolerance});
    if (code != MergeDoubleVertices::ExitCode::Success || merged.Mesh.IsEmpty()) return std::nullopt;
    return merged.Mesh;
}

// Of places and not of order.
std::uint64_t SignatureOf(const Triangles& triangles) {
    using Math::Algebra::PlaceHash;
    std::uint64_t sum = 0;
    for (const Triangle* const t : triangles) {
        const std::uint64_t corners = PlaceHash(t->Corner(0)) + PlaceHash(t->Corner(1)) + PlaceHash(t->Corner(2));
        sum += corners * (corners >> 32 | 1);
    }
    return sum;
}

// Whether welding has joined sheets that touch: along more edges than flat triangles could tangle by themselves.
bool HasJoinedMany(const Mesh& mesh, const Mesh& former, std::size_t degenerated) {
    constexpr std::size_t MostOfEach = 3;
    return FaultyEdges(mesh).NonManifold > FaultyEdges(former).NonManifold + MostOfEach * degenerated;
}

// Nothing after an error.
std::optional<Mesh> Clean(const SuppressDegeneratedTriangles::Input& iParam, double tolerance, Welding welding) {
    Mesh mesh = *iParam.Mesh;
    Triangles degenerated = FindDegenerated(mesh, tolerance);
    std::vector<std::uint64_t> signatures;  // before each pass
    bool areJoined = false;
    for (int count = 0; count < MostPasses && !degenerated.empty(); ++count) {
        // Passes may flip the same triangles to and fro. Where that would end where it is now, it ends at once.
        const auto same = std::ranges::find(signatures, SignatureOf(degenerated));
        if (same != signatures.end() && (MostPasses - count) % (signatures.end() - same) == 0) break;
        signatures.push_back(SignatureOf(degenerated));
        Thermometer progress(0.5, ThermoShare::OfRest, iParam.ProgressBar);
        General::ThermProgress steps(&progress, double(degenerated.size()));
        Pass pass(mesh, degenerated, tolerance, welding);
        bool isDone = true;
        for (const Triangle* const t : degenerated) {
            steps.Progress(1, ProgressMode::Increment);
            isDone &= pass.Treat(*t);
        }
        std::optional<Mesh> rebuilt = pass.Rebuild();
        if (rebuilt)
            rebuilt = welding == Welding::AllOver ? Weld(*rebuilt, tolerance) : CollapseShortEdges(*rebuilt, tolerance);
        if (!rebuilt) return std::nullopt;
        areJoined = count == 0 && welding == Welding::AllOver && HasJoinedMany(*rebuilt, mesh, degenerated.size());
        if (areJoined) break;
        const bool isStuck = !pass.HasTreatedAny() && rebuilt->GetVertexCount() == mesh.GetVertexCount();
        mesh = *rebuilt;
        if (isDone || isStuck || progress.IsStopRequested()) break;
        degenerated = FindDegenerated(mesh, tolerance);
    }
    if (areJoined) return Clean(iParam, tolerance, Welding::AlongEdges);
    if (iParam.RemoveUnrepairedTriangles) DeleteWithVertices(mesh, FindRemovable(mesh, tolerance));
    return mesh;
}

// Where only a flat pocket hangs on an edge, mending folds will take it off.
bool HasJoinedSheets(const Mesh& mesh, const Mesh& former, Thermometer* progress) {
    const FaultyEdges before(former);
    if (!FaultyEdges(mesh).IsLessManifoldThan(before)) return false;
    Mesh mended = mesh;
    Thermometer onlyForStop(0.0, progress);
    return !MendFolds(mended, &onlyForStop) || FaultyEdges(mended).IsLessManifoldThan(before);
}

Result<SuppressDegeneratedTriangles::Output, ExitCode> Run(const SuppressDegeneratedTriangles::Input& iParam) {
    const Thermometer whole(1.0, iParam.ProgressBar);  // ends the gauge, of which each pass takes half of the rest
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    const double tolerance = std::max(iParam.Tolerance, 0.0);
    const Triangles degenerated = FindDegenerated(*iParam.Mesh, tolerance);
    ThrowIfStopped(iParam.ProgressBar);
    if (degenerated.empty()) return {{}, ExitCode::NoDegeneratedTriangleWasFound};

    std::optional<Mesh> mesh = Clean(iParam, tolerance, Welding::AllOver);
    const bool isStopped = iParam.ProgressBar && iParam.ProgressBar->IsStopRequested();  // between two passes
    if (mesh && !isStopped && HasJoinedSheets(*mesh, *iParam.Mesh, iParam.ProgressBar))
        if (std::optional<Mesh> apart = Clean(iParam, tolerance, Welding::AlongEdges)) mesh = apart;
    if (!mesh || mesh->IsEmpty()) return {{}, ExitCode::Error};
    SeparateFans(mesh->Convert(), FanOf::CommonEdges);  // welding joins solids that touch in a point
    TidyUp(*mesh);
    SuppressDegeneratedTriangles::Output output{*mesh, {}};
    if (iParam.ReturnDegeneratedVertices)
        for (const Triangle* const t : degenerated)
            output.DegeneratedVertices.insert(output.DegeneratedVertices.end(), t->Vertex, t->Vertex + 3);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<SuppressDegeneratedTriangles::Output, ExitCode> SuppressDegeneratedTriangles::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
