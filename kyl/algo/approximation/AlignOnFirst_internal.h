// MatrixFit::BestFitCompute as the library itself calls it: what isn't usual stands by name.
#pragma once

#include "kyl/algo/approximation/MatrixFit.h"

namespace kyl::Algo::Approximation {

struct Alignment {
    double MaximumDistance = 0.0;
    int Precision = MatrixFit::BestFitPrecision::Fine;
};

// Moves the other components onto the first, whichever way they face. Gives a MatrixFit::BestFitResult.
inline int AlignOnFirst(const MatrixFit::ComponentTable& components, MatrixFit::MatrixTable& placements,
                        const Alignment& how = {}) {
    constexpr double Offset = 0.0;
    return MatrixFit::BestFitCompute(
        components, placements, how.MaximumDistance, Offset, MatrixFit::BestFitMode::EachOnFirst, how.Precision,
        nullptr, MatrixFit::BestFitOption::IgnoreOrientation, nullptr, MatrixFit::AllFreedoms, nullptr, nullptr);
}

}  // namespace kyl::Algo::Approximation
