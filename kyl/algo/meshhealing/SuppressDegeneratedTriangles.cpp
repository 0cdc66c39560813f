// A pass only reads a mesh. It notes which triangles and vertices go and which triangles come, with no two operations
// on the same triangle. Few are degenerated, mostly, so the work goes on in a draft: arrays, of which each further pass
// gets a small mesh with what lies around these.
#include "kyl/algo/meshhealing/SuppressDegeneratedTriangles.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "kyl/algo/meshhealing/ExtractEdgeInfo.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshFromArrays.h"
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
using Reconstruction::CreateMesh;

namespace {

constexpr int MostPasses = 11;       // removing some may flatten others; mostly it ends before
constexpr double FlatCosine = 0.98;  // 11.5 degrees

using Triangles = std::vector<const Triangle*>;
using Vertices = std::vector<const MeshVertex*>;
using Corners = std::array<const MeshVertex*, 3>;

Corners CornersOf(const Triangle& t) { return {t.Vertex[0], t.Vertex[1], t.Vertex[2]}; }

bool HasRepeated(const Corners& t) { return t[0] == t[1] || t[1] == t[2] || t[2] == t[0]; }

bool IsDegenerated(const Corners& t, double tolerance) {
    if (HasRepeated(t)) return true;
    const GVector3 a = t[1]->Position - t[0]->Position, b = t[2]->Position - t[1]->Position,
                   c = t[0]->Position - t[2]->Position;
    const auto [shortest, longest] = std::minmax({a.Length(), b.Length(), c.Length()});
    // Half the cross product is the area, and area over longest edge is half the height, so a
    // triangle is flat when its height is below twice the tolerance. With 0.1 and a base of 10, a
    // height of 0.15 gives 0.75 < 1 and counts, while 0.25 gives 1.25 and does not. Both tests are
    // strict: at tolerance 0 a repeated vertex is all that counts.
    return shortest < tolerance || 0.5 * Cross(a, b).Length() < tolerance * longest;
}
bool IsDegenerated(const Triangle& t, double tolerance) { return IsDegenerated(CornersOf(t), tolerance); }

bool HasShortEdge(const Triangle& t, double tolerance) {
    return std::ranges::any_of(std::array{0, 1, 2},
                               [&](int k) { return (t.Corner(NextCorner(k)) - t.Corner(k)).Length() < tolerance; });
}

Triangles FindDegenerated(const Mesh& mesh, double tolerance) {
    Triangles found;
    for (const Triangle* const t : mesh.GetTriangles())
        if (IsDegenerated(*t, tolerance)) found.push_back(t);
    return found;
}

// A repeated one, else a blunt one, else the first.
int ChooseCorner(const Triangle& t) {
    // The constructor of Pass and its Treat both ask here and must get the same corner, since fans
    // are collected for the chosen corners alone.
    for (int k = 0; k < 3; ++k)
        if (t.Vertex[k] == t.Vertex[NextCorner(k)]) return k;
    // A negative product of the two edges that leave a corner means an angle over 90 degrees: from
    // (0, 0) to (5, 0.1) and (-5, 0.1) it is -24.99. A triangle has at most one such corner, and
    // it faces the longest edge.
    for (int k = 0; k < 3; ++k)
        if (Dot(t.Corner(NextCorner(k)) - t.Corner(k), t.Corner(PreviousCorner(k)) - t.Corner(k)) < 0.0) return k;
    return 0;
}

bool HasNormal(const Triangle& t) { return !t.IsDegenerated(0.0, 0.0); }

// Defer leaves the triangle for another pass. CollapseFan takes the corner's vertex away with all
// triangles around it and closes the hole. FlipOppositeEdge joins the corner to the far vertex of
// the neighbour across. DeleteTriangle takes the triangle alone.
enum class StrategyToAdopt { Defer, CollapseFan, FlipOppositeEdge, DeleteTriangle };

struct NewTriangle {
    std::array<const MeshVertex*, 3> Corners;
    const Triangle* Origin;  // in whose place or neighbourhood it lies
};

// All degenerated triangles of a mesh go to the constructor, then each goes through Treat, and
// Draft::Take reads the result. The arrays are indexed by TableIndex, so nothing of another mesh
// may be passed in, and the mesh has to outlive the pass, which keeps pointers into it.
class Pass {
public:
    Pass(const Mesh& mesh, const Triangles& degenerated, double tolerance)
        : m_Tolerance(tolerance),
          m_IsDegenerated(mesh.GetTriangleCount()),
          m_IsTriangleRemoved(mesh.GetTriangleCount()),
          m_IsVertexRemoved(mesh.GetVertexCount()) {
        std::vector<bool> isChosen(mesh.GetVertexCount());
        for (const Triangle* const t : degenerated) {
            m_IsDegenerated[t->TableIndex] = true;
            isChosen[t->Vertex[ChooseCorner(*t)]->TableIndex] = true;
        }
        // A triangle that has the vertex twice must count once in the fan, as the size of the fan
        // is compared with the steps around it. The index test lets just one of its corners
        // through.
        for (const Triangle* const t : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k)
                if (isChosen[t->Vertex[k]->TableIndex] && t->FindVertexIndex(t->Vertex[k]) == k)
                    m_Fans[t->Vertex[k]].push_back(t);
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

    bool IsRemoved(const Triangle& t) const { return m_IsTriangleRemoved[t.TableIndex]; }
    bool IsRemoved(const MeshVertex& v) const { return m_IsVertexRemoved[v.TableIndex]; }
    std::vector<NewTriangle> GetMade() const {
        std::vector<NewTriangle> made = m_Flipped;
        made.insert(made.end(), m_Filled.begin(), m_Filled.end());
        return made;
    }

private:
    // For CollapseFan, the ring gets the vertices around the corner, as the triangles turn.
    StrategyToAdopt ExtractFanAtVertex(const Triangle& t, int corner, Vertices& ring) const {
        using enum StrategyToAdopt;
        const Triangles& fan = m_Fans.at(t.Vertex[corner]);
        // The links and the fan are those of the mesh before the pass. Once a triangle of the fan
        // is gone they no longer hold, so the corner waits.
        if (std::ranges::any_of(fan, [&](const Triangle* f) { return m_IsTriangleRemoved[f->TableIndex]; }))
            return Defer;
        // The vertex belongs to this triangle alone. The ring is still empty, so Collapse removes
        // both and fills nothing.
        if (fan.size() == 1) return CollapseFan;
        if (HasRepeatedCorner(t)) return DeleteTriangle;
        if (HasShortEdge(t, m_Tolerance)) return Defer;  // its ends become one, which would fold what a flip made

        // Neighbor[k] lies across the edge from corner k to the next one. For corner 0 the
        // opposite edge is 1, the edge that arrives at the corner is 2, and the one that leaves it
        // is 0.
        const Triangle* const neighbours[] = {t.Neighbor[NextCorner(corner)], t.Neighbor[PreviousCorner(corner)],
                                              t.Neighbor[corner]};
        const auto [opposite, before, after] = neighbours;
        if (opposite && (!before || !after)) return FlipOppositeEdge;
        if (!opposite && !before && !after) return DeleteTriangle;
        const auto reference = std::ranges::find_if(neighbours, [](const Triangle* n) { return n && HasNormal(*n); });
        if (reference == std::end(neighbours)) return Defer;
        if (std::ranges::count_if(fan, [&](const Triangle* f) { return m_IsDegenerated[f->TableIndex]; }) > 1)
            return Defer;
        return WalkRing(t, corner, fan.size(), (*reference)->GetNormal(1), ring);
    }

    static StrategyToAdopt WalkRing(const Triangle& t, int corner, std::size_t fanSize, const GVector3& normal,
                                    Vertices& ring) {
        using enum StrategyToAdopt;
        // In a fan of four, the ring starts with the triangle's previous vertex, gets one more
        // from each of the other three triangles, and ends with the triangle's next vertex. The
        // bound by fanSize also ends the walk where the links do not lead back.
        ring = {t.Vertex[PreviousCorner(corner)]};
        const Triangle* current = t.Neighbor[PreviousCorner(corner)];
        while (ring.size() < fanSize && current && current != &t) {
            if (!HasNormal(*current)) return Defer;
            const int k = current->FindVertexIndex(t.Vertex[corner]);
            if (k < 0 || current->Vertex[NextCorner(k)] != ring.back()) return FlipOppositeEdge;
            // 0.98 lets the fan bend by up to 11.5 degrees from the reference. Beyond that the
            // corner shapes the surface, and to collapse it would flatten what is there; a flip
            // keeps the vertex.
            if (Dot(current->GetNormal(1), normal) < FlatCosine) return FlipOppositeEdge;
            ring.push_back(current->Vertex[PreviousCorner(k)]);
            current = current->Neighbor[PreviousCorner(k)];
        }
        if (current != &t || ring.size() < fanSize) return FlipOppositeEdge;  // a border, or a second fan

        // The hole is closed from its last vertex, which has to see all of it.
        for (std::size_t i = 0; i + 2 < ring.size(); ++i) {
            // Each triangle of the filling must have an area and face as the reference does. In a
            // dented ring one of them could turn over, and the surface would fold on itself.
            const GPointDouble &apex = ring.back()->Position, &a = ring[i]->Position, &b = ring[i + 1]->Position;
            if (Triangle::IsDegenerated(apex, a, b, 0.0, 0.0) || Dot(Cross(a - apex, b - apex), normal) <= 0.0)
                return FlipOppositeEdge;
        }
        return CollapseFan;
    }

    void Collapse(const MeshVertex* v, const Vertices& ring) {
        m_IsVertexRemoved[v->TableIndex] = true;
        // A fan of n triangles becomes n - 2: a ring of four is filled with its vertices (3, 0, 1)
        // and (3, 1, 2). All name the first triangle of the fan as their origin.
        for (const Triangle* const t : m_Fans.at(v)) m_IsTriangleRemoved[t->TableIndex] = true;
        for (std::size_t i = 0; i + 2 < ring.size(); ++i)
            m_Filled.push_back({{ring.back(), ring[i], ring[i + 1]}, m_Fans.at(v).front()});
    }

    // False when it has to wait: the neighbour is gone, or the new edge is there already.
    bool Flip(const Triangle& t, int corner) {
        const MeshVertex* const v = t.Vertex[corner];
        // Without a neighbour there the triangle is simply removed, and the border then runs
        // through the corner. With one, both are replaced: for an edge from (0, 0) to (10, 0), a
        // corner at (5, 0) and an apex at (5, 5), two triangles of area 12.5 come, which share the
        // edge from corner to apex.
        if (const Triangle* const n = t.Neighbor[NextCorner(corner)]) {
            if (m_IsTriangleRemoved[n->TableIndex]) return false;
            const int edge = n->GetEdge(t.Vertex[NextCorner(corner)], t.Vertex[PreviousCorner(corner)]);
            if (edge < 0) return false;
            const MeshVertex* const apex = n->Vertex[PreviousCorner(edge)];
            const auto hasApex = [&](const Triangle* f) { return f->FindVertexIndex(apex) >= 0; };
            // A second edge between the same two vertices would put more than two triangles on it.
            // The fan shows the edges of the mesh, and m_NewEdges those that other flips of this
            // pass have made, which the fan cannot show.
            if (std::ranges::any_of(m_Fans.at(v), hasApex) || !m_NewEdges.insert(EdgeSignature(v, apex)).second)
                return false;
            m_Flipped.push_back({{apex, n->Vertex[edge], v}, n});
            m_Flipped.push_back({{v, n->Vertex[NextCorner(edge)], apex}, n});
            m_IsTriangleRemoved[n->TableIndex] = true;
        }
        m_IsTriangleRemoved[t.TableIndex] = true;
        return true;
    }

    double m_Tolerance;
    std::vector<bool> m_IsDegenerated, m_IsTriangleRemoved, m_IsVertexRemoved;
    std::unordered_map<const MeshVertex*, Triangles> m_Fans;  // all triangles at each chosen corner
    std::unordered_set<std::uint64_t> m_NewEdges;             // of the flips
    std::vector<NewTriangle> m_Flipped, m_Filled;
};

// The mesh between two passes. No vertex moves, nor does one come.
class Draft {
public:
    Draft(const Mesh& source, double tolerance)
        : m_Source(source), m_Tolerance(tolerance), m_IsVertexRemoved(source.GetVertexCount()) {
        m_Facets.reserve(source.GetTriangleCount());
        for (const Triangle* const t : source.GetTriangles()) Add(CornersOf(*t), t);
    }

    bool HasDegenerated() const { return std::ranges::find(m_Facets, true, &Facet::IsDegenerated) != m_Facets.end(); }

    // What a pass may look at: all triangles at the corners of those that are degenerated.
    struct Surroundings {
        kyl::Mesh Mesh;
        std::vector<std::size_t> Facets;  // by triangle
        Vertices Originals;               // by vertex
    };
    Surroundings FindSurroundings() const {
        Surroundings around;
        if (m_IsChanged) {
            CopySurroundings(around);
        } else {  // it has links of its own
            around.Mesh = m_Source;
            around.Facets.resize(m_Facets.size());
            std::iota(around.Facets.begin(), around.Facets.end(), std::size_t{0});
            around.Originals.assign(m_Source.GetVertices().begin(), m_Source.GetVertices().end());
        }
        return around;
    }

    void Take(const Pass& pass, const Surroundings& around) {
        m_IsChanged = true;
        for (const MeshVertex* const v : around.Mesh.GetVertices())
            if (pass.IsRemoved(*v)) m_IsVertexRemoved[around.Originals[v->TableIndex]->TableIndex] = true;
        const auto originalOf = [&](const MeshVertex* v) { return around.Originals[v->TableIndex]; };
        // New facets come before the old ones are marked: a flip or a collapse names a removed
        // triangle as origin, and once that facet is marked its Origin is null, so the new facet
        // would be dropped as well. Add appends, so the numbers in around still fit until
        // DropRemoved closes the gaps.
        for (const NewTriangle& made : pass.GetMade()) {
            const auto& [a, b, c] = made.Corners;
            Add({originalOf(a), originalOf(b), originalOf(c)}, m_Facets[around.Facets[made.Origin->TableIndex]].Origin);
        }
        for (const Triangle* const t : around.Mesh.GetTriangles())
            if (pass.IsRemoved(*t)) m_Facets[around.Facets[t->TableIndex]].Origin = nullptr;
        DropRemoved();
    }

    // Each vertex joins the first one around it, but none that has come too far. Whether any did.
    bool CollapseShortEdges() {
        std::vector<std::pair<unsigned, unsigned>> edges;  // from the later vertex
        for (const Facet& facet : m_Facets)
            for (std::size_t k = 0; k < 3 && facet.IsDegenerated; ++k) {
                const auto [first, last] =
                    std::minmax({facet.Corners[k]->TableIndex, facet.Corners[(k + 1) % 3]->TableIndex});
                edges.emplace_back(last, first);
            }
        // Sorted by the later vertex: when its turn comes, the earlier one is settled, so
        // joined[first] is already the final vertex and no chain has to be followed.
        std::ranges::sort(edges);
        std::vector<unsigned> joined(m_Source.GetVertexCount());
        std::iota(joined.begin(), joined.end(), 0u);
        const auto placeOf = [&](unsigned i) { return m_Source.GetVertex(i).Position; };
        bool isAnyJoined = false;
        for (const auto& [last, first] : edges) {
            if (first == last || joined[last] != last) continue;
            // Measured to the vertex it would become, not to its neighbour. With a tolerance of 1
            // and vertices at 0, 0.8 and 1.6, the second joins the first, but the third is 1.6
            // from there and stays. The negation also turns down a distance that is not a number.
            if (!((placeOf(joined[first]) - placeOf(last)).Length() < m_Tolerance)) continue;
            joined[last] = joined[first];
            m_IsVertexRemoved[last] = isAnyJoined = true;
        }
        if (!isAnyJoined) return false;
        // Sound facets may use a joined vertex too, so all are looked at. The flags are computed
        // anew because a changed corner may flatten a facet or mend it.
        for (Facet& facet : m_Facets) {
            for (const MeshVertex*& v : facet.Corners) v = &m_Source.GetVertex(joined[v->TableIndex]);
            facet.IsDegenerated = MeshHealing::Details::IsDegenerated(facet.Corners, m_Tolerance);
            if (HasRepeated(facet.Corners)) facet.Origin = nullptr;
        }
        DropRemoved();
        return true;
    }

    // Nothing when no triangle is left.
    std::optional<Mesh> Build() const {
        if (!m_IsChanged) return m_Source;
        std::vector<GPointDouble> points;
        std::vector<unsigned> numbers, indices;
        // A removed vertex gets the number of the next one that stays: with the second of four
        // gone, the numbers are 0, 1, 1, 2. No facet may use it, which the assert below checks.
        for (const MeshVertex* const v : m_Source.GetVertices()) {
            numbers.push_back(unsigned(points.size()));
            if (!m_IsVertexRemoved[v->TableIndex]) points.push_back(v->Position);
        }
        Triangles origins;
        for (const Facet& facet : m_Facets) {
            for (const MeshVertex* const v : facet.Corners) {
                assert(!m_IsVertexRemoved[v->TableIndex]);
                indices.push_back(numbers[v->TableIndex]);
            }
            origins.push_back(facet.Origin);
        }
        auto [mesh, code] = CreateMesh::Compute({points, indices});
        if (code != CreateMesh::ExitCode::Success) return std::nullopt;
        if (Data::Surface::HasCarriedData(m_Source.Convert())) Data::Surface::CarryOver(origins, mesh.Convert());
        return mesh;
    }

private:
    struct Facet {
        MeshHealing::Details::Corners Corners;  // the source's
        const Triangle* Origin;                 // of the source; null once it is removed
        bool IsDegenerated;
    };

    void Add(const Corners& corners, const Triangle* origin) {
        m_Facets.push_back({corners, origin, MeshHealing::Details::IsDegenerated(corners, m_Tolerance)});
    }
    void DropRemoved() {
        std::erase_if(m_Facets, [](const Facet& facet) { return !facet.Origin; });
    }

    void CopySurroundings(Surroundings& around) const {
        std::vector<bool> isNear(m_Source.GetVertexCount());
        for (const Facet& facet : m_Facets)
            if (facet.IsDegenerated)
                for (const MeshVertex* const v : facet.Corners) isNear[v->TableIndex] = true;
        std::vector<unsigned> numbers(m_Source.GetVertexCount(), ~0u), indices;
        std::vector<GPointDouble> points;
        for (std::size_t i = 0; i < m_Facets.size(); ++i) {
            const Corners& corners = m_Facets[i].Corners;
            // One corner in common with a degenerated facet is enough, so the fans at those
            // corners are complete in the copy and Pass can compare their size with its walk.
            if (std::ranges::none_of(corners, [&](const MeshVertex* v) { return isNear[v->TableIndex]; })) continue;
            around.Facets.push_back(i);
            for (const MeshVertex* const v : corners) {
                unsigned& number = numbers[v->TableIndex];
                if (number == ~0u) {
                    number = unsigned(points.size());
                    points.push_back(v->Position);
                    around.Originals.push_back(v);
                }
                indices.push_back(number);
            }
        }
        around.Mesh = Mesh(Reconstruction::MeshFromArrays(points, indices, false, nullptr));
        Reconstruction::BuildNeighborhood(around.Mesh);
    }

    Mesh m_Source;
    double m_Tolerance;
    std::vector<Facet> m_Facets;
    std::vector<bool> m_IsVertexRemoved;
    bool m_IsChanged = false;
};

// Those that would leave no slit: the border gets no longer without them, or the whole piece is but a sliver and its
// back. The facets of a long bar may all be slivers.
std::vector<unsigned> FindRemovable(const Mesh& mesh, double tolerance) {
    constexpr double Slack = 1.01;  // welding moves vertices a little
    std::vector<unsigned> found;
    std::vector<bool> isReached(mesh.GetTriangleCount());
    for (const Triangle* const t : FindDegenerated(mesh, tolerance)) {
        // Without the triangle its free edges leave the border and its joined ones enter it. With
        // a free edge of 10 and joined ones of 10.06 together, it is within 1.01 * 10 and goes;
        // with 5 free and 15 joined it stays.
        double free = 0.0, joined = 0.0;
        for (const int k : {0, 1, 2})
            (t->Neighbor[k] ? joined : free) += (t->Corner(NextCorner(k)) - t->Corner(k)).Length();
        if (joined <= Slack * free) found.push_back(t->TableIndex);
        if (isReached[t->TableIndex]) continue;
        std::vector<unsigned> piece;
        bool isWhole = true;
        double area = 0.0, longest = 0.0;
        // The flood goes on over degenerated neighbours alone. One sound neighbour is enough to
        // show that the slivers belong to a larger piece, in which their removal could leave a
        // hole.
        const auto isAlike = [&](const Triangle& from, int edge) {
            const bool isDegenerated = IsDegenerated(*from.Neighbor[edge], tolerance);
            isWhole &= isDegenerated;
            return isDegenerated;
        };
        Data::Surface::VisitFlooded(*mesh.Convert().Triangles[t->TableIndex], isAlike, isReached,
                                    [&](const Triangle& member) {
                                        piece.push_back(member.TableIndex);
                                        area += member.GetArea();
                                        longest = std::max(longest, member.LongestEdge());
                                    });
        // A sliver has less area than the tolerance times its longest edge, so two back to back
        // stay under twice that. With 0.01 and a length of 10 the limit is 0.2; a bar of eight
        // slivers of 0.09 each has 0.72 and stays.
        if (isWhole && area <= 2.0 * tolerance * longest) found.insert(found.end(), piece.begin(), piece.end());
    }
    std::ranges::sort(found);
    found.erase(std::unique(found.begin(), found.end()), found.end());
    return found;
}

// Of places and not of order.
std::uint64_t SignatureOf(const Triangles& triangles) {
    using Math::Algebra::PlaceHash;
    std::uint64_t sum = 0;
    for (const Triangle* const t : triangles) {
        const std::uint64_t corners = PlaceHash(t->Corner(0)) + PlaceHash(t->Corner(1)) + PlaceHash(t->Corner(2));
        // A plain sum of all corners would be the same after two triangles swapped a corner.
        // Multiplying each triangle's sum by its own upper half ties its corners together, and the
        // 1 keeps that factor from being 0. Overflow wraps, as unsigned numbers do.
        sum += corners * (corners >> 32 | 1);
    }
    return sum;
}

// Nothing when no triangle is left.
std::optional<Mesh> Clean(const SuppressDegeneratedTriangles::Input& iParam, double tolerance) {
    Draft draft(Welded(*iParam.Mesh, tolerance, Weld::Borders), tolerance);
    std::vector<std::uint64_t> signatures;  // before each pass
    for (int count = 0; count < MostPasses && draft.HasDegenerated(); ++count) {
        const Draft::Surroundings around = draft.FindSurroundings();
        const Triangles degenerated = FindDegenerated(around.Mesh, tolerance);
        // Passes may flip the same triangles to and fro. Where that would end where it is now, it ends at once.
        const auto same = std::ranges::find(signatures, SignatureOf(degenerated));
        // A state that was there n passes ago is expected again after n more. If passes 3 and 5
        // look alike, n is 2, and with 11 - 5 = 6 passes left the last would end here again, so it
        // stops. With an odd number left it goes on, to end in the other state.
        if (same != signatures.end() && (MostPasses - count) % (signatures.end() - same) == 0) break;
        signatures.push_back(SignatureOf(degenerated));
        Thermometer progress(0.5, ThermoShare::OfRest, iParam.ProgressBar);
        General::ThermProgress steps(&progress, double(degenerated.size()));
        Pass pass(around.Mesh, degenerated, tolerance);
        bool isDone = true;
        for (const Triangle* const t : degenerated) {
            steps.Progress(1, ProgressMode::Increment);
            // The &= calls Treat in any case; with && the rest would be skipped after the first
            // triangle that has to wait.
            isDone &= pass.Treat(*t);
        }
        // Take needs the facet numbers in around, which CollapseShortEdges may make invalid, so
        // this order has to stay.
        draft.Take(pass, around);
        const bool isAnyJoined = draft.CollapseShortEdges();
        // Ends when all were treated, when neither a triangle nor a vertex went, so that a further
        // pass would find the same, or after a stop. Build then still runs on what the passes have
        // done.
        if (isDone || !(pass.HasTreatedAny() || isAnyJoined) || progress.IsStopRequested()) break;
    }
    std::optional<Mesh> mesh = draft.Build();
    if (mesh && iParam.RemoveUnrepairedTriangles) DeleteWithVertices(*mesh, FindRemovable(*mesh, tolerance));
    return mesh;
}

Result<SuppressDegeneratedTriangles::Output, ExitCode> Run(const SuppressDegeneratedTriangles::Input& iParam) {
    const Thermometer whole(1.0, iParam.ProgressBar);  // ends the gauge, of which each pass takes half of the rest
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    const double tolerance = std::max(iParam.Tolerance, 0.0);
    const Triangles degenerated = FindDegenerated(*iParam.Mesh, tolerance);
    ThrowIfStopped(iParam.ProgressBar);
    if (degenerated.empty()) return {{}, ExitCode::NoDegeneratedTriangleWasFound};

    std::optional<Mesh> mesh = Clean(iParam, tolerance);
    if (!mesh || mesh->IsEmpty()) return {{}, ExitCode::Error};
    SeparateFans(mesh->Convert(), FanOf::CommonEdges);  // welding joins sheets that touch in a point
    mesh->Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
    TidyUp(*mesh);
    SuppressDegeneratedTriangles::Output output{*mesh, {}};
    // These are vertices of the input, as found before any welding, three for each triangle in
    // turn.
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
