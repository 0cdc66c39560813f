// Each piece is walked breadth first and turned as its first triangle. If that was the odd one, the piece is turned
// back: so its larger area decides, whatever the other pieces do.
#include <memory>
#include <vector>

#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/TriangleLinks_internal.h"

namespace kyl::Data::Surface {

void GPolyhedron2::CheckInvertPolyTri(GPolyhedron& mesh) {
    if (!HasLinkRunningOneWay(mesh)) return;  // as it is mostly
    // The task that builds the search octree reads the corners.
    mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait);

    constexpr short WhatTurnsAlong = Triangle::InvertPart::Normal | Triangle::InvertPart::TextureCoordinates;
    std::vector<bool> isReached(mesh.Triangles.size());
    std::vector<Triangle*> piece;  // of one walk, in the order of reaching
    const auto reach = [&](Triangle* t) {
        if (isReached[t->TableIndex]) return false;
        isReached[t->TableIndex] = true;
        piece.push_back(t);
        return true;
    };
    for (Triangle* const start : mesh.Triangles) {
        if (!start || !reach(start)) continue;
        double area = 0.0, invertedArea = 0.0;
        for (std::size_t i = 0; i < piece.size(); ++i) {
            Triangle* const t = piece[i];
            area += t->GetArea();
            for (int k = 0; k < 3; ++k) {
                Triangle* const n = t->Neighbor[k];
                if (!mesh.Triangles.IsPresent(n)) continue;
                const bool isNew = reach(n);
                const int j = EdgeBack(*t, k);
                if (j < 0 || n->Vertex[j] != t->Vertex[k]) continue;
                if (isNew) {
                    n->Invert(WhatTurnsAlong);
                    invertedArea += n->GetArea();
                } else {
                    t->Neighbor[k] = n->Neighbor[j] = nullptr;
                }
            }
        }
        if (invertedArea > 0.5 * area)
            for (Triangle* const t : piece) t->Invert(WhatTurnsAlong);
        piece.clear();
    }
}

Mesh GPolyhedron2::OrientedAlike(const GPolyhedron& mesh) {
    if (!HasLinkRunningOneWay(mesh)) return Mesh(const_cast<GPolyhedron*>(&mesh), Conversion::DontTakeOwnership());
    Mesh copy(std::make_unique<GPolyhedron>(mesh));
    CheckInvertPolyTri(copy.Convert());
    return copy;
}

}  // namespace kyl::Data::Surface
