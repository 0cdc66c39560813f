// Some triangles of a mesh and the vertices that they use, all of which stay the mesh's.
#pragma once

#include <unordered_set>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/Span.h"

namespace kyl::Data::Surface {

class SubMesh {
public:
    using MeshVertex = Primitive::MeshVertex;
    using Triangle = Primitive::Triangle;

    SubMesh() = default;
    explicit SubMesh(GPolyhedron& mesh);
    explicit SubMesh(const std::vector<Triangle*>& triangles);

    void AddTriangle(Triangle* t, bool once);  // once: not when it is listed already
    Primitive::GBBox ComputeBoundingBox() const;
    Collection::Span<Triangle* const> GetTriangles() const { return m_Triangles; }
    Collection::Span<MeshVertex* const> GetVertices() const { return m_Vertices; }  // each once
    // A mesh of its own, without textures and the triangles' extra data: GetSubMesh keeps them. Empty when the
    // triangles aren't all of one mesh.
    Mesh ToMesh() const;

private:
    std::vector<Triangle*> m_Triangles;
    std::vector<MeshVertex*> m_Vertices;
    std::unordered_set<const MeshVertex*> m_Listed;  // the vertices again, to find them
};

// Whether a new triangle neither repeats nor crosses any of these. Common corners and edges are no crossing, and
// neither is an overlap within one plane; but an edge that lies in the other triangle, and isn't its edge too, is. So
// is a common edge in which the triangle and a neighbour of it run through two others.
bool CheckTriangleInsertion(const std::vector<Primitive::Triangle*>& triangles, const Primitive::Triangle& candidate,
                            double accuracy = Math::Utility::s_AbsoluteAccuracy);

}  // namespace kyl::Data::Surface
