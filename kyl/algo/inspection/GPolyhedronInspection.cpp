// The deviations of a cloud, shown on a copy of the mesh.
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

std::unique_ptr<GPolyhedron> GPolyhedron::CompareInspectWithCloud(const Cloud::GCloud& cloud, double maximumDistance,
                                                                  int mode, Thermometer* progress, Cloud::GCloud* first,
                                                                  Cloud::GCloud* second, int options,
                                                                  const GVector3* direction, double lastValue) {
    Cloud::PointCloud feet(first, Conversion::DontTakeOwnership()), shifted(second, Conversion::DontTakeOwnership());
    // On the reference's side the result is always a mesh.
    return std::unique_ptr<GPolyhedron>(static_cast<GPolyhedron*>(GCompHelper::CompareInspect(
        this, &cloud, 0.0, maximumDistance, mode, GCompHelper::CompareMode_OnReference, progress, nullptr,
        first ? &feet : nullptr, second ? &shifted : nullptr, options, direction, lastValue)));
}

}  // namespace kyl::Data::Surface
