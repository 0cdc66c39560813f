// Alignment to a reference point system, such as the 3-2-1 scheme of a fixture, by alternating projections: each target
// takes the free coordinates of its moved point, the points are fitted to the targets, and so on until nothing gains.
#include <algorithm>
#include <cmath>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Approximation {

using Constraints = Collection::TableSimpleOf<Math::Algebra::XYZ_Constraint>;
using Points = std::vector<GPointDouble>;

namespace {

constexpr int MostRemeasurements = 50, MostPasses = 300;  // end alignments that creep on
constexpr double StalledShare = 0.95;                     // of the deviation that a pass leaves

Matrix3x4 Slide(Matrix3x4 matrix, const MatrixFit::PointTable& nominal, const MatrixFit::PointTable& measured,
                const Constraints& constraints, double accuracy) {
    Points targets(nominal.size()), moved(nominal.size());
    double previous = 0.0;
    for (int pass = 0; pass < MostPasses; ++pass) {
        double deviation = 0.0;
        for (std::size_t i = 0; i < nominal.size(); ++i) {
            targets[i] = moved[i] = matrix * *measured[i];
            for (std::size_t axis = 0; axis < 3; ++axis)
                if ((*constraints[i])[axis]) targets[i][axis] = (*nominal[i])[axis];
            deviation = std::max(deviation, (targets[i] - moved[i]).MaxAbs());
        }
        const bool isStalled = pass > 0 && deviation > previous - accuracy && deviation > StalledShare * previous;
        if (deviation < accuracy || isStalled) break;
        previous = deviation;

        Matrix3x4 step;
        MatrixFit::InitBestAlign(step, targets, moved, MatrixFit::Rigid, MatrixFit::AllFreedoms, nullptr, nullptr);
        matrix = step * matrix;
    }
    return matrix;
}

// True when a point was replaced.
bool Remeasure(const Matrix3x4& matrix, const MatrixFit::PointTable& nominal, MatrixFit::PointTable& measured,
               const Points& firstMeasured, const MatrixFit::ComponentTable& clouds, double reach, double accuracy) {
    const Matrix3x4 back = matrix.Inverse();
    bool isChanged = false;
    for (std::size_t i = 0; i < nominal.size(); ++i) {
        const auto* const cloud = dynamic_cast<const GCloud*>(clouds[i]);
        GPointDouble found;
        if (!cloud || cloud->GetClosestPoint(back * *nominal[i], found, &firstMeasured[i], reach, nullptr) != 0)
            continue;
        if (found.IsEqual(*measured[i], accuracy)) continue;
        *measured[i] = found;
        isChanged = true;
    }
    return isChanged;
}

}  // namespace

int MatrixFit::InitRPSAlign(Matrix3x4& oMatrix, const PointTable& iNominalPoints, PointTable& ioMeasuredPoints,
                            const Constraints& iConstraints, const ComponentTable* iClouds, double iSearchDistance) {
    oMatrix.InitIdentity();
    const std::size_t n = iNominalPoints.size();
    if (iConstraints.size() != n || (iClouds && iClouds->size() != n) ||
        InitBestAlign(oMatrix, iNominalPoints, ioMeasuredPoints, Rigid, AllFreedoms, nullptr, nullptr) != 0) {
        return RPSResult::InvalidInput;
    }
    Data::Primitive::GBBox box;
    for (const GPointDouble* const p : iNominalPoints) box.Update(*p);
    const double accuracy = Math::Utility::AccuracyWithin(box.GetMaxDimension(), box.GetCenter());
    Points firstMeasured;
    for (const GPointDouble* const p : ioMeasuredPoints) firstMeasured.push_back(*p);

    oMatrix = Slide(oMatrix, iNominalPoints, ioMeasuredPoints, iConstraints, accuracy);
    const double reach = std::abs(iSearchDistance);
    if (!iClouds || !(reach > 0.0)) return RPSResult::Aligned;

    int rounds = 0;
    for (; rounds < MostRemeasurements &&
           Remeasure(oMatrix, iNominalPoints, ioMeasuredPoints, firstMeasured, *iClouds, reach, accuracy);
         ++rounds)
        oMatrix = Slide(oMatrix, iNominalPoints, ioMeasuredPoints, iConstraints, accuracy);
    return rounds > 0 ? RPSResult::Remeasured : RPSResult::Aligned;
}

}  // namespace kyl::Algo::Approximation
