/*
 * Drops a probed point that the plane doesn't keep; one already invalid stays so, without a plane
 * being computed.
 */
#include "kyl/scanner/sensor/ProbePointData.h"

#include "kyl/scanner/sensor/ClippingPlane_internal.h"

namespace kyl::Scanner {

void ProbePointData::Clip(const Matrix3x4* matrix, const GVector3& direction, const GPointDouble& point) {
    IsValid = IsValid && ClippingPlane(matrix, direction, point).Keeps(Point);
}

}  // namespace kyl::Scanner
