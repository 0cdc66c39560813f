// Vertices alone don't tell a round surface. Any five lie on a cylinder, so does the rim of a flat disc, and both rims
// of a bore lie on a sphere. The triangles between them tell: on the true surface they face its axis or its centre, or
// all face away from it.
#pragma once

#include <cmath>

#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/Fwd.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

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

// False when all normals stand at one angle to some axis, as on a cylinder or a cone: their tips then lie in a plane.
template <class Triangles>
bool BendBothWays(const Triangles& triangles) {
    constexpr double LeastShare = 0.01;  // of the product of the other two spreads; on a cap, however flat, a third
    CovarianceAccumulator normals;
    for (const Triangle* const t : triangles) normals.AddOffset(t->GetNormal(1), t->GetArea());
    const auto [most, middle, least] =
        Math::Algebra::ComputeSymmetricEigenValues(SymmetricMatrixOf(normals.GetScatterMatrix()));
    return least * normals.TotalWeight > LeastShare * most * middle;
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
