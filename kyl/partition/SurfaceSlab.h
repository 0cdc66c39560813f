// Between which two parallel planes the triangles in a node of a mesh's octree lie.
//
// Within a small cell most surfaces are nearly flat. So a slab is far thinner than the cell, and tells much better how
// near the surface comes to a point. Without it, a search from afar would have to look into every cell whose cube comes
// nearer than the surface in it.
#pragma once

#include <span>

#include "kyl/partition/Cells.h"

namespace kyl::Data::Primitive {
class Triangle;
}

namespace kyl::Partition::Octree3D {

class VoxOctree3D;

class SurfaceSlab {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Triangle = Data::Primitive::Triangle;

    // Nodes keep their slabs: leaves as it is, inner nodes in 32 bits. That of a new node is the whole cell.
    static SurfaceSlab Of(const VoxOctree3D& node);
    static void Set(VoxOctree3D& node, std::span<Triangle* const> triangles, const Cell<3>& cell);
    static void Add(VoxOctree3D& node, const Triangle& t, const Cell<3>& cell);  // to those in the node's slab

    // From a point to the part of the slab in the cell, or a little less: never more than to what the triangles have
    // there.
    double SquareDistance(const GPointDouble& p, const GPointDouble& centre, double halfSide) const;

private:
    void Add(const Triangle& t, const Cell<3>& cell);
    void Store(VoxOctree3D& node) const;

    GVector3 Normal() const { return {m_X, m_Y, 1.0 - std::abs(m_X) - std::abs(m_Y)}; }

    // Of the normal, whose components, taken positive, sum up to 1. So the corners of the cell lie at heights from -1
    // to 1 half sides along it.
    float m_X = 0.0f, m_Y = 0.0f;
    // How much of that is empty at either end.
    float m_Below = 0.0f, m_Above = 0.0f;
};

}  // namespace kyl::Partition::Octree3D
