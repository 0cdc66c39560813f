// Normals, distances, projections and shape measures of a triangle, from the positions of its corners.
//
// The raw normal N = (V1 - V0) x (V2 - V1) is twice as long as the area. A point lies outside edge i when the normal of
// (p, V(i), V(i + 1)) turns against N; the nearest point of the triangle is then on one of the edges that p is outside
// of, or on a corner.
#include <array>
#include <limits>

#include "kyl/data/primitive/KylTriangleSurf.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/math/Coordinates.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/geometry/Side2D.h"
#include "kyl/math/GSolidAngle.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Data::Primitive {

using Math::Algebra::GSolidAngle;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Math::Utility::ZERO_DBLE;

namespace {

using Location = Triangle::Location;

constexpr double TooFar = 1e100;                  // which callers know
constexpr double FirstUnlimited = double(1e37f);  // from it on, a limit is none

GVector3 RawNormal(const Triangle& t) { return Cross(t.Corner(1) - t.Corner(0), t.Corner(2) - t.Corner(1)); }

// Where the edges at V1 are parallel to 1e-8, their product is mostly rounding, and the normal may point anywhere. Such
// a triangle is its edges, as exactly as the normal could tell. All arguments are squares of lengths.
bool IsHair(double normal, double edge0, double edge1) { return normal < 1e-16 * edge0 * edge1; }

}  // namespace

// ---- Normals ----

GVector3 Triangle::GetNormal(int normalise) const {
    const GVector3 normal = RawNormal(*this);
    if (normalise == 0) return normal;
    const double square = normal.SquareLength();
    return square <= ZERO_DBLE ? GVector3() : normal / std::sqrt(square);
}

GVector3 Triangle::GetNormal(int normalise) {
    const GVector3 normal = std::as_const(*this).GetNormal(normalise);
    if (normalise != 0) SetCompressedNormal(normal);
    return normal;
}

void Triangle::SetCompressedNormal(const GVector3& normal) {
    for (int i = 0; i < 3; ++i) {
        const double c = normal[std::size_t(i)] * 127.0;
        CompressedNormal[i] = static_cast<signed char>(c > 0.0 ? c + 0.5 : c - 0.5);
    }
}

void Triangle::GetCompressedNormal(GVector3& normal, int normalise) const {
    normal = GVector3(CompressedNormal[0], CompressedNormal[1], CompressedNormal[2]) / 127.0;
    if (normalise != 0) normal.Normalize();
}

bool Triangle::CheckVectorDirection(const GVector3& v, double tol) {
    if (!(v.SquareLength() > 0.0)) return false;  // null or NaN
    return tol == 0.0 ? Dot(RawNormal(*this), v) > 0.0 : Dot(GetNormal(1), v) > tol;
}

GVector3 Triangle::MeanNormal(double minimumCosine) const {
    const GVector3 own = RawNormal(*this);
    GSolidAngle cone(own, minimumCosine);
    const auto fits = [&cone](const Triangle& t) {
        return cone.Insert(RawNormal(t)) != Math::Algebra::GSolidAngle::Fit::No;
    };

    for (const Triangle* const t : Neighbor)
        if (t && !fits(*t)) return own;
    for (const MeshVertex* const v : Vertex) {
        bool allFit = true;
        WalkFan(this, v, [&](const Triangle& t, int) { return !(allFit = fits(t)); });
        if (!allFit) return own;
    }
    return cone.GetNormal();
}

void Triangle::NormaleOnEdge(int edge, int mode, Matrix3x3* frame, GVector3* normal, double minimumCosine) const {
    // Which triangles count: this one, those across its edges, and those around the latter. Edges are bits, counted on
    // from the given one.
    struct Surroundings {
        bool self;
        unsigned across, around;
    };
    static constexpr Surroundings Modes[] = {
        {false, 0b001, 0b001}, {true, 0b001, 0b001}, {true, 0b110, 0b110}, {true, 0b111, 0b110}, {true, 0b111, 0b001},
    };
    const Surroundings chosen = mode >= 0 && mode < 5 ? Modes[mode] : Surroundings{true, 0, 0};

    GSolidAngle cone(minimumCosine);
    // Marked edges are not crossed.
    const auto beyond = [this](const Triangle& t, int i) {
        const Triangle* const next = t.GetAttribEdge(i) ? nullptr : t.Neighbor[i];
        return next == this ? nullptr : next;
    };
    const auto fits = [&cone](const Triangle* t) {
        return !t || cone.Insert(RawNormal(*t)) != Math::Algebra::GSolidAngle::Fit::No;
    };
    const auto gather = [&] {
        if (chosen.self && !fits(this)) return;
        for (int k = 0; k < 3; ++k)
            if (chosen.across >> k & 1 && !fits(beyond(*this, (edge + k) % 3))) return;
        for (int k = 0; k < 3; ++k) {
            const Triangle* const t = chosen.around >> k & 1 ? beyond(*this, (edge + k) % 3) : nullptr;
            for (int i = 0; t && i < 3; ++i)
                if (!fits(beyond(*t, i))) return;
        }
    };
    gather();

    const GVector3 mean = cone.GetNormal();
    if (frame) frame->InitLandmarkZ(mean);
    if (normal) *normal = mean.Normalized();
}

// ---- Shape ----

double Triangle::GetArea() const { return 0.5 * RawNormal(*this).Length(); }

double Triangle::LongestEdge() const {
    double longest = 0.0;
    for (int i = 0; i < 3; ++i) longest = std::max(longest, (Corner(NextCorner(i)) - Corner(i)).SquareLength());
    return std::sqrt(longest);
}

double Triangle::GetRadiusAspectRatio() const {
    const double a = (Corner(1) - Corner(0)).Length(), b = (Corner(2) - Corner(1)).Length(),
                 c = (Corner(0) - Corner(2)).Length();
    const double perimeter = a + b + c, area = GetArea();
    if (perimeter < s_AbsoluteAccuracy) return -1.0;
    const double inner = 2.0 * area / perimeter;
    if (inner < s_AbsoluteAccuracy) return -1.0;
    return a * b * c / (4.0 * area) / inner;
}

bool Triangle::IsDegenerated(double minimumLength, double parallelTolerance) const {
    return IsDegenerated(Corner(0), Corner(1), Corner(2), minimumLength, parallelTolerance);
}

bool Triangle::IsDegenerated(const GPointDouble& p, const GPointDouble& q, const GPointDouble& r, double minimumLength,
                             double parallelTolerance) {
    const double shortest = minimumLength == 0.0 ? s_AbsoluteAccuracySquare : minimumLength * minimumLength;
    for (const GVector3& edge : {q - p, r - q, p - r})
        if (edge.SquareLength() <= shortest) return true;
    return GVector3().VectProdParal(q - p, r - q, parallelTolerance) != 0;
}

MeshVertex* Triangle::NeighborEdgeToVector(const MeshVertex& v, GVector3& a, GVector3& b) const {
    const int i = FindVertexIndexAt(v.Position);
    if (i < 0) {
        a = b = {};
        return nullptr;
    }
    a = Corner(NextCorner(i)) - v.Position;
    b = Corner(PreviousCorner(i)) - v.Position;
    return Vertex[NextCorner(i)];
}

// ---- Points in the triangle ----

unsigned char Triangle::ContainsPoint(const GPointDouble& p) const {
    for (int i = 0; i < 3; ++i) {
        const int a = i == 0 ? 1 : 0, b = i == 2 ? 1 : 2;
        GPointDouble foot;
        Math::Projection::ProjPtLine(foot, Corner(i), Corner(a), Corner(b), 0);
        if (Dot(Corner(i) - foot, p - foot) < 0.0) return 0;
    }
    return 1;
}

unsigned char Triangle::ContainsPoint(const GPointDouble& p, const Matrix3x3& frame) const {
    const auto flat = [&frame](const GPointDouble& q) {
        const GVector3 v(q);
        return GPointDouble(Dot(frame.Row(0), v), Dot(frame.Row(1), v), 0.0);
    };
    const GPointDouble at = flat(p), corners[] = {flat(Corner(0)), flat(Corner(1)), flat(Corner(2))};
    for (int i = 0; i < 3; ++i)
        if (Math::Extraction::SideOfLine2D(at, corners[i], corners[NextCorner(i)]) < 0.0) return 0;
    return 1;
}

bool Triangle::PointIn3DTriangle(const GPointDouble& p) {
    for (int i = 0; i < 3; ++i)
        if (p == Corner(i)) return true;

    const GVector3 normal = GetNormal(1);
    if (normal.equals({})) {  // no side is the inner one: only the edges are left
        signed char where = Location::Inside;
        GVector3 null;
        return SquareDistPtTri(p, where, null, NoLimit) <= s_AbsoluteAccuracySquare;
    }
    for (int i = 0; i < 3; ++i) {
        const GVector3 w = Cross(Corner(NextCorner(i)) - Corner(i), p - Corner(i));
        if (Dot(w, normal) < 0.0 || Cross(w, normal).SquareLength() > s_AbsoluteAccuracySquare) return false;
    }
    return true;
}

// ---- Distance ----

namespace {

// The nearest of the three edges: all that there is of a triangle without area.
double SquareDistToOutline(const Triangle& t, const GPointDouble& p, signed char& where) {
    double best = std::numeric_limits<double>::infinity();
    for (int i = 0; i < 3; ++i) {
        double along = 0.0;
        const double square = Math::Distance::SquareDistPtLine3D(p, t.Corner(i), t.Corner(NextCorner(i)), &along);
        if (square >= best) continue;
        best = square;
        where = static_cast<signed char>(along < 0.0 ? i + 3 : along <= 1.0 ? i : NextCorner(i) + 3);
    }
    return best;
}

// How far x lies outside the range of three numbers; negative inside.
double Gap(double x, double a, double b, double c) {
    return std::max(std::min(std::min(a, b), c) - x, x - std::max(std::max(a, b), c));
}

}  // namespace

double Triangle::SquareDistPtTri(const GPointDouble& p, signed char& where, GVector3& normal,
                                 double maxSquareDistance) const {
    const GPointDouble &v0 = Corner(0), &v1 = Corner(1), &v2 = Corner(2);
    if (maxSquareDistance < FirstUnlimited) {
        const double gapX = Gap(p.x, v0.x, v1.x, v2.x), gapY = Gap(p.y, v0.y, v1.y, v2.y),
                     gapZ = Gap(p.z, v0.z, v1.z, v2.z);
        const double gap = std::max(std::max(gapX, gapY), std::max(gapZ, 0.0));
        if (gap * gap > maxSquareDistance) return TooFar;
    }

    // Single variables, as arrays would stay in memory.
    const GVector3 e0 = v1 - v0, e1 = v2 - v1, e2 = v0 - v2;
    const GVector3 n = Cross(e0, e1);
    const double square = n.SquareLength();
    if (square < ZERO_DBLE) {
        normal = {};
        return SquareDistToOutline(*this, p, where);
    }
    normal = n;
    const double length0 = e0.SquareLength(), length1 = e1.SquareLength(), length2 = e2.SquareLength();
    if (IsHair(square, length0, length1)) return SquareDistToOutline(*this, p, where);

    const GVector3 q0 = p - v0, q1 = p - v1, q2 = p - v2;
    const double height = Dot(n, q1), toPlane = height * height;  // times n . n
    if (toPlane > maxSquareDistance * square) return TooFar;

    // n . (q[i] x e[i]) is negative on the inner side of edge i, and the three sum up to -n . n.
    const GVector3 across = Cross(n, q1);
    const double side0 = Dot(e0, across), side1 = Dot(e1, across), side2 = -square - side0 - side1;
    if (std::max(std::max(side0, side1), side2) < 0.0) {
        where = Location::Inside;
        return toPlane / square;
    }

    // Single bits, as each branch that can't be foreseen costs as much as all the sums above.
    const auto isNearest = [](double side, double along, double length) {
        return (unsigned(side >= 0.0) & unsigned(along > 0.0) & unsigned(along < length)) != 0;
    };
    const double along0 = Dot(e0, q0), along1 = Dot(e1, q1), along2 = Dot(e2, q2);
    if (isNearest(side0, along0, length0)) {
        where = 0;
        return (q0 - along0 / length0 * e0).SquareLength();
    }
    if (isNearest(side1, along1, length1)) {
        where = 1;
        return (q1 - along1 / length1 * e1).SquareLength();
    }
    if (isNearest(side2, along2, length2)) {
        where = 2;
        return (q2 - along2 / length2 * e2).SquareLength();
    }
    const double d0 = q0.SquareLength(), d1 = q1.SquareLength(), d2 = q2.SquareLength();
    const double nearest = std::min(std::min(d0, d1), d2);
    where = static_cast<signed char>(Location::FirstCorner + (d0 == nearest ? 0 : d2 < d1 ? 2 : 1));
    return nearest;
}

// ---- Projection ----

namespace {

using Weights = std::array<double, 3>;

// The first two are kept between 0 and 1, each alone; the third makes the sum 1.
Weights WeightsInPlane(const Triangle& t, const GPointDouble& p) {
    const auto exact = Math::Utility::ComputeBarycentricCoordinates(t.Corner(0), t.Corner(1), t.Corner(2), p);
    if (!exact) return {1.0, 0.0, 0.0};
    const double w0 = std::clamp((*exact)[0], 0.0, 1.0), w1 = std::clamp((*exact)[1], 0.0, 1.0);
    return {w0, w1, 1.0 - w0 - w1};
}

Weights WeightsOnEdge(const Triangle& t, int edge, const GPointDouble& p) {
    const GVector3 e = t.Corner(NextCorner(edge)) - t.Corner(edge);
    const double square = e.SquareLength();
    const double along = square > 0.0 ? std::clamp(Dot(e, p - t.Corner(edge)) / square, 0.0, 1.0) : 0.0;
    Weights weights{};
    weights[std::size_t(edge)] = 1.0 - along;
    weights[std::size_t(NextCorner(edge))] = along;
    return weights;
}

int ProjectToNearest(const Triangle& t, const GPointDouble& p, GPointDouble& out, Weights& weights) {
    signed char where = Location::Inside;
    GVector3 normal;
    t.SquareDistPtTri(p, where, normal, NoLimit);
    if (where < 0) {
        Math::Projection::ProjPtPlane(out, t.Corner(0), normal, p);
        weights = WeightsInPlane(t, out);
    } else if (where < Location::FirstCorner) {
        weights = WeightsOnEdge(t, where, p);
        out =
            t.Corner(where) + weights[std::size_t(NextCorner(where))] * (t.Corner(NextCorner(where)) - t.Corner(where));
    } else {
        out = t.Corner(where - Location::FirstCorner);
        weights = {};
        weights[std::size_t(where - Location::FirstCorner)] = 1.0;
    }
    return where;
}

// Whether the line through p passes between the corners, seen along its direction.
bool IsLineInside(const Triangle& t, const GPointDouble& p, const GVector3& direction) {
    bool left = false, right = false;
    for (int i = 0; i < 3; ++i) {
        const GVector3 outwards = Cross(t.Corner(NextCorner(i)) - t.Corner(i), direction).Normalized();
        const double side = Dot((p - t.Corner(i)).Normalized(), outwards);
        left |= side < -1e-15;
        right |= side > 1e-15;
    }
    return !(left && right);
}

// Where a line first meets an edge: for those in the triangle's plane.
int MeetEdges(const Triangle& t, const GPointDouble& p, const GVector3& direction, GPointDouble& out) {
    using namespace Math::Intersection;
    constexpr unsigned OnEdge = Line3DAtA1 | Line3DInsideA | Line3DAtA2;
    const GPointDouble ahead = p + direction.Normalized();
    int where = Location::Nowhere;
    GPointDouble first;
    for (const int i : {2, 0, 1}) {
        const GPointDouble &a = t.Corner(i), &b = t.Corner(NextCorner(i));
        GPointDouble met;
        if (!(IntLine3D(met, a, b, p, ahead, 0.0) & OnEdge)) continue;
        if (Math::Distance::SquareDistPtLine3D(met, a, b) > s_AbsoluteAccuracySquare) continue;
        if (where != Location::Nowhere && Dot(met - first, direction) >= 0.0) continue;
        where = i;
        first = met;
    }
    if (where != Location::Nowhere) out = first;
    return where;
}

int ProjectAlong(const Triangle& t, const GPointDouble& p, const GVector3& direction, GPointDouble& out,
                 Weights& weights) {
    const GVector3 e0 = t.Corner(1) - t.Corner(0), e1 = t.Corner(2) - t.Corner(1), n = Cross(e0, e1);
    GPointDouble onPlane;
    if (!IsHair(n.SquareLength(), e0.SquareLength(), e1.SquareLength()) &&
        Math::Projection::ProjPtPlane(onPlane, t.Corner(0), n, p, direction) == 0) {
        if (!IsLineInside(t, p, direction)) return Location::Nowhere;
        out = onPlane;
        weights = WeightsInPlane(t, out);
        return -1;
    }

    signed char where = Location::Inside;
    GVector3 normal;
    if (t.SquareDistPtTri(p, where, normal, NoLimit) <= s_AbsoluteAccuracySquare && where == Location::Inside) {
        out = p;
        weights = WeightsInPlane(t, out);
        return -1;
    }
    const int edge = MeetEdges(t, p, direction, out);
    if (edge != 6) weights = WeightsOnEdge(t, edge, out);
    return edge;
}

}  // namespace

int Triangle::ProjPtTri(const GPointDouble& p, const GVector3* direction, GPointDouble& out, double* bary) const {
    Weights weights{};
    const int where =
        direction ? ProjectAlong(*this, p, *direction, out, weights) : ProjectToNearest(*this, p, out, weights);
    if (bary && where != Location::Nowhere) std::copy(weights.begin(), weights.end(), bary);
    return where;
}

int Triangle::ProjPtTriSurf(const GPointDouble& p, double a, GPointDouble& out, GVector3* normal, double* bary,
                            bool inside) const {
    const KylTriangleSurf patch(*this, a, 1.0, 0);
    const int status = patch.GetStatus();
    return status != 0 ? status + 1 : patch.ProjPtTriSurf(p, out, normal, bary, inside);
}

}  // namespace kyl::Data::Primitive
