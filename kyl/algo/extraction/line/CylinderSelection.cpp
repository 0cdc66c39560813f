/*
 * Keeps a set of points only as sums of moments about one reference point, and works out centre,
 * scatter, main direction and width from these sums when they are asked for.
 */
#include "kyl/algo/extraction/line/CylinderSelection.h"

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Extraction {

CylinderSelectionStatistics::CylinderSelectionStatistics(const std::optional<GPointDouble>& fixedCenter,
                                                         const std::optional<GVector3>& origin)
    : FixedCenter(fixedCenter) {
    Moments.Reference = GPointDouble(origin.value_or(GVector3()));
}

void CylinderSelectionStatistics::AddPoints(const PointCloud& cloud) {
    for (const GPointDouble& p : cloud) Moments.Add(p, 1.0);
}

void CylinderSelectionStatistics::AddPoints(const PickedPoints& points) {
    for (const PickedPoint& p : points) Moments.Add(p.Place, 1.0);
}

CylinderSelectionStatistics& CylinderSelectionStatistics::operator+=(const CylinderSelectionStatistics& other) {
    // Sums taken about different references can't be added, so the other's are moved to this
    // reference first.
    Moments += other.Moments.About(Moments.Reference);
    return *this;
}

CylinderSelectionStatistics& CylinderSelectionStatistics::operator-=(const CylinderSelectionStatistics& other) {
    Moments -= other.Moments.About(Moments.Reference);
    return *this;
}

void CylinderSelectionStatistics::Reset() { *this = CylinderSelectionStatistics(FixedCenter, Origin()); }

GPointDouble CylinderSelectionStatistics::GetCenter() const {
    return FixedCenter ? *FixedCenter : Count() > 0.0 ? Moments.GetCentroid() : Moments.Reference;
}

Matrix3x3 CylinderSelectionStatistics::Scatter() const {
    if (Count() <= 0.0) return Matrix3x3(nullptr);
    // About a fixed centre, the scatter also holds how far the mean lies from it; else it is taken
    // about the mean.
    return SymmetricMatrixOf(FixedCenter ? Moments.About(*FixedCenter).SecondMoments : Moments.GetScatterMatrix());
}

GVector3 CylinderSelectionStatistics::GetPrincipalDirection() const { return DirectionOfMostSpread(Scatter()); }

double CylinderSelectionStatistics::GetWidth() const {
    // The middle one of the three values is the wider spread across the line: if it is 0.04 for
    // 100 points, the width is 2 * sqrt(0.0004) = 0.04.
    const double across = ComputeSymmetricEigenValues(Scatter())[1];
    return Count() >= 1.0 && across > 0.0 ? 2.0 * std::sqrt(across / Count()) : 0.0;
}

}  // namespace kyl::Algo::Extraction
