/*
 * Keeps a segment's ends, its points and their statistics together: UpdateInCloud derives the last
 * two from the ends and the width, and must be called again when either changes.
 */
#include "kyl/algo/extraction/line/LineSegmentation.h"

#include "kyl/algo/extraction/line/ExtractLineHelper.h"
#include "kyl/data/feature/fitted/FLine.h"

namespace kyl::Algo::Extraction {

LineSegmentation::LineSegmentation(double width, const GPointDouble& start, const GPointDouble& end,
                                   const PointCloud& cloud)
    : Width(width), Cloud(cloud), Start(start), End(end), Statistics({}, GVector3(start)) {}

LineSegmentation::LineSegmentation(double width, const GPointDouble& point,
                                   const std::optional<GPointDouble>& fixedCenter,
                                   const std::optional<GVector3>& origin)
    : Width(width), Start(point), End(point), Statistics(fixedCenter, origin) {}

LineSegmentation& LineSegmentation::operator=(const LineSegmentation& other) {
    Width = other.Width;
    // The clone keeps later changes to one segment's points out of the other; the copy constructor
    // relies on this too.
    Cloud = other.Cloud.Clone();
    Start = other.Start;
    End = other.End;
    Statistics = other.Statistics;
    return *this;
}

void LineSegmentation::ReorderExtremities(Side side, const GPointDouble& point) {
    const double toStart = (Start - point).SquareLength(), toEnd = (End - point).SquareLength();
    // With squared distances of 9 to Start and 4 to End, Side::Start swaps them and Side::End does
    // not. At equal distances the order stays.
    if ((side == Side::Start && toStart > toEnd) || (side == Side::End && toEnd > toStart)) SwapExtremities();
}

void LineSegmentation::UpdateInCloud(const PointCloud& cloud) {
    Cloud = ExtractLineHelper::PointsAlong(cloud, Start, End, Width);
    // Without the reset, the points of the previous selection would go on counting.
    Statistics.Reset();
    Statistics.AddPoints(Cloud);
}

void LineSegmentation::Dump(DebugTool::DumpEmpty& tool, const std::string& name, const PathMaker&) const {
    tool.Feature(name, Data::Feature::FLine(Start, End));
}

}  // namespace kyl::Algo::Extraction
