// What all slices of one tunnel share.
#pragma once

#include <cstdint>

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

// How one point comes to stand for those of a cell. Other values count as Mean.
enum class AveragePoint_ComputationMethod : std::uint32_t {
    Mean = 0,
    Median = 1,  // the point nearest to the mean
};

struct ExtractSliceParameters {
    ExtractSliceParameters(double step, bool chainSelection, AveragePoint_ComputationMethod method)
        : Step(step), ChainSelection(chainSelection), ComputationMethod(method) {}

    double Step;                           // between slices, and along the wall between angular sections
    double RelativeAverageSpacing = 0.05;  // of average points, in radii of the slice
    double RelativeGroupThreshold = 0.02;  // groups with less than that share of the fullest one are dropped
    std::uint32_t MinNbAngularSections = 40;
    std::uint32_t NbPointsPerAngularSection = 100;  // that a slice reads
    bool ChainSelection;                            // has no effect: the search for seeds switches it off for good
    // So many vertices at the facing ends of two lines are tried for a joint. 0: no joints, but gaps are merged twice.
    std::uint32_t NbEndVerticesToJoin = 5;
    bool ProjectOnSlice = false;  // exterior points lose their offset along the axis
    AveragePoint_ComputationMethod ComputationMethod;
    double RelativeAllowedGap = 10.0;  // between the radii of lines that are merged, in grouping distances
    // Sections are close within three spacings of average points. Else that depends on their width and on the radius.
    bool IsClosenessFixed = false;
    // For GCloud::TunnelExtract: the mesh runs through the vertices of the lines, else through the exterior points.
    bool MeshWithScanDirections = true;
};

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
