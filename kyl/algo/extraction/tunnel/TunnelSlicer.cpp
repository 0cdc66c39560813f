// Cuts a tunnel into slices at equal steps along its axis. Slices are computed in small batches on all cores, and their
// errors are then summed in a fixed order.
#include "kyl/algo/extraction/tunnel/TunnelSlicer.h"

#include <algorithm>
#include <numeric>

#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"
#include "kyl/algo/extraction/tunnel/legacy/ExtractSlice.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/PointAlong_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Logger.h"
#include "kyl/foundation/Logger_internal.h"
#include "kyl/foundation/ThreadAlgo.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
namespace {

using Log::Verbosity;

// Batches are cut by this number and not by the count of cores, so the errors are grouped the same
// way whatever the number of threads.
constexpr std::size_t SlicesPerBatch = 5;  // whose errors are summed up together

// Takes a copy because the zeros are erased from it: they count in the number of slices but not in
// the statistics. Counts of 0, 40 and 60 log 3 slices, then min 40, max 60 and avg 50.00. With
// nothing but zeros it stops before minmax, which needs a non-empty range.
void LogDiscretization(std::vector<unsigned> counts) {
    if (!Logger().IsActivated()) return;
    Logger().LogFormatted(Verbosity::Progress, "Number of slices: {}", counts.size());
    std::erase(counts, 0u);
    if (counts.empty()) return;
    const auto [least, most] = std::ranges::minmax(counts);
    Logger().LogFormatted(Verbosity::Progress, "Discretization slice: min: {}, max: {}, avg: {:.2f}", least, most,
                          std::accumulate(counts.begin(), counts.end(), 0.0) / double(counts.size()));
}

}  // namespace

const GMultiLine& TunnelSlicer::GetNeutralAxis() const { return m_NeutralAxis.Convert(); }

void TunnelSlicer::ComputeListOfCuttingPositions(std::vector<GPointDouble>& oListOfCuttingPositions,
                                                 Thermometer* iThermo) const {
    KYL_TRACE(oListOfCuttingPositions, iThermo);
    const double step = GetStep();
    // Negated so that NaN is turned away too. A negative step would walk backwards and never reach
    // the length.
    if (!(step > 0.0)) return;
    const double length = m_NeutralAxis.GetLength();
    Logger().LogFormatted(Verbosity::Progress, "Length of the neutral axis: {}", length);
    // Keeps the loop bounded: with a step of 0.5, an axis longer than 500000 gets no positions. A
    // NaN length also ends here.
    if (!(length / step <= MostSlices)) return;

    // An axis of length 10 with step 4 is cut at 2 and 6, as 10 is no longer below the length. One
    // of length 2 gets no cut at this step.
    for (double distance = 0.5 * step; distance < length; distance += step) {
        GPointDouble point;
        if (MultilineToolbox::PointAlong(m_NeutralAxis, distance, point) == MultilineToolbox::CurvilinearPointFound) {
            oListOfCuttingPositions.push_back(point);
        }
    }
    DebugTool::Dump().Cloud("cutting_points", oListOfCuttingPositions);
}

// The search for the arc length also yields the segment and the ratio along it, and the tangent is
// averaged at that place.
void TunnelSlicer::GetPointInformationOfNeutralAxis(const GPointDouble& point, GVector3& oTangent,
                                                    double& oDistance) const {
    std::uint32_t segment = 0;
    double ratio = 0.0;
    oDistance = 0.0;
    MultilineToolbox::CurvilinearDistance(m_NeutralAxis, point, oDistance, &segment, &ratio);
    ratio = std::clamp(ratio, 0.0, 1.0);  // at a vertex, rounding may leave it just outside
    oTangent = Approximation::MultilineTangentMeanOnPoint::Compute({m_NeutralAxis, segment, ratio, true}).Output;
}

// Slices are set up one after the other, then computed in parallel. Those already in oAllSlices
// are computed again and enter the mean, so pass an empty vector to get the new ones alone.
template <class Slice>
double TunnelSlicer::ComputeAllExteriorSlices(const std::vector<GPointDouble>& iListOfCuttingPositions,
                                              std::vector<Slice>& oAllSlices, Thermometer* iThermo) {
    KYL_TRACE(iListOfCuttingPositions, oAllSlices, iThermo);
    const Partition::Octree3D::VoxBaseMulti* const octree = m_Cloud.GetOctree(true);
    Logger().Log(Verbosity::Progress, "Compute distance of points and get smooth tangent along neutral axis");
    for (const GPointDouble& centre : iListOfCuttingPositions) {
        GVector3 tangent;
        double position = 0.0;
        GetPointInformationOfNeutralAxis(centre, tangent, position);
        oAllSlices.emplace_back(position, tangent, centre, octree, &m_SliceParameters);
    }

    Logger().Log(Verbosity::Progress, "Exterior point calculation");
    // Without slices, the mean at the end would be 0/0.
    if (oAllSlices.empty()) return 0.0;
    // Taken after the last emplace_back, since growth of the vector would leave the span dangling.
    const std::span<Slice> slices(oAllSlices);
    // Of each batch. They are summed afterwards, in an order that no thread changes.
    std::vector<double> errors((slices.size() + SlicesPerBatch - 1) / SlicesPerBatch);
    // Each batch writes its own element of errors, so no lock is needed. The last one may be
    // short: 12 slices make (12 + 4) / 5 = 3 batches, and the third starts at 10 and takes the 2
    // that remain. Progress is reported by the parallel loop, hence the nullptr.
    const auto computeSome = [&](std::size_t first, std::size_t last) {
        for (std::size_t i = first; i < last; ++i) {
            const std::span<Slice> rest = slices.subspan(i * SlicesPerBatch);
            errors[i] = ComputeSomeExteriorSlices(rest.first(std::min(SlicesPerBatch, rest.size())), nullptr);
        }
    };
    using namespace Multithread::ThreadAlgo;
    ParallelForEachDynDistributionReduce(0, errors.size(), 1, NoReductionValue, computeSome, NoReductionValue, iThermo);

    std::vector<unsigned> sectionCounts;
    for (const Slice& slice : slices) sectionCounts.push_back(slice.GetNbAngularSections());
    LogDiscretization(std::move(sectionCounts));
    return std::accumulate(errors.begin(), errors.end(), 0.0) / double(slices.size());
}

// The template's body is in this source file, so a further slice type needs its own instantiation
// here to link.
template double TunnelSlicer::ComputeAllExteriorSlices(const std::vector<GPointDouble>&, std::vector<ExtractSlice>&,
                                                       Thermometer*);
// This slice inherits privately; its friend declaration for TunnelSlicer is what lets Init and
// ExtractLine be called on it.
template double TunnelSlicer::ComputeAllExteriorSlices(const std::vector<GPointDouble>&,
                                                       std::vector<TunnelExtractor_V1::ExtractSlice>&, Thermometer*);

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
