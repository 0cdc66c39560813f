// What the extractions share to hand the points that they have gathered to the best fits.
#pragma once

#include <array>
#include <limits>
#include <optional>
#include <span>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FCircle.h"

namespace kyl::Algo::Extraction {

// A tolerance of 0 stands for the absolute accuracy.
inline double ToleranceOrAccuracy(double tolerance) {
    return tolerance == 0.0 ? Math::Utility::s_AbsoluteAccuracy : tolerance;
}

// Stored from the first point, so that the floats keep their digits far from the origin.
GCloud LocalCloudOf(std::span<const GPointDouble> points);

struct Circle {
    GPointDouble Centre;
    GVector3 Normal;
    double Radius = 0.0;

    static std::optional<Circle> Through(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c);
    double OffRadius(const GPointDouble& p) const { return std::abs((p - Centre).Length() - Radius); }
};

// Of circles through five points each, the one whose farthest point is nearest; of equal ones the first.
class BestFivePointCircle {
public:
    // Refines the circle by the points. One that can't be fitted stays as it is, and doesn't compete.
    void Offer(const std::array<GPointDouble, 5>& points, Circle& circle);
    const Data::Feature::FCircle& Get() const { return m_Best; }  // not initialised without one

private:
    Data::Feature::FCircle m_Best;
    double m_Deviation = std::numeric_limits<double>::infinity();
};

}  // namespace kyl::Algo::Extraction
