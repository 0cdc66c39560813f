/*
 * Adapts the shared averaging of points to the older interface, with the method fixed to the mean.
 * Points enter a grid, the grid is reduced to average points, and these are gathered in groups;
 * angular sections are then cut from the result. The parameters stay with the caller and are
 * shared by the sections, so they must outlive them all.
 */
#include "kyl/algo/extraction/tunnel/legacy/AveragePoints.h"

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"

namespace kyl::Algo::TunnelExtractor_V1 {

AveragePoints::AveragePoints(AveragePointParameters* parameters, const Matrix3x4& matrixWorld2Local,
                             bool needToConvertToPolarCoordinates, bool, bool keepInputPoints)
    : Extraction::TunnelExtractorInternal::AveragePoints(
          parameters, matrixWorld2Local, needToConvertToPolarCoordinates,
          Extraction::TunnelExtractorInternal::AveragePoint_ComputationMethod::Mean),
      InputPoints(keepInputPoints ? std::make_unique<GCloud>() : nullptr),
      m_Parameters(parameters) {}

// Runs the whole sequence, whose order matters: averages need the filled grid, and groups need the
// averages. There are no neighbouring sections yet, hence the two nulls.
AveragePoints::AveragePoints(const GCloud& cloud, AveragePointParameters* parameters,
                             const Matrix3x4& matrixWorld2Local, bool needToConvertToPolarCoordinates, bool unused,
                             bool keepInputPoints)
    : AveragePoints(parameters, matrixWorld2Local, needToConvertToPolarCoordinates, unused, keepInputPoints) {
    for (const GPointDouble& p : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::Coordinate()))
        addPointInGrid(p);
    computeAveragePointsFromGrid();
    gatherAveragePointsInGroup(nullptr, nullptr);
}

AveragePoints::~AveragePoints() = default;

void AveragePoints::addPointInGrid(const GPointDouble& point) {
    AddPointInGrid(point);
    // The point is kept as given, before any conversion; a null InputPoints means that keeping was
    // not asked for.
    if (InputPoints) InputPoints->AddPointInMemory(point);
}

std::unique_ptr<AveragePoints> AveragePoints::getAngularSection(double width, unsigned index, bool onTop) const {
    auto section = std::make_unique<AveragePoints>(m_Parameters, Matrix3x4(), false, false, false);
    section->TakeAngularSection(*this, width, index, onTop);
    return section;
}

// A missing section is never close. With average points 0.1 apart, the tolerance is 0.3.
bool AveragePoints::isCloseTo(const std::unique_ptr<AveragePoints>& other) const {
    constexpr double Tolerance = 3.0;  // in distances between average points
    return other && HasRadiusNear(*other, Tolerance * m_Parameters->DistanceBetweenAveragePoints);
}

}  // namespace kyl::Algo::TunnelExtractor_V1
