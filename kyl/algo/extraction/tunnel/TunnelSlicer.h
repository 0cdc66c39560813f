// Cuts a tunnel across its axis at even steps, and finds the wall in each slice: what both extractors start with.
#pragma once

#include <span>
#include <vector>

#include "kyl/algo/extraction/tunnel/ExtractSlice.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

class TunnelSlicer {
public:
    static constexpr double MostSlices = 1e6;  // an axis that would take more gets none

    // Cloud and axis must outlive the slicer, and the slicer its slices.
    TunnelSlicer(GCloud& cloud, const Multiline& neutralAxis, const ExtractSliceParameters& parameters)
        : m_Cloud(cloud), m_NeutralAxis(neutralAxis), m_SliceParameters(parameters) {}

    const GMultiLine& GetNeutralAxis() const;
    double GetStep() const { return m_SliceParameters.Step; }
    void SetStep(double step) { m_SliceParameters.Step = step; }

    // Appends the points of the axis at half a step from its start, and then at every step before its end.
    void ComputeListOfCuttingPositions(std::vector<GPointDouble>& oListOfCuttingPositions, Thermometer* iThermo) const;
    // For a point of the axis: the smooth tangent, and the arc length.
    void GetPointInformationOfNeutralAxis(const GPointDouble& point, GVector3& oTangent, double& oDistance) const;

    // ---- Slice is this ExtractSlice, or that of TunnelExtractor_V1
    // Appends a slice for each position, and computes all in parallel. Returns their mean error, in which those
    // without a line count as 0. Builds the cloud's octree if it is missing.
    template <class Slice>
    double ComputeAllExteriorSlices(const std::vector<GPointDouble>& iListOfCuttingPositions,
                                    std::vector<Slice>& oAllSlices, Thermometer* iThermo);
    template <class Slice>
    static double ComputeSomeExteriorSlices(std::span<Slice> slices, Thermometer* progress);  // the sum of their errors
    template <class Slice>
    static double ComputeExteriorLineOfSlice(Slice& slice, Thermometer* progress) {  // its error
        return slice.Init(progress) ? slice.ExtractLine(progress) : 0.0;
    }

protected:
    GCloud& m_Cloud;
    const Multiline& m_NeutralAxis;
    ExtractSliceParameters m_SliceParameters;
};

template <class Slice>
double TunnelSlicer::ComputeSomeExteriorSlices(std::span<Slice> slices, Thermometer* progress) {
    General::ThermProgress steps(progress, double(slices.size()));
    double sum = 0.0;
    for (Slice& slice : slices) {
        sum += ComputeExteriorLineOfSlice(slice, nullptr);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    return sum;
}

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
