// What EstimateCirclesNormals and EstimateLinesNormals share.
#pragma once

#include <functional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Approximation {

bool HasNormalsOnAllPoints(const PointCloud& cloud);

template <class ExitCode>
ExitCode CheckLinesAndCloud(const std::vector<Multiline>& lines, const PointCloud& cloud) {
    if (lines.empty()) return ExitCode::EmptyLines;
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;
    return HasNormalsOnAllPoints(cloud) ? ExitCode::Success : ExitCode::MissingNormals;
}

double SearchRadiusFor(const PointCloud& cloud, double wanted);  // also builds the space tree

struct PointWithNormal {
    GPointDouble Point;
    GVector3 Normal;
};
// The points with a valid normal in a region. isNear(p, margin) tells whether p lies in the region grown by the margin.
std::vector<PointWithNormal> GatherNormals(const PointCloud& cloud,
                                           const std::function<bool(const GPointDouble&, double)>& isNear);

GVector3 DominantNormal(const std::vector<PointWithNormal>& points);  // of length 1, or null

// As segments: those of the points, and the estimate at the start of the line.
void DumpNormals(const char* pointsName, const std::vector<PointWithNormal>& points, const char* estimateName,
                 const Multiline& line, const GVector3& estimate);

}  // namespace kyl::Algo::Approximation
