// The two stages of TunnelExtractor, for callers who want to choose what it chooses by itself.
#pragma once

#include <optional>

#include "kyl/algo/extraction/tunnel/TunnelSlicer.h"
#include "kyl/data/cloud/PointCloud.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

class ExtractTunnel : public TunnelSlicer {
public:
    // Cloud and axis must outlive the object. The cloud gets an octree, and from the dense stage normals.
    ExtractTunnel(PointCloud& cloud, const Multiline& neutralAxis, double step, bool chainSelection,
                  bool computingDenseSegmentation, AveragePoint_ComputationMethod method)
        : TunnelSlicer(cloud.Convert(), neutralAxis, {step, chainSelection, method}),
          m_ComputingDenseSegmentation(computingDenseSegmentation) {}

    // Whether the lining grows as far as it can, or only once.
    bool IsComputingDenseSegmentation() const { return m_ComputingDenseSegmentation; }

    // The exterior points of all slices, in the order of the axis. None when no slice finds a wall.
    std::optional<PointCloud> ComputeCoarseExternalCloud(Thermometer* iThermo);

    // Grows the lining from the coarse points along their normals' planes, and splits the cloud. The thickness is the
    // least radius of a step. With iAddCloseSeeds, points within half of it carry the growth on too. False, with the
    // outputs as they were, when the coarse cloud has no normals, the thickness is below the absolute accuracy, or the
    // cloud is empty or can't be given normals. (ExtractTunnelDense.cpp)
    bool ComputeDenseExternalCloud(const PointCloud& iCoarseExternalCloud, double iSeparationTickness,
                                   PointCloud& oTunnelCloud, PointCloud& oNoisyCloud, Thermometer* iThermo,
                                   bool iAddCloseSeeds);

private:
    bool m_ComputingDenseSegmentation;
};

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
