// A scanned plate with a round hole in its middle, flat or bent.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

// Lengths are in spacings, and (u, v) counts from the middle.
struct Plate {
    int Width = 90, Height = 70;
    double Hole = 18.0;  // radius
    double Bend = 0.0;   // the radius about the y axis; 0: it lies in z = 0
    double Spacing = 1.0;
    double Jitter = 0.3;

    GPointDouble At(double u, double v) const {
        if (Bend == 0.0) return GPointDouble(u, v, 0.0) * Spacing;
        return GPointDouble(Bend * std::sin(u / Bend), v, Bend * std::cos(u / Bend)) * Spacing;
    }
    PointCloud Scan() const {
        Random random;
        PointCloud cloud;
        for (int row = 0; row <= Height; ++row) {
            for (int column = 0; column <= Width; ++column) {
                const double u = column - Width / 2.0 + Jitter * random.Number(-1.0, 1.0);
                const double v = row - Height / 2.0 + Jitter * random.Number(-1.0, 1.0);
                if (std::hypot(u, v) >= Hole) cloud.AddPoint(At(u, v));
            }
        }
        return cloud;
    }

    double OutlineLength() const { return 2.0 * (Width + Height); }
    double RimLength() const { return 2.0 * std::numbers::pi * Hole; }
    double FromOutline(const GPointDouble& p) const {
        return std::abs(std::min(Width / 2.0 - std::abs(U(p)), Height / 2.0 - std::abs(p.y / Spacing)));
    }
    double FromRim(const GPointDouble& p) const { return std::abs(std::hypot(U(p), p.y / Spacing) - Hole); }
    double U(const GPointDouble& p) const { return Bend == 0.0 ? p.x / Spacing : Bend * std::atan2(p.x, p.z); }
};

}  // namespace kyl::Testing
