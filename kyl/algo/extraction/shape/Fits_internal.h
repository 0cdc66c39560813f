// What the extractions share to hand the points that they have gathered to the best fits.
#pragma once

#include <array>
#include <functional>
#include <limits>
#include <optional>
#include <span>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/solver/IncrementalStatistics.h"

namespace kyl::Algo::Extraction {

// Stored from the first point, so that the floats keep their digits far from the origin.
GCloud LocalCloudOf(std::span<const GPointDouble> points);

// A clone without any point, and which stays a clone: its bits are a selection of the cloud's points.
PointCloud EmptySelectionOf(const GCloud& cloud);

// Takes the points whose signed deviation exceeds the tolerance out of a selection that has no octree, and tells of the
// others. Several threads ask for deviations.
using Deviations = Math::Utility::Statistics::IncrementalStatistics<double, unsigned>;
Deviations KeepWithin(GCloud& selection, double tolerance, const std::function<double(const GPointDouble&)>& deviation);

// The points get their signed distances from the shape as values, in the place of any colours.
void StoreDeviations(GCloud& cloud, const Data::Feature::GFeature& shape);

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
