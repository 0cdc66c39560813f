/*
 * Divides a cloud by running a selection procedure over it, one for the cylinder and one for the
 * ball. Both Compute methods go through Cut, which owns the two parts and turns the outcome into
 * an exit code. Cut calls the shape's Select, which builds the procedure and leaves the rest to
 * Apply.
 */
#include "kyl/algo/extraction/shape/ExtractCloudInShape.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/selection/shape/SelPrcCyl.h"
#include "kyl/partition/selection/shape/SelPrcSph.h"

namespace kyl::Algo::Extraction::ExtractCloud_Internal_Helpers {
namespace {

// A null part is handed on as null, so a caller of Select can leave out the one it doesn't want.
template <class Procedure>
int Apply(Procedure procedure, const PointCloud& cloud, PointCloud* inside, PointCloud* outside) {
    return cloud.Convert().ApplySelectionProcedure(procedure, inside ? &inside->Convert() : nullptr,
                                                   outside ? &outside->Convert() : nullptr, nullptr,
                                                   GCloud::AutoCompactOption::None);
}

// Shape must have an Input type and a static Select. The parts are returned with NotCut as well,
// so the caller can see on which side the points are.
template <class Shape>
Container::Result<CloudParts, CutExitCode> Cut(const typename Shape::Input& iParam) {
    try {
        CloudParts parts;
        const int found = Shape::Select(iParam, &parts.InsideCloud, &parts.OutsideCloud);
        return {parts, found == GCloud::SelectedPoints::Some ? CutExitCode::Success : CutExitCode::NotCut};
    } catch (...) {
        // Parts filled before the exception are dropped, and the caller gets two empty clouds.
        return {{}, CutExitCode::ExceptionRaised};
    }
}

}  // namespace

int ExtractCloudInCylinder::Select(const Input& iParam, PointCloud* inside, PointCloud* outside) {
    return Apply(Partition::Selection::SelPrcCyl(iParam.AxisStart, iParam.AxisEnd, 0.0, iParam.Radius, false),
                 iParam.InputCloud, inside, outside);
}

int ExtractCloudInSphere::Select(const Input& iParam, PointCloud* inside, PointCloud* outside) {
    return Apply(Partition::Selection::SelPrcSph(iParam.Radius, iParam.Center, false), iParam.InputCloud, inside,
                 outside);
}

Container::Result<CloudParts, CutExitCode> ExtractCloudInCylinder::Compute(const Input& iParam) {
    return Cut<ExtractCloudInCylinder>(iParam);
}

Container::Result<CloudParts, CutExitCode> ExtractCloudInSphere::Compute(const Input& iParam) {
    return Cut<ExtractCloudInSphere>(iParam);
}

}  // namespace kyl::Algo::Extraction::ExtractCloud_Internal_Helpers
