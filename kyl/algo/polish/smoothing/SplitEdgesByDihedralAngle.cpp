// Rounded ridges get more triangles, by a step of Loop's subdivision there. First all new vertices are made, then all
// triangles are cut, and only then are the parts linked across the old edges: so no stage meets a half-split neighbour.
#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "kyl/algo/polish/FlatTriangles_internal.h"
#include "kyl/algo/polish/smoothing/iS3_SmoothInfoVtx_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::EdgeBack;

namespace {

constexpr double Degree = 3.14159 / 180.0;

enum EdgeState { Smooth = 0, BesideRidge = 1, Ridge = 2, Kept = 4 };

int StateOf(const Triangle& t, int edge) { return iS3_ReorgInfoTri::Of(&t)->GetEdgeState(edge); }
bool IsSplit(const Triangle& t, int edge) { return StateOf(t, edge) == BesideRidge || StateOf(t, edge) == Ridge; }

// It has no normal, so no angle can be told at its edges; and its parts would have no area either.
bool IsFlat(const Triangle& t) { return RelativeHeight(t.Corner(0), t.Corner(1), t.Corner(2)) <= FlatHeight; }

void ClassifyEdges(const std::vector<Triangle*>& triangles, double lowAngle, double highAngle) {
    const double flattest = std::cos(lowAngle * Degree), sharpest = std::cos(highAngle * Degree);
    for (const Triangle* const t : triangles) iS3_ReorgInfoTri::Of(t)->RecomputeFromTriangle(*t, true);
    for (const Triangle* const t : triangles) {
        iS3_ReorgInfoTri& record = *iS3_ReorgInfoTri::Of(t);
        for (int k = 0; k < 3; ++k) {
            const iS3_ReorgInfoTri* const other = iS3_ReorgInfoTri::Of(t->Neighbor[k]);
            record.SetEdgeState(k, Kept);
            if (!other || EdgeBack(*t, k) < 0 || IsFlat(*t) || IsFlat(*t->Neighbor[k])) continue;
            const double cosine = Dot(record.Normal, other->Normal);
            if (!(cosine < sharpest)) {
                record.SetEdgeState(k, cosine > sharpest && cosine < flattest ? Ridge : Smooth);
                continue;
            }
            for (const MeshVertex* const end : {t->Vertex[k], t->Vertex[NextCorner(k)]})
                if (auto* const moving = iS3_SmoothInfoVtx::Of(end)) moving->Move = {};
        }
    }
    for (const Triangle* const t : triangles) {
        if (StateOf(*t, 0) != Ridge && StateOf(*t, 1) != Ridge && StateOf(*t, 2) != Ridge) continue;
        for (int k = 0; k < 3; ++k) {
            const int back = EdgeBack(*t, k);
            if (back < 0 || StateOf(*t, k) != Smooth) continue;
            iS3_ReorgInfoTri::Of(t)->SetEdgeState(k, BesideRidge);
            iS3_ReorgInfoTri::Of(t->Neighbor[k])->SetEdgeState(back, BesideRidge);
        }
    }
}

// Loop's point of an edge. The old vertices stay where they are, so it goes back by what they would have moved.
GPointDouble EdgePoint(const Triangle& t, int edge, int back) {
    const MeshVertex* const around[] = {t.Vertex[edge], t.Vertex[NextCorner(edge)], t.Vertex[PreviousCorner(edge)],
                                        t.Neighbor[edge]->Vertex[PreviousCorner(back)]};
    GVector3 moves;
    int count = 0;
    for (const MeshVertex* const v : around)
        if (const auto* const moving = iS3_SmoothInfoVtx::Of(v)) moves += moving->Move, ++count;
    return 0.125 * (3.0 * (around[0]->Position + around[1]->Position) + around[2]->Position + around[3]->Position) -
           moves / std::max(count, 1);
}

// A triangle with an edge to split: what it was, and what it becomes.
struct Cut {
    Triangle* Whole;
    std::array<MeshVertex*, 3> Vertex, Middle = {};
    std::array<Triangle*, 3> Neighbor;
    std::vector<Triangle*> Parts;

    explicit Cut(Triangle* t) : Whole(t), Vertex(std::to_array(t->Vertex)), Neighbor(std::to_array(t->Neighbor)) {}

    // The corners of the parts.
    std::vector<std::array<MeshVertex*, 3>> Plan() const {
        int first = 0;  // of the split edges, which follow one another
        for (int k = 0; k < 3; ++k)
            if (Middle[k] && !Middle[PreviousCorner(k)]) first = k;
        const int second = NextCorner(first), third = PreviousCorner(first);
        MeshVertex *const v0 = Vertex[first], *const v1 = Vertex[second], *const v2 = Vertex[third];
        MeshVertex *const m0 = Middle[first], *const m1 = Middle[second], *const m2 = Middle[third];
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

class Splitter {
public:
    Splitter(GPolyhedron& mesh, const std::vector<Triangle*>& triangles)
        : m_Mesh(mesh), m_CutOf(mesh.Triangles.size(), -1) {
        for (Triangle* const t : triangles) {
            if (!IsSplit(*t, 0) && !IsSplit(*t, 1) && !IsSplit(*t, 2)) continue;
            m_CutOf[t->TableIndex] = int(m_Cuts.size());
            m_Cuts.emplace_back(t);
        }
    }

    void MakeVertices(iS3_SmoothInfoVtx::Table& records) {
        for (Cut& cut : m_Cuts) {
            for (int k = 0; k < 3; ++k) {
                const int back = EdgeBack(*cut.Whole, k);
                if (back < 0 || !IsSplit(*cut.Whole, k) || cut.Middle[k]) continue;
                auto* const v = new MeshVertex(EdgePoint(*cut.Whole, k, back));
                m_Mesh.Vertices.RecordNewElm(v);
                records.emplace_back(*v);
                cut.Middle[k] = CutOf(cut.Neighbor[k])->Middle[back] = v;
            }
        }
    }

    // Loop's point is drawn towards the far corners, and beside a sliver or a thin wall it lands beyond the next edge.
    // The new vertices of such a triangle go to the middles of their edges; that may call for the same next door.
    void UnfoldParts() {
        std::vector<Cut*> waiting;
        for (Cut& cut : m_Cuts) waiting.push_back(&cut);
        while (!waiting.empty()) {
            const Cut& cut = *waiting.back();
            waiting.pop_back();
            if (!cut.TurnsAPartOver()) continue;
            for (int k = 0; k < 3; ++k) {
                const GPointDouble middle = (cut.Vertex[k]->Position + cut.Vertex[NextCorner(k)]->Position) * 0.5;
                if (!cut.Middle[k] || !middle.IsValid() || cut.Middle[k]->Position == middle) continue;
                cut.Middle[k]->Position = iS3_SmoothInfoVtx::Of(cut.Middle[k])->Origin = middle;
                waiting.push_back(CutOf(cut.Neighbor[k]));
            }
        }
    }

    void MakeTriangles(iS3_ReorgInfoTri::Table& records) {
        for (Cut& cut : m_Cuts) {
            const int marks[] = {cut.Whole->GetAttribEdge(0), cut.Whole->GetAttribEdge(1), cut.Whole->GetAttribEdge(2)};
            for (const auto& corners : cut.Plan()) {
                Triangle* const part = cut.Parts.empty() ? cut.Whole : NewLike(*cut.Whole, records);
                for (int k = 0; k < 3; ++k) {
                    const int edge = cut.OldEdge(corners[k], corners[NextCorner(k)]);
                    part->Vertex[k] = corners[k];
                    part->SetAttribEdge(k, edge >= 0 && marks[edge]);
                    corners[k]->TriUsing = part;
                }
                std::fill_n(part->CompressedNormal, 3, static_cast<signed char>(0));
                iS3_ReorgInfoTri::Of(part)->IsNormalValid = false;
                cut.Parts.push_back(part);
            }
        }
    }

    void LinkParts() {
        for (const Cut& cut : m_Cuts) {
            for (Triangle* const part : cut.Parts) {
                for (int k = 0; k < 3; ++k) {
                    const MeshVertex *const a = part->Vertex[k], *const b = part->Vertex[NextCorner(k)];
                    const int edge = cut.OldEdge(a, b);
                    const Cut* const behind = edge < 0 ? &cut : CutOf(cut.Neighbor[edge]);
                    Triangle*& n = part->Neighbor[k] = behind ? nullptr : cut.Neighbor[edge];
                    if (behind) {
                        for (Triangle* const other : behind->Parts)
                            if (other != part && other->GetEdge(a, b) >= 0) n = other;
                    } else if (const int back = n ? n->GetEdge(a, b) : -1;
                               back >= 0 && n->Neighbor[back] == cut.Whole) {
                        n->Neighbor[back] = part;
                    }
                }
            }
        }
    }

private:
    Cut* CutOf(const Triangle* t) {
        return t && t->TableIndex < m_CutOf.size() && m_CutOf[t->TableIndex] >= 0 ? &m_Cuts[m_CutOf[t->TableIndex]]
                                                                                  : nullptr;
    }

    Triangle* NewLike(const Triangle& t, iS3_ReorgInfoTri::Table& records) {
        auto* const part = new Triangle;
        part->Flags = t.Flags;
        part->Texture = t.Texture;
        m_Mesh.InsertInTable(part);
        iS3_ReorgInfoTri::NewInTable(records, part);
        return part;
    }

    GPolyhedron& m_Mesh;
    std::vector<Cut> m_Cuts;
    std::vector<int> m_CutOf;  // by the index of a triangle; -1 when it stays whole
};

}  // namespace

void SplitEdgesByDihedralAngle(GPolyhedron& mesh, General::Thermometer* progress, double lowAngle, double highAngle,
                               iS3_SmoothInfoVtx::Table& vertexRecords, iS3_ReorgInfoTri::Table& triangleRecords) {
    General::ThermProgress steps(progress, 2);
    std::vector<Triangle*> triangles;
    std::copy_if(mesh.Triangles.begin(), mesh.Triangles.end(), std::back_inserter(triangles), iS3_ReorgInfoTri::Of);
    iS3_SmoothInfoVtx::ComputeMovement(mesh, iS3_SmoothInfoVtx::Free, 0.0);
    ClassifyEdges(triangles, lowAngle, highAngle);
    steps.Progress(1, ProgressMode::Increment);

    Splitter splitter(mesh, triangles);  // a stop waits until the mesh is whole again
    splitter.MakeVertices(vertexRecords);
    splitter.UnfoldParts();
    splitter.MakeTriangles(triangleRecords);
    splitter.LinkParts();
    steps.Progress(1, ProgressMode::Increment);
}

}  // namespace kyl::Algo::Polish
