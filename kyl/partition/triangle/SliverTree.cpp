// Built from the triangles upwards: a box is made around the boxes in it, which is little more than around what they
// hold, and sooner found.
#include "kyl/partition/triangle/SliverTree_internal.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <new>
#include <tuple>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

using Math::Utility::ZERO_DBLE;

namespace {
constexpr double Rounding = 2e-6;  // of the octree, in half sides
}

// Used only while a SliverTree is constructed. Each triangle becomes a Piece in m_Pieces and a
// Place, and only the places get reordered, so Number still leads back to the piece and to the
// triangle in the caller's list. Build goes down by splitting the places; on the way up each Part
// hands its box to its parent as a Piece, so leaves and nodes are boxed by the same Close.
class SliverTree::Builder {
public:
    explicit Builder(SliverTree& tree) : m_Tree(tree) {}

    Link Build(std::span<Triangle* const> triangles, const Cell<3>& cell) {
        std::vector<Place> places;
        m_Pieces.reserve(triangles.size());
        places.reserve(triangles.size());
        for (std::size_t i = 0; i < triangles.size(); ++i) {
            PrefetchAfter(i, triangles);
            const auto& corners = m_Pieces.emplace_back(PieceOf(*triangles[i], cell)).Corners;
            // p at one end plus s at the other, so twice the middle of a diagonal. Halving it
            // would change neither the order of the places nor which axis is the widest.
            const auto at = [&](std::size_t axis) { return float(corners[axis][0][0] + corners[axis][1][1]); };
            places.push_back({Float4{at(0), at(1), at(2), 0.0f}, std::uint32_t(places.size())});
        }
        m_Tree.m_Leaves.reserve(LeavesFor(places.size()));
        m_Tree.m_Nodes.reserve(LeavesFor(places.size()) / 2);
        // Only the link is kept. A box stands in the node above it, so the root has none of its
        // own and a search starts with the boxes inside it.
        return Build(places).Below;
    }

private:
    using Double2 = Simd::Double2;

    // A sliver in the cell, or a box around some: two places at one end, and two at the other.
    struct Piece {
        // By axis, then end, then which of the two places: Corners[0][1][0] is the x of r in
        // CornersOf.
        std::array<std::array<Double2, 2>, 3> Corners;  // along x, y and z
        GVector3 Along, Normal;
        GVector3 Half;  // of the thickness
    };
    struct Place {  // of a piece: the sum of two opposite corners
        Float4 At;  // the last is 0
        std::uint32_t Number;
    };
    // Needs at least one place, since it starts from the first.
    struct Spread {  // of places
        explicit Spread(std::span<const Place> places) : Low(places[0].At), High(Low) {
            for (const Place& place : places) Low = Simd::Min(place.At, Low), High = Simd::Max(place.At, High);
        }
        Float4 Low, High;
    };
    using Frame = std::array<GVector3, 3>;  // the axes of a box
    struct Framed {                         // a piece along them
        std::array<Double2, 2> At[3];
        // Keeps its sign, as ExtentOf has to combine two of them before RangeOf takes the absolute
        // value.
        double Half[3];
    };
    struct Range {
        double Low, High;
    };
    struct Side {
        double Start, Slope;
    };
    struct Extent {  // one of those in Extents
        Range Height, Along;
        Side Low, High;
    };
    // Around is Box again in the form of a piece, which is all that the parent's Close reads to
    // enclose it.
    struct Part {  // of the tree, and the box around it
        Link Below;
        Frame Axes;
        Extent Box;
        Piece Around;
    };

    // Rounded up: 17 triangles need (17 + 3) / 4 = 5 leaves.
    static std::size_t LeavesFor(std::size_t triangles) { return (triangles + Lanes - 1) / Lanes; }

    static auto CornersOf(const GVector3& p, const GVector3& q, const GVector3& r, const GVector3& s) {
        return std::array{std::array{Double2{p.x, q.x}, Double2{r.x, s.x}},
                          std::array{Double2{p.y, q.y}, Double2{r.y, s.y}},
                          std::array{Double2{p.z, q.z}, Double2{r.z, s.z}}};
    }
    static Piece PieceOf(const Triangle& t, const Cell<3>& cell);
    static Framed InFrame(const Piece& piece, const Frame& frame);
    template <class PlacesOf>
    static Range RangeOf(std::span<const Framed> pieces, const PlacesOf& placesOf);
    static Extent ExtentOf(std::span<const Framed> pieces);
    static void Set(Extents& boxes, std::size_t lane, const Extent& extent);

    static std::size_t SplitInHalf(std::span<Place> places);
    static Part Close(Link link, std::span<const Piece* const> pieces, std::span<Framed> framed);
    Part Build(std::span<Place> places);
    Part BuildLeaf(std::span<const Place> places);

    SliverTree& m_Tree;
    std::vector<Piece> m_Pieces;
};

// Build appends to m_Nodes and m_Leaves while m_Root is being initialised, so both must stay
// declared before it. The cell isn't stored: searches have to pass the same one, as all places are
// measured in it.
SliverTree::SliverTree(std::span<Triangle* const> triangles, const Cell<3>& cell)
    : m_Root(Builder(*this).Build(triangles, cell)) {}

// The numbers in the tree are places in TrianglesOf(leaf) as it was at building, so the tree holds
// good only while that list is unchanged.
const SliverTree* SliverTree::Of(const VoxOctree3D& leaf, const Cell<3>& cell) {
    constexpr std::uint32_t WorthSearches = 4;
    const SliverTreeSlot& slot = leaf.tables.slivers;
    if (const SliverTree* const tree = slot.Get()) return tree;
    if (!slot.IsSearch(WorthSearches)) return nullptr;
    try {
        slot.Set(std::make_unique<SliverTree>(TriangleTree::TrianglesOf(leaf), cell));
    } catch (const std::bad_alloc&) {  // the search goes on without it
    }
    // Asks the slot again instead of keeping a pointer to the new tree. The answer is null where
    // memory ran out and the slot still has none; callers then look at the triangles themselves.
    return slot.Get();
}

// The kind is tested first, so the triangles are counted only in leaves with two tables. Smaller
// leaves return before Of, and their searches don't reach the slot's count.
const SliverTree* SliverTree::OfCrowd(const VoxOctree3D& leaf, const Cell<3>& cell) {
    const bool isCrowd = leaf.kind == VoxelType::TwoTables && TriangleTree::TrianglesOf(leaf).size() >= WorthTriangles;
    return isCrowd ? Of(leaf, cell) : nullptr;
}

SliverTree::Box SliverTree::BoxAt(const Node& node, std::size_t lane) {
    const auto axis = [&](std::size_t k) {
        return std::array{node.Axes[k][0][lane], node.Axes[k][1][lane], node.Axes[k][2][lane]};
    };
    const Extents& all = node.Boxes;
    const float from = all.From[lane], to = all.To[lane];
    // A leaning side is a straight line, so it is farthest out at one of the ends. With a start of
    // 0.1, a slope of 0.05 and places from -1 to 1, the low side gives 0.1 - 0.05 = 0.05. The
    // upright box thus encloses the leaning one.
    const float low = all.LowStart[lane] + std::min(all.LowSlope[lane] * from, all.LowSlope[lane] * to);
    const float high = all.HighStart[lane] + std::max(all.HighSlope[lane] * from, all.HighSlope[lane] * to);
    return {{{axis(0), all.Floor[lane], all.Ceiling[lane]}, {axis(1), low, high}, {axis(2), from, to}}};
}

double SliverTree::SquareHeight(const Approach& approach) const {
    // A root that is a leaf has no boxes to measure, and 0 is a lower bound for any distance.
    if (m_Root & LeafBit) return 0.0;
    const Node& root = m_Nodes[m_Root];
    double least = std::numeric_limits<double>::max();
    for (const auto half : {Simd::FirstHalf, Simd::LastHalf}) {
        const Simd::Double2 heights = SquareHeights(approach, root.Axes[0], root.Boxes, half);
        // A lane without a box has axes of 0, so its height is 0 / 0, not a number. As "least"
        // stands first and comparing with such a value is false, that lane is passed over.
        least = std::min({least, heights[0], heights[1]});
    }
    return least;
}

// A triangle is cut off where its middle line, from the sharp corner to the opposite side, leaves the cell. That line
// may be outside while a part beside it isn't, by no more than half that side.
SliverTree::Builder::Piece SliverTree::Builder::PieceOf(const Triangle& t, const Cell<3>& cell) {
    using Data::Primitive::NextCorner;
    using Data::Primitive::PreviousCorner;
    double squares[3];
    for (int k = 0; k < 3; ++k) squares[k] = (t.Corner(NextCorner(k)) - t.Corner(k)).SquareLength();
    // Side k runs from corner k to the next one, so the corner before k is the sharp one opposite
    // to it.
    const int shortest = int(std::min_element(squares, squares + 3) - squares);
    const double scale = 0.5 / cell.Quarter;
    const GVector3 tip = (t.Corner(PreviousCorner(shortest)) - cell.Centre) * scale,
                   a = (t.Corner(shortest) - cell.Centre) * scale - tip,
                   b = (t.Corner(NextCorner(shortest)) - cell.Centre) * scale - tip, along = (a + b) * 0.5;

    double range[2] = {0.0, 1.0};
    // The cell is 2 wide in half sides. The length of the short side widens it by half of that at
    // both ends, so a part beside the middle line isn't lost: a short side of 0.1 lets the line
    // reach 1.05 from the centre.
    LineMeetsCell<3>({}, 2.0 + (b - a).Length() + Rounding, GPointDouble(tip), along, range);
    const double from = std::clamp(range[0], 0.0, 1.0), to = std::clamp(range[1], 0.0, 1.0);
    // The kept part has four corners, p and q at the end near the tip, r and s at the other.
    // Uncut, p and q are both the tip; cut at 0.25, they are a quarter of the short side apart.
    const GVector3 p = tip + a * from, q = tip + b * from, r = tip + a * to, s = tip + b * to;
    // Along and Normal keep their lengths, so that in Close long and large triangles count for
    // more. A triangle has no thickness, hence the empty Half.
    return {CornersOf(p, q, r, s), along * (to - from), Cross(a, b), {}};
}

SliverTree::Builder::Framed SliverTree::Builder::InFrame(const Piece& piece, const Frame& frame) {
    Framed framed;
    for (std::size_t k = 0; k < 3; ++k) {
        const GVector3& axis = frame[k];
        for (const std::size_t end : {0, 1})
            framed.At[k][end] =
                piece.Corners[0][end] * axis.x + piece.Corners[1][end] * axis.y + piece.Corners[2][end] * axis.z;
        framed.Half[k] = Dot(piece.Half, axis);
    }
    return framed;
}

// Of the two pairs of places that placesOf(piece) gives, which reach farther by its third number.
template <class PlacesOf>
SliverTree::Builder::Range SliverTree::Builder::RangeOf(std::span<const Framed> pieces, const PlacesOf& placesOf) {
    constexpr double farthest = std::numeric_limits<double>::max();
    Double2 lowest{farthest, farthest}, highest = -lowest;
    for (const Framed& piece : pieces) {
        const auto [first, second, half] = placesOf(piece);
        lowest = Simd::Min(Simd::Min(first, second) - std::abs(half), lowest);
        highest = Simd::Max(Simd::Max(first, second) + std::abs(half), highest);
    }
    const double least = std::min(lowest[0], lowest[1]), most = std::max(highest[0], highest[1]);
    constexpr double OfFloats = 2e-7;
    // Widened so that rounding to float in Set can't leave a piece outside. The 1 keeps a margin
    // for places near 0: a bound of 1 moves out by 4e-7, one of 0 by 2e-7.
    return {least - OfFloats * (1 + std::abs(least)), most + OfFloats * (1 + std::abs(most))};
}

// Each side leans as much as an edge of one of the pieces: that which leaves less room in the middle.
SliverTree::Builder::Extent SliverTree::Builder::ExtentOf(std::span<const Framed> pieces) {
    constexpr double MostSlope = 0.1;
    const auto along = [&](std::size_t k) {
        return RangeOf(pieces, [k](const Framed& p) { return std::tuple(p.At[k][0], p.At[k][1], p.Half[k]); });
    };
    const auto [low, high] = along(1);
    Extent extent{along(0), along(2), {low, 0.0}, {high, 0.0}};
    // They start the wrong way round, so that the first slopes replace both.
    double least = MostSlope, most = -MostSlope;
    for (const Framed& piece : pieces) {
        // Two slopes at once: of the edge from p to r, and of that from q to s.
        const Double2 slope = (piece.At[1][1] - piece.At[1][0]) / (piece.At[2][1] - piece.At[2][0]);
        // Written with a negation so that 0 / 0, from a piece without length along the third axis,
        // ends here too. One such or steep edge is enough to leave both sides upright.
        if (!(std::abs(slope[0]) < MostSlope && std::abs(slope[1]) < MostSlope)) return extent;
        least = std::min({least, slope[0], slope[1]});
        most = std::max({most, slope[0], slope[1]});
    }
    const double middle = 0.5 * (extent.Along.Low + extent.Along.High);
    double lowest = low, highest = high;
    // Rounded as Set will store them, so that each Start is worked out for the very slope it is
    // used with.
    for (const double slope : {double(float(least)), double(float(most))}) {
        // Taking slope * along away makes a line of that slope level, so the range gives the Start
        // of both sides. For a sliver from 0 at place -1 to between 0 and 0.1 at place 1, the
        // slope 0.05 gives -0.05 and 0.05. In the middle the high side falls from 0.1 to 0.05 and
        // is taken; the low one would sink below 0 and stays upright.
        const auto [from, to] = RangeOf(pieces, [slope](const Framed& p) {
            return std::tuple(p.At[1][0] - slope * p.At[2][0], p.At[1][1] - slope * p.At[2][1],
                              p.Half[1] - slope * p.Half[2]);
        });
        if (from + slope * middle > lowest) lowest = from + slope * middle, extent.Low = {from, slope};
        if (to + slope * middle < highest) highest = to + slope * middle, extent.High = {to, slope};
    }
    return extent;
}

void SliverTree::Builder::Set(Extents& boxes, std::size_t lane, const Extent& extent) {
    boxes.Floor[lane] = float(extent.Height.Low), boxes.Ceiling[lane] = float(extent.Height.High);
    boxes.From[lane] = float(extent.Along.Low), boxes.To[lane] = float(extent.Along.High);
    boxes.LowStart[lane] = float(extent.Low.Start), boxes.LowSlope[lane] = float(extent.Low.Slope);
    boxes.HighStart[lane] = float(extent.High.Start), boxes.HighSlope[lane] = float(extent.High.Slope);
    // Marks the lane as filled. The others keep NoBox, which sorts behind all real boxes. Lanes
    // must be filled from 0 without gaps, because AnyOf stops at the first empty one.
    boxes.Lane[lane] = int(lane);
}

// Gives the pieces along the axes of the box, too.
SliverTree::Builder::Part SliverTree::Builder::Close(Link link, std::span<const Piece* const> pieces,
                                                     std::span<Framed> framed) {
    GVector3 course, normal;  // whichever way they point
    for (const Piece* const piece : pieces) {
        // Opposite directions count as the same, so each is turned to the side of the sum so far;
        // otherwise they would cancel out.
        course += Dot(piece->Along, course) < 0.0 ? -piece->Along : piece->Along;
        normal += Dot(piece->Normal, normal) < 0.0 ? -piece->Normal : piece->Normal;
    }
    GVector3 up = normal;
    // Without any area there is no normal, and any direction upright on the course will do.
    // Likewise below, when the course gives no direction across.
    if (up.Normalize() < ZERO_DBLE) up = GVector3::FindOrthogonal(course);
    GVector3 across = Cross(up, course);
    if (across.Normalize() < ZERO_DBLE) across = GVector3::FindOrthogonal(up);
    // The third axis is the course without its part along "up": for up (0, 0, 1) and course (2, 0,
    // 1), across is (0, 1, 0) and the third (1, 0, 0).
    Frame frame{up, across, Cross(across, up)};
    // Nodes store floats, so the extents must be measured along the rounded axes, not along the
    // exact ones.
    for (GVector3& axis : frame) axis = {double(float(axis.x)), double(float(axis.y)), double(float(axis.z))};

    for (std::size_t i = 0; i < pieces.size(); ++i) framed[i] = InFrame(*pieces[i], frame);
    const Extent box = ExtentOf(framed.first(pieces.size()));

    // The four places of the box's flat side, halfway up.
    const auto placeAt = [&](double place, const Side& side) {
        return frame[0] * (0.5 * (box.Height.Low + box.Height.High)) + frame[1] * (side.Start + side.Slope * place) +
               frame[2] * place;
    };
    // The order is that of a triangle's piece, low and high side at one end, then at the other. So
    // the parent's ExtentOf reads the slopes of this box's sides as it would a sliver's edges.
    const Piece around{CornersOf(placeAt(box.Along.Low, box.Low), placeAt(box.Along.Low, box.High),
                                 placeAt(box.Along.High, box.Low), placeAt(box.Along.High, box.High)),
                       course, normal, frame[0] * (0.5 * (box.Height.High - box.Height.Low))};
    return {link, frame, box, around};
}

// Along the axis on which they spread most. Only the last leaf isn't full. The slivers of a fan mostly come in order,
// and are parted already.
std::size_t SliverTree::Builder::SplitInHalf(std::span<Place> places) {
    // A multiple of four, so the first part fills its leaves. With more than four places both
    // parts get some, as Spread needs: 5 are split into 4 and 1, 17 into 12 and 5.
    const std::size_t half = (LeavesFor(places.size()) + 1) / 2 * Lanes;
    const Spread first(places.first(half)), second(places.subspan(half));
    const Float4 low = Simd::Min(first.Low, second.Low), width = Simd::Max(first.High, second.High) - low;
    const std::size_t axis = width[0] >= width[1] && width[0] >= width[2] ? 0 : width[1] >= width[2] ? 1 : 2;
    // Parted means that one part ends where the other begins, or before, whichever comes first.
    // Then the costlier reordering is left out.
    if (first.High[axis] > second.Low[axis] && second.High[axis] > first.Low[axis])
        std::ranges::nth_element(places, places.begin() + std::ptrdiff_t(half), {},
                                 [axis](const Place& place) { return place.At[axis]; });
    return half;
}

SliverTree::Builder::Part SliverTree::Builder::Build(std::span<Place> places) {
    if (places.size() <= Lanes) return BuildLeaf(places);
    // The place is taken before going down, so the root is node 0 and a parent stands before its
    // children.
    const Link link = Link(m_Tree.m_Nodes.size());
    m_Tree.m_Nodes.emplace_back();
    std::array<Part, Lanes> parts;
    std::uint32_t count = 0;
    const std::size_t half = SplitInHalf(places);
    for (const std::span<Place> side : {places.first(half), places.subspan(half)}) {
        // Halving twice gives two to four children: 17 places become 12 and 5, then 8, 4, 4 and 1.
        const std::size_t quarter = side.size() > Lanes ? SplitInHalf(side) : side.size();
        parts[count++] = Build(side.first(quarter));
        if (quarter < side.size()) parts[count++] = Build(side.subspan(quarter));
    }

    // Fetched only now, since building the children appends nodes and may move them all. The
    // reserved room is no limit: 32 triangles fill 8 leaves and need 5 nodes, where 4 were
    // reserved.
    Node& node = m_Tree.m_Nodes[link];
    std::array<const Piece*, Lanes> pieces;
    for (std::size_t i = 0; i < count; ++i) {
        node.Below[i] = parts[i].Below;
        for (std::size_t k = 0; k < 3; ++k)
            for (std::size_t c = 0; c < 3; ++c) node.Axes[k][c][i] = float(parts[i].Axes[k][c]);
        Set(node.Boxes, i, parts[i].Box);
        pieces[i] = &parts[i].Around;
    }
    std::array<Framed, Lanes> framed;
    return Close(link, std::span(pieces).first(count), framed);
}

SliverTree::Builder::Part SliverTree::Builder::BuildLeaf(std::span<const Place> places) {
    Leaf& leaf = m_Tree.m_Leaves.emplace_back();
    leaf.Count = std::uint32_t(places.size());
    std::array<const Piece*, Lanes> pieces;
    for (std::size_t i = 0; i < places.size(); ++i) pieces[i] = &m_Pieces[leaf.Numbers[i] = places[i].Number];
    // Only working space for Close; what it holds isn't used afterwards.
    std::array<Framed, Lanes> framed;
    // The top bit tells leaves from nodes, so leaf 3 has the link 0x80000003. The leaf's box goes
    // back to the caller, which stores it in the node above.
    return Close(Link(m_Tree.m_Leaves.size() - 1) | LeafBit, std::span(pieces).first(places.size()), framed);
}

}  // namespace kyl::Partition::Octree3D
