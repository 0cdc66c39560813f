// The cells of search trees: squares (2 axes) or cubes (3 axes) that are halved along every axis from level to level.
//
// Nodes don't store their cells. A walk starts from the root's and derives each child's on its way down.
//
// Child i lies in the upper half of its cell along x when the highest bit of i is set, along y by the next one, along z
// by the last. A coordinate equal to the centre's belongs to the upper half. Cells are closed: a point on the border is
// inside.
#pragma once

#include <algorithm>
#include <cmath>

#include "kyl/math/GPointDouble.h"

namespace kyl::Partition {

template <int Axes>
struct Cell {
    static constexpr int ChildCount = 1 << Axes;

    Math::Algebra::GPointDouble Centre;  // the axes beyond the tree's stay as they are
    double Quarter = 0.0;                // of the side: the distance from here to the children's centres, on each axis

    static constexpr bool IsUpper(int child, int axis) { return child >> (Axes - 1 - axis) & 1; }

    int ChildAt(const Math::Algebra::GPointDouble& p) const {
        int child = 0;
        for (int a = 0; a < Axes; ++a) child = 2 * child + (p[a] >= Centre[a]);
        return child;
    }
    Cell Child(int child) const {
        Cell cell{Centre, Quarter / 2};
        for (int a = 0; a < Axes; ++a) cell.Centre[a] += IsUpper(child, a) ? Quarter : -Quarter;
        return cell;
    }
    // The cell of twice the side in which this one is the given child.
    Cell Parent(int child) const {
        Cell cell{Centre, Quarter * 2};
        for (int a = 0; a < Axes; ++a) cell.Centre[a] -= IsUpper(child, a) ? cell.Quarter : -cell.Quarter;
        return cell;
    }
    // The child that this cell becomes when its parent shall reach towards a point outside.
    int SlotTowards(const Math::Algebra::GPointDouble& p) const {
        int slot = 0;
        for (int a = 0; a < Axes; ++a) slot = 2 * slot + !(p[a] > Centre[a]);
        return slot;
    }
    // False when the cell is so small beside its coordinates, or so large, that its children would be the same cell.
    bool CanBeHalved() const {
        for (int a = 0; a < Axes; ++a)
            if (!(Centre[a] + Quarter > Centre[a])) return false;
        return true;
    }
    bool Contains(const Math::Algebra::GPointDouble& p) const {
        for (int a = 0; a < Axes; ++a)
            if (std::abs(p[a] - Centre[a]) > 2 * Quarter) return false;
        return true;
    }
};

// Whether the line origin + t * direction meets the closed cell of this centre and side. If so, range (or null) gets
// the first and the last t in the cell, or -1e38 and 1e38 for a null direction.
template <int Axes>
bool LineMeetsCell(const Math::Algebra::GPointDouble& centre, double side, const Math::Algebra::GPointDouble& origin,
                   const Math::Algebra::GVector3& direction, double* range) {
    double first = -1e38, last = 1e38;
    for (int a = 0; a < Axes; ++a) {
        const double low = centre[a] - side * 0.5 - origin[a];
        if (std::abs(direction[a]) < double(Math::Utility::ZERO_FLT)) {
            if (low > 0.0 || low < -side) return false;
            continue;
        }
        const double t1 = low / direction[a], t2 = (low + side) / direction[a];
        first = std::max(first, std::min(t1, t2));
        last = std::min(last, std::max(t1, t2));
    }
    if (first > last) return false;
    if (range) range[0] = first, range[1] = last;
    return true;
}

// The deepest node on the way of a point, from "node" with its cell downwards: a leaf, or a node that lacks the child
// in which the point lies. That child's number goes to "child", the node's cell to "cell". With a partner, the walk
// ends where the child doesn't hold the partner as well: then "child" is -1. Each node on the way goes to visit(node).
template <int Axes, class Node, class Visit>
Node* Descend(Node* node, Cell<Axes>& cell, const Math::Algebra::GPointDouble& p,
              const Math::Algebra::GPointDouble* partner, int& child, const Visit& visit) {
    for (;;) {
        visit(node);
        child = cell.ChildAt(p);
        if (!node->IsInternal() || !node->children[child]) return node;
        const Cell<Axes> next = cell.Child(child);
        if (partner && !next.Contains(*partner)) {
            child = -1;
            return node;
        }
        cell = next;
        node = node->children[child];
    }
}

}  // namespace kyl::Partition
