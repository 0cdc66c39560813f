/*
 * Hands a cloud to the point reduction of ImproveCloud and passes its exit code on unchanged. The
 * work happens in place, on the caller's cloud.
 */
#include "kyl/algo/filter/CloudReduceWithCurvature.h"

#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Filter {

CloudReduceWithCurvature::ExitCode CloudReduceWithCurvature::Compute(const Input& iParam, InOut& ioParam) {
    using Improvement = Polish::Details::ImproveCloud_details;
    KYL_TRACE(ioParam.Cloud, iParam.SamplingDistance, iParam.CompatibilityAngle, iParam.ProgressBar);
    DebugTool::Dump().Cloud("ImproveCloud_InitialCloud", ioParam.Cloud);

    Improvement::InOut inOut{ioParam.Cloud};
    // SamplingDistance serves twice, as the radius of displacement and as that of reduction, so
    // both scale with the cloud. With MovePoints off, a kept point has exactly its old
    // coordinates, which the tests compare with ==. The statistics are dropped.
    const auto [statistics, code] = Improvement::Compute({.RadiusDisplacement = iParam.SamplingDistance,
                                                          .CompatibilityAngle = iParam.CompatibilityAngle,
                                                          .MovePoints = false,
                                                          .ReducePoints = true,
                                                          .ReductionRadius = iParam.SamplingDistance,
                                                          .CoverageWeightThreshold = 0.95,
                                                          .ProgressBar = iParam.ProgressBar},
                                                         inOut);
    return code;
}

}  // namespace kyl::Algo::Filter
