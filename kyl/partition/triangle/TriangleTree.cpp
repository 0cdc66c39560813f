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
#include <bit>
#include <cassert>
#include <cmath>
#include <functional>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/Simd_internal.h"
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

constexpr unsigned UpperChildren[3] = {0xF0, 0xCC, 0xAA};  // those in the upper half of their cell, by axis

// The children on both sides of the places where an edge goes over from one half of the cell to the other.
unsigned FindCrossed(const GVector3& a, const GVector3& b, double quarter, double reach) {
    const double rounding = 1e-12 * reach;  // so near to a border, a place tells nothing
    unsigned crossed = 0;
#pragma GCC unroll 3
    for (int side = 0; side < 3; ++side) {
        if (!(a[side] * b[side] < 0.0)) continue;
        const int i = (side + 1) % 3, j = (side + 2) % 3;
        const double share = a[side] / (a[side] - b[side]);
        const double p = a[i] + share * (b[i] - a[i]), q = a[j] + share * (b[j] - a[j]);
        const auto [nearest, farthest] = std::minmax({std::abs(p), std::abs(q)});
        if (!(nearest > rounding && farthest < 2 * quarter - rounding)) continue;
        crossed |= (p > 0.0 ? UpperChildren[i] : ~UpperChildren[i]) & (q > 0.0 ? UpperChildren[j] : ~UpperChildren[j]);
    }
    return crossed;
}

// The separating axis test for a triangle and all children of a cell at once. The corners are measured from the cell's
// centre, "quarter" is half a child's side. On every axis, children that face each other across the centre lie at the
// same distance from it, on either side: so they are tested in pairs. The test ends early when all children that are
// left are known to be touched.
//
// Rounding grows with the sum of an axis's coordinates, or of those that it was computed from.
unsigned FindSeparated(const GVector3& a, const GVector3& b, const GVector3& c, double quarter, double margin,
                       double reach, unsigned known) {
    using Partition::Simd::Double2;
    using Children2 = decltype(Double2{} > Double2{});
    const double side = 2 * quarter, sideAround = 2 * (quarter + margin), rounding = 8e-15 * reach;
    const auto size = [](const GVector3& v) { return std::abs(v.x) + std::abs(v.y) + std::abs(v.z); };
    // Of the children at "place" and at the opposite one, while the triangle reaches from p to q. All are doubled.
    const auto areBeyond = [](double place, double p, double q, double limit) {
        return Partition::Simd::Abs(Double2{place, -place} - (p + q)) > std::abs(q - p) + limit;
    };
    unsigned separated = 0;
    const auto areAllClear = [&](const Children2& beyond) {
        separated |= unsigned(beyond[0] | beyond[1]);
        return (~(separated | known) & 0xFF) == 0;
    };

    // The axes across an edge and a side of the cell. Both ends of the edge lie at the same place there. First come
    // those that part the slivers of a level fan.
    const GVector3 edges[3] = {b - a, c - b, a - c};
    const GVector3* const corners[3] = {&a, &b, &c};
#pragma GCC unroll 3
    for (int axis = 2; axis >= 0; --axis) {
        const int i = (axis + 1) % 3, j = (axis + 2) % 3;
        Children2 alike = {}, unlike = {};  // children in the same half by both other axes, or not
#pragma GCC unroll 3
        for (int k = 0; k < 3; ++k) {
            const GVector3 &e = edges[k], &end = *corners[k], &apex = *corners[(k + 2) % 3];
            const double p = e[i] * end[j] - e[j] * end[i], q = e[i] * apex[j] - e[j] * apex[i];
            const double limit = sideAround * (std::abs(e[i]) + std::abs(e[j])) + rounding * size(e);
            alike |= areBeyond(side * (e[i] - e[j]), p, q, limit);
            unlike |= areBeyond(side * (e[i] + e[j]), p, q, limit);
        }
        const unsigned upperI = UpperChildren[i], upperJ = UpperChildren[j];
        if (areAllClear((alike & Children2{upperI & upperJ, 0xFF & ~(upperI | upperJ)}) |
                        (unlike & Children2{~upperI & upperJ, upperI & ~upperJ})))
            return separated;
    }

    const GVector3 normal = Cross(edges[0], edges[1]);
    const double atA = Dot(normal, a), atB = Dot(normal, b), atC = Dot(normal, c);
    const double low = std::min(std::min(atA, atB), atC), high = std::max(std::max(atA, atB), atC);
    const double limit = sideAround * size(normal) + rounding * (size(edges[0]) * size(edges[1]));
    const double x = side * normal.x, y = side * normal.y, z = side * normal.z;
    areAllClear((areBeyond(x - y - z, low, high, limit) & Children2{1 << 4, 1 << 3}) |
                (areBeyond(x - y + z, low, high, limit) & Children2{1 << 5, 1 << 2}) |
                (areBeyond(x + y - z, low, high, limit) & Children2{1 << 6, 1 << 1}) |
                (areBeyond(x + y + z, low, high, limit) & Children2{1 << 7, 1 << 0}));
    return separated;
}

}  // namespace

TriangleTree::TriangleTree(const Box& root, double leafSize, const Limits& limits, double farthest)
    : m_LeafSize(leafSize), m_Limits(limits) {
    const GPointDouble& c = root.Centre;
    const double here = std::max({std::abs(c.x), std::abs(c.y), std::abs(c.z)});
    m_Margin = 1e-15 * (here + 4 * root.Quarter);
    m_LaterMargin = LaterMargin * 1e-15 * (std::max(here, farthest) + 4 * root.Quarter);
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

// A triangle lies in about length / side + area / side² cells. The length counts twice: slivers are seldom alone, and
// smaller cells part those of a fan ever less.
bool TriangleTree::IsSmallBeside(const Triangle& t, const Box& cell) const {
    const double side = 4 * cell.Quarter;
    const auto a = t.Corner(1) - t.Corner(0), b = t.Corner(2) - t.Corner(0);
    const double length = std::max({a.MaxAbs(), b.MaxAbs(), (b - a).MaxAbs()}), area = Cross(a, b).MaxAbs() / 2;
    const bool isSliver = length * length > SliverShape * area;
    const double mostCells = isSliver ? std::min(m_Limits.MostCells, SliverCells) : m_Limits.MostCells;
    return 2 * length * side + area <= mostCells * side * side;
}

std::uint32_t TriangleTree::CountSmall(std::span<Triangle* const> triangles, const Box& cell) const {
    std::uint32_t small = 0;
    for (const Triangle* const t : triangles)
        if (IsSmallBeside(*t, cell) && ++small > m_Limits.MostTriangles) break;
    return small;
}

bool TriangleTree::AreTooMany(std::span<Triangle* const> triangles, const Box& cell) const {
    return triangles.size() > m_Limits.MostTriangles && CanBeSplit(cell) &&
           CountSmall(triangles, cell) > m_Limits.MostTriangles;
}

bool TriangleTree::Touches(const Triangle& t, const Box& cell) const {
    return VoxOctree3D::IsInside(t, 2 * cell.Quarter + m_LaterMargin, cell.Centre);
}

bool TriangleTree::Holds(const MeshVertex& v, const Box& cell) const {
    return Box{cell.Centre, cell.Quarter + m_LaterMargin / 2}.Contains(v.Position);
}

unsigned TriangleTree::TouchedChildren(const Triangle& t, const Box& cell, double margin) {
    const GVector3 a = t.Corner(0) - cell.Centre, b = t.Corner(1) - cell.Centre, c = t.Corner(2) - cell.Centre;
    unsigned children = 0xFF;
#pragma GCC unroll 3
    for (int axis = 0; axis < 3; ++axis) {
        const double low = std::min(std::min(a[axis], b[axis]), c[axis]),
                     high = std::max(std::max(a[axis], b[axis]), c[axis]);
        children &= (low > margin ? 0 : ~UpperChildren[axis]) | (high < -margin ? 0 : UpperChildren[axis]);
    }
    if ((children & (children - 1)) == 0) return children;  // it reaches into the cell, so it must be there

    unsigned withCorner = 0;
    double reach = 0.0;
#pragma GCC unroll 3
    for (const GVector3* const corner : {&a, &b, &c}) {
        const double farthest = std::max(std::max(std::abs(corner->x), std::abs(corner->y)), std::abs(corner->z));
        const int child = 4 * (corner->x >= 0.0) + 2 * (corner->y >= 0.0) + (corner->z >= 0.0);
        withCorner |= unsigned(farthest <= 2 * cell.Quarter) << child;
        reach = std::max(reach, farthest);
    }
    if ((children & ~withCorner) == 0) return children;
    unsigned known = 0;
    if (reach > 8 * cell.Quarter) {  // a sliver mostly passes through just the children that its long edges do
        const GVector3& far = (a - b).SquareLength() > (c - b).SquareLength() ? a : c;
        known = withCorner | FindCrossed(b, far, cell.Quarter, reach) | ~children;
        if ((~known & 0xFF) == 0) return children;
    }
    return children & ~FindSeparated(a, b, c, cell.Quarter, margin, reach + cell.Quarter, known);
}

void TriangleTree::Insert(Triangle* t, const Box& cell, VoxOctree3D& node) const {
    if (!node.IsInternal() && TrianglesOf(node).empty()) {
        SurfaceSlab::Set(node, std::span(&t, 1), cell);
    } else {
        SurfaceSlab::Add(node, *t, cell);
    }
    if (!node.IsInternal()) {
        const bool isSmall = IsSmallBeside(*t, cell);
        TrianglesOf(node).Add(t);
        node.tables.slivers.Change(isSmall);
        if (isSmall && node.tables.slivers.GetSmallCount() > m_Limits.MostTriangles) SplitIfFull(cell, node);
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
    if (!AreTooMany(VerticesOf(leaf).size(), cell)) {
        const std::span triangles = TrianglesOf(std::as_const(leaf));
        if (triangles.size() <= m_Limits.MostTriangles || !CanBeSplit(cell)) return;
        const std::uint32_t small = CountSmall(triangles, cell);
        if (small <= m_Limits.MostTriangles) return leaf.tables.slivers.SetSmallCount(small);
    }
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
        SliverTreeSlot& slivers = node->tables.slivers;
        const bool isCounted = slivers.GetSmallCount() != SliverTreeSlot::NotCounted;
        slivers.Change(isCounted && IsSmallBeside(*t, cell) ? -1 : 0);
        for (const MeshVertex* const v : t->Vertex) {
            if (!Holds(*v, cell) || IsUsed(v, others)) continue;
            VerticesOf(*node).RemoveElm(static_cast<const void*>(v), 1);
            AppendTwins(*v, others, heirs);
        }
        return false;
    }
    // Its corners may have been joined since with others at the same place.
    const double margin = std::max(m_LaterMargin, Math::Utility::s_AbsoluteAccuracy);
    const unsigned touched = TouchedChildren(*t, cell, margin);
    bool isOneGone = false;
    for (unsigned rest = touched; rest != 0; rest &= rest - 1) {
        const int i = std::countr_zero(rest);
        VoxOctree3D*& child = node->children[i];
        if (!child || !Remove(t, cell.Child(i), child, heirs)) continue;
        child = nullptr;
        isOneGone = true;
    }
    if (!isOneGone || std::ranges::any_of(node->children, std::identity())) return false;
    delete node;
    return true;
}

}  // namespace kyl::Partition::Octree3D
