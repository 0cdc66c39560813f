#include <algorithm>
#include <vector>

#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/math/geometry/Predicates.h"

namespace kyl::Data::Surface {

using Math::Utility::Predicates::Orient;
using Primitive::GTetInfo;

const char* GPolyVolum::FindFault(bool delaunay) const {
    std::vector<std::uint32_t> uses(Vertices.size());
    for (std::uint32_t i = 0; i < Vertices.size(); ++i)
        if (!Vertices[i] || Vertices[i]->TableIndex != i) return "a vertex doesn't know its position in the table";

    for (std::uint32_t i = 0; i < Tetras.size(); ++i) {
        const GTetrah* const t = Tetras[i];
        if (!t || t->TableIndex != i) return "a tetrahedron doesn't know its position in the table";
        if (t->Info[0].Has(GTetInfo::InCavity) || t->Info[0].Has(GTetInfo::Walked)) return "a mark was left";
        for (const TetraVertex* v : t->Vertex) {
            if (!Vertices.IsPresent(v)) return "a vertex isn't in the table";
            ++uses[v->TableIndex];
        }
        if (Orient(t->Vertex[0]->Position, t->Vertex[1]->Position, t->Vertex[2]->Position, t->Vertex[3]->Position) >= 0)
            return "a tetrahedron is flat or inside out";

        for (int f = 0; f < 4; ++f) {
            const GTetrah* const neighbour = t->Neighbor[f];
            if (!neighbour) continue;
            const int g = t->Info[f].GetMatch();
            if (!Tetras.IsPresent(neighbour)) return "a neighbour isn't in the table";
            if (neighbour->Neighbor[g] != t || neighbour->Info[g].GetMatch() != f) return "a link isn't mutual";
            int k = 0;  // the same corners, seen from the other side
            while (k < 3 && neighbour->GetVertex2(g, k) != t->GetVertex2(f, 0)) ++k;
            if (k == 3 || neighbour->GetVertex2(g, (k + 1) % 3) != t->GetVertex2(f, 2) ||
                neighbour->GetVertex2(g, (k + 2) % 3) != t->GetVertex2(f, 1))
                return "neighbours don't share a face";
            // If one lies in the other's sphere, the other does in the one's: where only one is, that is rounding.
            constexpr double margin = 1e-9;
            const GPointDouble &beyond = neighbour->Vertex[(g + 3) % 4]->Position,
                               &here = t->Vertex[(f + 3) % 4]->Position;
            if (delaunay && IsInSphere(*t, beyond) && IsInSphereUpClose(*t, beyond, margin) &&
                IsInSphereUpClose(*neighbour, here, margin))
                return "a vertex lies inside of a sphere";
        }
    }

    for (const TetraVertex* v : Vertices) {
        if (uses[v->TableIndex] == 0) return "a vertex has no tetrahedron";
        if (v->HolderCount < uses[v->TableIndex]) return "a vertex is held too few times";
        if (!Tetras.IsPresent(v->Tetrah) || v->Tetrah->FindVertexIndex(v) == 4)
            return "a vertex points to a tetrahedron that doesn't have it";
    }
    return nullptr;
}

}  // namespace kyl::Data::Surface
