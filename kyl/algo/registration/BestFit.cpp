// Turns handles and switches into the arguments of MatrixFit::BestFitCompute, which does the work.
#include "kyl/algo/registration/BestFit.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Registration {

using Approximation::MatrixFit;

namespace {

// A switch is 0 or 1, so each product is the flag or nothing. The sum equals a bitwise or as long
// as no two flags share a bit.
unsigned FreedomsOf(const BestFit::Input& iParam) {
    return iParam.FreeTranslationX * MatrixFit::MoveX + iParam.FreeTranslationY * MatrixFit::MoveY +
           iParam.FreeTranslationZ * MatrixFit::MoveZ + iParam.FreeRotationX * MatrixFit::TurnX +
           iParam.FreeRotationY * MatrixFit::TurnY + iParam.FreeRotationZ * MatrixFit::TurnZ;
}

Result<BestFit::Output, BestFit::ExitCode> Run(const BestFit::Input& iParam) {
    const std::size_t n = iParam.Components.size();
    if (n == 0) return {{}, BestFit::ExitCode::NoComponents};

    MatrixFit::ComponentTable components;
    // The copied handle ends with each turn, but the pointer stays in the table. That needs copies
    // to share one object, which iParam.Components keeps alive.
    for (BestFit::Component shared : iParam.Components)
        std::visit([&](auto& handle) { components.Add(&handle.Convert()); }, shared);
    BestFit::Output output;
    // A wrong number of matrices is passed on as it is; BestFitCompute answers it with
    // InvalidInput.
    output.Matrices = iParam.Matrices.empty() ? std::vector<Matrix3x4>(n) : iParam.Matrices;
    MatrixFit::MatrixTable matrices;
    // The fit reads the start and writes the result through these pointers, so output.Matrices
    // mustn't grow before it is done.
    for (Matrix3x4& matrix : output.Matrices) matrices.Add(&matrix);

    const bool wantsMax = iParam.ComputeMaxDeviation || iParam.ComputeMaxDeviationIndex;
    const unsigned options = iParam.IgnoreOrientation * MatrixFit::BestFitOption::IgnoreOrientation +
                             wantsMax * MatrixFit::BestFitOption::MaxDeviation;
    // Four blocks of n values: RMS, mean, maximum, index. With three components, the mean of
    // component 1 is at 3 + 1 = 4.
    std::vector<double> statistics(4 * n);
    const int result =
        MatrixFit::BestFitCompute(components, matrices, iParam.MaxDistance, iParam.Offset, iParam.Mode,
                                  iParam.Precision, iParam.Thermometer, options, statistics.data(), FreedomsOf(iParam),
                                  iParam.Centre ? &*iParam.Centre : nullptr, iParam.Axis ? &*iParam.Axis : nullptr);
    // Failures return an empty output, though with NoPair the matrices have been written already.
    if (result == MatrixFit::BestFitResult::Exception) return {{}, BestFit::ExitCode::ExceptionRaised};
    if (result == MatrixFit::BestFitResult::InvalidInput) return {{}, BestFit::ExitCode::InvalidInput};
    if (result == MatrixFit::BestFitResult::NoPair) return {{}, BestFit::ExitCode::PairingFailed};

    const auto block = [&](std::size_t i) {
        // The parentheses matter: braces would make a vector of the two pointers.
        return std::vector(statistics.data() + i * n, statistics.data() + (i + 1) * n);
    };
    output.RmsDeviation = block(0);
    output.MeanDeviation = block(1);
    if (wantsMax) {
        output.MaxDeviation = block(2);
        output.MaxDeviationIndex = block(3);
    }
    return {std::move(output), BestFit::ExitCode::Success};
}

}  // namespace

Result<BestFit::Output, BestFit::ExitCode> BestFit::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Registration
