// Selections in quadtrees over the xy plane: of mesh vertices, or of segments. They work as those in octrees, see
// Select.h, where the answers and results are told.
//
//     SelPrcVtx2D nearest(p, 0.0, tree.matrix.get(), false);
//     SelectedComp best;
//     Select(tree, nearest, nullptr, nullptr, &best, nullptr);
//
// A procedure is a class derived from SelectProc2D with these members. The first may write the cell's level, which is
// its score here.
//
//     SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo2D* cell);
//     SelProc_CompSelectedOutput CompSelected(void* comp, SelectedComp* current);
//
// With a member AddInListComp, as SelPrcSegCnt_2D has it, a procedure fills the lists itself.
//
// The source of a procedure includes SelectWalk2D_internal.h and instantiates Select for it.
#pragma once

#include "kyl/partition/segment/VoxOctree2D.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

using Octree2D::VoxOcExplo2D;

struct SelectProc2D : SelectProc {};

// "best" gets the current record whenever an element is selected. Without a list "selected", the walk ends when no
// cell can beat that record. An element whose test throws is taken out of its leaf, and the walk goes on; only critical
// exceptions, such as a lack of memory, end it.
template <class Procedure>
int Select(const VoxOcExplo2D& start, Procedure& procedure, SelectedList* selected, SelectedList* rejected,
           SelectedComp* best, General::Thermometer* thermometer);

}  // namespace kyl::Partition::Selection
