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
constexpr double Rounding = 1e-6;  // of floats and of the octree, in half sides
}

SliverTree::SliverTree(std::span<Triangle* const> triangles, const Cell<3>& cell) : m_Order(triangles.size()) {
    std::vector<Piece> pieces;
    std::vector<Place> places;
    pieces.reserve(triangles.size());
    places.reserve(triangles.size());
    for (const Triangle* const t : triangles) {
        const Piece& piece = pieces.emplace_back(PieceOf(*t, cell));
        const auto at = [&piece](int axis) { return float(piece.Corners[axis][0][0] + piece.Corners[axis][1][1]); };
        places.push_back({{at(0), at(1), at(2)}, std::uint32_t(places.size())});
    }
    const std::size_t leaves = std::bit_ceil((pieces.size() + Run::LeafSize - 1) / Run::LeafSize);
    m_Boxes.resize(2 * leaves - 1);
    Build(Root(), places, pieces);
}

const SliverTree* SliverTree::Of(const VoxOctree3D& leaf, const Cell<3>& cell) {
    constexpr std::uint32_t WorthSearches = 6;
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
    using Simd::Double2;
    return {{{Double2{p.x, q.x}, Double2{r.x, s.x}},
             {Double2{p.y, q.y}, Double2{r.y, s.y}},
             {Double2{p.z, q.z}, Double2{r.z, s.z}}},
            along * (to - from),
            Cross(a, b)};
}

void SliverTree::Course::operator+=(const Course& other) {
    Along += Dot(other.Along, Along) < 0.0 ? -other.Along : other.Along;
    Normal += Dot(other.Normal, Normal) < 0.0 ? -other.Normal : other.Normal;
}

SliverTree::Box SliverTree::BoxAlong(const Course& course) {
    GVector3 normal = course.Normal;
    if (normal.Normalize() < ZERO_DBLE) normal = GVector3::FindOrthogonal(course.Along);
    GVector3 across = Cross(normal, course.Along);
    if (across.Normalize() < ZERO_DBLE) across = GVector3::FindOrthogonal(normal);
    Box box;
    const GVector3 axes[3] = {normal, across, Cross(across, normal)};
    for (int k = 0; k < 3; ++k) box.Ranges[k].Axis = {float(axes[k].x), float(axes[k].y), float(axes[k].z)};
    return box;
}

SliverTree::Box SliverTree::BoxAround(std::span<const Place> places, std::span<const Piece> pieces,
                                      const Course& course) {
    Box box = BoxAlong(course);
    for (auto& [axis, low, high] : box.Ranges) {
        const double x = axis[0], y = axis[1], z = axis[2], farthest = std::numeric_limits<double>::max();
        Simd::Double2 lowest{farthest, farthest}, highest = -lowest;
        for (const Place& place : places)
            for (const int pair : {0, 1}) {
                const auto& [xs, ys, zs] = pieces[place.Number].Corners;
                const Simd::Double2 at = xs[pair] * x + ys[pair] * y + zs[pair] * z;
                lowest = Simd::Min(at, lowest), highest = Simd::Max(at, highest);
            }
        const double least = std::min(lowest[0], lowest[1]), most = std::max(highest[0], highest[1]);
        low = float(least - Rounding * (1 + std::abs(least)));
        high = float(most + Rounding * (1 + std::abs(most)));
    }
    return box;
}

// Around all of both boxes, which is little more than around what they hold, and much sooner found.
SliverTree::Box SliverTree::BoxAround(const Box& a, const Box& b, const Course& course) {
    Box box = BoxAlong(course);
    for (auto& [axis, low, high] : box.Ranges) {
        low = std::numeric_limits<float>::max(), high = -low;
        for (const Box* const part : {&a, &b}) {
            float middle = 0.0f, reach = 0.0f;
            for (const auto& [own, from, to] : part->Ranges) {
                const float slope = own[0] * axis[0] + own[1] * axis[1] + own[2] * axis[2];
                middle += slope * (from + to) / 2;
                reach += std::abs(slope) * (to - from) / 2;
            }
            const float margin = 4 * float(Rounding) * (1 + std::abs(middle) + reach);
            low = std::min(low, middle - reach - margin);
            high = std::max(high, middle + reach + margin);
        }
    }
    return box;
}

SliverTree::Course SliverTree::Build(const Run& run, std::span<Place> places, std::span<const Piece> pieces) {
    Course course;
    if (run.IsLeaf()) {
        for (std::size_t i = 0; i < places.size(); ++i) {
            const Piece& piece = pieces[m_Order[run.First + i] = places[i].Number];
            course += {piece.Along, piece.Normal};
        }
        m_Boxes[run.Place] = BoxAround(places, pieces, course);
        return course;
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
    course = Build(run.Half(0), places.first(half), pieces);
    course += Build(run.Half(1), places.subspan(half), pieces);
    m_Boxes[run.Place] = BoxAround(m_Boxes[run.Half(0).Place], m_Boxes[run.Half(1).Place], course);
    return course;
}

}  // namespace kyl::Partition::Octree3D
