// Thin bands of points along segments, for the extractions of lines.
#pragma once

#include <utility>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

constexpr double CableRadius = 0.01;

// A point every 0.005 along each segment, off it by the radius in any direction.
inline PointCloud Cables(const std::vector<std::pair<GPointDouble, GPointDouble>>& segments, unsigned seed = 1) {
    Random random(seed);
    PointCloud cloud;
    for (const auto& [start, end] : segments) {
        const int steps = int(std::lround((end - start).Length() / 0.005));
        for (int i = 0; i <= steps; ++i)
            cloud.AddPoint(start + (end - start) * (double(i) / steps) + random.Direction() * CableRadius);
    }
    return cloud;
}

}  // namespace kyl::Testing
