// The second phase: the outer parts of the cut triangles close the gap between the base's border and what was moved in.
// Where the border ran through a vertex or along an edge, some of them have no area, and go again at once.
#include <algorithm>
#include <deque>
#include <functional>
#include <iterator>
#include <limits>
#include <set>
#include <unordered_set>
#include <utility>

#include "kyl/algo/fusion/stitch/FreeEdge_internal.h"
#include "kyl/algo/fusion/stitch/iS3_Stitch_internal.h"
#include "kyl/algo/fusion/stitch/SeamRepair_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/GPolyhedronLinkRepair_internal.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Data::Surface::MeshEdit;

namespace {

constexpr double MergeShare = 0.02;  // of the edges that cross: so near to a vertex, a crossing is merged into it
constexpr double TwinShare = 1e-3;   // of an edge: so near, a vertex of one mesh is that of the other
constexpr int TidyPasses = 3;        // a collapse may only become possible by another one, or by a flip

struct NewTriangle {
    Corners Vertices;
    const Triangle* Of;  // whose texture it continues
};

// Over a crumpled border, a triangle may repeat a corner, or an edge that exists already.
void DropUnfitTriangles(const GPolyhedron& base, std::vector<NewTriangle>& triangles) {
    std::vector<bool> isOnSeam(base.Vertices.size());
    for (const NewTriangle& part : triangles)
        for (const MeshVertex* const v : part.Vertices) isOnSeam[v->TableIndex] = true;
    std::set<std::pair<const MeshVertex*, const MeshVertex*>> edges;
    for (const Triangle* const t : base.Triangles) {
        for (int k = 0; k < 3; ++k) {
            const MeshVertex *const from = t->Vertex[k], *const to = t->Vertex[NextCorner(k)];
            if (isOnSeam[from->TableIndex] && isOnSeam[to->TableIndex]) edges.emplace(from, to);
        }
    }
    std::erase_if(triangles, [&](const NewTriangle& part) {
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

// For each edge the nearest one of the others within reach of its middle, or null.
std::vector<const FreeEdge*> FindNearest(const std::vector<FreeEdge>& edges, const std::vector<FreeEdge>& others,
                                         double reach) {
    using Partition::Segment::CapsuleTree;
    std::vector<GPointDouble> ends;
    for (const FreeEdge& other : others) ends.insert(ends.end(), {other.At(0.0), other.At(1.0)});
    const CapsuleTree tree(ends);
    std::vector<const FreeEdge*> nearest;
    for (const FreeEdge& edge : edges) {
        const GPointDouble middle = edge.At(0.5);
        const auto squareDistance = [&](std::uint32_t i) {  // every second segment only leads to the next edge
            return i % 2 ? std::numeric_limits<double>::infinity()
                         : CapsuleTree::SquareDistance(middle, ends[i], ends[i + 1]);
        };
        const auto found = tree.FindNearest(middle, squareDistance, reach * reach);
        nearest.push_back(found ? &others[found->Segment / 2] : nullptr);
    }
    return nearest;
}

// Whether a surface may lead from one to the other: they run opposite ways, with a gap between them, and aren't on the
// two sides of a thin wall.
bool FaceEachOther(const FreeEdge& a, const FreeEdge& b) {
    constexpr double OppositeCosine = -0.5;  // 120 degrees
    return Dot((a.At(1.0) - a.At(0.0)).Normalized(), (b.At(1.0) - b.At(0.0)).Normalized()) < OppositeCosine &&
           Dot(b.At(0.5) - a.At(0.5), a.Outwards() - b.Outwards()) > 0.0 &&
           Dot(a.Face->GetNormal(1), b.Face->GetNormal(1)) > OppositeCosine;
}

// Where both meshes end before a sharp edge of the part, their borders run side by side, and nothing is cut. Edges that
// are each other's nearest are joined there, so that only small gaps stay between them. Not so beside a cut: the
// borders may cross there, and its gaps are small already. The other mesh's border on the base, which is no longer in
// the mesh, keeps what is near it apart: there, both have the same slot.
std::vector<NewTriangle> JoinBorders(const GPolyhedron& mesh, std::uint32_t trianglesOfBase,
                                     const std::vector<FreeEdge>& onBase, const std::vector<MeshVertex*>& seam,
                                     double reach) {
    const std::unordered_set<const MeshVertex*> onSeam(seam.begin(), seam.end());
    const auto isAtSeam = [&](const FreeEdge& edge) {
        return onSeam.contains(edge.From()) || onSeam.contains(edge.To());
    };
    std::vector<FreeEdge> ofBase, ofOverlap = onBase;
    for (const FreeEdge& edge : FreeEdgesOf(mesh))
        (edge.Face->TableIndex < trianglesOfBase ? ofBase : ofOverlap).push_back(edge);
    const std::vector<const FreeEdge*> inOverlap = FindNearest(ofBase, ofOverlap, reach),
                                       inBase = FindNearest(ofOverlap, ofBase, reach);
    std::vector<NewTriangle> triangles;
    for (std::size_t i = 0; i < ofBase.size(); ++i) {
        const FreeEdge &a = ofBase[i], *const b = inOverlap[i];
        if (!b || b->Face->Owner != &mesh || inBase[b - ofOverlap.data()] != &a) continue;
        if (isAtSeam(a) || isAtSeam(*b) || !FaceEachOther(a, *b)) continue;
        triangles.push_back({{a.To(), a.From(), b->To()}, a.Face});
        triangles.push_back({{b->To(), b->From(), a.To()}, b->Face});
    }
    return triangles;
}

}  // namespace

void iS3_Stitch::Stitching() {
    if (!m_Seam.empty()) return Step();  // along common edges
    GPolyhedron& base = m_BaseMesh.Convert();
    std::vector<NewTriangle> triangles;
    std::unordered_set<const Triangle*> cutFaces;
    for (const CutTriangle& cut : m_CutTriangles) {
        cutFaces.insert(cut.Face);
        Corners corners;
        for (int k = 0; k < 3; ++k) corners[k] = m_InBase[cut.Face->Vertex[k]->TableIndex];
        for (const Corners& c : TriangulateOutside(cut, corners, m_Border)) triangles.push_back({c, cut.Face});
    }

    {
        const MeshEdit edit(base, MeshEdit::Octree::Drop);
        const auto insert = [&] {
            DropUnfitTriangles(base, triangles);
            for (const auto& [c, face] : triangles) {
                auto* const t = new Triangle(c[0], c[1], c[2]);
                base.InsertInTable(t);
                Data::Surface::ContinueTexture(*face, *t);
                t->Texture = face->Owner == &base ? face->Texture : TextureInBase(face->Texture);
                m_Seam.insert(m_Seam.end(), c.begin(), c.end());
            }
            LinkNewTriangles(base);
        };
        insert();
        std::vector<FreeEdge> onBase = FreeEdgesOf(m_OverlappingMesh.Convert());
        std::erase_if(onBase, [&](const FreeEdge& edge) { return cutFaces.contains(edge.Face); });
        triangles = JoinBorders(base, m_TrianglesOfBase, onBase, m_Seam, m_Reach.MaxDistance);
        if (!triangles.empty()) insert();
        std::ranges::sort(m_Seam, {}, &MeshVertex::TableIndex);
        m_Seam.erase(std::unique(m_Seam.begin(), m_Seam.end()), m_Seam.end());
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
        m_HasGap |= std::ranges::any_of(gaps, [&](std::uint32_t v) { return isLeft.contains(v); });
    }
    const MeshEdit edit(base, MeshEdit::Octree::Drop);
    for (MeshVertex* const v : m_Seam) UnfoldAround(*v, m_Reach.MaxDistance);
    Step();
}

}  // namespace kyl::Algo::Fusion::Stitch
