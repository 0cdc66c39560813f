// Lines, segments and planes by their parameters: a crossing lies within a segment when its parameter is from 0 to 1.
// Ends that meet are recognised before anything is computed, so that a common end comes out without rounding.
#include "kyl/math/geometry/Intersection.h"

#include "kyl/math/geometry/ClosestToLine.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/geometry/Side2D.h"
#include "kyl/math/GLine2D.h"

namespace kyl::Math::Intersection {

using Utility::ZERO_DBLE;

// Both tests are needed. For (0,0)-(1,1) and (0,5)-(5,0) the line of a parts the ends of b, but
// both ends of a lie on one side of b: the lines cross, the segments don't. Four ends on one line
// give 0 throughout, which the inclusive test accepts and the strict one refuses.
int Int2DExist(const GPointDouble& a0, const GPointDouble& a1, const GPointDouble& b0, const GPointDouble& b1,
               bool inclusive) {
    // Whether the ends p and q lie on different sides of a line.
    const auto parted = [inclusive](const GPointDouble& p, const GPointDouble& q, const GPointDouble& from,
                                    const GPointDouble& to) {
        const double sideP = Extraction::SideOfLine2D(p, from, to), sideQ = Extraction::SideOfLine2D(q, from, to);
        // An end on the line has side 0, which belongs to both sides when touching counts and to
        // neither when it doesn't.
        return inclusive ? (sideP >= 0.0 && sideQ <= 0.0) || (sideP <= 0.0 && sideQ >= 0.0)
                         : (sideP > 0.0 && sideQ < 0.0) || (sideP < 0.0 && sideQ > 0.0);
    };
    return parted(a0, a1, b0, b1) && parted(b0, b1, a0, a1) ? 1 : 0;
}

unsigned IntLine2D(GPointDouble& out, const GPointDouble& a0, const GPointDouble& a1, const GPointDouble& b0,
                   const GPointDouble& b1, double* parameters, int mode) {
    return IntLine2D(out, a0, a1 - a0, b0, b1 - b0, parameters, mode);
}

unsigned IntLine2D(GPointDouble& out, const GPointDouble& a, const GVector3& da, const GPointDouble& b,
                   const GVector3& db, double* parameters, int mode) {
    // Heights are compared exactly, without a tolerance. This comes before the test for parallel
    // lines, so it decides when both apply.
    if (mode == CrossingHeight::Common && (b.z != a.z || da.z != 0.0 || db.z != 0.0)) return Crossing2D::NoCommonHeight;
    const double determinant = da.x * db.y - da.y * db.x;
    // The determinant grows with the lengths of da and db, so a direction without length in x and
    // y is reported as parallel too.
    if (std::abs(determinant) < ZERO_DBLE) return Crossing2D::Parallel;

    // Cramer's rule. For a = (0,0), da = (4,0), b = (1,-1), db = (0,4) the determinant is 16 and s
    // = 4 / 16 = 0.25, which gives the point (1,0) and t = (0 + 1) / 4 = 0.25.
    const double s = ((b.x - a.x) * db.y - (b.y - a.y) * db.x) / determinant;
    const double x = a.x + s * da.x, y = a.y + s * da.y;
    // Dividing by the larger part of db keeps the quotient accurate. It can't be 0 here, as the
    // determinant would have been 0 as well.
    const double t = std::abs(db.x) > std::abs(db.y) ? (x - b.x) / db.x : (y - b.y) / db.y;
    const double z = mode == CrossingHeight::Zero     ? 0.0
                     : mode == CrossingHeight::Common ? a.z
                     : mode == CrossingHeight::Mean   ? (a.z + s * da.z + b.z + t * db.z) / 2.0
                                                      : out.z;
    // Written last, because out may be a or b, whose coordinates are needed up to here.
    out = {x, y, z};
    if (parameters) {
        parameters[0] = s;
        parameters[1] = t;
    }
    return Crossing2D::Found;
}

int IntLine2D(GPointDouble& out, const Data::Primitive::GLine2D& line1, const Data::Primitive::GLine2D& line2) {
    // Set before the test for parallel lines, so the caller gets 0, 0 and the mean height even
    // when there is no crossing.
    out = {0.0, 0.0, (line1.z + line2.z) / 2.0};
    const double determinant = line1.a * line2.b - line2.a * line1.b;
    const double size = std::abs(line1.a) + std::abs(line1.b) + std::abs(line2.a) + std::abs(line2.b);
    // The bound grows with the coefficients. If they are all 0, it would be 0 too and the
    // comparison would let 0 / 0 through; the first test stops that.
    if (size < ZERO_DBLE || std::abs(determinant) < size * Utility::s_AbsoluteAccuracySquare) return 0;
    out.x = (line1.b * line2.c - line1.c * line2.b) / determinant;
    out.y = (line1.c * line2.a - line2.c * line1.a) / determinant;
    return 1;
}

namespace {

// The flags of one segment, as those of a; those of b are the same five bits further up.
constexpr unsigned ToB = 5;
// The shift must carry the lowest and the highest flag of a to those of b; the flags between them
// follow bit by bit.
static_assert(Line3DBeforeA1 << ToB == Line3DBeforeB1 && Line3DBeyondA2 << ToB == Line3DBeyondB2);

// The parameter decides first: a point before the start is "before" even when it is within the
// tolerance of it. Parameters 0 and 1 belong to the segment. If the segment is so short that both
// ends are close, both bits are set.
unsigned PositionOnSegment(double parameter, const GPointDouble& point, const GPointDouble& start,
                           const GPointDouble& end, double tolerance) {
    if (parameter < 0.0) return Line3DBeforeA1;
    if (parameter > 1.0) return Line3DBeyondA2;
    const unsigned ends =
        (point.IsEqual(start, tolerance) ? Line3DAtA1 : 0u) | (point.IsEqual(end, tolerance) ? Line3DAtA2 : 0u);
    return ends ? ends : Line3DInsideA;
}

}  // namespace

unsigned IntLine3D(GPointDouble& out, const GPointDouble& a1, const GPointDouble& a2, const GPointDouble& b1,
                   const GPointDouble& b2, double tolerance) {
    const double tol = tolerance == 0.0 ? Utility::s_AbsoluteAccuracy : tolerance;
    const GVector3 u = a2 - a1, v = b2 - b1, w = b1 - a1, across = Cross(u, v);
    const double square = across.SquareLength();
    // The squared sine of the angle. Null vectors make it NaN, which fails the comparison too.
    if (!(square / (u.SquareLength() * v.SquareLength()) >= Utility::EPSIL_DBLE)) return 0;

    // The end is copied as it stands. It is an end of a in the four cases below, even where that
    // of b differs a little, and the first pair that fits wins. Parallel lines have left before,
    // so a common end doesn't help them.
    const auto shared = [&out](const GPointDouble& end, unsigned where) {
        out = end;
        return Line3DFound | Line3DMeet | where;
    };
    if (w.SquareLength() < tol * tol) return shared(a1, Line3DAtA1 | Line3DAtB1);
    if (a1.IsEqual(b2, tol)) return shared(a1, Line3DAtA1 | Line3DAtB2);
    if (a2.IsEqual(b1, tol)) return shared(a2, Line3DAtA2 | Line3DAtB1);
    if (a2.IsEqual(b2, tol)) return shared(a2, Line3DAtA2 | Line3DAtB2);

    // With w = s * u - t * v plus a part along "across", the product with v removes t, and the one
    // with u removes s. For u = (4,0,0), v = (0,2,0), w = (2,-1,1), across is (0,0,8) and both are
    // 32 / 64 = 0.5. The closest points are then (2,0,0) and (2,0,1), the middle (2,0,0.5).
    const double s = Dot(Cross(w, v), across) / square, t = Dot(Cross(w, u), across) / square;
    const GPointDouble onA = a1 + s * u, onB = b1 + t * v, middle = onA + 0.5 * (onB - onA);
    const unsigned where = PositionOnSegment(s, middle, a1, a2, tol) | PositionOnSegment(t, middle, b1, b2, tol) << ToB;
    const bool meet = (onB - onA).SquareLength() <= tol * tol;
    // Written after the flags are known, since out may be one of the four ends.
    out = middle;
    return Line3DFound | (meet ? Line3DMeet : 0u) | where;
}

std::array<double, 2> PseudoIntersectionLineLine(const GPointDouble& a1, const GPointDouble& a2, const GPointDouble& b1,
                                                 const GPointDouble& b2) {
    const GVector3 u = a2 - a1, v = b2 - b1, w = b1 - a1;
    // Without a direction of b its position is 0, and a gets the foot of b1; if a has no length
    // either, both are 0.
    if (v.equals({})) return {u.equals({}) ? 0.0 : Dot(u, w) / u.SquareLength(), 0.0};
    const double s = Algebra::ClosestToLine(u, v, w).value_or(0.0);
    // The foot of the point found on a, rather than a second solution of its own. So the two
    // points belong together even when nearly parallel lines make s uncertain.
    return {s, Dot(s * u - w, v) / v.SquareLength()};
}

int IntPlaneLine(GPointDouble& out, const GPointDouble& onPlane, const GVector3& normal, const GPointDouble& a,
                 const GPointDouble& b, int mode, double* parameter) {
    const GVector3 u = b - a;
    double slope = 0.0, height = 0.0;
    // The slope is the gain in height along the normal from a to b. Without one there is no single
    // crossing, even for a line within the plane, and neither out nor the parameter is written.
    if (GVector3::ProdScalPerp(slope, u, normal)) return PlaneCrossing::Parallel;
    const bool startsOnPlane = GVector3::ProdScalPerp(height, onPlane - a, normal) != 0;

    // An end that lies on the plane is the answer as it stands, without rounding.
    const bool endsOnPlane = !startsOnPlane && Utility::EqualR(height, slope);
    // When no point is wanted, the position comes from the quotient below instead.
    if (mode != WriteCrossing::Never && (startsOnPlane || endsOnPlane)) {
        if (parameter) *parameter = startsOnPlane ? 0.0 : 1.0;
        out = startsOnPlane ? a : b;
        return PlaneCrossing::Between;
    }

    // Both values carry the length of the normal, which cancels. For the plane z = 1 with normal
    // (0,0,3) and a line from z = 0 to z = 2 this is 3 / 6 = 0.5.
    const double t = height / slope;
    if (parameter) *parameter = t;
    const int where = t < 0.0 ? PlaneCrossing::Before : t > 1.0 ? PlaneCrossing::Beyond : PlaneCrossing::Between;
    if (mode != WriteCrossing::Never && (mode != WriteCrossing::OnlyBetween || where == PlaneCrossing::Between))
        out = a + t * u;
    return where;
}

int IntLine3DPlanar(GPointDouble& out, const GPointDouble& p, const GVector3& d, const GPointDouble& a,
                    const GPointDouble& b, int mode) {
    GVector3 across;
    // Fills "across" with the common perpendicular of both lines. The 0 for parallel lines equals
    // PlaneCrossing::Parallel.
    if (across.VectProdParal(b - a, d)) return 0;
    return IntPlaneLine(out, p, Cross(d, across).Normalized(), a, b, mode);  // the plane of d and the shortest way
}

int IntPlanePlane(const GPointDouble& onPlane1, const GVector3& normal1, const GPointDouble& onPlane2,
                  const GVector3& normal2, GPointDouble& point, GVector3& direction) {
    GVector3 along;
    if (along.VectProdParal(normal1, normal2)) return 0;
    along.Normalize();
    GPointDouble common;
    // Cross(normal1, along) lies in the first plane, square to the shared line; following it from
    // onPlane1 leads to the second plane. For z = 1 with normal (0,0,2) and x = 3 with normal
    // (-4,0,0), along is (0,-1,0) and the way (2,0,0): from (0,0,1) it reaches (3,0,1).
    if (Projection::ProjPtPlane(common, onPlane2, normal2, onPlane1, Cross(normal1, along))) return 0;
    // Results are kept in locals until here, so a failure leaves both outputs alone and they may
    // share storage with the inputs.
    point = common;
    direction = along;
    return 1;
}

}  // namespace kyl::Math::Intersection
