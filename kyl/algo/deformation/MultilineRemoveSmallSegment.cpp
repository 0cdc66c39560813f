/*
 * Decides about the points on the untouched line, then builds a new line from those that stay and
 * swaps it in. Bad input is refused before anything is changed.
 */
#include "kyl/algo/deformation/MultilineRemoveSmallSegment.h"

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"

namespace kyl::Algo::Deformation {

using Math::Utility::s_AbsoluteAccuracy;
using Input = MultilineRemoveSmallSegment::Input;
using ExitCode = MultilineRemoveSmallSegment::ExitCode;

namespace {

constexpr double RefuseNothing = -1.0;

std::vector<bool> FindNeedlessPoints(const Multiline& line, const Input& iParam) {
    const auto isNeedless = [&](unsigned before, unsigned i, unsigned after) {
        return (line[i] - line[before]).Length() < iParam.MinLength &&
               Math::Distance::SquareDistPtLine3D(line[i], line[before], line[after]) <=
                   iParam.MaxDeviation * iParam.MaxDeviation;
    };
    const unsigned last = line.GetPointCount() - 1;
    std::vector<bool> needless(last + 1);
    if (last == 2) return needless;

    // The first and last point of a ring are the same, so they share one verdict, reached across
    // the seam.
    if (line.IsClosed()) {
        needless[0] = needless[last] = isNeedless(last - 1, 0, 1);
        needless[last - 1] = isNeedless(last - 2, last - 1, last);
    }
    // Lengths count from the last kept point, so a row of tiny steps can't vanish as a whole: of
    // 0, 0.04, 0.08, 0.12 and 0.13 with a MinLength of 0.1, only 0.04 and 0.08 go.
    for (unsigned i = 1, anchor = 0; i < last; ++i) {
        if (isNeedless(anchor, i, i + 1))
            needless[i] = true;
        else
            anchor = i;
    }
    return needless;
}

ExitCode Run(const Input& iParam, Multiline& line) {
    if (line.GetPointCount() < 3) return ExitCode::NotEnoughPoints;
    // Written with a negation so that NaN is refused too.
    if (!(iParam.MaxDeviation >= s_AbsoluteAccuracy && iParam.MinLength >= s_AbsoluteAccuracy))
        return ExitCode::InvalidThreshold;

    const std::vector<bool> needless = FindNeedlessPoints(line, iParam);
    GMultiLine result;
    for (unsigned i = 0; i < line.GetPointCount(); ++i)
        if (!needless[i]) result.InsertLast(line[i], RefuseNothing);
    // If point 0 went, its twin at the end went with it, and the ring must be closed at its new
    // start.
    if (line.IsClosed()) result.Close();
    if (!result.IsEmpty()) line.Convert().Swap(result);  // a ring smaller than the thresholds stays as it is
    return ExitCode::Success;
}

}  // namespace

ExitCode MultilineRemoveSmallSegment::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.MultilineToClean);
}

}  // namespace kyl::Algo::Deformation
