// The vertex of a VoxBaseVertex2D that is nearest to a point as seen across the plane. Run Select with a "best" record,
// which gets the vertex and the square of its distance. For one search only.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/segment/Select2D.h"

namespace kyl::Partition::Selection {

struct SelPrcVtx2D : SelectProc2D {
    Math::Algebra::GPointDouble m_Point;
    Math::Algebra::GPointDouble m_ProjPoint;  // on the plane of the tree
    const Math::Algebra::Matrix3x3* m_Proj;
    double m_SqDist = 1e200;
    bool m_StopAtFirst;

    // The matrix is that of the tree; null: the plane of x and y. stopAtFirst: any vertex will do. The number
    // has no effect.
    SelPrcVtx2D(const Math::Algebra::GPointDouble& point, double, const Math::Algebra::Matrix3x3* proj,
                bool stopAtFirst);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo2D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* vertex, SelectedComp* current);

private:
    Math::Algebra::GPointDouble Projected(const Math::Algebra::GPointDouble& p) const;
};

}  // namespace kyl::Partition::Selection
