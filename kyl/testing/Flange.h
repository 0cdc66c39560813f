// A sheet with a bent flange, as a scan or a mesh, and how far a point lies from it.
//
// In its own frame the sheet lies in z = 0 for x below 0, bends down with a radius, and hangs in x = 0. The two faces
// would meet on the y axis. Normals point up and towards +x.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

struct Flange {
    double Radius = 2.0;
    double Length = 16.0;  // of the sheet, and
    double Depth = 8.0;    // of the flange, both from the corner. Without radius and depth, the sheet is cut there.
    double Width = 5.0;    // about y = 0
    Matrix3x4 Place = {};  // from its own frame

    // With noise along the normals.
    PointCloud Scan(double spacing, double noise, unsigned seed = 1) const {
        PointCloud cloud;
        for (const GPointDouble& p : Rows(spacing, noise, seed)) cloud.AddPoint(p);
        return cloud;
    }

    Mesh ToMesh(double spacing) const {
        const std::vector<GPointDouble> points = Rows(spacing, 0.0, 1);
        const unsigned row = Steps(Width, spacing) + 1;
        std::vector<unsigned> corners;
        for (unsigned i = 0; i + row < points.size(); ++i)
            if ((i + 1) % row != 0) corners.insert(corners.end(), {i, i + row, i + row + 1, i, i + row + 1, i + 1});
        return Mesh(points, corners);
    }

    // The line along the bend through x and z of its own frame.
    Multiline Line(double x, double z) const {
        return {Place * GPointDouble(x, -Width, z), Place * GPointDouble(x, Width, z)};
    }

    // Signed; as if the two faces went on for ever.
    double Distance(const GPointDouble& point) const {
        const GPointDouble p = Place.Inverse() * point;
        const double x = p.x + Radius, z = p.z + Radius;  // from the axis of the bend
        return (x > 0.0 && z > 0.0 ? std::hypot(x, z) : std::max(x, z)) - Radius;
    }

private:
    static unsigned Steps(double length, double spacing) { return unsigned(std::lround(length / spacing)); }

    std::vector<GPointDouble> Rows(double spacing, double noise, unsigned seed) const {
        const double top = Length - Radius, bend = Radius * std::numbers::pi / 2.0, whole = top + bend + Depth - Radius;
        const unsigned along = Steps(whole, spacing), across = Steps(Width, spacing);
        Random random(seed);
        std::vector<GPointDouble> points;
        for (unsigned i = 0; i <= along; ++i) {
            const double s = whole * i / along - top;  // from where the bend begins
            const double angle = Radius > 0.0 ? std::clamp(s, 0.0, bend) / Radius
                                 : s > 1e-9   ? std::numbers::pi / 2.0
                                              : 0.0;
            const GVector3 normal(std::sin(angle), 0.0, std::cos(angle));
            const GPointDouble p =
                GPointDouble(std::min(s, 0.0) - Radius, 0.0, -std::max(s - bend, 0.0) - Radius) + normal * Radius;
            for (unsigned j = 0; j <= across; ++j) {
                const GVector3 sideways(0.0, Width * (double(j) / across - 0.5), 0.0);
                points.push_back(Place * (p + sideways + normal * (noise > 0.0 ? random.Gaussian(noise) : 0.0)));
            }
        }
        return points;
    }
};

}  // namespace kyl::Testing
