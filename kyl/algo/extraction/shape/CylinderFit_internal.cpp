#include "kyl/algo/extraction/shape/CylinderFit_internal.h"

#include <algorithm>
#include <limits>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/math/AccuracyWithin.h"

namespace kyl::Algo::Extraction {

bool RefittedCylinder::Fit(const GCloud& points, unsigned flags) {
    if (flags & GCloud::CylinderFit::KeepPoint) {
        Second += m_GivenPoint - First;
        First = m_GivenPoint;
    }
    if (points.BestCylinder(flags, First, Second, Radius, &Drawing, DistWorstPoint, StandardDeviation, nullptr) !=
        GCloud::FitResult::Done) {
        return false;
    }
    m_Axis = (Second - First).Normalized();
    return m_Axis.IsValid();
}

bool RefittedCylinder::IsToldBy(const GCloud& points, unsigned flags) const {
    using Flag = GCloud::CylinderFit;
    // Unless some of it is given, a cylinder passes through nearly any five points, such as the corners of a flat face.
    if (!(flags & (Flag::KeepPoint | Flag::KeepDirection | Flag::KeepRadius)) && points.GetNumber() <= 5) return false;

    // An arc that spans its radius is told, even if it is a single ring, which also lies in a plane.
    if ((flags & Flag::KeepRadius) || Radius <= points.GetMaxDimension()) return true;

    // With its two more degrees of freedom, a cylinder always fits a little better than a plane.
    constexpr double ClearGain = 0.8;
    Matrix3x3 axes;
    double meanSquares[3] = {};
    if (points.GetInertiaOrientation(axes, nullptr, nullptr, meanSquares) != 0) return false;
    const double offPlane = std::sqrt(std::max(std::ranges::min(meanSquares), 0.0));
    // Files may round to floats, which makes a flat face of few points look bent.
    const GPointDouble lower = points.GetLowerPoint(), upper = points.GetUpperPoint();
    const double offset = std::numeric_limits<float>::epsilon() * points.GetMaxDimension();  // the cloud's own rounding
    const auto isFloat = [&](double x) { return std::abs(x - float(x)) <= offset; };
    const bool isRounded =
        std::ranges::all_of(Data::Cloud::CloudRange(points, Data::Cloud::Component::Coordinate()),
                            [&](const GPointDouble& p) { return isFloat(p.x) && isFloat(p.y) && isFloat(p.z); });
    // Only what it moves across the face counts: doubles on a round grid pass for floats, too.
    const GVector3 across = axes.Row(int(std::ranges::min_element(meanSquares) - meanSquares));
    double rounding = 0.0;
    for (int i = 0; isRounded && i < 3; ++i) {
        const double farthest = std::max(std::abs(lower[i]), std::abs(upper[i]));
        rounding += std::numeric_limits<float>::epsilon() * std::abs(across[i]) * farthest;
    }
    const double accuracy = std::max(rounding, Math::Utility::AccuracyWithin(points.GetMaxDimension(), upper));
    return offPlane > accuracy && StandardDeviation < ClearGain * offPlane;
}

}  // namespace kyl::Algo::Extraction
