#include "kyl/partition/SurfaceSlab.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

namespace {

constexpr double NormalSteps = 127.0, HeightSteps = 127.5;  // of a code's bytes

}  // namespace

SurfaceSlab SurfaceSlab::Of(const VoxOctree3D& node) {
    SurfaceSlab slab;
    if (node.IsInternal()) {
        slab.m_X = float(std::int8_t(node.count >> 24) / NormalSteps);
        slab.m_Y = float(std::int8_t(node.count >> 16) / NormalSteps);
        slab.m_Below = float(std::uint8_t(node.count >> 8) / HeightSteps);
        slab.m_Above = float(std::uint8_t(node.count) / HeightSteps);
    } else {
        const auto& values = node.tables.values;
        slab.m_X = values[0], slab.m_Y = values[1], slab.m_Below = values[2], slab.m_Above = values[3];
    }
    return slab;
}

void SurfaceSlab::Store(VoxOctree3D& node) const {
    if (node.IsInternal()) {
        const auto byte = [](double value) { return std::uint32_t(std::uint8_t(int(value))); };
        node.count = byte(std::round(m_X * NormalSteps)) << 24 | byte(std::round(m_Y * NormalSteps)) << 16 |
                     byte(m_Below * HeightSteps) << 8 | byte(m_Above * HeightSteps);
    } else {
        node.tables.values = {m_X, m_Y, m_Below, m_Above};
    }
}

// The nearest point of the cube is the point itself, moved to the cube on each axis. If that lies beside the slab, the
// nearest point of both is what the cube has nearest to another point, which lies beyond the first one along the
// normal. How far, is found by steps: the height over the slab's border changes evenly until another axis meets the
// cube. Wherever the steps end, the result is not above the distance.
double SurfaceSlab::SquareDistance(const GPointDouble& p, const GPointDouble& centre, double halfSide) const {
    const double h = halfSide;
    const GVector3 toPoint = p - centre;
    const auto inCube = [h](const GVector3& v) {
        return GVector3(std::min(std::max(v.x, -h), h), std::min(std::max(v.y, -h), h), std::min(std::max(v.z, -h), h));
    };
    GVector3 nearest = inCube(toPoint);
    const double fromCube = (toPoint - nearest).SquareLength();
    if (m_Below + m_Above == 0.0f) return fromCube;

    GVector3 normal = Normal();
    const double start = Dot(normal, nearest);
    double border = (m_Below - 1.0) * h;
    if (start >= border) {
        border = (m_Above - 1.0) * h;
        if (-start >= border) return fromCube;
        normal = -normal;
    }
    double best = fromCube, along = (border - Dot(normal, toPoint)) / normal.SquareLength();
    for (int step = 0; step < 4 && along > 0.0; ++step) {
        const GVector3 shifted = toPoint + along * normal;
        nearest = inCube(shifted);
        const double missing = border - Dot(normal, nearest);
        best = std::max(best, (toPoint - nearest).SquareLength() + 2 * along * missing);
        if (std::abs(missing) < 1e-3 * h) break;
        const auto rise = [h](double n, double x) { return std::abs(x) <= h ? n * n : 0.0; };
        const double slope = rise(normal.x, shifted.x) + rise(normal.y, shifted.y) + rise(normal.z, shifted.z);
        along = slope > 0.0 ? along + missing / slope : along * 0.5;
    }
    return best * (1.0 - 1e-12);  // for rounding
}

void SurfaceSlab::Set(VoxOctree3D& node, std::span<Triangle* const> triangles, const Cell<3>& cell) {
    GVector3 sum;  // of the normals, by area, whichever way the triangles are oriented
    for (const Triangle* const t : triangles) {
        const GVector3 normal = Cross(t->Corner(1) - t->Corner(0), t->Corner(2) - t->Corner(1));
        sum += Dot(normal, sum) < 0.0 ? -normal : normal;
    }
    const double size = std::copysign(std::abs(sum.x) + std::abs(sum.y) + std::abs(sum.z), sum.z);
    SurfaceSlab slab;
    if (std::abs(size) > 1e-200 && std::abs(size) < 1e200) {
        slab.m_X = float(sum.x / size);
        slab.m_Y = float(sum.y / size);
        if (node.IsInternal()) {  // as its code will have it
            slab.m_X = float(std::trunc(slab.m_X * NormalSteps) / NormalSteps);
            slab.m_Y = float(std::trunc(slab.m_Y * NormalSteps) / NormalSteps);
        }
    }
    slab.m_Below = slab.m_Above = 2.0f;
    for (const Triangle* const t : triangles) slab.Add(*t, cell);
    slab.Store(node);
}

void SurfaceSlab::Add(VoxOctree3D& node, const Triangle& t, const Cell<3>& cell) {
    SurfaceSlab slab = Of(node);
    slab.Add(t, cell);
    slab.Store(node);
}

void SurfaceSlab::Add(const Triangle& t, const Cell<3>& cell) {
    constexpr double rounding = 1e-6;  // of floats
    const GVector3 normal = Normal() / (2 * cell.Quarter);
    for (int i = 0; i < 3; ++i) {
        const double height = Dot(normal, t.Corner(i) - cell.Centre);
        m_Below = std::min(m_Below, float(std::max(height + 1.0 - rounding, 0.0)));
        m_Above = std::min(m_Above, float(std::max(1.0 - height - rounding, 0.0)));
    }
}

}  // namespace kyl::Partition::Octree3D
