// Where a point falls on triangles: the searches of TriangleSearch and Triangle as the library itself calls them.
//
//     if (const auto [t, where, square] = NearestTriangleTo(search, p, reach); t) ...
#pragma once

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleSearch.h"

namespace kyl::Data::Primitive {

struct NearTriangle {
    Triangle* Found = nullptr;
    int Where = Triangle::Location::Inside;  // of the nearest point, see Triangle.h
    double SquareDistance = 0.0;
};

inline NearTriangle NearestTriangleTo(TriangleSearch& search, const Math::Algebra::GPointDouble& p, double reach) {
    NearTriangle near;
    constexpr double GoodEnough = 0.0, AnyCosine = -2.0;
    near.Found = search.GetTriangle(p, GoodEnough, near.Where, near.SquareDistance, reach, nullptr, AnyCosine);
    return near;
}

// On the line of an edge, however short that is.
inline Math::Algebra::GPointDouble FootOnEdge(const Triangle& t, int edge, const Math::Algebra::GPointDouble& p) {
    const Math::Algebra::GPointDouble& start = t.Corner(edge);
    const Math::Algebra::GVector3 along = t.Corner(NextCorner(edge)) - start;
    const double square = along.SquareLength();
    return square > 0.0 ? start + Dot(p - start, along) / square * along : start;
}

// The nearest point of the smooth patch within the triangle: 0, or see Triangle::ProjPtTriSurf.
inline int ProjectOnPatch(const Triangle& t, const Math::Algebra::GPointDouble& p, double leastCosine,
                          Math::Algebra::GPointDouble& foot) {
    return t.ProjPtTriSurf(p, leastCosine, foot, nullptr, nullptr, /*inside=*/true);
}

}  // namespace kyl::Data::Primitive
