/*
 * Turns triangles until linked neighbors run alike, in the mesh itself or, for a const mesh, in a
 * copy that is made only when some link needs it.
 */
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
    const std::vector<bool> isTurned = FindTurnedTriangles(mesh.Triangles);
    for (Triangle* const t : mesh.Triangles)
        if (t && isTurned[t->TableIndex]) t->Invert(WhatTurnsAlong);
    // A surface such as a Möbius strip can't be oriented as a whole, so some links may still join
    // triangles that disagree. Those are cut.
    for (Triangle* const t : mesh.Triangles)
        for (int k = 0; t && k < 3; ++k)
            if (mesh.Triangles.IsPresent(t->Neighbor[k]) && RunsLikeNeighbor(*t, k)) CutLink(*t, k);
}

Mesh GPolyhedron2::OrientedAlike(const GPolyhedron& mesh) {
    // This result only refers to the caller's polyhedron, so it mustn't outlive it.
    if (!HasLinkRunningOneWay(mesh)) return Mesh(const_cast<GPolyhedron*>(&mesh), Conversion::DontTakeOwnership());
    Mesh copy(std::make_unique<GPolyhedron>(mesh));
    CheckInvertPolyTri(copy.Convert());
    return copy;
}

}  // namespace kyl::Data::Surface
