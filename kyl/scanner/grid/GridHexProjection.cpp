// The hexagon of a cell is made of six sectors, each of which lies in one triangle of the lattice: a point's cell and
// its direction from the centre tell its triangle.
#include "kyl/math/geometry/Side2D.h"
#include "kyl/scanner/grid/GridHex.h"

namespace kyl {

// Finds where a point lands on the grid's surface when it is moved along a grid's axis. The point
// is given the lattice triangle around it, and barycentric weights then yield both the foot on
// that triangle's plane and the blended score. At the border, missing corners are first swapped
// for valid neighbours, subject to a size limit.
void GridHex::ProjectOn(const GPointDouble& p, LatticeTriangle& tri) const {
    const GPointDouble local = frame.worldToLocal * p;
    const GPoint2DIndex c = PointToCell(frame.localToSkew * local);
    const GVector3 offset = local - frame.skewToLocal * GPointDouble(c.i, c.j, 0.0);
    const GVector3 direction = GVector3(offset.x, offset.y, 0.0).Normalized();
    const GVector3 axis = frame.skewToLocal.Column(0);

    const bool isLeft = Math::Extraction::IsPointOnLeftSide2D(GPointDouble(direction), {}, GPointDouble(axis));
    const double cosine = Dot(GVector3(axis.x, axis.y, 0.0).Normalized(), direction) + axis.z * offset.z;
    // Neighbours follow each other by 60 degrees, number 4 lying on the first axis. A direction 30
    // degrees to the left of a level axis has a cosine of 0.87 and gets sector 3, between
    // neighbours 3 and 4.
    const std::size_t sector = cosine >= 0.5 ? (isLeft ? 3 : 4) : cosine > -0.5 ? (isLeft ? 2 : 5) : (isLeft ? 1 : 0);
    tri = {c, c + HexNeighbours[sector], c + HexNeighbours[(sector + 1) % 6]};
}

int GridHex::ProjectOn(const GPointDouble& p, PointWithScore& out) const {
    LatticeTriangle tri;
    ProjectOn(p, tri);
    return ProjectOnTri(p, *this, tri, out);
}

int GridHex::CompleteTriangle(LatticeTriangle& tri) const {
    if (!FindValid(tri[0])) return 0;
    const bool hasFirst = FindValid(tri[1]), hasSecond = FindValid(tri[2]);
    if (hasFirst && hasSecond) return 1;

    const auto neighbour = [&](std::size_t k) { return tri[0] + HexNeighbours[k % 6]; };
    if (hasFirst || hasSecond) {
        const std::size_t kept = hasFirst ? 1 : 2;
        for (std::size_t k = 0; k < 6; ++k) {
            if (neighbour(k) != tri[kept]) continue;
            for (const GPoint2DIndex beside : {neighbour(k + 1), neighbour(k + 5)}) {
                if (!FindValid(beside)) continue;
                // Fills the slot of the missing corner: 3 - 1 = 2 or 3 - 2 = 1. The triangle may
                // now turn the other way, which ProjectOnTri allows for by dividing by a signed
                // area.
                tri[3 - kept] = beside;
                return 1;
            }
        }
    }
    constexpr std::size_t AlongFirstAxis = 4;
    for (std::size_t k = AlongFirstAxis; k < AlongFirstAxis + 6; ++k) {
        if (!FindValid(neighbour(k)) || !FindValid(neighbour(k + 1))) continue;
        tri = {tri[0], neighbour(k), neighbour(k + 1)};
        return 1;
    }
    return 0;
}

int GridHex::ProjectOnTri(const GPointDouble& p, const GridHex& g, const LatticeTriangle& tri,
                          PointWithScore& out) const {
    if (!g.Find(tri[0]) || !g.Find(tri[1]) || !g.Find(tri[2])) return 0;
    const auto corner = [&](std::size_t k) { return frame.worldToLocal * g.CellPoint(tri[k]); };
    const GPointDouble base = corner(2);
    const GVector3 e0 = corner(0) - base, e1 = corner(1) - base, w = frame.worldToLocal * p - base;
    const double area = Cross(e0, e1).z;
    if (area == 0.0) return 0;  // seen edge on

    // Weights of corners 0 and 1; corner 2 gets the rest. They aren't clamped, so a point outside
    // the triangle is extrapolated on its plane.
    const double u = Cross(w, e1).z / area, v = Cross(e0, w).z / area;
    out = {frame.localToWorld * (base + u * e0 + v * e1),
           InterpolateScore(g.Find(tri[2])->score, g.Find(tri[0])->score, g.Find(tri[1])->score, u, v)};
    return 1;
}

int GridHex::ProjectOnBorder(const GPointDouble& p, const GridHex& other, PointWithScore& out, double factor) const {
    LatticeTriangle tri;
    ProjectOn(p, tri);
    if (!CompleteTriangle(tri)) return 0;
    if (!IsSmallTriangle(CellPoint(tri[0]), CellPoint(tri[1]), CellPoint(tri[2]), cellSize * cellSize, factor))
        return 0;
    // The corners are this grid's, but the direction of projection is the other's.
    return other.ProjectOnTri(p, *this, tri, out);
}

}  // namespace kyl
