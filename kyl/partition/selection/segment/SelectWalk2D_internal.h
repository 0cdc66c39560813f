// The walk behind Select2D.h, for the sources of selection procedures. Each of them instantiates it once:
//
//     template int Select(const VoxOcExplo2D&, SelPrcX&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
#pragma once

#include <cstdint>
#include <new>
#include <queue>

#include "kyl/partition/Cells.h"
#include "kyl/partition/selection/segment/Select2D.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/platform/Exception.h"

namespace kyl::Partition::Selection {
namespace Details {

using Octree2D::VoxOctree2D;

// Calls visit(element) for the elements of a leaf, from the last one on. Ends when visit returns something else than 0,
// and returns that. An element that can't be visited leaves the table.
template <class Visit>
int ForEachComp(VoxOctree2D& leaf, const Visit& visit) {
    // A leaf of this kind holds its element directly, and it may be null; other leaves have a
    // table. The loop count is thus 0 or 1, or the size of the table.
    const bool isSingle = leaf.kind == VoxOctree2D::OneElement;
    // Runs backwards because an element may be removed on the way: if number 3 of 5 goes, 2, 1 and
    // 0 are still to come under their old numbers.
    for (std::uint32_t i = isSingle ? leaf.element != nullptr : leaf.table.size(); i-- > 0;) {
        try {
            if (const int end = visit(isSingle ? leaf.element : leaf.table[i])) return end;
        } catch (const Exception::CriticalException&) {
            throw;
        } catch (const std::bad_alloc&) {
            throw;
        } catch (...) {
            // This changes the tree during a search. A single element that throws stays in its
            // leaf.
            if (!isSingle) leaf.table.RemoveElm(i, 0);
        }
    }
    return 0;
}

// The record is null for the elements of a cell that was judged as a whole.
template <class Procedure>
void AddCompInList(Procedure& procedure, void* comp, SelectedComp* current, WhichList which, SelectedList& list) {
    if constexpr (requires { &Procedure::AddInListComp; }) {
        procedure.AddInListComp(comp, nullptr, current, which, list);
    } else {
        // After a rejection the record may still describe an element selected earlier. It is
        // copied only if it belongs to this one; otherwise the list gets a new record with just
        // the element.
        list.New(current && current->m_Comp == comp ? *current : SelectedComp{.m_Comp = comp});
    }
}

// Lists a whole branch without asking CompSelected, so there are no scores to hand on.
template <class Procedure>
void AddAllCompsInList(Procedure& procedure, const VoxOctree2D& node, WhichList which, SelectedList& list) {
    if (node.IsInternal()) {
        for (const VoxOctree2D* const child : node.children)
            if (child) AddAllCompsInList(procedure, *child, which, list);
    } else if (node.kind == VoxOctree2D::OneElement) {
        if (node.element) AddCompInList(procedure, node.element, nullptr, which, list);
    } else {
        for (std::uint32_t i = 0; i < node.table.size(); ++i)
            AddCompInList(procedure, node.table[i], nullptr, which, list);
    }
}

struct Candidate2D {
    VoxOcExplo2D cell;
    std::uint64_t number;  // of later ones it is higher

    // A priority queue takes out its greatest element, so the order is turned round: the lowest
    // level comes first, then the smaller cell, then the one pushed last. Of levels 4 and 1, the 1
    // is opened first; at equal levels, size 2 goes before size 4. Small cells lead sooner to a
    // leaf, and so to a record that rules out others.
    bool operator<(const Candidate2D& other) const {  // comes after the other one
        if (cell.level != other.cell.level) return cell.level > other.cell.level;
        if (cell.size != other.cell.size) return cell.size > other.cell.size;
        return number < other.number;
    }
};

}  // namespace Details

// Opens cells in the order of their level. The root is judged first, and an answer other than
// explore is returned as it is, with the lists untouched. After that, a cell enters the queue only
// when VoxSelected wants it explored.
template <class Procedure>
int Select(const VoxOcExplo2D& start, Procedure& procedure, SelectedList* selected, SelectedList* rejected,
           SelectedComp* best, Thermometer* thermometer) {
    using namespace Details;
    // A copy, because VoxSelected may write the level of the cell.
    VoxOcExplo2D root = start;
    if (!root.voxel) return SelectResult::EmptyTree;
    if (const int answer = procedure.VoxSelected(&root); answer != SelProc_VoxExplore) return answer;

    std::priority_queue<Candidate2D> cells;
    std::uint64_t count = 0;
    cells.push({root, count++});
    SelectedComp current;
    bool anySelected = false, anyRejected = false;
    // Returns 0 to go on, or the answer that ends the walk. An element that stops the walk reaches
    // the best record if it is in, but not the lists.
    const auto judge = [&](void* comp) -> int {
        switch (const int answer = procedure.CompSelected(comp, &current)) {
            case SelProc_CompStopIn:
                if (best) *best = current;
                return answer;
            case SelProc_CompStopOut:
                return answer;
            case SelProc_CompIn:
                anySelected = true;
                if (best) *best = current;
                if (selected) AddCompInList(procedure, comp, &current, ToSelected, *selected);
                return 0;
            // An element turned away because of its search mark comes here too and counts as
            // rejected.
            default:
                anyRejected = true;
                if (rejected) AddCompInList(procedure, comp, &current, ToRejected, *rejected);
                return 0;
        }
    };

    WalkProgress progress(thermometer);
    for (; !cells.empty(); progress.Advance()) {
        const VoxOcExplo2D cell = cells.top().cell;
        cells.pop();
        // The top has the lowest level of those left. With a record of 4.0, a cell at 4.5 ends the
        // walk, while one at 4.0 is still opened. A list of selected elements needs them all, so
        // then there is no such end.
        if (!selected && cell.level > current.m_Score) break;  // nor can those after it hold anything better
        if (!cell.voxel->IsInternal()) {
            if (const int end = ForEachComp(*cell.voxel, judge)) return end;
            continue;
        }
        // The centres of the children lie a quarter of the edge from that of the parent: for size
        // 8 they are 2 away in x and y, and the children have size 4.
        const Cell<2> place{cell.centre, cell.size / 4};
        for (int i = 0; i < 4; ++i) {
            VoxOctree2D* const node = cell.voxel->children[i];
            if (!node) continue;
            // The level starts at 0. A procedure that doesn't write it leaves its cells at the
            // front, and no score of 0 or more cuts them off.
            VoxOcExplo2D child{cell.size / 2, 0.0, place.Child(i).Centre, node};
            switch (const int answer = procedure.VoxSelected(&child)) {
                case SelProc_VoxExplore:
                    cells.push({child, count++});
                    break;
                case SelProc_VoxStopIn:
                case SelProc_VoxStopOut:
                    return answer;
                case SelProc_VoxAllIn:
                    // A branch taken as a whole gives no record, so best stays as it was.
                    anySelected = true;
                    if (selected) AddAllCompsInList(procedure, *node, ToSelected, *selected);
                    break;
                case SelProc_VoxAllOut:
                    anyRejected = true;
                    if (rejected) AddAllCompsInList(procedure, *node, ToRejected, *rejected);
                    break;
            }
        }
    }
    // The answer depends on the outputs asked for. Selected and rejected elements together count
    // as found only with a best record. AllIn and AllOut need the list of selected ones, as
    // without it the walk may have ended early.
    if (anySelected && anyRejected) return best ? SelectResult::Found : SelectResult::Undecided;
    if (anySelected) return selected ? SelectResult::AllIn : SelectResult::Found;
    if (anyRejected) return selected ? SelectResult::AllOut : SelectResult::NotFound;
    // Reached when nothing was judged, as with leaves that hold no element.
    return SelectResult::Undecided;
}

}  // namespace kyl::Partition::Selection
