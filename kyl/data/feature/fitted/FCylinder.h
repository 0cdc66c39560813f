// The side of a cylinder: its axis starts at Center and runs Length along Normal.
#pragma once

#include "kyl/data/feature/fitted/FCone.h"

namespace kyl::Data::Feature {

class FPlane;

enum class MF_CreateMethod_Cylinder : std::uint32_t { LeastSquares = 1 };  // stands in files

class FCylinder : public GFeature, public AllocatedObject {
public:
    enum FixFlag : unsigned { FixRadius = 1, FixCenter = 2, FixAxis = 4 };

    double Radius = 0.0;  // one that is given is never below the square of the absolute accuracy
    double Length = 0.0;

    FCylinder() : GFeature(GFeatureType::Cylinder, GCompType::Surface) {}
    FCylinder(const GPointDouble& center, const GVector3& axis, double radius, double length);
    explicit FCylinder(Collection::TableSimpleOf<GPointDouble>& points);  // null when there is none
    explicit FCylinder(const GFeature& feature);
    FCylinder(const FCylinder& other) = default;
    FCylinder& operator=(const FCylinder& other) = default;
    GFeature& operator=(const GFeature& other) override { return AssignIfSameClass(*this, other); }
    using GFeature::operator=;

    void Init(const GPointDouble& center, const GVector3& axis, const double& radius, const double& length);
    // Through the points; what is given by pointer is kept. Three points give the circle at half the length, which is
    // its diameter unless given. Four or five lie on several cylinders: the first three go round the one that is meant.
    // 0; 1 for a value without size or three points in line; else what InitBest answers.
    int Init(Collection::TableSimpleOf<GPointDouble>& points, const GPointDouble* center, const GVector3* axis,
             const double* radius, const double* length);
    // Fits the cylinder to a cloud, without its rejectionCount worst points. 0; else 1, and the cylinder is null. A
    // dozen scattered points or fewer may end at another cylinder, as the deviations tell: probe them in two rings.
    int InitBest(const Cloud::PointCloud& cloud, MF_CreateMethod_Cylinder method, double rejectionCount,
                 unsigned fixedFlags, double* cylindricity = nullptr, double* maxDeviation = nullptr,
                 double* deviation = nullptr, Cloud::PointCloud* otherPoints = nullptr,
                 Cloud::PointCloud* usedPoints = nullptr);

    FCircle GetBaseCircle() const;
    FCircle GetTopCircle() const;
    FCone AsCone() const;  // the same surface

    struct SearchResult {
        enum : short {
            None = 0,
            Nearest = 1,
            Crossing = 2,  // the first point where the ray crosses the side
        };
    };
    // The point of the side and its rims that is nearest to p, or with a direction (of length 1) to the ray through p;
    // with a view direction only in front of p. Where clipping planes hide it, the nearest of their cuts. The square
    // distance is that from the ray; without one it is that from a rim or a cut, and 0 beside the side. All pointers
    // may be null.
    short GetClosestProjPoint(const GPointDouble& p, const GVector3* direction, double* squareDistance,
                              GPointDouble* closest, const GVector3* view = nullptr,
                              const Graphics::GCompSelClippingPlane* clippingPlanes = nullptr) const;
    struct LineResult {
        enum : int {
            AlongInside = 0,
            PassesBy = 1,  // both points are the nearest one of the cylinder
            Touches = 2,   // at both points
            Crosses = 3,   // the points are in the order of the direction
        };
    };
    // A line and the cylinder without ends.
    int IntLine3DCylinder(GPointDouble& first, GPointDouble& second, const GPointDouble& p,
                          const GVector3& direction) const;
    // The ellipse that a plane cuts from the cylinder without ends; empty for a plane along the axis.
    Line::Multiline PlaneIntersection(const FPlane& plane) const;

    GComp* GetCopy() const override { return new (std::nothrow) FCylinder(*this); }
    bool operator*=(const Matrix3x4& matrix) override;
    int IsSelected(GCompSelRect& rectangle) override;
    int IsSelected(GCompSel& pick) const override;
    using GFeature::IsSelected;
    void InitNull() override;
    unsigned DiscretizeNumber(double deviation) const override;
    double DiscretizeDeviation(unsigned count) const override;
    short DiscretGet(Line::Multiline* line, Surface::Mesh* mesh, Cloud::PointCloud* cloud, double* deviation,
                     double* sine, double* step, int* count) const override;  // see FCone
    int GetBoundingBox(GPointDouble& low, GPointDouble& high) const override;
    short GetHighestPoint(const GVector3& direction, GPointDouble& point) const override;
    double GetFirstDimension() const override { return Length; }
    GPointDouble GetClosestVertex(const GPointDouble& p) override;
    MFeature* CreateNewMeasuredFeature(unsigned method) const override;
    // From the cylinder without ends, negative inside. The projection lies between the ends.
    double PointDistance(const GPointDouble& p, bool full, GPointDouble* projection, GVector3* normal) const override;
    double GetSurface() const override;
    void Reverse() override;
    std::vector<Line::Multiline> GetBorders() const override;  // both circles

private:
    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
