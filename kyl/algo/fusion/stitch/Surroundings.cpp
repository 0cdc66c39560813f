// What lies around a point of a mesh is unrolled into sectors, one for each triangle there, whose angles are added up.
// So a direction on the surface becomes a single angle, and what is to the right of a way through the point lies
// between two angles.
#include "kyl/algo/fusion/stitch/Surroundings_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/TriangleLinks_internal.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Primitive::TriangleFanCursor;
using std::numbers::pi;

namespace {

constexpr double Share = 0.4155;  // of the angle that is allowed: in its middle, grids have their diagonals

// Edges are numbered by the corner they start from, so the corner opposite to an edge is
// PreviousCorner(edge). The rest of the file counts on this.
GVector3 EdgeOf(const Triangle& t, int edge) { return t.Corner(NextCorner(edge)) - t.Corner(edge); }

}  // namespace

// Sectors are laid end to end: each begins at the sum of the sizes before it, so they must be
// added anticlockwise.
void Surroundings::AddSector(Triangle& t, int firstEdge, int lastEdge, double size,
                             const std::array<double, 3>& middle) {
    const GVector3 along = EdgeOf(t, firstEdge).Normalized();
    // The unit normal crossed with the edge gives a unit vector 90 degrees to its left. m_Whole is
    // read here as the sector's beginning, before it grows.
    m_Sectors.push_back(
        {&t, along, Cross(std::as_const(t).GetNormal(1), along), m_Whole, size, middle, firstEdge, lastEdge});
    m_Whole += size;
}

// Corners are tried first, then edges, since a place near a corner is near two edges as well. What
// is near neither gets a single sector.
Surroundings::Surroundings(Triangle& t, const GPointDouble& p, double distance) {
    const GPointDouble foot = NearestPointIn(t, p);
    for (int corner = 0; corner < 3; ++corner) {
        if ((foot - t.Corner(corner)).Length() > distance) continue;
        const MeshVertex* const v = t.Vertex[corner];
        TriangleFanCursor start(&t, v);  // at the border, if there is one
        // Going forward ends at a border or back at t. From there, going backward meets the whole
        // fan anticlockwise, whichever triangle t was.
        do start.Forward();
        while (start.IsInside() && start.GetTriangle() != &t);
        // Without sectors, PassOnTheRight finds no passage.
        if (start.GetState() == TriangleFanCursor::State::Broken) return;
        m_IsClosed = start.IsInside();
        Triangle* const first = start.GetTriangle();
        TriangleFanCursor fan(first, v);
        do {
            Triangle& face = *fan.GetTriangle();
            const int k = fan.GetCorner();
            // Both lead away from the corner, so the angle between them is the triangle's angle
            // there.
            const GVector3 along = EdgeOf(face, k), back = -EdgeOf(face, PreviousCorner(k));
            std::array<double, 3> middle{};
            middle[k] = 1.0;
            AddSector(face, k, PreviousCorner(k), std::atan2(Cross(along, back).Length(), Dot(along, back)), middle);
            fan.Backward();
        } while (fan.IsInside() && fan.GetTriangle() != first);
        return;
    }
    std::array<double, 3> weights = WeightsIn(t, foot);
    for (int edge = 0; edge < 3; ++edge) {
        const int apex = PreviousCorner(edge);
        // Twice the area over the edge's length is the height, and the apex's weight is the share
        // of it at which the foot lies. Multiplied out, nothing is divided by a length of zero.
        if (weights[apex] * 2.0 * t.GetArea() > distance * EdgeOf(t, edge).Length()) continue;
        // This puts the middle on the edge and keeps the sum at 1: for edge 0, (0.5, 0.4, 0.1)
        // becomes (0.6, 0.4, 0).
        weights[edge] += weights[apex];
        weights[apex] = 0.0;
        AddSector(t, edge, edge, pi, weights);
        const int back = Data::Surface::EdgeBack(t, edge);
        m_IsClosed = back >= 0;
        if (!m_IsClosed) return;
        // The neighbour runs along the shared edge the other way, so the two weights change
        // places.
        std::array<double, 3> beyond{};
        beyond[back] = weights[NextCorner(edge)];
        beyond[NextCorner(back)] = weights[edge];
        AddSector(*t.Neighbor[edge], back, back, pi, beyond);
        return;
    }
    // The whole turn lies in one triangle. No way round crosses an edge then, so the edge numbers
    // given here aren't used.
    AddSector(t, 0, 0, 2.0 * pi, weights);
}

// That of the nearest direction on the surface.
double Surroundings::AngleOf(const GVector3& direction) const {
    double best = -std::numeric_limits<double>::max(), angle = 0.0;
    for (const Sector& s : m_Sectors) {
        const double x = Dot(direction, s.First), y = Dot(direction, s.Second);
        double turn = std::atan2(y, x);
        if (turn < 0.0) turn += 2.0 * pi;
        // A direction outside the sector goes to the nearer end. With a size of 60 degrees, 100
        // becomes 60 and 350 becomes 0.
        if (turn > s.Size) turn = turn - s.Size < 2.0 * pi - turn ? s.Size : 0.0;
        // The cosine between the direction and its clamped version, times the direction's length.
        // The sector that has to bend it least wins; on a tie, the earlier one.
        const double nearness = std::cos(turn) * x + std::sin(turn) * y;
        if (nearness > best) best = nearness, angle = s.Begin + turn;
    }
    return angle;
}

const Surroundings::Sector& Surroundings::SectorAt(double angle) const {
    assert(std::ranges::is_sorted(m_Sectors, {}, &Sector::Begin));
    // The last sector that begins at or before the angle. With beginnings at 0, 60 and 150
    // degrees, both 60 and 100 give the second. Angles past the end give the last; there must be
    // at least one sector.
    const auto after = std::ranges::upper_bound(m_Sectors, angle, {}, &Sector::Begin);
    return after == m_Sectors.begin() ? *after : *std::prev(after);
}

Surroundings::Place Surroundings::PlaceAt(double angle, double distance) const {
    const Sector& s = SectorAt(angle);
    const GVector3 way = distance * (std::cos(angle - s.Begin) * s.First + std::sin(angle - s.Begin) * s.Second);
    const GPointDouble& origin = s.Face->Corner(0);
    const GVector3 middle = s.Middle[1] * (s.Face->Corner(1) - origin) + s.Middle[2] * (s.Face->Corner(2) - origin);
    std::array<double, 3> weights = WeightsIn(*s.Face, origin + (middle + way));
    double share = 1.0;  // at most half way to where it leaves the triangle
    // A weight that falls from 0.4 to -0.4 reaches 0 half way, so the share is 0.25 and 0.2 is
    // left. One that starts at 0 and falls makes the share 0, and the place gets no triangle.
    for (int k = 0; k < 3; ++k)
        if (weights[k] < s.Middle[k]) share = std::min(share, 0.5 * s.Middle[k] / (s.Middle[k] - weights[k]));
    for (int k = 0; k < 3; ++k) weights[k] = std::lerp(s.Middle[k], weights[k], share);
    return {std::ranges::min(weights) > 0.0 ? s.Face : nullptr, weights, share * way};
}

// Anticlockwise, near the middle.
void Surroundings::PassLastEdge(const Sector& s, double distance, Passage& passage) const {
    // The middle's weight at the edge's end is also its position along the edge. The crossing is
    // moved back from it, to the right, but at most half way to the edge's start: at position 1, a
    // distance of 1 gives 0.9 on an edge of length 10, and 0.5 on one of 1.5.
    const int left = NextCorner(s.LastEdge);
    const double share = distance / EdgeOf(*s.Face, s.LastEdge).Length();
    passage.Edges.push_back({s.Face, s.Face->Neighbor[s.LastEdge], s.LastEdge,
                             Data::Surface::EdgeBack(*s.Face, s.LastEdge),
                             std::max(s.Middle[left] - share, 0.5 * s.Middle[left])});
}

// At a border, the mesh to the right of the way ends with the last sector, and begins again with the first. Where the
// way runs along the border itself, nothing is left to its right.
std::optional<Surroundings::Passage> Surroundings::PassOverGap(double last, double next, double distance) const {
    constexpr double Alongside = 0.01;  // less is what files round
    Passage passage;
    if (const double free = m_Whole - last; free > Alongside) {
        const double arrival = last + Share * std::min(free, pi);
        passage.Arrival = PlaceAt(arrival, distance);
        if (!passage.Arrival.Face) return {};
        // The last sector's edge is the free one, so the way leaves the mesh there with no
        // triangle to go to.
        for (const Sector* s = &SectorAt(arrival); s <= &m_Sectors.back(); ++s) PassLastEdge(*s, distance, passage);
    }
    if (next > Alongside) {
        const double departure = next - Share * std::min(next, pi);
        passage.Departure = PlaceAt(departure, distance);
        if (!passage.Departure.Face) return {};
        const Sector& first = m_Sectors.front();
        // The way comes in over the first sector's free edge. In that triangle the edge starts on
        // the left, so its start's weight gives the position.
        const double share = distance / EdgeOf(*first.Face, first.FirstEdge).Length(),
                     middle = first.Middle[first.FirstEdge];
        passage.Edges.push_back({nullptr, first.Face, -1, first.FirstEdge, std::max(middle - share, 0.5 * middle)});
        // The departure's own sector is left out, as the way ends inside it.
        for (const Sector *s = &first, *const end = &SectorAt(departure); s != end; ++s)
            PassLastEdge(*s, distance, passage);
    }
    return passage.Edges.empty() ? std::nullopt : std::optional(passage);
}

std::optional<Surroundings::Passage> Surroundings::PassOnTheRight(const GVector3& last, const GVector3& next,
                                                                  double distance) const {
    constexpr double MostForOne = 1.5 * pi;  // beyond, little or nothing is to the right of both directions
    if (m_Sectors.empty()) return {};
    const double begin = AngleOf(last);
    double between = AngleOf(next) - begin;
    // Angles grow anticlockwise, so the right side runs from "last" up to "next". If "next" isn't
    // greater, that stretch crosses the end of the count: a gap at a border, else just the seam,
    // where a whole turn is added.
    if (between <= 0.0) {
        if (!m_IsClosed) return PassOverGap(begin, begin + between, distance);
        between += m_Whole;
    }
    const auto wrapped = [&](double angle) { return angle < m_Whole ? angle : angle - m_Whole; };
    Passage passage;
    if (between <= MostForOne) {
        // Measured back from "next", the place must be within 180 degrees of both directions. With
        // 90 between them, back may be 0 to 90 and becomes 37; with 240, it may be 60 to 180 and
        // becomes 110.
        const double back = std::lerp(std::max(0.0, between - pi), std::min(between, pi), Share);
        passage.Arrival = passage.Departure = PlaceAt(wrapped(begin + between - back), distance);
        return passage.Arrival.Face ? std::optional(passage) : std::nullopt;
    }

    const double arrival = wrapped(begin + Share * pi), departure = wrapped(begin + between - Share * pi);
    passage.Arrival = PlaceAt(arrival, distance);
    passage.Departure = PlaceAt(departure, distance);
    if (!passage.Arrival.Face || !passage.Departure.Face) return {};
    const Sector *s = &SectorAt(arrival), *const end = &SectorAt(departure);
    // Both places may be in one sector with the departure before the arrival. The way then goes
    // all round, so the first step is taken although s is already the end.
    for (bool isFirst = true; s != end || (isFirst && departure < arrival && m_Sectors.size() > 1); isFirst = false) {
        PassLastEdge(*s, distance, passage);
        s = s == &m_Sectors.back() ? &m_Sectors.front() : s + 1;
    }
    return passage;
}

}  // namespace kyl::Algo::Fusion::Stitch
