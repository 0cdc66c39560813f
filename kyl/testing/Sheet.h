// Scans of sheet metal with a hole or a stud of any outline.
//
//     const Sheet sheet{.Outline = Outlines::Circle(5.0), .Wall = -1.5};  // a hole whose wall is seen 1.5 deep
//     PointCloud scan = sheet.Scan();
//     const FCircle exact(sheet.At(0, 0, 0), sheet.Along(0, 0, 1), 5.0);
//
// In its own frame the sheet is the plane z = 0, seen from above, and the outline lies around the origin.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

// An outline is its signed distance, or near the corners less: negative inside. It must be convex.
using Outline2D = std::function<double(double x, double y)>;

namespace Outlines {

inline Outline2D RoundSlot(double length, double width) {
    return [=](double x, double y) {
        return std::hypot(std::max(std::abs(x) - (length - width) / 2.0, 0.0), y) - width / 2.0;
    };
}
inline Outline2D Circle(double radius) { return RoundSlot(2.0 * radius, 2.0 * radius); }
inline Outline2D Rectangle(double length, double width) {
    return [=](double x, double y) { return std::max(std::abs(x) - length / 2.0, std::abs(y) - width / 2.0); };
}
// With a corner on the x axis.
inline Outline2D Polygon(int sides, double acrossFlats) {
    return [=](double x, double y) {
        const double sector = 2.0 * std::numbers::pi / sides;
        return std::hypot(x, y) * std::cos(std::remainder(std::atan2(y, x) - sector / 2.0, sector)) - acrossFlats / 2.0;
    };
}

}  // namespace Outlines

struct Sheet {
    Outline2D Outline = Outlines::Circle(5.0);
    double Wall = 0.0;  // the height at which it ends: below 0 a hole, above a stud; 0 for no wall
    // By how much the outline shrinks at a height: a slope makes a cone, an arc a ball.
    std::function<double(double z)> Taper = [](double) { return 0.0; };
    bool HasTop = false;  // a flat one, at the end of the wall
    double Radius = 0.0;  // of the sheet, bent about the y axis: below 0 it is hollow, and 0 is flat
    double Twist = 0.0;   // radians by which the sheet alone is turned about y; the outline is seen along z
    double Margin = 3.5;  // of the sheet, around the outline
    double Spacing = 0.1;
    double Noise = 0.01;  // its standard deviation, along each axis
    bool HasNormals = false;
    unsigned Seed = 1;
    Matrix3x4 Pose = Tilted();

    static Matrix3x4 Tilted() {
        Matrix3x4 pose;
        pose.InitRot(GPointDouble(), GVector3(1.0, 2.0, 0.5), 0.6, 0);
        pose.t = {1200.0, -450.0, 730.0};
        return pose;
    }
    GPointDouble At(double x, double y, double z) const { return Pose * GPointDouble(x, y, z); }
    GVector3 Along(double x, double y, double z) const { return Pose * GVector3(x, y, z).Normalized(); }
    GVector3 SheetNormal() const { return Along(std::sin(Twist), 0.0, std::cos(Twist)); }
    double Height(double x) const {
        const double side = Radius < 0.0 ? -1.0 : 1.0;
        return side * (std::sqrt(Radius * Radius - (Radius == 0.0 ? 0.0 : x * x)) - std::abs(Radius)) -
               x * std::tan(Twist);
    }

    PointCloud Scan() const {
        namespace Component = Data::Cloud::Component;
        Random random(Seed);
        PointCloud cloud;
        std::vector<GVector3> normals;
        const auto add = [&](double x, double y, double z, const GVector3& normal) {
            const GVector3 noise{random.Gaussian(), random.Gaussian(), random.Gaussian()};
            cloud.AddPoint(At(x, y, z) + Noise * noise);
            normals.push_back(normal);
        };
        AddFlats(add);
        AddWall(add);
        if (HasNormals) {
            std::size_t i = 0;
            for (auto&& normal : Data::Cloud::CloudRange(cloud, Component::WriteNormal)) normal = normals[i++];
        }
        return cloud;
    }

private:
    // How far from the origin the outline has that distance, in the direction of an angle.
    double Reach(double angle, double distance) const {
        double low = 0.0, high = 100.0;
        for (int i = 0; i < 30; ++i) {
            const double middle = (low + high) / 2.0;
            (Outline(middle * std::cos(angle), middle * std::sin(angle)) < distance ? low : high) = middle;
        }
        return low;
    }

    // The scan's lines run askew to the outline, as they would.
    void AddFlats(const auto& add) const {
        const int half = int(1.5 * std::max(Reach(0.0, Margin), Reach(std::numbers::pi / 2.0, Margin)) / Spacing);
        for (int i = -half; i <= half; ++i) {
            for (int j = -half; j <= half; ++j) {
                const double x = Spacing * (0.96 * i - 0.28 * j + 0.3), y = Spacing * (0.28 * i + 0.96 * j + 0.1);
                const double distance = Outline(x, y);
                if (distance >= -Taper(0.0) && distance <= Margin) add(x, y, Height(x), SheetNormal());
                if (HasTop && distance < -Taper(Wall)) add(x, y, Wall, Along(0.0, 0.0, 1.0));
            }
        }
    }

    // In rings, whose heights count from the sheet.
    void AddWall(const auto& add) const {
        const double side = Wall > 0.0 ? 1.0 : -1.0;
        for (double depth = Spacing / 2.0; depth < std::abs(Wall); depth += Spacing) {
            const double z = side * depth, slope = (Taper(z + 1e-4) - Taper(z - 1e-4)) / 2e-4;
            for (double angle = 0.0; angle < 2.0 * std::numbers::pi;) {
                const double c = std::cos(angle), s = std::sin(angle), reach = Reach(angle, -Taper(z));
                const double x = reach * c, y = reach * s;
                const GVector3 out = GVector3(Outline(x + 1e-4, y) - Outline(x - 1e-4, y),
                                              Outline(x, y + 1e-4) - Outline(x, y - 1e-4), 0.0) /
                                     2e-4;
                add(x, y, z + Height(x), side * Along(out.x, out.y, slope));
                angle += Spacing * std::max(out.x * c + out.y * s, 0.1) / std::max(reach, Spacing);
            }
        }
    }
};

}  // namespace kyl::Testing
