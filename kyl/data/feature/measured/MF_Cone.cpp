// The points near the nominal cone are those inside a wider cone but not in a narrower one. The fitted cone is then
// turned so that its axis runs like the nominal one.
#include "kyl/data/feature/measured/MF_Cone.h"

#include <numbers>

#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/Measuring_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<MF_Cone> Registration(StoredType::MeasuredCone);

// The cone is a copy, as it may be reversed here. After that its base is the wider end, which the
// tests against the margin below rely on.
void SelectShell(FCone cone, double margin, double beyond, const GCloud& points, GCloud& zone) {
    if (cone.TopRadius > cone.BaseRadius) cone.Reverse();
    // Both radii change by the same amount, and the base moves back by as much as the far end
    // moves out: a length of 10 with 2 beyond becomes 14.
    const auto widened = [&](double by) {
        return FCone(cone.Center - beyond * cone.Normal, cone.Normal, cone.BaseRadius + by, cone.TopRadius + by,
                     AtLeastTiny(cone.Length + 2.0 * beyond));
    };
    // With a base radius of 4 and a margin of 5 no narrower cone is left, so everything in the
    // wider one goes straight to the zone.
    const bool isHollow = cone.BaseRadius > margin;
    GCloud inOuter;
    SplitByShape(points, widened(margin), {.Inside = isHollow ? &inOuter : &zone});
    if (!isHollow) return;

    // With radii 10 and 2, length 8 and margin 4, the inner base is 6 and the tip comes after 8 *
    // 6 / (10 - 2) = 6. The divisor can't be 0 there, since the top radius is at most the margin
    // and the base radius above it.
    FCone inner = widened(-margin);
    // It keeps the nominal angle, and so comes to its tip before the end.
    if (cone.TopRadius <= margin) inner.Length = cone.Length * inner.BaseRadius / (cone.BaseRadius - cone.TopRadius);
    SplitByShape(inOuter, inner, {.Outside = &zone});
}

}  // namespace

MFeature* FCone::CreateNewMeasuredFeature(unsigned) const { return new (std::nothrow) MF_Cone; }

// Radii of 10 and 6 over a length of 4 give 45 degrees; a top wider than the base gives a negative
// angle. With atan2 a length of 0 needs no division.
double MF_Cone::GetAngle(MF_ELEMENT element) const {
    return std::atan2(GetBaseRadius(element) - GetTopRadius(element), GetLength(element));
}
double MF_Cone::GetAngleDegree(MF_ELEMENT element) const { return GetAngle(element) * (180.0 / std::numbers::pi); }

void MF_Cone::SetAngle(MF_ELEMENT element, double radians) {
    if (FCone* const cone = Select<FCone>(element)) cone->SetAngle(radians, UpdateConeAccordingToAngle::KeepBaseRadius);
}
void MF_Cone::SetAngleDegree(MF_ELEMENT element, double degrees) { SetAngle(element, degrees * Degree); }

int MF_Cone::ExtractCloud() {
    const double margin = ZoneMargin, beyond = ZoneHalfThickness;
    const auto select = [&](const FCone& nominal, const GCloud& points, GCloud& zone) {
        if (margin > 0.0) return SelectShell(nominal, margin, std::max(beyond, 0.0), points, zone);
        // The slab is measured from the middle of the cone. For a length of 10 with 2 beyond, the
        // margin is 7 around 5, so it reaches from -2 to 12 along the axis.
        const FPlane middle(nominal.Center + nominal.Length / 2.0 * nominal.Normal, nominal.Normal);
        SplitByShape(points, middle, {.Margin = nominal.Length / 2.0 + beyond, .Inside = &zone});
    };
    // Here 0 beyond the ends is enough for a zone, because the nominal length already bounds the
    // slab.
    return Extract(*this, {.HasZone = margin > 0.0 || beyond >= 0.0, .Fewest = 5}, select);
}

int MF_Cone::Fit(PointCloud* rejected, Thermometer* progress) {
    const GCloud& points = MeasuredCloud.Convert();
    PointCloud kept;
    Data::Cloud::BestCone best;
    const int result = FitCone(points, best, {.Progress = progress},
                               {.Count = WholeCount(RejectedPointCount), .Rejected = rejected, .Kept = &kept});
    // Only this result leaves the actual cone and the measured cloud untouched. After others the
    // values are stored all the same, and the result is passed on at the end.
    if (result == GCloud::FitResult::NullVector) return result;

    // The setters below need a cone to write to; one from an earlier fit is reused.
    if (!getResult()) ActualFeature = std::make_unique<FCone>();
    SetCenter(MF_ACTUAL, best.NarrowEnd);
    SetNormalDir(MF_ACTUAL, best.Axis);
    SetBaseRadius(MF_ACTUAL, best.Radius);
    SetLength(MF_ACTUAL, best.Length);
    // The angle comes after base radius and length, because setting it derives the top radius from
    // them.
    SetAngleDegree(MF_ACTUAL, best.HalfAngle);
    // An axis at a right angle to the nominal one is reversed too.
    if (Dot(best.Axis, GetNormalDir(MF_NOMINAL)) <= 0.0) ActualFeature->Reverse();

    const Range distances = RangeOf([&](double* range) { points.GetRangeOfDist2Cone(*getResult(), range); });
    LowestDeviation = distances.Low, HighestDeviation = distances.High;
    StdDeviation = best.Deviation;
    // This must follow the range of distances, which covers the rejected points as well; from here
    // on the cloud has only the kept ones.
    MeasuredCloud = kept;
    return result;
}

int MF_Cone::UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) {
    // It works through its lifetime and so needs a name: a temporary would be gone before the fit
    // begins.
    const General::ThermProgressAutonomous busy(progress, 5.0);
    return Update(*this, [&] { return Fit(rejected, progress); });
}

int MF_Cone::UpdateNominalFeature() {
    const FCone* const cone = GetOnlyNominal<FCone>(*this);
    // A single cone is taken over as it is, without a fit. Otherwise a fresh MF_Cone is handed
    // over, with default settings instead of those of this feature.
    return cone ? SetNominal(*cone) : MeasureNominal(*this, MF_Cone());
}

// Unlike circles, cones can't be measured on what they are made from: the first mask has clouds,
// the second fitted features and cones.
unsigned MF_Cone::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, SurfaceMeasuredOn, NominalSurface(Kind::Cone));
}

StoredForm MF_Cone::GetStoredForm() const { return StoredForm::PassingErrorsOn(StoredType::MeasuredCone); }
// CreateMethod and Reserved are stored though nothing here uses them. Leaving one out, or changing
// the order in only one of the two methods, would shift all that follows.
void MF_Cone::WriteFields(FieldStream& fields) const {
    fields.Write(CreateMethod, LowestDeviation, HighestDeviation, Reserved);
}
void MF_Cone::ReadFields(FieldStream& fields) {
    fields.Read(CreateMethod, LowestDeviation, HighestDeviation, Reserved);
}

}  // namespace kyl::Data::Feature
