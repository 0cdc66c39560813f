// Takes back the insertion of a vertex that has spoilt a mesh. It stands between the insertion and the search octree,
// and so learns which triangles go and come:
//
//     InsertionGuard guard(mesh, octree);
//     mesh.AddPointVoro3D(depth, v, nearest, farthest, reach, &guard, ...);
//     const bool isIn = guard.KeepIfSound();
//
// For meshes whose triangles bear no marks or extra data: these wouldn't come back.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Algo::Reconstruction::Details {

class InsertionGuard : public Data::Primitive::TriangleSearch {
public:
    using Triangle = Data::Primitive::Triangle;

    // The octree is not the mesh's own.
    InsertionGuard(Data::Surface::GPolyhedron& mesh, Data::Primitive::TriangleSearchOctree& octree);

    // To be called after each insertion. Where a new triangle cuts the mesh or lies folded on its neighbour, the mesh
    // gets its old triangles back, and loses the vertex. True when there is a new vertex, and it stays.
    bool KeepIfSound();

    Triangle* GetTriangle(const Math::Algebra::GPointDouble& p, double goodEnough, int& where, double& squareDistance,
                          double maximumDistance, const Math::Algebra::GVector3* direction,
                          double minimumCosine) override;
    void InsertTriangle(Triangle* t) override { m_New.push_back(t); }
    void RemoveTriangle(Triangle* t) override;

private:
    using Corners = std::array<Data::Primitive::MeshVertex*, 3>;

    bool IsSound() const;
    void TakeBack();

    Data::Surface::GPolyhedron& m_Mesh;
    Data::Primitive::TriangleSearchOctree& m_Octree;
    std::uint32_t m_VertexCount;   // before the insertion
    std::vector<Corners> m_Old;    // gone from mesh and octree
    std::vector<Triangle*> m_New;  // in the mesh, but not yet in the octree
};

}  // namespace kyl::Algo::Reconstruction::Details
