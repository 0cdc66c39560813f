// Selection procedures made on the spot: from callables, and from others.
//
//     SelPrcPnt nearest(p, SelPrcPnt::NoLimit, 0.0);
//     SelectElements isRed([&](const PointInfo& point, SelectedComp*) { return IsRed(point) ? SelProc_CompIn
//                                                                                           : SelProc_CompOut; });
//     CombineSelection nearestRed(isRed, nearest);
//     Select(ConstructVoxOcExplo3D(cloud), nearestRed, nullptr, nullptr, &best, nullptr);
//
// The members are asked in turn, until one rejects; so filters stand before procedures that remember what they took.
// Include SelectWalk.h to run it.
#pragma once

#include <concepts>
#include <functional>
#include <tuple>
#include <utility>

#include "kyl/data/primitive/PointInfo.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

// Tests cells only.
template <class Callable>
struct SelectVoxels : SelectProc3D {
    Callable m_Callable;  // from a VoxOcExplo3D*, see SelectProc3D

    explicit SelectVoxels(Callable callable) : m_Callable(std::move(callable)) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) { return std::invoke(m_Callable, cell); }
};

// Tests elements only: so no cell is selected as a whole.
template <class Callable>
struct SelectElements : SelectProc3D {
    Callable m_Callable;  // with the arguments of one of the two CompSelected

    explicit SelectElements(Callable callable) : m_Callable(std::move(callable)) {}
    SelProc_CompSelectedOutput CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current) requires
        std::invocable<Callable&, const Data::Cloud::PointInfo&, SelectedComp*> {
        return std::invoke(m_Callable, point, current);
    }
    SelProc_CompSelectedOutput CompSelected(void* comp, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current) requires
        std::invocable<Callable&, void*, const Data::Cloud::GCloudSubset*, SelectedComp*> {
        return std::invoke(m_Callable, comp, subset, current);
    }
};

// Selects what all members select. Members are copied, unless their types are given as references.
template <class... Procedures>
struct CombineSelection : SelectProc3D {
    using PointInfo = Data::Cloud::PointInfo;

    std::tuple<Procedures...> m_Members;

    explicit CombineSelection(Procedures... members) : m_Members(std::forward<Procedures>(members)...) {}

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) {
        SelProc_VoxSelectedOutput answer = SelProc_VoxAllIn;
        ForEachMember([&](auto& member) {
            SelProc_VoxSelectedOutput next = SelProc_VoxExplore;
            if constexpr (requires { member.VoxSelected(cell); }) next = member.VoxSelected(cell);
            const bool ends = next == SelProc_VoxStopOut || next == SelProc_VoxAllOut;
            if (ends || next == SelProc_VoxExplore) answer = next;
            return !ends;
        });
        return answer;
    }

    SelProc_CompSelectedOutput CompSelected(const PointInfo& point, SelectedComp* current) {
        return Test(point.Point, point.Subset, &point, current);
    }
    SelProc_CompSelectedOutput CompSelected(void* comp, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current) {
        return Test(comp, subset, nullptr, current);
    }

private:
    template <class F>
    void ForEachMember(const F& goesOn) {
        std::apply([&](auto&... members) { (void)(goesOn(members) && ...); }, m_Members);
    }

    // What the members write into the record counts only when the element is selected in the end.
    SelProc_CompSelectedOutput Test(void* comp, const Data::Cloud::GCloudSubset* subset, const PointInfo* point,
                                    SelectedComp* current) {
        SelectedComp record = current ? *current : SelectedComp();
        SelProc_CompSelectedOutput answer = SelProc_CompIn;
        ForEachMember([&](auto& member) {
            SelProc_CompSelectedOutput next = SelProc_CompIgnore;
            if constexpr (requires { member.CompSelected(*point, &record); }) {
                if (point) next = member.CompSelected(*point, &record);
            } else if constexpr (requires { member.CompSelected(comp, subset, &record); }) {
                next = member.CompSelected(comp, subset, &record);
            }
            if (next != SelProc_CompIgnore) answer = next;
            return answer != SelProc_CompStopOut && answer != SelProc_CompOut;
        });
        if (current && (answer == SelProc_CompStopIn || answer == SelProc_CompIn)) *current = record;
        return answer;
    }
};

}  // namespace kyl::Partition::Selection
