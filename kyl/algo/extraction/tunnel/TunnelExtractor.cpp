/*
 * Runs the extraction in up to two stages on a clone of the scan. Rings of wall points are
 * computed along the axis, or taken from the caller, and for Quick and Dense they then seed the
 * split of the cloud into lining and noise. Compute hands all this to RunAlgorithm, together with
 * the exit code for a run that doesn't finish. A stage that fails yields an empty output, never a
 * partial one.
 */
#include "kyl/algo/extraction/tunnel/TunnelExtractor.h"

#include <algorithm>

#include "kyl/algo/extraction/tunnel/ExtractTunnel.h"
#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {
namespace {

using ExitCode = TunnelExtractor::ExitCode;

// Well below the distance between coarse points, and no more than what holds some 50 points of the scan.
double SeparationThickness(const PointCloud& coarse, const PointCloud& scan) {
    // On a surface, a disc four mean distances in radius holds about 16 pi, or 50, points. With
    // coarse points 0.25 apart and scan points 0.01 apart, the result is the lesser of 0.0625 and
    // 0.04.
    return std::min(0.25 * CloudToolbox::ComputeMeanDistance(coarse), 4.0 * CloudToolbox::ComputeMeanDistance(scan));
}

Result<TunnelExtractor::Output, ExitCode> Run(const TunnelExtractor::Input& iParam) {
    DebugTool::Dump().Cloud("TunnelExtractor_Cloud", iParam.InputCloud.Convert());
    DebugTool::Dump().Multiline("TunnelExtractor_Axis", iParam.NeutralAxis);
    // The negated comparison also refuses a NaN step.
    if (!(iParam.Step > 0.0)) return {{}, ExitCode::InvalidStep};

    const bool isDense = iParam.Strategy == ExtractionStrategy::Dense;
    const bool isQuick = iParam.Strategy == ExtractionStrategy::Quick;
    ProgressStages progress(iParam.Thermo, {5.0, isDense ? 6500.0 : isQuick ? 135.0 : 0.0});
    PointCloud cloud = iParam.InputCloud.Clone();
    TunnelExtractorInternal::ExtractTunnel tunnel(cloud, iParam.NeutralAxis, iParam.Step, true, isDense,
                                                  TunnelExtractorInternal::AveragePoint_ComputationMethod::Mean);

    // Taken even when the rings are given, so that the next call of Next() gets the second stage.
    Thermometer* const coarseProgress = progress.Next();
    const std::optional<PointCloud> coarse = iParam.CoarseExternalCloud.IsEmpty()
                                                 ? tunnel.ComputeCoarseExternalCloud(coarseProgress)
                                                 : iParam.CoarseExternalCloud;
    if (!coarse) return {{}, ExitCode::ComputationFailed};

    TunnelExtractor::Output output{*coarse, {}, {}};
    if ((isQuick || isDense) &&
        !tunnel.ComputeDenseExternalCloud(*coarse, SeparationThickness(*coarse, iParam.InputCloud), output.TunnelCloud,
                                          output.NoisyCloud, progress.Next(), true)) {
        return {{}, ExitCode::ComputationFailed};
    }
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<TunnelExtractor::Output, ExitCode> TunnelExtractor::Compute(const Input& iParam) {
    KYL_TRACE(iParam.InputCloud.Convert(), iParam.Strategy, iParam.NeutralAxis, iParam.Step, iParam.Thermo);
    return RunAlgorithm(ExitCode::ComputationFailed, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
