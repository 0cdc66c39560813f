/*
 * Gathers the coarse points of the tunnel wall. Cutting positions are turned into slices, the
 * slices are put in order of arc length, and those with a closed line append their wall points to
 * one cloud. Each point brings an outward normal, which the dense stage needs to use it as a seed.
 */
#include "kyl/algo/extraction/tunnel/ExtractTunnel.h"

#include <algorithm>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Logger.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

std::optional<PointCloud> ExtractTunnel::ComputeCoarseExternalCloud(Thermometer* iThermo) {
    KYL_TRACE(iThermo);
    using Log::Verbosity;
    DebugTool::LoggerEmpty& log = DebugTool::DebugToolsManager::GetInstance().Log();

    log.Log(Verbosity::Progress, "Compute the list of points to process");
    std::vector<GPointDouble> positions;
    ComputeListOfCuttingPositions(positions, iThermo);
    if (positions.empty()) {
        log.Log(Verbosity::Warning, "No cutting points found");
        return std::nullopt;
    }

    log.Log(Verbosity::Progress, "Compute exterior line of every slices");
    ProgressStages progress(iThermo, {0.7, 0.05});
    std::vector<ExtractSlice> slices;
    ComputeAllExteriorSlices(positions, slices, progress.Next());

    log.Log(Verbosity::Progress, "Sort computed slices");
    // The order of the result rests on this sort: rings follow the axis, and points within a ring
    // follow the rising angle.
    std::ranges::stable_sort(slices, {}, &ExtractSlice::GetPosition);

    log.Log(Verbosity::Progress, "Extract exterior points");
    const bool isProjected = m_SliceParameters.ProjectOnSlice;
    PointCloud rings;
    General::ThermProgress steps(progress.Next(), double(slices.size()));
    for (const ExtractSlice& slice : slices) {
        // A slice can hold one or two exterior points and still have no line. They are left out,
        // as a normal is taken from a point's neighbours on the ring.
        if (slice.GetComputedLine()) slice.AddExteriorPointsToCloud(rings.Convert(), isProjected);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    log.LogFormatted(Verbosity::Progress, "Number of exterior points: {}", rings.GetPointCount());
    // Also true when slices were computed but none has a line.
    if (rings.IsEmpty()) {
        log.Log(Verbosity::Warning, "No slices to process");
        return std::nullopt;
    }
    if (DebugTool::DumpEmpty& dump = DebugTool::Dump(); dump.IsActivated()) {
        const char* const name = isProjected ? "extracted_slice_points__projected_on_slice"
                                             : "extracted_slice_points__not_projected_on_slice";
        DebugTool::DumpEmpty::_DumpCloudWithDirections(dump, name, rings.Convert(), true, true);
    }
    return rings;
}

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
