// Triangles of a mesh that are faces of a tetrahedrization.
#include <algorithm>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"

namespace kyl::Data::Surface {

GPolyVolum::GTetFace GPolyVolum::FindTriangle(const Triangle& triangle) const {
    TetraVertex* const start = PointToVertex(triangle.Corner(0));
    if (!start) return {};
    for (GTetrah* t : *FindSurface_internal::GetTetrasAroundVertex(start)) {
        int corners = 0, apex = -1;  // the one vertex that isn't a corner
        for (int i = 0; i < 4; ++i) {
            if (triangle.FindVertexIndexAt(t->Vertex[i]->Position) >= 0)
                ++corners;
            else
                apex = i;
        }
        if (corners != 3) continue;
        const GTetFace face(t, (apex + 1) % 4);
        if (Dot(face.GetNormal(), triangle.GetNormal(0)) > 0.0) return face;
    }
    return {};
}

std::vector<GPolyVolum::GTetFace> GPolyVolum::FindTriangleFan(const std::vector<Triangle*>& fan,
                                                              const TetraVertex* centre) const {
    std::vector<GTetFace> faces;
    for (const Triangle* t : fan) {
        faces.push_back(FindTriangle(*t));
        if (faces.back().Tetrah) faces.back().SetCenterVertex(centre);
    }
    return faces;
}

}  // namespace kyl::Data::Surface
