/*
 * Follows the border of a cloud from a seed point, with the costly preparation kept apart from the
 * single pick. Initialize builds an Impl, which holds the cloud, the options and an extractor, and
 * Compute hands each seed to it. There the seed is brought to the extractor's working scale, moved
 * to a border if that was asked for, and given to WalkBorder. The points where the walk failed or
 * was corrected then decide the exit code. Compute answers NotInitialized until an Initialize has
 * succeeded.
 */
#include "kyl/algo/extraction/border/ExtractCloudBordersFromPoints.h"

#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

class ExtractCloudBordersFromPoints::Impl {
public:
    // Members are initialized in the order of their declaration, not of this list. The extractor
    // reads m_Cloud and m_Options, and the radius comes from the extractor, so the declarations
    // below must keep their order.
    explicit Impl(const InitializationParams& params)
        : m_Cloud(params.InputCloud),
          m_Options(params.Options),
          m_Snaps(params.SnapSeedToBorder),
          m_Repairs(!params.StopExtractionAtFirstError),
          m_Extractor(m_Cloud.Convert(), m_Options, params.Thermo),
          m_MinimumRadiusToSeekABorder(m_Extractor.GetMinimumRadiusToSeekABorder(0.1)) {
        // An empty optional compares less than any number, so a missing threshold and a negative
        // one both fail this test and leave the extractor's own in place. Zero passes and is set.
        if (m_Options.HoleThreshold >= 0.0)
            m_Extractor.SetHoleThreshold(m_Extractor.GetDistanceInWorkingScale(*m_Options.HoleThreshold));
    }

    Result<Output, ExitCode> Follow(const Input& input) {
        // Everything from here on is in the working scale, so the seed is converted before it is
        // compared with points of the extractor.
        GPointDouble seed = m_Extractor.GetPointInWorkingScale(input.SeedPoint);
        if (m_Snaps) seed = Snapped(seed);

        std::vector<Details::Extractor::Border> borders;
        Details::Extractor::IndexSet corrected, failed;
        const auto border = Details::WalkBorder(m_Extractor, {.Seed = &seed,
                                                              .CorrectBorders = m_Options.CorrectBorders,
                                                              .Draw = input.DrawCallback,
                                                              .TimeOutInMinutes = m_Options.TimeOutInMinutes,
                                                              .Progress = input.Thermo,
                                                              .Borders = &borders,
                                                              .Corrected = &corrected,
                                                              .Failed = &failed,
                                                              .Repair = m_Repairs});
        Output output{border ? *border : Multiline(), Details::ListFlagged(failed, corrected)};
        // The flags are looked at first, so a border that was found after a correction is still
        // returned, but with PointsFlagged.
        if (!output.FlaggedPointIndexes.empty()) return {std::move(output), ExitCode::PointsFlagged};
        return {std::move(output), border ? ExitCode::Success : ExitCode::NoBorder};
    }

private:
    // A place in a hole passes the border test too, but only a point of the cloud can start a march.
    GPointDouble Snapped(const GPointDouble& seed) const {
        Details::Index index = m_Extractor.GetNearestPointIndex(seed);
        // NoPoint is ruled out first, so that the border test gets a real index.
        if (index != m_Extractor.NoPoint() && TestBorder(m_Extractor, index,
                                                         {.Permute = m_Options.EnablePermutations,
                                                          .Filter = m_Options.UseNormalFilter,
                                                          .CheckVoxel = m_Options.UseOptimization}))
            return seed;
        // The search for a border point goes no further than the radius fixed at construction. If
        // it finds none, the seed stays where it is, and the walk decides what becomes of it.
        index = m_Extractor.GetNearestPointIndexAtBorder(seed, m_MinimumRadiusToSeekABorder, false, nullptr);
        return index != m_Extractor.NoPoint() ? m_Extractor.GetPoint(index) : seed;
    }

    const PointCloud m_Cloud;  // keeps it alive for the extractor
    const CloudBorderOptions m_Options;
    const bool m_Snaps, m_Repairs;
    Details::BorderInCloudExtractor m_Extractor;
    const double m_MinimumRadiusToSeekABorder;
};

ExtractCloudBordersFromPoints::Status ExtractCloudBordersFromPoints::Initialize(const InitializationParams& iParams) {
    KYL_TRACE(iParams.InputCloud, iParams.StopExtractionAtFirstError, iParams.Options.TimeOutInMinutes,
              iParams.Options.EnablePermutations, iParams.Options.ForceNormalComputations, iParams.Options.StoreNormals,
              iParams.Options.UseNormalFilter, iParams.Options.UseOptimization, iParams.Options.WorkInMeanDistanceUnit,
              iParams.Options.HoleThreshold, iParams.Thermo);
    return RunAlgorithm(Status::Failed, [&] {
        // The pointer changes only once the new Impl is complete, so a constructor that throws
        // leaves the former one in use. Copies of this object made earlier keep the Impl they had.
        m_Impl = std::make_shared<Impl>(iParams);
        return Status::Ready;
    });
}

auto ExtractCloudBordersFromPoints::Compute(const Input& iParams) -> Result<Output, ExitCode> {
    KYL_TRACE(iParams.SeedPoint, iParams.Thermo);
    // Must come before the call below, which dereferences the pointer.
    if (!m_Impl) return {{}, ExitCode::NotInitialized};
    return RunAlgorithm(ExitCode::UnexpectedError, &Impl::Follow, *m_Impl, iParams);
}

}  // namespace kyl::Algo::Extraction
