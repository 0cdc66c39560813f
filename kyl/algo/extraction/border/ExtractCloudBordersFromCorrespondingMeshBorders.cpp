// Each border of the nominal mesh leads to the place in the cloud where its hole should be. There, the points around
// the gap are chained to a border. Holes that are missed or come out with another length are sought again with a finer
// threshold.
#include "kyl/algo/extraction/border/ExtractCloudBordersFromCorrespondingMeshBorders.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/algo/extraction/border/BorderInCloudExtractor.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

namespace {

using Output = ExtractCloudBordersFromCorrespondingMeshBorders::Output;
using ExitCode = ExtractCloudBordersFromCorrespondingMeshBorders::ExitCode;

struct Inside {
    GPointDouble Middle;
    double Reach;  // from there, well within a hole: two fifths of the radius of a round one, or of the width of a slot
};

Inside InsideOf(const Multiline& border) {
    const GPointDouble origin = border[0];
    GVector3 middle, doubleArea;
    double length = 0.0;
    for (unsigned i = 0; i < border.GetPointCount(); ++i) {
        const GVector3 a = border[i] - origin, b = border[(i + 1) % border.GetPointCount()] - origin;
        middle += (a + b) * (0.5 * (b - a).Length());
        doubleArea += Cross(a, b);
        length += (b - a).Length();
    }
    return {origin + middle / length, 0.4 * doubleArea.Length() / length};
}

// Scattered points leave gaps whose borders are as long as those of small holes, but run around other points.
bool IsHole(const Details::BorderInCloudExtractor& extractor, const Multiline& border, const Multiline& reference) {
    return extractor.GetNumberNeighbors(extractor.GetPointInWorkingScale(InsideOf(border).Middle),
                                        extractor.GetDistanceInWorkingScale(InsideOf(reference).Reach)) == 0;
}

// The usual threshold passes over holes that are narrower, and may give a few corners of one, or a neighbouring hole.
// So the borders whose lengths don't agree with the mesh are sought again with a smaller one, and the better result
// counts.
void SeekNarrowHoles(Details::BorderInCloudExtractor& extractor,
                     const ExtractCloudBordersFromCorrespondingMeshBorders::Input& iParam, Output& output,
                     Thermometer* progress) {
    constexpr double Spacings = 4.0;                          // between points: a wider gap is a hole
    constexpr double Agreement = 0.15, LeastAgreement = 0.7;  // of the logarithms; a gap between points is no hole
    const std::vector<Multiline>& references = iParam.InputBordersOnCorrespondingMeshSeed;
    const auto mismatch = [&](std::size_t i, const std::shared_ptr<Multiline>& border) {
        if (!border) return std::numeric_limits<double>::infinity();
        return std::abs(std::log(border->GetLength() / references[i].GetLength()));
    };
    std::vector<std::size_t> doubtful;
    std::vector<const Multiline*> sought;
    for (std::size_t i = 0; i < references.size(); ++i) {
        if (!(references[i].GetLength() > 0.0) || mismatch(i, output.Borders[i]) <= Agreement) continue;
        doubtful.push_back(i);
        sought.push_back(&references[i]);
    }
    if (sought.empty()) return;

    extractor.m_HoleThreshold = Spacings * extractor.GetMeanDistance();
    Output again;
    extractor.ExtractNearestBorders(sought, iParam.InputMesh.Convert(), again.Borders, iParam.Options.CorrectBorders,
                                    &again.FlaggedPointSets, iParam.Options.TimeOutInMinutes, progress);
    for (std::size_t k = 0; k < doubtful.size(); ++k) {
        const std::size_t i = doubtful[k];
        if (!(mismatch(i, again.Borders[k]) < std::min(mismatch(i, output.Borders[i]), LeastAgreement))) continue;
        if (!IsHole(extractor, *again.Borders[k], references[i])) continue;
        output.Borders[i] = again.Borders[k];
        output.FlaggedPointSets[i] = std::move(again.FlaggedPointSets[k]);
    }
}

Result<Output, ExitCode> Run(const ExtractCloudBordersFromCorrespondingMeshBorders::Input& iParam) {
    const CloudBorderOptions& options = iParam.Options;
    const GPolyhedron& mesh = iParam.InputMesh.Convert();
    ProgressStages progress(iParam.Thermo, {1, 6, 3});
    Details::BorderInCloudExtractor extractor(iParam.InputCloud.Convert(), options, progress.Next());
    if (const auto& threshold = options.HoleThreshold)
        extractor.SetHoleThreshold(extractor.GetDistanceInWorkingScale(
            *threshold > 0.0 ? *threshold : 0.8 * extractor.ComputeMinimalHoleRadiusInNominalMesh(mesh)));

    Output output;
    extractor.ExtractNearestBorders(iParam.InputBordersOnCorrespondingMeshSeed, mesh, output.Borders,
                                    options.CorrectBorders, &output.FlaggedPointSets, options.TimeOutInMinutes,
                                    progress.Next());
    if (!options.HoleThreshold) SeekNarrowHoles(extractor, iParam, output, progress.Next());
    const bool isAnyFound = std::ranges::any_of(output.Borders, [](const auto& border) { return border != nullptr; });
    const bool isAnyFlagged =
        std::ranges::any_of(output.FlaggedPointSets, [](const auto& set) { return !set.empty(); });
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
