// How the search octree of a mesh stores its elements, whether they come one by one or all at once: which leaves a
// triangle belongs to, and which leaves are split. Both depend on nothing but the elements and the root's cell, so that
// the same elements always give the same tree.
//
// Each node also has a SurfaceSlab.
//
// A leaf is split when it has more than 15 triangles that smaller cells could part, or more than 4 vertices at
// different places; in a coarse tree, twice and four times as many. Triangles that are far larger than the cell don't
// count: where many of them cross or lie on each other, cells would get ever more numerous and hardly emptier. So each
// triangle is the cause of a limited number of nodes. Slivers are of fewer: where thousands meet in a vertex, each
// halving of the cells doubles the lists, and hardly parts them. There a SliverTree does. Small triangles are parted
// however small their cells get beside the root, which one far outlier may have made huge.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

class TriangleTree {
public:
    using Box = Cell<3>;
    using GPointDouble = Math::Algebra::GPointDouble;
    using MeshVertex = Data::Primitive::MeshVertex;
    using Triangle = Data::Primitive::Triangle;

    struct Limits {
        std::uint32_t MostTriangles, MostVertices;  // of a leaf
        double MostCells;  // a triangle that would lie in more cells of a size is no reason to make them smaller
    };
    static constexpr Limits Fine{15, 4, 16.0}, Coarse{30, 16, 4.0};
    static constexpr std::uint32_t MostTriangles = Fine.MostTriangles;
    static constexpr double SliverCells = 4.0;    // the most for a sliver
    static constexpr double SliverShape = 200.0;  // of a sliver's area, its squared length is a larger multiple

    // Elements may have been inserted while the tree lay elsewhere: "farthest" is its greatest coordinate since then.
    TriangleTree(const Box& root, double leafSize, const Limits& limits = Fine, double farthest = 0.0);

    static Collection::TableSimple& VerticesOf(VoxOctree3D& leaf) { return leaf.tables[0]; }
    static Collection::TableSimple& TrianglesOf(VoxOctree3D& leaf) { return leaf.tables[1]; }
    static std::span<MeshVertex* const> VerticesOf(const VoxOctree3D& leaf) { return leaf.tables[0].As<MeshVertex>(); }
    static std::span<Triangle* const> TrianglesOf(const VoxOctree3D& leaf) { return leaf.tables[1].As<Triangle>(); }

    // A triangle with three corners at usable places; others stay out of the tree.
    static bool IsUsable(const Triangle* t);
    static Data::Primitive::GBBox BoxOf(const Data::Surface::GPolyhedron& mesh);  // of these (TriangleSearchOctree.cpp)
    static bool Contains(const Box& cell, const Triangle& t);

    bool AreTooMany(std::span<Triangle* const> triangles, const Box& cell) const;
    bool AreTooMany(std::size_t vertices, const Box& cell) const {
        return vertices > m_Limits.MostVertices && 4 * cell.Quarter > m_LeafSize && CanBeSplit(cell);
    }
    // The children of a cell that a triangle touches, as bits; it must touch the cell itself.
    unsigned TouchedChildren(const Triangle& t, const Box& cell) const { return TouchedChildren(t, cell, m_Margin); }
    // Whether an element belongs to a leaf of this cell, with a little more tolerance than insertion has.
    bool Touches(const Triangle& t, const Box& cell) const;
    bool Holds(const MeshVertex& v, const Box& cell) const;

    void Insert(Triangle* t, const Box& cell, VoxOctree3D& node) const;
    // Unless told to skip the test, a vertex stays out when another one of its leaf lies at the same place.
    void Insert(MeshVertex* v, Box cell, VoxOctree3D& node, bool skipDuplicateTest) const;
    // In nodes at the same places. Of several corners at one place, any may stand for the others.
    static bool HaveSameElements(const VoxOctree3D& a, const VoxOctree3D& b);
    // True when nothing is left of the node: then it is deleted. Each leaf also loses the triangle's vertices that none
    // of its other triangles has; their twins, which had to stay out, take their places.
    bool Remove(const Triangle* t, const Box& cell, VoxOctree3D* node) const;

private:
    static unsigned TouchedChildren(const Triangle& t, const Box& cell, double margin);
    bool Remove(const Triangle* t, const Box& cell, VoxOctree3D* node, std::vector<MeshVertex*>& heirs) const;
    bool CanBeSplit(const Box& cell) const;
    bool IsSmallBeside(const Triangle& t, const Box& cell) const;
    std::uint32_t CountSmall(std::span<Triangle* const> triangles, const Box& cell) const;  // or one more than fit
    void SplitIfFull(const Box& cell, VoxOctree3D& leaf) const;

    double m_LeafSize;
    Limits m_Limits;
    double m_Margin, m_LaterMargin;
};

}  // namespace kyl::Partition::Octree3D
