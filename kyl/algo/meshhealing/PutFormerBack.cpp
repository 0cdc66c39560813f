// The edges that both meshes have are borders in both: floods from the triangles that went wrong end at them. Each time
// one mesh's flood meets such an edge, the flood of the other one starts there, too, until both cover the same patches.
// Then these are exchanged.
#include "kyl/algo/meshhealing/PutFormerBack_internal.h"

#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <optional>
#include <span>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/data/surface/TrianglesOfVertices_internal.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::EdgeBack;

namespace {

// For each former vertex the present one in its place, or null. Where several lie in one place, as where sheets touch,
// there must be as many as before, and they are taken in their order.
std::vector<const MeshVertex*> FindSameVertices(const MeshCore& former, const MeshCore& mesh) {
    // The table index breaks ties, so vertices in one place have a fixed order in both lists and
    // can be paired one by one.
    const auto sortByPlace = [](const MeshCore& core) {
        std::vector<const MeshVertex*> vertices(core.Vertices.begin(), core.Vertices.end());
        const auto key = [](const MeshVertex* v) {
            return std::tuple(v->Position.x, v->Position.y, v->Position.z, v->TableIndex);
        };
        oneapi::tbb::parallel_sort(vertices.begin(), vertices.end(),
                                   [&](const MeshVertex* a, const MeshVertex* b) { return key(a) < key(b); });
        return vertices;
    };
    // Compares the place without the index, so that upper_bound finds the end of a whole group.
    // Coordinates must agree exactly: a vertex that moved by the least amount has no counterpart.
    const auto isBefore = [](const MeshVertex* a, const MeshVertex* b) {
        const GPointDouble &p = a->Position, &q = b->Position;
        return std::tie(p.x, p.y, p.z) < std::tie(q.x, q.y, q.z);
    };
    const std::vector<const MeshVertex*> before = sortByPlace(former), now = sortByPlace(mesh);
    std::vector<const MeshVertex*> same(former.Vertices.size());
    for (auto from = before.begin(), at = now.begin(); from != before.end();) {
        const auto end = std::upper_bound(from, before.end(), *from, isBefore);
        while (at != now.end() && isBefore(*at, *from)) ++at;
        const auto atEnd = std::upper_bound(at, now.end(), *from, isBefore);
        // With two former vertices in a place and three now, all stay null, since nothing tells
        // which belong together. A place that is gone gives 0 against at least 1 and stays null as
        // well.
        if (atEnd - at == end - from)
            for (auto v = from; v != end; ++v) same[(*v)->TableIndex] = at[v - from];
        from = end, at = atEnd;
    }
    return same;
}

// Edge k of triangle t has the number 3 t + k.
using Edge = std::uint32_t;
constexpr Edge NoEdge = ~0u;
// Table indices must be positions in the table, as OwnerOf looks triangles up by them: edge 2 of
// triangle 7 is 23, and 23 / 3 = 7, 23 % 3 = 2.
Edge EdgeOf(const Triangle& t, int k) { return 3 * t.TableIndex + Edge(k); }
Triangle& OwnerOf(const MeshCore& mesh, Edge edge) { return *mesh.Triangles[edge / 3]; }
// The same edge as its neighbour numbers it. NoEdge stands for a negative result of EdgeBack,
// which the checks below take for a free edge.
Edge BehindOf(const Triangle& t, int k) {
    const int back = EdgeBack(t, k);
    return back < 0 ? NoEdge : EdgeOf(*t.Neighbor[k], back);
}
Edge BehindOf(const MeshCore& mesh, Edge edge) { return BehindOf(OwnerOf(mesh, edge), int(edge % 3)); }

// The former edges that are still there, in one piece or in several.
class CommonEdges {
public:
    CommonEdges(const MeshCore& former, const MeshCore& mesh)
        : m_Former(former),
          m_Mesh(mesh),
          m_Same(FindSameVertices(former, mesh)),
          m_Around(mesh.Triangles, mesh.Vertices),
          m_IsCommon(3 * std::size_t(former.Triangles.size())),
          m_FormerOf(3 * std::size_t(mesh.Triangles.size()), NoEdge) {
        // Each former edge is followed in its own direction, so the two sides of an edge are
        // matched separately here and compared in the next loop.
        for (Edge edge = 0; edge < m_IsCommon.size(); ++edge) {
            const std::vector<Edge> pieces = FindPieces(edge);
            m_IsCommon[edge] = !pieces.empty();
            for (const Edge piece : pieces) m_FormerOf[piece] = edge;
        }
        // Only where the same two patches meet there.
        for (Edge piece = 0; piece < m_FormerOf.size(); ++piece) {
            const Edge edge = m_FormerOf[piece];
            if (edge == NoEdge) continue;
            const Edge behind = BehindOf(mesh, piece), formerBehind = BehindOf(former, edge);
            // The second test is needed because NoEdge also marks an edge that lies on no former
            // one. If a former free edge now has a neighbour with such an edge, the first test
            // compares NoEdge with NoEdge and notices nothing.
            if ((behind == NoEdge ? NoEdge : m_FormerOf[behind]) != formerBehind ||
                (behind == NoEdge) != (formerBehind == NoEdge))
                m_IsCommon[edge] = false;
        }
    }

    // The constructor may clear just one direction of an edge, so both are asked. Floods on either
    // side then agree on whether it is a border.
    bool IsCommon(Edge former) const {
        const Edge behind = BehindOf(m_Former, former);
        return m_IsCommon[former] && (behind == NoEdge || m_IsCommon[behind]);
    }
    // The former edge on which one of the mesh lies, if that is common.
    Edge FormerOf(Edge edge) const {
        const Edge former = m_FormerOf[edge];
        return former != NoEdge && IsCommon(former) ? former : NoEdge;
    }
    // The edges of the mesh on a former one, from its start to its end.
    std::vector<Edge> FindPieces(Edge former) const {
        const Triangle& t = OwnerOf(m_Former, former);
        const int k = int(former % 3);
        const MeshVertex* from = m_Same[t.Vertex[k]->TableIndex];
        const MeshVertex* const to = m_Same[t.Vertex[NextCorner(k)]->TableIndex];
        std::vector<Edge> pieces;
        // A halved edge takes two steps: to the middle, at a share of 0.5, then straight to the
        // end. Every failure gives an empty list: an end without counterpart, no way on, or more
        // than MostPieces steps, which also bounds the loop.
        while (from && to && from != to) {
            const Edge next = FindPiece(*from, *to);
            if (next == NoEdge || pieces.size() == MostPieces) return {};
            pieces.push_back(next);
            from = OwnerOf(m_Mesh, next).Vertex[NextCorner(int(next % 3))];
        }
        return pieces;
    }
    const MeshVertex* FindSame(const MeshVertex& former) const { return m_Same[former.TableIndex]; }

private:
    static constexpr std::size_t MostPieces = 1000;
    static constexpr std::size_t MostAround = 1000;  // triangles at a vertex: looked at for each of its edges

    Edge FindPiece(const MeshVertex& from, const MeshVertex& to) const {
        constexpr double Off = 1e-6;  // the line, of its length
        const GVector3 way = to.Position - from.Position;
        // If both vertices lie in one place, this is 0 and the shares are NaN, which fails the
        // comparisons below. Then only an edge straight to the end counts.
        const double square = way.SquareLength();
        const auto around = m_Around[from.TableIndex];
        if (around.size() > MostAround) return NoEdge;
        Edge found = NoEdge;
        for (const Triangle* const t : around) {
            // Only the edge that leaves the vertex in the triangle's own direction is looked at,
            // so a piece belongs to the triangle on the same side as the former one.
            const int k = t->FindVertexIndex(&from);
            const MeshVertex* const v = t->Vertex[NextCorner(k)];
            if (v == &to) return EdgeOf(*t, k);
            const GVector3 step = v->Position - from.Position;
            const double share = Dot(step, way) / square;
            // The share keeps the walk going forward and short of the end. The distance from the
            // line is compared in squares, relative to the way that is left: with 2 to go, a
            // vertex may be 2e-6 off.
            if (share > 0.0 && share < 1.0 && (step - share * way).SquareLength() <= Off * Off * square)
                found = EdgeOf(*t, k);
        }
        return found;
    }

    const MeshCore &m_Former, &m_Mesh;
    std::vector<const MeshVertex*> m_Same;
    Data::Surface::TrianglesOfVertices m_Around;
    std::vector<bool> m_IsCommon;  // of the former edges
    std::vector<Edge> m_FormerOf;  // for each edge of the mesh, the former one on which it lies
};

// The same part of both meshes.
class Patches {
public:
    Patches(const MeshCore& former, const MeshCore& mesh, const CommonEdges& common, double mostShare)
        : m_Common(common), m_Former(former, mostShare), m_Present(mesh, mostShare) {}

    // Grows until it has a triangle of the mesh. False when it can't be told what that was, or it becomes too large.
    bool Include(std::uint32_t triangle) {
        // Seeds for the floods in either mesh. Only a flood that marks new triangles adds seeds
        // for the other mesh, so this comes to an end.
        std::vector<Triangle*> present{m_Present.Mesh.Triangles[triangle]}, former;
        while (!present.empty() || !former.empty()) {
            while (!present.empty()) {
                // Asked before the flood, which marks the seed. A seed already covered adds no
                // borders, and that is no failure. A new flood that meets no common edge gives the
                // former mesh nowhere to start.
                const bool isMarked = m_Present.IsIn(present.back());
                const std::size_t before = former.size();
                const auto isBorder = [&](const Triangle& t, int k) {
                    const Edge edge = m_Common.FormerOf(EdgeOf(t, k));
                    if (edge != NoEdge) former.push_back(&OwnerOf(m_Former.Mesh, edge));
                    return edge != NoEdge;
                };
                Triangle* const seed = present.back();
                present.pop_back();
                if (!m_Present.Flood(seed, isBorder) || (!isMarked && former.size() == before)) return false;
            }
            // All pieces of a border send their owners back, so parts of the mesh that its own
            // flood hasn't reached are covered in the next round.
            const auto isBorder = [&](const Triangle& t, int k) {
                const Edge edge = EdgeOf(t, k);
                if (!m_Common.IsCommon(edge)) return false;
                for (const Edge piece : m_Common.FindPieces(edge)) present.push_back(&OwnerOf(m_Present.Mesh, piece));
                return true;
            };
            for (Triangle* const seed : std::exchange(former, {}))
                if (!m_Former.Flood(seed, isBorder)) return false;
        }
        return true;
    }

    const std::vector<Triangle*>& GetFormer() const { return m_Former.Triangles; }
    const std::vector<Triangle*>& GetPresent() const { return m_Present.Triangles; }
    bool IsFormer(const Triangle* t) const { return m_Former.IsIn(t); }
    bool IsPresent(const Triangle* t) const { return m_Present.IsIn(t); }

private:
    struct Part {
        // The limit is rounded down: a share of 0.2 of 192 triangles allows 38. It holds for all
        // patches together, as Triangles keeps growing from one Include to the next.
        Part(const MeshCore& mesh, double mostShare)
            : Mesh(mesh), Most(std::size_t(mostShare * double(mesh.Triangles.size()))), Marks(mesh.Triangles.size()) {}

        // Null, as behind a free edge, is in no patch, so FindRims can make a rim there.
        bool IsIn(const Triangle* t) const { return t && Marks[t->TableIndex]; }
        // False when there are too many.
        template <class IsBorder>
        bool Flood(Triangle* seed, const IsBorder& isBorder) {
            if (IsIn(seed)) return true;
            // Triangles is the queue, too: those from here on still have to pass the flood on.
            // They are marked when added, not when visited, so none gets in twice.
            std::size_t next = Triangles.size();
            const auto add = [&](Triangle* t) {
                if (!t || Marks[t->TableIndex]) return;
                Marks[t->TableIndex] = true;
                Triangles.push_back(t);
            };
            for (add(seed); next < Triangles.size() && Triangles.size() <= Most; ++next)
                for (int k = 0; k < 3; ++k)
                    if (!isBorder(*Triangles[next], k)) add(Triangles[next]->Neighbor[k]);
            return Triangles.size() <= Most;
        }

        const MeshCore& Mesh;
        const std::size_t Most;
        std::vector<bool> Marks;
        std::vector<Triangle*> Triangles;
    };

    const CommonEdges& m_Common;
    Part m_Former, m_Present;
};

// Where a former triangle will meet what stays of the mesh.
struct Rim {
    struct Piece {
        // The start isn't kept: it is the End of the piece before, or the corner where the former
        // edge starts.
        MeshVertex* End;
        Triangle* Behind;  // null at a free edge
        int Back;
    };
    const Triangle* Former;
    int Edge;
    std::vector<Piece> Pieces;
};

// Empty when the patches don't fit.
std::optional<std::vector<Rim>> FindRims(const MeshCore& mesh, const Patches& patches, const CommonEdges& common) {
    std::vector<Rim> rims;
    for (const Triangle* const t : patches.GetFormer()) {
        for (int k = 0; k < 3; ++k) {
            // Where the former triangles on both sides come back, they are linked to each other as
            // before and need no rim.
            if (!common.IsCommon(EdgeOf(*t, k)) || patches.IsFormer(t->Neighbor[k])) continue;
            Rim& rim = rims.emplace_back(t, k);
            for (const Edge piece : common.FindPieces(EdgeOf(*t, k))) {
                const Triangle& owner = OwnerOf(mesh, piece);
                const int edge = int(piece % 3);
                // The triangle behind has to stay, since Exchange deletes all present ones in the
                // patches and the rim would point to nothing. This gives an empty optional; an
                // empty list means that there is nothing to join.
                if (patches.IsPresent(owner.Neighbor[edge])) return {};
                // Noted now, because the owner is gone by the time SplitAtRim makes the links.
                rim.Pieces.push_back({owner.Vertex[NextCorner(edge)], owner.Neighbor[edge], EdgeBack(owner, edge)});
            }
        }
    }
    return rims;
}

// The triangles that take the place of a former one, whose edges on the rim are split as they are beside it.
void SplitAtRim(Data::Surface::TrackedMesh& tracked, Triangle* made, std::span<const Rim> rims,
                std::vector<Triangle*>& all) {
    std::vector<Triangle*> parts{made};
    std::vector<MeshVertex*> starts;
    // Taken before the first cut, since cuts change the corners of the triangle.
    for (const Rim& rim : rims) starts.push_back(made->Vertex[rim.Edge]);
    for (std::size_t i = 0; i < rims.size(); ++i) {
        MeshVertex *from = starts[i], *const to = rims[i].Pieces.back().End;
        const auto hasEdge = [&](const Triangle* t) {
            const int k = t->FindVertexIndex(from);
            return k >= 0 && t->Vertex[NextCorner(k)] == to;
        };
        // Cuts for an earlier rim may have left this edge in another part, so it is found by its
        // ends. It is still whole, as each rim cuts only its own edge.
        Triangle* rest = *std::ranges::find_if(parts, hasEdge);
        for (const auto& [end, behind, back] : rims[i].Pieces) {
            Triangle* piece = rest;
            if (end != to) {
                const int k = rest->FindVertexIndex(from);
                // The corner before k is opposite the edge. The old triangle keeps the stretch up
                // to the new vertex, and the returned one has the rest and is cut next: three
                // pieces take two cuts and give three triangles.
                rest = Data::Surface::CutTriangle(tracked, rest, PreviousCorner(k), NextCorner(k), *end);
                parts.push_back(rest);
            }
            Data::Surface::Link(piece, piece->FindVertexIndex(from), behind, back);
            from = end;
        }
    }
    all.insert(all.end(), parts.begin(), parts.end());
}

void Exchange(MeshCore& mesh, const Patches& patches, const CommonEdges& common, const std::vector<Rim>& rims) {
    const Data::Surface::MeshEdit edit(mesh);
    Data::Surface::TrackedMesh tracked(mesh, nullptr);
    std::unordered_map<const MeshVertex*, MeshVertex*> vertices;  // by the former ones
    // Entered first, so that copies use the vertices the mesh has on the rim, even those that
    // touch it with a single corner. FindSame isn't null here, as a common edge has both its ends.
    for (const Rim& rim : rims)
        for (const int k : {rim.Edge, NextCorner(rim.Edge)}) {
            const MeshVertex* const v = rim.Former->Vertex[k];
            vertices[v] = mesh.Vertices[common.FindSame(*v)->TableIndex];
        }
    std::vector<MeshVertex*> left;
    for (Triangle* const t : patches.GetPresent()) left.insert(left.end(), t->Vertex, t->Vertex + 3);
    for (Triangle* const t : patches.GetPresent()) mesh.RemoveTriAndDel(t);

    std::unordered_map<const Triangle*, Triangle*> copies;
    for (const Triangle* const t : patches.GetFormer()) {
        MeshVertex* corners[3];
        for (int k = 0; k < 3; ++k) {
            // A vertex met for the first time comes as null. Through the reference the new one
            // lands in the map, so later triangles share it.
            MeshVertex*& v = vertices[t->Vertex[k]];
            if (!v) mesh.Vertices.RecordNewElm(v = new MeshVertex(*t->Vertex[k]));
            corners[k] = v;
        }
        auto* const copy = new Triangle(corners[0], corners[1], corners[2]);
        copy->Flags = t->Flags;
        copy->Texture = t->Texture;
        copy->ExtraData = t->ExtraData;
        mesh.InsertInTable(copies[t] = copy);
    }
    // A loop of its own, since all copies must exist. Neighbours that are null or outside the
    // patches aren't found; those edges are left to SplitAtRim.
    for (const auto& [t, copy] : copies)
        for (int k = 0; k < 3; ++k)
            if (const auto inner = copies.find(t->Neighbor[k]); inner != copies.end())
                copy->Neighbor[k] = inner->second;
    std::vector<Triangle*> made;
    auto first = rims.begin();  // they stand in the order of the triangles
    for (const Triangle* const t : patches.GetFormer()) {
        // FindRims went through the same list in the same order, so the rims of a triangle stand
        // in one run. For inner triangles it is empty, and their copies go into the list uncut.
        const auto last = std::find_if(first, rims.end(), [t](const Rim& rim) { return rim.Former != t; });
        SplitAtRim(tracked, copies[t], {first, last}, made);
        first = last;
    }
    Data::Surface::PartDoubleEdges(tracked, made);

    // Must come before the loop below, where the count decides which vertices go. Those on the rim
    // stay, as the copies use them.
    mesh.UpdateTriUsing();
    std::ranges::sort(left, {}, &MeshVertex::TableIndex);
    // A vertex is listed once for each removed triangle that had it, and would otherwise be
    // deleted repeatedly.
    left.erase(std::unique(left.begin(), left.end()), left.end());
    for (MeshVertex* const v : left)
        if (!v->TriUsing) mesh.DeleteVertex(v);
}

}  // namespace

// All that can fail comes first and only reads the mesh; Exchange alone changes it. The given
// numbers are table indices at the time of the call and must be in range. An empty list gives
// true, with no patches to exchange.
bool PutFormerBack(MeshCore& mesh, const MeshCore& former, const std::vector<std::uint32_t>& triangles,
                   double mostShare) {
    const CommonEdges common(former, mesh);
    Patches patches(former, mesh, common, mostShare);
    for (const std::uint32_t t : triangles)
        if (!patches.Include(t)) return false;
    const auto rims = FindRims(mesh, patches, common);
    if (!rims) return false;
    Exchange(mesh, patches, common, *rims);
    mesh.UpdateCompressedNormal(GPolyhedron::NormalUpdate::VerticesAndTriangles);
    return true;
}

}  // namespace kyl::Algo::MeshHealing::Details
