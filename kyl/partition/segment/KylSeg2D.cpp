// Links are kept on both sides: what meets a segment lists it in turn. Their order around the vertex is only computed
// when somebody asks for it, and from then on kept.
#include "kyl/partition/segment/KylSeg2D.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <utility>

#include "kyl/math/Angles.h"
#include "kyl/partition/segment/SegmentLinks_internal.h"

namespace kyl::Partition::Segment {

using Math::Algebra::Vector2D;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

// Links whose end can't be placed at the vertex get this value, so that sorting by angle puts them
// last.
constexpr double NotAround = 5.0;  // above every pseudo-angle

Vector2D Between(const GPointDouble& a, const GPointDouble& b) { return {b.x - a.x, b.y - a.y}; }

// Away from the vertex at this end, along the segment.
Vector2D Outwards(const KylSeg2D& s, int end) {
    const Vector2D direction{s.Dir.x, s.Dir.y};
    return end == 0 ? direction : -direction;
}

template <class T>
bool Contains(const std::vector<T*>& list, const T* element) {
    return std::find(list.begin(), list.end(), element) != list.end();
}

void DropOneSidedLinks(KylSeg2D& s) {
    for (const auto& end : s.Ends) {
        // Walks a copy, because LinkRemove takes entries out of the very list being read.
        for (const KylSeg2D* linked : std::vector(end.Links.begin(), end.Links.end()))
            if (!Contains(linked->Ends[0].Links, &s) && !Contains(linked->Ends[1].Links, &s)) s.LinkRemove(linked);
    }
}

}  // namespace

KylSeg2D::KylSeg2D(const GPointDouble& p0, const GPointDouble& p1, KylSeg2D* seg0, int end0, KylSeg2D* seg1, int end1)
    : P0(p0), P1(p1) {
    // Must come before linking: angles and sides at the vertex are computed from Dir.
    SetLine();
    if (seg0) LinkAdd(0, seg0, end0, 1);
    if (seg1) LinkAdd(1, seg1, end1, 1);
}

// The old start of s, with its links and their angles, moves to the new segment, and s gets a
// blank end at the cut. The angles still hold, since the first part leaves P0 in the direction
// that s had.
KylSeg2D::KylSeg2D(KylSeg2D& s, const GPointDouble& cut) : P0(s.P0), P1(cut) {
    SetLine();
    Ends[0] = std::exchange(s.Ends[0], End());
    for (KylSeg2D* linked : Ends[0].Links) {
        // What also meets the end that s keeps goes on listing s there.
        const int end = Contains(s.Ends[1].Links, linked) ? linked->GetSamePoint(P0) : NeitherEnd;
        // With NeitherEnd both calls run. For a segment that touches both ends of s, only its end
        // at P0 is redirected.
        if (end != 1) linked->ReplaceAt(0, &s, this);
        if (end != 0) linked->ReplaceAt(1, &s, this);
    }
    // Where coordinates are too coarse to tell the ends apart, a link may have lost its way back.
    DropOneSidedLinks(*this);
    DropOneSidedLinks(s);
    // Dir and LineOffset of s stay, as the cut lies on the same line. For a segment from x = 0 to
    // 10 cut at 4, s keeps length 6 and its DirDotP0 goes from 0 to 4, so that PositionOf counts
    // from the cut.
    s.Length -= Length;
    s.P0 = cut;
    s.DirDotP0 = s.Dir.x * cut.x + s.Dir.y * cut.y;
    if (s.Prev) Prev = std::exchange(s.Prev, this);
    if (s.Next) Next = &s;
    LinkToNext(*this, s);
}

KylSeg2D::~KylSeg2D() {
    for (const End& end : Ends)
        for (std::size_t i = end.Links.size(); i-- > 0;) end.Links[i]->LinkRemove(this);
}

// Whatever moves P0 or P1 freely has to call this, or DistanceOf and PositionOf go on using the
// old line. From (0, 2) to (4, 2), Dir is (1, 0) and LineOffset 2, so the point (1, 5) has
// distance 3, on the left.
void KylSeg2D::SetLine() {
    const Vector2D along = Between(P0, P1);
    Length = along.Length();
    Dir = Length > 0.0 ? GVector3(along.x / Length, along.y / Length, 0.0) : GVector3();
    DirDotP0 = Dir.x * P0.x + Dir.y * P0.y;
    LineOffset = Dir.x * P0.y - Dir.y * P0.x;
}

int KylSeg2D::GetSamePoint(const GPointDouble& p) const {
    const double d0 = Between(P0, p).SquareLength(), d1 = Between(P1, p).SquareLength();
    // Written as a negation so that a point with NaN coordinates counts as neither end.
    if (!(std::min(d0, d1) < s_AbsoluteAccuracySquare)) return NeitherEnd;
    return d0 <= d1 ? 0 : 1;
}

// ---- Around a vertex ----

double KylSeg2D::ComputeAngle(int end, const KylSeg2D& other, int otherEnd) const {
    if (end != 0 && end != 1) return NotAround;
    const GPointDouble& vertex = Point(end);
    if (otherEnd == -1) otherEnd = other.GetSamePoint(vertex);
    if (otherEnd != 0 && otherEnd != 1) return NotAround;
    // Near the vertex, since the ends that meet there needn't be quite the same point.
    const Vector2D probe = Between(vertex, other.Point(otherEnd)) + 2 * s_AbsoluteAccuracy * Outwards(other, otherEnd);
    return Math::Trigo::AnglePseudo2D(Outwards(*this, end), probe);
}

void KylSeg2D::MakeAngleList(int end) {
    std::vector<KylSeg2D*>& links = Ends[end].Links;
    std::vector<double>& angles = Ends[end].Angles;
    // Equal sizes mean that the order is known: LinkAdd and LinkRemove change both lists together
    // once there are angles, and leave the angles empty before that.
    if (angles.size() == links.size()) return;

    // Of equal angles, segments that really touch the vertex come first.
    struct Entry {
        double Angle;
        bool IsOff;
        KylSeg2D* Link;
    };
    const auto isOff = [&](const KylSeg2D* s) {
        return std::min((s->P0 - Point(end)).SquareLength(), (s->P1 - Point(end)).SquareLength()) >
               s_AbsoluteAccuracySquare;
    };
    std::vector<Entry> entries;
    entries.reserve(links.size());
    for (KylSeg2D* const link : links) entries.push_back({ComputeAngle(end, *link, -1), isOff(link), link});
    // Angles 5, 1 and 0.5 become 0.5, 1 and 5. Being stable, the sort leaves links that agree in
    // both keys in the order they had.
    std::ranges::stable_sort(entries, {}, [](const Entry& e) { return std::pair(e.Angle, e.IsOff); });
    angles.clear();
    for (std::size_t i = 0; i < entries.size(); ++i) {
        angles.push_back(entries[i].Angle);
        links[i] = entries[i].Link;
    }
}

KylSeg2D* KylSeg2D::GetNextSeg(int end, int i) {
    const std::vector<KylSeg2D*>& links = Ends[end].Links;
    if (i < 0 || std::size_t(i) >= links.size()) return nullptr;
    // A single link needs no order, so its angle isn't computed here.
    if (links.size() > 1) MakeAngleList(end);
    return links[i];
}

int KylSeg2D::SideOnVrtxCont(const GPointDouble& p, KylSeg2D* seg, int end) {
    const KylSeg2D* const neighbour = seg->Neighbour(end);
    if (!neighbour) return ContourSide::Unknown;
    seg->MakeAngleList(end);
    const auto& [links, angles, side, closest, distance] = seg->Ends[end];
    assert(angles.size() == links.size() && std::ranges::is_sorted(angles));
    const std::size_t place = std::find(links.begin(), links.end(), neighbour) - links.begin();
    if (place == links.size()) return ContourSide::Unknown;
    const double angle = Math::Trigo::AnglePseudo2D(Outwards(*seg, end), Between(seg->Point(end), p));
    // The point lies in the direction of the segment itself or of its neighbour, thus on the
    // contour.
    if (angle == 0.0 || angle == angles[place]) return ContourSide::Unknown;
    const std::size_t below = std::lower_bound(angles.begin(), angles.end(), angle) - angles.begin();
    // The neighbour's angle splits the turn around the vertex in two. At end 1, with the neighbour
    // first in the list at angle 1, a point at 2 has below = 1 > 0 and is Left; one at 0.5 has
    // below = 0 and is Right. At end 0 the contour runs the other way, so the sides swap.
    return (below > place) == (end == 0) ? ContourSide::Right : ContourSide::Left;
}

// ---- Links ----

void KylSeg2D::LinkAdd(int end, KylSeg2D* other, int otherEnd, int bothWays) {
    if (otherEnd == -1) otherEnd = other->GetSamePoint(Point(end));
    if (other == this || otherEnd == 2) return;
    auto& [links, angles, side, closest, squareDistance] = Ends[end];
    if (Contains(links, other)) return;
    // Without angles the place doesn't matter, as MakeAngleList sorts later. Otherwise link and
    // angle go in at the same index, to keep the lists parallel.
    if (angles.empty()) {
        links.push_back(other);
    } else {
        const double angle = ComputeAngle(end, *other, otherEnd);
        const auto place = std::lower_bound(angles.begin(), angles.end(), angle);
        links.insert(links.begin() + (place - angles.begin()), other);
        angles.insert(place, angle);
    }

    // An end on a contour has no distance from it: the rest of the segment tells the side.
    const bool isSettled = side >= ContourSide::Left && squareDistance == 0.0;
    if (other->Neighbour(otherEnd) && !Neighbour(end) && !isSettled) {
        side = SideOnVrtxCont(Point(1 - end), other, otherEnd);
        closest = side >= ContourSide::Left ? other : nullptr;
        // UpdateClosestContour only accepts a smaller square, so 0 makes the side final, while the
        // squared accuracy still lets a nearer contour take over.
        squareDistance = side >= ContourSide::Left ? 0.0 : s_AbsoluteAccuracySquare;
    }
    // The return call passes 0 for bothWays, which ends the recursion after one step.
    if (bothWays) other->LinkAdd(otherEnd, this, end, 0);
}

void KylSeg2D::LinkRemove(const KylSeg2D* other) {
    if (Prev == other) Prev = nullptr;
    if (Next == other) Next = nullptr;
    for (auto& [links, angles, side, closest, distance] : Ends) {
        if (closest == other) closest = nullptr;
        const auto found = std::find(links.rbegin(), links.rend(), other);
        if (found == links.rend()) continue;
        // The base of a reverse iterator points one past its element, hence the step back.
        const auto place = found.base() - 1;
        if (angles.empty()) {
            *place = links.back();
            // No order is known yet, so the last link may fill the gap; with angles, both lists
            // must close up at the same index instead.
            links.pop_back();
        } else {
            angles.erase(angles.begin() + (place - links.begin()));
            links.erase(place);
        }
    }
}

void KylSeg2D::LinkReplace(const KylSeg2D* old, KylSeg2D* replacement) {
    ReplaceAt(0, old, replacement);
    ReplaceAt(1, old, replacement);
}

void KylSeg2D::ReplaceAt(int end, const KylSeg2D* old, KylSeg2D* replacement) {
    KylSeg2D*& neighbour = end == 0 ? Prev : Next;
    if (neighbour == old) neighbour = replacement;
    if (Ends[end].Closest == old) Ends[end].Closest = replacement;
    std::vector<KylSeg2D*>& links = Ends[end].Links;
    const auto found = std::find(links.rbegin(), links.rend(), old);
    // The replacement inherits the place and angle of the old link, so it has to leave the vertex
    // in the same direction for the order to hold.
    if (found != links.rend()) *found = replacement;
}

void KylSeg2D::Reverse() {
    std::swap(P0, P1);
    std::swap(Prev, Next);
    std::swap(Ends[0], Ends[1]);  // angles are counted outwards from each end, so they hold
    Dir = {-Dir.x, -Dir.y, 0.0};
    // Needs the swapped P0: a segment from x = 0 to 10 gets Dir.x = -1 and DirDotP0 = -10, which
    // puts position 0 at x = 10.
    DirDotP0 = Dir.x * P0.x + Dir.y * P0.y;
    LineOffset = -LineOffset;
}

}  // namespace kyl::Partition::Segment
