// Vertices alone don't tell a round surface. Any five lie on a cylinder, so does the rim of a flat disc, and both rims
// of a bore lie on a sphere. The triangles between them tell: on the true surface they face its axis or its centre, or
// all face away from it.
#pragma once

#include <cmath>

#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Extraction {

inline GVector3 SpokeTo(const GPointDouble& p, const Data::Feature::FSphere& sphere) { return p - sphere.Center; }
inline GVector3 SpokeTo(const GPointDouble& p, const Data::Feature::FCylinder& cylinder) {
    return p - cylinder.Center - Dot(p - cylinder.Center, cylinder.Normal) * cylinder.Normal;
}

// By the mean cosine between the normals of the triangles and the spokes to their corners. Triangles count by their
// areas, so slivers don't.
template <class Triangles, class Round>
bool FaceAlongSpokes(const Triangles& triangles, const Round& shape) {
    constexpr double LeastCosine = 0.85;  // a hexagonal prism still passes
    double alongSpokes = 0.0, weights = 0.0;
    for (const Triangle* const t : triangles) {
        const GVector3 normal = t->GetNormal(0);
        for (int i = 0; i < 3; ++i) alongSpokes += Dot(normal, SpokeTo(t->Corner(i), shape).Normalized());
        weights += 3.0 * normal.Length();
    }
    return std::abs(alongSpokes) > LeastCosine * weights;
}

// False when all normals are square to one direction, as on a wall that was drawn out of a profile.
template <class Triangles>
bool BendBothWays(const Triangles& triangles) {
    constexpr double LeastShare = 1e-4;  // of the squares: one way the normals turn a hundredth as far as the other
    GVector3 x, y, z;                    // the rows of their second moments
    for (const Triangle* const t : triangles) {
        const GVector3 normal = t->GetNormal(0), unit = normal.Normalized();
        x += unit.x * normal, y += unit.y * normal, z += unit.z * normal;
    }
    // With eigenvalues a >= b >= c, the trace is about a, the minors add up to about ab, and the determinant is abc.
    const double trace = x.x + y.y + z.z, minors = Cross(y, z).x + Cross(z, x).y + Cross(x, y).z;
    return Dot(x, Cross(y, z)) * trace > LeastShare * minors * minors;
}

template <class Triangles>
bool LieAlong(const Triangles& triangles, const Data::Feature::FCylinder& cylinder) {
    return FaceAlongSpokes(triangles, cylinder);
}
template <class Triangles>
bool LieAlong(const Triangles& triangles, const Data::Feature::FSphere& sphere) {
    return FaceAlongSpokes(triangles, sphere) && BendBothWays(triangles);
}

}  // namespace kyl::Algo::Extraction
