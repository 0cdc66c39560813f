// First all new vertices are made, then all triangles are cut, and only then are the parts linked across the old edges:
// so no stage meets a half-split neighbour.
#include "kyl/algo/polish/smoothing/EdgeSplitter_internal.h"

#include <algorithm>
#include <array>
#include <utility>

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
    std::array<MeshVertex*, 3> Vertex, Middle = {};
    std::array<Triangle*, 3> Neighbor;
    std::vector<Triangle*> Parts;

    explicit Cut(Triangle* t) : Whole(t), Vertex(std::to_array(t->Vertex)), Neighbor(std::to_array(t->Neighbor)) {}

    // The corners of the parts; of the triangle itself when no edge is left to split.
    std::vector<std::array<MeshVertex*, 3>> Plan() const {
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
        Math::Extraction::Circle3Points3D(centre, squareRadius, v0->Position, m0->Position, v2->Position);
        if (squareRadius < (m1->Position - centre).SquareLength() || squareRadius >= 1e38)
            return {{m0, v1, m1}, {v0, m0, v2}, {m0, m1, v2}};
        return {{m0, v1, m1}, {v0, m0, m1}, {v0, m1, v2}};
    }

    bool TurnsAPartOver() const {
        const GVector3 normal = std::as_const(*Whole).GetNormal(0);
        return std::ranges::any_of(Plan(), [&](const auto& c) {
            return !(Dot(Cross(c[1]->Position - c[0]->Position, c[2]->Position - c[0]->Position), normal) > 0.0);
        });
    }

    // The old edge that the way from a to b is the whole or a half of; -1 for a way across the triangle.
    int OldEdge(const MeshVertex* a, const MeshVertex* b) const {
        for (int k = 0; k < 3; ++k)
            if ((a == Vertex[k] || a == Middle[k]) && (b == Middle[k] || b == Vertex[NextCorner(k)])) return k;
        return -1;
    }
};

EdgeSplitter::EdgeSplitter(GPolyhedron& mesh) : m_Mesh(mesh), m_Cuts(mesh.Triangles.size()) {}

EdgeSplitter::~EdgeSplitter() = default;

EdgeSplitter::Cut* EdgeSplitter::CutOf(const Triangle* t) const {
    return t && t->TableIndex < m_Cuts.size() ? m_Cuts[t->TableIndex].get() : nullptr;
}

EdgeSplitter::Cut& EdgeSplitter::MakeCutOf(Triangle& t) {
    if (!CutOf(&t)) m_Cuts[t.TableIndex] = std::make_unique<Cut>(&t);
    return *CutOf(&t);
}

void EdgeSplitter::SetMiddle(Cut& cut, int edge, MeshVertex* v) {
    cut.Middle[edge] = v;
    if (const int back = EdgeBack(*cut.Whole, edge); back >= 0) MakeCutOf(*cut.Neighbor[edge]).Middle[back] = v;
}

void EdgeSplitter::Add(Triangle& t, int edge, const GPointDouble& place) {
    MeshVertex& v = *m_Vertices.emplace_back(std::make_unique<MeshVertex>(place));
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
        if (!cut.TurnsAPartOver()) continue;
        for (int k = 0; k < 3; ++k) {
            MeshVertex* const v = cut.Middle[k];
            if (!v) continue;
            if (remedy == Remedy::LeaveWhole) {
                SetMiddle(cut, k, nullptr);
                m_Vertices[v->HolderCount].reset();
            } else {
                const GPointDouble middle = (cut.Vertex[k]->Position + cut.Vertex[NextCorner(k)]->Position) * 0.5;
                if (!middle.IsValid() || v->Position == middle) continue;
                v->Position = middle;
            }
            if (Cut* const next = CutOf(cut.Neighbor[k])) waiting.push_back(next);
        }
    }
}

std::vector<MeshVertex*> EdgeSplitter::Split(iS3_ReorgInfoTri::Table& records) {
    return Split([&](std::span<const Part> parts) {
        const auto states = std::to_array(iS3_ReorgInfoTri::Of(parts.front().Piece)->EdgeStates);
        for (const Part& part : parts) {
            if (&part != &parts.front()) iS3_ReorgInfoTri::NewInTable(records, part.Piece);
            iS3_ReorgInfoTri& record = *iS3_ReorgInfoTri::Of(part.Piece);
            for (int k = 0; k < 3; ++k) {
                const int edge = part.OldEdge[k];
                record.SetEdgeState(k, edge < 0 ? State::New : part.IsHalf[k] ? State::MaySplit : int(states[edge]));
            }
            record.IsNormalValid = false;
        }
    });
}

std::vector<MeshVertex*> EdgeSplitter::Split(const std::function<void(std::span<const Part>)>& made) {
    std::vector<MeshVertex*> added;
    for (auto& v : m_Vertices) {
        if (!v) continue;
        v->HolderCount = 0;
        m_Mesh.Vertices.RecordNewElm(v.get());
        added.push_back(v.release());
    }
    std::vector<Part> parts;
    for (const auto& cut : m_Cuts) {
        if (!cut) continue;
        MakeParts(*cut, parts);
        made(parts);
    }
    for (const auto& cut : m_Cuts)
        if (cut) LinkParts(*cut);
    return added;
}

// The first part is the triangle itself.
void EdgeSplitter::MakeParts(Cut& cut, std::vector<Part>& parts) {
    const int marks[] = {cut.Whole->GetAttribEdge(0), cut.Whole->GetAttribEdge(1), cut.Whole->GetAttribEdge(2)};
    parts.clear();
    for (const auto& corners : cut.Plan()) {
        Triangle* part = cut.Whole;
        if (!cut.Parts.empty()) {
            part = new Triangle;
            part->Flags = cut.Whole->Flags;
            part->Texture = cut.Whole->Texture;
            m_Mesh.InsertInTable(part);
        }
        parts.push_back({part, {}, {}});
        for (int k = 0; k < 3; ++k) {
            const int edge = cut.OldEdge(corners[k], corners[NextCorner(k)]);
            part->Vertex[k] = corners[k];
            part->SetAttribEdge(k, edge >= 0 && marks[edge]);
            parts.back().OldEdge[k] = edge;
            parts.back().IsHalf[k] = edge >= 0 && cut.Middle[edge];
            corners[k]->TriUsing = part;
        }
        std::fill_n(part->CompressedNormal, 3, static_cast<signed char>(0));
        cut.Parts.push_back(part);
    }
}

void EdgeSplitter::LinkParts(const Cut& cut) const {
    for (Triangle* const part : cut.Parts) {
        for (int k = 0; k < 3; ++k) {
            const MeshVertex *const a = part->Vertex[k], *const b = part->Vertex[NextCorner(k)];
            const int edge = cut.OldEdge(a, b);
            const Cut* const behind = edge < 0 ? &cut : CutOf(cut.Neighbor[edge]);
            Triangle*& n = part->Neighbor[k] = behind ? nullptr : cut.Neighbor[edge];
            if (behind) {
                for (Triangle* const other : behind->Parts)
                    if (other != part && other->GetEdge(a, b) >= 0) n = other;
            } else if (const int back = n ? n->GetEdge(a, b) : -1; back >= 0 && n->Neighbor[back] == cut.Whole) {
                n->Neighbor[back] = part;
            }
        }
    }
}

}  // namespace kyl::Algo::Polish
