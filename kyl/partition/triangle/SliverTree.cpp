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

namespace {
constexpr double Rounding = 2e-6;  // of floats and of the octree, in half sides
}

SliverTree::SliverTree(std::span<Triangle* const> triangles, const Cell<3>& cell) : m_Order(triangles.size()) {
    std::vector<Piece> pieces;
    std::vector<Place> places;
    pieces.reserve(triangles.size());
    places.reserve(triangles.size());
    for (const Triangle* const t : triangles) {
        const Piece& piece = pieces.emplace_back(PieceOf(*t, cell));
        const auto at = [&piece](int axis) {
            return float(piece.Corners[std::size_t(axis)][0][0] + piece.Corners[std::size_t(axis)][1][1]);
        };
        places.push_back({{at(0), at(1), at(2)}, std::uint32_t(places.size())});
    }
    const std::size_t leaves = std::bit_ceil((pieces.size() + Run::LeafSize - 1) / Run::LeafSize);
    m_Boxes.resize(2 * leaves - 1);
    Build(Root(), places, pieces);
}

const SliverTree* SliverTree::Of(const VoxOctree3D& leaf, const Cell<3>& cell) {
    constexpr std::uint32_t WorthSearches = 4;
    const SliverTreeSlot& slot = leaf.tables.slivers;
    if (const SliverTree* const tree = slot.Get()) return tree;
    if (!slot.IsSearch(WorthSearches)) return nullptr;
    slot.Set(std::make_unique<SliverTree>(TriangleTree::TrianglesOf(leaf), cell));
    return slot.Get();
}

const SliverTree* SliverTree::OfCrowd(const VoxOctree3D& leaf, const Cell<3>& cell) {
    const bool isCrowd = leaf.kind == VoxelType::TwoTables && TriangleTree::TrianglesOf(leaf).size() >= WorthTriangles;
    return isCrowd ? Of(leaf, cell) : nullptr;
}

// A triangle is cut off where its middle line, from the sharp corner to the opposite side, leaves the cell. That line
// may be outside while a part beside it isn't, by no more than half that side.
SliverTree::Piece SliverTree::PieceOf(const Triangle& t, const Cell<3>& cell) {
    using Data::Primitive::NextCorner;
    using Data::Primitive::PreviousCorner;
    double squares[3];
    for (int k = 0; k < 3; ++k) squares[k] = (t.Corner(NextCorner(k)) - t.Corner(k)).SquareLength();
    const int shortest = int(std::min_element(squares, squares + 3) - squares);
    const double scale = 0.5 / cell.Quarter;
    const GVector3 tip = (t.Corner(PreviousCorner(shortest)) - cell.Centre) * scale,
                   a = (t.Corner(shortest) - cell.Centre) * scale - tip,
                   b = (t.Corner(NextCorner(shortest)) - cell.Centre) * scale - tip, along = (a + b) * 0.5;

    double range[2] = {0.0, 1.0};
    LineMeetsCell<3>({}, 2.0 + (b - a).Length() + Rounding, GPointDouble(tip), along, range);
    const double from = std::clamp(range[0], 0.0, 1.0), to = std::clamp(range[1], 0.0, 1.0);
    const GVector3 p = tip + a * from, q = tip + b * from, r = tip + a * to, s = tip + b * to;
    return {CornersOf(p, q, r, s), along * (to - from), Cross(a, b), {}};
}

// The four places of a box's flat side, halfway up.
SliverTree::Piece SliverTree::PieceOf(const Box& box, const GVector3& along, const GVector3& normal) {
    const auto axisOf = [&](int k) {
        const auto& [x, y, z] = box.Ranges[k].Axis;
        return GVector3(x, y, z);
    };
    const GVector3 up = axisOf(0), across = axisOf(1), ahead = axisOf(2);
    const auto& [axis, floor, ceiling] = box.Ranges[0];
    const auto placeAt = [&](double place, const Box::Side& side) {
        return up * (0.5 * (double(floor) + ceiling)) + across * (side.Start + side.Slope * place) + ahead * place;
    };
    const double from = box.Ranges[2].Low, to = box.Ranges[2].High;
    const GVector3 p = placeAt(from, box.Low), q = placeAt(from, box.High), r = placeAt(to, box.Low),
                   s = placeAt(to, box.High);
    return {CornersOf(p, q, r, s), along, normal, up * (0.5 * (double(ceiling) - floor))};
}

SliverTree::Box SliverTree::BoxAround(std::span<const Piece* const> pieces, const GVector3& course, GVector3 normal) {
    if (normal.Normalize() < ZERO_DBLE) normal = GVector3::FindOrthogonal(course);
    GVector3 across = Cross(normal, course);
    if (across.Normalize() < ZERO_DBLE) across = GVector3::FindOrthogonal(normal);

    Box box;
    const GVector3 axes[3] = {normal, across, Cross(across, normal)};
    for (int k = 0; k < 3; ++k) {
        auto& [axis, low, high] = box.Ranges[k];
        axis = {float(axes[k].x), float(axes[k].y), float(axes[k].z)};
        const auto [least, most] = RangeOf(pieces, GVector3(axis[0], axis[1], axis[2]));
        low = float(least), high = float(most);
    }
    LeanSides(box, pieces);
    return box;
}

std::pair<double, double> SliverTree::RangeOf(std::span<const Piece* const> pieces, const GVector3& axis) {
    constexpr double farthest = std::numeric_limits<double>::max();
    Simd::Double2 lowest{farthest, farthest}, highest = -lowest;
    for (const Piece* const piece : pieces) {
        const double reach = std::abs(Dot(piece->Half, axis));
        for (const int pair : {0, 1}) {
            const Simd::Double2 at = piece->PlacesOn(axis, pair);
            lowest = Simd::Min(at - reach, lowest), highest = Simd::Max(at + reach, highest);
        }
    }
    const double least = std::min(lowest[0], lowest[1]), most = std::max(highest[0], highest[1]);
    return {least - Rounding * (1 + std::abs(least)), most + Rounding * (1 + std::abs(most))};
}

// Each side leans as much as an edge of one of the pieces: that which leaves less room in the middle.
void SliverTree::LeanSides(Box& box, std::span<const Piece* const> pieces) {
    constexpr double MostSlope = 0.1;
    const auto axisOf = [&](int k) {
        const auto& [x, y, z] = box.Ranges[k].Axis;
        return GVector3(x, y, z);
    };
    const GVector3 across = axisOf(1), along = axisOf(2);
    box.Low = {box.Ranges[1].Low, 0.0f};
    box.High = {box.Ranges[1].High, 0.0f};
    box.Share = 1.0f;
    double least = MostSlope, most = -MostSlope;
    for (const Piece* const piece : pieces) {
        const Simd::Double2 slope = (piece->PlacesOn(across, 1) - piece->PlacesOn(across, 0)) /
                                    (piece->PlacesOn(along, 1) - piece->PlacesOn(along, 0));
        if (!(std::abs(slope[0]) < MostSlope && std::abs(slope[1]) < MostSlope)) return;
        least = std::min({least, slope[0], slope[1]});
        most = std::max({most, slope[0], slope[1]});
    }
    const double middle = 0.5 * (double(box.Ranges[2].Low) + box.Ranges[2].High);
    double lowest = box.Low.Start, highest = box.High.Start;
    for (const float slope : {float(least), float(most)}) {
        const auto [from, to] = RangeOf(pieces, across - double(slope) * along);
        if (from + slope * middle > lowest) lowest = from + slope * middle, box.Low = {float(from), slope};
        if (to + slope * middle < highest) highest = to + slope * middle, box.High = {float(to), slope};
    }
    const double slope = std::max(std::abs(box.Low.Slope), std::abs(box.High.Slope));
    box.Share = float(1 / (1 + slope * slope));
}

// A node is made around the boxes of its halves, which is little more than around what they hold, and sooner found.
SliverTree::Piece SliverTree::Build(const Run& run, std::span<Place> places, std::span<const Piece> pieces) {
    const auto close = [&](std::span<const Piece* const> parts) {
        GVector3 along, normal;  // whichever way they point
        for (const Piece* const part : parts) {
            along += Dot(part->Along, along) < 0.0 ? -part->Along : part->Along;
            normal += Dot(part->Normal, normal) < 0.0 ? -part->Normal : part->Normal;
        }
        return PieceOf(m_Boxes[run.Place] = BoxAround(parts, along, normal), along, normal);
    };
    if (run.IsLeaf()) {
        std::array<const Piece*, Run::LeafSize> parts;
        for (std::size_t i = 0; i < places.size(); ++i) parts[i] = &pieces[m_Order[run.First + i] = places[i].Number];
        return close(std::span(parts).first(places.size()));
    }
    float widest = -1.0f;
    int axis = 0;
    for (const int a : {0, 1, 2}) {
        float low = places[0].At[a], high = low;
        for (const Place& place : places) low = std::min(low, place.At[a]), high = std::max(high, place.At[a]);
        if (high - low > widest) widest = high - low, axis = a;
    }
    const std::size_t half = run.Half(0).End - run.First;
    std::ranges::nth_element(places, places.begin() + std::ptrdiff_t(half), {},
                             [axis](const Place& place) { return place.At[axis]; });
    const Piece halves[2] = {Build(run.Half(0), places.first(half), pieces),
                             Build(run.Half(1), places.subspan(half), pieces)};
    return close(std::array{&halves[0], &halves[1]});
}

}  // namespace kyl::Partition::Octree3D
