// A circle is fitted to points around the nominal one: a flat ring as wide and as thick as the zone says. What is held
// of the nominal circle keeps its value in the fit. Of several measured circles, the centres are the points.
#include "kyl/data/feature/measured/MF_Circle.h"

#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/Measuring_internal.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<MF_Circle> Registration(StoredType::MeasuredCircle);

// Of GCloud::BestCircle and BestCircularity.
using Flag = GCloud::CircleFit;

bool HasSeveralCircles(const std::unique_ptr<GGroup>& table) { return table && table->getCircleNumber() >= 2; }

}  // namespace

// The number is taken over unchecked. One that names no known method still gives an object, but
// its Fit does nothing. The result is null when memory runs out.
MFeature* FCircle::CreateNewMeasuredFeature(unsigned method) const {
    return new (std::nothrow) MF_Circle(MF_CreateMethod_Circle(method));
}

int MF_Circle::ExtractCloud() {
    // Without a margin above 0 the radius sets no limit: the circle is made as large as BeyondAll
    // says for these points, and only the thickness selects. One of the two values above 0 is
    // enough to have a zone.
    const bool hasMargin = ZoneMargin > 0.0f;
    const auto select = [&](const FCircle& nominal, const GCloud& points, GCloud& zone) {
        const FlatZone ring{GFeatureType::Circle, hasMargin ? nominal.Radius : BeyondAll(points), 0.0,
                            hasMargin ? double(ZoneMargin) : 0.0};
        SelectFlatZone(nominal, ring, ZoneHalfThickness, points, zone);
    };
    return Extract(
        *this,
        {.HasZone = hasMargin || ZoneHalfThickness > 0.0f, .CentersOfCircles = HasSeveralCircles(MeasuredOnTable)},
        select);
}

int MF_Circle::Fit(PointCloud* rejected, Thermometer* progress) {
    const bool byCircularity = CreateMethod == MF_CreateMethod_Circle::BestCircularity;
    // Other methods count as success and leave the actual circle as it was.
    if (!byCircularity && CreateMethod != MF_CreateMethod_Circle::LeastSquares) return 0;

    return FitActual<FCircle>(*this, 3, [&](FCircle& actual, const GCloud& points, PointCloud& kept) {
        unsigned flags = byCircularity ? GCloud::CircularityFit::RejectingInPlane : 0u;
        GVector3 normal;
        // The radius is a reference to the mean entry of the ring. BestCircularity fills the whole
        // ring and BestCircleOf only the radius, yet both leave the result in the same place.
        double ring[4] = {}, &radius = ring[GCloud::Ring::Mean];
        // What is kept must be filled in before the fit, which takes the value from the same
        // variables it returns results in. Without a nominal circle the three switches have no
        // effect.
        if (const FCircle* const nominal = getNominal()) {
            // Multiplying by byCircularity adds the second flag for that method only, as false
            // makes it 0. The comma keeps the assignment under the same condition.
            if (IsRadiusFixed) flags |= Flag::KeepRadius | Flag::FromRadius * byCircularity, radius = nominal->Radius;
            if (IsCenterFixed)
                flags |= Flag::KeepCentre | Flag::FromCentre * byCircularity, actual.Center = nominal->Center;
            if (IsNormalFixed) flags |= Flag::KeepNormal, normal = nominal->Normal;
        }
        const unsigned rejectCount = WholeCount(RejectedPointCount);
        double rootMeanSquare = 0.0;
        const int result = byCircularity ? points.BestCircularity(rejectCount, actual.Center, normal, ring, flags,
                                                                  rootMeanSquare, nullptr, rejected, &kept, progress)
                                         : BestCircleOf(points, actual.Center, normal, radius,
                                                        {.Flags = flags, .InPlane = true, .Progress = progress},
                                                        {.Count = rejectCount, .Rejected = rejected, .Kept = &kept});
        actual.SetRadius(radius);
        // A plane has two opposite normals, and the fit may find either, so it is turned to the
        // nominal side.
        const short hasNoPlane = actual.SetNormalDir(FacingLikeNominal(*this, normal));
        // An error of the fit goes before that of the normal, which is reported only if the fit
        // itself succeeded.
        return result != 0 ? result : int(hasNoPlane);
    });
}

// The distances refer to the actual circle, so they are taken after the fit. They are also taken
// when the fit fails or is skipped, and the fit's result is still the one returned.
int MF_Circle::UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) {
    return Update(*this, [&] {
        const int result = Fit(rejected, progress);
        MeasureFromAxis(*this);
        StoreDeviations(*this, rejected);
        return result;
    });
}

int MF_Circle::UpdateNominalFeature() {
    PointCloud points;
    // On failure this returns before the nominal circle is touched.
    if (const int failed = GatherNominalPoints(*this, HasSeveralCircles(NominalTable), points)) return failed;
    return Refit<FCircle>(NominalFeature, [&](FCircle& nominal) {
        GVector3 normal;
        double radius = 0.0;
        // No flags are set and a default Rejection is passed: neither the fixed values nor
        // RejectedPointCount of this feature play a part here. The normal keeps the side the fit
        // gives it.
        const int result =
            BestCircleOf(points.Convert(), nominal.Center, normal, radius, {.InPlane = true}, Data::Cloud::Rejection());
        nominal.SetNormalDir(normal);
        nominal.SetRadius(radius);
        return result;
    });
}

unsigned MF_Circle::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, OutlineMeasuredOn(Kind::Circle), NominalOutline(Kind::Circle));
}

StoredForm MF_Circle::GetStoredForm() const { return StoredForm::PassingErrorsOn(StoredType::MeasuredCircle); }
// The order of the fields is the stored layout. ReadFields must name the same ones in the same
// order, or values end up in the wrong members.
void MF_Circle::WriteFields(FieldStream& fields) const {
    fields.Write(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsNormalFixed, IsRadiusFixed,
                 Reserved);
}
void MF_Circle::ReadFields(FieldStream& fields) {
    fields.Read(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsNormalFixed, IsRadiusFixed, Reserved);
}

}  // namespace kyl::Data::Feature
