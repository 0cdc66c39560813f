// A scanned room with known shapes, for extractions. It reaches from the origin to (4, 3, 2.5).
#pragma once

#include <cmath>
#include <numbers>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

// The floor, the walls x = 0 and y = 0, a panel in the plane y = 0 from x = 4.5 to 5.5, and half a pipe. The points are
// scattered at random, with 1 mm of noise, and know their normals to about a degree.
struct Room {
    static constexpr double PipeRadius = 0.2;
    static constexpr GPointDouble PipeStart{1.0, 1.5,
                                            1.0};  // of its axis, which runs 2 along x; the upper half is seen

    PointCloud Cloud;
    std::size_t WallCount, PipeCount;  // of the wall y = 0, which comes first, and of the pipe

    explicit Room(double pointsPerArea, unsigned seed = 1) {
        Random random(seed);
        std::vector<GVector3> normals;
        const auto add = [&](const GPointDouble& p, const GVector3& normal) {
            Cloud.AddPoint(p + normal * random.Gaussian(0.001));
            normals.push_back((normal + random.Direction() * 0.02).Normalized());
        };
        const auto addFace = [&](const GPointDouble& corner, const GVector3& u, const GVector3& v) {
            const auto count = std::size_t(pointsPerArea * Cross(u, v).Length());
            for (std::size_t i = 0; i < count; ++i) {
                const double a = random.Number(), b = random.Number();
                add(corner + a * u + b * v, Cross(u, v).Normalized());
            }
            return count;
        };
        WallCount = addFace({}, {0, 0, 2.5}, {4, 0, 0});
        addFace({}, {0, 3, 0}, {0, 0, 2.5});
        addFace({}, {4, 0, 0}, {0, 3, 0});
        addFace({4.5, 0, 1}, {0, 0, 1}, {1, 0, 0});
        PipeCount = std::size_t(pointsPerArea * 2.0 * std::numbers::pi * PipeRadius);
        for (std::size_t i = 0; i < PipeCount; ++i) {
            const double along = random.Number(0.0, 2.0), angle = random.Number(0.0, std::numbers::pi);
            add(OnPipe(along, angle), {0.0, std::cos(angle), std::sin(angle)});
        }
        auto next = normals.begin();
        for (auto&& normal : Data::Cloud::CloudRange(Cloud, Data::Cloud::Component::WriteNormal)) normal = *next++;
    }

    static GPointDouble OnPipe(double along, double angle) {
        return PipeStart + GVector3(along, PipeRadius * std::cos(angle), PipeRadius * std::sin(angle));
    }
    GPointDouble Pick(const GPointDouble& near) const {  // a point of the cloud
        GPointDouble picked;
        Cloud.Convert().GetClosestPoint(near, picked, nullptr, 0.0, nullptr);
        return picked;
    }
};

}  // namespace kyl::Testing
