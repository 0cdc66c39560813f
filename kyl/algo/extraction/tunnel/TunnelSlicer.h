// Cuts a tunnel across its axis at even steps, and finds the wall in each slice: what both extractors start with.
#pragma once

#include <span>
#include <vector>

#include "kyl/algo/extraction/tunnel/ExtractSlice.h"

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
    // Appends a slice for each position, and computes all in parallel. Returns their mean error, in which those
    // without a line count as 0. Builds the cloud's octree if it is missing.
    double ComputeAllExteriorSlices(const std::vector<GPointDouble>& iListOfCuttingPositions,
                                    std::vector<ExtractSlice>& oAllSlices, Thermometer* iThermo);
    static double ComputeExteriorLineOfSlice(ExtractSlice& slice, Thermometer* progress);  // its error
    // For a point of the axis: the smooth tangent, and the arc length.
    void GetPointInformationOfNeutralAxis(const GPointDouble& point, GVector3& oTangent, double& oDistance) const;
    static std::vector<const ExtractSlice*> SortedAlongAxis(std::span<const ExtractSlice> slices);

protected:
    GCloud& m_Cloud;
    const Multiline& m_NeutralAxis;
    ExtractSliceParameters m_SliceParameters;
};

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
