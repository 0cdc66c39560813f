// The projection of a segment on a triangle is the triangle's section by the plane of the strip, cut off at the strip's
// two sides. The section depends only on the corners' distances from that plane, which all triangles around a vertex
// agree on. So the chords of neighbours fit together exactly, also through vertices, along edges and on steep walls.
#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

#include "kyl/algo/projection/SweptSegment.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/edit/TriangleToolbox.h"

namespace kyl::Algo::Projection::Details {

using Data::Primitive::NextCorner;
using Math::Utility::s_AbsoluteAccuracy;

// ---- Chords

GPointDouble Chord::At(double position) const {
    // Testing both ends first also covers a chord with From equal to To: then no position reaches
    // the division.
    if (position <= From) return Start;
    return position >= To ? End : Start + (position - From) / (To - From) * (End - Start);
}

void Chord::Append(const GPointDouble& point, bool storeLocation, GMultiLine& line) const {
    // A refused point must stop here, because back() would be the vertex before it, which may
    // already carry a location on another triangle.
    if (!line.InsertLast(point, 0.0) || !storeLocation) return;
    auto location = TriangleToolbox::ComputePointLocationInTriangle(point, *OnTriangle);
    if (location.Location == TriangleToolbox::LocationType::None) {  // just outside, after taking in a short chord
        GPointDouble foot;
        OnTriangle->ProjPtTri(point, nullptr, foot, nullptr);
        location = TriangleToolbox::ComputePointLocationInTriangle(foot, *OnTriangle);
    }
    line.GetVertices().back()->ExtraData.AddExtraData(*new Data::ExtraData::ProjectionLocationExtraData(location));
}

GMultiLine Chord::ToPiece(bool storeLocation) const {
    GMultiLine piece;
    Append(Start, storeLocation, piece);
    Append(End, storeLocation, piece);
    return piece;
}

// ---- The strip

SweptSegment::SweptSegment(const GPointDouble& a, const GPointDouble& b, const GVector3& direction)
    : m_A(a), m_B(b), m_Direction(direction.Normalized()) {
    // The length of this product is the segment's length as seen along the direction. For a
    // direction of (0, 0, -1) and b - a = (3, 4, 12) it is (4, -3, 0), so the width is 5, whatever
    // the depth. m_Along becomes (0.6, 0.8, 0) and points from a towards b.
    m_Across = Cross(m_Direction, b - a);
    m_Width = m_Across.Normalize();
    m_Along = Cross(m_Across, m_Direction);
}

// An infinite width would pass the comparison alone. At and DepthOf divide by the width, so
// ChordOn asks here before it uses them.
bool SweptSegment::HasWidth() const { return std::isfinite(m_Width) && m_Width > OnTolerance(); }

SweptSegment::Section SweptSegment::SectionOf(const Triangle& triangle) const {
    double side[3];
    for (int i = 0; i < 3; ++i) {
        side[i] = Dot(triangle.Corner(i) - m_A, m_Across);
        // With an exact zero, the loop below takes the corner itself, not cuts a hair apart on the
        // two edges beside it.
        if (std::abs(side[i]) <= OnTolerance()) side[i] = 0.0;
    }
    Section section;
    for (int i = 0; i < 3; ++i) {
        const int next = NextCorner(i);
        // An edge with an end on the plane has a product of zero and adds no cut, so such a corner
        // counts once. Two points come from a cut through two edges, through a corner and the
        // opposite edge, or along an edge; one point is a mere touch.
        if (side[i] == 0.0) {
            section.Points[section.Count++] = triangle.Corner(i);
        } else if (side[i] * side[next] < 0.0) {
            const int from = side[i] < 0.0 ? i : next, to = i + next - from;  // the same way in both triangles
            // Distances of -1 and 3 give -1 / (-1 - 3) = 0.25, a quarter of the way from the
            // negative corner. The signs differ, so the divisor is never zero.
            const double share = side[from] / (side[from] - side[to]);
            section.Points[section.Count++] =
                triangle.Corner(from) + share * (triangle.Corner(to) - triangle.Corner(from));
        }
    }
    return section;
}

std::optional<Chord> SweptSegment::Clip(Triangle& triangle, const Section& section) const {
    if (section.Count != 2) return {};
    Chord whole{&triangle, section.Points[0], section.Points[1]};
    if (PositionOf(whole.End) < PositionOf(whole.Start)) std::swap(whole.Start, whole.End);
    whole.From = PositionOf(whole.Start);
    whole.To = PositionOf(whole.End);
    // Seen along the direction, such a chord is a point, so the sides can't cut it. It keeps its
    // full depth, and its positions may lie outside the strip by the tolerance.
    if (whole.To - whole.From <= OnTolerance()) {  // along the direction: all of it, or nothing
        return whole.To >= -OnTolerance() && whole.From <= m_Width + OnTolerance() ? std::optional(whole)
                                                                                   : std::nullopt;
    }
    // A section from -2 to 6 on a strip of width 5 is cut at 2/8 and 7/8 of its length. One that
    // only touches a side has no length left and gives nothing.
    const double from = std::max(whole.From, 0.0), to = std::min(whole.To, m_Width);
    if (!(from < to)) return {};
    return Chord{&triangle, whole.At(from), whole.At(to), from, to};
}

bool SweptSegment::KeepPartAhead(Chord& chord) const {
    const double atStart = DepthOf(chord.Start), atEnd = DepthOf(chord.End);
    if (std::min(atStart, atEnd) >= -s_AbsoluteAccuracy) return true;  // a segment that lies on the mesh stays whole
    if (std::max(atStart, atEnd) <= 0.0) return false;
    // The depths now have opposite signs, so the divisor isn't zero. With -1 at the start and 3 at
    // the end the share is 0.25, and the start moves there; with 3 and -1 it is 0.75, and the end
    // moves.
    const double share = atStart / (atStart - atEnd);
    const GPointDouble crossing = chord.Start + share * (chord.End - chord.Start);
    const double position = chord.From + share * (chord.To - chord.From);
    (atStart < 0.0 ? chord.Start : chord.End) = crossing;
    (atStart < 0.0 ? chord.From : chord.To) = position;
    return true;
}

std::optional<Chord> SweptSegment::ChordOn(Triangle& triangle, bool onlyAhead) const {
    if (!HasWidth()) return {};
    const Section section = SectionOf(triangle);
    if (section.Count < 3) {
        std::optional<Chord> chord = Clip(triangle, section);
        return chord && onlyAhead && !KeepPartAhead(*chord) ? std::nullopt : chord;
    }

    // A mere needle may lie in the plane too, with any normal.
    if (!(std::abs(Dot(std::as_const(triangle).GetNormal(1), m_Across)) > 0.5)) return {};
    // This strip's plane cuts the triangle along the segment's own line. Its width is the
    // segment's true length, so positions must be converted afterwards: for b - a = (3, 0, 4)
    // swept along z, 5 there is 3 here. As the chord lies on the segment, onlyAhead plays no part.
    const SweptSegment sideways(m_A, m_B, m_Across);
    std::optional<Chord> chord = sideways.Clip(triangle, sideways.SectionOf(triangle));
    if (chord) {
        chord->From = PositionOf(chord->Start);
        // Rounding must not break From <= To.
        chord->To = std::max(chord->From, PositionOf(chord->End));
    }
    return chord;
}

// ---- Many triangles

namespace {

constexpr std::size_t ItemsPerLeaf = 8;  // to look at so few is quicker than another level
constexpr double Crowded = 4.0;          // the areas of rectangles, beside that of the one around them

std::vector<Chord> TakeInShortChords(const std::vector<Chord>& sorted) {
    std::vector<Chord> chords, waiting;
    for (Chord chord : sorted) {
        // Chords come by rising From, so a waiting one that ends before this start can't meet a
        // later one either. Those without a successor are dropped.
        std::erase_if(waiting, [&](const Chord& other) { return other.To < chord.From - OnTolerance(); });
        const auto before = std::ranges::find_if(
            waiting, [&](const Chord& other) { return other.End.IsEqual(chord.Start, OnTolerance()); });
        if (before != waiting.end()) {
            // The joined chord stays on the later triangle. If it is still short it waits again,
            // so a row of tiny chords adds up until it is long enough.
            chord.Start = before->Start;
            chord.From = before->From;
            waiting.erase(before);
        }
        (chord.Start.IsEqual(chord.End, s_AbsoluteAccuracy) ? waiting : chords).push_back(chord);
    }
    return chords;
}

}  // namespace

void TrianglesInView::Rectangle::Add(const Rectangle& other) {
    for (const int axis : {0, 1}) {
        Low[axis] = std::min(Low[axis], other.Low[axis]);
        High[axis] = std::max(High[axis], other.High[axis]);
    }
}

// Separating axes: those of the rectangle, and the one across the segment.
bool TrianglesInView::Rectangle::MayMeet(const Place& a, const Place& b) const {
    Place half, toCentre;
    for (const int axis : {0, 1}) {
        const auto [least, most] = std::minmax(a[axis], b[axis]);
        if (least > High[axis] + s_AbsoluteAccuracy || most < Low[axis] - s_AbsoluteAccuracy) return false;
        half[axis] = (High[axis] - Low[axis]) / 2.0 + s_AbsoluteAccuracy;
        toCentre[axis] = (High[axis] + Low[axis]) / 2.0 - a[axis];
    }
    // Nothing is divided by the segment's length, so one without length passes here and the axes
    // decide. For (0, 0) to (4, 4), a rectangle of 3 to 4 by 0 to 1 passes both axes, but the
    // product is 12 against a limit of about 4.
    const double x = b[0] - a[0], y = b[1] - a[1];
    return std::abs(x * toCentre[1] - y * toCentre[0]) <= std::abs(x) * half[1] + std::abs(y) * half[0];
}

bool TrianglesInView::Strip::MayMeet(const Place& a, const Place& b) const {
    const double atA = Across[0] * a[0] + Across[1] * a[1], atB = Across[0] * b[0] + Across[1] * b[1];
    return std::min(atA, atB) <= High + s_AbsoluteAccuracy && std::max(atA, atB) >= Low - s_AbsoluteAccuracy;
}

TrianglesInView::TrianglesInView(const std::vector<Triangle*>& triangles, const GVector3& direction)
    : m_Direction(direction), m_Right(GVector3::FindOrthogonal(direction)) {
    if (triangles.empty()) return;
    m_Origin = triangles.front()->Corner(0);
    m_Up = Cross(direction.Normalized(), m_Right);
    m_Items.reserve(triangles.size());
    for (Triangle* const t : triangles) {
        const Place p = PlaceOf(t->Corner(0)), q = PlaceOf(t->Corner(1)), r = PlaceOf(t->Corner(2));
        // One coordinate is enough: an infinite or NaN corner shows in any dot product, even where
        // it is multiplied by zero. NaN would leave the sorting in Build without a valid order.
        if (!std::isfinite(p[0] + q[0] + r[0])) continue;
        Rectangle bounds{p, p};
        bounds.Add({q, q});
        bounds.Add({r, r});
        m_Items.push_back({bounds, t});
    }
    if (!m_Items.empty()) Build(0, 0, m_Items.size());
}

// Slivers that meet in a vertex have rectangles that lie on one another. But neighbours run along the same diagonal of
// the rectangle around them, and a narrow strip along that holds them all.
TrianglesInView::Strip TrianglesInView::StripAround(std::span<const Item> items, const Rectangle& bounds) const {
    const double width = bounds.High[0] - bounds.Low[0], height = bounds.High[1] - bounds.Low[1];
    // Not zero here: Build asks only where the items' areas exceed a multiple of that of the
    // bounds, so the bounds have an area. For 4 by 3, the normals are (0.6, -0.8) and (0.6, 0.8).
    const double diagonal = std::hypot(width, height);
    constexpr double Far = std::numeric_limits<double>::infinity();
    Strip strips[] = {{{height / diagonal, -width / diagonal}, Far, -Far},
                      {{height / diagonal, width / diagonal}, Far, -Far}};
    for (const Item& item : items) {
        for (int k = 0; k < 3; ++k) {
            // The corners of the item's rectangle would reach across the diagonal and widen the
            // strip.
            const Place p = PlaceOf(item.Candidate->Corner(k));
            for (Strip& strip : strips) {
                const double across = strip.Across[0] * p[0] + strip.Across[1] * p[1];
                strip.Low = std::min(strip.Low, across);
                strip.High = std::max(strip.High, across);
            }
        }
    }
    return strips[strips[1].High - strips[1].Low < strips[0].High - strips[0].Low];
}

void TrianglesInView::Build(std::size_t node, std::size_t first, std::size_t end) {
    Rectangle bounds = m_Items[first].Bounds;
    double areas = 0.0;
    for (std::size_t i = first; i < end; ++i) {
        bounds.Add(m_Items[i].Bounds);
        areas += m_Items[i].Bounds.GetArea();
    }
    // The recursion may move m_Nodes, so nodes are reached by index. Some stay blank: 17 items
    // split into 8 and 9, node 1 is a leaf, and nodes 3 and 4 are never visited.
    if (node >= m_Nodes.size()) m_Nodes.resize(node + 1);
    m_Nodes[node].Bounds = bounds;
    if (areas > Crowded * bounds.GetArea())
        m_Nodes[node].Around = StripAround(std::span(m_Items).subspan(first, end - first), bounds);
    if (end - first <= ItemsPerLeaf) return;

    const int axis = bounds.High[1] - bounds.Low[1] > bounds.High[0] - bounds.Low[0];
    const std::size_t middle = (first + end) / 2;
    Item* const items = m_Items.data();
    // Only the halves matter, not the order within them. Items move just between first and end, so
    // the bounds of the nodes above stay true.
    std::nth_element(items + first, items + middle, items + end, [axis](const Item& p, const Item& q) {
        return p.Bounds.Low[axis] + p.Bounds.High[axis] < q.Bounds.Low[axis] + q.Bounds.High[axis];
    });
    Build(2 * node + 1, first, middle);
    Build(2 * node + 2, middle, end);
}

void TrianglesInView::Collect(std::size_t node, std::size_t first, std::size_t end, const Place& a, const Place& b,
                              std::vector<Triangle*>& found) const {
    if (!m_Nodes[node].Bounds.MayMeet(a, b) || !m_Nodes[node].Around.MayMeet(a, b)) return;
    // Ranges aren't stored, so this size test and the halving must match those in Build.
    if (end - first > ItemsPerLeaf) {
        Collect(2 * node + 1, first, (first + end) / 2, a, b, found);
        Collect(2 * node + 2, (first + end) / 2, end, a, b, found);
        return;
    }
    for (std::size_t i = first; i < end; ++i)
        if (m_Items[i].Bounds.MayMeet(a, b)) found.push_back(m_Items[i].Candidate);
}

std::vector<Chord> TrianglesInView::ChordsOf(const GPointDouble& a, const GPointDouble& b, bool onlyAhead) const {
    const SweptSegment strip(a, b, m_Direction);
    // Without items there is no root node to start from.
    if (m_Items.empty() || !strip.HasWidth()) return {};
    std::vector<Triangle*> near;
    Collect(0, 0, m_Items.size(), PlaceOf(a), PlaceOf(b), near);
    std::vector<Chord> chords;
    for (Triangle* const t : near)
        if (const std::optional<Chord> chord = strip.ChordOn(*t, onlyAhead)) chords.push_back(*chord);
    // The index settles ties, so that the order doesn't depend on how Build moved the items.
    std::ranges::sort(chords, {}, [](const Chord& c) { return std::tuple(c.From, c.To, c.OnTriangle->TableIndex); });
    return TakeInShortChords(chords);
}

}  // namespace kyl::Algo::Projection::Details
