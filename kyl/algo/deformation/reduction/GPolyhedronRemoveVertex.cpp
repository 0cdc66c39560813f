// A vertex is removed by collapsing one of its edges: the cheapest that the criteria accept, or the one to a target.
// The criteria are passed on to GPolyEdgeCollapse as its CostMode. The vertex stays in the table,
// without a triangle.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <optional>
#include <tuple>

#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"
#include "kyl/data/primitive/LargeFan_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Data::Surface {

using namespace Algo::Deformation::GPolyEdgeCollapse;
using Algo::Deformation::SimulatedSurface;
using Primitive::HasLargeFan;
using Primitive::LargeFan;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

using Option = GPolyhedron::VertexRemovalOption;

enum Outcome { Removed = 0, Kept = 1, BrokenLinks = 2 };

struct Candidate {
    Triangle* Holder;  // of the edge
    MeshVertex* Target;
    bool IsInner = true;  // else the edge is free
    double Cost = 0.0;
};

double AngleBetween(const GVector3& normal1, const GVector3& normal2) {
    return std::atan2(Cross(normal1, normal2).Length(), Dot(normal1, normal2));
}

// At the rim of a lid, a flip cuts off a piece of the solid. So a sharp edge is only flipped where that makes the
// surface smoother, as after a collapse that has left a crease, or where the edge moves by little for its length.
// The latter chamfers a thread, where further removals would pinch off the shaft more often.
bool KeepsSharpEdges(const Triangle& t1, const Triangle& t2, const SimulatedSurface& flipped, double) {
    constexpr double Sharp = std::numbers::pi / 4, LittleForLength = 0.35;
    const GVector3 normal1 = t1.GetNormal(0), normal2 = t2.GetNormal(0);
    if (AngleBetween(normal1, normal2) < Sharp) return true;

    const auto &first = flipped.Triangles[0], &second = flipped.Triangles[1];
    const auto [p, s, r] = first.Vertex;
    const MeshVertex* const q = second.Vertex[0];
    const GVector3 edge = q->Position - p->Position, across = Cross(edge, s->Position - r->Position);
    if (std::abs(Dot(across, r->Position - p->Position)) < LittleForLength * edge.Length() * across.Length())
        return true;

    const auto bend = [](const MeshVertex* v, const MeshVertex* w, const GVector3& one, const GVector3& other) {
        return (v->Position - w->Position).Length() * AngleBetween(one, other);
    };
    double change = bend(r, s, first.GetNormal(), second.GetNormal()) - bend(p, q, normal1, normal2);
    for (const auto& [t, v, w, after] :
         {std::tuple(&t1, r, p, &first), {&t1, q, r, &second}, {&t2, p, s, &first}, {&t2, s, q, &second}}) {
        const Triangle* const beyond = t->Neighbor[t->GetEdge(v, w)];
        if (!beyond) continue;
        const GVector3 normal = beyond->GetNormal(0);
        change += bend(v, w, normal, after->GetNormal()) - bend(v, w, normal, t == &t1 ? normal1 : normal2);
    }
    return change < 0.0;
}

class VertexRemoval {
public:
    VertexRemoval(MeshVertex& v, unsigned options, const GVector3* direction, double maxCosine)
        : m_Vertex(&v), m_Options(options), m_MaxCosine(maxCosine) {
        if (!direction) return;
        m_Frame.emplace();
        if (direction->equals(GVector3::ZDir))
            m_Frame->m[0][0] = AlongZ;
        else
            m_Frame->InitLandmarkZ(*direction);
    }

    Outcome Run(Triangle& start, MeshVertex* target, int costMode) {
        if (CollectTrianglesAroundVertex({&start, m_Vertex}, m_Fan)) return BrokenLinks;
        const auto isOpen = [this](const Triangle* t) { return !t->Neighbor[t->FindVertexIndex(m_Vertex)]; };
        if (!target && !(m_Options & Option::AlsoOnBorders) && std::ranges::any_of(m_Fan, isOpen)) return Kept;
        RefreshFreeEdgeAttributes();
        if (target)
            m_Candidates.push_back({&start, target});
        else if (!FindCandidates(costMode))
            return BrokenLinks;

        Outcome outcome = CollapseFirstFit(false);
        if (outcome == Kept && m_Options & Option::ReverseNormalsIfNeeded) outcome = CollapseFirstFit(true);
        if (outcome == Removed) Improve();
        return outcome;
    }

private:
    const Matrix3x3* Frame() const { return m_Frame ? &*m_Frame : nullptr; }

    // The criteria go by them, and callers needn't keep them. Those of the vertices around only count at a border.
    void RefreshFreeEdgeAttributes() const {
        for (const Triangle* const t : m_Fan) {
            const int corner = t->FindVertexIndex(m_Vertex);
            assert(corner >= 0);
            const auto refresh = [&](int k) {
                MeshVertex* const v = t->Vertex[k];
                if (v == m_Vertex || m_Vertex->GetAttribFreeEdge() || !HasLargeFan(*t, v))
                    v->SetAttribFreeEdge(t->IsOnFreeBorder(unsigned(k)) != 0);
            };
            if (t == m_Fan.front()) refresh(corner);
            refresh(NextCorner(corner));
            if (!t->Neighbor[PreviousCorner(corner)]) refresh(PreviousCorner(corner));
        }
    }

    // For its price. Of thousands of triangles, some show as well as all what shape they have: spread over the fan of
    // the vertex, and at the edge in that of a target, which doesn't change there.
    bool GatherForPrice(const Candidate& c, int costMode) {
        const bool isLarge = m_Fan.size() > LargeFan;
        if (costMode != MeanShape || m_Options & Option::MoveKeptVertex ||
            (!isLarge && !HasLargeFan(*c.Holder, c.Target)))
            return GatherAround(c);
        constexpr std::size_t Some = 64;
        m_Around.clear();
        const std::size_t step = isLarge ? m_Fan.size() / Some : 1;
        for (std::size_t i = 0; i < m_Fan.size(); i += step) m_Around.push_back(m_Fan[i]);
        Triangle* const across = c.Holder->Neighbor[c.Holder->GetEdge(m_Vertex, c.Target)];
        WalkFan(across ? across : c.Holder, c.Target, [this, most = m_Around.size() + Some](Triangle& t, int) {
            m_Around.push_back(&t);
            return m_Around.size() == most;
        });
        return true;
    }

    bool GatherAround(const Candidate& c) {
        m_Around.clear();
        return EdgeCollapseGetTrianglesConcerned(m_Vertex, c.Target, *c.Holder, m_Around);
    }

    // In the order of trying: free edges first. False when links are broken.
    bool FindCandidates(int costMode) {
        for (Triangle* const t : m_Fan) {
            const int corner = t->FindVertexIndex(m_Vertex), before = PreviousCorner(corner);
            assert(corner >= 0);
            m_Candidates.push_back({t, t->Vertex[NextCorner(corner)], t->Neighbor[corner] || !t->Neighbor[before]});
            if (!t->Neighbor[before]) m_Candidates.push_back({t, t->Vertex[before], false});
        }
        for (Candidate& c : m_Candidates) {
            if (!GatherForPrice(c, costMode)) return false;
            c.Cost = EdgeCollapseEstimation(m_Vertex, c.Target, m_Around, m_Options & Option::MoveKeptVertex, costMode,
                                            0, Frame());
        }
        std::erase_if(m_Candidates, [](const Candidate& c) { return !(c.Cost >= 0.0); });
        std::ranges::stable_sort(m_Candidates, {}, [](const Candidate& c) { return std::tuple(c.IsInner, c.Cost); });
        return true;
    }

    // A target that stays in its place has its own triangles judged for the topology only.
    Outcome CollapseFirstFit(bool allowReversedNormals) {
        const bool moves = m_Options & Option::MoveKeptVertex;
        for (const Candidate& c : m_Candidates) {
            if (moves && !GatherAround(c)) return BrokenLinks;
            const GPointDouble position =
                moves ? EdgeCollapseNewPosition(m_Vertex, c.Target, m_Around) : c.Target->Position;
            if (!CheckCriteriaDeviation(m_Vertex, c.Target, position, *c.Holder, moves ? m_Around : m_Fan,
                                        m_Options & Option::AvoidFlatTriangles, allowReversedNormals, {}, {}, {}, {},
                                        {}, Frame(), m_MaxCosine))
                continue;
            if (!moves && !GatherAround(c)) return BrokenLinks;
            if ((moves || CheckTopologicalErrorCriterion(m_Vertex, c.Target, m_Around)) &&
                EdgeCollapse(m_Vertex, c.Target, position, *c.Holder, m_Around, false))
                return Removed;
        }
        return Kept;
    }

    // Of the triangles that have changed.
    void Improve() {
        if (!(m_Options & Option::MoveKeptVertex))
            std::erase_if(m_Around, [this](const Triangle* t) { return std::ranges::count(m_Fan, t) == 0; });
        const FlipCriterion criterion = m_Frame ? FlipCriterion() : KeepsSharpEdges;
        if (m_Options & Option::FlipAfterwards)
            for (Triangle* const t : m_Around)
                for (Triangle* const neighbor : t->Neighbor)
                    if (neighbor) EdgeCollapseFlipEdgeForReduce(*t, *neighbor, false, Frame(), criterion, 0.0);
        if (!m_Frame)
            for (Triangle* const t : m_Around) GPolyhedron::CorrectFacetOrientation(*t, nullptr, 1);
    }

    MeshVertex* const m_Vertex;
    const unsigned m_Options;
    const double m_MaxCosine;
    std::optional<Matrix3x3> m_Frame;
    TriangleList m_Fan;     // around the vertex
    TriangleList m_Around;  // around both ends of a candidate
    std::vector<Candidate> m_Candidates;
};

}  // namespace

int GPolyhedron::RemoveVertex_Private(MeshVertex& v, MeshVertex* target, Triangle& t, unsigned options, int criteria,
                                      GVector3* direction, double greatestCosine) {
    return VertexRemoval(v, options, direction, greatestCosine).Run(t, target, criteria);
}

}  // namespace kyl::Data::Surface
