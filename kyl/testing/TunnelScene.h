// A scanned tunnel of radius 3 that bends gently to the left, with a pipe and boxes inside, 0.3 or more from the wall.
#pragma once

#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

struct TunnelScene {
    static constexpr double Radius = 3.0, BendRadius = 100.0;

    double length = 3.0;
    double density = 1000.0;  // points on a square metre
    double noise = 0.003;
    double floor = -Radius;  // the height of a flat one, from the axis
    GPointDouble origin = {};

    // The place so far along the axis, to its right and above it; and back.
    GPointDouble At(double along, double right, double up) const {
        const double angle = along / BendRadius, r = BendRadius + right;
        return origin + GVector3(r * std::sin(angle), BendRadius - r * std::cos(angle), up);
    }
    struct Place {
        double along, right, up;
    };
    Place PlaceOf(const GPointDouble& p) const {
        const GVector3 d = p - origin - GVector3(0.0, BendRadius, 0.0);
        return {BendRadius * std::atan2(d.x, -d.y), std::hypot(d.x, d.y) - BendRadius, d.z};
    }

    double DistanceFromWall(const GPointDouble& p) const {  // or from the floor
        const Place place = PlaceOf(p);
        return std::abs(std::min(Radius - std::hypot(place.right, place.up), place.up - floor));
    }
    GVector3 Outwards(const GPointDouble& p) const { return (p - At(PlaceOf(p).along, 0.0, 0.0)).Normalized(); }

    Multiline Axis(double right = 0.0, double up = 0.0) const {
        std::vector<GPointDouble> points;
        for (int i = 0; i <= 20; ++i) points.push_back(At(length * i / 20, right, up));
        return Multiline(points);
    }

    PointCloud Scan() const {
        constexpr double fullTurn = 2.0 * std::numbers::pi;
        Random random;
        PointCloud cloud;
        const auto addTube = [&](double radius, double right, double up) {
            for (int i = 0; i < density * length * fullTurn * radius; ++i) {
                const double angle = random.Number(0.0, fullTurn), r = radius + random.Gaussian(noise);
                const double height = up + r * std::sin(angle);
                const bool isFloor = floor > -Radius && height < floor;
                const double along = random.Number(0.0, length);
                const double aside = isFloor ? random.Number(-1.0, 1.0) * std::sqrt(Radius * Radius - floor * floor)
                                             : right + r * std::cos(angle);
                cloud.AddPoint(At(along, aside, isFloor ? floor + random.Gaussian(noise) : height));
            }
        };
        addTube(Radius, 0.0, 0.0);
        addTube(0.2, 1.5, 2.0);
        constexpr double side = 0.6;
        for (double along = 1.5; along < length; along += 4.0) {
            for (int i = 0; i < density * 6.0 * side * side; ++i) {
                GVector3 onBox = random.Vector(-side / 2, side / 2);
                onBox[std::size_t(i % 3)] = (i % 2 ? side / 2 : -side / 2) + random.Gaussian(noise);
                cloud.AddPoint(At(along + onBox.x, -2.15 + onBox.y, -0.8 + onBox.z));
            }
        }
        return cloud;
    }

    // The points of a cloud by what they lie on, so far or farther from both ends.
    struct Tally {
        double wall = 0.0, floor = 0.0, clutter = 0.0;
    };
    Tally Count(const PointCloud& cloud, double margin = -1.0) const {
        Tally tally;
        for (const GPointDouble& p : cloud) {
            const Place place = PlaceOf(p);
            if (place.along < margin || place.along > length - margin) continue;
            const bool isLow = floor > -Radius && place.up < floor + 0.02;
            ++(DistanceFromWall(p) > 0.1 ? tally.clutter : isLow ? tally.floor : tally.wall);
        }
        return tally;
    }
};

}  // namespace kyl::Testing
