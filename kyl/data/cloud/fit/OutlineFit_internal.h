// What the fits of polygons, rectangles and round slots share. For their sources only.
#pragma once

#include <functional>

#include "kyl/data/cloud/fit/Fitting_internal.h"
#include "kyl/data/cloud/fit/GeneralSlotShared.h"

namespace kyl::Data::Cloud::Fit {

using Algo::Approximation::GeneralSlotShared::GeneralSlotData;

// GCloud::BestRectangleForce, taken apart.
struct Forced {
    explicit Forced(unsigned flags);
    bool HasNormal() const { return Normal || Plane || BestPlane; }

    bool Normal, Plane, Direction, Length, Width, Square, BestPlane, Center;
};
// 0, or the answer of a fit to values that it can't keep.
int CheckForced(const Forced& forced, const GeneralSlotData& given);

// Whether the points, seen along the normal, lie on a line, and no closer to an outline than to that. The squares are
// those of their distances from the outline. Any size would do then.
bool LieOnOneLine(const Points& points, const GVector3& normal, double squares);

// Whether a size that isn't forced is far larger than the cloud: no point then tells where the shape ends.
bool HasNoEnd(const GeneralSlotData& shape, const Forced& forced, const GCloud& cloud);

// Moves the outermost points along each direction (of length 1) in to the next ones, so that strays tell no extent.
Points PulledIn(Points points, const std::vector<GVector3>& directions);

// A size that is kept reaches past the points where one of its ends has none. Then the shape is better moved until its
// other end is at theirs. The length is that from tip to tip, and the squares those of the distances from a shape.
GeneralSlotData WithAnEndAtPoints(const GeneralSlotData& shape, double length, const Points& points,
                                  const std::function<double(const GeneralSlotData&)>& squaresOf);

// The caller's variables for a shape.
struct ShapeArguments {
    GPointDouble& Centre;
    GVector3 &Normal, &Direction;
    double &Length, &Width;

    GeneralSlotData Get() const { return {Centre, Normal, Direction, Length, Width}; }
    void Set(const GeneralSlotData& shape) const {
        Centre = shape.center, Normal = shape.axis, Direction = shape.direction, Length = shape.length,
        Width = shape.width;
    }
};

enum class OutlineKind {
    Rectangle,  // distances are measured in space
    RoundSlot,  // and here in its plane
};

// Where points meet the outline of a rectangle or a round slot.
class Outline {
public:
    // In the frame of the shape, with x along its direction.
    struct Contact {
        GVector3 Point;
        GVector3 Outwards;  // from the nearest side or end; of length 1
        double Past;        // how far the point lies beyond that
        double Square;      // of its distance from the outline
        bool IsOnEnd;       // else on one of the sides along the direction
    };

    Outline(OutlineKind kind, const GeneralSlotData& shape);
    Contact Meet(const GPointDouble& p) const;
    GPointDouble FootOf(const GPointDouble& p) const;
    Deviations DeviationsOf(const Points& points) const;

private:
    OutlineKind m_Kind;
    GPointDouble m_Centre;
    Matrix3x3 m_Frame;
    double m_HalfLength, m_HalfWidth;
};

// What points tell of the sizes of an outline.
struct Dimension {
    double Squares = 0.0;  // of the distances from the outline
    Deviations PastEnds, PastSides;

    friend Dimension operator+(const Dimension& a, const Dimension& b) {
        return {a.Squares + b.Squares, a.PastEnds + b.PastEnds, a.PastSides + b.PastSides};
    }
};

Dimension ComputeDimension(const Points& points, const Outline& outline);

// For each end and each side that isn't forced, those of the points that tell where it is, within a twentieth of the
// size: if it lay so much farther out, their distances would change by more than noise does.
std::vector<Points> PointsAtEnds(OutlineKind kind, const GeneralSlotData& shape, const Forced& forced,
                                 const Points& points);

// From the shape that is given, as far as it is forced, to the best one. Unless allPoints, it begins with a sample. 0,
// 1 for points without a plane or a size, or the answer of CheckForced; nothing is written then.
int FitOutline(const GCloud& cloud, OutlineKind kind, Forced forced, bool allPoints, const ShapeArguments& shape,
               double& maxDeviation, double& rmsDeviation, Thermometer* progress);

}  // namespace kyl::Data::Cloud::Fit
