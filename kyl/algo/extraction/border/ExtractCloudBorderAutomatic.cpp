/*
 * Sets up an extractor on the cloud, adjusts its hole threshold, walks the border and packs it
 * with the flagged points. The extractor carries the state between these steps: the threshold has
 * to be set before the walk, and the flagged points are read from its seed lists after it.
 */
#include "kyl/algo/extraction/border/ExtractCloudBorderAutomatic.h"

#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

namespace {

using Output = ExtractCloudBorderAutomatic::Output;
using ExitCode = ExtractCloudBorderAutomatic::ExitCode;

Result<Output, ExitCode> Run(const ExtractCloudBorderAutomatic::Input& iParam) {
    const CloudBorderOptions& options = iParam.Options;
    ProgressStages progress(iParam.Thermo, {1, 9});
    Details::BorderInCloudExtractor extractor(iParam.InputCloud, options, progress.Next());
    // Without a threshold the extractor's own stays. The mean distance is already in working
    // units, while a caller's value has to be converted; 0 counts as a value.
    if (const auto& threshold = options.HoleThreshold)
        extractor.SetHoleThreshold(*threshold < 0.0 ? 5.0 * extractor.GetMeanDistance()
                                                    : extractor.GetDistanceInWorkingScale(*threshold));

    const auto border = Details::WalkBorder(extractor, {.CorrectBorders = options.CorrectBorders,
                                                        .TimeOutInMinutes = options.TimeOutInMinutes,
                                                        .Progress = progress.Next()});
    if (!border) return {{}, ExitCode::NoBorder};
    Output output{*border, Details::ListFlagged(extractor.m_FailedSeeds, extractor.m_SeenSeeds)};
    // Worked out before the output is moved from, when its list can still be read.
    const ExitCode code = output.FlaggedPointIndexes.empty() ? ExitCode::Success : ExitCode::PointsFlagged;
    return {std::move(output), code};
}

}  // namespace

Result<Output, ExitCode> ExtractCloudBorderAutomatic::Compute(const Input& iParam) {
    KYL_TRACE(iParam.InputCloud, iParam.Options.TimeOutInMinutes, iParam.Options.EnablePermutations,
              iParam.Options.ForceNormalComputations, iParam.Options.StoreNormals, iParam.Options.UseNormalFilter,
              iParam.Options.UseOptimization, iParam.Options.WorkInMeanDistanceUnit, iParam.Options.HoleThreshold,
              iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
