// First all new triangles are made, so that the mesh is as it was when memory runs out. Then all old ones are cut, and
// only then are the parts linked across the old edges: so no stage meets a half-split neighbour.
#include "kyl/algo/polish/smoothing/EdgeSplitter_internal.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <utility>

#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/geometry/Circles.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::EdgeBack;
using State = iS3_ReorgInfoTri::RefinementState;

// A triangle with an edge to split: what it was, and what it becomes.
struct EdgeSplitter::Cut {
    Triangle* Whole;
    // Vertex and Neighbor are copies, because the triangle itself becomes one of the parts and is
    // overwritten while the cuts beside it still need the old state. Middle[k] lies on the edge
    // from Vertex[k] to the next corner, and null means that this edge isn't split.
    std::array<MeshVertex*, 3> Vertex, Middle = {};
    std::array<Triangle*, 3> Neighbor;
    std::vector<std::array<MeshVertex*, 3>> Corners;  // of the parts
    std::vector<std::unique_ptr<Triangle>> New;       // all parts but the first, until the mesh has them
    // In the same order as Corners, on which Split relies when it pairs the two by index.
    std::vector<Triangle*> Parts;

    explicit Cut(Triangle* t) : Whole(t), Vertex(std::to_array(t->Vertex)), Neighbor(std::to_array(t->Neighbor)) {}

    // The corners of the parts; of the triangle itself when no edge is left to split.
    std::vector<std::array<MeshVertex*, 3>> Plan() const {
        // With edges 2 and 0 split, edge 0 is ruled out because edge 2 before it is split too, so
        // first is 2 and the middles are those of edges 2, 0 and 1, the last one null. With all
        // three split no edge qualifies, and 0 is as good as any.
        int first = 0;  // of the split edges, which follow one another
        for (int k = 0; k < 3; ++k)
            if (Middle[k] && !Middle[PreviousCorner(k)]) first = k;
        const int second = NextCorner(first), third = PreviousCorner(first);
        MeshVertex *const v0 = Vertex[first], *const v1 = Vertex[second], *const v2 = Vertex[third];
        MeshVertex *const m0 = Middle[first], *const m1 = Middle[second], *const m2 = Middle[third];
        if (!m0) return {Vertex};
        if (!m1) return {{m0, v1, v2}, {v0, m0, v2}};
        if (m2) return {{m0, m1, m2}, {v0, m0, m2}, {m0, v1, m1}, {m2, m1, v2}};

        GPointDouble centre;  // the diagonal that Delaunay would take
        double squareRadius = 0.0;
        // With v0 (0, 0), v1 (2, 0), v2 (0, 2) and true middles, the circle through v0, m0 and v2
        // has its centre at (0.5, 1) and the square radius 1.25. The square distance of m1 (1, 1)
        // is 0.25, so it lies inside, and the diagonal runs from v0 to m1, the shorter one. A huge
        // radius means that the three points are nearly in line; then the other diagonal is taken.
        Math::Extraction::Circle3Points3D(centre, squareRadius, v0->Position, m0->Position, v2->Position);
        if (squareRadius < (m1->Position - centre).SquareLength() || squareRadius >= 1e38)
            return {{m0, v1, m1}, {v0, m0, v2}, {m0, m1, v2}};
        return {{m0, v1, m1}, {v0, m0, m1}, {v0, m1, v2}};
    }

    Data::Surface::TriangleHeritage HeritageOfWhole() const {
        Data::Surface::TriangleHeritage heritage(*Whole);
        for (int k = 0; k < 3; ++k) {
            const GPointDouble &a = Vertex[k]->Position, &b = Vertex[NextCorner(k)]->Position;
            if (Middle[k]) heritage.PlaceOnEdge(*Middle[k], k, Data::Surface::ShareAt(a, b, Middle[k]->Position));
        }
        return heritage;
    }

    bool TurnsAPartOver() const {
        const GVector3 normal = std::as_const(*Whole).GetNormal(0);
        return std::ranges::any_of(Plan(), [&](const auto& c) {
            // Written as "not greater" so that parts without area, and those whose product is not
            // a number, count as turned over as well.
            return !(Dot(Cross(c[1]->Position - c[0]->Position, c[2]->Position - c[0]->Position), normal) > 0.0);
        });
    }

    // Whether two new vertices beside each other bulge so differently that the parts between them stand on edge, as on
    // a comb. That takes a sliver.
    bool IsJagged() const {
        constexpr double Steep = 10.0;
        const auto bulge = [&](int k) {
            const GPointDouble &a = Vertex[k]->Position, &b = Vertex[NextCorner(k)]->Position;
            return Middle[k]->Position - (a + 0.5 * (b - a));
        };
        for (int k = 0; k < 3; ++k) {
            const int next = NextCorner(k);
            if (!Middle[k] || !Middle[next]) continue;
            // The way between the two middles if both lay on their edges: half of the third side.
            // If it is 0.1 long, bulges that differ by more than 1 are too steep. New vertices
            // exactly in the middle have no bulge, so moving them there settles the matter.
            const GVector3 across = 0.5 * (Vertex[k]->Position - Vertex[PreviousCorner(k)]->Position);
            if ((bulge(k) - bulge(next)).SquareLength() > Steep * Steep * across.SquareLength()) return true;
        }
        return false;
    }

    // The old edge that the way from a to b is the whole or a half of; -1 for a way across the triangle.
    int OldEdge(const MeshVertex* a, const MeshVertex* b) const {
        // The order of a and b matters: they must run the way the corners do, as they do in all
        // parts that Plan makes.
        for (int k = 0; k < 3; ++k)
            if ((a == Vertex[k] || a == Middle[k]) && (b == Middle[k] || b == Vertex[NextCorner(k)])) return k;
        return -1;
    }
};

// One slot per triangle, by table index. The number of slots stays fixed, so no triangles may join
// the mesh between this and Split.
EdgeSplitter::EdgeSplitter(GPolyhedron& mesh) : m_Mesh(mesh), m_Cuts(mesh.Triangles.size()) {}

// Defined here because a unique_ptr can only delete a Cut where the type is complete.
EdgeSplitter::~EdgeSplitter() = default;

EdgeSplitter::Cut* EdgeSplitter::CutOf(const Triangle* t) const {
    return t && t->TableIndex < m_Cuts.size() ? m_Cuts[t->TableIndex].get() : nullptr;
}

EdgeSplitter::Cut& EdgeSplitter::MakeCutOf(Triangle& t) {
    if (!CutOf(&t)) m_Cuts[t.TableIndex] = std::make_unique<Cut>(&t);
    return *CutOf(&t);
}

// Keeps both sides of an edge in step, for a null vertex as well: the triangle next door gets a
// cut if it has none. That leaves references to other cuts valid, as the slots hold pointers and
// their number doesn't change.
void EdgeSplitter::SetMiddle(Cut& cut, int edge, MeshVertex* v) {
    cut.Middle[edge] = v;
    if (const int back = EdgeBack(*cut.Whole, edge); back >= 0) MakeCutOf(*cut.Neighbor[edge]).Middle[back] = v;
}

// Call it once per edge, from either side, since the other side learns of it here.
void EdgeSplitter::Add(Triangle& t, int edge, const GPointDouble& place) {
    MeshVertex& v = *m_Vertices.emplace_back(std::make_unique<MeshVertex>(place));
    // HolderCount is borrowed as an index until Split sets it to 0. AvoidFolds finds the owner of
    // a vertex by it.
    v.HolderCount = std::uint32_t(m_Vertices.size() - 1);  // its place in the list
    SetMiddle(MakeCutOf(t), edge, &v);
}

// Beside a sliver or a thin wall, a point off its edge lands beyond the next one. The remedy may call for the same next
// door; it ends, since each edge takes it once.
void EdgeSplitter::AvoidFolds(Remedy remedy) {
    std::vector<Cut*> waiting;
    for (const auto& cut : m_Cuts)
        if (cut) waiting.push_back(cut.get());
    while (!waiting.empty()) {
        Cut& cut = *waiting.back();
        waiting.pop_back();
        if (!cut.TurnsAPartOver() && !(remedy == Remedy::SplitInTheMiddle && cut.IsJagged())) continue;
        for (int k = 0; k < 3; ++k) {
            MeshVertex* const v = cut.Middle[k];
            if (!v) continue;
            if (remedy == Remedy::LeaveWhole) {
                // Both sides must forget the vertex before it is deleted. Its slot in the list
                // stays, empty, so the places of the others remain right.
                SetMiddle(cut, k, nullptr);
                m_Vertices[v->HolderCount].reset();
            } else {
                const GPointDouble middle = (cut.Vertex[k]->Position + cut.Vertex[NextCorner(k)]->Position) * 0.5;
                // A vertex that is in the middle already can't be improved. Without this test two
                // neighbours would put each other on the waiting list for ever.
                if (!middle.IsValid() || v->Position == middle) continue;
                v->Position = middle;
            }
            // The parts next door have changed as well, so even a cut that passed before must be
            // looked at again.
            if (Cut* const next = CutOf(cut.Neighbor[k])) waiting.push_back(next);
        }
    }
}

std::vector<MeshVertex*> EdgeSplitter::Split(iS3_ReorgInfoTri::Table& records) {
    return Split([&](std::span<const Part> parts) {
        // A copy, because the first part is the old triangle with its old record. The first round
        // overwrites the states that the other parts still need.
        const auto states = std::to_array(iS3_ReorgInfoTri::Of(parts.front().Piece)->EdgeStates);
        for (const Part& part : parts) {
            if (&part != &parts.front()) iS3_ReorgInfoTri::NewInTable(records, part.Piece);
            iS3_ReorgInfoTri& record = *iS3_ReorgInfoTri::Of(part.Piece);
            for (int k = 0; k < 3; ++k) {
                const int edge = part.OldEdge[k];
                // Edges inside the old triangle are new, halves may be split again, and an old
                // edge that stayed whole keeps its state.
                record.SetEdgeState(k, edge < 0 ? State::New : part.IsHalf[k] ? State::MaySplit : int(states[edge]));
            }
            record.IsNormalValid = false;
        }
    });
}

std::vector<MeshVertex*> EdgeSplitter::Split(const std::function<void(std::span<const Part>)>& made) {
    std::size_t newTriangles = 0;
    for (const auto& cut : m_Cuts) {
        if (!cut) continue;
        MakeTriangles(*cut);
        newTriangles += cut->New.size();
    }
    // All that may run out of memory is asked for up to here and in the next lines. Afterwards the
    // tables have room for every new vertex and triangle.
    std::vector<MeshVertex*> added;
    added.reserve(m_Vertices.size());
    m_Mesh.Vertices.Reallocate(m_Mesh.Vertices.size() + m_Vertices.size(), false);
    m_Mesh.Triangles.Reallocate(m_Mesh.Triangles.size() + newTriangles, false);

    for (auto& v : m_Vertices) {
        if (!v) continue;
        v->HolderCount = 0;
        // The table has the vertex before the list lets go of it, so it has an owner at each
        // moment.
        m_Mesh.Vertices.RecordNewElm(v.get());
        added.push_back(v.release());
    }
    for (const auto& cut : m_Cuts)
        if (cut) CutWhole(*cut);
    for (const auto& cut : m_Cuts)
        if (cut) LinkParts(*cut);

    std::vector<Part> parts;
    // The callback runs after all links are made. The first part is the old triangle itself, also
    // when AvoidFolds has left it whole and it is the only one. The list is used again for the
    // next cut, so the span is good only during the call.
    for (const auto& cut : m_Cuts) {
        if (!cut) continue;
        parts.clear();
        for (std::size_t i = 0; i < cut->Parts.size(); ++i) {
            Part& part = parts.emplace_back(Part{cut->Parts[i], {}, {}});
            for (int k = 0; k < 3; ++k) {
                const int edge = cut->OldEdge(cut->Corners[i][k], cut->Corners[i][NextCorner(k)]);
                part.OldEdge[k] = edge;
                // An edge with a new vertex never appears whole among the parts, so what lies on
                // it is a half.
                part.IsHalf[k] = edge >= 0 && cut->Middle[edge];
            }
        }
        made(parts);
    }
    return added;
}

std::vector<EdgeSplitter::Origin> EdgeSplitter::GetOrigins() const {
    std::vector<Origin> origins;
    for (const auto& cut : m_Cuts) {
        for (int k = 0; k < 3 && cut; ++k) {
            const Cut* const next = CutOf(cut->Neighbor[k]);
            // An edge that two cuts share is reported by the one with the lower index: by triangle
            // 4 if it lies between 4 and 9. A free edge has only one side to report it.
            if (!cut->Middle[k] || (next && next->Whole->TableIndex < cut->Whole->TableIndex)) continue;
            MeshVertex *const from = cut->Vertex[k], *const to = cut->Vertex[NextCorner(k)], *const v = cut->Middle[k];
            origins.push_back({v, from, to, Data::Surface::ShareAt(from->Position, to->Position, v->Position)});
        }
    }
    return origins;
}

// Works out the parts while the mesh is still whole. The new triangles belong to the cut, and no
// old triangle is changed.
void EdgeSplitter::MakeTriangles(Cut& cut) const {
    cut.Corners = cut.Plan();
    cut.Parts.reserve(cut.Corners.size());
    cut.New.reserve(cut.Corners.size() - 1);
    const Data::Surface::TriangleHeritage heritage = cut.HeritageOfWhole();
    for (std::size_t i = 1; i < cut.Corners.size(); ++i) {
        Triangle& part = *cut.New.emplace_back(std::make_unique<Triangle>());
        std::ranges::copy(cut.Corners[i], part.Vertex);
        // Copied as a whole, edge marks included, though the edges of a part are others. CutWhole
        // sets the marks right.
        part.Flags = cut.Whole->Flags;
        heritage.GiveTo(part);
    }
    for (int k = 0; k < 3; ++k) {
        MeshVertex* const v = cut.Middle[k];
        // A new vertex on an inner edge comes by here twice, once from each of its two triangles.
        if (v) Data::Surface::CompleteNewVertex(*v, m_Mesh, *cut.Whole, k);
    }
}

// The first part is the triangle itself.
void EdgeSplitter::CutWhole(Cut& cut) {
    // Marks and heritage are taken before the triangle gets its new corners, since it is the first
    // of the parts and loses them below.
    const int marks[] = {cut.Whole->GetAttribEdge(0), cut.Whole->GetAttribEdge(1), cut.Whole->GetAttribEdge(2)};
    const Data::Surface::TriangleHeritage heritage = cut.HeritageOfWhole();
    cut.Parts.push_back(cut.Whole);
    std::ranges::copy(cut.Corners[0], cut.Whole->Vertex);
    heritage.GiveTo(*cut.Whole);
    for (auto& part : cut.New) {
        cut.Parts.push_back(part.get());
        m_Mesh.InsertInTable(part.release());
    }
    for (Triangle* const part : cut.Parts) {
        for (int k = 0; k < 3; ++k) {
            const int edge = cut.OldEdge(part->Vertex[k], part->Vertex[NextCorner(k)]);
            // A half inherits the mark of its old edge, and an edge across the old triangle has
            // none.
            part->SetAttribEdge(k, edge >= 0 && marks[edge]);
            // The old triangle may have lost a corner that still points to it. After a split into
            // {m0, v1, v2} and {v0, m0, v2}, v0 must point to the second part.
            part->Vertex[k]->TriUsing = part;
        }
        std::fill_n(part->CompressedNormal, 3, static_cast<signed char>(0));
    }
}

void EdgeSplitter::LinkParts(const Cut& cut) const {
    for (Triangle* const part : cut.Parts) {
        for (int k = 0; k < 3; ++k) {
            const MeshVertex *const a = part->Vertex[k], *const b = part->Vertex[NextCorner(k)];
            const int edge = cut.OldEdge(a, b);
            // Three cases: an edge inside the old triangle leads to another part of the same cut,
            // an old edge to a part of the cut next door or, if there is none, to the old
            // neighbour. The stored neighbours are used because those of the old triangle are
            // being overwritten here.
            const Cut* const behind = edge < 0 ? &cut : CutOf(cut.Neighbor[edge]);
            Triangle*& n = part->Neighbor[k] = behind ? nullptr : cut.Neighbor[edge];
            if (behind) {
                assert(!behind->Parts.empty());
                // Both cuts have the same vertex on the shared edge, so each half finds its
                // counterpart by its two ends.
                for (Triangle* const other : behind->Parts)
                    if (other != part && other->GetEdge(a, b) >= 0) n = other;
            } else if (const int back = n ? n->GetEdge(a, b) : -1; back >= 0 && n->Neighbor[back] == cut.Whole) {
                // An uncut neighbour still points to the old triangle, which may no longer have
                // this edge. It is turned to the part that does, but only if it did point back.
                n->Neighbor[back] = part;
            }
        }
    }
}

}  // namespace kyl::Algo::Polish
