// The second phase: the outer parts of the cut triangles close the gap between the base's border and what was moved in.
// Where the border ran through a vertex or along an edge, some of them have no area, and go again at once.
#include <algorithm>
#include <deque>
#include <functional>
#include <iterator>
#include <set>
#include <unordered_set>
#include <utility>

#include "kyl/algo/fusion/stitch/iS3_Stitch_internal.h"
#include "kyl/algo/fusion/stitch/SeamRepair_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/GPolyhedronLinkRepair_internal.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Data::Surface::MeshEdit;

namespace {

constexpr double MergeShare = 0.02;  // of the edges that cross: so near to a vertex, a crossing is merged into it
constexpr double TwinShare = 1e-3;   // of an edge: so near, a vertex of one mesh is that of the other
constexpr int TidyPasses = 3;        // a collapse may only become possible by another one, or by a flip

struct OuterPart {
    Corners Vertices;
    Triangle* Of;
};

// Over a crumpled border, a triangle may repeat a corner, or an edge that exists already.
void DropUnfitTriangles(const GPolyhedron& base, std::vector<OuterPart>& triangles) {
    std::vector<bool> isOnSeam(base.Vertices.size());
    for (const OuterPart& part : triangles)
        for (const MeshVertex* const v : part.Vertices) isOnSeam[v->TableIndex] = true;
    std::set<std::pair<const MeshVertex*, const MeshVertex*>> edges;
    for (const Triangle* const t : base.Triangles) {
        for (int k = 0; k < 3; ++k) {
            const MeshVertex *const from = t->Vertex[k], *const to = t->Vertex[NextCorner(k)];
            if (isOnSeam[from->TableIndex] && isOnSeam[to->TableIndex]) edges.emplace(from, to);
        }
    }
    std::erase_if(triangles, [&](const OuterPart& part) {
        const Corners& c = part.Vertices;
        const auto isUnfit = [&](int k) {
            return c[k] == c[NextCorner(k)] || edges.contains({c[k], c[NextCorner(k)]});
        };
        if (isUnfit(0) || isUnfit(1) || isUnfit(2)) return true;
        for (int k = 0; k < 3; ++k) edges.emplace(c[k], c[NextCorner(k)]);
        return false;
    });
}

// Only free edges are matched: what is folded elsewhere in the meshes is none of the seam's business.
void LinkNewTriangles(const GPolyhedron& base) {
    std::deque<Triangle*> atBorder;
    for (Triangle* const t : base.Triangles)
        if (std::ranges::find(t->Neighbor, nullptr) != std::end(t->Neighbor)) atBorder.push_back(t);
    Data::Surface::RelinkOpenEdges(atBorder, Data::Surface::MatchFreeEdges);
}

}  // namespace

void iS3_Stitch::Stitching() {
    if (!m_Seam.empty()) return Step();  // along common edges
    GPolyhedron& base = m_BaseMesh.Convert();
    std::vector<OuterPart> triangles;
    for (const CutTriangle& cut : m_CutTriangles) {
        Corners corners;
        for (int k = 0; k < 3; ++k) corners[k] = m_InBase[cut.Face->Vertex[k]->TableIndex];
        for (const Corners& c : TriangulateOutside(cut, corners, m_Border)) triangles.push_back({c, cut.Face});
    }
    DropUnfitTriangles(base, triangles);

    {
        const MeshEdit edit(base, MeshEdit::Octree::Drop);
        for (const auto& [c, face] : triangles) {
            auto* const t = new Triangle(c[0], c[1], c[2]);
            base.InsertInTable(t);
            Data::Surface::ContinueTexture(*face, *t);
            t->Texture = TextureInBase(face->Texture);
            m_Seam.insert(m_Seam.end(), c.begin(), c.end());
        }
        std::ranges::sort(m_Seam, {}, &MeshVertex::TableIndex);
        m_Seam.erase(std::unique(m_Seam.begin(), m_Seam.end()), m_Seam.end());
        LinkNewTriangles(base);
        // A sliver that the border passes along may find the seam closed without it.
        for (Triangle* const t : m_Severed)
            if (std::ranges::all_of(t->Neighbor, std::logical_not())) base.RemoveTriAndDel(t);

        std::vector<MeshVertex*> touched = m_InBase;
        touched.insert(touched.end(), m_Seam.begin(), m_Seam.end());
        SplitPinchedVertices(base, touched);
        for (int pass = 0; pass < TidyPasses; ++pass) {
            for (const BorderEdge& edge : m_Border)
                for (const iS3_StitchCrossing& c : edge.Crossings)
                    if (!c.IsAtEnd)
                        CollapseIntoNeighbor(base, *c.Vertex, MergeShare * c.ShorterEdge, m_Reach.MaxDistance);
            for (MeshVertex* const v : m_Seam) {
                if (v->TriUsing)
                    CollapseIntoNeighbor(base, *v, TwinShare * v->TriUsing->LongestEdge(), m_Reach.MaxDistance);
                RemoveCapsAround(base, *v, m_Reach.MaxDistance);
            }
        }

        std::vector<bool> isTouched(base.Vertices.size());
        for (const MeshVertex* const v : touched) isTouched[v->TableIndex] = true;
        RemoveScraps(base, isTouched, m_Reach.MaxDistance);

        for (MeshVertex* const v : touched) v->ResetCompressedNormal();
        base.UpdateTriUsing();
        std::erase_if(m_Seam, [](const MeshVertex* v) { return !v->TriUsing; });
        base.UpdateTriUsing(GPolyhedron::DeleteUnused);
    }
    if (const std::vector<std::uint32_t> gaps = CloseGaps(); !gaps.empty()) {
        std::vector<std::uint32_t> faults = FindTwistedCorners(base);
        faults.insert(faults.end(), gaps.begin(), gaps.end());
        const std::vector<std::uint32_t> left = RemakeAround(faults);
        const std::unordered_set<std::uint32_t> isLeft(left.begin(), left.end());
        m_HasGap = std::ranges::any_of(gaps, [&](std::uint32_t v) { return isLeft.contains(v); });
    }
    Step();
}

}  // namespace kyl::Algo::Fusion::Stitch
