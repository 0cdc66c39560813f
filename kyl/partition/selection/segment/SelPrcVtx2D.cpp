/*
 * Finds the nearest vertex by distances in the plane of the tree. The point is projected once, in
 * the constructor, and a vertex when it is tested, both by Projected, so they are compared in the
 * same frame. m_SqDist shrinks with each selected vertex and rules out cells.
 */
#include "kyl/partition/selection/segment/SelPrcVtx2D.h"

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/selection/segment/SelectWalk2D_internal.h"

namespace kyl::Partition::Selection {

SelPrcVtx2D::SelPrcVtx2D(const GPointDouble& point, double, const Math::Algebra::Matrix3x3* proj, bool stopAtFirst)
    : m_Point(point), m_Proj(proj), m_StopAtFirst(stopAtFirst) {
    m_ProjPoint = Projected(point);
}

// Without a matrix the height stays in the result, which does no harm, since the distances are
// taken from x and y.
GPointDouble SelPrcVtx2D::Projected(const GPointDouble& p) const {
    if (!m_Proj) return p;
    const GPointDouble q = *m_Proj * p;
    return {q.x, q.y, 0.0};
}

SelProc_VoxSelectedOutput SelPrcVtx2D::VoxSelected(VoxOcExplo2D* cell) const {
    cell->level = Math::Distance::SquareDistPtSquare(m_ProjPoint, cell->size * 0.5, cell->centre);
    // A cell whose nearest possible distance only equals the best one can't improve it.
    return cell->level >= m_SqDist ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcVtx2D::CompSelected(void* vertex, SelectedComp* current) {
    const GPointDouble q = Projected(static_cast<Data::Primitive::MeshVertex*>(vertex)->Position);
    const double dx = q.x - m_ProjPoint.x, dy = q.y - m_ProjPoint.y, square = dx * dx + dy * dy;
    if (!(square < m_SqDist)) return SelProc_CompOut;
    m_SqDist = square;
    if (current) current->m_Comp = vertex, current->m_Score = square;
    // With m_StopAtFirst the first vertex that passes ends the walk, however far it is.
    return square == 0.0 || m_StopAtFirst ? SelProc_CompStopIn : SelProc_CompIn;
}

template int Select(const VoxOcExplo2D&, SelPrcVtx2D&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
