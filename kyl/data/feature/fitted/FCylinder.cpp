// What meets points, rays and rectangles stands in FCylinderSearch.cpp.
#include "kyl/data/feature/fitted/FCylinder.h"

#include <cmath>
#include <numbers>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/DiscretizeToMultiline.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/feature/SurfaceGrid_internal.h"
#include "kyl/data/line/ProjectMultilineOnPlane.h"

namespace kyl::Data::Feature {

using Details::IsTooSmall;
using Math::Utility::s_AbsoluteAccuracy;
using Points = Collection::TableSimpleOf<GPointDouble>;

namespace {

const RegisterComponent<FCylinder> Registration(StoredType::Cylinder);

// Where a fit starts: from the circle through the first three points up to the fourth one. Null without such a circle.
FCylinder Estimate(const Points& points, const double* length) {
    const FCircle circle = Details::CircleOfFirstThree(points, Free, Free, Free);
    const double height = Dot(*points[3] - circle.Center, circle.Normal);
    const GVector3 axis = height < 0.0 ? -circle.Normal : circle.Normal;
    if (std::abs(height) >= s_AbsoluteAccuracy) {
        return {circle.Center, axis, circle.Radius, length ? *length : std::abs(height)};
    }
    return {circle.Center - circle.Radius * axis, axis, circle.Radius, length ? *length : 2.0 * circle.Radius};
}

}  // namespace

FCylinder::FCylinder(const GPointDouble& center, const GVector3& axis, double radius, double length) : FCylinder() {
    Init(center, axis, radius, length);
}
FCylinder::FCylinder(Points& points) : FCylinder() { Init(points, Free, Free, Free, Free); }
FCylinder::FCylinder(const GFeature& feature) : FCylinder() {
    GFeature::operator=(feature);
    if (const auto* const other = dynamic_cast<const FCylinder*>(&feature)) *this = *other;
}

void FCylinder::Init(const GPointDouble& center, const GVector3& axis, const double& radius, const double& length) {
    Center = center;
    SetNormalDir(axis);
    Radius = Details::AtLeastTiny(radius);
    Length = length;
}

int FCylinder::Init(Points& points, const GPointDouble* center, const GVector3* axis, const double* radius,
                    const double* length) {
    const auto become = [&](const FCylinder& cylinder) {  // only now: the arguments may be this cylinder's own fields
        const bool outward = OutwardNormal;
        *this = cylinder;
        OutwardNormal = outward;
        if (!IsInitialized()) InitNull();
        return IsInitialized() ? 0 : 1;
    };
    if (IsTooSmall(axis) || IsTooSmall(radius) || IsTooSmall(length)) return become({});
    if (center && axis && radius && length) return become({*center, *axis, *radius, *length});
    if (points.size() == 3) {
        const FCircle circle = Details::CircleOfFirstThree(points, center, axis, radius);
        const double height = length ? *length : 2.0 * circle.Radius;
        return become({circle.Center - height / 2.0 * circle.Normal, circle.Normal, circle.Radius, height});
    }

    // Up to five points lie on several cylinders, and the first three tell which one is meant. More need no start.
    const FCylinder estimate = points.size() > 3 ? Estimate(points, length) : FCylinder();
    const bool isSearched = points.size() > 5 && !axis;
    FCylinder fitted = isSearched ? FCylinder() : estimate;
    if (radius) fitted.Radius = *radius;
    if (center) fitted.Center = *center;
    if (axis) fitted.SetNormalDir(*axis);
    if (length) fitted.Length = *length;
    const unsigned flags = (radius ? FixRadius : 0u) | (center ? FixCenter : 0u) | (axis ? FixAxis : 0u);
    const int result = fitted.InitBest(Details::CloudOf(points), MF_CreateMethod_Cylinder::LeastSquares, 0.0, flags);
    if (isSearched && Dot(fitted.Normal, estimate.Normal) < 0.0) fitted.Reverse();
    if (length) {  // the middle of the axis stays
        fitted.Center += (fitted.Length - *length) / 2.0 * fitted.Normal;
        fitted.Length = *length;
    }
    become(fitted);
    return result;
}

void FCylinder::InitNull() {
    GFeature::InitNull();
    Radius = Length = 0.0;
}

FCircle FCylinder::GetBaseCircle() const { return {Center, Normal, Radius}; }
FCircle FCylinder::GetTopCircle() const { return {Center + Length * Normal, Normal, Radius}; }

FCone FCylinder::AsCone() const {
    FCone cone(*this);
    cone.BaseRadius = cone.TopRadius = Radius;
    cone.Length = Length;
    return cone;
}

Line::Multiline FCylinder::PlaneIntersection(const FPlane& plane) const {
    using Algo::Projection::ProjectMultilineOnPlane;
    const FCircle base = GetBaseCircle();
    Line::Multiline cut =
        Algo::Feature::DiscretizeToMultiline::Compute({.Feature = &base, .NumberOfPoints = 360}).Output;
    ProjectMultilineOnPlane::InOut inOut{cut};
    const auto exitCode = ProjectMultilineOnPlane::Compute({plane, Normal}, inOut);
    return exitCode == ProjectMultilineOnPlane::ExitCode::Success ? cut : Line::Multiline();
}

// ---- Size and place

bool FCylinder::operator*=(const Matrix3x4& matrix) {
    const GVector3 scales = GetScales(matrix);
    Radius *= GetRadiusScale(scales);
    Length *= scales.z;
    return GFeature::operator*=(matrix);
}

void FCylinder::Reverse() {
    Center += Length * Normal;
    SetNormalDir(-Normal);
}

double FCylinder::GetSurface() const { return 2.0 * std::numbers::pi * Radius * Length; }
int FCylinder::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    return AsCone().GetBoundingBox(low, high);
}
short FCylinder::GetHighestPoint(const GVector3& direction, GPointDouble& point) const {
    AsCone().GetHighestPoint(direction, point);
    return 0;
}
GPointDouble FCylinder::GetClosestVertex(const GPointDouble& p) { return AsCone().GetClosestVertex(p); }

// ---- Points and triangles

std::vector<Line::Multiline> FCylinder::GetBorders() const { return AsCone().GetBorders(); }
unsigned FCylinder::DiscretizeNumber(double deviation) const { return Details::PointsOnRings(Radius, deviation); }
double FCylinder::DiscretizeDeviation(unsigned count) const { return Details::DeviationOfRings(Radius, count); }

short FCylinder::DiscretGet(Line::Multiline* line, Surface::Mesh* mesh, Cloud::PointCloud* cloud, double* deviation,
                            double* sine, double* step, int* count) const {
    const FCone cone = Length == 0.0 || Radius == 0.0 ? FCone() : AsCone();
    return cone.DiscretGet(line, mesh, cloud, deviation, sine, step, count);
}

// ---- Files

StoredForm FCylinder::GetStoredForm() const { return {.Type = StoredType::Cylinder}; }
void FCylinder::WriteFields(FieldStream& fields) const { fields.Write(Radius, Length); }
void FCylinder::ReadFields(FieldStream& fields) { fields.Read(Radius, Length); }

}  // namespace kyl::Data::Feature
