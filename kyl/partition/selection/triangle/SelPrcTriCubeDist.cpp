/*
 * Tells whether a selected triangle lies near a cube, by walking only those cells whose
 * surrounding sphere touches one around the cube, and stopping at the first selected triangle.
 */
#include "kyl/partition/selection/triangle/SelPrcTriCubeDist.h"

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

SelPrcTriCubeDist::SelPrcTriCubeDist(double size, const Math::Algebra::GPointDouble& center, double distance)
    : m_Center(center), m_Reach(size * HalfDiagonal + distance) {}

SelProc_VoxSelectedOutput SelPrcTriCubeDist::VoxSelected(VoxOcExplo3D* cell) const {
    // Two spheres touch when their centres are no farther apart than both radii together, so cells
    // are kept rather too often than too seldom.
    const double reach = m_Reach + cell->size * HalfDiagonal;
    return (m_Center - cell->centre).SquareLength() > reach * reach ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcTriCubeDist::CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) const {
    // A triangle met again in another cell gives the same answer, so no search number is needed.
    return static_cast<Data::Primitive::Triangle*>(triangle)->IsSelected() ? SelProc_CompStopIn : SelProc_CompOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriCubeDist&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
