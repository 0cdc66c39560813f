// A node is a tagged union: eight children, or one of three kinds of leaf, by "kind". Whatever changes the kind goes
// through Release, which ends the life of the old member and leaves an inner node without children.
//
// Child i lies on the upper side in x with bit 4 of i, in y with bit 2, and in z with bit 1.
#include "kyl/partition/VoxOctree3D.h"

#include <algorithm>
#include <limits>
#include <memory>

#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/MeetsCube_internal.h"
#include "kyl/partition/triangle/SliverTree_internal.h"

namespace kyl::Partition::Octree3D {

using Collection::TableSimple;

namespace {

VoxOctree3D::GPointDouble WorldPosition(const Data::Cloud::PointInfo& point) {
    const VoxOctree3D::GPointDouble local = *point.Point;
    return point.Subset ? point.Subset->GetMatrix() * local : local;
}

}  // namespace

// The release order pairs with the acquire in Get: a thread that sees the pointer also sees the
// finished tree behind it. The old pointer is overwritten, not deleted, so the slot must be empty,
// as it is after Reset.
void SliverTreeSlot::Set(std::unique_ptr<const SliverTree> tree) const {
    m_Tree.store(tree.release(), std::memory_order_release);
}

// Relaxed order is enough because no search may run meanwhile: one that still held the tree would
// be left with freed memory.
void SliverTreeSlot::Reset() noexcept {
    delete m_Tree.load(std::memory_order_relaxed);
    m_Tree.store(nullptr, std::memory_order_relaxed);
    m_Searches.store(0, std::memory_order_relaxed);
    m_SmallCount = NotCounted;
}

void SliverTreeSlot::Change(int smallTriangles) noexcept {
    // Reset forgets the count, so it is kept aside first. A negative change works by unsigned
    // wrap-around: 10 and -3 give 7. A slot that was NotCounted stays so.
    const std::uint32_t count = m_SmallCount;
    Reset();
    if (count != NotCounted) m_SmallCount = count + std::uint32_t(smallTriangles);
}

VoxOctree3D::VoxOctree3D(void* newElement, VoxelType newKind) : VoxOctree3D() {
    if (newKind == VoxelType::OneElement) {
        element = newElement;
        kind = newKind;
    } else if (newKind == VoxelType::PointTable) {
        PointerTableCreate();
        leaf.points.Add({static_cast<Math::Algebra::GPointSimple*>(newElement), nullptr, 0});
    }
}

// The leaf is built over the bytes of the children, and pointers still in there would be lost
// without a delete. Call it only on an inner node without children.
int VoxOctree3D::PointerTableCreate() {
    if (IsInternal()) {
        std::construct_at(&leaf);
        kind = VoxelType::PointTable;
    }
    return kind != VoxelType::PointTable;
}

int VoxOctree3D::TablesCreate() {
    if (IsInternal()) {
        std::construct_at(&tables);
        kind = VoxelType::TwoTables;
    }
    return kind != VoxelType::TwoTables;
}

int VoxOctree3D::PointerDel() {
    if (kind != VoxelType::OneElement) return 1;
    Release();
    return 0;
}

int VoxOctree3D::ResetLeafVoxel() {
    if (!IsPointLeaf()) return 1;
    Release();
    // Release changes just the union and the kind, so whatever was known of the old leaf is wiped
    // here. Zeroing count also wipes representative, which shares its bytes.
    normalState = NormalUnknown;
    orientationState = NotVisited;
    representativeState = NoRepresentative;
    isMarked = false;
    count = 0;
    return 0;
}

void VoxOctree3D::Clear() {
    switch (kind) {
        case VoxelType::TwoTables:
            for (TableSimple& table : tables.table) table.Clear();
            tables.slivers.Reset();
            break;
        case VoxelType::OneElement:
            Release();
            break;
        case VoxelType::PointTable:
            leaf.points = {};
            // It is a position in the list that was just emptied. The normal and the score of the
            // leaf stay.
            representativeState = NoRepresentative;
            break;
        case VoxelType::Internal:
            break;
    }
}

void VoxOctree3D::Reset() {
    // Must come before Release, which would otherwise delete the children. Here they are merely
    // forgotten, and whoever owns them has to free them.
    ownsChildren = false;
    Release();
    normalState = NormalUnknown;
    orientationState = NotVisited;
    representativeState = NoRepresentative;
    isMarked = false;
    count = 0;
}

// Leaves the flags and the count alone, so callers reset those that no longer hold. Deleting a
// child runs its own Release, which takes the subtree along as far as the nodes own it.
void VoxOctree3D::Release() {
    switch (kind) {
        case VoxelType::TwoTables:
            std::destroy_at(&tables);
            break;
        case VoxelType::PointTable:
            std::destroy_at(&leaf);
            break;
        case VoxelType::Internal:
            if (ownsChildren)
                for (VoxOctree3D* child : children) delete child;
            break;
        case VoxelType::OneElement:
            break;
    }
    std::fill(children, children + 8, nullptr);
    kind = VoxelType::Internal;
}

// Three moves through a spare node, each into a node that is empty by then. The nodes stay where
// they are in memory, so their parents now find the other's content. Neither may lie below the
// other, or the tree would close into a ring.
void VoxOctree3D::Swap(VoxOctree3D& other) noexcept {
    if (this == &other) return;
    VoxOctree3D kept;
    kept.TakeContent(*this);
    TakeContent(other);
    other.TakeContent(kept);
}

// Into a node that holds nothing. The other one then holds nothing.
void VoxOctree3D::TakeContent(VoxOctree3D& other) noexcept {
    switch (other.kind) {
        case VoxelType::TwoTables:
            // The slot for slivers has no move of its own and is copied, which starts it anew:
            // searches have to build their tree again.
            std::construct_at(&tables, std::move(other.tables));
            break;
        case VoxelType::PointTable:
            std::construct_at(&leaf, std::move(other.leaf));
            break;
        case VoxelType::OneElement:
            element = other.element;
            break;
        case VoxelType::Internal:
            std::copy(other.children, other.children + 8, children);
            // Without this the Release at the end would delete the children that now belong here.
            std::fill(other.children, other.children + 8, nullptr);
            break;
    }
    kind = other.kind;
    ownsChildren = other.ownsChildren;
    isMarked = other.isMarked;
    normalState = other.normalState;
    orientationState = other.orientationState;
    representativeState = other.representativeState;
    count = other.count;
    other.Release();
}

// ---- Points of a leaf

Data::Cloud::PointInfo VoxOctree3D::GetLeafPoint(const VoxOctree3D* node, std::uint32_t i) {
    if (node->IsPointLeaf()) return node->leaf.points[i];
    if (node->kind == VoxelType::OneElement) return {static_cast<Math::Algebra::GPointSimple*>(node->element), {}, 0};
    return {};
}

const Data::Cloud::GCloudSubset* VoxOctree3D::GetLastSubset() const {
    return IsPointLeaf() && !leaf.points.empty() ? leaf.points.GetSubset(leaf.points.size() - 1) : nullptr;
}

void VoxOctree3D::SetPointSubset(std::uint32_t i, const GCloudSubset* subset) {
    if (subset && IsPointLeaf() && i < leaf.points.size()) leaf.points.SetSubset(i, subset);
}

void VoxOctree3D::ClearSubsetList() {
    // A list with a single common subset keeps it. Once the subsets are gone, WorldPosition takes
    // the points as they are, without a matrix.
    if (IsPointLeaf() && leaf.points.IsMixed()) leaf.points.ForgetSubsets();
}

void VoxOctree3D::UpdateOctreeSubsets(VoxOctree3D* node,
                                      const std::map<const GCloudSubset*, const GCloudSubset*>& map) {
    if (!node) return;
    if (node->IsPointLeaf()) {
        // An entry is looked up by its old subset, so a map from a to c and from b to a turns b,
        // b, a into a, a, c. at() throws for a subset that the map lacks.
        node->leaf.points.MapSubsets([&](const GCloudSubset* subset) { return map.at(subset); });
    } else if (node->IsInternal()) {
        for (VoxOctree3D* child : node->children) UpdateOctreeSubsets(child, map);
    }
}

// ---- The point that stands for a leaf

std::uint32_t VoxOctree3D::GetRepresIndex(const GPointDouble* target) const {
    std::uint32_t nearest = std::numeric_limits<std::uint32_t>::max();
    if (!IsPointLeaf() || leaf.points.empty()) return nearest;

    GPointDouble centroid;
    if (!target) {
        for (std::uint32_t i = 0; i < leaf.points.size(); ++i) centroid += WorldPosition(leaf.points[i]);
        centroid /= leaf.points.size();
        target = &centroid;
    }
    nearest = 0;
    double least = std::numeric_limits<double>::max();
    for (std::uint32_t i = 0; i < leaf.points.size(); ++i) {
        // Points at x = 0, 1 and 5 have their centroid at 2 and squares of 4, 1 and 9, so the
        // result is 1. The strict comparison keeps the first of equally near points.
        const double square = (WorldPosition(leaf.points[i]) - *target).SquareLength();
        if (square < least) least = square, nearest = i;
    }
    return nearest;
}

void VoxOctree3D::UpdateRepresentativePoints(const GPointDouble* target) {
    representativeState = NoRepresentative;
    // representative shares its bytes with count, so it is written only in a point leaf; in an
    // inner node it would spoil the number of points.
    if (!IsPointLeaf() || leaf.points.empty()) return;
    representative = GetRepresIndex(target);
    representativeState = target ? NearestToPoint : NearestToCentroid;
}

bool VoxOctree3D::GetRepresentativePoint(GPointDouble& position) const {
    // The list may have shrunk since the choice, so the position is checked again.
    if (!IsPointLeaf() || representativeState == NoRepresentative || representative >= leaf.points.size()) return false;
    position = WorldPosition(leaf.points[representative]);
    return true;
}

// ---- Trees

VoxOctree3D* VoxOctree3D::WhichVoxel(const GPointDouble* points, int pointCount, bool checkInside, double& quarter,
                                     GPointDouble& centre, unsigned char& octant,
                                     std::vector<VoxOctree3D*>* path) const {
    Cell<3> cell{centre, quarter};
    const GPointDouble* const partner = pointCount == 2 ? points + 1 : nullptr;
    if (checkInside) {
        for (const GPointDouble* p : {points, partner}) {
            if (!p || cell.Contains(*p)) continue;
            // The reverse of a child's number: a bit is set on the lower side. Around the origin
            // (-4.1, 0, 9) gives 4, for x alone. quarter, centre and path stay untouched.
            octant = static_cast<unsigned char>(4 * (p->x < centre.x) + 2 * (p->y < centre.y) + (p->z < centre.z));
            return nullptr;
        }
    }
    if (path) path->clear();
    int child;
    auto* const found = const_cast<VoxOctree3D*>(Descend(this, cell, points[0], partner, child, [&](const auto* node) {
        if (path) path->push_back(const_cast<VoxOctree3D*>(node));
    }));
    quarter = cell.Quarter;
    centre = cell.Centre;
    octant = static_cast<unsigned char>(child);
    return found;
}

int VoxOctree3D::Remove(std::vector<VoxOctree3D*>& path, std::vector<VoxOctree3D*>* removed) {
    while (path.size() >= 2) {
        VoxOctree3D* const last = path.back();
        VoxOctree3D* const parent = path[path.size() - 2];
        if (removed) removed->push_back(last);
        // The parent lets go before the delete, so the tree keeps no pointer to a freed node.
        // Listed nodes lose their links to each other this way, and the caller can delete them one
        // by one.
        std::replace(parent->children, parent->children + 8, last, static_cast<VoxOctree3D*>(nullptr));
        if (!removed) delete last;
        path.pop_back();
        if (std::any_of(parent->children, parent->children + 8, [](const VoxOctree3D* child) { return child; }))
            return 0;
    }
    return 1;
}

void VoxOctree3D::CloneOctree(const VoxOctree3D* source, VoxOctree3D*& copy) {
    copy = nullptr;
    if (!source) return;
    auto clone = std::make_unique<VoxOctree3D>();
    switch (source->kind) {
        case VoxelType::Internal:
            for (int i = 0; i < 8; ++i) CloneOctree(source->children[i], clone->children[i]);
            break;
        case VoxelType::TwoTables:
            clone->TablesCreate();
            clone->tables = source->tables;
            break;
        case VoxelType::OneElement:
            clone->element = source->element;
            clone->kind = source->kind;
            break;
        case VoxelType::PointTable:
            clone->PointerTableCreate();
            clone->leaf = source->leaf;
            break;
    }
    // ownsChildren is not taken over: the copied children belong to the clone, even if the source
    // doesn't own its children.
    clone->isMarked = source->isMarked;
    clone->normalState = source->normalState;
    clone->orientationState = source->orientationState;
    clone->representativeState = source->representativeState;
    clone->count = source->count;
    copy = clone.release();
}

bool VoxOctree3D::CompareOctree(const VoxOctree3D* a, const VoxOctree3D* b) {
    if (!a || !b) return a == b;
    // Which elements the leaves list is not compared. For a point leaf count holds the
    // representative, so that has to agree as well.
    if (a->kind != b->kind || a->GetPointCount() != b->GetPointCount() ||
        a->representativeState != b->representativeState || a->count != b->count) {
        return false;
    }
    return !a->IsInternal() || std::equal(a->children, a->children + 8, b->children, CompareOctree);
}

bool VoxOctree3D::operator==(const VoxOctree3D& other) const {
    if (kind != other.kind || orientationState != other.orientationState ||
        representativeState != other.representativeState || normalState != other.normalState || count != other.count) {
        return false;
    }
    if (kind == VoxelType::TwoTables) {
        return tables[0].HasSameContent(other.tables[0]) && tables[1].HasSameContent(other.tables[1]);
    }
    // A leaf with one element or with points gives false even against itself, and so does a tree
    // that contains one.
    return IsInternal() && std::equal(children, children + 8, other.children,
                                      [](const auto* a, const auto* b) { return a && b ? *a == *b : a == b; });
}

bool VoxOctree3D::IsInside(const Triangle& triangle, double halfSide, const GPointDouble& centre) {
    if (!triangle.Vertex[0] || !triangle.Vertex[1] || !triangle.Vertex[2]) return false;
    return MeetsCube({triangle.Corner(0) - centre, triangle.Corner(1) - centre, triangle.Corner(2) - centre}, halfSide);
}

// Overlap of a triangle and a cube by the separating axis theorem: they are apart when their projections on one of 13
// axes are. These are the cube's own three, the triangle's normal, and the nine cross products of the cube's axes with
// the triangle's edges. The first three are compared as they are. On the others rounding must not let a triangle slip
// through between two cubes, so the cube's projection is made longer by a bound of the error, some 18 units in the last
// place.
bool MeetsCube(const std::array<Math::Algebra::GVector3, 3>& corners, double halfSide) {
    bool isInside = false;
    double reach = halfSide;
    for (const GVector3& c : corners) {
        const double farthest = std::max(std::max(std::abs(c.x), std::abs(c.y)), std::abs(c.z));
        isInside |= farthest <= halfSide;
        reach = std::max(reach, farthest);
    }
    if (isInside) return true;

    // No branch can foresee which axis separates, so a group of them is tried at once, without any.
    const auto areBeyond = [](double p, double q, double r, double limit) {
        // True when all three lie above limit or all below -limit. With a limit of 1, the values
        // 2, 3, 5 are beyond, as their minimum is 2; -3, 2, 5 aren't. Equality counts as touching.
        return std::max(std::min(std::min(p, q), r), -std::max(std::max(p, q), r)) > limit;
    };
    const auto& [a, b, c] = corners;
    if (areBeyond(a.x, b.x, c.x, halfSide) | areBeyond(a.y, b.y, c.y, halfSide) | areBeyond(a.z, b.z, c.z, halfSide))
        return false;

    // Rounding grows with the sum of the axis's coordinates, or of those that it was computed from.
    const double rounding = 4e-15 * reach;
    const auto size = [](const GVector3& v) { return std::abs(v.x) + std::abs(v.y) + std::abs(v.z); };
    const GVector3 edges[3] = {b - a, c - b, a - c}, normal = Cross(edges[0], edges[1]);
    // Along an axis the cube reaches halfSide times the sum of the axis's absolute coordinates.
    // Corners (3, 0, 0), (0, 3, 0), (0, 0, 3) give the normal (9, 9, 9) and products of 27: a
    // halfSide of 0.9 reaches 24.3 and is apart, 1 reaches 27 and meets. A triangle without area
    // has a zero normal, which separates nothing.
    bool isApart = areBeyond(Dot(normal, a), Dot(normal, b), Dot(normal, c),
                             halfSide * size(normal) + rounding * (size(edges[0]) * size(edges[1])));
    for (const GVector3& e : edges) {
        // One cross product serves three axes: p.x is the projection of a on (0, -e.z, e.y), the
        // cross product of the x axis and e. Hence the cube reaches halfSide * (y + z) there,
        // without x.
        const GVector3 p = Cross(e, a), q = Cross(e, b), r = Cross(e, c);  // the corners along the edge's three axes
        const double x = std::abs(e.x), y = std::abs(e.y), z = std::abs(e.z), margin = rounding * size(e);
        isApart |= areBeyond(p.x, q.x, r.x, halfSide * (y + z) + margin);
        isApart |= areBeyond(p.y, q.y, r.y, halfSide * (x + z) + margin);
        isApart |= areBeyond(p.z, q.z, r.z, halfSide * (x + y) + margin);
    }
    return !isApart;
}

std::pair<std::vector<VoxOctree3D*>, std::vector<VoxOctree3D*>> VoxOctree3D::SplitChildrenByAxis(
    VoxOctree3D* const (&children)[8], int axis) {
    std::pair<std::vector<VoxOctree3D*>, std::vector<VoxOctree3D*>> halves;
    // The bit of the axis itself, then those of the two axes after it, cyclically. For axis 2 they
    // are 1, 4 and 2, so others runs through 0, 2, 4, 6 and the upper children are 1, 3, 5, 7.
    const auto bit = [&](int turn) { return 4 >> (axis + turn) % 3; };
    for (const int others : {0, bit(2), bit(1), bit(1) + bit(2)}) {
        if (VoxOctree3D* const lower = children[others]) halves.first.push_back(lower);
        if (VoxOctree3D* const upper = children[others + bit(0)]) halves.second.push_back(upper);
    }
    return halves;
}

}  // namespace kyl::Partition::Octree3D
