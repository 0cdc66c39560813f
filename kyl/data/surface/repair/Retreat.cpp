#include <algorithm>
#include <utility>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/repair/Retreat_internal.h"

namespace kyl::Data::Surface::Details {

Retreat::Retreat(MeshCore& mesh, const std::vector<GPointDouble>& formerPlaces, double leastShare)
    : m_Mesh(mesh),
      m_Former(formerPlaces),
      m_LeastShare(leastShare),
      m_Left(mesh.Vertices.size(), 1.0),
      m_HasChanged(mesh.Vertices.size()) {
    m_Moved.reserve(mesh.Vertices.size());
    for (const MeshVertex* const v : mesh.Vertices) m_Moved.push_back(v->Position);
}

bool Retreat::StepBack(const Triangle& t) {
    bool hasMoved = false;
    for (MeshVertex* const v : t.Vertex) {
        const std::uint32_t i = v->TableIndex;
        // Points are equal within rounding, which grows far off. One that isn't finite equals nothing.
        if (m_Left[i] == 0.0 || (v->Position - m_Former[i]).equals({})) continue;
        m_Left[i] = m_Left[i] > m_LeastShare ? 0.5 * m_Left[i] : 0.0;
        v->Position = m_Former[i] + m_Left[i] * (m_Moved[i] - m_Former[i]);
        hasMoved = m_HasChanged[i] = true;
    }
    return hasMoved;
}

void Retreat::UnfoldTriangles() {
    for (bool isFolded = true; isFolded;) {
        isFolded = false;
        for (const Triangle* const t : m_Mesh.Triangles) isFolded |= HasTurnedOver(*t) && StepBack(*t);
    }
}

std::vector<bool> Retreat::TakeChangedVertices() {
    return std::exchange(m_HasChanged, std::vector<bool>(m_HasChanged.size()));
}

bool Retreat::HasSteppedBack(const Triangle& t) const {
    return std::ranges::any_of(t.Vertex, [&](const MeshVertex* v) { return m_Left[v->TableIndex] < 1.0; });
}

bool Retreat::HasTurnedOver(const Triangle& t) const {
    const auto former = [&](int k) { return m_Former[t.Vertex[k]->TableIndex]; };
    return HasSteppedBack(t) && Dot(GVector3(former(0), former(1), former(2), false), t.GetNormal(0)) < 0.0;
}

}  // namespace kyl::Data::Surface::Details
