/*
 * Fills a table with one entry per vertex by walking from each free edge to the next one around
 * its end. Flips then keep it up to date through Take, which replaces just the entries that are
 * known. The check builds a second table from the mesh and compares the two.
 */
#include "kyl/algo/polish/reorganize/BorderLinks_internal.h"

#include <algorithm>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;

BorderLinks::BorderLinks(const GPolyhedron& mesh) : m_Owners(mesh.Vertices.size() + 1) {
    namespace Borders = Data::Surface::GPolyhedron2;
    std::vector<bool> isMet(m_Owners.size());
    for (const Triangle* const t : mesh.Triangles) {
        for (int k = 0; k < 3; ++k) {
            if (t->Neighbor[k]) continue;
            // Vertices outside the table share the last entry, which stays empty, since a walk
            // starts only for indices below it.
            const std::size_t end = std::min<std::size_t>(t->Vertex[NextCorner(k)]->TableIndex, mesh.Vertices.size());
            // A second free edge that ends here means several borders, so the entry is emptied,
            // and a third edge can't fill it again.
            const bool isRepeated = isMet[end];
            isMet[end] = true;
            Triangle* next = nullptr;
            signed char nextEdge = 0, nextVertex = 0;
            const bool isFound = !isRepeated && end < mesh.Vertices.size() &&
                                 Borders::NextFacetOnContour(
                                     t, short(k), short(NextCorner(k)), next, nextEdge, nextVertex, nullptr,
                                     Borders::BorderWalkMode::AcceptNoDamage) == Borders::BorderWalkResult::Found;
            m_Owners[end] = isFound ? Owners{t, next} : Owners{};
        }
    }
}

const BorderLinks::Owners& BorderLinks::At(const MeshVertex* v) const {
    return m_Owners[std::min<std::size_t>(v->TableIndex, m_Owners.size() - 1)];
}

void BorderLinks::Take(const Triangle& t, int edge) {
    if (t.Neighbor[edge]) return;
    const auto take = [&](const MeshVertex* v, const Triangle* Owners::*owner) {
        // An unknown entry stays null, so threads never write to the shared last one.
        if (At(v).*owner) const_cast<Owners&>(At(v)).*owner = &t;
    };
    take(t.Vertex[edge], &Owners::Leaving);
    take(t.Vertex[NextCorner(edge)], &Owners::Arriving);
}

bool BorderLinks::AreCurrent(const GPolyhedron& mesh) const {
    const BorderLinks anew(mesh);
    return std::ranges::equal(m_Owners, anew.m_Owners,
                              [](const Owners& own, const Owners& other) { return !own.Arriving || own == other; });
}

}  // namespace kyl::Algo::Polish
