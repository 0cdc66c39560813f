// Picks and rectangles stand in FSphereSearch.cpp.
#include "kyl/data/feature/fitted/FSphere.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/feature/SurfaceGrid_internal.h"
#include "kyl/math/AccuracyWithin.h"

namespace kyl::Data::Feature {

using Details::SurfaceGrid;
using std::numbers::pi;
using Points = Collection::TableSimpleOf<GPointDouble>;

namespace {

const RegisterComponent<FSphere> Registration(StoredType::Sphere);

// Makes the sphere go through the circle; with a radius too small for that, around its centre. 1 for a null circle.
int PutThrough(const FCircle& circle, const double* givenRadius, FSphere& sphere) {
    if (!circle.IsInitialized()) return 1;
    const double radius = givenRadius ? *givenRadius : circle.Radius;
    const double lift = std::sqrt(std::max(radius * radius - circle.Radius * circle.Radius, 0.0));
    sphere.Init(circle.Center + lift * circle.Normal, radius);
    return 0;
}

int Fit(const Points& points, const GPointDouble* center, const double* radius, FSphere& sphere) {
    if (Details::IsTooSmall(radius)) return 1;
    if (center && (radius || !points.empty())) {
        double sum = 0.0;
        for (const GPointDouble* const p : points) sum += (*p - *center).Length();
        sphere.Init(*center, radius ? *radius : sum / points.size());
        return 0;
    }
    if (points.size() < 2) return 1;
    if (points.size() == 2) {
        sphere.Init((*points[0] + *points[1]) * 0.5, radius ? *radius : (*points[1] - *points[0]).Length() / 2.0);
        return 0;
    }
    if (points.size() == 3) {
        return PutThrough(Details::CircleOfFirstThree(points, Free, Free, Free), radius, sphere);
    }

    const Cloud::PointCloud cloud = Details::CloudOf(points);
    GPointDouble middle;
    GVector3 normal;
    double farthest = std::numeric_limits<double>::infinity();
    BestPlaneOf(cloud.Convert(), middle, normal, {.MaxDeviation = &farthest});
    constexpr double Flat = 300.0;  // accuracies
    if (farthest <= Flat * Math::Utility::AccuracyWithin(cloud.Convert().GetMaxDimension(), middle)) {
        double size = 0.0;
        if (BestCircleOf(cloud.Convert(), middle, normal, size, {.InPlane = true}) != 0) return 1;
        return PutThrough({middle, normal, size}, radius, sphere);
    }
    if (radius) sphere.Radius = *radius;
    return sphere.InitBest(cloud, MF_CreateMethod_Sphere::LeastSquares, 0.0, radius ? FSphere::FixRadius : 0u);
}

}  // namespace

FSphere::FSphere(const GPointDouble& center, const double& radius) : FSphere() { Init(center, radius); }
FSphere::FSphere(Points& points) : FSphere() { Init(points, Free, Free); }
FSphere::FSphere(const GFeature& feature) : FSphere() {
    Center = feature.Center;
    OutwardNormal = feature.OutwardNormal;
    if (const auto* const other = dynamic_cast<const FSphere*>(&feature)) *this = *other;
}
FSphere::FSphere(GFeature&& feature) : FSphere() {
    if (const auto* const other = dynamic_cast<const FSphere*>(&feature)) *this = *other;
}

void FSphere::Init(const GPointDouble& center, const double& radius) {
    Center = center;
    Radius = Details::AtLeastTiny(radius);
    SetNormalDir(GVector3::ZDir);
}

int FSphere::Init(Points& points, const GPointDouble* center, const double* radius) {
    const int result = Fit(points, center, radius, *this);
    if (result != 0) InitNull();
    return result;
}

void FSphere::InitNull() {
    GFeature::InitNull();
    Radius = 0.0;
}

// ---- Size and place

bool FSphere::operator*=(const Matrix3x4& matrix) {
    const GVector3 scales = GetScales(matrix);
    double sum = 0.0, count = 0.0;
    for (const double scale : {scales.x, scales.y, scales.z}) {
        if (std::abs(scale - 1.0) >= 1e-10) sum += scale, ++count;
    }
    Radius *= count > 0.0 ? sum / count : scales.z;
    return GFeature::operator*=(matrix);
}

double FSphere::GetSurface() const { return 4.0 * pi * Radius * Radius; }

int FSphere::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    low = Center - GVector3(Radius, Radius, Radius);
    high = Center + GVector3(Radius, Radius, Radius);
    return 0;
}

short FSphere::GetHighestPoint(const GVector3& direction, GPointDouble& point) const {
    point = Center + Radius * direction.Normalized();
    return 0;
}

GPointDouble FSphere::GetClosestVertex(const GPointDouble& p) {
    const GVector3 x = GVector3::XDir, y = GVector3::YDir, z = GVector3::ZDir;
    return Center + Radius * std::ranges::max({x, -x, y, -y, z, -z}, {}, [&](auto& v) { return Dot(v, p - Center); });
}

double FSphere::PointDistance(const GPointDouble& p, bool, GPointDouble* projection, GVector3* normal) const {
    const GVector3 v = p - Center;
    if (projection) *projection = Center + Radius * v.Normalized();
    if (normal) *normal = OutwardNormal ? v.Normalized() : -v.Normalized();
    return v.Length() - Radius;
}

FCircle* FSphere::PlaneIntersection(const FPlane& plane) const {
    const double height = Dot(Center - plane.Center, plane.Normal), square = Radius * Radius - height * height;
    if (!plane.IsInitialized() || square < 0.0) return nullptr;
    return new (std::nothrow) FCircle(Center - height * plane.Normal, plane.Normal, std::sqrt(square));
}

// ---- Points and triangles

unsigned FSphere::DiscretizeNumber(double deviation) const { return Details::PointsOnRings(Radius, deviation); }
double FSphere::DiscretizeDeviation(unsigned count) const { return Details::DeviationOfRings(Radius, count); }

short FSphere::DiscretGet(Line::Multiline* line, Surface::Mesh* mesh, Cloud::PointCloud* cloud, double* deviation,
                          double* sine, double* step, int* count) const {
    const Details::OutlineOutputs outputs(line, mesh, cloud, deviation, step, count);
    if (Radius == 0.0) return SurfaceGrid::NoGrid;

    const double equator = 2.0 * pi * Radius;
    const double spacing = outputs.WantedStep() == outputs.NoStep ? equator / 100.0 : outputs.WantedStep();
    double around = Details::FewestPointsAround(sine);
    const double wanted = outputs.WantedDeviation();
    if (wanted > 0.0) {
        // Each ring gets as many points as would do for the whole sphere. Fine deviations can't afford that: they get
        // what the diagonals of the grid need.
        constexpr double MostToSpare = 1000.0;
        const double generous = DiscretizeNumber(wanted), needed = std::ceil(std::sqrt(2.0 * (generous + 1.0)));
        around = std::max({around, std::min(generous, MostToSpare), needed});
    }
    if (spacing > 0.0) around = std::max(around, std::ceil(equator / spacing));
    const double bands = std::ceil(around / 2.0), total = (bands - 1.0) * around + 2.0;
    if (!Details::IsCountable(total)) return SurfaceGrid::NoGrid;

    const double reached = Radius * (1.0 - std::cos(std::numbers::sqrt2 * pi / around));  // by the diagonals
    outputs.Report(reached, GetSurface() / (bands * around), unsigned(total));
    return mesh || cloud ? SurfaceGrid(*this, unsigned(bands), unsigned(around)).Fill(mesh, cloud) : 0;
}

// ---- Files

StoredForm FSphere::GetStoredForm() const { return {.Type = StoredType::Sphere}; }
void FSphere::WriteFields(FieldStream& fields) const { fields.Write(Radius); }
void FSphere::ReadFields(FieldStream& fields) { fields.Read(Radius); }

}  // namespace kyl::Data::Feature
