// A round slot is the set of points at half its width from a segment. So distances are measured from this segment, and
// selection tests the circles at both ends and the straight sides.
#include "kyl/data/feature/fitted/FRoundSlot.h"

#include <numbers>

#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/SlotShared_internal.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/selection/GCompSelRect.h"

namespace kyl::Data::Feature {

using namespace Details;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Selection::GCompSel;
using Selection::SelMask;
using std::numbers::pi;

namespace {

const RegisterComponent<FRoundSlot> Registration(StoredType::RoundSlot);

// From Center to the centre of the positive end.
GVector3 HalfSide(const FRoundSlot& slot) { return (slot.Length - slot.Width) / 2.0 * slot.XDir; }

// Even numbers, as both ends get the same, and both sides.
struct PointCounts {
    unsigned OnEnds = 0;
    unsigned OnSides = 0;
};

PointCounts PlanPoints(const FRoundSlot& slot, double deviation, double step) {
    const double circumference = pi * slot.Width, perimeter = slot.GetPerimeter();
    const auto shareOfEnds = [&](unsigned total) {
        return std::min(WholeCount(circumference * total / perimeter), total);
    };
    unsigned ends = deviation > 0.0 ? std::max(slot.DiscretizeNumber(deviation), 6u) : 0, sides = 0;
    if (step == OutlineOutputs::NoStep) {
        const unsigned total = slot.DiscretizeNumber(0.0);
        ends = shareOfEnds(total) / 2 * 2;
        sides = total - ends;
    } else if (step > s_AbsoluteAccuracy) {
        if (const unsigned total = WholeCount(perimeter / step); total > ends) {
            ends = shareOfEnds(total);
            sides = total - ends;
        }
    } else if (deviation == 0.0) {
        ends = slot.DiscretizeNumber(0.0);
        sides = WholeCount(slot.Length / (circumference / ends));
    }
    ends += ends % 2;
    sides += sides % 2;
    return ends < 6 && ends + sides >= 6 ? PointCounts{6, ends + sides - 6} : PointCounts{ends, sides};
}

Multiline DrawOutline(const FRoundSlot& slot, const PointCounts& counts) {
    OutlinePen pen(slot);
    for (const double sign : {-1.0, 1.0}) {
        const double x = sign * (slot.Length - slot.Width) / 2.0, y = sign * slot.Width / 2.0;
        pen.Arc({x, 0.0}, slot.Width / 2.0, -sign * pi / 2.0, pi, counts.OnEnds / 2 - 1);
        pen.Side({x, y}, {-x, y}, counts.OnSides / 2 + 1);
    }
    return pen.Closed();
}

// Only the outer half of an end's circle belongs to the slot.
bool PickEnd(const FRoundSlot& slot, const FCircle& end, GCompSel& pick) {
    GCompSel trial = pick;
    trial.m_SelMask = SelMask::Features | SelMask::Circles;
    if (!end.IsSelected(trial) || Dot(*trial.m_ProjPoint - end.Center, end.Center - slot.Center) < 0.0) return false;
    RecordPick(slot, *trial.m_ProjPoint, pick);
    return true;
}

}  // namespace

// ---- Making a slot

FRoundSlot::FRoundSlot(const GPointDouble& center, const GVector3& normal, const GVector3& xDir, double length,
                       double width)
    : FRoundSlot() {
    PlaceSlot(*this, center, normal, xDir, length, width);
}

FRoundSlot::FRoundSlot(Collection::TableSimpleOf<GPointDouble>& points) : FRoundSlot() {
    Init(points, Free, Free, Free, Free, Free);
}

FRoundSlot::FRoundSlot(const GFeature& feature) : FRoundSlot() {
    GFeature::operator=(feature);
    if (const auto* const slot = dynamic_cast<const FRoundSlot*>(&feature)) *this = *slot;
}

FRoundSlot::FRoundSlot(GFeature&& feature) : FRoundSlot() {
    if (const auto* const slot = dynamic_cast<const FRoundSlot*>(&feature)) *this = *slot;
}

void FRoundSlot::Init(const GPointDouble& center, const GVector3& normal, const GVector3& xDir, double length,
                      double width) {
    PlaceSlot(*this, center, normal, length > width ? xDir : Cross(normal.Normalized(), xDir), std::max(length, width),
              std::min(length, width));
}

int FRoundSlot::Init(Collection::TableSimpleOf<GPointDouble>& points, const GPointDouble* center,
                     const GVector3* normal, const GVector3* xDir, const double* width, const double* length) {
    if (const auto result = InitSlotFromGiven(*this, points.size(), center, normal, xDir, width, length))
        return *result;

    const GPointDouble &tip = *points[0], &otherTip = *points[1], &onSide = *points[2];
    const GVector3 axis = otherTip - tip, across = Cross(axis, onSide - tip);
    if (!normal && across.SquareLength() < s_AbsoluteAccuracySquare) return 1;
    const double halfWidth = std::sqrt(Math::Distance::SquareDistPtInfLine(onSide, tip, otherTip));
    Init(center ? *center : (tip + otherTip) * 0.5, normal ? *normal : across, xDir ? *xDir : axis,
         length ? *length : axis.Length(), width ? *width : 2.0 * halfWidth);
    return 0;
}

void FRoundSlot::InitNull() {
    GFeature::InitNull();
    Length = Width = 0.0;
}

bool FRoundSlot::operator*=(const Matrix3x4& matrix) {
    const GVector3 scales = GetScales(matrix);
    Length *= scales.x;
    Width *= scales.y;
    GFeature::operator*=(matrix);
    if (Width > Length) Init(Center, Normal, XDir, Length, Width);
    return true;
}

// ---- Measures

FCircle FRoundSlot::GetPositiveEndCircle() const { return FCircle(Center + HalfSide(*this), Normal, Width / 2.0); }
FCircle FRoundSlot::GetNegativeEndCircle() const { return FCircle(Center - HalfSide(*this), Normal, Width / 2.0); }

double FRoundSlot::GetPerimeter() const { return 2.0 * (Length - Width) + pi * Width; }

int FRoundSlot::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    GPointDouble corners[4];
    GetPositiveEndCircle().GetBoundingBox(corners[0], corners[1]);
    GetNegativeEndCircle().GetBoundingBox(corners[2], corners[3]);
    BoxOfCorners(corners, low, high);
    return 0;
}

short FRoundSlot::GetHighestPoint(const GVector3& direction, GPointDouble& point) const {
    const bool isNegative = Dot(direction, HalfSide(*this)) < 0.0;
    return (isNegative ? GetNegativeEndCircle() : GetPositiveEndCircle()).GetHighestPoint(direction, point);
}

GPointDouble FRoundSlot::GetClosestVertex(const GPointDouble& p) {
    const GVector3 tip = Length / 2.0 * XDir;
    const auto [a, b, c, d] = RectangleCorners(*this, Length - Width, Width);
    return NearestCorner(std::array{Center + tip, Center - tip, a, b, d, c}, p);
}

// The outline keeps half the width from the segment between the centres of the ends.
double FRoundSlot::PointDistance(const GPointDouble& p, bool full, GPointDouble* projection, GVector3* normal) const {
    const GVector3 q = p - Center;
    const double halfSide = std::abs(Length - Width) / 2.0;
    const double x = Dot(q, XDir), foot = std::clamp(x, -halfSide, halfSide);
    GVector3 outwards = (x - foot) * XDir + Dot(q, YDir) * YDir;
    const double inPlane = outwards.Normalize() - Width / 2.0, height = full ? Dot(q, Normal) : 0.0;
    if (outwards.equals({})) outwards = YDir;
    if (projection) *projection = Center + (foot * XDir + Width / 2.0 * outwards);
    if (normal) *normal = outwards;
    return std::sqrt(inPlane * inPlane + height * height);
}

// ---- Points

unsigned FRoundSlot::DiscretizeNumber(double deviation) const {
    return PointsOnCircle(Width / 2.0, Width > s_AbsoluteAccuracy ? deviation : 0.0);
}
double FRoundSlot::DiscretizeDeviation(unsigned count) const { return DeviationOfCircle(Width / 2.0, count); }

short FRoundSlot::DiscretGet(Multiline* line, Surface::Mesh* mesh, Cloud::PointCloud* cloud, double* deviation, double*,
                             double* step, int* count) const {
    const OutlineOutputs outputs(line, mesh, cloud, deviation, step, count);
    if (Length < s_AbsoluteAccuracy || Width < s_AbsoluteAccuracy) return outputs.TooFewPoints;

    const PointCounts planned = PlanPoints(*this, outputs.WantedDeviation(), outputs.WantedStep());
    unsigned points = planned.OnEnds + planned.OnSides;
    if (points >= 6 && outputs.WantsPoints()) points = outputs.Fill(DrawOutline(*this, planned));
    if (points < 6) return outputs.TooFewPoints;
    return outputs.Report(DiscretizeDeviation(planned.OnEnds), GetPerimeter() / (points - 1), points - 1);
}

// ---- Selection

int FRoundSlot::IsSelected(GCompSelRect& rectangle) {
    if (!IsSelectable(*this, rectangle.m_SelMask, SelMask::RoundSlots)) return 0;
    if (rectangle.m_SelType != GCompSelRect::ESelType::Inside || rectangle.m_ClippingPlane) {
        return SelectOutline(FeatureToMultiline(this, Width / 2.0 / 360.0), rectangle);
    }
    const ScopeBase scope = AlsoAllow(rectangle.m_SelMask, SelMask::Circles);
    return GetPositiveEndCircle().IsSelected(rectangle) && GetNegativeEndCircle().IsSelected(rectangle);
}

int FRoundSlot::IsSelected(GCompSel& pick) const {
    if (!IsSelectable(*this, pick.m_SelMask, SelMask::RoundSlots)) return 0;
    const bool anyHitWillDo = pick.m_ProjDir && !(pick.m_Flags & GCompSel::ClosestToRay);
    bool isHit = false;
    for (const double y : {Width / 2.0, -Width / 2.0}) {
        const GPointDouble middle = Center + y * YDir;
        if (PickOutline(*this, Multiline{middle + HalfSide(*this), middle - HalfSide(*this)}, pick)) isHit = true;
        if (isHit && anyHitWillDo) return 1;
    }
    for (const FCircle& end : {GetPositiveEndCircle(), GetNegativeEndCircle()}) {
        if (PickEnd(*this, end, pick)) isHit = true;
        if (isHit && anyHitWillDo) return 1;
    }
    return isHit;
}

// ---- Files

StoredForm FRoundSlot::GetStoredForm() const { return {.Type = StoredType::RoundSlot}; }
void FRoundSlot::WriteFields(FieldStream& fields) const { fields.Write(Length, Width); }
void FRoundSlot::ReadFields(FieldStream& fields) { fields.Read(Length, Width); }

}  // namespace kyl::Data::Feature
