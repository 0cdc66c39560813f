// Walks over search trees in the plainest way, to check what they hold.
#pragma once

#include "kyl/partition/Cells.h"

namespace kyl::Testing {

// Calls visit(node, cell) for a node and all below it, parents first and children in their order.
template <class Node, int Axes, class Visit>
void ForEachNode(const Node* node, const Partition::Cell<Axes>& cell, const Visit& visit) {
    if (!node) return;
    visit(*node, cell);
    if (!node->IsInternal()) return;
    for (int i = 0; i < cell.ChildCount; ++i) ForEachNode(node->children[i], cell.Child(i), visit);
}

}  // namespace kyl::Testing
