// Clicks and rectangles on the screen are answered in GPolyhedronPick.cpp.
#include <algorithm>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/point/SelPrcPnt.h"
#include "kyl/partition/selection/point/SelPrcPntProjRay.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriCubeDist.h"

namespace kyl::Data::Surface {

using Partition::Octree3D::ConstructVoxOcExplo3D;

short GPolyhedron::GetClosestRayProjPoint(const GPointDouble& origin, const GVector3& direction, GPointDouble& hit,
                                          Triangle*& triangle, Graphics::GCompSelClippingPlane* planes) const {
    Partition::Selection::SelPrcPntProjRay nearest(origin, direction.Normalized(), 0.0);
    nearest.m_ClippingPlane = planes;
    Partition::Selection::SelectedComp best;
    const int result = Select(ConstructVoxOcExplo3D(*this), nearest, {.Best = &best});
    if (result != Partition::Selection::SelectResult::Found || !best.m_Comp) return 1;
    hit = nearest.m_BestPoint;
    triangle = static_cast<Triangle*>(best.m_Comp);
    return 0;
}

bool GPolyhedron::DistanceToCubeLoT(const GPointDouble& centre, double size, double distance) {
    const auto root = Partition::Octree3D::ConstructVoxOcExplo3D(*this);
    Partition::Selection::SelPrcTriCubeDist near(size, centre, distance);
    return Partition::Selection::Select(root, near) == Partition::Selection::SelectResult::Found;
}

MeshVertex* GPolyhedron::GetVertexNear(double distance, const GPointDouble& p) const {
    if (OptimStruct(Operation::Get, WaitMode::NoWait)) {
        Partition::Selection::SelPrcPnt3 search(distance, p);
        Select(ConstructVoxOcExplo3D(*this), search);
        return search.m_Found;
    }
    double limit = distance == 0.0 ? NoLimit : distance * distance;
    MeshVertex* nearest = nullptr;
    for (MeshVertex* const v : Vertices) {
        if (!v) continue;
        const double square = (v->Position - p).SquareLength();
        if (!(square < limit)) continue;
        nearest = v;
        limit = square;
        if (distance > 0.0 || square == 0.0) break;
    }
    return nearest;
}

}  // namespace kyl::Data::Surface
