/*
 * Remembers where the vertices were before a smoothing, so that moves which make the surface cross
 * itself can be taken back, and flips in narrow places can be tried first on a copy of the mesh at
 * those former places. It has to be made before anything moves, and Add has to follow each split
 * before the other methods are used, since they find places by the index of a vertex. GuardFlips
 * hands out a chain that calls Accept for the flips.
 */
#include "kyl/algo/polish/smoothing/WayBack_internal.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/TakeBackCrossings_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

WayBack::WayBack(GPolyhedron& mesh, bool withNewTriangles) : m_Mesh(mesh) {
    m_Places.reserve(mesh.Vertices.size());
    for (const MeshVertex* const v : mesh.Vertices) m_Places.push_back(v->Position);
    // Without new triangles the places are enough: there is no judge, and TakeBackHarm then gives
    // true whatever it had to take back.
    if (!withNewTriangles) return;
    m_Judge.emplace(mesh, 0.0);
    // The chain keeps a pointer to this object, which therefore must stay where it is while the
    // chain is in use.
    m_Chain.Accept = [this](const std::vector<Triangle*>& flipped) { return Accept(flipped); };
    m_Chain.NarrowVertices.resize(mesh.Vertices.size());
    for (const std::uint32_t i : Data::Surface::Details::FindNarrow(
             mesh, [](const Triangle& t) { return t.LongestEdge(); }, nullptr))
        for (const MeshVertex* const v : mesh.Triangles[i]->Vertex) m_Chain.NarrowVertices[v->TableIndex] = true;
}

void WayBack::Add(const std::vector<EdgeSplitter::Origin>& newVertices) {
    std::vector<char>& isNarrow = m_Chain.NarrowVertices;
    m_Places.resize(m_Mesh.Vertices.size());
    isNarrow.resize(m_Places.size());
    for (const EdgeSplitter::Origin& origin : newVertices) {
        const std::uint32_t i = origin.New->TableIndex, from = origin.From->TableIndex, to = origin.To->TableIndex;
        // Both ends need their places by now, so an origin that builds on another new vertex has
        // to come after it.
        m_Places[i] = origin.PlaceBetween(m_Places[from], m_Places[to]);
        // A vertex between a narrow end and a wide one counts as wide.
        isNarrow[i] = isNarrow[from] && isNarrow[to];
    }
}

bool WayBack::TakeBackHarm(Thermometer* progress) {
    if (Data::Surface::Details::TakeBackCrossings(m_Mesh, m_Places, progress) || !m_Judge) return true;
    double square = 0.0;  // faults that were there before have moved with the surface
    for (const MeshVertex* const v : m_Mesh.Vertices)
        square = std::max(square, (v->Position - m_Places[v->TableIndex]).SquareLength());
    // The reach is the longest way that any vertex has gone from its former place. If the farthest
    // went 0.02, that is 0.02.
    m_Judge->SetReach(std::sqrt(square));
    StopGauge onlyForStop(progress);
    return m_Judge->FindTwisted(m_Mesh, &onlyForStop).empty();
}

// Null means that no vertex is narrow and flips need no guard. The copy is used again while the
// number of triangles stays the same; a split changes it, and a new copy is made.
FlipChain* WayBack::GuardFlips() {
    if (std::ranges::count(m_Chain.NarrowVertices, true) == 0) return nullptr;
    if (!m_Former || m_Former->Triangles.size() != m_Mesh.Triangles.size()) CopyFormer();
    for (const Triangle* const t : m_Mesh.Triangles) {  // flips elsewhere weren't asked about
        const auto isSame = [&](int k) { return TwinOf(t)->Vertex[k]->TableIndex == t->Vertex[k]->TableIndex; };
        if (isSame(0) && isSame(1) && isSame(2)) continue;
        Follow(*t);
        m_Narrow->UpdateTriangle(TwinOf(t));
    }
    return &m_Chain;
}

void WayBack::CopyFormer() {
    m_Former.emplace(m_Mesh, /*withOptimStruct=*/false);
    // The places have to be set before m_Narrow is built below, as it is built from the copy.
    for (MeshVertex* const v : m_Former->Vertices) v->Position = m_Places[v->TableIndex];
    std::vector<std::uint32_t> narrow;
    for (const Triangle* const t : m_Mesh.Triangles)
        if (m_Chain.IsNarrow(t)) narrow.push_back(t->TableIndex);
    m_Narrow.emplace(*m_Former, narrow);
}

// Carries over only corners and links, by index. The twin's vertices keep their former places.
void WayBack::Follow(const Triangle& t) {
    Triangle& twin = *TwinOf(&t);
    for (int k = 0; k < 3; ++k) {
        twin.Vertex[k] = m_Former->Vertices[t.Vertex[k]->TableIndex];
        twin.Neighbor[k] = TwinOf(t.Neighbor[k]);
    }
}

// The flips are already made in the mesh, but not yet in the copy. Where no flipped triangle is
// narrow the copy isn't touched, and GuardFlips catches up later.
bool WayBack::Accept(const std::vector<Triangle*>& flipped) {
    if (std::ranges::none_of(flipped, [this](const Triangle* t) { return m_Chain.IsNarrow(t); })) return true;
    std::vector<Triangle*> twins, touched, touchedTwins;  // those around have other links
    for (Triangle* const t : flipped) {
        twins.push_back(TwinOf(t));
        for (Triangle* const each : {t, t->Neighbor[0], t->Neighbor[1], t->Neighbor[2]}) {
            if (!each) continue;
            touched.push_back(each);
            touchedTwins.push_back(TwinOf(each));
        }
    }
    const auto follow = [&] {
        for (const Triangle* const t : touched) Follow(*t);
    };
    {
        // Has to be made before the links change. What was tried ends with this block, for refused
        // and accepted flips alike.
        const Data::Surface::Details::TrialEdit trial(touchedTwins);
        follow();
        // Most that are refused cross something, which the first search tells sooner.
        if (Data::Surface::Details::HasFold(twins) || m_Narrow->DoesAnyCross(twins) ||
            !m_Narrow->FindCrossed(twins).empty())
            return false;
    }
    // Makes the accepted flips again, now to stay. Only the flipped triangles have new corners, so
    // only they are updated in m_Narrow.
    follow();
    for (const Triangle* const t : twins) m_Narrow->UpdateTriangle(t);
    return true;
}

}  // namespace kyl::Algo::Polish
