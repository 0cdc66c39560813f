// Fits a cosine to samples.
#pragma once

namespace kyl::Math::Trigo {

// Fits offset + amplitude * cos(omega * x + phase) to count values by least squares. Returns 0, or 1 on failure.
//
// omega: written, or only read when frequencyGiven is set. A failure may leave its first estimate there, and changes
//     none of the other results.
// r2: the part of the values' variance that the cosine explains, 1 for a perfect fit; -1 when they don't vary.
// rms: the root of the mean squared distance between value and cosine.
// abscissae: where the values were taken, in ascending order; without them x is 0, 1, 2 ...
// Finding the frequency takes at least three values and a time that grows with the square of their number.
short BestCosine(const double* values, int count, double& omega, double& offset, double& amplitude, double& phase,
                 double& r2, double& rms, bool frequencyGiven, int abscissaCount, const double* abscissae);

}  // namespace kyl::Math::Trigo
