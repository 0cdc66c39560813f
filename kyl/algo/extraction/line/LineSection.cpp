/*
 * Cuts a polyline into segments that gather their own points from the cloud, and joins such
 * segments into a polyline again.
 */
#include "kyl/algo/extraction/line/LineSection.h"

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Extraction {

LineSection::LineSection(const PointCloud& cloud, const Multiline& line, double width) {
    // Counting from 1 gives n - 1 segments for n points, and none for an empty line or a lone
    // point.
    for (unsigned i = 1; i < line.GetPointCount(); ++i)
        Segments.emplace_back(width, line[i - 1], line[i]).UpdateInCloud(cloud);
}

void LineSection::toMultiline(Multiline& out) const {
    if (Segments.empty()) return;
    out.InsertBack(Segments.front().Start, 0.0);
    // A start that lies a little off the end before it is dropped here, so the result has no gaps.
    for (const LineSegmentation& segment : Segments) out.InsertBack(segment.End, 0.0);
    out.Convert().SetNormal(GVector3::ZDir);
}

void LineSection::Dump(DebugTool::DumpEmpty& tool, const std::string& name, const PathMaker&) const {
    Multiline line;
    toMultiline(line);
    tool.Multiline(name + "Line", line);
    for (const LineSegmentation& segment : Segments) tool.Cloud(name + "Cloud", segment.Cloud);
}

}  // namespace kyl::Algo::Extraction
