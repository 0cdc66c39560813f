// The walk behind Select.h, for the sources of selection procedures. Each of them instantiates it once:
//
//     template int Select(Span<VoxOcExplo3D>, SelPrcX&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <optional>
#include <vector>

#include "kyl/data/primitive/PointInfo.h"
#include "kyl/Fwd.h"
#include "kyl/partition/selection/Select.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Partition::Selection {

using Collection::Span;
using Data::Cloud::GCloudSubset;

namespace Details {

using Octree3D::VoxOctree3D;

// The cells to be examined. The one with the smallest score comes first; among equals the smallest, then the latest.
// As long as no cell has a score, that is a plain stack; then it is a heap.
class SortedCandidateList {
public:
    // Reserving at once matters: a monotonic buffer doesn't reuse what a growing vector gives
    // back, so growth by steps would use up m_Buffer early. Beyond 150 waiting cells the vectors
    // grow as usual, if need be from the default memory resource.
    SortedCandidateList() {
        m_Cells.reserve(InPlace);
        m_Order.reserve(InPlace);
        m_Unused.reserve(InPlace);
    }

    bool empty() const { return m_Order.empty(); }
    void Insert(const VoxOcExplo3D& cell) {
        // The first score other than 0 turns the stack into a heap for good. The entries so far
        // stand in order of insertion, which needn't be heap order once sizes count, hence
        // make_heap before the new one is pushed.
        if (m_AllScoresZero && !(cell.score == 0.0)) {
            m_AllScoresZero = false;
            std::make_heap(m_Order.begin(), m_Order.end(), Later{m_Cells.data()});
        }
        // Places given back by RemoveFirst are used again, so m_Cells grows only to the largest
        // number of cells that ever waited at once.
        std::uint32_t place = std::uint32_t(m_Cells.size());
        if (m_Unused.empty()) {
            m_Cells.push_back(cell);
        } else {
            place = m_Unused.back();
            m_Unused.pop_back();
            m_Cells[place] = cell;
        }
        m_Order.push_back({cell.score, place, m_Inserted++});
        if (!m_AllScoresZero) std::push_heap(m_Order.begin(), m_Order.end(), Later{m_Cells.data()});
    }
    // The list must not be empty. In both modes the wanted entry ends up at the back: a stack has
    // it there, and pop_heap moves it there. The place is already free when the cell is copied
    // out, but nothing overwrites it before the next Insert.
    VoxOcExplo3D RemoveFirst() {
        if (!m_AllScoresZero) std::pop_heap(m_Order.begin(), m_Order.end(), Later{m_Cells.data()});
        const std::uint32_t place = m_Order.back().place;
        m_Order.pop_back();
        m_Unused.push_back(place);
        return m_Cells[place];
    }

private:
    // What the heap moves about, instead of whole cells. The score is a copy, so that most
    // comparisons needn't look into m_Cells.
    struct Candidate {
        double score;
        std::uint32_t place;  // in m_Cells
        std::uint32_t number;
    };
    struct Later {
        const VoxOcExplo3D* cells;
        // True if a is to come after b. The standard heaps keep the greatest on top, so "greater"
        // here means later: of scores 2 and 5, the 5 is later and the 2 comes out first. At equal
        // score and size the lower number is later, which keeps the walk depth first.
        bool operator()(const Candidate& a, const Candidate& b) const {
            if (a.score != b.score) return a.score > b.score;
            const double sizeOfA = cells[a.place].size, sizeOfB = cells[b.place].size;
            return sizeOfA != sizeOfB ? sizeOfA > sizeOfB : a.number < b.number;
        }
    };

    static constexpr std::size_t InPlace = 150;  // most walks need no memory beyond these
    alignas(16) std::byte m_Buffer[InPlace * (sizeof(VoxOcExplo3D) + sizeof(Candidate) + 8)];
    // Must stand before the vectors, which take their memory from it and so have to be destroyed
    // first.
    std::pmr::monotonic_buffer_resource m_Memory{m_Buffer, sizeof m_Buffer};
    std::pmr::vector<VoxOcExplo3D> m_Cells{&m_Memory};
    std::pmr::vector<Candidate> m_Order{&m_Memory};
    std::pmr::vector<std::uint32_t> m_Unused{&m_Memory};  // places
    std::uint32_t m_Inserted = 0;
    bool m_AllScoresZero = true;
};

enum WhichList : int { ToSelected = 0, ToRejected = 1 };  // for procedures that fill the lists themselves

// What a walk carries from leaf to leaf. Procedures write to m_Current only; m_Best merely tells
// during the walk whether the caller wants one element, and Select fills it at the end. The two
// flags decide the result when no test ends the walk.
struct WalkState {
    SelectedList* m_SelectedList;
    SelectedList* m_RejectedList;
    SelectedComp* m_Best;
    SelectedComp m_Current;
    bool m_AnySelected = false;
    bool m_AnyRejected = false;
};

// The position on the thermometer: nobody knows how many cells will come. Each thousand of them takes a tenth of what
// is left.
class WalkProgress {
public:
    explicit WalkProgress(Thermometer* thermometer)
        : m_Thermometer(thermometer),
          m_Progress(thermometer, 1.0),
          m_End(thermometer ? thermometer->GetMaximum() : 1) {}
    // With a maximum of 100, the first call sets the target to 10 and the step to 0.01. After a
    // thousand cells the target becomes 19 and the step 0.009, and so on, so the position creeps
    // up to the maximum without passing it.
    void Advance() {
        if (!m_Thermometer) return;
        if (m_Position >= m_Target) {
            m_Target += (m_End - m_Position) * 0.1;
            m_Step = (m_Target - m_Position) / 1000;
        }
        m_Position += m_Step;
        m_Progress.Progress(m_Position, ProgressMode::Position);
    }

private:
    Thermometer* m_Thermometer;
    General::ThermProgress m_Progress;
    double m_End, m_Position = 0.0, m_Target = 0.0, m_Step = 0.0;
};

template <class Procedure>
constexpr int ElementTable() {
    if constexpr (requires { Procedure::ElementTable; }) return Procedure::ElementTable;
    return 1;
}

// Calls visit(comp, subset, point) for the elements of a leaf; the point is null for elements that aren't points of a
// cloud. Backwards from the last one, or forwards. Ends when visit returns something else than 0, and returns that.
template <class Procedure, class Visit>
int ForEachComp(const VoxOctree3D& leaf, bool backwards, const Visit& visit) {
    const auto forEach = [&](const auto& table, const auto& visitEntry) {
        const std::uint32_t count = table.size();
        for (std::uint32_t n = 0; n < count; ++n) {
            const std::uint32_t i = backwards ? count - 1 - n : n;
            // The count was taken before the first visit, so each index is checked against the
            // present size. Entries that a visit appends aren't met.
            if (i >= table.size()) continue;  // a test may take elements out
            if (const int result = visitEntry(table[i])) return result;
        }
        return 0;
    };
    // Null entries are passed over without a visit. An internal node has no elements of its own
    // and gives 0; ForEachCompBelow descends instead.
    switch (leaf.kind) {
        case Octree3D::VoxelType::TwoTables:
            return forEach(leaf.tables[ElementTable<Procedure>()],
                           [&](void* comp) { return comp ? visit(comp, nullptr, nullptr) : 0; });
        case Octree3D::VoxelType::PointTable:
            return forEach(leaf.leaf.points, [&](const PointInfo& point) {
                return point.Point ? visit(static_cast<void*>(point.Point), point.Subset, &point) : 0;
            });
        case Octree3D::VoxelType::OneElement:
            return leaf.element ? visit(leaf.element, nullptr, nullptr) : 0;
        case Octree3D::VoxelType::Internal:
            break;
    }
    return 0;
}

// Calls visit(leaf, comp, subset) for the elements of all leaves below a node.
template <class Procedure, class Visit>
void ForEachCompBelow(const VoxOctree3D& node, const Visit& visit) {
    if (node.IsInternal()) {
        for (const VoxOctree3D* const child : node.children)
            if (child) ForEachCompBelow<Procedure>(*child, visit);
        return;
    }
    ForEachComp<Procedure>(node, false, [&](void* comp, const GCloudSubset* subset, const PointInfo*) {
        visit(node, comp, subset);
        return 0;
    });
}

// These elements were never tested one by one, so their records keep the default score, the
// largest double.
template <class Procedure>
void AddAllCompsInList(const VoxOctree3D& node, SelectedList& list) {
    ForEachCompBelow<Procedure>(node, [&](const VoxOctree3D&, void* comp, const GCloudSubset* subset) {
        list.New(SelectedComp{.m_Comp = comp, .m_Subset = subset});
    });
}

// A procedure may fill the lists itself, as SelectProcTri does.
template <class Procedure>
void AddCellInList(Procedure& procedure, const VoxOctree3D& node, WhichList which, SelectedList* list) {
    if (!list) return;
    if constexpr (requires { Procedure::AddInListVox(procedure, node, which, *list); }) {
        Procedure::AddInListVox(procedure, node, which, *list);
    } else {
        AddAllCompsInList<Procedure>(node, *list);
    }
}

// 0 to go on, or the SelectResult that ends the walk.
template <class Procedure>
int SelectCompsInLeaf(const VoxOcExplo3D& cell, Procedure& procedure, WalkState& state) {
    if constexpr (requires { procedure.SelectFromCrowd(cell, &state.m_Current); }) {
        // One answer for a whole leaf can't tell which elements were in or out, so this way is
        // open only when the caller wants neither list.
        if (procedure.IsCrowd(*cell.voxel) && !state.m_SelectedList && !state.m_RejectedList) {
            const SelProc_CompSelectedOutput answer = procedure.SelectFromCrowd(cell, &state.m_Current);
            state.m_AnySelected |= answer == SelProc_CompIn;
            // Set even if an element was taken, as the others of the leaf lost against it. A walk
            // that finds nothing then ends with NotFound instead of Undecided.
            state.m_AnyRejected = true;
            return answer == SelProc_CompStopIn ? SelectResult::Found : 0;
        }
    }
    // Asks the procedure about one element and books the answer. If it has both forms of
    // CompSelected, points of clouds go to the one with PointInfo and everything else to the
    // other. With only the PointInfo form, other elements are ignored.
    const auto visit = [&](void* comp, const GCloudSubset* subset, const PointInfo* point) -> int {
        int answer = SelProc_CompIgnore;
        constexpr bool takesPoints = requires { procedure.CompSelected(*point, &state.m_Current); };
        if constexpr (takesPoints) {
            if (point) answer = procedure.CompSelected(*point, &state.m_Current);
        }
        if constexpr (requires { procedure.CompSelected(comp, subset, &state.m_Current); }) {
            if (!takesPoints || !point) answer = procedure.CompSelected(comp, subset, &state.m_Current);
        }
        const auto addTo = [&](WhichList which) {
            SelectedList* const list = which == ToSelected ? state.m_SelectedList : state.m_RejectedList;
            if (!list) return;
            if constexpr (requires { &Procedure::AddInListComp; }) {
                procedure.AddInListComp(comp, subset, &state.m_Current, which, *list);
            } else {
                // The current record describes this element only if the procedure has just written
                // it, or did so when it met the element in another leaf. Then its score goes into
                // the list; otherwise the default score does.
                const bool isCurrent = state.m_Current.m_Comp == comp;
                list->New(isCurrent ? state.m_Current : SelectedComp{.m_Comp = comp, .m_Subset = subset});
            }
        };
        switch (answer) {
            case SelProc_CompStopIn:
                addTo(ToSelected);
                return SelectResult::Found;
            case SelProc_CompStopOut:
                // Select copies this record to "best", so the caller sees a null m_Comp even if
                // something was found before.
                state.m_Current = {};
                return SelectResult::NotFound;
            case SelProc_CompIn:
                state.m_AnySelected = true;
                addTo(ToSelected);
                return 0;
            case SelProc_CompOut:
                state.m_AnyRejected = true;
                addTo(ToRejected);
                return 0;
            default:
                return 0;
        }
    };
    if constexpr (requires { procedure.FindInCrowd(cell); }) {
        // FindInCrowd gives the indices worth a visit, or nothing if each element has to be asked.
        // With a list of rejected elements it isn't called, since those it leaves out would be
        // missing there.
        if (const auto found = state.m_RejectedList ? std::nullopt : procedure.FindInCrowd(cell)) {
            state.m_AnyRejected = true;
            for (const std::uint32_t i : *found)
                if (const int result = visit(cell.voxel->tables[ElementTable<Procedure>()][i], nullptr, nullptr))
                    return result;
            return 0;
        }
    }
    return ForEachComp<Procedure>(*cell.voxel, true, visit);
}

// A node touches two lines of the cache.
inline void Prefetch(const VoxOctree3D* node) {
    __builtin_prefetch(node);
    __builtin_prefetch(reinterpret_cast<const char*>(node) + 64);
}

template <class Procedure>
int WalkCells(SortedCandidateList& cells, Procedure& procedure, WalkState& state, WalkProgress progress) {
    while (!cells.empty()) {
        VoxOcExplo3D cell = cells.RemoveFirst();
        // No later cell has a smaller score, so this ends the walk rather than skipping one cell.
        // Equal scores are still opened. The current score starts at the largest double, so
        // nothing is cut off before the first find. The flags below then give the result.
        if (state.m_Best && cell.score > state.m_Current.m_Score) break;
        // Only a start cell can lack its node, as null children are never inserted.
        if (!cell.voxel) return SelectResult::EmptyTree;
        if (!cell.voxel->IsInternal()) {
            int end;
            // Such a procedure gets neither the lists nor the current record, so it has to keep
            // what it finds itself. A leaf that doesn't end the walk leaves both flags as they
            // are.
            if constexpr (requires { procedure.SelectPointsInVoxel(&cell); }) {
                end = procedure.SelectPointsInVoxel(&cell);
            } else {
                end = SelectCompsInLeaf(cell, procedure, state);
            }
            if (end) return end;
            progress.Advance();
            continue;
        }
        // Fetches all children at once, so that the later ones arrive while the first are tested.
        // Null ones may be among them, since a prefetch doesn't fault.
        for (const VoxOctree3D* const child : cell.voxel->children) Prefetch(child);
        const double quarter = cell.size * 0.25;
        // Bit 4 of i stands for x, 2 for y and 1 for z, and this must match the order in which the
        // tree stores its children. In a cell of side 8 around 0, child 5 has its centre at (2,
        // -2, 2) and side 4.
        for (int i = 0; i < 8; ++i) {
            VoxOctree3D* const node = cell.voxel->children[i];
            if (!node) continue;
            VoxOcExplo3D child;
            child.Initialize(
                node, false,
                {cell.centre.x + (i & 4 ? quarter : -quarter), cell.centre.y + (i & 2 ? quarter : -quarter),
                 cell.centre.z + (i & 1 ? quarter : -quarter)},
                cell.size * 0.5);
            switch (const int answer = procedure.VoxSelected(&child)) {
                case SelProc_VoxExplore:
                    // What is found only gets better, so cells that can't beat it now never will.
                    if (!state.m_Best || !(child.score > state.m_Current.m_Score)) cells.Insert(child);
                    break;
                // These two have the values of Found and NotFound, so the answer is the result.
                // Unlike SelProc_CompStopOut, a stop here leaves the current record alone, and
                // "best" gets what was found so far.
                case SelProc_VoxStopIn:
                case SelProc_VoxStopOut:
                    return answer;
                // The elements go into the list untested and don't reach the current record, so a
                // procedure that looks for the best one has to explore such cells instead.
                case SelProc_VoxAllIn:
                    state.m_AnySelected = true;
                    AddCellInList(procedure, *node, ToSelected, state.m_SelectedList);
                    break;
                case SelProc_VoxAllOut:
                    state.m_AnyRejected = true;
                    AddCellInList(procedure, *node, ToRejected, state.m_RejectedList);
                    break;
            }
        }
        progress.Advance();
    }
    // Reached when the cells ran out or none could do better. If some elements are in and some
    // out, a caller without "best" gets Undecided, for which HasFound is false, and has to look
    // into the lists.
    if (state.m_AnySelected && state.m_AnyRejected) return state.m_Best ? SelectResult::Found : SelectResult::Undecided;
    if (state.m_AnySelected) return state.m_SelectedList ? SelectResult::AllIn : SelectResult::Found;
    if (state.m_AnyRejected) return state.m_SelectedList ? SelectResult::AllOut : SelectResult::NotFound;
    return SelectResult::Undecided;
}

}  // namespace Details

template <class Procedure>
int Select(Span<VoxOcExplo3D> starts, Procedure& procedure, SelectedList* selected, SelectedList* rejected,
           SelectedComp* best, Thermometer* thermometer) {
    Details::SortedCandidateList cells;
    bool isAnyAllIn = false;
    for (VoxOcExplo3D& start : starts) {
        // The procedure may write a score into the caller's own cell, and Insert then sorts by it.
        const int answer = procedure.VoxSelected(&start);
        if (answer == SelProc_VoxStopIn || answer == SelProc_VoxStopOut) return answer;
        if (answer == SelProc_VoxExplore) cells.Insert(start);
        isAnyAllIn |= answer == SelProc_VoxAllIn;
    }
    // An empty span also ends here, as RootOut.
    if (cells.empty()) return isAnyAllIn ? SelectResult::RootIn : SelectResult::RootOut;

    Details::WalkState state{.m_SelectedList = selected, .m_RejectedList = rejected, .m_Best = best, .m_Current = {}};
    const int result = Details::WalkCells(cells, procedure, state, Details::WalkProgress(thermometer));
    // Overwrites whatever "best" held, even if nothing was found. The walk starts from an empty
    // record, so a score that the caller put there doesn't limit the search.
    if (best) *best = state.m_Current;
    return result;
}

}  // namespace kyl::Partition::Selection
