// Clouds of every shape that makes trouble for trees.
#pragma once

#include <cmath>
#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/Fwd.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

// Flattens the cloud into a vector, in the order in which the range visits it.
inline std::vector<Data::Cloud::PointInfo> PointsOf(const Data::Cloud::GCloud& cloud) {
    std::vector<Data::Cloud::PointInfo> points;
    for (const Data::Cloud::PointInfo& point : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::CloudPointInfo()))
        points.push_back(point);
    return points;
}

// The order of the fields matters to the lists in Samples(): an entry that stops after the cloud
// gets side 0 and capacity 12, and one that sets the capacity must write out the side before it.
struct Sample {
    const char* name;
    Data::Cloud::GCloud cloud;
    double leafSide = 0.0;
    std::uint16_t capacity = 12;
};

// One generator with a fixed seed feeds the clouds in turn, so a sample that is added, resized or
// moved changes the random ones after it.
inline std::vector<Sample> Samples() {
    using Data::Cloud::GCloudSubset;
    Random random(7);
    // Scales a 32-bit draw to the range from 0 up to but not including 1: 2147483648 gives 0.5.
    const auto next = [&] { return double(random()) / 4294967296.0; };
    const auto make = [&](std::size_t count, const auto& place) {
        GCloud cloud;
        for (std::size_t i = 0; i < count; ++i) cloud.AddPointInMemory(place());
        return cloud;
    };
    const auto ball = [&] {
        // Drawn in separate declarators, which run from left to right. As arguments of one call
        // they could be drawn in any order, and the cloud would depend on the compiler.
        const double x = next(), y = next(), z = next();
        return GPointDouble(100 * x, 50 * y, 20 * z);
    };
    std::vector<Sample> samples;
    samples.push_back({"one point", make(1, ball)});
    samples.push_back({"few points", make(12, ball)});
    samples.push_back({"box", make(20000, ball)});
    samples.push_back({"box with large leaves", make(20000, ball), 10.0});
    samples.push_back({"one point for each leaf", make(3000, ball), 0.0, 1});
    samples.push_back({"surface far from the origin", make(200000, [&] {
                           const double x = next(), y = next();
                           return GPointDouble(1e6 + 100 * x, 2e6 + 100 * y, std::sin(6 * x) * std::cos(5 * y));
                       })});
    GCloud grid;  // in the frame of the world, so that it is stored exactly
    for (int n = 0; n < 30000; ++n) {
        const unsigned i = random();
        // Five bits for each axis: i = 1057, which is 1 + 32 + 1024, gives (1, 1, 1). With 30000
        // draws for 32768 places, some points coincide.
        grid.AddPointSimpleInMemory(GPointSimple(float(i % 32), float(i / 32 % 32), float(i / 1024 % 32)), 0);
    }
    samples.push_back({"grid, on borders of cells", grid});
    samples.push_back({"plane", make(5000, [&] {
                           const double x = next();
                           return GPointDouble(5 * x, 0.3f, 7 * next());
                       })});
    samples.push_back({"line", make(5000, [&] { return GPointDouble(0, 0, 10 * next()); })});
    samples.push_back({"all in one place", make(500, [&] { return GPointDouble(1, 2, 3); })});
    samples.push_back({"many in one place, one far away", make(70000, [&] {
                           // The far place is ten million times as far out as the 1e-4 that the
                           // others span.
                           return random() % 70000 == 0 ? GPointDouble(1000, 0, 0) : GPointDouble(1e-4 * next(), 0, 0);
                       })});
    GCloud patchwork;
    for (int s = 0; s < 4; ++s) {
        auto* const subset = new GCloudSubset;
        Matrix3x4 frame;
        // Each subset has its own frame, turned about z by s, so the first one stays unturned.
        frame.InitRotZ(GPointDouble(), s);
        subset->SetMatrix(frame, false);
        for (int i = 0; i < 3000; ++i) subset->AddPointInMemory(ball(), nullptr, false);
        // Clears the bits 0, 3, 6 and so on up to 2997, which are 1000 of the 3000 in each subset.
        for (std::size_t i = 0; i < 3000; i += 3) subset->SetBit(i, false);
        patchwork.AppendNewSubset(subset);
    }
    samples.push_back({"subsets", std::move(patchwork)});
    return samples;
}

// Hands over the box and the limits but no points; those are left to the caller.
inline void InitFor(Partition::Octree3D::VoxBaseMulti& octree, const Sample& sample) {
    octree.Init(sample.cloud.GetLowerPoint(), sample.cloud.GetUpperPoint(), sample.leafSide, sample.capacity, 3,
                Partition::Octree3D::WorstPointType::FarFromSurface);
}

}  // namespace kyl::Testing
