// Non-linear least squares, for functions whose derivatives aren't known.
#pragma once

#include <cstddef>
#include <functional>
#include <limits>
#include <span>

namespace kyl::Math::LevenbergMarquardt {

struct Control {
    static constexpr double Rounding = 30.0 * std::numeric_limits<double>::epsilon();

    double Tolerance = Rounding;  // it ends when the sum, the parameters or the gradient change less, relatively
    double Epsilon = Rounding;    // the relative error of the residuals, which sets the step for derivatives
    double StepBound = 100.0;     // of the first step, relative to the parameters
    int MaxCalls = 100;           // times one more than there are parameters
};

using Residuals = std::function<void(std::span<const double> parameters, std::span<double> residuals)>;

// Moves the parameters to the nearest minimum of the sum of the squared residuals, or as far as the calls allow. They
// stay when there are fewer residuals than parameters, or when these aren't finite at the start.
void Minimize(std::span<double> parameters, std::size_t residualCount, const Residuals& evaluate,
              const Control& control = {});

}  // namespace kyl::Math::LevenbergMarquardt
