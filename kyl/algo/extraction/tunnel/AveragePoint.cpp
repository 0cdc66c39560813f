// A voxel grid filter in the plane of radius and angle. Only cells that hold points exist, each with a running mean.
#include "kyl/algo/extraction/tunnel/AveragePoint.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
namespace {

using std::numbers::pi;

constexpr double LeastGroupShare = 0.05;  // of the points that a section expects; fewer are noise

// Rounds down to a count, from 0 on. Those of far strays wrap round.
std::uint32_t ToCount(double value) { return value > 0.0 ? std::uint32_t(std::int64_t(std::min(value, 1e18))) : 0; }

}  // namespace

// Keeps the mean without a sum: a mean of 4 from two points and a third of 7 give (4 * 2 + 7) / 3
// = 5. Add all points before finalising, since a median overwrites the mean that the next step
// would build on.
void AveragePoint::AddPoint(GPointDouble point, double projectedDistance) {
    const double n = m_Counter++;
    m_Point = (m_Point * n + point) * (1.0 / (n + 1.0));
    m_ProjectedDistance = (m_ProjectedDistance * n + projectedDistance) / (n + 1.0);
    if (m_ComputationMethod == AveragePoint_ComputationMethod::Median) {
        m_AssociatedPoints.push_back({point, projectedDistance});
    }
}

// The getters come here only while nothing is computed: a median has dropped its points after the
// first call, so a second one returns false.
bool AveragePoint::Finalize() {
    m_Computed = m_ComputationMethod == AveragePoint_ComputationMethod::Median ? ComputeMedianPoint() : m_Counter > 0;
    return m_Computed;
}

bool AveragePoint::ComputeMedianPoint() {
    if (m_AssociatedPoints.empty()) return false;
    // Measured from the mean, which m_Point still holds; it may be overwritten only after this
    // search. Of equally near points the first added wins.
    const AssociatedPoint nearest = std::ranges::min(
        m_AssociatedPoints, {}, [&](const AssociatedPoint& p) { return (p.Point - m_Point).SquareLength(); });
    m_Point = nearest.Point;
    // Taken from the same point, so that position and distance along the axis belong to one
    // measurement.
    m_ProjectedDistance = nearest.ProjectedDistance;
    m_AssociatedPoints.clear();
    return true;
}

const GPointDouble& AveragePoint::GetPoint() {
    if (!m_Computed) Finalize();
    return m_Point;
}

double AveragePoint::GetProjectedDistance() {
    if (!m_Computed) Finalize();
    return m_ProjectedDistance;
}

// The slice must not be null. The absolute threshold reads a member that is declared, and so
// initialised, before it: 200 points per section give 10.
AveragePointParameters::AveragePointParameters(const ExtractSliceParameters* slice, double distanceBetweenAveragePoints,
                                               double groupingDistance, double closeTolerance)
    : DistanceBetweenAveragePoints(distanceBetweenAveragePoints),
      GroupingDistance(groupingDistance),
      CloseTolerance(closeTolerance),
      RelativeGroupThreshold(slice->RelativeGroupThreshold),
      NbPointsPerAngularSection(slice->NbPointsPerAngularSection),
      AbsoluteGroupThreshold(NbPointsPerAngularSection * LeastGroupShare),
      SelectionMode(slice->ChainSelection ? Selection::Chained : Selection::Plain) {}

// The circle is about the mean, so it isn't the smallest: members at 0, 0 and 3 on a line give
// centre 1 and radius 2, plus the margin. Members not yet finalised become so here.
void AveragePointGroup::ComputeBoundingCircle(double margin) {
    assert(!Points.empty());
    Center = {};
    for (AveragePoint* const point : Points) Center += point->GetPoint();
    Center /= double(Points.size());
    double farthest = 0.0;
    for (AveragePoint* const point : Points) farthest = std::max(farthest, (point->GetPoint() - Center).SquareLength());
    Radius = std::sqrt(farthest) + margin;
}

// The angle is shifted by pi to start from 0. With 10 cells per unit and a stride of 64, (2.05, 0)
// is in band 20 at place 31, which makes 20 * 64 + 31 = 1311.
std::uint32_t PolarCellKey(const GPointDouble& polar, double cellsPerUnit, std::uint32_t stride) {
    return ToCount(polar.x * cellsPerUnit) * stride + ToCount((polar.y + pi) * cellsPerUnit);
}

// Must exceed the highest place in a band, or the end of one band would share numbers with the
// start of the next. A full turn at 10 cells per unit is 62.8, so places go up to 62 and the
// stride is 64.
std::uint32_t PolarStride(double angularRange, double cellsPerUnit) {
    return ToCount(angularRange * cellsPerUnit + 0.5) + 1;
}

// The stride is computed from the inverse distance, so that member has to stay declared first. The
// distance must not be 0.
AveragePointGridComputation::AveragePointGridComputation(bool needToConvertToPolarCoordinates,
                                                         double distanceBetweenAveragePoints,
                                                         const Matrix3x4& matrixWorld2Local,
                                                         AveragePoint_ComputationMethod method)
    : m_InverseDistanceBetweenAveragePoints(1.0 / distanceBetweenAveragePoints),
      m_NumberOfRows(PolarStride(2.0 * pi, m_InverseDistanceBetweenAveragePoints)),
      m_NeedToConvertToPolarCoordinates(needToConvertToPolarCoordinates),
      m_MatrixWorld2Local(matrixWorld2Local),
      m_ComputationMethod(method) {}

void AveragePointGridComputation::AddPointInGrid(const GPointDouble& point) {
    if (!point.IsValid()) return;
    GPointDouble polar = point;
    double projectedDistance = 0.0;
    if (m_NeedToConvertToPolarCoordinates) {
        const GPointDouble local = m_MatrixWorld2Local * point;
        // The local point (3, 7, 4) has radius 5, angle atan2(4, 3) = 0.927 and projected distance
        // 7.
        polar = {std::sqrt(local.x * local.x + local.z * local.z), std::atan2(local.z, local.x), 0.0};
        projectedDistance = local.y;
    }
    const std::uint32_t key = PolarCellKey(polar, m_InverseDistanceBetweenAveragePoints, m_NumberOfRows);
    // The pointer is tested too, since 0 is a valid key and also the initial id. It stays good
    // while cells are added, because a map doesn't move its elements.
    if (!m_LastAddedAveragePoint || key != m_LastAddedAveragePointId) {
        m_LastAddedAveragePoint = &m_PointGrid.try_emplace(key, m_ComputationMethod).first->second;
        m_LastAddedAveragePointId = key;
    }
    m_LastAddedAveragePoint->AddPoint(polar, projectedDistance);
}

// Call it before reading the cells through GetPointGrid: they are constant there, and the constant
// getters would give a median's cell its plain mean.
void AveragePointGridComputation::ComputeAveragePoints() {
    for (auto& [key, point] : m_PointGrid) point.Finalize();
}

void AveragePointGridComputation::CleanUp() {
    m_PointGrid.clear();
    // It pointed into the cleared map; left as it was, the next point with the same key would be
    // added to a destroyed cell.
    m_LastAddedAveragePoint = nullptr;
    m_LastAddedAveragePointId = 0;
}

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
