// Fits the plane z = a x + b y + c to points by least squares, without storing them. It is the heights over the plane
// that count, not the distances from it.
#pragma once

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/platform/Span.h"

class BestPlaneAlongZDirection {
public:
    void AddPoint(const kyl::GPointDouble& point);

    // Centred at (0, 0, c), with its normal upwards. Empty when the points, seen from above, lie on a line.
    kyl::Data::Feature::FPlane GetPlane() const;
    static kyl::Data::Feature::FPlane GetPlane(kyl::Collection::Span<const kyl::GPointDouble> points);

private:
    kyl::CovarianceAccumulator m_Sums;  // relative to the first point
};
