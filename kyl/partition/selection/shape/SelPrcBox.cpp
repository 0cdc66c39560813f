/*
 * Tests cells and points against boxes parallel to the axes. The single box and the list share
 * JudgeCube, which treats a point as a cube of no size, so cells and points follow the same strict
 * rule at the faces. The cube with a distance works by squared distances instead and ends the walk
 * at the first point near enough. Points are brought to world coordinates before each test.
 */
#include "kyl/partition/selection/shape/SelPrcBox.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

namespace {

// For a box around a centre; with a half side of 0, for the centre itself.
SelProc_VoxSelectedOutput JudgeCube(const GPointDouble& min, const GPointDouble& max, const GPointDouble& centre,
                                    double half) {
    bool isInside = true;
    for (int a = 0; a < 3; ++a) {
        const double low = centre[a] - half, high = centre[a] + half;
        // Touching counts as outside: for a box from 0 to 10, a cube from 10 to 14 is out, one
        // from 0 to 4 is explored, and one from 1 to 5 is wholly in. The negated form also sends a
        // NaN coordinate out.
        if (!(min[a] < high && low < max[a])) return SelProc_VoxAllOut;
        isInside = isInside && min[a] < low && high < max[a];
    }
    return isInside ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

// With a half side of 0 both tests in JudgeCube are the same, so the answer is either all in or
// all out, never explore.
bool IsInBox(const GPointDouble& min, const GPointDouble& max, const GPointDouble& p) {
    return JudgeCube(min, max, p, 0.0) == SelProc_VoxAllIn;
}

}  // namespace

SelProc_VoxSelectedOutput SelPrcBox::VoxSelected(VoxOcExplo3D* cell) const {
    return JudgeCube(m_Min, m_Max, cell->centre, cell->size * 0.5);
}

SelProc_CompSelectedOutput SelPrcBox::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) const {
    return IsInBox(m_Min, m_Max, WorldPoint(point, subset)) ? SelProc_CompIn : SelProc_CompOut;
}

SelProc_VoxSelectedOutput SelPrcBBoxList::VoxSelected(VoxOcExplo3D* cell) const {
    auto answer = SelProc_VoxAllOut;
    for (std::size_t i = 0; i < m_Mins->size() && answer != SelProc_VoxAllIn; ++i) {
        const auto next = JudgeCube(*m_Mins->GetElm(i), *m_Maxs->GetElm(i), cell->centre, cell->size * 0.5);
        // A later miss must not undo an earlier overlap. A cell covered only by several boxes
        // together stays at explore, and its points are then judged singly.
        if (next != SelProc_VoxAllOut) answer = next;
    }
    return answer;
}

SelProc_CompSelectedOutput SelPrcBBoxList::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) const {
    const GPointDouble p = WorldPoint(point, subset);
    for (std::size_t i = 0; i < m_Mins->size(); ++i) {
        // Returning at the first hit gives a point in overlapping boxes only once.
        if (IsInBox(*m_Mins->GetElm(i), *m_Maxs->GetElm(i), p)) return SelProc_CompIn;
    }
    return SelProc_CompOut;
}

SelProc_VoxSelectedOutput SelPrcCube2::VoxSelected(VoxOcExplo3D* cell) const {
    // For a cell of half side 1 and a cube of half side 2 whose centres are 5 apart along x, the
    // grown cube has 3, and 5 - 3 = 2 is the gap between them.
    const double half = cell->size * 0.5;
    // Between two cubes: as from a centre to a cube that has grown by the other one.
    return SquareDistPtCube(cell->centre, m_HalfSize + half, m_Center) > m_SqDistance ? SelProc_VoxAllOut
                                                                                      : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcCube2::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) const {
    const bool isNear = SquareDistPtCube(WorldPoint(point, subset), m_HalfSize, m_Center) <= m_SqDistance;
    return isNear ? SelProc_CompStopIn : SelProc_CompOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcBox&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcBBoxList&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcCube2&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcBox&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcBBoxList&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}  // namespace kyl::Data::Cloud
