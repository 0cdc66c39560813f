// The transform that brings points onto their partners, or whole clouds, meshes and polylines onto each other.
#pragma once

#include <vector>

#include "kyl/math/Matrix3x4.h"
#include "kyl/math/XYZ_Constraint.h"

namespace kyl::Collection {
template <class T>
class TableSimpleOf;
}
namespace kyl::Data {
class GComp;
}

namespace kyl::Algo::Approximation {

class MatrixFit {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Matrix3x4 = Math::Algebra::Matrix3x4;
    using PointTable = Collection::TableSimpleOf<GPointDouble>;
    using ComponentTable = Collection::TableSimpleOf<Data::GComp>;
    using MatrixTable = Collection::TableSimpleOf<Matrix3x4>;

    enum Mode : int {
        Rigid = 0,
        Similar = 1,  // also scales, by how much more the targets spread than the sources
        Linear = 2,   // any linear map, with its columns brought to length 1; rigid when the sources lie in a plane
    };
    enum Freedom : unsigned { MoveX = 1, MoveY = 2, MoveZ = 4, TurnX = 8, TurnY = 16, TurnZ = 32, AllFreedoms = 63 };

    // ---- Pairs: source i onto target i, as well as can be. All return 0, or 1 and the identity when the lists are
    // empty, differ in size, or hold a point that isn't finite. By least squares. Without all freedoms it turns only
    // about a centre that is given: about a single free axis, or else freely. It then moves along iAxis if that isn't
    // null. Points that tell no rotation give a translation.
    static int InitBestAlign(Matrix3x4& oMatrix, const std::vector<GPointDouble>& iTargetPoints,
                             const std::vector<GPointDouble>& iSourcePoints, int iMode, unsigned iFreedoms,
                             const GPointDouble* iCentre, const GVector3* iAxis);
    static int InitBestAlign(Matrix3x4& oMatrix, const PointTable& iTargetPoints, const PointTable& iSourcePoints,
                             int iMode, unsigned iFreedoms, const GPointDouble* iCentre, const GVector3* iAxis);
    // About the centre: one centroid towards the other, and then about that direction by the mean twist of the pairs.
    static int InitBestRotate(Matrix3x4& oMatrix, const PointTable& iTargetPoints, const PointTable& iSourcePoints,
                              const GPointDouble& iCentre);
    static int InitBestTranslate(Matrix3x4& oMatrix, const PointTable& iTargetPoints, const PointTable& iSourcePoints);

    // ---- Reference point systems (InitRPSAlign.cpp)
    struct RPSResult {
        enum : int {
            Aligned = 0,
            InvalidInput = 1,  // no point, one that isn't finite, or tables of different sizes; gives the identity
            Remeasured = 2,    // and aligned
        };
    };
    // The rigid motion that brings the measured points onto the nominal ones, in the coordinates that are constrained;
    // in the others they slide. As well as can be: whether the constraints are met isn't told. iClouds is null, or has
    // an entry for each point. Where that is a cloud, the measured point is replaced by the cloud's point nearest to
    // the nominal one, among those within the search distance of the first measurement; 0 replaces none. Gives an
    // RPSResult.
    static int InitRPSAlign(Matrix3x4& oMatrix, const PointTable& iNominalPoints, PointTable& ioMeasuredPoints,
                            const Collection::TableSimpleOf<Math::Algebra::XYZ_Constraint>& iConstraints,
                            const ComponentTable* iClouds, double iSearchDistance);

    // ---- Components, roughly and from anywhere (kyl/algo/registration/BestFitInertia.cpp)
    struct InertiaResult {
        enum : short {
            Done = 0,
            InvalidInput = 1,  // no cloud or mesh, or an empty one
            NoFrame = 2,       // a point isn't finite
            Exception = 3,     // or a stop was requested
        };
    };
    // A start for BestFitCompute, found by the boxes and the principal axes: so both must show about the same part of a
    // shape, and that must have axes. The best of the poses tried, however poor: details don't count, so plates and
    // wheels often come out turned over or around. oMatrix is written only when Done.
    static short BestFitInertia(Matrix3x4& oMatrix, const Data::GComp& iReference, const Data::GComp& iMoving,
                                Thermometer* iProgress);
    struct Details {
        // What takes the centre, or with null the centroid, to the origin, and the principal axes onto x, y and z. 0; 1
        // without a point, or with one that isn't finite: then nothing is written.
        static int InertiaFrameOfCloud(const GCloud& iCloud, Matrix3x4& oFrame, const GPointDouble* iCentre,
                                       Thermometer* iProgress);
    };

    // ---- Components, by iterated closest points (kyl/algo/registration/BestFitCompute.cpp)
    // Registration::BestFit is the same with handles and values, and its header tells what the arguments mean.
    struct BestFitMode {
        enum : int {
            EachOnFirst = 0,  // so does any number that isn't named here
            AllTogether = 1,
            EachOnFirstWithScale = 2,
        };
    };
    struct BestFitPrecision {  // the mean distance of pairs that is good enough
        enum : int {
            Coarse = 0,  // 10,000 times the absolute accuracy
            Medium = 1,  // 100 times
            Fine = 2,    // the accuracy itself
        };
    };
    struct BestFitOption {  // added up
        enum : unsigned { IgnoreOrientation = 1, MaxDeviation = 2 };
    };
    struct BestFitResult {
        enum : int {
            Done = 0,
            Exception = 1,     // the placements are as they were
            InvalidInput = 2,  // nothing has changed
            NoPair = 3,        // for one of the components; the others are registered
        };
    };
    // Gives a BestFitResult, and lets critical exceptions pass, such as that of a requested stop. ioMatrices holds the
    // placement of each component; when it is empty it gets new ones, which the caller frees with FreeAllAndClear. For
    // n components oStatistics is null, or has room for n root mean squares and then n means of the pairs' distances;
    // with MaxDeviation also for n greatest distances and then their n indices. Either all components are prepared (see
    // BestFitPreparation.h), and then iMaxDistance is taken as it is, or none; they are left as they came.
    static int BestFitCompute(const ComponentTable& iComponents, MatrixTable& ioMatrices, double iMaxDistance,
                              double iOffset, int iMode, int iPrecision, Thermometer* iThermometer, unsigned iOptions,
                              double* oStatistics, unsigned iFreedoms, const GPointDouble* iCentre,
                              const GVector3* iAxis);
    // Registration::InitTransformsAndScale, whatever the mode, and Registration::ReleaseComponents.
    static int BestFitInitInternal(const ComponentTable& iComponents, MatrixTable& ioMatrices, double& oScale,
                                   int iMode, Thermometer* iThermometer);
    static int BestFitEndInternal(const ComponentTable& iComponents);
};

}  // namespace kyl::Algo::Approximation
