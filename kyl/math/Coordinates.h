// Directions as angles, and points as weights of a triangle's corners.
#pragma once

#include <array>
#include <optional>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/Point2D.h"

namespace kyl::Math::Utility {

// theta turns from the x axis in the xy plane, phi leans from the z axis. A null vector has NaN angles.
namespace Coordinates {

enum Axes { X, Y, Z };

// theta in (-pi, pi], phi in [0, pi] within 2e-8, and the length.
Algebra::GPointDouble FastCartesianToSpherical(const Algebra::GVector3& v);
// u = theta / 2 pi + 0.5 and w = phi / pi, both in [0, 1], and the length.
Algebra::GPointDouble GenerateNormalizedSphericalCoords(const Algebra::GVector3& v);

Algebra::GPointDouble SphericalToCartesian(double theta, double phi);
Algebra::GPointDouble SphericalUVToCartesian(double u, double w);  // from the normalised angles

}  // namespace Coordinates

// The weights of a, b and c, with sum 1, whose mean is p or the foot of p on the triangle's plane. A negative weight
// means that p lies outside. Empty for a triangle without area.
std::optional<std::array<double, 3>> ComputeBarycentricCoordinates(const Algebra::GPointDouble& a,
                                                                   const Algebra::GPointDouble& b,
                                                                   const Algebra::GPointDouble& c,
                                                                   const Algebra::GPointDouble& p);
std::optional<std::array<double, 3>> ComputeBarycentricCoordinates(const Algebra::Point2D& a, const Algebra::Point2D& b,
                                                                   const Algebra::Point2D& c,
                                                                   const Algebra::Point2D& p);
std::optional<std::array<double, 3>> ComputeBarycentricCoordinates(const Algebra::Triangle2D& triangle,
                                                                   const Algebra::Point2D& p);

// Each coordinate within EPSIL_DBLE, taken relative to it where it is larger than 1.
bool AreCoordinatesEqual(const Algebra::GPointDouble& p, const Algebra::GPointDouble& q);

}  // namespace kyl::Math::Utility
