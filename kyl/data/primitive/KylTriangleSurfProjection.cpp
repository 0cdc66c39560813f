// The nearest point of a patch, by Newton's method for the square of the distance. It starts where the flat triangle is
// nearest, and only takes steps that come closer. An edge that holds the place back is followed.
#include "kyl/data/primitive/KylTriangleSurf.h"
#include "kyl/data/primitive/Triangle.h"

namespace kyl::Data::Primitive {

namespace {

constexpr double Margin = 1e-8;  // how far outside the triangle a confined place may lie

// Places and steps are weights of the three corners; the sum of a step is 0.

// How the distance changes around a place: half its square has these slopes and bends along the weights a and b.
struct Change {
    struct Bend {
        double aa, ab, bb;
        double Along(const GVector3& v) const { return aa * v.x * v.x + 2.0 * ab * v.x * v.y + bb * v.y * v.y; }
        double Determinant() const { return aa * bb - ab * ab; }
    };
    double a, b;
    Bend plane;    // of the tangent plane: leads closer from everywhere, but slowly
    Bend surface;  // leads to the answer at once where it is close, but anywhere when the surface bends too much

    bool HasPlane() const { return plane.Determinant() > 0.0; }  // the steps need it
    // The step to the least distance.
    GVector3 GetStep() const {
        const bool isConvex = surface.aa > 0.0 && surface.Determinant() > 1e-3 * plane.Determinant();
        const Bend& bend = isConvex ? surface : plane;
        const double determinant = bend.Determinant();
        const double stepA = (bend.ab * b - bend.bb * a) / determinant,
                     stepB = (bend.ab * a - bend.aa * b) / determinant;
        return {stepA, stepB, -stepA - stepB};
    }
    // The same, but only forth or back along a direction.
    GVector3 GetStepAlong(const GVector3& v) const {
        const double flat = plane.Along(v), bent = surface.Along(v);
        return -GetSlope(v) / (bent > 1e-3 * flat ? bent : flat) * v;
    }
    double GetSlope(const GVector3& v) const { return a * v.x + b * v.y; }
};

// The step that stays within the triangle at first: where it would leave through an edge, one along that edge.
GVector3 Confine(const GVector3& place, const GVector3& step, const Change& change) {
    // At an edge, but for rounding.
    const auto leaves = [&place](const GVector3& v, std::size_t i) { return place[i] < -0.999 * Margin && v[i] < 0.0; };
    GVector3 best = step;
    for (std::size_t i = 0; i < 3; ++i) {
        if (!leaves(step, i)) continue;
        if (best.equals(step)) best = {};
        const std::size_t j = (i + 1) % 3, k = (i + 2) % 3;
        GVector3 edge;
        edge[j] = 1.0;
        edge[k] = -1.0;
        const GVector3 along = change.GetStepAlong(edge);
        if (!leaves(along, j) && !leaves(along, k) && change.GetSlope(along) < change.GetSlope(best)) best = along;
    }
    return best;
}

// Goes a step, or up to the first edge in its way.
GVector3 GoWithin(const GVector3& place, const GVector3& step) {
    double part = 1.0;
    std::size_t edge = 3;
    for (std::size_t i = 0; i < 3; ++i) {
        if (place[i] + part * step[i] >= -Margin) continue;
        part = (-Margin - place[i]) / step[i];
        edge = i;
    }
    GVector3 end = place + part * step;
    if (edge < 3) end[edge] = -Margin;
    return end;
}

// The nearest point of the flat triangle.
GVector3 GetStart(const GVector3 (&corners)[3], const GVector3& target) {
    MeshVertex a{GPointDouble(corners[0])}, b{GPointDouble(corners[1])}, c{GPointDouble(corners[2])};
    const Triangle flat(&a, &b, &c);
    GPointDouble nearest;
    double weights[3];
    flat.ProjPtTri(GPointDouble(target), nullptr, nearest, weights);
    return {weights[0], weights[1], weights[2]};
}

}  // namespace

short KylTriangleSurf::ProjPtTriSurf(const GPointDouble& p, GPointDouble& out, GVector3* normal, double* bary,
                                     bool inside) const {
    if (m_Status != Status::Usable) return ProjectionResult::Unusable;
    const double tolerance = 1e-4 * Math::Utility::s_AbsoluteAccuracySquare;
    const GVector3 target = p - m_Base;

    GVector3 place = GetStart(m_Corner, target), point = At(place);
    Derivatives d = DerivativesAt(place);
    bool settled = false;
    for (int k = 0; k < 50 && !settled; ++k) {
        const GVector3 rest = point - target;
        const double square = rest.SquareLength();
        const Change::Bend plane{Dot(d.a, d.a), Dot(d.a, d.b), Dot(d.b, d.b)};
        const Change change{Dot(d.a, rest),
                            Dot(d.b, rest),
                            plane,
                            {plane.aa + Dot(d.aa, rest), plane.ab + Dot(d.ab, rest), plane.bb + Dot(d.bb, rest)}};
        if (!change.HasPlane()) break;

        GVector3 step = change.GetStep();
        if (inside) step = Confine(place, step, change);
        for (int halves = 0; halves < 60 && !settled; ++halves, step *= 0.5) {
            const GVector3 next = inside ? GoWithin(place, step) : place + step, there = At(next);
            const bool isHeld = !next.equals(place + step);  // then it goes on along the edge
            settled = !isHeld && (there - point).SquareLength() <= tolerance;
            if (!((there - target).SquareLength() < square)) continue;
            place = next;
            point = there;
            d = DerivativesAt(place);
            break;
        }
    }

    out = m_Base + point;
    if (normal) *normal = Cross(d.a, d.b).Normalized();
    if (bary) bary[0] = place.x, bary[1] = place.y, bary[2] = place.z;
    if (!settled) return ProjectionResult::Unsettled;
    return std::min({place.x, place.y, place.z}) >= 0.0 ? ProjectionResult::Within : ProjectionResult::BeyondEdge;
}

}  // namespace kyl::Data::Primitive
