// GCloud::ApplySelectionProcedure, for the sources of selection procedures. Each whose elements are points of clouds
// instantiates it once:
//
//     template int GCloud::ApplySelectionProcedure(SelPrcX&, GCloud*, GCloud*, Thermometer*, AutoCompactOption) const;
//
// What it takes from a procedure, besides its tests:
//
//     int ShouldSelLstBeSmaller(const GPointDouble& lower, const GPointDouble& upper);
//         Whether, in a cloud with these corners, fewer points are selected than rejected: 1 yes, 0 no, -1 unknown.
//     bool IsParallel() const;
//         Whether no answer depends on an earlier one, and none ends the walk. Then all cores work on the cloud. The
//         tests are const.
//
// Both may be missing.
#pragma once

#include <atomic>
#include <concepts>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Data::Cloud {

// For each subset, by storage positions.
using PointBits = std::vector<Collection::QuickTableOfBit>;

// Applies a procedure to an octree, and switches on the bits of the points on one side. Returns what Select would.
struct PointWalk {
    enum Side { Selected, Rejected, Neither };  // Neither: only for the result, and for what the procedure learns

    virtual int Run(const Partition::Octree3D::VoxOcExplo3D& root, Side side, PointBits& bits,
                    General::Thermometer* progress) = 0;

protected:
    ~PointWalk() = default;
};

// Switches on the bits of listed points, which may stand in the list several times.
void MarkPoints(const Partition::Selection::SelectedList& points, PointBits& bits);
void MarkPoints(const Collection::TableClusterOf<Partition::Selection::LightSelectedComp>& points, PointBits& bits);

namespace Details {

using namespace Partition::Selection;  // for the names of answers
using Partition::Octree3D::VoxOctree3D;

// A cell, with what the procedure said about it.
struct JudgedCell {
    VoxOcExplo3D cell;
    int answer;
};

// The parts of a tree for which there are threads enough.
template <class Procedure>
class ParallelWalk final : public PointWalk {
public:
    explicit ParallelWalk(const Procedure& procedure) : m_Procedure(procedure) {}

    int Run(const VoxOcExplo3D& root, Side side, PointBits& bits, Thermometer* progress) override {
        JudgedCell start{root, 0};
        start.answer = m_Procedure.VoxSelected(&start.cell);
        if (start.answer != SelProc_VoxExplore)
            return start.answer == SelProc_VoxAllIn ? SelectResult::RootIn : SelectResult::RootOut;
        if (!root.voxel) return SelectResult::EmptyTree;

        m_Wanted = side == Selected ? SelProc_VoxAllIn : side == Rejected ? SelProc_VoxAllOut : -1;
        m_Bits = bits.data();
        const std::vector<JudgedCell> cells = TakeApart(start);
        std::atomic<unsigned> seen = 0;
        Multithread::TBBHelper::ParallelForEach(
            Multithread::TBBHelper::MakeBlockedRange(cells, 1), [&](const JudgedCell& cell) { seen |= Visit(cell); },
            progress);
        switch (seen) {
            case AnySelected:
                return side == Rejected ? SelectResult::Found : SelectResult::AllIn;
            case AnyRejected:
                return side == Rejected ? SelectResult::NotFound : SelectResult::AllOut;
            default:
                return SelectResult::Undecided;
        }
    }

private:
    enum Seen : unsigned { AnySelected = 1, AnyRejected = 2 };

    template <class F>
    void ForEachChild(const JudgedCell& parent, const F& f) const {
        for (int i = 0; i < 8; ++i) {
            if (!parent.cell.voxel->children[i]) continue;
            JudgedCell child{parent.cell.Child(i), parent.answer};
            if (parent.answer == SelProc_VoxExplore) child.answer = m_Procedure.VoxSelected(&child.cell);
            f(child);
        }
    }

    std::vector<JudgedCell> TakeApart(const JudgedCell& root) const {
        constexpr std::size_t Enough = 2000;  // cells, for all cores to stay busy
        std::vector<JudgedCell> cells{root}, next;
        for (bool goesOn = true; goesOn && cells.size() < Enough; cells.swap(next)) {
            goesOn = false;
            next.clear();
            for (const JudgedCell& cell : cells) {
                const bool isOpen = cell.answer == SelProc_VoxExplore || cell.answer == m_Wanted;
                if (isOpen && cell.cell.voxel->IsInternal()) {
                    goesOn = true;
                    ForEachChild(cell, [&](const JudgedCell& child) { next.push_back(child); });
                } else {
                    next.push_back(cell);
                }
            }
        }
        return cells;
    }

    unsigned Visit(const JudgedCell& cell) const {
        const VoxOctree3D& node = *cell.cell.voxel;
        const bool isDecided = cell.answer != SelProc_VoxExplore;
        const unsigned seen = cell.answer == SelProc_VoxAllIn    ? unsigned(AnySelected)
                              : cell.answer == SelProc_VoxAllOut ? unsigned(AnyRejected)
                                                                 : 0;
        if (isDecided && cell.answer != m_Wanted) return seen;
        if (node.IsInternal()) {
            unsigned below = 0;
            ForEachChild(cell, [&](const JudgedCell& child) { below |= Visit(child); });
            return seen | below;
        }
        return isDecided ? (TakeAll(node.leaf.points), seen) : TakeSome(node.leaf.points);
    }

    void Take(const GCloudSubset* subset, std::uint32_t position) const {
        m_Bits[subset->GetIndexInCloud()].SwitchOnShared(position);
    }

    void TakeAll(const Partition::Octree3D::LeafPoints& points) const {
        const auto positions = points.GetIndices();
        for (std::size_t i = 0; i < positions.size(); ++i) Take(points.GetSubset(i), positions[i]);
    }

    unsigned TakeSome(const Partition::Octree3D::LeafPoints& points) const {
        unsigned seen = 0;
        for (std::size_t i = 0; i < points.size(); ++i) {
            const PointInfo point = points[i];
            int answer;
            if constexpr (requires { m_Procedure.CompSelected(point, nullptr); }) {
                answer = m_Procedure.CompSelected(point, nullptr);
            } else {
                answer = m_Procedure.CompSelected(point.Point, point.Subset, nullptr);
            }
            if (answer == SelProc_CompIn) seen |= AnySelected;
            if (answer == SelProc_CompOut) seen |= AnyRejected;
            if (answer == m_Wanted) Take(point.Subset, point.Index);
        }
        return seen;
    }

    // The wanted answer is the same for cells and for points.
    static_assert(int(SelProc_VoxAllIn) == int(SelProc_CompIn) && int(SelProc_VoxAllOut) == int(SelProc_CompOut));

    const Procedure& m_Procedure;
    int m_Wanted = -1;
    Collection::QuickTableOfBit* m_Bits = nullptr;
};

// For procedures that learn from one element for the next.
template <class Procedure>
class ListingWalk final : public PointWalk {
public:
    explicit ListingWalk(Procedure& procedure) : m_Procedure(procedure) {}

    int Run(const VoxOcExplo3D& root, Side side, PointBits& bits, Thermometer* progress) override {
        SelectedList points;
        const int result = Select(root, m_Procedure, side == Rejected ? nullptr : &points,
                                  side == Rejected ? &points : nullptr, nullptr, progress);
        if (side != Neither) MarkPoints(points, bits);
        return result;
    }

private:
    Procedure& m_Procedure;
};

}  // namespace Details

template <class SelPrc>
int GCloud::ApplySelectionProcedure(SelPrc& procedure, GCloud* selected, GCloud* rejected, Thermometer* progress,
                                    AutoCompactOption option) const {
    int isSelectedSmaller = -1;
    if constexpr (requires(GPointDouble p) { procedure.ShouldSelLstBeSmaller(p, p); }) {
        isSelectedSmaller = procedure.ShouldSelLstBeSmaller(GetLowerPoint(), GetUpperPoint());
    }
    if constexpr (requires { procedure.IsParallel(); }) {
        if (procedure.IsParallel()) {
            Details::ParallelWalk<SelPrc> walk(procedure);
            return Separate(walk, isSelectedSmaller, selected, rejected, progress, option);
        }
    }
    Details::ListingWalk<SelPrc> walk(procedure);
    return Separate(walk, isSelectedSmaller, selected, rejected, progress, option);
}

}  // namespace kyl::Data::Cloud
