// The transform that brings points onto their partners: source i onto target i, as well as can be.
//
// All return 0, or 1 and the identity when the lists are empty, differ in size, or hold a point that isn't finite.
#pragma once

#include <vector>

#include "kyl/math/Matrix3x4.h"

namespace kyl::Collection {
template <class T>
class TableSimpleOf;
}

namespace kyl::Algo::Approximation {

class MatrixFit {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Matrix3x4 = Math::Algebra::Matrix3x4;
    using PointTable = Collection::TableSimpleOf<GPointDouble>;

    enum Mode : int {
        Rigid = 0,
        Similar = 1,  // also scales, by how much more the targets spread than the sources
        Linear = 2,   // any linear map, with its columns brought to length 1; rigid when the sources lie in a plane
    };
    enum Freedom : unsigned { MoveX = 1, MoveY = 2, MoveZ = 4, TurnX = 8, TurnY = 16, TurnZ = 32, AllFreedoms = 63 };

    // By least squares. Without all freedoms it turns only about a centre that is given: about a single free axis, or
    // else freely. It then moves along iAxis if that isn't null. Points that tell no rotation give a translation.
    static int InitBestAlign(Matrix3x4& oMatrix, const std::vector<GPointDouble>& iTargetPoints,
                             const std::vector<GPointDouble>& iSourcePoints, int iMode, unsigned iFreedoms,
                             const GPointDouble* iCentre, const GVector3* iAxis);
    static int InitBestAlign(Matrix3x4& oMatrix, const PointTable& iTargetPoints, const PointTable& iSourcePoints,
                             int iMode, unsigned iFreedoms, const GPointDouble* iCentre, const GVector3* iAxis);
    // About the centre: one centroid towards the other, and then about that direction by the mean twist of the pairs.
    static int InitBestRotate(Matrix3x4& oMatrix, const PointTable& iTargetPoints, const PointTable& iSourcePoints,
                              const GPointDouble& iCentre);
    static int InitBestTranslate(Matrix3x4& oMatrix, const PointTable& iTargetPoints, const PointTable& iSourcePoints);
};

}  // namespace kyl::Algo::Approximation
