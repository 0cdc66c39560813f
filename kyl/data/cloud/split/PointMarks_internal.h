// What filters have in common: judge all points on all cores, then keep or hand out the marked ones.
//
//     const PointMarks isHigh = MarkWhere(cloud, progress, [](const GPointDouble& p) { return p.z > 2.0; },
//                                         Component::Coordinate());
//     KeepMarked(cloud, isHigh);
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Cloud {

// By point index. Bytes and not bits, so that threads may write side by side.
using PointMarks = std::vector<std::uint8_t>;

constexpr std::size_t PointsPerChunk = 8192;  // worth the opening of a range

// Calls visit(point index, what the components read there) for all points, on several threads.
template <class Visit, class... Components>
void ParallelForEachPoint(const GCloud& cloud, Thermometer* progress, const Visit& visit,
                          const Components&... components) {
    const auto visitChunk = [&](const auto& chunk) {
        std::size_t i = *chunk.begin();
        for (auto&& read : CloudRange(cloud, i, *chunk.end(), components...)) visit(i++, read);
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices(0, cloud.GetNumber(), PointsPerChunk), visitChunk,
                                             progress);
}

template <class Condition, class... Components>
PointMarks MarkWhere(const GCloud& cloud, Thermometer* progress, const Condition& holds,
                     const Components&... components) {
    PointMarks marks(cloud.GetNumber());
    ParallelForEachPoint(
        cloud, progress, [&](std::size_t i, auto& read) { marks[i] = holds(read); }, components...);
    return marks;
}

// The other points leave the cloud, but stay stored. Octree or normal table are built anew.
void KeepMarked(GCloud& cloud, const PointMarks& marks);

// Clones of a cloud, which aren't compacted.
struct MarkedAndOthers {
    PointCloud Marked, Others;
};
MarkedAndOthers SplitByMarks(const GCloud& cloud, const PointMarks& marks);

}  // namespace kyl::Data::Cloud
