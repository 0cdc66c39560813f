#include <algorithm>

#include "kyl/data/surface/attribute/TrianglesAtBorders_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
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
        const TrianglesAtBorders atBorders(*this);
        ForEach(Triangles, [&](Triangle& t) {
            if (atBorders.Has(t)) Select(t, false);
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
