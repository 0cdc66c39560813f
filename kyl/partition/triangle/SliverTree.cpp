#include "kyl/partition/triangle/SliverTree_internal.h"

#include <algorithm>
#include <memory>
#include <numeric>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

SliverTree::SliverTree(std::span<Triangle* const> triangles, const Cell<3>& cell) : m_Order(triangles.size()) {
    std::vector<Piece> pieces;
    pieces.reserve(triangles.size());
    for (const Triangle* const t : triangles) pieces.push_back(PieceOf(*t, cell, std::uint32_t(pieces.size())));
    Build(Root(), pieces);
}

const SliverTree* SliverTree::Of(const VoxOctree3D& leaf, const Cell<3>& cell) {
    constexpr std::uint32_t SearchesBefore = 10;
    const SliverTreeSlot& slot = leaf.tables.slivers;
    if (const SliverTree* const tree = slot.Get()) return tree;
    if (!slot.IsSearch(SearchesBefore)) return nullptr;
    slot.Set(std::make_unique<SliverTree>(TriangleTree::TrianglesOf(leaf), cell));
    return slot.Get();
}

// At a share of the way from the sharp corner to the middle of the opposite side, a triangle is as far from there as
// that share of half the side.
SliverTree::Piece SliverTree::PieceOf(const Triangle& t, const Cell<3>& cell, std::uint32_t number) {
    using Data::Primitive::NextCorner;
    using Data::Primitive::PreviousCorner;
    const auto squareOf = [&t](int edge) { return (t.Corner(NextCorner(edge)) - t.Corner(edge)).SquareLength(); };
    const int shortest =
        squareOf(0) <= squareOf(1) ? (squareOf(0) <= squareOf(2) ? 0 : 2) : (squareOf(1) <= squareOf(2) ? 1 : 2);
    const double scale = 0.5 / cell.Quarter;
    const GVector3 tip = (t.Corner(PreviousCorner(shortest)) - cell.Centre) * scale,
                   a = (t.Corner(shortest) - cell.Centre) * scale,
                   b = (t.Corner(NextCorner(shortest)) - cell.Centre) * scale, along = (a + b) * 0.5 - tip;
    const double width = (b - a).Length() / 2;

    constexpr double Rounding = 1e-6;  // of the octree, too
    double range[2] = {0.0, 1.0};
    LineMeetsCell<3>({}, 2 * (1 + width + Rounding), GPointDouble(tip), along, range);
    const double from = std::clamp(range[0], 0.0, 1.0), to = std::clamp(range[1], 0.0, 1.0);
    return {tip + along * from, tip + along * to, to * width, number};
}

SliverTree::Capsule SliverTree::Enclose(std::span<const Piece> pieces) {
    GVector3 centre, axis;
    for (const Piece& piece : pieces) {
        const GVector3 along = piece.End - piece.Start;
        axis += Dot(along, axis) < 0.0 ? -along : along;
        centre += piece.Middle();
    }
    axis.Normalize();
    centre /= double(pieces.size());

    double low = 0.0, high = 0.0;
    for (const Piece& piece : pieces)
        for (const GVector3& end : {piece.Start, piece.End}) {
            const double at = Dot(end - centre, axis);
            low = std::min(low, at), high = std::max(high, at);
        }
    double radius = 0.0;
    for (const Piece& piece : pieces)
        for (const GVector3& end : {piece.Start, piece.End}) {
            const GVector3 offset = end - centre;
            radius = std::max(radius, (offset - axis * Dot(offset, axis)).Length() + piece.Radius);
        }
    const GVector3 start = centre + axis * low, along = axis * (high - low);
    const double rounding = 1e-6 * (start.MaxAbs() + along.MaxAbs());
    return {{float(start.x), float(start.y), float(start.z)},
            {float(along.x), float(along.y), float(along.z)},
            float(radius + rounding)};
}

void SliverTree::Build(const Run& run, std::span<Piece> pieces) {
    if (m_Capsules.size() <= run.Place) m_Capsules.resize(run.Place + 1);
    m_Capsules[run.Place] = Enclose(pieces);
    if (run.IsLeaf()) {
        for (std::size_t i = 0; i < pieces.size(); ++i) m_Order[run.First + i] = pieces[i].Number;
        return;
    }
    GVector3 low = pieces[0].Middle(), high = low;
    for (const Piece& piece : pieces)
        for (const std::size_t a : {0, 1, 2}) {
            low[a] = std::min(low[a], piece.Middle()[a]);
            high[a] = std::max(high[a], piece.Middle()[a]);
        }
    const GVector3 size = high - low;
    const std::size_t axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
    const std::size_t half = run.Half(0).End - run.First;
    std::ranges::nth_element(pieces, pieces.begin() + std::ptrdiff_t(half), {},
                             [axis](const Piece& piece) { return piece.Start[axis] + piece.End[axis]; });
    Build(run.Half(0), pieces.first(half));
    Build(run.Half(1), pieces.subspan(half));
}

}  // namespace kyl::Partition::Octree3D
