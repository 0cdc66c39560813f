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
