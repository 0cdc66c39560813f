// A segment that grows, cylinder by cylinder, with a walker at each end. Its direction is refitted after each, so it
// follows a band of points that bends a little. ExtractLineFromCloud drives it.
#pragma once

#include <array>

#include "kyl/algo/extraction/line/LineSegmentation.h"

namespace kyl::Algo::Extraction {

// "atStart" means the end Start, where the walk goes against the direction.
struct LineSegmentationConstructor : LineSegmentation {
    // Both ends are at the seed. The second length is not used.
    LineSegmentationConstructor(const GPointDouble& seed, double length, double width, double length2,
                                const std::optional<GPointDouble>& fixedCenter,
                                const std::optional<GVector3>& fixedDirection, const std::optional<GVector3>& origin);

    GPointDouble ComputeNextSelectionCenter(bool atStart) const;  // of the cylinder that adjoins that end, on the axis
    // Accepts that cylinder into the walker if its points are not bunched at one end, and at least 40 % as dense as the
    // walker's last ones were over the reference length. Else only the walker's status changes.
    static void ComputeNextCylinderSelection(const PointCloud& cloud, const LineSegmentationConstructor& segment,
                                             CylinderSelectionWalker& walker, double referenceLength, bool atStart);
    void InsertCylinderSelection(CylinderSelectionWalker& walker, bool atStart);
    // Refits the direction without turning it around, and puts both ends on the axis.
    void UpdateDirection();
    // Takes the last cylinder of each end back, unless fewer than three were inserted in all.
    void RemoveExtremities(std::array<CylinderSelectionWalker, 2>& walkers, int endSide, int startSide, int count);
    // The ends become the two centres, with Start the one nearer to the seed.
    void ReorderExtremities(const GPointDouble& seed, const CylinderSelection& first, const CylinderSelection& second);
    void SwapExtremities();  // and turns the direction around

    GPointDouble ProjectOnAxis(const GPointDouble& p) const;
    CylinderSelectionStatistics StatisticsOf(const PickedPoints& points) const;  // about their mean

    double Length;  // of the cylinders
    std::optional<GVector3> FixedDirection;
    GVector3 Direction;   // of length 1; null until it is updated
    PickedPoints Points;  // of the cylinders, as they came: neighbours may share some. The segment's cloud stays empty.
};

}  // namespace kyl::Algo::Extraction
