// Looks at all triangles of a mesh: for a few searches, when building an octree doesn't pay.
#pragma once

#include "kyl/data/primitive/TriangleSearch.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {

class TriangleSearchBasic : public TriangleSearch {
public:
    explicit TriangleSearchBasic(const Surface::GPolyhedron& mesh) : m_Mesh(&mesh) {}  // which must outlive the search

    // Of triangles that share a corner at the nearest point, one with a free edge there is preferred.
    Triangle* GetTriangle(const Math::Algebra::GPointDouble& p, double goodEnough, int& where, double& squareDistance,
                          double maximumDistance, const Math::Algebra::GVector3* direction,
                          double minimumCosine) override;
    void InsertTriangle(Triangle*) override {}
    void RemoveTriangle(Triangle*) override {}

private:
    const Surface::GPolyhedron* m_Mesh;
};

}  // namespace kyl::Data::Primitive
