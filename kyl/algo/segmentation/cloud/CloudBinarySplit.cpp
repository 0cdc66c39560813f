/*
 * Splits a cloud with a single call of ExplodeCloudByValues, whose predicate tells whether a value
 * lies in the interval. The clouds that come back are sorted by the predicate's result, and the
 * exit code is translated to this class's own. Compute goes through RunAlgorithm, which gets
 * SplitFailed as the code for an unexpected end.
 */
#include "kyl/algo/segmentation/cloud/CloudBinarySplit.h"

#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Segmentation {

using ExitCode = CloudBinarySplit::ExitCode;

namespace {

ExitCode Translate(ExplodeCloudByValues::ExitCode code) {
    using enum ExplodeCloudByValues::ExitCode;
    switch (code) {
        case Success:
            return ExitCode::Success;
        case NoCloudValues:
            return ExitCode::NoCloudValues;
        case UnknownExtraData:
            return ExitCode::UnknownExtraData;
        case ExtraDataNotConvertible:
            return ExitCode::ExtraDataNotConvertible;
        default:
            return ExitCode::SplitFailed;
    }
}

Result<CloudBinarySplit::Output, ExitCode> Run(const CloudBinarySplit::Input& iParam) {
    if (iParam.MinValue > iParam.MaxValue) return {{}, ExitCode::InvalidRange};
    // A NaN fails the comparisons and so counts as outside. From 2 to 5, the values 2 and 5 are
    // inside.
    const auto isInside = [&](double value) { return iParam.MinValue <= value && value <= iParam.MaxValue; };
    const auto [sides, code] =
        ExplodeCloudByValues::Compute({iParam.Cloud, isInside, iParam.ExtraDataPID, iParam.ProgressBar});
    CloudBinarySplit::Output output;
    // A side that has no entry here keeps its empty cloud.
    for (const auto& [inside, value, side] : sides.Clouds) (inside ? output.InsideCloud : output.OutsideCloud) = side;
    return {std::move(output), Translate(code)};
}

}  // namespace

Result<CloudBinarySplit::Output, ExitCode> CloudBinarySplit::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::SplitFailed, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
