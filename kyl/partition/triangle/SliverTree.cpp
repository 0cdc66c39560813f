#include "kyl/partition/triangle/SliverTree_internal.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <memory>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

using Math::Utility::ZERO_DBLE;

SliverTree::SliverTree(std::span<Triangle* const> triangles, const Cell<3>& cell) : m_Order(triangles.size()) {
    std::vector<Piece> pieces;
    pieces.reserve(triangles.size());
    for (const Triangle* const t : triangles) pieces.push_back(PieceOf(*t, cell, std::uint32_t(pieces.size())));
    const std::size_t leaves = std::bit_ceil((pieces.size() + Run::LeafSize - 1) / Run::LeafSize);
    m_Boxes.resize(2 * leaves - 1);
    Build(Root(), pieces);
}

const SliverTree* SliverTree::Of(const VoxOctree3D& leaf, const Cell<3>& cell, Look look) {
    constexpr std::uint32_t Worth = 10 * std::uint32_t(Look::Distance);
    const SliverTreeSlot& slot = leaf.tables.slivers;
    if (const SliverTree* const tree = slot.Get()) return tree;
    if (!slot.ReachesLimit(std::uint32_t(look), Worth)) return nullptr;
    slot.Set(std::make_unique<SliverTree>(TriangleTree::TrianglesOf(leaf), cell));
    return slot.Get();
}

// A triangle is cut off where its middle line, from the sharp corner to the opposite side, leaves the cell. That line
// may be outside while a part beside it isn't, by no more than half that side.
SliverTree::Piece SliverTree::PieceOf(const Triangle& t, const Cell<3>& cell, std::uint32_t number) {
    using Data::Primitive::NextCorner;
    using Data::Primitive::PreviousCorner;
    double squares[3];
    for (int k = 0; k < 3; ++k) squares[k] = (t.Corner(NextCorner(k)) - t.Corner(k)).SquareLength();
    const int shortest = int(std::min_element(squares, squares + 3) - squares);
    const double scale = 0.5 / cell.Quarter;
    const GVector3 tip = (t.Corner(PreviousCorner(shortest)) - cell.Centre) * scale,
                   a = (t.Corner(shortest) - cell.Centre) * scale - tip,
                   b = (t.Corner(NextCorner(shortest)) - cell.Centre) * scale - tip, along = (a + b) * 0.5;

    constexpr double Rounding = 1e-6;  // of the octree, too
    double range[2] = {0.0, 1.0};
    LineMeetsCell<3>({}, 2.0 + (b - a).Length() + Rounding, GPointDouble(tip), along, range);
    const double from = std::clamp(range[0], 0.0, 1.0), to = std::clamp(range[1], 0.0, 1.0);
    const GVector3 p = tip + a * from, q = tip + b * from, r = tip + a * to, s = tip + b * to;
    using Simd::Double2;
    return {{{Double2{p.x, q.x}, Double2{r.x, s.x}},
             {Double2{p.y, q.y}, Double2{r.y, s.y}},
             {Double2{p.z, q.z}, Double2{r.z, s.z}}},
            along * (to - from),
            Cross(a, b),
            number};
}

SliverTree::Box SliverTree::BoxAround(std::span<const Piece> pieces) {
    GVector3 along, normal;
    for (const Piece& piece : pieces) {
        along += Dot(piece.Along, along) < 0.0 ? -piece.Along : piece.Along;
        normal += Dot(piece.Normal, normal) < 0.0 ? -piece.Normal : piece.Normal;
    }
    if (normal.Normalize() < ZERO_DBLE) normal = GVector3::FindOrthogonal(along);
    GVector3 across = Cross(normal, along);
    if (across.Normalize() < ZERO_DBLE) across = GVector3::FindOrthogonal(normal);

    Box box;
    const GVector3 axes[3] = {normal, across, Cross(across, normal)};
    for (int k = 0; k < 3; ++k) {
        auto& [axis, low, high] = box.Ranges[k];
        axis = {float(axes[k].x), float(axes[k].y), float(axes[k].z)};
        const double x = axis[0], y = axis[1], z = axis[2], farthest = std::numeric_limits<double>::max();
        Simd::Double2 lowest{farthest, farthest}, highest = -lowest;
        for (const Piece& piece : pieces)
            for (const int pair : {0, 1}) {
                const auto& [xs, ys, zs] = piece.Corners;
                const Simd::Double2 at = xs[pair] * x + ys[pair] * y + zs[pair] * z;
                lowest = Simd::Min(at, lowest), highest = Simd::Max(at, highest);
            }
        constexpr double Rounding = 1e-6;
        const double least = std::min(lowest[0], lowest[1]), most = std::max(highest[0], highest[1]);
        low = float(least - Rounding * (1 + std::abs(least)));
        high = float(most + Rounding * (1 + std::abs(most)));
    }
    return box;
}

void SliverTree::Build(const Run& run, std::span<Piece> pieces) {
    m_Boxes[run.Place] = BoxAround(pieces);
    if (run.IsLeaf()) {
        for (std::size_t i = 0; i < pieces.size(); ++i) m_Order[run.First + i] = pieces[i].Number;
        return;
    }
    const auto middle = [](const Piece& piece, std::size_t axis) {
        return piece.Corners[axis][0][0] + piece.Corners[axis][1][1];
    };
    GVector3 size;
    for (const std::size_t a : {0, 1, 2}) {
        double low = middle(pieces[0], a), high = low;
        for (const Piece& piece : pieces) {
            low = std::min(low, middle(piece, a));
            high = std::max(high, middle(piece, a));
        }
        size[a] = high - low;
    }
    const std::size_t axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
    const std::size_t half = run.Half(0).End - run.First;
    std::ranges::nth_element(pieces, pieces.begin() + std::ptrdiff_t(half), {},
                             [&](const Piece& piece) { return middle(piece, axis); });
    Build(run.Half(0), pieces.first(half));
    Build(run.Half(1), pieces.subspan(half));
}

}  // namespace kyl::Partition::Octree3D
