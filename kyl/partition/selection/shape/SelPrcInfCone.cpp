// A cone holds a cell when it holds its lowest and most distant corner, and misses it when it misses the highest and
// nearest place of it.
#include "kyl/partition/selection/shape/SelPrcInfCone.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

namespace {

// Height times factor is the radius of the cone there. With height 4 and factor 0.5, it is 2: a
// distance of 1.5 is inside, as 4 > 2.25, and 2 is not. The height needs its own test, because
// squaring loses the sign and would add a mirrored cone below the apex.
bool IsInside(double height, double squareDistance, double factor) {
    return !(height < 0.0) && height * factor * height * factor > squareDistance;
}

// The same place at the height of the cell's centre: only distances across the axis remain.
GPointDouble AtHeightOf(const VoxOcExplo3D& cell, const GPointDouble& p) { return {p.x, p.y, cell.centre.z}; }

// Gives 0 when the vertical line through the point passes through the cell.
double SquareDistanceAcross(const GPointDouble& p, const VoxOcExplo3D& cell) {
    return SquareDistPtCube(AtHeightOf(cell, p), cell.size * 0.5, cell.centre);
}

}  // namespace

bool SelPrcInfCone::IsInsideCone(const GPointDouble& p, const GPointDouble& apex, double factor) {
    const double x = p.x - apex.x, y = p.y - apex.y;
    return IsInside(p.z - apex.z, x * x + y * y, factor);
}

// The first term is the height at which the cone is as wide as the point is far from the axis.
// With factor 0.5, a point 5 from the axis and 5 over the apex gives 10 - 5 = 5.
double SelPrcInfCone::GetProjDist(const GPointDouble& p, const GPointDouble& apex, double factor) {
    return std::hypot(p.x - apex.x, p.y - apex.y) / factor - (p.z - apex.z);
}

SelProc_VoxSelectedOutput SelPrcInfCone::VoxSelected(VoxOcExplo3D* cell) const {
    const double half = cell->size * 0.5, height = cell->centre.z - m_Apex.z;
    // The cone is widest at the top of the cell, so if even the nearest place there is outside,
    // all of the cell is.
    if (!IsInside(height + half, SquareDistanceAcross(m_Apex, *cell), m_Factor)) return SelProc_VoxAllOut;
    // The far corner is also half a side away in height, and that share is taken off to leave the
    // distance across. For a cell of size 2 centred on the axis, 3 - 1 = 2. If its centre is 5
    // over the apex and the factor is 1, the bottom is at 4, and 16 > 2 takes it whole.
    const double farthest = SquareDistPtFarCorner(AtHeightOf(*cell, m_Apex), half, cell->centre) - half * half;
    return IsInside(height - half, farthest, m_Factor) ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcInfCone::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) const {
    return IsInsideCone(WorldPoint(point, subset), m_Apex, m_Factor) ? SelProc_CompIn : SelProc_CompOut;
}

// Here the points of the cell are the apexes. The lowest and nearest place of the cell gives the
// widest cone at the tested place, so if that one misses it, all others do. A hit only proves that
// a point may fit, hence never a whole cell.
SelProc_VoxSelectedOutput SelPrcInfCones::VoxSelected(VoxOcExplo3D* cell) const {
    const double lowest = cell->centre.z - cell->size * 0.5;
    return IsInside(m_Point.z - lowest, SquareDistanceAcross(m_Point, *cell), m_Factor) ? SelProc_VoxExplore
                                                                                        : SelProc_VoxAllOut;
}

// The arguments are swapped against SelPrcInfCone: the cloud's point is the apex, and the fixed
// place is tested. One hit answers the question, so the walk stops there.
SelProc_CompSelectedOutput SelPrcInfCones::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) const {
    return SelPrcInfCone::IsInsideCone(m_Point, WorldPoint(point, subset), m_Factor) ? SelProc_CompStopIn
                                                                                     : SelProc_CompOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcInfCone&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcInfCones&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
