#include <algorithm>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/ContourEdges_internal.h"

namespace kyl::Data::Surface::Details {

using Primitive::NextCorner;

namespace {

VertexStar MakeStar(const Triangle* start, const MeshVertex* v) {
    VertexStar star;
    Primitive::WalkFan(start, v, [&](Triangle& t, int) {
        star.Triangles.push_back(&t);
        for (MeshVertex* const corner : t.Vertex)
            if (corner != v && std::ranges::find(star.Ring, corner) == star.Ring.end()) star.Ring.push_back(corner);
    });
    return star;
}

}  // namespace

VertexStar* ContourEdges::GetVertexStar_Private(const MeshVertex* v, StarMode mode) {
    if (mode == StarMode::Remake || mode == StarMode::Delete) m_Stars.erase(v);
    if (const auto known = m_Stars.find(v); known != m_Stars.end()) return &known->second;
    if (mode == StarMode::Find || mode == StarMode::Delete) return nullptr;
    return &(m_Stars[v] = MakeStar(v->TriUsing, v));
}

void ContourEdges::RegisterContourTriangle_Private(Triangle* t) {
    if (m_PlaceOfSeed.try_emplace(t, m_Seeds.size()).second) m_Seeds.push_back(t);
}

bool ContourEdges::Unregister(const Triangle* t) {
    const auto known = m_PlaceOfSeed.find(t);
    if (known == m_PlaceOfSeed.end()) return false;
    const std::size_t place = known->second;
    m_PlaceOfSeed[m_Seeds[place] = m_Seeds.back()] = place;
    m_Seeds.pop_back();
    m_PlaceOfSeed.erase(t);
    return true;
}

ContourEdges::Outcome ContourEdges::FlagContourEdge_Private(Triangle* t, int edge, const MeshVertex* a,
                                                            const MeshVertex* b) {
    t->SetAttribEdge(edge, 1);
    Triangle* const across = t->Neighbor[edge];
    if (!across) return Flagged;
    const int back = across->GetEdge(a, b);
    if (back < 0) return BrokenLink;
    across->SetAttribEdge(back, 1);
    RegisterContourTriangle_Private(t->Vertex[edge] == a ? across : t);
    return Flagged;
}

ContourEdges::Outcome ContourEdges::CollapseSliverEdge_Private(Triangle* t, int edge, MeshVertex* a, MeshVertex*& b) {
    // Each triangle that vanishes, with the neighbour at b that takes its place. No contour runs between these two.
    const VertexStar before = MakeStar(t, b);
    std::vector<std::pair<const Triangle*, Triangle*>> vanishing;
    for (const Triangle* const each : before.Triangles) {
        const int corner = each->FindVertexIndex(a);
        if (corner >= 0) vanishing.emplace_back(each, each->Neighbor[NextCorner(corner)]);
    }

    const int result =
        m_Mesh.CollapseEdge_Private(t, t->FindVertexIndex(b), t->FindVertexIndex(a),
                                    GPolyhedron::CollapseSparesContours | GPolyhedron::CollapseSparesNormals, m_Search);
    if (result > GPolyhedron::CollapsedButVertexStays) return FlagContourEdge_Private(t, edge, a, b);

    for (const auto& [gone, heir] : vanishing)
        if (Unregister(gone) && heir) RegisterContourTriangle_Private(heir);
    for (const auto& [gone, heir] : vanishing) Unregister(gone);  // two that lay on each other were each other's heirs
    for (const MeshVertex* const v : before.Ring) m_Stars.erase(v);
    m_Stars.erase(b);
    b = a;
    GetVertexStar_Private(a, StarMode::Remake);
    return Collapsed;
}

}  // namespace kyl::Data::Surface::Details
