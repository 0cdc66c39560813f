#include "kyl/data/surface/attribute/TrianglesAtBorders_internal.h"

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"

namespace kyl::Data::Surface {

// Going out from the free edges, each triangle is met a few times only, however many there are around its corners.
TrianglesAtBorders::TrianglesAtBorders(const GPolyhedron& mesh) {
    std::vector<bool> isAtBorder(mesh.Triangles.size());
    for (const Triangle* const t : mesh.Triangles) {
        for (int k = 0; t && k < 3; ++k) {
            if (t->Neighbor[k]) {
                if (EdgeBack(*t, k) < 0 || RunsLikeNeighbor(*t, k) || !mesh.Triangles.IsPresent(t->Neighbor[k])) return;
                continue;
            }
            for (const int corner : {k, Primitive::NextCorner(k)})
                Primitive::WalkFan(t, t->Vertex[corner],
                                   [&](const Triangle& each, int) { isAtBorder[each.TableIndex] = true; });
        }
    }
    m_AreAtBorder = std::move(isAtBorder);
}

}  // namespace kyl::Data::Surface
