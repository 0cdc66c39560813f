/*
 * Sets the older extractor's slice parameters and exports a slice's results as clouds. Wall points
 * are stored in the slice's local frame and are brought to world coordinates on the way out, while
 * the line's vertices are used as they are. Both exports give each point a direction that leads
 * away from the axis.
 */
#include "kyl/algo/extraction/tunnel/legacy/ExtractSlice.h"

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Algo::TunnelExtractor_V1 {
namespace {

// The data holds the address of the point, which must stay alive until AddPoint returns.
void AddWithScanDirection(CloudCore& cloud, const GPointDouble& point, const GVector3& direction) {
    Data::Cloud::GCloudPointData data;
    data.Point = &point;
    data.AddExtraData<Data::ExtraData::CloudScanDirExtraData>(direction);
    cloud.AddPoint(data, true);
}

}  // namespace

ExtractSliceParameters::ExtractSliceParameters(double step, bool chainSelection)
    : Extraction::TunnelExtractorInternal::ExtractSliceParameters(
          step, chainSelection, Extraction::TunnelExtractorInternal::AveragePoint_ComputationMethod::Mean) {
    // The float literals are deliberate in effect: 0.05f widened to double is slightly more than
    // 0.05, so dropping the suffix changes the value.
    RelativeAverageSpacing = double(0.05f);
    RelativeGroupThreshold = double(0.02f);
    RelativeAllowedGap = 3.0;
    NbEndVerticesToJoin = 0;
    IsClosenessFixed = true;
}

void ExtractSlice::getCloudFromExteriorPoints(GCloud& cloud) const {
    for (const GPointDouble& local : m_ExteriorPoints) {
        // Local y runs along the axis and is left out: a point at (3, 5, 4) gets the direction
        // (0.6, 0, 0.8).
        const GVector3 radial = GVector3(local.x, 0.0, local.z).Normalized();
        AddWithScanDirection(CoreOf(cloud), m_MatrixLocal2World * local, m_MatrixLocal2World * radial);
    }
}

void ExtractSlice::getCloudFromComputedLine(GCloud& cloud) const {
    // A slice without a line adds nothing.
    if (!m_ComputedLine) return;
    for (std::size_t i = 0; i < m_ComputedLine->GetPointCount(); ++i) {
        const GPointDouble& vertex = m_ComputedLine->GetPoint(i);
        AddWithScanDirection(CoreOf(cloud), vertex, (vertex - getCenter()).Normalized());
    }
}

}  // namespace kyl::Algo::TunnelExtractor_V1
