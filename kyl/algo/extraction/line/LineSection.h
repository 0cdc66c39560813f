// A chain of straight segments that follows one linear structure of a cloud, each with its points.
#pragma once

#include <vector>

#include "kyl/algo/extraction/line/LineSegmentation.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Extraction {

struct LineSection : DebugTool::DumpableObject {
    LineSection() = default;
    // A segment for each one of the polyline, with the points of the cloud in a cylinder of that diameter.
    LineSection(const PointCloud& cloud, const Multiline& line, double width);

    // Appends the start of the first segment and the end of each, and sets the normal to z.
    void toMultiline(Multiline& out) const;
    // That polyline as name + "Line", and each cloud as name + "Cloud".
    void Dump(DebugTool::DumpEmpty& tool, const std::string& name, const PathMaker& nextPath) const override;

    std::vector<LineSegmentation> Segments;  // each ends at or near the start of the next
};

}  // namespace kyl::Algo::Extraction
