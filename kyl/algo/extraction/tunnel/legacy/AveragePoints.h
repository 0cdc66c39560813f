// The average points of the older tunnel extractor: those of TunnelExtractorInternal::AveragePoints, which tells what
// the members do, under the older names. An average point is always a mean here, and the object can be made from a
// whole cloud.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <vector>

#include "kyl/algo/extraction/tunnel/AveragePoints.h"

namespace kyl::Algo::TunnelExtractor_V1 {

// CloseTolerance isn't read: sections are close within three distances between average points.
using AveragePointParameters = Extraction::TunnelExtractorInternal::AveragePointParameters;

class AveragePoints : Extraction::TunnelExtractorInternal::AveragePoints {
public:
    using AveragePoint = Extraction::TunnelExtractorInternal::AveragePoint;

    // The parameters are borrowed. The fourth argument has no effect.
    AveragePoints(AveragePointParameters* parameters, const Matrix3x4& matrixWorld2Local,
                  bool needToConvertToPolarCoordinates, bool, bool keepInputPoints);
    // Filled with the whole cloud, averaged and grouped.
    AveragePoints(const GCloud& cloud, AveragePointParameters* parameters, const Matrix3x4& matrixWorld2Local,
                  bool needToConvertToPolarCoordinates, bool, bool keepInputPoints);
    ~AveragePoints();

    void addPointInGrid(const GPointDouble& point);
    void computeAveragePointsFromGrid() { ComputeAveragePointsFromGrid(); }
    void gatherAveragePointsInGroup(const std::list<AveragePoint>* previous, const std::list<AveragePoint>* next) {
        GatherAveragePointsInGroup(previous, next);
    }
    std::unique_ptr<AveragePoints> getAngularSection(double width, unsigned index, bool onTop) const;
    void removeNotEnoughRepresentedGroup() { RemoveNotEnoughRepresentedGroup(); }
    void restoreAllGroups() { RestoreAllGroups(); }
    void setOnTop(bool onTop) { SetOnTop(onTop); }

    void selectMostRepresentativePoint(const std::vector<std::unique_ptr<AveragePoints>>& previous) {
        SelectMostRepresentativePoint(previous);
    }
    bool setSelectedPoint(const GPointDouble& polar) { return SetSelectedPoint(polar); }
    void unSelectPoint() { UnselectPoint(); }
    bool hasSelectedPoint() const { return HasSelectedPoint(); }
    GPointDouble getSelectedPoint() const { return GetSelectedPoint(); }
    GPointDouble getSelectedPointInEuclideanCoordinates() const { return GetSelectedPointInEuclideanCoordinates(); }
    GPointDouble* getBestSeed() { return const_cast<GPointDouble*>(GetBestSeed()); }  // which may be moved
    bool isCloseTo(const std::unique_ptr<AveragePoints>& other) const;

    std::unique_ptr<GCloud> InputPoints;  // as they were added, if they are kept; else null

private:
    friend class Extraction::TunnelExtractorInternal::PreviousSections;

    AveragePointParameters* m_Parameters;
};

}  // namespace kyl::Algo::TunnelExtractor_V1
