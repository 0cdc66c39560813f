// A line is a segment around its centre. Where more points are given than it needs, it is fitted to them by least
// squares, and reaches as far as they do.
#include "kyl/data/feature/fitted/FLine.h"

#include "kyl/data/cloud/fit/BestLineFromCloud.h"
#include "kyl/data/feature/DiscretizeToMultiline.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/selection/GCompSelRect.h"

namespace kyl::Data::Feature {

using namespace Details;
using Algo::Approximation::BestLineFromCloud;
using Algo::Feature::DiscretizeToMultiline;
using Math::Utility::s_AbsoluteAccuracy;
using Selection::SelMask;

namespace {

const RegisterComponent<FLine> Registration(StoredType::Line);

}  // namespace

// ---- Making a line

FLine::FLine(Collection::TableSimpleOf<GPointDouble>& points) : FLine() { Init(points, Free, Free, Free); }

FLine::FLine(const GFeature& feature) : FLine() {
    GFeature::operator=(feature);
    if (const auto* const line = dynamic_cast<const FLine*>(&feature)) *this = *line;
}

void FLine::Init(GPointDouble start, GPointDouble end) {
    InitNull();
    Center = (start + end) * 0.5;
    SetNormalDir(end - start);
    Length = (end - start).Length();
}

void FLine::Init(const GPointDouble& center, const GVector3& startToEnd) {
    Init(center, startToEnd, startToEnd.Length());
}

void FLine::Init(const GPointDouble& center, const GVector3& direction, double length) {
    Center = center;
    SetNormalDir(direction);
    Length = AtLeastTiny(length);
}

void FLine::Init(const Line::Multiline& line) {
    if (line.IsEmpty()) return InitNull();
    Init(line[0], line[line.GetPointCount() > 1 ? 1 : 0]);
}

int FLine::Init(Collection::TableSimpleOf<GPointDouble>& points, const GPointDouble* center, const GVector3* direction,
                const double* length) {
    InitNull();
    if ((direction && direction->equals({})) || IsTooSmall(length)) return 1;

    int result = 0;
    if (center && direction) {
        Init(*center, 2.0 * *direction);
        if (points.size() == 1) Length = AtLeastTiny(2.0 * (*points[0] - Center).Length());
        if (points.size() > 1 && !length) {
            const auto along = [this](const GPointDouble* p) { return Dot(*p - Center, Normal); };
            const auto [first, last] = std::ranges::minmax(points, {}, along);
            Init(Center + along(first) * Normal, Center + along(last) * Normal);
        }
    } else if (points.empty()) {
        return 0;
    } else if (points.size() == 1) {
        if (!center && !direction) return 1;
        center ? Init(*center, 2.0 * (*points[0] - *center)) : Init(*points[0], *direction);
    } else {
        Init(*points[0], *points[1]);
        if (center) Center = *center;
        if (direction) SetNormalDir(*direction);
        if (points.size() > 2) result = InitBest(CloudOf(points), 0, center != nullptr, direction != nullptr);
    }
    if (length) Length = AtLeastTiny(*length);
    return result;
}

int FLine::InitBest(const Cloud::PointCloud& cloud, unsigned removeCount, bool keepCenter, bool keepDirection,
                    double* maxDistance, double* rmsDistance, Cloud::PointCloud* removed, Cloud::PointCloud* kept) {
    try {
        const auto [fit, code] = BestLineFromCloud::Compute({
            .Cloud = &cloud,
            .ComputeExtremities = true,
            .ComputeDeviations = maxDistance || rmsDistance,
            .Point = keepCenter ? std::optional(Center) : std::nullopt,
            .Direction = keepDirection ? Normal : GVector3(),
            .NumberOfPointsToRemove = removeCount,
            .OutputKeptPoints = kept != nullptr,
            .OutputRemovedPoints = removed != nullptr,
        });
        Init(fit.Extremities);
        if (maxDistance) *maxDistance = fit.MaxDistance;
        if (rmsDistance) *rmsDistance = fit.RMSDistance;
        if (removed) *removed = fit.RemovedPoints;
        if (kept) *kept = fit.KeptPoints;
        return code == BestLineFromCloud::ExitCode::Success ? 0 : 1;
    } catch (...) {
        HandleException();
        return 1;
    }
}

void FLine::InitNull() {
    GFeature::InitNull();
    Length = 0.0;
}

bool FLine::operator*=(const Matrix3x4& matrix) {
    Length *= GetScales(matrix).z;
    return GFeature::operator*=(matrix);
}

// ---- Measures and points

int FLine::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    BoxOfCorners(std::array{GetStart(), GetEnd()}, low, high);
    return 0;
}

short FLine::GetHighestPoint(const GVector3& direction, GPointDouble& point) const {
    point = HighestCorner(std::array{GetStart(), GetEnd()}, direction);
    return 0;
}

GPointDouble FLine::GetClosestVertex(const GPointDouble& p) {
    return NearestCorner(std::array{GetEnd(), GetStart()}, p);
}

double FLine::PointDistance(const GPointDouble& p, bool, GPointDouble* projection, GVector3* normal) const {
    const GVector3 along = Dot(p - Center, Normal) * Normal, across = (p - Center) - along;
    if (projection) *projection = Center + along;
    if (normal) *normal = across.Normalized();
    return across.Length();
}

short FLine::DiscretGet(Line::Multiline* line, Surface::Mesh* mesh, Cloud::PointCloud* cloud, double* deviation,
                        double*, double* step, int* count) const {
    const OutlineOutputs outputs(line, mesh, cloud, deviation, step, count);
    const double s = outputs.WantedStep();
    unsigned points = s > s_AbsoluteAccuracy ? std::max(WholeCount(Length / s) + 1, 2u) : 2;
    if (outputs.WantsPoints()) {
        points = outputs.Fill(DiscretizeToMultiline::Compute({.Feature = this, .NumberOfPoints = points}).Output);
    }
    return points < 2 ? outputs.TooFewPoints : outputs.Report(0.0, Length / (points - 1), points);
}

// ---- Selection

int FLine::IsSelected(GCompSelRect& rectangle) {
    return IsSelectable(*this, rectangle.m_SelMask, SelMask::Lines) &&
           SelectOutline(FeatureToMultiline(this, 0.0), rectangle);
}

int FLine::IsSelected(GCompSel& pick) const {
    return IsSelectable(*this, pick.m_SelMask, SelMask::Lines) &&
           PickOutline(*this, FeatureToMultiline(this, 0.0), pick);
}

// ---- Files

StoredForm FLine::GetStoredForm() const { return {.Type = StoredType::Line}; }
void FLine::WriteFields(FieldStream& fields) const { fields.Write(Length); }
void FLine::ReadFields(FieldStream& fields) { fields.Read(Length); }

}  // namespace kyl::Data::Feature
