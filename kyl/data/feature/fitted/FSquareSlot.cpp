// A square slot is the outline of a rectangle around its centre. By its symmetry, distances are measured in the first
// quadrant only.
#include "kyl/data/feature/fitted/FSquareSlot.h"

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/SlotShared_internal.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/selection/GCompSelRect.h"

namespace kyl::Data::Feature {

using namespace Details;
using Algo::Deformation::ResampleMultilineBySegmentLength;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Selection::SelMask;

namespace {

const RegisterComponent<FSquareSlot> Registration(StoredType::SquareSlot);

}  // namespace

// ---- Making a slot

FSquareSlot::FSquareSlot(const GPointDouble& center, const GVector3& normal, const GVector3& xDir, double length,
                         double width)
    : FSquareSlot() {
    Init(center, normal, xDir, length, width);
}

FSquareSlot::FSquareSlot(const FPlane& plane)
    : FSquareSlot(plane.Center, plane.Normal, plane.XDir, plane.Length, plane.Width) {}

FSquareSlot::FSquareSlot(Collection::TableSimpleOf<GPointDouble>& points) : FSquareSlot() {
    Init(points, Free, Free, Free, Free, Free);
}

FSquareSlot::FSquareSlot(const GFeature& feature) : FSquareSlot() {
    GFeature::operator=(feature);
    if (const auto* const slot = dynamic_cast<const FSquareSlot*>(&feature)) *this = *slot;
}

FSquareSlot::FSquareSlot(GFeature&& feature) : FSquareSlot() {
    if (const auto* const slot = dynamic_cast<const FSquareSlot*>(&feature)) *this = *slot;
}

void FSquareSlot::Init(const GPointDouble& center, const GVector3& normal, const GVector3& xDir, double length,
                       double width) {
    PlaceSlot(*this, center, normal, xDir, length, width);
}

int FSquareSlot::Init(Collection::TableSimpleOf<GPointDouble>& points, const GPointDouble* center,
                      const GVector3* normal, const GVector3* xDir, const double* width, const double* length,
                      Thermometer* progress) {
    if (const auto result = InitSlotFromGiven(*this, points.size(), center, normal, xDir, width, length))
        return *result;

    if (points.size() == 3) {
        const GPointDouble &corner = *points[0], &nextCorner = *points[1], &opposite = *points[2];
        const GVector3 side = nextCorner - corner, ownNormal = Cross(side, opposite - corner);
        if (!normal && ownNormal.SquareLength() < s_AbsoluteAccuracySquare) return 1;
        GPointDouble foot;
        Math::Projection::ProjPtLine(foot, opposite, corner, nextCorner, 0);
        Init(center ? *center : corner + (side + (opposite - foot)) / 2.0, normal ? *normal : ownNormal,
             xDir ? *xDir : side, length ? *length : side.Length(), width ? *width : (opposite - foot).Length());
        return 0;
    }

    // The fit takes what it is to keep from this slot.
    if (center) Center = *center;
    if (length) Length = AtLeastTiny(*length);
    if (width) Width = AtLeastTiny(*width);
    if (xDir) {
        const GVector3 x = xDir->Normalized();
        SetNormals(normal ? *normal : Cross(std::abs(x.x) > 0.9 ? GVector3::YDir : GVector3::XDir, x), x);
    } else if (normal) {
        SetNormalDir(*normal);
    }
    const unsigned fixed = (center ? FixCenter : 0u) | (normal ? FixNormal : 0u) | (xDir ? FixXDir : 0u) |
                           (length ? FixLength : 0u) | (width ? FixWidth : 0u);
    return InitBest(CloudOf(points), MF_CreateMethod_SquareSlot::BestFit, /*rejectCount=*/0, /*rejected=*/nullptr,
                    /*used=*/nullptr, fixed, progress);
}

void FSquareSlot::InitNull() {
    GFeature::InitNull();
    Length = Width = 0.0;
}

bool FSquareSlot::operator*=(const Matrix3x4& matrix) {
    const GVector3 scales = GetScales(matrix);
    Length *= scales.x;
    Width *= scales.y;
    return GFeature::operator*=(matrix);
}

// ---- Measures and points

int FSquareSlot::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    BoxOfCorners(RectangleCorners(*this, Length, Width), low, high);
    return 0;
}

short FSquareSlot::GetHighestPoint(const GVector3& direction, GPointDouble& point) const {
    point = HighestCorner(RectangleCorners(*this, Length, Width), direction);
    return 0;
}

GPointDouble FSquareSlot::GetClosestVertex(const GPointDouble& p) {
    return NearestCorner(RectangleCorners(*this, Length, Width), p);
}

double FSquareSlot::PointDistance(const GPointDouble& p, bool full, GPointDouble* projection, GVector3* normal) const {
    // Mirrored into the first quadrant, the nearest point lies on the long side or on the end.
    const GVector3 q = p - Center;
    const double u = Dot(q, XDir), v = Dot(q, YDir), height = full ? Dot(q, Normal) : 0.0;
    const GVector3 xOut = u < 0.0 ? -XDir : XDir, yOut = v > 0.0 ? YDir : -YDir;
    const double beyondEnd = std::abs(u) - Length / 2.0, beyondSide = std::abs(v) - Width / 2.0;
    const bool isOnSide = beyondSide >= std::min(beyondEnd, 0.0);
    const double x = isOnSide ? std::min(std::abs(u), Length / 2.0) : Length / 2.0;
    const double y = isOnSide ? Width / 2.0 : std::abs(v);
    if (projection) *projection = Center + (x * xOut + y * yOut);
    if (normal) *normal = isOnSide ? yOut : xOut;
    return GVector3(std::abs(u) - x, std::abs(v) - y, height).Length();
}

short FSquareSlot::DiscretGet(Line::Multiline* line, Surface::Mesh* mesh, Cloud::PointCloud* cloud, double* deviation,
                              double*, double* step, int* count) const {
    const OutlineOutputs outputs(line, mesh, cloud, deviation, step, count);
    if (Length < s_AbsoluteAccuracy || Width < s_AbsoluteAccuracy) return outputs.TooFewPoints;

    const double s = outputs.WantedStep();
    const bool hasStep = s > s_AbsoluteAccuracy;
    const auto pieces = [&](double side) { return hasStep ? std::max(std::ceil(side / s), 1.0) : 1.0; };
    unsigned points = WholeCount(2.0 * (pieces(Length) + pieces(Width)));
    if (outputs.WantsPoints()) {
        Line::Multiline outline = FeatureToMultiline(this, 0.0);
        ResampleMultilineBySegmentLength::InOut resampled{outline};
        if (hasStep) ResampleMultilineBySegmentLength::Compute({.MaxSegmentLength = s}, resampled);
        points = outputs.Fill(outline);
        if (line && points > 0) --points;  // the first one, at the end
    }
    return points < 4 ? outputs.TooFewPoints : outputs.Report(0.0, GetPerimeter() / (points - 1), points);
}

// ---- Selection

int FSquareSlot::IsSelected(GCompSelRect& rectangle) {
    return IsSelectable(*this, rectangle.m_SelMask, SelMask::Polygons) &&
           SelectOutline(FeatureToMultiline(this, 0.0), rectangle);
}

int FSquareSlot::IsSelected(GCompSel& pick) const {
    return IsSelectable(*this, pick.m_SelMask, SelMask::Polygons) &&
           PickOutline(*this, FeatureToMultiline(this, 0.0), pick);
}

// ---- Files

StoredForm FSquareSlot::GetStoredForm() const { return {.Type = StoredType::SquareSlot}; }
void FSquareSlot::WriteFields(FieldStream& fields) const { fields.Write(Length, Width); }
void FSquareSlot::ReadFields(FieldStream& fields) { fields.Read(Length, Width); }

}  // namespace kyl::Data::Feature
