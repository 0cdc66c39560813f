// GPolyhedron::AnaVoro as the library itself calls it: what isn't usual stands by name.
#pragma once

#include "kyl/data/primitive/VDoublet.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/ContourAttribMode.h"

namespace kyl::Data::Surface {

// The region that a vertex replaces behind the edge of a triangle that leads from one vertex to another. See
// GPolyhedron::AnaVoro.
struct RegionSearch {
    int Depth = GPolyhedron::UsualDepth;
    Collection::TableSimpleOf<MeshVertex>* Ring = nullptr;  // null: the vertices that v is joined to
    const Matrix3x3* Frame = nullptr;
    bool IsOnEdge = false;  // v lies on the edge itself
    const GVector3* Normal = nullptr;
    double LeastCosine = 0.0;  // with that normal
    int WithSphere = 0;
    ContourAttribMode Marks = ContourAttribMode::MarkedEdges;
};
inline Primitive::VDoublet FindRegion(const GPolyhedron& mesh, MeshVertex& v, Triangle* t, MeshVertex* to,
                                      MeshVertex* from, const RegionSearch& how) {
    return mesh.AnaVoro(how.Depth, how.Ring, v, how.Frame, t, to, from, how.IsOnEdge, how.Normal, how.LeastCosine,
                        how.WithSphere, how.Marks);
}

}  // namespace kyl::Data::Surface
