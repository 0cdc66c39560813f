// Triangles and vertices that go into the octree, or out of it, one by one. A triangle is handed down to every child
// that it touches, by its bounding box first and by the separating axis test where that leaves a choice.
//
// Of the vertices at one place, its twins, a leaf lists only one. When that one goes, or a new border parts it from the
// others, a twin is inserted as its heir.
//
// Neighbouring cells compute their common border from either side. A triangle that lies in it could fall into the gap
// that rounding leaves, so cells count as a little wider: by some units in the last place of the root's coordinates,
// from which all others are derived.
#include "kyl/partition/triangle/TriangleTree_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/triangle/SurfaceSlab_internal.h"

namespace kyl::Partition::Octree3D {

namespace {

// The tree may have moved with its mesh since an element was inserted, and each of them was rounded.
constexpr double LaterMargin = 1000.0;

bool IsUsed(const MeshVertex* v, std::span<Triangle* const> triangles) {
    return std::any_of(triangles.begin(), triangles.end(),
                       [v](const Triangle* t) { return t->FindVertexIndex(v) >= 0; });
}

// The other corners that lie at the place of a vertex.
void AppendTwins(const MeshVertex& v, std::span<Triangle* const> triangles, std::vector<MeshVertex*>& twins) {
    for (const Triangle* const t : triangles)
        for (MeshVertex* const other : t->Vertex)
            if (other && other != &v && *other == v) twins.push_back(other);
}

VoxOctree3D& ChildNode(VoxOctree3D*& slot) {
    if (!slot) {
        slot = new VoxOctree3D;
        slot->TablesCreate();
    }
    return *slot;
}

}  // namespace

TriangleTree::TriangleTree(const Box& root, double leafSize, double mostCells)
    : m_LeafSize(leafSize), m_MostCells(mostCells) {
    const GPointDouble& c = root.Centre;
    m_Margin = 1e-15 * (std::max({std::abs(c.x), std::abs(c.y), std::abs(c.z)}) + 4 * root.Quarter);
}

bool TriangleTree::IsUsable(const Triangle* t) {
    return t && std::all_of(t->Vertex, t->Vertex + 3, [](const MeshVertex* v) { return v && v->Position.IsValid(); });
}

bool TriangleTree::Contains(const Box& cell, const Triangle& t) {
    return cell.Contains(t.Corner(0)) && cell.Contains(t.Corner(1)) && cell.Contains(t.Corner(2));
}

// Not below the accuracy, nor where the margin would put each triangle into all children.
bool TriangleTree::CanBeSplit(const Box& cell) const {
    return cell.Quarter > std::max(Math::Utility::s_AbsoluteAccuracy, 10 * m_Margin) && cell.CanBeHalved();
}

// A triangle lies in about length / side + area / side² cells.
bool TriangleTree::IsSmallBeside(const Triangle& t, const Box& cell) const {
    const double side = 4 * cell.Quarter;
    const auto a = t.Corner(1) - t.Corner(0), b = t.Corner(2) - t.Corner(0);
    const double length = std::max({a.MaxAbs(), b.MaxAbs(), (b - a).MaxAbs()}), area = Cross(a, b).MaxAbs() / 2;
    return length * side + area <= m_MostCells * side * side;
}

bool TriangleTree::AreTooMany(std::span<Triangle* const> triangles, const Box& cell) const {
    if (triangles.size() <= MostTriangles || !CanBeSplit(cell)) return false;
    std::uint32_t small = 0;
    for (const Triangle* const t : triangles)
        if (IsSmallBeside(*t, cell) && ++small > MostTriangles) return true;
    return false;
}

bool TriangleTree::Touches(const Triangle& t, const Box& cell) const {
    return VoxOctree3D::IsInside(t, 2 * cell.Quarter + LaterMargin * m_Margin, cell.Centre);
}

bool TriangleTree::Holds(const MeshVertex& v, const Box& cell) const {
    return Box{cell.Centre, cell.Quarter + LaterMargin * m_Margin / 2}.Contains(v.Position);
}

unsigned TriangleTree::TouchedChildren(const Triangle& t, const Box& cell, double margin) {
    constexpr unsigned upper[3] = {0xF0, 0xCC, 0xAA};  // the children in the upper half, by axis
    const GPointDouble &a = t.Corner(0), &b = t.Corner(1), &c = t.Corner(2);
    unsigned children = 0xFF;
    for (int axis = 0; axis < 3; ++axis) {
        const double low = std::min(std::min(a[axis], b[axis]), c[axis]);
        const double high = std::max(std::max(a[axis], b[axis]), c[axis]);
        if (low > cell.Centre[axis] + margin) children &= upper[axis];
        if (high < cell.Centre[axis] - margin) children &= ~upper[axis];
    }
    if ((children & (children - 1)) == 0) return children;  // it reaches into the cell, so it must be there
    for (int i = 0; i < 8; ++i) {
        if (!(children >> i & 1)) continue;
        const Box child = cell.Child(i);
        if (!VoxOctree3D::IsInside(t, 2 * child.Quarter + margin, child.Centre)) children &= ~(1u << i);
    }
    return children;
}

void TriangleTree::Insert(Triangle* t, const Box& cell, VoxOctree3D& node) const {
    if (!node.IsInternal() && TrianglesOf(node).empty()) {
        SurfaceSlab::Set(node, std::span(&t, 1), cell);
    } else {
        SurfaceSlab::Add(node, *t, cell);
    }
    if (!node.IsInternal()) {
        TrianglesOf(node).Add(t);
        if (IsSmallBeside(*t, cell)) SplitIfFull(cell, node);
        return;
    }
    const unsigned touched = TouchedChildren(*t, cell);
    for (int i = 0; i < 8; ++i)
        if (touched >> i & 1) Insert(t, cell.Child(i), ChildNode(node.children[i]));
}

void TriangleTree::Insert(MeshVertex* v, Box cell, VoxOctree3D& node, bool skipDuplicateTest) const {
    int child;
    VoxOctree3D* leaf = Descend(&node, cell, v->Position, nullptr, child, [](const VoxOctree3D*) {});
    if (leaf->IsInternal()) {
        leaf = &ChildNode(leaf->children[child]);
        cell = cell.Child(child);
    }
    for (const MeshVertex* const other : VerticesOf(std::as_const(*leaf)))
        if (other == v || (!skipDuplicateTest && *other == *v)) return;
    VerticesOf(*leaf).Add(v);
    if (AreTooMany(VerticesOf(*leaf).size(), cell)) SplitIfFull(cell, *leaf);
}

void TriangleTree::SplitIfFull(const Box& cell, VoxOctree3D& leaf) const {
    assert(!leaf.IsInternal());
    if (!AreTooMany(VerticesOf(leaf).size(), cell) && !AreTooMany(TrianglesOf(std::as_const(leaf)), cell)) return;
    VoxOctree3D full;
    full.Swap(leaf);
    SurfaceSlab::Set(leaf, TrianglesOf(std::as_const(full)), cell);
    for (MeshVertex* const v : VerticesOf(std::as_const(full)))
        VerticesOf(ChildNode(leaf.children[cell.ChildAt(v->Position)])).Add(v);
    for (Triangle* const t : TrianglesOf(std::as_const(full))) {
        const unsigned touched = TouchedChildren(*t, cell);
        for (int i = 0; i < 8; ++i)
            if (touched >> i & 1) TrianglesOf(ChildNode(leaf.children[i])).Add(t);
    }
    for (int i = 0; i < 8; ++i) {
        VoxOctree3D* const child = leaf.children[i];
        if (!child) continue;
        SurfaceSlab::Set(*child, TrianglesOf(std::as_const(*child)), cell.Child(i));
        SplitIfFull(cell.Child(i), *child);
    }
    // A vertex beside a new border no longer stands for its twins beyond it.
    std::vector<MeshVertex*> twins;
    for (const MeshVertex* const v : VerticesOf(std::as_const(full)))
        AppendTwins(*v, TrianglesOf(std::as_const(full)), twins);
    for (MeshVertex* const twin : twins)
        if (cell.Contains(twin->Position)) Insert(twin, cell, leaf, false);
}

bool TriangleTree::HaveSameElements(const VoxOctree3D& a, const VoxOctree3D& b) {
    if (a.kind != b.kind) return false;
    if (!a.IsInternal()) {
        if (!a.tables[1].HasSameContent(b.tables[1])) return false;
        if (a.tables[0].HasSameContent(b.tables[0])) return true;
        // A vertex that no triangle has may be deleted already: only the others are looked at.
        const auto areCorners = [&](std::span<MeshVertex* const> vertices) {
            return std::ranges::all_of(vertices, [&](const MeshVertex* v) { return IsUsed(v, TrianglesOf(a)); });
        };
        const auto havePlaces = [](std::span<MeshVertex* const> vertices, std::span<MeshVertex* const> others) {
            return std::ranges::all_of(vertices, [&](const MeshVertex* v) {
                return std::ranges::any_of(others, [v](const MeshVertex* other) { return *other == *v; });
            });
        };
        const auto ofA = VerticesOf(a), ofB = VerticesOf(b);
        return areCorners(ofA) && areCorners(ofB) && havePlaces(ofA, ofB) && havePlaces(ofB, ofA);
    }
    return std::equal(a.children, a.children + 8, b.children, [](const VoxOctree3D* c, const VoxOctree3D* d) {
        return c && d ? HaveSameElements(*c, *d) : c == d;
    });
}

bool TriangleTree::Remove(const Triangle* t, const Box& cell, VoxOctree3D* node) const {
    std::vector<MeshVertex*> heirs;
    if (Remove(t, cell, node, heirs)) return true;
    for (MeshVertex* const v : heirs) Insert(v, cell, *node, false);
    return false;
}

// Also looks into every leaf beside the triangle's way.
bool TriangleTree::Remove(const Triangle* t, const Box& cell, VoxOctree3D* node,
                          std::vector<MeshVertex*>& heirs) const {
    if (!node->IsInternal()) {
        const bool isRemoved = TrianglesOf(*node).RemoveElm(static_cast<const void*>(t), 1) != 0;
        const std::span others = TrianglesOf(std::as_const(*node));
        if (others.empty()) {
            delete node;
            return true;
        }
        if (!isRemoved) return false;
        for (const MeshVertex* const v : t->Vertex) {
            const bool isHere = Holds(*v, cell);
            if ((!isHere && !VerticesOf(*node).IsPresent(v)) || IsUsed(v, others)) continue;
            VerticesOf(*node).RemoveElm(static_cast<const void*>(v), 1);
            if (isHere) AppendTwins(*v, others, heirs);
        }
        return false;
    }
    const unsigned touched = TouchedChildren(*t, cell, LaterMargin * m_Margin);
    bool isEmpty = true;
    for (int i = 0; i < 8; ++i) {
        VoxOctree3D*& child = node->children[i];
        if (!child) continue;
        const bool mayHoldIt = touched >> i & 1 || !child->IsInternal();
        if (mayHoldIt && Remove(t, cell.Child(i), child, heirs)) child = nullptr;
        isEmpty &= !child;
    }
    if (isEmpty) delete node;
    return isEmpty;
}

}  // namespace kyl::Partition::Octree3D
