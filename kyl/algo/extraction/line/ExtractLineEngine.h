// The engine of ExtractLineFromCloud, for the extractions that fit many segments. It catches nothing.
#pragma once

#include "kyl/algo/extraction/line/ExtractLineFromCloud.h"
#include "kyl/algo/extraction/line/LineSegmentationConstructor.h"

namespace kyl::Algo::Extraction {

class ExtractLineFromCloud_internal {
public:
    using ExitCode = ExtractLineFromCloud::ExitCode;

    // Input and output are borrowed. A preselection, unless it is null or empty, gives the first direction in the place
    // of the ball around the seed.
    ExtractLineFromCloud_internal(const ExtractLineFromCloud::Input& input, ExtractLineFromCloud::Output& output,
                                  const PickedPoints* preselection);

    // The first cylinder; without points when it holds only the seed, or when there is no direction.
    LineSegmentationConstructor InitializeLine();
    // The same, with a verdict on it. Only this step finds that there is NotALine.
    Container::Result<std::optional<LineSegmentationConstructor>, ExitCode> StartLine();
    // A single pass leaves the ends coarse, and the width as it is. On success the output gets the line.
    ExitCode ExtractLine(bool singlePass);
    // After a success: the line with the points that the walk took.
    LineSegmentation GetSegment() const;
    void DivideCloud();  // and this writes the clouds of the output

private:
    // The first walks at the segment's End, the second at its Start.
    using Walkers = std::array<CylinderSelectionWalker, 2>;

    static void UpdateLinesParam(double length, LineSegmentationConstructor& segment, Walkers& walkers);
    static void ExtractSetOfLinesFromCloud(const PointCloud& cloud, LineSegmentationConstructor& segment,
                                           Walkers& walkers, int& count);
    ExitCode RefineLineExtremities(Walkers& walkers, LineSegmentationConstructor& segment);

    const ExtractLineFromCloud::Input& m_Input;
    ExtractLineFromCloud::Output& m_Output;
    PickedPoints m_Neighbourhood;
    std::optional<LineSegmentationConstructor> m_Segment;
};

}  // namespace kyl::Algo::Extraction
