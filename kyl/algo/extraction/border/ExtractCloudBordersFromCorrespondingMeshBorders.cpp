// Each border of the nominal mesh leads to the place in the cloud where its hole should be. There, the points around
// the gap are chained to a border.
#include "kyl/algo/extraction/border/ExtractCloudBordersFromCorrespondingMeshBorders.h"

#include <algorithm>

#include "kyl/algo/extraction/border/BorderInCloudExtractor.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

namespace {

using Output = ExtractCloudBordersFromCorrespondingMeshBorders::Output;
using ExitCode = ExtractCloudBordersFromCorrespondingMeshBorders::ExitCode;

// One extractor serves all the given borders, and its threshold is set before the extraction
// starts. The seeds are passed on together with the unscaled mesh they lie on.
Result<Output, ExitCode> Run(const ExtractCloudBordersFromCorrespondingMeshBorders::Input& iParam) {
    const CloudBorderOptions& options = iParam.Options;
    const GPolyhedron& mesh = iParam.InputMesh.Convert();
    ProgressStages progress(iParam.Thermo, {1, 9});
    Details::BorderInCloudExtractor extractor(iParam.InputCloud.Convert(), options, progress.Next());
    // This tests whether a threshold was given, not its value, so 0.0 enters the branch too. A
    // positive one is taken as a distance in the cloud's unit. Otherwise the mesh supplies it: a
    // least radius of 5.0 gives 0.8 * 5.0 = 4.0. Either way the result is converted to the
    // extractor's working scale.
    if (const auto& threshold = options.HoleThreshold)
        extractor.SetHoleThreshold(extractor.GetDistanceInWorkingScale(
            *threshold > 0.0 ? *threshold : 0.8 * extractor.ComputeMinimalHoleRadiusInNominalMesh(mesh)));

    Output output;
    const bool isAnyFound = extractor.ExtractNearestBorders(
        iParam.InputBordersOnCorrespondingMeshSeed, mesh, output.Borders, options.CorrectBorders,
        &output.FlaggedPointSets, options.TimeOutInMinutes, progress.Next());
    // Worked out before the return, which moves the output away. An empty set means that its
    // border raised no flag.
    const bool isAnyFlagged =
        std::ranges::any_of(output.FlaggedPointSets, [](const auto& set) { return !set.empty(); });
    // Flags come before findings: with two borders found and a single point flagged, the code is
    // PointsFlagged and not Success.
    return {std::move(output), isAnyFlagged ? ExitCode::PointsFlagged
                               : isAnyFound ? ExitCode::Success
                                            : ExitCode::NoBorder};
}

}  // namespace

Result<Output, ExitCode> ExtractCloudBordersFromCorrespondingMeshBorders::Compute(const Input& iParam) {
    KYL_TRACE(iParam.InputCloud, iParam.InputMesh, iParam.InputBordersOnCorrespondingMeshSeed,
              iParam.Options.TimeOutInMinutes, iParam.Options.EnablePermutations,
              iParam.Options.ForceNormalComputations, iParam.Options.StoreNormals, iParam.Options.UseNormalFilter,
              iParam.Options.UseOptimization, iParam.Options.WorkInMeanDistanceUnit, iParam.Options.HoleThreshold,
              iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
