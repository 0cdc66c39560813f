#include <algorithm>
#include <optional>
#include <vector>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface {

using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

namespace {

template <class Element, class F>
void ForEach(const Collection::TableIndexOf<Element>& table, const F& f) {
    ParallelForEach(MakeBlockedRange(table), [&f](Element* e) {
        if (e) f(*e);
    });
}

void Select(Triangle& t, bool on) {
    t.Flags = std::uint8_t(on ? t.Flags | Triangle::SelectedFlag : t.Flags & ~Triangle::SelectedFlag);
}

void SelectAll(GPolyhedron& mesh, int which, bool on) {
    if (which & GPolyhedron::SelectionMarks::Vertices)
        ForEach(mesh.Vertices, [on](MeshVertex& v) { v.SetAttribSelect(on); });
    if (which & GPolyhedron::SelectionMarks::Triangles) ForEach(mesh.Triangles, [on](Triangle& t) { Select(t, on); });
}

// The triangles that have a free edge at one of their corners, or share a corner with one that has, by table index.
// Going out from the free edges, each triangle is met a few times only, however many there are around its corners.
// Nothing when links don't lead back: then each triangle has to look around by itself.
std::optional<std::vector<bool>> FindTrianglesAtBorders(const GPolyhedron& mesh) {
    std::vector<bool> isAtBorder(mesh.Triangles.size());
    for (const Triangle* const t : mesh.Triangles) {
        for (int k = 0; t && k < 3; ++k) {
            if (t->Neighbor[k]) {
                if (EdgeBack(*t, k) < 0 || RunsLikeNeighbor(*t, k) || !mesh.Triangles.IsPresent(t->Neighbor[k]))
                    return {};
                continue;
            }
            for (const int corner : {k, Primitive::NextCorner(k)})
                Primitive::WalkFan(t, t->Vertex[corner],
                                   [&](const Triangle& each, int) { isAtBorder[each.TableIndex] = true; });
        }
    }
    return isAtBorder;
}

}  // namespace

void GPolyhedron::ResetAttribSelect(int which) { SelectAll(*this, which, true); }
void GPolyhedron::UnselectAllAttribSelect(int which) { SelectAll(*this, which, false); }

void GPolyhedron::UnselectFreeEdge(AttribSelect which) {
    if (which == AttribSelect::Vertices || which == AttribSelect::Both) {
        ForEach(Vertices, [](MeshVertex& v) {
            if (v.GetAttribFreeEdge()) v.SetAttribSelect(0);
        });
    }
    if (which == AttribSelect::Triangles || which == AttribSelect::Both) {
        const std::optional<std::vector<bool>> isAtBorder = FindTrianglesAtBorders(*this);
        ForEach(Triangles, [&](Triangle& t) {
            if (isAtBorder ? (*isAtBorder)[t.TableIndex] : t.IsOnFreeBorder()) Select(t, false);
        });
    }
}

std::uint32_t GPolyhedron::CountSelectedTriangles() const {
    return std::uint32_t(
        std::count_if(Triangles.begin(), Triangles.end(), [](const Triangle* t) { return t && t->IsSelected(); }));
}

std::uint32_t GPolyhedron::CountSelectedVertices() const {
    return std::uint32_t(
        std::count_if(Vertices.begin(), Vertices.end(), [](const MeshVertex* v) { return v && v->GetAttribSelect(); }));
}

}  // namespace kyl::Data::Surface
