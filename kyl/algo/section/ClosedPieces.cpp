/*
 * Tells closed pieces of a mesh from open ones by flooding: the first question marks each triangle
 * that neighbours link to a free edge, and later ones only read the table.
 */
#include <algorithm>

#include "kyl/algo/section/ClosedPieces_internal.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::Section {

bool ClosedPieces::Contain(const Triangle& t) const {
    std::call_once(m_IsFound, [this] { FindOpenPieces(); });
    return !m_IsOpen[t.TableIndex];
}

// Openness spreads from the free edges.
void ClosedPieces::FindOpenPieces() const {
    m_IsOpen.resize(m_Mesh.Triangles.size());
    std::vector<const Triangle*> reached;
    // Marking before the push puts a triangle on the stack once at most, so the loop ends even
    // where neighbours form rings.
    const auto reach = [&](const Triangle* t) {
        if (!m_Mesh.Triangles.IsPresent(t) || m_IsOpen[t->TableIndex]) return;
        m_IsOpen[t->TableIndex] = true;
        reached.push_back(t);
    };
    for (const Triangle* const t : m_Mesh.Triangles)
        if (std::ranges::count(t->Neighbor, nullptr) > 0) reach(t);
    while (!reached.empty()) {
        const Triangle* const t = reached.back();
        reached.pop_back();
        for (const Triangle* const n : t->Neighbor) reach(n);
    }
}

}  // namespace kyl::Algo::Section
