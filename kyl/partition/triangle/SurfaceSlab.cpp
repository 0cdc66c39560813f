// Places are measured from the centre of the cell, in half sides. The components of a slab's normal, taken positive,
// sum up to 1, and the last one isn't negative. So the corners of the cell lie at heights from -1 to 1 along it.
//
// The bytes of the code, from the highest: x and y of the normal, in signed steps; how much of the cell is empty below
// the slab, and above it.
#include "kyl/partition/triangle/SurfaceSlab_internal.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/Simd_internal.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {
namespace {

using namespace Simd;

constexpr float NormalStep = 1.0f / 127, HeightStep = 2.0f / 255;  // so that each fits into a byte

double SumOfSizes(const GVector3& v) { return std::abs(v.x) + std::abs(v.y) + std::abs(v.z); }

// Widens a range of heights by those of a triangle's part in the cell.
void WidenBy(const Triangle& t, const GVector3& normal, const Cell<3>& cell, double& low, double& high) {
    const double scale = 0.5 / cell.Quarter;
    const GVector3 a = t.Corner(0) - cell.Centre, b = t.Corner(1) - cell.Centre, c = t.Corner(2) - cell.Centre;
    const auto ofCorners = [&](const GVector3& n) {
        const double p = Dot(n, a), q = Dot(n, b), r = Dot(n, c);
        return std::pair(std::min(std::min(p, q), r) * scale, std::max(std::max(p, q), r) * scale);
    };
    auto [least, most] = ofCorners(normal);
    if (least >= low && most <= high) return;

    // The corners of a large triangle are too far to say much. Along its own normal it has one height, and the rest of
    // the slab's normal adds no more to that than at a corner of the cell.
    if (!(a.SquareLength() + b.SquareLength() + c.SquareLength() < 400 * cell.Quarter * cell.Quarter)) {
        const GVector3 own = Cross(b - a, c - a), along = Dot(own, normal) / own.SquareLength() * own;
        const double rest = SumOfSizes(normal - along);
        if (std::isfinite(rest)) {
            const auto [lowest, highest] = ofCorners(along);
            least = std::max(least, lowest - rest);
            most = std::min(most, highest + rest);
        }
    }
    low = std::min(low, least);
    high = std::max(high, most);
}

void Widen(std::uint32_t& code, std::span<const Triangle* const> triangles, const Cell<3>& cell) {
    const double x = std::int8_t(code >> 24) * NormalStep, y = std::int8_t(code >> 16) * NormalStep;
    const GVector3 normal(x, y, 1.0 - std::abs(x) - std::abs(y));
    double low = 1.0, high = -1.0;
    for (const Triangle* const t : triangles) {
        if (low <= -1.0 && high >= 1.0) break;  // that is the whole cell
        WidenBy(*t, normal, cell, low, high);
    }
    const auto steps = [](double empty, std::uint8_t most) {
        return std::min(std::uint32_t(std::max(0.0, empty - 1e-6) / HeightStep), std::uint32_t(most));
    };
    code = (code & 0xFFFF0000) | steps(low + 1.0, std::uint8_t(code >> 8)) << 8 | steps(1.0 - high, std::uint8_t(code));
}

struct FourVectors {
    Float4 x, y, z;
};
Float4 Dot(const FourVectors& a, const FourVectors& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

// For four slabs: by how much the squared distance from a point to the slab in its cell exceeds that to the cell's
// centre, at least. Unlike the distance itself, the excess keeps its precision however far the point is.
//
// Moving the point along the normal changes its squared distance from all of a thin slab by nearly the same amount. And
// the distance of the moved point from the whole cube is easily found, axis by axis. So each move gives a lower bound,
// and the one after which the cube's nearest point lies in the slab gives the distance.
Float4 Excess(const FourVectors& p, Int4 codes) {
    const Float4 x = ToFloat(codes >> 24) * NormalStep, y = ToFloat(((codes >> 16 & 255) ^ 128) - 128) * NormalStep;
    const FourVectors normal{x, y, 1 - Abs(x) - Abs(y)};
    const Float4 low = ToFloat(codes >> 8 & 255) * HeightStep - 1, high = 1 - ToFloat(codes & 255) * HeightStep;

    const auto onAxis = [](Float4 at) {
        const Float4 inside = Min(Abs(at), Float4{1, 1, 1, 1});
        return inside * (inside - 2 * Abs(at));
    };
    const auto after = [&](Float4 move) __attribute__((always_inline)) {
        return onAxis(p.x + move * normal.x) + onAxis(p.y + move * normal.y) + onAxis(p.z + move * normal.z) +
               2 * Min(move * low, move * high);
    };
    // From nearby the best move leads into the slab, from afar to the middle of the cube on one of the axes.
    const Float4 height = Dot(normal, p);
    const Float4 intoSlab = after((Min(Max(height, low), high) - height) / Dot(normal, normal));
    const auto toMiddle = [&](Float4 at, Float4 n) __attribute__((always_inline)) {
        return after(Abs(n) > 0.1f ? -at / n : 0);
    };
    return Max(Max(Max(onAxis(p.x) + onAxis(p.y) + onAxis(p.z), intoSlab), toMiddle(p.x, normal.x)),
               Max(toMiddle(p.y, normal.y), toMiddle(p.z, normal.z)));
}

}  // namespace

void SurfaceSlab::Set(VoxOctree3D& node, std::span<Triangle* const> triangles, const Cell<3>& cell) {
    GVector3 sum;  // of the normals, by area, whichever way the triangles are oriented
    for (const Triangle* const t : triangles) {
        const GVector3 normal = Cross(t->Corner(1) - t->Corner(0), t->Corner(2) - t->Corner(1));
        sum += Dot(normal, sum) < 0.0 ? -normal : normal;
    }
    const double size = std::copysign(SumOfSizes(sum), sum.z);
    node.surfaceSlab = 0xFFFF;  // all is empty
    if (std::abs(size) > 1e-200 && std::abs(size) < 1e200) {
        const auto steps = [size](double component) { return std::uint32_t(int(component / size / NormalStep) & 255); };
        node.surfaceSlab |= steps(sum.x) << 24 | steps(sum.y) << 16;
    }
    Widen(node.surfaceSlab, triangles, cell);
}

void SurfaceSlab::Add(VoxOctree3D& node, const Triangle& t, const Cell<3>& cell) {
    const Triangle* const one[] = {&t};
    if (node.surfaceSlab & 0xFFFF) Widen(node.surfaceSlab, one, cell);
}

std::array<double, 8> SurfaceSlab::SquareDistances(const GPointDouble& p, const VoxOctree3D& node,
                                                   const Cell<3>& cell) {
    std::array<double, 8> distances;
    distances.fill(std::numeric_limits<double>::infinity());
    unsigned waiting = 0;
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) waiting |= unsigned(node.children[i] != nullptr) << i;

    const double unit = cell.Quarter * cell.Quarter;  // the children's half side, squared
    const GVector3 v = (p - cell.Centre) * (1 / cell.Quarter);
    const float x = float(v.x), y = float(v.y), z = float(v.z);
    const double toCentre = v.SquareLength() * (1 - 1e-14) - 2e-5 * (SumOfSizes(v) + 4);  // less all rounding
    while (waiting) {
        int last = 0;
        const auto next = [&] {  // repeats the last one
            last = waiting ? std::countr_zero(waiting) : last;
            waiting &= waiting - 1;
            return last;
        };
        const int a = next(), b = next(), c = next(), d = next();
        const auto code = [&](int child) { return int(node.children[child]->surfaceSlab); };
        const Int4 child{a, b, c, d};
        const FourVectors centre{ToFloat(child >> 1 & 2) - 1, ToFloat(child & 2) - 1, ToFloat(child << 1 & 2) - 1};
        const Float4 excess =
            3 - 2 * (x * centre.x + y * centre.y + z * centre.z) +
            Excess({x - centre.x, y - centre.y, z - centre.z}, Int4{code(a), code(b), code(c), code(d)});
        const auto distance = [&](int lane) { return std::max(0.0, (toCentre + excess[lane]) * unit); };
        distances[a] = distance(0), distances[b] = distance(1), distances[c] = distance(2), distances[d] = distance(3);
    }
    return distances;
}

}  // namespace kyl::Partition::Octree3D
