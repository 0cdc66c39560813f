// A triangular patch of degree 4. Its edges are cubic curves that leave each corner across the normal there. The inner
// control points decide how the surface leans along the edges, and each edge wants its own: so there are two for each
// corner, and their blend at a place (Gregory's) leaves only those of an edge when the place comes to it. Those of an
// edge follow from its curve and the directions of the other edges at its ends, after Chiyokura and Kimura.
#include "kyl/data/primitive/KylTriangleSurf.h"

#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/geometry/CubicEdge.h"
#include "kyl/math/geometry/Intersection.h"

namespace kyl::Data::Primitive {

using Math::Utility::EPSIL_DBLE;
using Math::Utility::s_AbsoluteAccuracy;

namespace {

double Ratio(double a, double b) { return b > 0.0 ? a / b : 0.0; }

// Moves the inner points b and c of a cubic edge from a to d apart from their ends, for a tension above 1.
void Stretch(const GVector3& a, GVector3& b, GVector3& c, const GVector3& d, double tension) {
    const auto toMiddle = [middle = GPointDouble(0.5 * (b + c)), along = d - a](const GVector3& end,
                                                                                const GVector3& inner, double& length) {
        GPointDouble met;
        const GPointDouble from(end);
        if (Math::Intersection::IntPlaneLine(met, middle, along, from, GPointDouble(inner),
                                             Math::Intersection::WriteCrossing::Always) ==
            Math::Intersection::PlaneCrossing::Parallel)
            return false;
        length = (met - from).Length();
        return true;
    };
    double fromA = 0.0, fromD = 0.0;
    if (!toMiddle(a, b, fromA) || !toMiddle(d, c, fromD)) return;
    const double farther = std::min(fromA, fromD) * (tension - 1.0);
    b += farther * (b - a).Normalized();
    c += farther * (c - d).Normalized();
}

}  // namespace

KylTriangleSurf::KylTriangleSurf(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3,
                                 const GVector3& normal1, const GVector3& normal2, const GVector3& normal3,
                                 double tension, const GVector3* direction)
    : m_Base(p3), m_Corner{p1 - p3, p2 - p3, {}} {
    Init({normal1, normal2, normal3}, tension, direction ? direction->Normalized() : GVector3());
}

KylTriangleSurf::KylTriangleSurf(const Triangle& triangle, double minCos, double tension, unsigned options)
    : m_Base(triangle.Corner(2)), m_Corner{triangle.Corner(0) - m_Base, triangle.Corner(1) - m_Base, {}} {
    const GVector3 face = triangle.GetNormal(1);
    GVector3 normals[3];
    for (int i = 0; i < 3; ++i) {
        const short kind = triangle.Vertex[i]->GetCompressedNormal(normals[i]);
        const bool missing = kind < 0 && (options & 1);
        if (missing || (kind == 1 && minCos > Dot(face, normals[i]))) normals[i] = face;
    }
    Init(normals, tension, face);
}

void KylTriangleSurf::Init(const GVector3 (&given)[3], double tension, const GVector3& direction) {
    const GVector3(&corners)[3] = m_Corner;
    for (int i = 0; i < 3; ++i)
        if ((corners[NextCorner(i)] - corners[i]).Length() < s_AbsoluteAccuracy) m_Status = Status::CornersCoincide;
    for (const GVector3& normal : given)
        if (normal.equals({})) m_Status = Status::NormalMissing;
    if (m_Status != Status::Usable) return;

    if (tension < s_AbsoluteAccuracy) tension = double(0.01f);
    tension = std::min(tension, 2.0);
    if (tension < double(Math::Utility::EPSIL_FLT)) {  // as good as none: the flat triangle
        const GVector3 face = Cross(corners[0], corners[1]).Normalized();
        return Init({face, face, face}, 1.0, {});
    }

    GVector3 normals[3];
    for (int i = 0; i < 3; ++i) normals[i] = given[i] - 2.0 * std::min(Dot(given[i], direction), 0.0) * direction;

    // The cubic edges: edge i has forth[i] next to corner i, and back[i] next to the other end.
    GVector3 forth[3], back[3];
    for (int i = 0; i < 3; ++i) {
        const int next = NextCorner(i);
        const GVector3 edge = corners[next] - corners[i];
        const double pull = std::min(tension, 1.0);
        forth[i] = corners[i] + pull * Math::CubicEdgeTangent(edge, normals[i]);
        back[i] = corners[next] + pull * Math::CubicEdgeTangent(-edge, normals[next]);
        if (tension > 1.0) Stretch(corners[i], forth[i], back[i], corners[next], tension);
    }

    for (int i = 0; i < 3; ++i) {
        m_Edge[i][0] = 0.25 * (corners[i] + 3.0 * forth[i]);
        m_Edge[i][1] = 0.5 * (forth[i] + back[i]);
        m_Edge[i][2] = 0.25 * (3.0 * back[i] + corners[NextCorner(i)]);
    }
    for (int i = 0; i < 3; ++i) {
        const int next = NextCorner(i), previous = PreviousCorner(i);
        const GVector3(&edge)[3] = m_Edge[i];
        // The surface leans along the edge by k(s) a(s) + h(s) c(s): c is the edge's tangent, a stands across it in the
        // surface, and k and h run evenly from one end to the other.
        const GVector3 c0 = forth[i] - corners[i], c1 = back[i] - forth[i], c2 = corners[next] - back[i];
        const GVector3 a0 = Cross(normals[i].Normalized(), c0.Normalized()),
                       a2 = Cross(normals[next].Normalized(), c2.Normalized());
        const double lengths = a0.Length() + a2.Length();
        const GVector3 a1 = lengths > 0.0 ? (a0 + a2) / lengths : GVector3();
        // What the other edges ask for at the two ends.
        const GVector3 b0 = m_Edge[previous][2] - 0.5 * (corners[i] + edge[0]),
                       b2 = m_Edge[next][0] - 0.5 * (corners[next] + edge[2]);
        const double k0 = Dot(a0, b0), k1 = Dot(a2, b2);
        const double h0 = Ratio(Dot(c0, b0), c0.SquareLength()), h1 = Ratio(Dot(c2, b2), c2.SquareLength());

        m_Inner[i][0] = 0.5 * (edge[0] + edge[1]) + (k1 * a0 + 2.0 * k0 * a1 + h1 * c0 + 2.0 * h0 * c1) / 3.0;
        m_Inner[next][1] = 0.5 * (edge[1] + edge[2]) + (2.0 * k1 * a1 + k0 * a2 + 2.0 * h1 * c1 + h0 * c2) / 3.0;
    }
}

// Each place is the mean of the control points, with weights of which none is negative within the triangle. The same
// mean of those of the flat patch lies on the triangle.
double BulgeOf(const KylTriangleSurf& surface) {
    if (surface.m_Status != KylTriangleSurf::Status::Usable) return 0.0;
    double square = 0.0;
    const auto compare = [&square](const GVector3& point, const GVector3& flat) {
        square = std::max(square, (point - flat).SquareLength());
    };
    for (int i = 0; i < 3; ++i) {
        const GVector3 &a = surface.m_Corner[i], &b = surface.m_Corner[NextCorner(i)],
                       &c = surface.m_Corner[PreviousCorner(i)];
        for (int k = 0; k < 3; ++k) compare(surface.m_Edge[i][k], a + 0.25 * (k + 1) * (b - a));
        for (const GVector3& inner : surface.m_Inner[i]) compare(inner, 0.25 * (2.0 * a + b + c));
    }
    return std::sqrt(square);
}

// ---- Points and derivatives ----

// add(factor, control point) for each control point but the third corner, which is null.
template <class Number, class Add>
void KylTriangleSurf::ForEachTerm(const Number (&weights)[3], Add add) const {
    for (int i = 0; i < 3; ++i) {
        const Number &a = weights[i], &b = weights[NextCorner(i)], &c = weights[PreviousCorner(i)];
        const Number aa = a * a, ab = a * b, bb = b * b;
        if (i != 2) add(aa * aa, m_Corner[i]);
        add(4.0 * (aa * ab), m_Edge[i][0]);
        add(6.0 * (ab * ab), m_Edge[i][1]);
        add(4.0 * (ab * bb), m_Edge[i][2]);
        const Number blend = 12.0 * (aa * b * c) / (b + c);
        add(blend * b, m_Inner[i][0]);
        add(blend * c, m_Inner[i][1]);
    }
}

namespace {

// The corner where the blend of the inner points has no value, or -1.
int CornerAt(const GVector3& w) {
    return std::abs(w.x + w.y) < EPSIL_DBLE   ? 2
           : std::abs(w.x + w.z) < EPSIL_DBLE ? 1
           : std::abs(w.y + w.z) < EPSIL_DBLE ? 0
                                              : -1;
}

// A number that depends on the weights a and b (c = 1 - a - b), with its first and second derivatives.
struct Jet {
    double v, a, b, aa, ab, bb;

    friend Jet operator+(const Jet& x, const Jet& y) {
        return {x.v + y.v, x.a + y.a, x.b + y.b, x.aa + y.aa, x.ab + y.ab, x.bb + y.bb};
    }
    friend Jet operator*(double s, const Jet& x) { return {s * x.v, s * x.a, s * x.b, s * x.aa, s * x.ab, s * x.bb}; }
    friend Jet operator*(const Jet& x, const Jet& y) {
        return {x.v * y.v,
                x.a * y.v + x.v * y.a,
                x.b * y.v + x.v * y.b,
                x.aa * y.v + 2.0 * x.a * y.a + x.v * y.aa,
                x.ab * y.v + x.a * y.b + x.b * y.a + x.v * y.ab,
                x.bb * y.v + 2.0 * x.b * y.b + x.v * y.bb};
    }
    friend Jet operator/(const Jet& x, const Jet& y) {
        const double r = 1.0 / y.v, a = -y.a * r, b = -y.b * r;
        return x * Jet{r,
                       r * a,
                       r * b,
                       r * (2.0 * a * a - y.aa * r),
                       r * (2.0 * a * b - y.ab * r),
                       r * (2.0 * b * b - y.bb * r)};
    }
};

}  // namespace

GVector3 KylTriangleSurf::At(const GVector3& w) const {
    if (const int corner = CornerAt(w); corner >= 0) return m_Corner[corner];
    GVector3 sum;
    ForEachTerm({w.x, w.y, w.z}, [&sum](double factor, const GVector3& point) { sum += factor * point; });
    return sum;
}

KylTriangleSurf::Derivatives KylTriangleSurf::DerivativesAt(const GVector3& w) const {
    GVector3 at = w;
    if (const int corner = CornerAt(w); corner >= 0) {
        // They depend on the way to the corner: take the one from the middle.
        at = 1e-9 * GVector3(1.0, 1.0, 1.0);
        at[std::size_t(corner)] = 1.0 - 2e-9;
    }
    Derivatives d;
    ForEachTerm<Jet>({{at.x, 1, 0, 0, 0, 0}, {at.y, 0, 1, 0, 0, 0}, {at.z, -1, -1, 0, 0, 0}},
                     [&d](const Jet& factor, const GVector3& point) {
                         d.a += factor.a * point;
                         d.b += factor.b * point;
                         d.aa += factor.aa * point;
                         d.ab += factor.ab * point;
                         d.bb += factor.bb * point;
                     });
    return d;
}

short KylTriangleSurf::GetPointSurface(double a, double b, double c, GPointDouble& out) const {
    if (m_Status != Status::Usable || !(std::abs(a + b + c - 1.0) < EPSIL_DBLE)) return 1;
    out = m_Base + At({a, b, c});
    return 0;
}

short KylTriangleSurf::GetNormalSurface(double a, double b, double c, GVector3& out) const {
    if (m_Status != Status::Usable || !(std::abs(a + b + c - 1.0) < EPSIL_DBLE)) return 1;
    const Derivatives d = DerivativesAt({a, b, c});
    out = Cross(d.a, d.b).Normalized();
    return 0;
}

}  // namespace kyl::Data::Primitive
