/*
 * Cuts the points of a plane out of a cloud, fits a plane to them and records how far they stray
 * from it. ExtractCloud picks the points, and UpdateMeasuredFeature calls Fit on them and then
 * derives the heights, the size and the standard deviation from the result. The nominal plane
 * guides each step: it places the zone, supplies the values that are fixed and decides to which
 * side the fitted normal points. UpdateNominalFeature makes that nominal plane, so it has to be
 * there before a zone or a fixed value can be used.
 */
#include "kyl/data/feature/measured/MF_Plane.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/Measuring_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<MF_Plane> Registration(StoredType::MeasuredPlane);

// A cosine of 0.95 is an angle of about 18 degrees.
constexpr double SteepestXDir = 0.95;  // its cosine with the normal; beyond, too little of it lies in the plane

}  // namespace

MFeature* FPlane::CreateNewMeasuredFeature(unsigned) const { return new (std::nothrow) MF_Plane; }

int MF_Plane::ExtractCloud() {
    // A margin of 0 counts as given and ends the zone at the nominal rectangle itself; a negative
    // one leaves the sides open.
    const bool hasMargin = ZoneMargin >= 0.0f;
    const auto select = [&](const FPlane& nominal, const GCloud& points, GCloud& zone) {
        const auto widen = [&](double size) {
            // The margin is added at both ends: a length of 100 with a margin of 5 gives 110.
            return hasMargin ? size + double(2.0f * ZoneMargin) : BeyondAll(points);
        };
        SelectFlatZone(nominal, {GFeatureType::Plane, widen(nominal.Length), widen(nominal.Width)}, ZoneHalfThickness,
                       points, zone);
    };
    return Extract(*this, {.HasZone = hasMargin || ZoneHalfThickness > 0.0f}, select);
}

int MF_Plane::Fit(PointCloud* rejected) {
    // With 0 the fit has no points to reject, whatever RejectedPointCount says.
    const unsigned rejectCount =
        CreateMethod == MF_CreateMethod_Plane::LeastSquares ? WholeCount(RejectedPointCount) : 0;
    // Each flag is multiplied by its bool, which gives the flag or 0. Without a nominal plane
    // there is nothing to hold on to, so nothing is fixed.
    const unsigned flags = getNominal() ? FPlane::FixCenter * IsCenterFixed | FPlane::FixNormal * IsNormalFixed : 0;
    // Three points are the fewest that determine a plane.
    return FitActual<FPlane>(*this, 3, [&](FPlane& actual, const GCloud& points, PointCloud& kept) {
        actual.Center = GetCenter(MF_NOMINAL);
        GVector3 normal = GetNormalDir(MF_NOMINAL);
        double largest = 0.0, rootMeanSquare = 0.0;
        const int result = points.BestPlane(rejectCount, actual.Center, normal, largest, rootMeanSquare, nullptr,
                                            ConvertIfGiven(rejected), &kept.Convert(), flags, nullptr);
        // A plane fits equally well with either of its two normals. Turning it to the nominal side
        // keeps the sign of the heights comparable with the nominal plane.
        normal = FacingLikeNominal(*this, normal);
        const GVector3 xDir = GetXDir(MF_NOMINAL);
        // An XDir close to the normal or to its opposite is not tried at all. If SetNormals
        // refuses the pair, the normal is set alone.
        if (std::abs(Dot(xDir, normal)) > SteepestXDir || actual.SetNormals(normal, xDir) != 0)
            actual.SetNormalDir(normal);
        return result;
    });
}

int MF_Plane::UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) {
    const General::ThermProgressAutonomous busy(progress, 5.0);
    return Update(*this, [&] {
        // A failed fit does not end the update: the steps below still run, and its code is
        // returned at the end. They read the actual plane, so they must follow the fit.
        const int result = Fit(rejected);
        const GCloud& points = MeasuredCloud.Convert();
        const GVector3 normal = GetNormalDir(MF_ACTUAL);
        const Range heights = Range::AlongAxis(points, GetCenter(MF_ACTUAL), normal);
        // Both keep their sign: points from 0.2 below the plane to 0.3 above it give -0.2 and 0.3.
        LowestDeviation = heights.Low, HighestDeviation = heights.High;
        if (FPlane* const actual = Select<FPlane>(MF_ACTUAL)) DrawAround(points, IsCenterFixed, *actual);
        StdDeviation = points.GetStdDevOfDist2Plane(GetCenter(MF_ACTUAL), normal, nullptr, false);
        StoreDeviations(*this, rejected);
        return result;
    });
}

int MF_Plane::UpdateNominalFeature() {
    const FPlane* const plane = GetOnlyNominal<FPlane>(*this);
    // Without a single plane as its member, a fresh MF_Plane does the fitting, with default
    // settings instead of those of this feature.
    if (!plane) return MeasureNominal(*this, MF_Plane());
    return SetNominal(FPlane(plane->Center, plane->Normal, plane->XDir, plane->Length, plane->Width));
}

unsigned MF_Plane::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, SurfaceMeasuredOn, NominalSurface(Kind::Plane));
}

StoredForm MF_Plane::GetStoredForm() const { return StoredForm::PassingErrorsOn(StoredType::MeasuredPlane); }
void MF_Plane::WriteFields(FieldStream& fields) const {
    // ReadFields must name the same fields in the same order, or stored planes are read wrongly.
    fields.Write(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsNormalFixed, HasThirdConstraint,
                 Reserved);
}
void MF_Plane::ReadFields(FieldStream& fields) {
    fields.Read(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsNormalFixed, HasThirdConstraint,
                Reserved);
}

}  // namespace kyl::Data::Feature
