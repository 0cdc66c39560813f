// What meets points, rays and rectangles stands in FConeSearch.cpp.
#include "kyl/data/feature/fitted/FCone.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/data/feature/DiscretizeToMultiline.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/feature/SurfaceGrid_internal.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Data::Feature {

using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

const RegisterComponent<FCone> Registration(StoredType::Cone);

}  // namespace

FCone::FCone(const GPointDouble& point, const GVector3& axis, double baseRadius, double topRadius, double length)
    : FCone() {
    Init(point, axis, baseRadius, topRadius, length);
}
FCone::FCone(const GPointDouble& point, double angle, const GVector3& axis, double baseRadius, double length)
    : FCone() {
    InitWithAngle(point, axis, baseRadius, angle, length);
}
FCone::FCone(const GFeature& feature) : FCone() {
    GFeature::operator=(feature);
    if (const auto* const cone = dynamic_cast<const FCone*>(&feature)) {
        BaseRadius = cone->BaseRadius, TopRadius = cone->TopRadius, Length = cone->Length;
    }
}

void FCone::Init(const GPointDouble& point, const GVector3& axis, double baseRadius, double topRadius, double length) {
    Center = point;
    Length = length;
    SetNormalDir(axis);
    BaseRadius = std::max(baseRadius, s_AbsoluteAccuracySquare);
    TopRadius = std::max(topRadius, 0.0);
}

void FCone::InitWithAngle(const GPointDouble& point, const GVector3& axis, double baseRadius, double angle,
                          double length) {
    Init(point, axis, baseRadius, 0.0, length);
    SetAngle(angle * std::numbers::pi / 180.0, UpdateConeAccordingToAngle::KeepBaseRadius);
}

bool FCone::SetAngle(double angle, UpdateConeAccordingToAngle mode) {
    const double difference = std::tan(angle) * Length;
    switch (mode) {
        case UpdateConeAccordingToAngle::KeepBaseRadius:
            TopRadius = std::max(BaseRadius - difference, 0.0);
            return TopRadius == 0.0;
        case UpdateConeAccordingToAngle::KeepTopRadius:
            BaseRadius = std::max(TopRadius + difference, s_AbsoluteAccuracySquare);
            return BaseRadius == s_AbsoluteAccuracySquare;
        case UpdateConeAccordingToAngle::FromMeanRadius: {
            const double mean = (BaseRadius + TopRadius) / 2.0;
            BaseRadius = std::max(mean + difference, s_AbsoluteAccuracySquare);
            if (BaseRadius > s_AbsoluteAccuracySquare) return false;
            TopRadius = std::max(mean - difference, 0.0);
            return TopRadius == 0.0;
        }
    }
    return true;
}

int FCone::Init(Collection::TableSimpleOf<GPointDouble>& points, const GPointDouble* point, const GVector3* axis,
                const double* baseRadius, const double* angle, const double* length) {
    const bool isSound = !Details::IsTooSmall(axis) && !Details::IsTooSmall(baseRadius) && (!length || *length >= 0.0);
    if (isSound && point && axis && baseRadius && angle && length) {
        InitWithAngle(*point, *axis, *baseRadius, *angle, *length);
        return 0;
    }
    FCircle base;
    if (isSound && points.size() >= 3) base = Details::CircleOfFirstThree(points, point, axis, baseRadius);
    if (!base.IsInitialized()) {
        InitNull();
        return 1;
    }

    GVector3 up = base.Normal;
    double height = 2.0 * base.Radius, topRadius = base.Radius / 2.0;
    if (points.size() > 3) {
        const GVector3 toFourth = *points[3] - base.Center;
        if (Dot(toFourth, up) < 0.0) up = -up;
        height = Dot(toFourth, up);
        topRadius = Cross(toFourth, up).Length();
    }
    if (length) height = *length;
    if (angle) {
        InitWithAngle(base.Center, up, base.Radius, *angle, height);
    } else {
        Init(base.Center, up, base.Radius, topRadius, height);
    }
    return 0;
}

FCircle FCone::GetCircle(double t) const {
    return {Center + Length * t * Normal, Normal, std::abs((1.0 - t) * BaseRadius + t * TopRadius)};
}

// ---- Size and place

bool FCone::operator*=(const Matrix3x4& matrix) {
    const GVector3 scales = GetScales(matrix);
    BaseRadius *= GetRadiusScale(scales);
    TopRadius *= GetRadiusScale(scales);
    Length *= scales.z;
    return GFeature::operator*=(matrix);
}

void FCone::InitNull() {
    GFeature::InitNull();
    BaseRadius = TopRadius = Length = 0.0;
}

void FCone::Reverse() {
    Center = GetTop();
    std::swap(BaseRadius, TopRadius);
    BaseRadius = std::max(BaseRadius, s_AbsoluteAccuracySquare);
    SetNormalDir(-Normal);
}

double FCone::GetSurface() const {
    return std::numbers::pi * (BaseRadius + TopRadius) * std::hypot(Length, TopRadius - BaseRadius);
}

int FCone::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    GPointDouble topLow, topHigh;
    GetCircle(0.0).GetBoundingBox(low, high);
    GetCircle(1.0).GetBoundingBox(topLow, topHigh);
    topLow.BoundingBox_Update(low, high);
    topHigh.BoundingBox_Update(low, high);
    return 0;
}

short FCone::GetHighestPoint(const GVector3& direction, GPointDouble& point) const {
    GPointDouble onBase, onTop;
    GetCircle(0.0).GetHighestPoint(direction, onBase);
    GetCircle(1.0).GetHighestPoint(direction, onTop);
    point = Dot(onBase - onTop, direction) > 0.0 ? onBase : onTop;
    return 1;
}

GPointDouble FCone::GetClosestVertex(const GPointDouble& p) {
    GPointDouble closest;
    double least = std::numeric_limits<double>::max();
    for (const auto& [centre, radius] : {std::pair(Center, BaseRadius), std::pair(GetTop(), TopRadius)}) {
        for (const GVector3& side : {XDir, YDir, -XDir, -YDir}) {
            const GPointDouble vertex = centre + radius * side;
            const double square = (vertex - p).SquareLength();
            if (square < least) least = square, closest = vertex;
        }
    }
    return closest;
}

// ---- Points and triangles

std::vector<Line::Multiline> FCone::GetBorders() const {
    const auto outline = [](const FCircle& rim) {
        return Algo::Feature::DiscretizeToMultiline::Compute({.Feature = &rim, .NumberOfPoints = 90}).Output;
    };
    return {outline(GetCircle(0.0)), outline(GetCircle(1.0))};
}

// Chords stray furthest at the wider end.
unsigned FCone::DiscretizeNumber(double deviation) const {
    return Details::PointsOnRings(std::max(BaseRadius, TopRadius), deviation);
}
double FCone::DiscretizeDeviation(unsigned count) const {
    return Details::DeviationOfRings(std::max(BaseRadius, TopRadius), count);
}

short FCone::DiscretGet(Line::Multiline* line, Surface::Mesh* mesh, Cloud::PointCloud* cloud, double* deviation,
                        double* sine, double* step, int* count) const {
    using Details::SurfaceGrid;
    const Details::OutlineOutputs outputs(line, mesh, cloud, deviation, step, count);
    if (Length == 0.0 && BaseRadius == 0.0 && TopRadius == 0.0) return SurfaceGrid::NoGrid;

    const FCircle rim = GetCircle(BaseRadius <= TopRadius ? 1.0 : 0.0);
    const double girth = rim.GetCircumference(), side = std::hypot(Length, BaseRadius - TopRadius);
    const double spacing = outputs.WantedStep() == outputs.NoStep ? std::max(side, girth) / 100.0 : *step;
    double around = Details::FewestPointsAround(sine), bands = 1.0;
    if (outputs.WantedDeviation() > 0.0) around = std::max<double>(around, rim.DiscretizeNumber(*deviation));
    if (spacing > 0.0) {
        around = std::max(around, std::ceil(girth / spacing));
        bands = std::ceil(side / spacing);
    }
    const double total = (bands + 1.0) * around;
    if (!Details::IsCountable(total)) return SurfaceGrid::NoGrid;

    outputs.Report(rim.DiscretizeDeviation(unsigned(around)), GetSurface() / total, unsigned(total));
    return mesh || cloud ? SurfaceGrid(*this, unsigned(bands), unsigned(around)).Fill(mesh, cloud) : 0;
}

// ---- Files

StoredForm FCone::GetStoredForm() const {
    return {.Type = StoredType::Cone,
            .PassesErrorsOn = true,
            .OnShortWrite = Throw<Exception::PrematureEOF>,
            .OnShortRead = Throw<Exception::PrematureEOF>,
            .OnWrongMarker = Throw<Exception::VersionError>};
}
void FCone::WriteFields(FieldStream& fields) const { fields.Write(BaseRadius, TopRadius, Length); }
void FCone::ReadFields(FieldStream& fields) { fields.Read(BaseRadius, TopRadius, Length); }

}  // namespace kyl::Data::Feature
