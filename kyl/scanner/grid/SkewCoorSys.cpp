/*
 * Derives all six maps from two inputs, the map into the local frame and the lattice's axes, and
 * renews the four that involve the world when the local frame moves.
 */
#include "kyl/scanner/grid/SkewCoorSys.h"

#include <algorithm>
#include <array>

namespace kyl {

namespace {

bool IsFinite(const Matrix3x4& m) {
    return std::ranges::all_of(std::array{m.Row(0), m.Row(1), m.Row(2), m.t},
                               [](const GVector3& v) { return GPointDouble(v).IsValid(); });
}

}  // namespace

SkewCoorSys::SkewCoorSys(const Matrix3x4& toLocal, const GVector3& g1, const GVector3& g2)
    : localToWorld(toLocal.Inverse()), worldToLocal(toLocal) {
    skewToLocal.SetColumn(0, g1);
    skewToLocal.SetColumn(1, g2);
    localToSkew = skewToLocal.Inverse();
    worldToSkew = localToSkew * worldToLocal;
    skewToWorld = localToWorld * skewToLocal;
}

// The motion acts in world coordinates, after localToWorld. The maps between skewed and local
// frame stay, and worldToLocal must be renewed before worldToSkew, which is built from it.
void SkewCoorSys::Transform(const Matrix3x4& motion) {
    localToWorld = motion * localToWorld;
    worldToLocal = localToWorld.Inverse();
    worldToSkew = localToSkew * worldToLocal;
    skewToWorld = localToWorld * skewToLocal;
}

bool SkewCoorSys::IsValid() const { return IsFinite(worldToSkew) && IsFinite(skewToWorld); }

}  // namespace kyl
