// The many noisy points of a slice, reduced to one for each cell of a polar grid.
//
// A slice's frame has y along the tunnel's axis. A polar point is (radius, angle, 0), with the angle atan2(z, x) in
// radians; y travels beside it as the projected distance. Radius and angle are measured with one ruler: a cell is as
// many length units deep as it is radians wide.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "kyl/algo/extraction/tunnel/ExtractSliceParameters.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

class AveragePoint {
public:
    explicit AveragePoint(AveragePoint_ComputationMethod method) : m_ComputationMethod(method) {}

    void AddPoint(GPointDouble point, double projectedDistance);
    // A median becomes the recorded point nearest to the mean, and forgets all others. False without a point to take.
    bool Finalize();
    void TranslateComputedPoint(const GVector3& shift) { m_Point += shift; }

    // These two finalise when that hasn't been done; the constant ones don't.
    const GPointDouble& GetPoint();
    double GetProjectedDistance();
    const GPointDouble& GetPoint() const { return m_Point; }
    double GetProjectedDistance() const { return m_ProjectedDistance; }

    AveragePoint_ComputationMethod GetComputationMethod() const { return m_ComputationMethod; }
    std::uint32_t GetCounter() const { return m_Counter; }  // of the points added
    bool IsComputed() const { return m_Computed; }
    std::uint64_t GetNbAssociatedPoints() const { return m_AssociatedPoints.size(); }

protected:
    bool ComputeMedianPoint();

private:
    struct AssociatedPoint {
        GPointDouble Point;
        double ProjectedDistance;
    };

    AveragePoint_ComputationMethod m_ComputationMethod;
    bool m_Computed = false;
    GPointDouble m_Point;
    double m_ProjectedDistance = 0.0;
    std::uint32_t m_Counter = 0;
    std::vector<AssociatedPoint> m_AssociatedPoints;  // for a median
};

// What a slice shares with all its AveragePoints.
struct AveragePointParameters {
    struct Selection {
        enum : std::uint32_t {
            Chained = 0,  // next to the last selection; else where the last ones lead, at its radius, or the farthest
            Plain = 1,    // next to the last selection; else the farthest
        };
    };
    struct Extrapolation {
        enum : std::uint32_t { Linear = 0, None = 1 };
    };
    struct PointInGroup {  // with any other value, the first member stands for a group
        enum : std::uint32_t { Farthest = 0, Nearest = 1, WeightedMean = 2 };
    };

    AveragePointParameters() = default;  // to be filled field by field
    AveragePointParameters(const ExtractSliceParameters* slice, double distanceBetweenAveragePoints,
                           double groupingDistance, double closeTolerance);

    double DistanceBetweenAveragePoints = 0.0;  // the side of the cells that are averaged
    double GroupingDistance = 0.0;              // the side of the cells that make a group where they touch
    double CloseTolerance = 0.0;                // see AveragePoints::IsCloseTo
    double RelativeGroupThreshold = 0.0;        // see AveragePoints::RemoveNotEnoughRepresentedGroup
    double NbPointsPerAngularSection = 0.0;
    double AbsoluteGroupThreshold = 0.0;
    std::uint32_t SelectionMode = Selection::Plain;
    std::uint32_t ExtrapolationDepth = 10;  // in sections
    std::uint32_t ExtrapolationMethod = Extrapolation::Linear;
    std::uint32_t PointInGroupMethod = PointInGroup::Farthest;
    double ExtrapolationScale = 10.0;  // from this distance on, the corridor of an extrapolation widens
    bool UsePointInGroup = true;       // else the point that led to a group stands for it
};

// Average points that hang together.
struct AveragePointGroup {
    AveragePointGroup() = default;
    explicit AveragePointGroup(AveragePoint* point) : Points{point} {}

    void ComputeBoundingCircle(double margin);  // about the mean of the members, of which there is at least one

    std::vector<AveragePoint*> Points;  // borrowed
    std::uint32_t NbPointsInGroup = 0;  // that the members stand for
    GPointDouble Center;
    double Radius = 0.0;
};

// The number of a polar point's cell: band by band outwards, "stride" to a band, and in each by rising angle.
std::uint32_t PolarCellKey(const GPointDouble& polar, double cellsPerUnit, std::uint32_t stride);
std::uint32_t PolarStride(double angularRange, double cellsPerUnit);  // that has room for such angles

class AveragePointGridComputation {
public:
    // The matrix must outlive the grid. Without a conversion the points come as polar ones.
    AveragePointGridComputation(bool needToConvertToPolarCoordinates, double distanceBetweenAveragePoints,
                                const Matrix3x4& matrixWorld2Local, AveragePoint_ComputationMethod method);
    AveragePointGridComputation(const AveragePointGridComputation&) = delete;
    AveragePointGridComputation& operator=(const AveragePointGridComputation&) = delete;

    void AddPointInGrid(const GPointDouble& point);  // unless it isn't finite
    void ComputeAveragePoints();                     // finalises all
    void CleanUp();

    const std::map<std::uint32_t, AveragePoint>& GetPointGrid() const { return m_PointGrid; }  // by PolarCellKey
    std::uint32_t GetNumberOfRows() const { return m_NumberOfRows; }                           // the stride
    double GetInverseDistanceBetweenAveragePoints() const { return m_InverseDistanceBetweenAveragePoints; }
    const AveragePoint* GetLastAddedAveragePoint() const { return m_LastAddedAveragePoint; }
    std::uint32_t GetLastAddedAveragePointId() const { return m_LastAddedAveragePointId; }
    bool NeedToConvertToPolarCoordinates() const { return m_NeedToConvertToPolarCoordinates; }
    const Matrix3x4& GetMatrixWorld2Local() const { return m_MatrixWorld2Local; }
    AveragePoint_ComputationMethod GetComputationMethod() const { return m_ComputationMethod; }

private:
    double m_InverseDistanceBetweenAveragePoints;
    std::uint32_t m_NumberOfRows;
    std::map<std::uint32_t, AveragePoint> m_PointGrid;
    AveragePoint* m_LastAddedAveragePoint = nullptr;  // the next point mostly falls into the same cell
    std::uint32_t m_LastAddedAveragePointId = 0;
    bool m_NeedToConvertToPolarCoordinates;
    const Matrix3x4& m_MatrixWorld2Local;
    AveragePoint_ComputationMethod m_ComputationMethod;
};

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
