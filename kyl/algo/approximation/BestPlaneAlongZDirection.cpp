// The plane passes through the centroid. Around that, the normal equations are two, for the slopes:
//
//     xx a + xy b = xz
//     xy a + yy b = yz
#include "kyl/algo/approximation/BestPlaneAlongZDirection.h"

using kyl::GPointDouble;
using kyl::Data::Feature::FPlane;

namespace {

// The determinant over the squared trace is about the square of the points' width over their length. Rounding alone
// leaves some 1e-16 for points on a line.
constexpr double LeastRelativeDeterminant = 1e-13;

}  // namespace

void BestPlaneAlongZDirection::AddPoint(const GPointDouble& point) {
    if (m_Sums.TotalWeight == 0.0) m_Sums.Reference = point;
    m_Sums.Add(point, 1.0);
}

FPlane BestPlaneAlongZDirection::GetPlane() const {
    const auto [xx, xy, xz, yy, yz, zz] = m_Sums.GetScatterMatrix();
    const double determinant = xx * yy - xy * xy, trace = xx + yy;
    if (!(determinant > LeastRelativeDeterminant * trace * trace) || !std::isfinite(zz)) return {};

    const double a = (xz * yy - yz * xy) / determinant, b = (yz * xx - xz * xy) / determinant;
    const GPointDouble centroid = m_Sums.GetCentroid();
    return {GPointDouble(0.0, 0.0, centroid.z - a * centroid.x - b * centroid.y), kyl::GVector3(-a, -b, 1.0)};
}

FPlane BestPlaneAlongZDirection::GetPlane(kyl::Collection::Span<const GPointDouble> points) {
    BestPlaneAlongZDirection fit;
    for (const GPointDouble& p : points) fit.AddPoint(p);
    return fit.GetPlane();
}
