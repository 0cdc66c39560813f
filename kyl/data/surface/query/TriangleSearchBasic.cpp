#include "kyl/data/surface/query/TriangleSearchBasic.h"

#include <algorithm>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Primitive {

namespace {

constexpr int FirstCorner = Triangle::Location::FirstCorner;

}  // namespace

Triangle* TriangleSearchBasic::GetTriangle(const GPointDouble& p, double goodEnough, int& where, double& squareDistance,
                                           double maximumDistance, const GVector3* direction, double minimumCosine) {
    squareDistance = 1e37;
    const double limit = maximumDistance * maximumDistance;
    const GVector3 unit = direction ? direction->Normalized() : GVector3();
    Triangle* best = nullptr;
    for (Triangle* const t : m_Mesh->Triangles) {
        if (!t || !t->Vertex[0] || !t->Vertex[1] || !t->Vertex[2]) continue;
        signed char location = Triangle::Location::Nowhere;
        GVector3 normal;
        const double square = t->SquareDistPtTri(p, location, normal, squareDistance);
        if (direction) {
            if (minimumCosine != 0.0) normal.Normalize();
            if (minimumCosine > Dot(normal, unit)) continue;
        }

        const bool isAtCorner = location >= FirstCorner && location < FirstCorner + 3;
        if (best && isAtCorner && where >= FirstCorner &&
            best->Vertex[where - FirstCorner] == t->Vertex[location - FirstCorner] &&
            !HasFreeEdgeAt(*best, where - FirstCorner) && HasFreeEdgeAt(*t, location - FirstCorner)) {
            best = t;
            where = location;
            squareDistance = std::min(squareDistance, square);
            if (squareDistance == 0.0) break;
        } else if (square < squareDistance && square < limit) {
            best = t;
            where = location;
            squareDistance = square;
            if (square < goodEnough || (square == 0.0 && (!isAtCorner || HasFreeEdgeAt(*t, location - FirstCorner))))
                break;
        }
    }
    return best;
}

}  // namespace kyl::Data::Primitive
