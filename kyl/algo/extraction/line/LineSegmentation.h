// A straight segment with the points of a cloud that lie in a cylinder around it.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/algo/extraction/line/CylinderSelection.h"
#include "kyl/data/cloud/PointCloudExt.h"
#include "kyl/foundation/Dump.h"

namespace kyl::Algo::Extraction {

enum class Side : std::uint32_t { End = 0, Start = 1 };

// A value: a copy has a clone of the cloud.
struct LineSegmentation : DebugTool::DumpableObject {
    LineSegmentation() = default;
    // These two have no statistics yet. The cloud is shared.
    LineSegmentation(double width, const GPointDouble& start, const GPointDouble& end, const PointCloud& cloud = {});
    // With both ends at the point, and the arguments of the statistics.
    LineSegmentation(double width, const GPointDouble& point, const std::optional<GPointDouble>& fixedCenter,
                     const std::optional<GVector3>& origin);
    LineSegmentation(const LineSegmentation& other) : DumpableObject() { *this = other; }
    LineSegmentation& operator=(const LineSegmentation& other);
    LineSegmentation(LineSegmentation&&) = default;
    LineSegmentation& operator=(LineSegmentation&&) = default;

    GVector3 GetDirection() const { return (End - Start).Normalized(); }  // null without a length
    double GetLength() const { return (End - Start).Length(); }
    void ReorderExtremities(Side side, const GPointDouble& point);  // that end becomes the one nearer to the point
    void SwapExtremities() { std::swap(Start, End); }
    void UpdateInCloud(const PointCloud& cloud);  // selects its points anew, and takes their statistics

    void Dump(DebugTool::DumpEmpty& tool, const std::string& name, const PathMaker& nextPath) const override;

    double Width = 0.0;  // the diameter of the cylinder
    Data::Cloud::PointCloudExt Cloud;
    GPointDouble Start, End;
    CylinderSelectionStatistics Statistics;
};

}  // namespace kyl::Algo::Extraction
