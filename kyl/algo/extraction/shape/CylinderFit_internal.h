// A cylinder that is fitted again and again while its points are gathered.
#pragma once

#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Extraction {

class RefittedCylinder {
public:
    // What the flags of the fits keep or start from.
    RefittedCylinder(const GPointDouble& first, const GPointDouble& second, double radius)
        : First(first), Second(second), Radius(radius), m_GivenPoint(first) {}

    // The flags are those of GCloud::CylinderFit. False when that fails.
    bool Fit(const GCloud& points, unsigned flags);
    // Whether the points of the last fit bear its radius out. Flat ones lie on any huge cylinder, and the fit takes
    // one.
    bool IsToldBy(const GCloud& points, unsigned flags) const;

    GVector3 SpokeTo(const GPointDouble& p) const { return p - First - Dot(p - First, m_Axis) * m_Axis; }
    double Deviation(const GPointDouble& p) const { return Cross(p - First, m_Axis).Length() - Radius; }
    Data::Feature::FCylinder AsFeature() const { return {First, m_Axis, Radius, (Second - First).Length()}; }

    GPointDouble First, Second;  // the ends of the axis
    double Radius;
    double DistWorstPoint = 0.0, StandardDeviation = 0.0;
    Multiline Drawing;

private:
    GPointDouble m_GivenPoint;
    GVector3 m_Axis;
};

}  // namespace kyl::Algo::Extraction
