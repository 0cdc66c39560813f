// Each line of the lattice cuts a span out of the triangle. The cells within it are sampled as they come. The two at
// its ends are tested against the edges, of which the triangle owns some only: so a centre on an edge is sampled once.
#include <limits>

#include "kyl/math/geometry/Side2D.h"
#include "kyl/scanner/grid/ITriangleInterpolator_internal.h"

namespace kyl {

void ITriangleInterpolator::Place(const PointWithScore& p, std::size_t slot) {
    m_Vertices[slot] = {m_Grid.frame.worldToSkew * p.point, p.score};
    m_Cells[slot] = GridHex::PointToCell(m_Vertices[slot].point);
}

void ITriangleInterpolator::StartStrip(const PointWithScore& a, const PointWithScore& b) {
    Place(a, 0);
    Place(b, 1);
}

void ITriangleInterpolator::SetVertex(const PointWithScore& p, std::size_t slot) {
    m_Vertices[2] = m_Vertices[slot];
    m_Cells[2] = m_Cells[slot];
    Place(p, slot);
    m_LastSlot = slot;
}

bool ITriangleInterpolator::Rasterize(bool fillEmpty) {
    for (const PointWithScore& v : m_Vertices)
        if (!GridHex::IsInReach(v.point) || !(std::abs(v.point.z) < std::numeric_limits<float>::max())) return false;

    bool isTaken = false;
    if (fillEmpty)
        for (std::size_t k = 0; k < 3; ++k) isTaken |= ProcessCell(m_Vertices[k], m_Cells[k]);

    // The edge from the lowest corner to the highest meets every line; the other two share them.
    const PointWithScore *low = &m_Vertices[0], *middle = &m_Vertices[1], *high = &m_Vertices[2];
    if (middle->point.x < low->point.x) std::swap(low, middle);
    if (high->point.x < middle->point.x) std::swap(middle, high);
    if (middle->point.x < low->point.x) std::swap(low, middle);
    if (low->point.x == high->point.x) return isTaken;

    for (double row = std::ceil(low->point.x); row <= high->point.x; ++row) {
        const auto cut = [row](const PointWithScore& from, const PointWithScore& to) {
            if (row == to.point.x) return to;
            return InterpolatePointWithScore(from, to, (row - from.point.x) / (to.point.x - from.point.x));
        };
        const PointWithScore a = cut(*low, *high),
                             b = row <= middle->point.x ? cut(*low, *middle) : cut(*middle, *high);
        isTaken |= a.point.y < b.point.y ? RasterizeRow(a, b, fillEmpty) : RasterizeRow(b, a, fillEmpty);
    }
    return isTaken;
}

bool ITriangleInterpolator::RasterizeRow(const PointWithScore& a, const PointWithScore& b, bool fillEmpty) {
    constexpr double Slack = 1e-5;  // of the span: its ends are rounded, so the edges decide about a centre so near
    const GPoint2DIndex first = GridHex::PointToCell(a.point), last = GridHex::PointToCell(b.point);
    const double length = b.point.y - a.point.y;

    const auto sample = [&](GPoint2DIndex c) {
        PointWithScore s = InterpolatePointWithScore(a, b, length == 0.0 ? 0.0 : (c.j - a.point.y) / length);
        s.point.x = c.i, s.point.y = c.j;
        return ProcessCell(s, c);
    };
    const auto sampleEnd = [&](GPoint2DIndex c) {
        if (c.j < a.point.y - Slack * length || c.j > b.point.y + Slack * length) return false;
        return (IsInside(GPointDouble(c.i, c.j, 0.0)) || (fillEmpty && !m_Grid.Find(c))) && sample(c);
    };

    bool isTaken = sampleEnd(first);
    if (last != first) isTaken |= sampleEnd(last);
    for (int j = first.j + 1; j < last.j; ++j) isTaken |= sample({first.i, j});
    return isTaken;
}

// The answers agree inside, whichever way the triangle turns. The edge that it shares with the triangle before it
// counts the other way than the one it shares with the next, and so do the two sides of the strip.
bool ITriangleInterpolator::IsInside(const GPointDouble& p) const {
    using Math::Extraction::IsPointOnLeftSide2D;
    using Math::Extraction::IsPointOnRightSide2D;
    const GPointDouble &v0 = m_Vertices[0].point, &v1 = m_Vertices[1].point, &v2 = m_Vertices[2].point;
    const bool a = !IsPointOnLeftSide2D(p, v1, v2);
    const bool b = m_LastSlot == 0 ? IsPointOnRightSide2D(p, v2, v0) : !IsPointOnLeftSide2D(p, v2, v0);
    return a == b && b == IsPointOnRightSide2D(p, v0, v1);
}

}  // namespace kyl
