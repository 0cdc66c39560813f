// The lower or the upper corner of the box around a cloud, from few of its points. The walk selects nothing; the corner
// stands in m_Corner afterwards. It only ever moves outwards from the start, also in further walks.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

template <int Sign>  // -1 looks for the lower corner, 1 for the upper one
struct SelExtremePnt : SelectProc3D {
    GPointDouble m_Corner;

    explicit SelExtremePnt(const GPointDouble& start) : m_Corner(start) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*);

private:
    void Reach(const GPointDouble& p);
};

using SelLowerPnt = SelExtremePnt<-1>;
using SelUpperPnt = SelExtremePnt<1>;

}  // namespace kyl::Partition::Selection
