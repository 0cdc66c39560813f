// Finds a vertex of a tetrahedrization near a point: an octree with one vertex in each leaf, which grows as needed.
#pragma once

#include "kyl/data/primitive/tetra/TetraVertex.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Surface {

class TetraVertexOctree {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using TetraVertex = Primitive::TetraVertex;

    // For an octree that is still empty. Without it, the first two vertices decide.
    void SetCube(const GPointDouble& centre, double side) { m_Root = {centre, side}; }
    const GPointDouble& GetCentre() const { return m_Root.Centre; }
    double GetSide() const { return m_Root.Side; }

    // Leaves out a vertex that has the place of another one; such a place is a leaf whose vertex differs by less than
    // the absolute accuracy on every axis.
    void Insert(TetraVertex* v);
    void Remove(const TetraVertex* v);  // if it is there
    void Clear() {                      // keeps the cube
        m_RootNode = {};
        m_Nodes = Collection::TableClusterOf<Node>();
    }
    // Near, but not always the nearest one. Null when the octree is empty or the point lies outside of its cube.
    TetraVertex* FindNear(const GPointDouble& p) const;

private:
    struct Cube {
        GPointDouble Centre;
        double Side = 0.0;

        bool Contains(const GPointDouble& p) const;
        int OctantOf(const GPointDouble& p) const;  // bits 2, 1, 0: the upper half in x, y, z
        Cube Octant(int k) const;
    };
    struct Node;
    // A child is a vertex or a node: one bit of the address tells which. So leaves take no memory.
    class Child {
    public:
        Child() = default;
        Child(TetraVertex* v) : m_Address(reinterpret_cast<std::uintptr_t>(v)) {}
        Child(Node* node) : m_Address(reinterpret_cast<std::uintptr_t>(node) | 1) {}
        explicit operator bool() const { return m_Address != 0; }
        Node* GetNode() const { return m_Address & 1 ? reinterpret_cast<Node*>(m_Address - 1) : nullptr; }
        TetraVertex* GetVertex() const { return m_Address & 1 ? nullptr : reinterpret_cast<TetraVertex*>(m_Address); }

    private:
        std::uintptr_t m_Address = 0;
    };
    struct Node {
        Child Children[8];
    };

    void GrowTowards(const GPointDouble& p);

    Cube m_Root;
    Child m_RootNode;
    Collection::TableClusterOf<Node> m_Nodes;
};

}  // namespace kyl::Data::Surface
