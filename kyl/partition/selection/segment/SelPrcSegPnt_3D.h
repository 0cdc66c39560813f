// The segment of a grid in space that lies nearest to a point.
//
//     SelPrcSegPnt_3D nearest(p);
//     SelectedComp best;
//     if (Select(grid.GetRootCell(), nearest, nullptr, nullptr, &best, nullptr) == 1)
//         Use(*static_cast<Segment3D*>(best.m_Comp), best.m_Score);  // and its squared distance
//
// Several threads may search one grid, each with a procedure of its own.
#pragma once

#include <cstdint>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcSegPnt_3D : SelectProc3D {
    static constexpr int ElementTable = 0;

    GPointDouble m_Point;
    double m_SqDist;  // of the nearest segment so far; lower it before a search to look only that far
    std::uint32_t m_SearchNum;

    explicit SelPrcSegPnt_3D(const GPointDouble& point) { Init(point); }
    void Init(const GPointDouble& point);  // for a search around another point
    void ResetResearch();                  // for another search around the same one

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* segment, const Data::Cloud::GCloudSubset*, SelectedComp* current);
};

}  // namespace kyl::Partition::Selection
