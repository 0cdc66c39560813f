/*
 * Expresses points by angle, radius and height about an axis, and keeps them sorted round it. An
 * axis is first made orthonormal from one or two vectors, as the conversions both ways rely on
 * unit vectors at right angles. The coordinates it yields then go into the set, whose order lets a
 * caller walk the neighbours by angle and measure the gaps between them.
 */
#include "kyl/algo/extraction/border/CylindricCoords.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kyl/math/Tolerances.h"

namespace kyl::Algo::Extraction::Details {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

CylindricCoords::CylindricCoords(const GPointDouble& point, const Axis& axis, std::uint64_t index) : Index(index) {
    axis.ComputeCylindricCoordsOnUVPlane(point, *this);
}

bool CylindricCoords::operator<(const CylindricCoords& other) const {
    if (std::abs(Angle - other.Angle) >= s_AbsoluteAccuracy) return Angle < other.Angle;
    if (std::abs(SquaredRadius - other.SquaredRadius) >= s_AbsoluteAccuracy) return SquaredRadius < other.SquaredRadius;
    return Height < other.Height;
}

// The given vector keeps its direction, while the guessed one gives way. For a Direction along x,
// U = x would be parallel, so y is taken: V = x cross y = z, and U = z cross x = y.
void Axis::Initialize(const GPointDouble& origin, const GVector3& vector, bool isDirection) {
    Origin = origin;
    U = isDirection ? GVector3::XDir : vector;
    Direction = isDirection ? vector : GVector3::YDir;
    if (Cross(Direction, U).SquareLength() < s_AbsoluteAccuracySquare) {
        if (isDirection)
            U = GVector3::YDir;
        else
            Direction = GVector3::XDir;
    }
    V = Cross(Direction, U);
    if (isDirection)
        U = Cross(V, Direction);
    else
        Direction = Cross(U, V);
    for (GVector3* const v : {&U, &V, &Direction}) v->Normalize();
}

// U becomes the part of a at right angles to b. Parallel vectors leave no such part.
void Axis::Initialize(const GPointDouble& origin, const GVector3& a, const GVector3& b) {
    Origin = origin;
    Direction = Cross(a, b);
    V = b;
    U = Cross(b, Direction);
    for (GVector3* const v : {&U, &V, &Direction}) v->Normalize();
}

void Axis::ComputeCylindricCoordsOnUVPlane(const GPointDouble& point, CylindricCoords& coords) const {
    const GVector3 offset = point - Origin;
    coords.Height = Dot(offset, Direction);
    const GVector3 radial = offset - Direction * coords.Height;
    coords.SquaredRadius = radial.SquareLength();
    coords.Radius = std::sqrt(coords.SquaredRadius);
    const double cosine = coords.Radius > 0.0 ? Dot(radial, U) / coords.Radius : 0.0;
    // Rounding can push the cosine just past 1, where acos gives NaN, and a NaN angle would spoil
    // the sorting. As acos covers only half a turn, the side of V gives the sign.
    const double angle = std::acos(std::clamp(cosine, -1.0, 1.0));
    coords.Angle = Dot(radial, V) < 0.0 ? -angle : angle;
}

GPointDouble Axis::ComputeCoord(const CylindricCoords& c) const {
    return Origin + (U * (c.Radius * std::cos(c.Angle)) + V * (c.Radius * std::sin(c.Angle)) + Direction * c.Height);
}

GPointDouble Axis::ProjectOnUVPlane(const GPointDouble& point, double* height) const {
    const double h = Dot(point - Origin, Direction);
    if (height) *height = h;
    return point - Direction * h;
}

// An order with tolerances isn't transitive, and std::sort can't take it. So the angles are sorted exactly, and
// inserting settles the few that are nearly equal.
CylindricCoordsSet::CylindricCoordsSet(const std::vector<CylindricCoords>& unordered) {
    std::vector<std::pair<double, std::size_t>> order(unordered.size());
    for (std::size_t i = 0; i < order.size(); ++i) order[i] = {unordered[i].Angle, i};
    // Stable, so that of coordinates with the same angle the earlier one in the input is inserted
    // first, and stays if they are duplicates.
    std::stable_sort(order.begin(), order.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    m_Coords.reserve(order.size());
    for (const auto& [angle, i] : order) insert(unordered[i]);
}

void CylindricCoordsSet::insert(const CylindricCoords& coords) {
    auto place = m_Coords.end();
    while (place != m_Coords.begin() && coords < place[-1]) --place;
    // The place before isn't greater; if it isn't less either, the two count as equal and the new
    // one is dropped.
    if (place == m_Coords.begin() || place[-1] < coords) m_Coords.insert(place, coords);
}

}  // namespace kyl::Algo::Extraction::Details
