// Only triangles with a free edge go into the search octree. The border vertices take their turns by their distance
// from an edge, so that the surest junctions come first. Each looks for its edge anew when its turn has come: by then
// another vertex may have split it, or it may have found its partner.
#include <algorithm>
#include <optional>
#include <unordered_map>
#include <vector>

#include "kyl/algo/fusion/TJunctions_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/io/surface/import/DivergentNormals_internal.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriPnt.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Fusion::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

struct Junction {
    MeshVertex* Vertex;
    Triangle* Beside;  // with the free edge
    int Edge;
    double SquareDistance;
};

// Across an edge of a triangle, into it.
GVector3 Inwards(const Triangle& t, int edge) {
    const GVector3 along = (t.Corner(NextCorner(edge)) - t.Corner(edge)).Normalized();
    const GVector3 way = t.Corner(PreviousCorner(edge)) - t.Corner(edge);
    return (way - Dot(way, along) * along).Normalized();
}

class Borders {
public:
    Borders(GPolyhedron& mesh, double reach, double tolerance, Rims rims)
        : m_Tracked(mesh, &m_Octree),
          m_SquareReach(reach * reach),
          m_SquareTolerance(tolerance * tolerance),
          m_Rims(rims) {
        std::vector<Triangle*> triangles;
        GBBox box;
        for (Triangle* const t : mesh.Triangles) {
            if (std::ranges::count(t->Neighbor, nullptr) == 0) continue;
            triangles.push_back(t);
            for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
            Register(t);
        }
        m_Octree.Init(triangles, box, nullptr, nullptr);
    }

    const std::vector<MeshVertex*>& GetVertices() const { return m_Vertices; }

    std::optional<Junction> FindJunction(MeshVertex* v) {
        using namespace Partition::Selection;
        SelPrcTriPnt nearest(v->Position, m_SquareReach, m_SquareTolerance);
        SelectedComp best;
        const VoxOcExplo3D root{m_Octree.GetSize(), 0.0, m_Octree.GetCenter(), m_Octree.GetFirstVoxel()};
        Select(root, nearest, {.Best = &best});
        auto* const t = static_cast<Triangle*>(best.m_Comp);
        if (!t || t->FindVertexIndex(v) >= 0) return std::nullopt;

        // The search doesn't tell which edge it was, only how far.
        std::optional<Junction> found;
        for (int k = 0; k < 3; ++k) {
            GPointDouble foot;
            const double along =
                Math::Projection::ProjPtLine(foot, v->Position, t->Corner(k), t->Corner(NextCorner(k)), 0);
            const double square = (v->Position - foot).SquareLength();
            if (t->Neighbor[k] || !(along > 0.0 && along < 1.0) || square > m_SquareReach ||
                !HasBorderAlong(v, *t, k, square))
                continue;
            if (!found || std::abs(square - best.m_Score) < std::abs(found->SquareDistance - best.m_Score))
                found = {v, t, k, square};
        }
        return found;
    }

    void Close(const Junction& junction) {
        const auto [v, t, edge, square] = junction;
        for (const int end : {edge, NextCorner(edge)})
            Data::Surface::Details::ResetDivergentVertexNormal(*t->Vertex[end], *v, true);
        Triangle* const beyond = t->Neighbor[NextCorner(edge)];
        const int back = Data::Surface::EdgeBack(*t, NextCorner(edge));
        Triangle* const part = CutTriangle(m_Tracked, t, PreviousCorner(edge), NextCorner(edge), *v);
        if (back >= 0) Data::Surface::Link(part, 0, beyond, back);  // also when that one faces the other way
        LinkWithPartner(t, 1);
        LinkWithPartner(part, 2);
        Register(t);
        Register(part);
    }

private:
    void Register(Triangle* t) {
        for (int k = 0; k < 3; ++k) {
            if (t->Neighbor[k]) continue;
            for (MeshVertex* const v : {t->Vertex[k], t->Vertex[NextCorner(k)]}) {
                std::vector<Triangle*>& triangles = m_TrianglesAt[v];
                if (triangles.empty()) m_Vertices.push_back(v);
                triangles.push_back(t);
            }
        }
    }

    // Whether a free edge at the vertex goes on beside that of a triangle, as on the other side of a crack. Where it
    // leads away, as from the rim of a flap that only touches, a split would give other edges a third triangle.
    bool HasBorderAlong(const MeshVertex* v, const Triangle& beside, int edge, double squareDistance) const {
        // The cosine of the angle between two skins, at least. Those that meet may do so in a sharp edge.
        const double over = squareDistance <= m_SquareTolerance ? 0.9999 : 0.99;
        const GPointDouble &a = beside.Corner(edge), &b = beside.Corner(NextCorner(edge));
        const auto goesOn = [&](const Triangle& t, int k, const GPointDouble& next) {
            const GVector3 way = next - v->Position;
            const GPointDouble place = v->Position + std::min(1.0, 0.25 * (b - a).Length() / way.Length()) * way;
            GPointDouble foot;
            Math::Projection::ProjPtLine(foot, place, a, b, 0);
            const bool isCrack = squareDistance <= std::max(way.SquareLength(), (b - a).SquareLength()) &&
                                 Dot(Inwards(t, k), Inwards(beside, edge)) < over;
            return !t.Neighbor[k] && (place - foot).SquareLength() <= m_SquareReach &&
                   (m_Rims == Rims::Sewn || isCrack);
        };
        return std::ranges::any_of(m_TrianglesAt.at(v), [&](const Triangle* t) {
            const int k = t->FindVertexIndex(v);
            return k >= 0 && (goesOn(*t, k, t->Corner(NextCorner(k))) ||
                              goesOn(*t, PreviousCorner(k), t->Corner(PreviousCorner(k))));
        });
    }

    // An edge that has found its partner isn't split any more.
    void LinkWithPartner(Triangle* t, int edge) {
        const MeshVertex *const start = t->Vertex[edge], *const end = t->Vertex[NextCorner(edge)];
        for (Triangle* const other : m_TrianglesAt[end]) {
            const int back = other->FindVertexIndex(end);
            if (back >= 0 && other->Vertex[NextCorner(back)] == start && !other->Neighbor[back])
                return Data::Surface::Link(t, edge, other, back);
        }
    }

    Data::Primitive::TriangleSearchOctree m_Octree;
    Data::Surface::TrackedMesh m_Tracked;
    const double m_SquareReach, m_SquareTolerance;
    const Rims m_Rims;
    std::vector<MeshVertex*> m_Vertices;
    // The triangles that have, or once had, a free edge at a vertex.
    std::unordered_map<const MeshVertex*, std::vector<Triangle*>> m_TrianglesAt;
};

}  // namespace

void CloseTJunctions(GPolyhedron& mesh, double reach, double tolerance, Thermometer* progress, Rims rims) {
    Borders borders(mesh, reach, tolerance, rims);
    General::ThermProgress steps(progress, 2.0 * double(borders.GetVertices().size()));
    std::vector<Junction> junctions;
    for (MeshVertex* const v : borders.GetVertices()) {
        steps.Progress(1, General::ProgressMode::Increment);
        if (const auto junction = borders.FindJunction(v)) junctions.push_back(*junction);
    }
    std::ranges::stable_sort(junctions, {}, &Junction::SquareDistance);

    steps.RecalculateRatio(double(junctions.size()));
    for (const Junction& before : junctions) {
        steps.Progress(1, General::ProgressMode::Increment);
        if (const auto junction = borders.FindJunction(before.Vertex)) borders.Close(*junction);
    }
}

}  // namespace kyl::Algo::Fusion::Details
