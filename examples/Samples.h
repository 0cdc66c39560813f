// What the examples work on when they are given no file. The truth about each sample is known, and told here.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Examples::Samples {

constexpr double Turn = 2.0 * std::numbers::pi;

// 1 at the origin, and next to nothing beyond twice the radius.
inline double Bell(double x, double y, double radius) { return std::exp(-(x * x + y * y) / (radius * radius)); }

struct Patches {
    std::vector<GPointDouble> Points;
    std::vector<unsigned> Corners;

    // The surface place(u, v), with both from 0 to 1.
    void Add(unsigned columns, unsigned rows, const auto& place) {
        const auto first = unsigned(Points.size());
        for (unsigned j = 0; j <= rows; ++j) {
            for (unsigned i = 0; i <= columns; ++i) {
                Points.push_back(place(double(i) / columns, double(j) / rows));
                const unsigned a = first + j * (columns + 1) + i, b = a + columns + 1;
                if (i < columns && j < rows) Corners.insert(Corners.end(), {a, a + 1, b + 1, a, b + 1, b});
            }
        }
    }
    Mesh ToMesh() const {
        const auto [mesh, exitCode] = Algo::Reconstruction::CreateMesh::Compute({Points, Corners});
        return mesh;
    }
};

// ---- A pressed panel of 120 by 80 mm, with a step, a boss and three beads

inline GPointDouble OnPanel(double u, double v) {
    const double x = 120.0 * u - 60.0, y = 80.0 * v - 40.0;
    double z = 4.0 * std::tanh((y - 20.0 - 0.1 * x) / 4.0) +
               4.0 * (1.0 - std::tanh(std::hypot(x + 34.0, y + 12.0) / 3.0 - 4.5));
    for (const double bead : {-6.0, 6.0, 18.0})
        z += 2.5 * Bell(x - bead, std::max(0.0, std::abs(y + 12.0) - 15.0), 3.0);
    return {x, y, z};
}

inline Mesh Panel() {
    Patches panel;
    panel.Add(150, 100, OnPanel);
    return panel.ToMesh();
}

// With 0.02 of noise and a dent 0.5 deep at x = 40, y = -12; then turned by 40 degrees, and shifted by 30, -20, 50.
inline PointCloud ScanOfPanel() {
    Matrix3x4 motion;
    motion.InitRot(GPointDouble(0, 0, 0), GVector3(1, 2, 3).Normalized(), Turn / 9.0, 0);
    motion.t = {30.0, -20.0, 50.0};
    std::mt19937 random;
    std::uniform_real_distribution share(0.0, 1.0);
    std::normal_distribution noise(0.0, 0.02);
    PointCloud scan;
    for (int i = 0; i < 40'000; ++i) {
        const double u = share(random), v = share(random);
        GPointDouble p = OnPanel(u, v);
        p.z += noise(random) - 0.5 * Bell(p.x - 40.0, p.y + 12.0, 7.0);
        scan.AddPoint(motion * p);
    }
    return scan;
}

// ---- A twisted ring with a stone that runs through it. It has three holes, and triangles turned over or given twice.

inline Mesh BrokenRing() {
    Patches whole;
    whole.Add(140, 36, [](double u, double v) {
        const double thickness = 5.0 + 0.6 * std::cos(Turn * (4.0 * v - 9.0 * u));
        const double radius = 20.0 + thickness * std::cos(Turn * v);
        return GPointDouble(radius * std::cos(Turn * u), radius * std::sin(Turn * u), thickness * std::sin(Turn * v));
    });
    whole.Add(40, 20, [](double u, double v) {
        const double radius = 9.0 * std::sin(Turn * v / 2.0);
        return GPointDouble(radius * std::cos(Turn * u), 24.0 + radius * std::sin(Turn * u),
                            0.3 - 9.0 * std::cos(Turn * v / 2.0));
    });

    Patches broken{whole.Points, {}};
    for (std::size_t i = 0; i < whole.Corners.size(); i += 3) {
        unsigned a = whole.Corners[i], b = whole.Corners[i + 1], c = whole.Corners[i + 2];
        const auto isNear = [&](const GPointDouble& spot, double reach) {
            return (whole.Points[a] - spot).Length() < reach;
        };
        if (isNear({-19, -6, 5}, 2.5) || isNear({8, -19, 5}, 2.2) || isNear({2, 23, 9}, 2.5)) continue;
        if (Cross(whole.Points[b] - whole.Points[a], whole.Points[c] - whole.Points[a]).Length() < 1e-9)
            continue;  // poles
        if (isNear({20, 3, 5}, 5.0) || isNear({-9, -19, 5}, 3.5)) std::swap(b, c);
        for (int copies = i % 1500 == 750 ? 2 : 1; copies > 0; --copies)
            broken.Corners.insert(broken.Corners.end(), {a, b, c});
    }
    return broken.ToMesh();
}

// ---- 200 by 150 m of hills from the air, with houses, trees and 40 strays. The ground lies from 97.2 to 119.1 m.

inline double HeightOfHills(double x, double y) {
    return 100.0 + 0.02 * x + 18.0 * Bell(x - 55.0, y - 100.0, 42.0) + 11.0 * Bell(x - 155.0, y - 110.0, 30.0) -
           3.0 * Bell(0.0, y - 25.0 - 12.0 * std::sin(x / 25.0), 12.0);
}

inline PointCloud Survey() {
    std::mt19937 random;
    std::uniform_real_distribution share(0.0, 1.0);
    std::normal_distribution noise(0.0, 0.03);
    std::vector<GPointDouble> trees(45);  // z is the radius of the crown
    for (GPointDouble& tree : trees)
        tree = {200.0 * share(random), 75.0 + 70.0 * share(random), 3.0 + 2.0 * share(random)};

    PointCloud survey;
    for (int i = 0; i < 50'000; ++i) {
        const double x = 200.0 * share(random), y = 150.0 * share(random);
        double z = HeightOfHills(x, y);
        for (const double house : {100.0, 125.0, 150.0, 175.0})
            if (std::abs(x - house) < 7.0 && std::abs(y - 58.0) < 5.0)
                z = HeightOfHills(house, 58.0) + 8.0 - 0.7 * std::abs(y - 58.0);
        for (const GPointDouble& tree : trees) {
            const double square = tree.z * tree.z - (x - tree.x) * (x - tree.x) - (y - tree.y) * (y - tree.y);
            if (square > 0.0 && share(random) < 0.8) z = HeightOfHills(x, y) + 4.0 + 1.5 * std::sqrt(square);
        }
        if (i < 40) z += (i % 2 ? 1.0 : -1.0) * (20.0 + 10.0 * share(random));  // birds, and echoes
        survey.AddPoint({x, y, z + noise(random)});
    }
    return survey;
}

}  // namespace kyl::Examples::Samples
