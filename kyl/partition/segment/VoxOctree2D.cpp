/*
 * Implements descent, search and changes of content for a quadtree node whose union holds four
 * children, a table or one element, as told by its kind. Clear brings a node back to an inner one
 * without children, and TakeContent moves content only into such a node; Swap and the deletions
 * are built on these two. As the union does not manage lifetimes, the table is constructed and
 * destroyed by hand, in step with kind.
 */
#include "kyl/partition/segment/VoxOctree2D.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "kyl/partition/Cells.h"

namespace kyl::Partition::Octree2D {

using Collection::TableSimple;

VoxOctree2D* VoxOctree2D::WhichVoxel(const GPointDouble* points, int count, int check, double& h, GPointDouble& centre,
                                     int& quadrant) const {
    const GPointDouble* const partner = count == 2 ? points + 1 : nullptr;
    if (check) {
        // h is a quarter of the side, while IsInside expects half of it.
        if (!IsInside(points[0], 2 * h, centre, quadrant)) return nullptr;
        if (partner && !IsInside(*partner, 2 * h, centre, quadrant)) return nullptr;
    }
    Cell<2> cell{centre, h};
    const VoxOctree2D* const found = Descend(this, cell, points[0], partner, quadrant, [](const VoxOctree2D*) {});
    h = cell.Quarter;
    centre = cell.Centre;
    return const_cast<VoxOctree2D*>(found);
}

int VoxOctree2D::IsInside(const GPointDouble& p, double half, const GPointDouble& centre, int& quadrant) {
    const double dx = p.x - centre.x, dy = p.y - centre.y;
    const bool inside = !(std::abs(dx) > half || std::abs(dy) > half);  // a NaN counts as inside: no cell would do
    // Around the origin with a half side of 4, the point (5, -1) gives 1: the node has to become
    // the upper left child of its parent.
    quadrant = inside ? -1 : Cell<2>{centre, half / 2}.SlotTowards(p);
    return inside;
}

int VoxOctree2D::IsPresent(void* wanted) const {
    if (kind == PointerTable) return table.IsPresent(wanted);
    if (kind == OneElement) return element == wanted;
    return std::any_of(children, children + 4, [&](const VoxOctree2D* c) { return c && c->IsPresent(wanted); });
}

int VoxOctree2D::PointerTableCreate() {
    if (kind == Internal) {
        // The table takes the place of the child pointers, so the node must not have any children
        // at this point.
        std::construct_at(&table);
        kind = PointerTable;
    }
    return kind != PointerTable;
}

int VoxOctree2D::PointerTableDel() {
    if (kind != PointerTable) return 1;
    Clear();
    return 0;
}

int VoxOctree2D::PointerDel() {
    if (kind != OneElement) return 1;
    Clear();
    return 0;
}

void VoxOctree2D::Swap(VoxOctree2D& other) noexcept {
    VoxOctree2D kept;
    // Each step empties its source, which is then ready to be the target of the next.
    kept.TakeContent(*this);
    TakeContent(other);
    other.TakeContent(kept);
}

void VoxOctree2D::Clear() {
    if (kind == PointerTable) {
        std::destroy_at(&table);
    } else if (kind == Internal && ownsChildren) {
        for (VoxOctree2D* child : children) delete child;
    }
    // A single element is merely forgotten, not deleted. The nulls make the union hold children
    // again, so that a second Clear finds nothing to delete.
    std::fill(children, children + 4, nullptr);
    kind = Internal;
}

// Into a node that holds nothing. The other one then holds nothing.
void VoxOctree2D::TakeContent(VoxOctree2D& other) noexcept {
    if (other.kind == PointerTable) {
        std::construct_at(&table, std::move(other.table));
        // A table that was moved from still has to be destroyed, because the union will not do so.
        std::destroy_at(&other.table);
    } else if (other.kind == OneElement) {
        element = other.element;
    } else {
        std::copy(other.children, other.children + 4, children);
    }
    kind = std::exchange(other.kind, Internal);
    ownsChildren = other.ownsChildren;
    // Without this, both nodes would own the same children and delete them twice.
    std::fill(other.children, other.children + 4, nullptr);
}

bool VoxOcExplo2DUtils::InsideSquare(const VoxOcExplo2D& cursor, const GPointDouble& origin,
                                     const Math::Algebra::GVector3& direction, double* range) {
    return LineMeetsCell<2>(cursor.centre, cursor.size, origin, direction, range);
}

}  // namespace kyl::Partition::Octree2D
