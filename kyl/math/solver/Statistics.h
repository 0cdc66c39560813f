// Centres and extremes of point sets. Results are the same on any number of threads.
#pragma once

#include <optional>
#include <span>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Utility::Statistics {

using Points = std::span<const Algebra::GPointDouble>;

// Empty without values.
std::optional<Algebra::GPointDouble> MeanValue(Points points);
std::optional<double> MeanValue(std::span<const double> values);

// The others give the origin when there is no point.

// A centre that distant points hardly move: the mean, corrected again and again with weights of one over the squared
// distance from it. Ends when the square of a step is below the tolerance, or after maxIterations steps. Without a
// finite tolerance it is the mean.
Algebra::GPointDouble ComputeGeometricMedianWeiszfeld(Points points, int maxIterations, double tolerance);
// The point that lies nearest to that centre; of several the first.
Algebra::GPointDouble ComputeMedianWeiszfeld(Points points, int maxIterations, double tolerance);
// The point with the least sum of squared distances to all; of several the first. Measures every pair.
Algebra::GPointDouble ComputeMedianBruteForce(Points points);

// Per coordinate the largest or smallest value, but never below 0 or above 0.
Algebra::GPointDouble ElementWiseMaximum(Points points);
Algebra::GPointDouble ElementWiseMinimum(Points points);

}  // namespace kyl::Math::Utility::Statistics
