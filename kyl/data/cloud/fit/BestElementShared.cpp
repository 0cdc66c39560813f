/*
 * Builds frames from an axis and a hint, and shifts or transforms whole lists of points into them.
 * A caller can shift a cloud to a centre first and then apply a frame with a null origin. The
 * shift runs in parallel into a new list, while the transform works in place.
 */
#include "kyl/data/cloud/fit/BestElementShared.h"

#include <cmath>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Approximation::BestElementShared {

Matrix3x4 GetTransf(const GPointDouble& origin, const GVector3& zAxis, const GVector3& xHint) {
    const GVector3 z = zAxis.Normalized(), y = Cross(z, xHint.Normalized()).Normalized();
    Matrix3x4 frame;
    frame.SetRow(0, Cross(y, z).Normalized());
    frame.SetRow(1, y);
    frame.SetRow(2, z);
    // The rows must be set by now, because this product turns the origin with them. The origin
    // itself then lands on zero.
    frame.t = -(frame * GVector3(origin));
    return frame;
}

// Turns the two largest components by a quarter in their plane and leaves the third 0. So the
// divisor is small only if v is: (3, 4, 0) gives (0.8, -0.6, 0).
GVector3 vctOrtho(const GVector3& v) {
    std::size_t largest = std::abs(v.x) <= std::abs(v.y) ? 1 : 0, second = 1 - largest;
    if (std::abs(v.z) > std::abs(v[largest])) {
        second = largest, largest = 2;
    } else if (std::abs(v.z) > std::abs(v[second])) {
        second = 2;
    }
    GVector3 across;
    const double length = std::hypot(v[largest], v[second]);
    if (length > 1e-8) across[second] = v[largest] / length, across[largest] = -v[second] / length;
    return across;
}

void transformPoints(std::vector<GPointDouble>& points, const Matrix3x4& matrix) {
    for (GPointDouble& p : points) p *= matrix;
}

void transformPointsToCentroid(const Data::Cloud::GCloud* cloud, const GPointDouble& centre,
                               std::vector<GPointDouble>& out) {
    namespace TBBHelper = Multithread::TBBHelper;
    constexpr std::size_t Grain = 8192;  // points for each task, so that its work outweighs its start
    out.resize(CoreOf(*cloud).GetNumber());
    const Data::Cloud::CloudRange points(*cloud, Data::Cloud::Component::Coordinate());
    // Each task starts at the index of its chunk's first point, so no two write to the same place
    // and no lock is needed. This relies on out having its full size already.
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(points, Grain), [&](const auto& chunk) {
        std::size_t i = chunk.begin().GetPointIndex();
        for (const GPointDouble& p : chunk) out[i++] = GPointDouble(p - centre);
    });
}

}  // namespace kyl::Algo::Approximation::BestElementShared
