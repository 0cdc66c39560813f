// The first phase: which triangles of the overlapping mesh are covered, which are cut, and which join the base whole.
#include <algorithm>
#include <functional>
#include <iterator>

#include "kyl/algo/fusion/ShareTextures_internal.h"
#include "kyl/algo/fusion/stitch/CommonEdges_internal.h"
#include "kyl/algo/fusion/stitch/iS3_FusionOverlap_internal.h"
#include "kyl/algo/fusion/stitch/iS3_Stitch_internal.h"
#include "kyl/algo/fusion/stitch/SeamRepair_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Data::Surface::MeshEdit;

namespace {

constexpr double LongestReach = 1e15;  // stands for an infinite tolerance, which no search takes

// A vertex at the end of several cut edges may get both bits, 1 | 2 = 3. It then equals neither
// value, and contradictory evidence leaves its projected state alone.
enum Witness : std::uint8_t { SeenOutside = 1, SeenCovered = 2 };  // added up

// What the crossings tell about the ends of the edges that they lie on, by vertex index.
std::vector<std::uint8_t> GatherWitnesses(const GPolyhedron& mesh, const std::vector<CutTriangle>& cutTriangles) {
    std::vector<std::uint8_t> seen(mesh.Vertices.size());
    for (const auto& [t, cuts] : cutTriangles) {
        // Relies on the cuts of one edge being next to each other and in order along it. Only the
        // first and the last say something about the corners: with a single entry, the edge's
        // start is covered and its end outside; with an entry and then an exit, both ends are
        // covered and the middle isn't.
        for (std::size_t i = 0; i < cuts.size(); ++i) {
            const int edge = cuts[i].Edge;
            if (i == 0 || cuts[i - 1].Edge != edge)
                seen[t->Vertex[edge]->TableIndex] |= cuts[i].IsEntry ? SeenCovered : SeenOutside;
            if (i + 1 == cuts.size() || cuts[i + 1].Edge != edge)
                seen[t->Vertex[NextCorner(edge)]->TableIndex] |= cuts[i].IsEntry ? SeenOutside : SeenCovered;
        }
    }
    return seen;
}

// The vertices were projected before the meshes were bent, and near the border the two may disagree: the cut holds. A
// patch of covered vertices that it has only on its outside is no part of the overlap.
void AgreeWithCut(const GPolyhedron& mesh, const std::vector<CutTriangle>& cutTriangles, Coverage& coverage) {
    std::vector<std::uint8_t> cutEdges(mesh.Triangles.size());  // a bit for each
    // Cuts on edges 0 and 2 give 1 | 4 = 5. Several cuts on one edge set the same bit.
    for (const auto& [t, cuts] : cutTriangles)
        for (const CutTriangle::Cut& cut : cuts) cutEdges[t->TableIndex] |= 1 << cut.Edge;
    const std::vector<std::uint8_t> seen = GatherWitnesses(mesh, cutTriangles);
    std::vector<std::uint8_t>& isCovered = coverage.OfVertex;
    // This overrules the projection, and the special value lets a single such corner bring a
    // triangle into the overlap later.
    for (std::uint32_t v = 0; v < seen.size(); ++v)
        if (seen[v] == SeenCovered) isCovered[v] = Coverage::InsideCut;

    // A patch is a set of covered vertices joined by uncut edges. Uncovered vertices stay alone in
    // theirs.
    Collection::DisjointSets patches(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles) {
        for (int edge = 0; edge < 3; ++edge) {
            const std::uint32_t a = t->Vertex[edge]->TableIndex, b = t->Vertex[NextCorner(edge)]->TableIndex;
            if (isCovered[a] && isCovered[b] && !(cutEdges[t->TableIndex] >> edge & 1)) patches.unite_lock_free(a, b);
        }
    }
    std::vector<std::uint8_t> ofPatch(seen.size());
    for (std::uint32_t v = 0; v < seen.size(); ++v) ofPatch[patches.find(v)] |= seen[v];
    // In a patch that has seen 0, 1 and 0, the union is 1 and all three lose their cover. If one
    // of them has 2, the union is 3 and only the vertex with 1 does. A patch that no cut comes
    // near has 0 and stays covered.
    for (std::uint32_t v = 0; v < seen.size(); ++v)
        if (seen[v] == SeenOutside || ofPatch[patches.find(v)] == SeenOutside) isCovered[v] = false;

    // Only triangles that merely touch are taken back; those in InBoth keep their state whatever
    // the cut says.
    for (const Triangle* const t : mesh.Triangles)
        if (coverage.OfTriangle[t->TableIndex] == Coverage::Touching &&
            std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return seen[v->TableIndex] == SeenOutside; }))
            coverage.OfTriangle[t->TableIndex] = Coverage::Apart;
}

// Where noise lifts a vertex out of reach, a few triangles amid the overlap aren't covered, and would float over the
// base as a piece of their own. Such a scrap is small, has no vertex to itself, and no cut triangle to be sewn to.
void AddScraps(const GPolyhedron& mesh, const std::vector<CutTriangle>& cutTriangles, std::vector<bool>& isInOverlap) {
    constexpr double ScrapShare = 0.01;  // of the mesh's area
    std::vector<bool> isCut(mesh.Triangles.size()), touchesOverlap(mesh.Vertices.size());
    for (const CutTriangle& cut : cutTriangles) isCut[cut.Face->TableIndex] = true;
    double mostArea = 0.0;
    // For a mesh with an area of 500, the limit comes to 5.
    for (const Triangle* const t : mesh.Triangles) {
        mostArea += ScrapShare * t->GetArea();
        if (isInOverlap[t->TableIndex])
            for (const MeshVertex* const v : t->Vertex) touchesOverlap[v->TableIndex] = true;
    }

    // Starting from the overlap keeps the flood out of it, and what has been flooded isn't taken
    // as a seed again, so each island is judged once.
    std::vector<bool> isReached = isInOverlap;
    for (Triangle* const seed : mesh.Triangles) {
        if (isReached[seed->TableIndex]) continue;
        std::vector<std::uint32_t> island;
        double area = 0.0;
        bool isScrap = true;
        Data::Surface::VisitFlooded(*seed, Data::Surface::AcrossAnyEdge, isReached, [&](const Triangle& t) {
            island.push_back(t.TableIndex);
            area += t.GetArea();
            // One corner away from the overlap, or one cut neighbour, is enough to keep the whole
            // island.
            for (int k = 0; k < 3; ++k)
                isScrap &=
                    touchesOverlap[t.Vertex[k]->TableIndex] && !(t.Neighbor[k] && isCut[t.Neighbor[k]->TableIndex]);
        });
        // touchesOverlap isn't updated for a scrap, so the outcome doesn't depend on the order in
        // which islands are met.
        if (isScrap && area <= mostArea)
            for (const std::uint32_t i : island) isInOverlap[i] = true;
    }
}

std::vector<bool> FindTrianglesInOverlap(const GPolyhedron& mesh, const std::vector<CutTriangle>& cutTriangles,
                                         const Coverage& coverage) {
    std::vector<bool> isInOverlap;
    for (const Triangle* const t : mesh.Triangles) {
        const auto [least, most] = std::ranges::minmax({coverage.OfVertex[t->Vertex[0]->TableIndex],
                                                        coverage.OfVertex[t->Vertex[1]->TableIndex],
                                                        coverage.OfVertex[t->Vertex[2]->TableIndex]});
        // Three covered corners are needed unless the triangle has a state of its own or one
        // corner is InsideCut. Covered, covered and Outside alone isn't enough.
        isInOverlap.push_back(coverage.OfTriangle[t->TableIndex] || least > Coverage::Outside ||
                              most == Coverage::InsideCut);
    }
    // Cut triangles stay behind even if most of their area is outside, since Stitching makes new
    // triangles from their outer parts. They must be marked before the scraps are sought, which
    // count them as overlap.
    for (const CutTriangle& cut : cutTriangles) isInOverlap[cut.Face->TableIndex] = true;
    AddScraps(mesh, cutTriangles, isInOverlap);
    return isInOverlap;
}

std::vector<Triangle*> FindSevered(const GPolyhedron& mesh, const std::vector<bool>& isInOverlap) {
    std::vector<Triangle*> severed;
    // Needs the links as they are before MoveOverlapIntoBase cuts them. A triangle that never had
    // a neighbour isn't severed and is left out. Stitching later removes those that are still
    // alone.
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(severed), [&](const Triangle* t) {
        const auto isGone = [&](const Triangle* other) { return !other || isInOverlap[other->TableIndex]; };
        return !isInOverlap[t->TableIndex] && std::ranges::any_of(t->Neighbor, std::identity()) &&
               std::ranges::all_of(t->Neighbor, isGone);
    });
    return severed;
}

// Moves the triangles that aren't in the overlap, and all vertices. Those that stay get copies of their vertices, for
// each of which the result has the original.
template <class FindTexture>
std::vector<MeshVertex*> MoveOverlapIntoBase(GPolyhedron& base, GPolyhedron& overlap,
                                             const std::vector<bool>& isInOverlap, const FindTexture& textureInBase) {
    // The tables are emptied below, so their contents are kept here, in the order that isInOverlap
    // goes by.
    const std::vector<Triangle*> triangles(overlap.Triangles.begin(), overlap.Triangles.end());
    const std::vector<MeshVertex*> vertices(overlap.Vertices.begin(), overlap.Vertices.end());
    // Must come before any triangle changes tables, as both sides are looked up by their old
    // index. A link left in place would lead from one mesh into the other.
    for (Triangle* const t : triangles)
        for (int edge = 0; edge < 3; ++edge)
            if (t->Neighbor[edge] && isInOverlap[t->TableIndex] != isInOverlap[t->Neighbor[edge]->TableIndex])
                Data::Surface::CutLink(*t, edge);
    overlap.Triangles.Clear();
    overlap.Vertices.Clear();
    std::vector<MeshVertex*> copies(vertices.size()), originals;
    for (std::size_t i = 0; i < triangles.size(); ++i) {
        Triangle* const t = triangles[i];
        (isInOverlap[i] ? overlap : base).InsertInTable(t);
        if (!isInOverlap[i]) {
            t->Texture = textureInBase(t->Texture);
            continue;
        }
        for (MeshVertex*& v : t->Vertex) {
            MeshVertex*& copy = copies[v->TableIndex];
            // Copies and originals are added in step, so the original of the overlap's vertex
            // number k is originals[k]. Stitching finds the corners of cut triangles in the base
            // that way.
            if (!copy) overlap.Vertices.RecordNewElm(copy = new MeshVertex(*v)), originals.push_back(v);
            v = copy;
        }
    }
    // Only now, since recording gives the originals new indices and the copies were looked up by
    // the old ones. Vertices that no triangle of the base uses come along too, and Stitching
    // deletes them if they remain unused.
    for (MeshVertex* const v : vertices) base.Vertices.RecordNewElm(v);
    base.UpdateTriUsing();
    overlap.UpdateTriUsing();
    return originals;
}

}  // namespace

// When the meshes are cut, Setup takes five of the seven steps, Stitching and PostTreatment one
// each. The options add 0 or 1: with the zone rebuilt and a mean surface it is 9.
iS3_Stitch::iS3_Stitch(Mesh& base, Mesh& overlapping, const StitchMeshes::Input& iParam)
    : m_BaseMesh(base),
      m_OverlappingMesh(overlapping),
      m_Param(iParam),
      m_Reach{std::min(iParam.ToleranceDistance, LongestReach), iParam.KeepTriangleOrientation},
      m_Progress(iParam.ProgressBar,
                 7.0 + (iParam.ModifySewingZone || iParam.ReorganizeSewingZone) + iParam.MeanOverlappingSurface) {}

void iS3_Stitch::Setup() {
    GPolyhedron &base = m_BaseMesh.Convert(), &overlap = m_OverlappingMesh.Convert();
    Step();
    RemoveFoldedBorderTriangles(base, LossReach * m_Reach.MaxDistance);
    StopGauge onlyForStop(m_Param.ProgressBar);
    for (const GPolyhedron* const mesh : {&base, &overlap})
        Data::Surface::Details::OptimStructWithProgress(*mesh, &onlyForStop);
    Step();

    // The states go by index in the overlapping mesh, so its tables mustn't be renumbered before
    // MoveOverlapIntoBase has used them.
    Coverage coverage = iS3_FusionOverlap::ProjectOverlapOnThis(m_BaseMesh, m_OverlappingMesh, m_Reach);
    // The judges and the count of turned-over triangles are set up while both meshes are whole,
    // before the border is bent and triangles change sides.
    m_Judge.emplace(base, overlap, LossReach * m_Reach.MaxDistance);
    m_BaseJudge.emplace(base, m_Reach.MaxDistance);
    m_OverlapJudge.emplace(overlap, m_Reach.MaxDistance);
    m_TurnedOverBefore = FindTurnedOver(base).size() + FindTurnedOver(overlap).size();
    Step();
    m_TexturesInBase = Details::ShareTextures(overlap, base);
    const auto textureInBase = [&](std::uint16_t texture) { return TextureInBase(texture); };
    if (const std::vector<CommonEdge> edges = FindCommonEdges(m_BaseMesh, m_OverlappingMesh, coverage, m_Reach);
        !edges.empty()) {
        const MeshEdit baseEdit(base, MeshEdit::Octree::Drop), overlapEdit(overlap, MeshEdit::Octree::Drop);
        std::vector<bool> isInOverlap;
        // Nothing is cut here, so only triangles that both meshes have stay behind, and the
        // returned originals aren't needed.
        for (const std::uint8_t state : coverage.OfTriangle) isInOverlap.push_back(state == Coverage::InBoth);
        MoveOverlapIntoBase(base, overlap, isInOverlap, textureInBase);
        // Sewing has to wait for the move, which brings both sides of each edge into one mesh.
        SewAlong(base, edges);
        // Neighbouring edges repeat their shared vertex, which does no harm when rings are grown
        // from the seam. That the seam isn't empty tells Stitching to do no sewing of its own.
        for (const CommonEdge& edge : edges)
            m_Seam.insert(m_Seam.end(),
                          {edge.OfBase->Vertex[edge.BaseEdge], edge.OfBase->Vertex[NextCorner(edge.BaseEdge)]});
        return;
    }
    m_LastingBorder.emplace(m_BaseMesh, m_OverlappingMesh, m_Reach.MaxDistance);
    // Noted before the border is bent, so that ears which were folded already can be told from new
    // ones.
    const std::vector<const Triangle*> earsBefore = FindFoldedEars(base);
    iS3_FusionOverlap::ProjectThisFreeEdge(m_BaseMesh, m_OverlappingMesh, m_Reach);
    base.FlatTriangleRepair(0.0, /*borderOnly=*/true);
    RemoveFoldedEars(base, earsBefore);
    Step();

    // Has to follow the bending and the repair, as the crossings must lie on the border in its
    // final place.
    m_Border = FollowBorder(m_BaseMesh, m_OverlappingMesh, m_Reach.MaxDistance);
    m_CutTriangles = GatherCutTriangles(m_Border);
    // Done before AgreeWithCut, which would otherwise take such cuts as evidence.
    std::erase_if(m_CutTriangles, [&](const CutTriangle& cut) {  // the border only touches those, if with some rounding
        return coverage.OfTriangle[cut.Face->TableIndex] == Coverage::InBoth;
    });
    AgreeWithCut(overlap, m_CutTriangles, coverage);
    Step();

    // No step from here to the end of the sewing: a stop would leave a gap.
    const MeshEdit baseEdit(base, MeshEdit::Octree::Drop), overlapEdit(overlap, MeshEdit::Octree::Drop);
    SplitCrossedEdges(base, m_Border);
    const std::vector<bool> isInOverlap = FindTrianglesInOverlap(overlap, m_CutTriangles, coverage);
    m_Severed = FindSevered(overlap, isInOverlap);
    // Counted after the split and before the move: a lower index then means a triangle of the
    // base, which is how Stitching tells the two borders apart when it joins them.
    m_TrianglesOfBase = base.Triangles.size();
    m_InBase = MoveOverlapIntoBase(base, overlap, isInOverlap, textureInBase);
}

}  // namespace kyl::Algo::Fusion::Stitch
