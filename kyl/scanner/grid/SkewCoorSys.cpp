#include "kyl/scanner/grid/SkewCoorSys.h"

namespace kyl {

SkewCoorSys::SkewCoorSys(const Matrix3x4& toLocal, const GVector3& g1, const GVector3& g2)
    : localToWorld(toLocal.Inverse()), worldToLocal(toLocal) {
    skewToLocal.SetColumn(0, g1);
    skewToLocal.SetColumn(1, g2);
    localToSkew = skewToLocal.Inverse();
    worldToSkew = localToSkew * worldToLocal;
    skewToWorld = localToWorld * skewToLocal;
}

void SkewCoorSys::Transform(const Matrix3x4& motion) {
    localToWorld = motion * localToWorld;
    worldToLocal = localToWorld.Inverse();
    worldToSkew = localToSkew * worldToLocal;
    skewToWorld = localToWorld * skewToLocal;
}

}  // namespace kyl
