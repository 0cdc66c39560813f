/*
 * Sorts the points of a cloud into four clouds by how clearly they lie on a border or inside. The
 * extractor is built and given its threshold first, as the segmentation depends on it, and then
 * fills the output directly within a time budget.
 */
#include "kyl/algo/extraction/border/ExtractCloudBordersAnalyser.h"

#include "kyl/algo/extraction/border/BorderInCloudExtractor.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

namespace {

using Output = ExtractCloudBordersAnalyser::Output;
using ExitCode = ExtractCloudBordersAnalyser::ExitCode;

Result<Output, ExitCode> Run(const ExtractCloudBordersAnalyser::Input& iParam) {
    const CloudBorderOptions& options = iParam.Options;
    ProgressStages progress(iParam.Thermo, {1, 9});
    Details::BorderInCloudExtractor extractor(iParam.InputCloud, options, progress.Next());
    // The -1 stands for no threshold and is passed on unconverted.
    extractor.SetHoleThreshold(options.HoleThreshold ? extractor.GetDistanceInWorkingScale(*options.HoleThreshold)
                                                     : -1.0);

    Output output;
    // These names are references bound by position, so the order of the clouds in Output matters
    // here.
    auto& [interior, border, multiLayer, ambiguous] = output;
    // Unlike when following borders, 0 or less doesn't mean unlimited: it gives two minutes.
    const double budget = options.TimeOutInMinutes > 0.0 ? options.TimeOutInMinutes : 2.0;
    extractor.SegmentCloudPerAmbiguity(&interior, &border, &multiLayer, &ambiguous, nullptr, budget, progress.Next());
    // An empty cloud or one without usable points ends here.
    if (interior.GetNumber() + border.GetNumber() + multiLayer.GetNumber() + ambiguous.GetNumber() == 0)
        return {{}, ExitCode::NothingClassified};
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractCloudBordersAnalyser::Compute(const Input& iParam) {
    KYL_TRACE(iParam.InputCloud, iParam.Options.TimeOutInMinutes, iParam.Options.EnablePermutations,
              iParam.Options.ForceNormalComputations, iParam.Options.StoreNormals, iParam.Options.UseNormalFilter,
              iParam.Options.UseOptimization, iParam.Options.WorkInMeanDistanceUnit, iParam.Options.HoleThreshold,
              iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
