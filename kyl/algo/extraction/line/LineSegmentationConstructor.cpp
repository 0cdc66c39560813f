// A line in a cloud, such as a cable, grows at both ends by one cylinder after the other. A cylinder is refused when it
// holds far fewer points than the one before, or when these only fill its near end. The direction follows from all
// points so far.
#include "kyl/algo/extraction/line/LineSegmentationConstructor.h"

namespace kyl::Algo::Extraction {

LineSegmentationConstructor::LineSegmentationConstructor(const GPointDouble& seed, double length, double width, double,
                                                         const std::optional<GPointDouble>& fixedCenter,
                                                         const std::optional<GVector3>& fixedDirection,
                                                         const std::optional<GVector3>& origin)
    : LineSegmentation(width, seed, fixedCenter, origin), Length(length), FixedDirection(fixedDirection) {}

GPointDouble LineSegmentationConstructor::ProjectOnAxis(const GPointDouble& p) const {
    const GPointDouble centre = Statistics.GetCenter();
    // Holds only for a Direction of length 1. While that is null, any point lands on the centre.
    return centre + Dot(p - centre, Direction) * Direction;
}

CylinderSelectionStatistics LineSegmentationConstructor::StatisticsOf(const PickedPoints& points) const {
    // A fixed centre of the segment is not passed on: GetCenter must give the mean of these points
    // alone, or it couldn't show whether they are bunched.
    CylinderSelectionStatistics statistics({}, Statistics.Origin());
    statistics.AddPoints(points);
    return statistics;
}

GPointDouble LineSegmentationConstructor::ComputeNextSelectionCenter(bool atStart) const {
    const GVector3 half = Direction * (Length / 2.0);
    // With a length of 1 and End at 2 along the axis, the centre is at 2.5 and the cylinder
    // reaches from 2 to 3.
    return atStart ? ProjectOnAxis(Start) - half : ProjectOnAxis(End) + half;
}

void LineSegmentationConstructor::ComputeNextCylinderSelection(const PointCloud& cloud,
                                                               const LineSegmentationConstructor& segment,
                                                               CylinderSelectionWalker& walker, double referenceLength,
                                                               bool atStart) {
    constexpr double LeastDensity = 0.4;   // of that of the cylinder before
    constexpr double LargestOffset = 0.4;  // of the length: beyond it, the line ends in the cylinder's first fifth

    const GPointDouble centre = segment.ComputeNextSelectionCenter(atStart);
    const GVector3 axis = segment.Direction.Normalized();
    const GVector3 half = axis * (segment.Length / 2.0);
    PickedPoints selected;
    // Before the first UpdateDirection there is no axis to pick along, and the result is Empty.
    if (axis.IsValid()) selected = PickInCylinder(cloud, centre + half, centre - half, segment.Width);
    if (selected.empty()) {
        walker.Status = CylinderSelectionStatus::Empty;
        return;
    }

    const CylinderSelectionStatistics statistics = segment.StatisticsOf(selected);
    // The walker's points are those it accepted last. Ten of them over a reference length of 1 let
    // a cylinder of length 0.5 expect 5, so 2 points pass and 1 does not. A walker without points
    // expects 0, which skips the density test.
    const double expected = double(walker.Points.size()) * (segment.Length / referenceLength);
    if ((expected > 0.0 && statistics.Count() / expected < LeastDensity) ||
        std::abs(Dot(statistics.GetCenter() - centre, axis)) > LargestOffset * segment.Length) {
        walker.Status = CylinderSelectionStatus::Rejected;
        return;
    }
    // Only the CylinderSelection part is replaced, and only on acceptance: after a refusal the old
    // points still serve as the measure for another try.
    static_cast<CylinderSelection&>(walker) = {std::move(selected), centre, CylinderSelectionStatus::Accepted,
                                               statistics};
}

void LineSegmentationConstructor::InsertCylinderSelection(CylinderSelectionWalker& walker, bool atStart) {
    // The status is not looked at. After a refusal the walker still holds its last points, so a
    // call then would add them a second time.
    if (walker.Points.empty()) return;
    Points.insert(Points.end(), walker.Points.begin(), walker.Points.end());
    Statistics += walker.Statistics;
    if (atStart)
        Start = walker.Center - Direction * (Length / 2.0);
    else
        End = walker.Center + Direction * (Length / 2.0);
    UpdateDirection();
    // A later probe may overwrite the walker's points; this copy stays what was really inserted,
    // for RemoveExtremities to take back.
    walker.PreviousPoints = walker.Points;
}

void LineSegmentationConstructor::UpdateDirection() {
    const GVector3 direction = FixedDirection ? FixedDirection->Normalized() : Statistics.GetPrincipalDirection();
    // A principal direction may come out with either sign, so the one that agrees with the last
    // Direction is taken. This also keeps a fixed direction turned around after SwapExtremities.
    // The first time Direction is null, the product is 0, and the sign stays as it comes.
    Direction = Dot(direction, Direction) < 0.0 ? -direction : direction;
    // New points shift the centre as well as the direction, so both ends have to move onto the new
    // axis.
    End = ProjectOnAxis(End);
    Start = ProjectOnAxis(Start);
}

void LineSegmentationConstructor::RemoveExtremities(std::array<CylinderSelectionWalker, 2>& walkers, int endSide,
                                                    int startSide, int count) {
    // Taking back one cylinder at each end would leave nothing of one or two.
    if (count == 1 || count == 2) return;
    const auto takeBack = [&](CylinderSelectionWalker& walker, GPointDouble& extremity, const GVector3& inwards) {
        if (walker.PreviousPoints.empty()) return;
        extremity += inwards;
        RemovePoints(Points, walker.PreviousPoints);
        // Not the walker's statistics: they may be those of a cylinder that was only probed.
        Statistics -= StatisticsOf(walker.PreviousPoints);
        // Once cleared, a second call takes nothing more from this end.
        walker.PreviousPoints.clear();
    };
    SortAndUnite(Points);
    // Taken from Start to End rather than from Direction, so it leads inwards from Start whichever
    // way Direction points. It is computed before either end moves: with a length of 1, ends at 0
    // and 5 become 1 and 4.
    const GVector3 step = GetDirection() * Length;
    takeBack(walkers[startSide], Start, step);
    takeBack(walkers[endSide], End, -step);
}

void LineSegmentationConstructor::ReorderExtremities(const GPointDouble& seed, const CylinderSelection& first,
                                                     const CylinderSelection& second) {
    Start = first.Center;
    End = second.Center;
    // This may swap the two ends, but it doesn't touch Direction.
    LineSegmentation::ReorderExtremities(Side::Start, seed);
}

void LineSegmentationConstructor::SwapExtremities() {
    LineSegmentation::SwapExtremities();
    // Without this, UpdateDirection would go back to the old sign, and the next cylinder at either
    // end would lie inside the segment.
    Direction = -Direction;
}

}  // namespace kyl::Algo::Extraction
