// Lines are extracted by walking short cylinders of points along them. These are the records of that walk.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/algo/extraction/line/PickedPoints.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/solver/CovarianceAccumulator.h"

namespace kyl::Algo::Extraction {

// The moments of a set of points: other sets are added and removed without a look at their points.
struct CylinderSelectionStatistics {
    // The origin is best near the points; without one it is that of the world.
    explicit CylinderSelectionStatistics(const std::optional<GPointDouble>& fixedCenter = {},
                                         const std::optional<GVector3>& origin = {});

    void AddPoints(const PointCloud& cloud);
    void AddPoints(const PickedPoints& points);
    CylinderSelectionStatistics& operator+=(const CylinderSelectionStatistics& other);  // of any origin
    CylinderSelectionStatistics& operator-=(const CylinderSelectionStatistics& other);
    void Reset();  // no points; the fixed centre and the origin stay

    double Count() const { return Moments.TotalWeight; }
    GVector3 Origin() const { return GVector3(Moments.Reference); }
    GPointDouble GetCenter() const;          // the fixed one, or the mean; the origin without either
    Matrix3x3 Scatter() const;               // the products of the offsets from that centre, summed up
    GVector3 GetPrincipalDirection() const;  // of length 1; null when the points don't tell one
    double GetWidth() const;                 // twice the standard deviation across it, where that is widest

    CovarianceAccumulator Moments;
    std::optional<GPointDouble> FixedCenter;
};

enum class CylinderSelectionStatus : std::uint32_t {
    Accepted = 0,
    NotComputed = 1,
    Rejected = 2,  // its points are too few, or bunched at one end
    Empty = 3,
};

struct CylinderSelection {
    PickedPoints Points;
    GPointDouble Center;  // of the cylinder
    CylinderSelectionStatus Status = CylinderSelectionStatus::NotComputed;
    CylinderSelectionStatistics Statistics;
};

// The cylinder beyond one end of a growing segment.
struct CylinderSelectionWalker : CylinderSelection {
    PickedPoints PreviousPoints;  // the last ones that went into the segment there
};

}  // namespace kyl::Algo::Extraction
