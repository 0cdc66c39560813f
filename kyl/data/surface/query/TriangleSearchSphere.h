// Finds the triangle of a mesh that covers a direction, as seen from a fixed centre. For meshing around that centre,
// which adds vertices and triangles while it searches.
#pragma once

#include <cstdint>
#include <deque>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/primitive/TriangleSearch.h"
#include "kyl/Fwd.h"
#include "kyl/partition/segment/VoxBaseVertex2D.h"

namespace kyl::Data::Primitive {

class TriangleSearchSphere : public TriangleSearch {
public:
    using GPointDouble = Math::Algebra::GPointDouble;

    // The mesh must outlive the search. New vertices are appended to its table, and announced by one of the two
    // functions below in that order. For a handful of expected vertices no index is kept.
    TriangleSearchSphere(Surface::GPolyhedron* mesh, const GPointDouble& centre, unsigned expectedVertices);

    void AddVertex(MeshVertex* v);
    void InsertTriangle(Triangle* t) override;  // adds its vertices that are new
    void RemoveTriangle(Triangle*) override {}

    // The triangle in the direction of the point, or null. The distance is that between the point and the triangle,
    // along the direction. The other arguments have no effect.
    Triangle* GetTriangle(const GPointDouble& p, double, int& where, double& squareDistance, double,
                          const Math::Algebra::GVector3*, double) override;

    // Where the point lies on the triangle as seen from the centre, as in Triangle.h; -2 when it misses the triangle.
    // Only then the distance stays unchanged; it may be null.
    int LocatePoint(const GPointDouble& p, Triangle* t, double* squareDistance);

private:
    Triangle* FindSeed(const GPointDouble& p, double& distance) const;
    Triangle* Remember(Triangle* t);

    GPointDouble m_Centre;
    Surface::GPolyhedron* m_Mesh;
    // Some of the mesh's vertices by azimuth and polar angle, each with the table index of the real one.
    std::deque<MeshVertex> m_Indexed;
    Partition::Octree2D::VoxBaseVertex2D m_Index;
    bool m_HasIndex;
    std::uint32_t m_Seen = 0;       // vertices of the mesh, from the first one on
    std::uint32_t m_SinceLast = 0;  // of them, after the one that was indexed last
    Triangle* m_Last = nullptr;     // found last, at this place of the mesh's table
    std::uint32_t m_LastIndex = 0;
    // Of the triangle that was located last.
    GPointDouble m_Centroid;
    int m_Orientation = 1;  // 1, or -1 when it turns the other way round, as seen from the centre
};

}  // namespace kyl::Data::Primitive
