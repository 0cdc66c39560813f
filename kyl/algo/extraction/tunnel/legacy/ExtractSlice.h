// The slice of GCloud::TunnelExtract: TunnelExtractorInternal::ExtractSlice, which tells what the members do, under the
// older names.
#pragma once

#include "kyl/algo/extraction/tunnel/ExtractSlice.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
class TunnelSlicer;
}

namespace kyl::Algo::TunnelExtractor_V1 {

// It bridges smaller steps of the wall.
struct ExtractSliceParameters : Extraction::TunnelExtractorInternal::ExtractSliceParameters {
    ExtractSliceParameters(double step, bool chainSelection);
};

class ExtractSlice : Extraction::TunnelExtractorInternal::ExtractSlice {
public:
    using Extraction::TunnelExtractorInternal::ExtractSlice::ExtractSlice;

    bool init(Thermometer* progress) { return Init(progress); }
    double extractLine(Thermometer* progress) { return ExtractLine(progress); }

    double getPosition() const { return GetPosition(); }
    GPointDouble getCenter() const { return GetCenter(); }
    GMultiLine* getComputedLine() { return m_ComputedLine.get(); }
    // Appends the points of the wall, with scanning directions away from the axis.
    void getCloudFromExteriorPoints(GCloud& cloud) const;
    void getCloudFromComputedLine(GCloud& cloud) const;  // the same with the vertices of the line

private:
    friend class Extraction::TunnelExtractorInternal::TunnelSlicer;
};

}  // namespace kyl::Algo::TunnelExtractor_V1
