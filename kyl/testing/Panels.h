// Two panels of sheet metal side by side, whose gap and flush are known.
//
// The joint runs along y, around the origin. The master panel lies at x < 0 with its top at z = 0, and the gauge panel
// at x > 0. Each top bends down into a flange, and the two flanges face each other.
//
//      master ______
//                   \   /------ gauge
//                   |   |
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/section/FContour.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

struct Panels {
    enum Side { Master = 0, Gauge = 1 };

    double gap = 4.0;
    double flush = 0.5;   // so much lower lies the gauge panel
    double radius = 2.0;  // of the bends
    double top = 8.0;     // the straight parts, before the bend and after it
    double flange = 6.0;
    double length = 5.0;    // of the joint
    Matrix3x4 motion = {};  // of all that is given out

    double ProfileLength() const { return top + radius * std::numbers::pi / 2 + flange; }

    // At an arc length from the far edge of the top.
    GPointDouble At(Side side, double arc, double y) const {
        const double angle = std::clamp((arc - top) / radius, 0.0, std::numbers::pi / 2);
        const double x = gap / 2 + radius * (1.0 - std::sin(angle)) + std::max(top - arc, 0.0);
        const double z = radius * (std::cos(angle) - 1.0) - std::max(arc - (ProfileLength() - flange), 0.0);
        return Moved(side == Master ? GPointDouble(-x, y, z) : GPointDouble(x, y, z - flush));
    }
    GPointDouble Moved(GPointDouble p) const { return p *= motion; }
    GVector3 Turned(const GVector3& v) const { return Moved(GPointDouble() + v) - Moved({}); }

    Data::Feature::MasterPoint OnTop() const {
        return {At(Master, top - 2.0, 0.0), Turned(GVector3::ZDir), Turned(GVector3::YDir)};
    }
    Data::Feature::MasterPoint OnFlange() const {
        return {At(Master, ProfileLength() - flange / 2, 0.0), Turned(GVector3::XDir), Turned(GVector3::YDir)};
    }

    // From the top to the flange.
    std::vector<GPointDouble> Profile(Side side, double spacing, double y = 0.0) const {
        const int steps = int(std::lround(ProfileLength() / spacing));
        std::vector<GPointDouble> points;
        for (int i = 0; i <= steps; ++i) points.push_back(At(side, ProfileLength() * i / steps, y));
        return points;
    }
    Multiline Section(Side side) const { return Multiline(Profile(side, 0.1)); }

    // Profile after profile.
    std::vector<GPointDouble> Grid(Side side, double spacing) const {
        const int steps = int(std::lround(length / spacing));
        std::vector<GPointDouble> points;
        for (int j = 0; j <= steps; ++j)
            for (const GPointDouble& p : Profile(side, spacing, length * j / steps - length / 2)) points.push_back(p);
        return points;
    }

    // The noise is a standard deviation, in each coordinate.
    PointCloud Scan(double spacing, double noise, unsigned seed = 1) const {
        Random random(seed);
        PointCloud cloud;
        for (const Side side : {Master, Gauge})
            for (const GPointDouble& p : Grid(side, spacing))
                cloud.AddPoint(p + GVector3{random.Gaussian(noise), random.Gaussian(noise), random.Gaussian(noise)});
        return cloud;
    }

    // In two pieces, which face outwards.
    Mesh Surface(double spacing) const {
        const auto row = unsigned(Profile(Master, spacing).size());
        std::vector<GPointDouble> points;
        std::vector<unsigned> corners;
        for (const Side side : {Master, Gauge}) {
            const auto first = unsigned(points.size());
            for (const GPointDouble& p : Grid(side, spacing)) points.push_back(p);
            const unsigned u = side == Master ? 1 : row, v = side == Master ? row : 1;
            for (unsigned i = first; i + row < points.size(); ++i)
                if ((i + 1) % row != 0) corners.insert(corners.end(), {i, i + u, i + u + v, i, i + u + v, i + v});
        }
        return Mesh(points, corners);
    }
};

}  // namespace kyl::Testing
