/*
 * Fits a regular polygon with the nominal number of sides to the measured points.
 * UpdateMeasuredFeature clears the deviation and calls Fit for the BestFit method alone. Fit
 * starts from the nominal values, turns XDir to suit the polygon fit and back again, and then
 * replaces the actual polygon, the cloud and the stored deviations, in this order. The flags for
 * fixed values are read at each fit and cleared by Reset.
 */
#include "kyl/data/feature/measured/MF_RegularPolygon.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/Measuring_internal.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<MF_RegularPolygon> Registration(StoredType::MeasuredRegularPolygon);

}  // namespace

MFeature* FRegularPolygon::CreateNewMeasuredFeature(unsigned method) const {
    // A number other than that of BestFit gives a feature whose update fits nothing.
    return new (std::nothrow) MF_RegularPolygon(MF_CreateMethod_RegularPolygon(method));
}

void MF_RegularPolygon::Reset(bool release) {
    MFeatureOf::Reset(release);
    // These flags lie outside MeasuredRegularPolygonValues, so resetting those values does not
    // reach them.
    IsCenterFixed = IsNormalFixed = IsXDirFixed = IsInnerDiameterFixed = false;
}

int MF_RegularPolygon::ExtractCloud() {
    // The one size serves as length and width, so an inscribed diameter of 10 gives a square of 10
    // by 10.
    return ExtractInOutline(*this, GFeatureType::SquareSlot, &FRegularPolygon::Size, &FRegularPolygon::Size);
}

int MF_RegularPolygon::Fit(PointCloud* rejected, Thermometer* progress) {
    FixedValues fixed(*this);
    const std::uint64_t sides = Get(MF_NOMINAL, &FRegularPolygon::SideCount);
    fixed.Normal = GetNormalDir(MF_NOMINAL);  // it starts there, fixed or not
    // The fit wants XDir turned by an amount that depends on the number of sides. The call with
    // -1.0 below takes the turn back, so both need the same number.
    fixed.XDir = TurnForPolygonFit(GetXDir(MF_NOMINAL), fixed.Normal, sides, 1.0);
    double size = fixed.Take(IsInnerDiameterFixed, FRegularPolygon::FixSize, GetInnerDiameter(MF_NOMINAL));
    fixed.Flags |= unsigned(GCloud::BestRectangleForce::ForceSquare);  // or four sides would give a rectangle
    double otherSize = 0.0, largest = 0.0;
    PointCloud kept;
    // The centre, normal, XDir and size go in as starting or fixed values and are used below as
    // the result. StdDeviation is filled directly.
    const int result = MeasuredCloud.Convert().BestN_Polygon(0, fixed.Flags, sides, fixed.Center, fixed.Normal,
                                                             fixed.XDir, size, otherSize, largest, StdDeviation,
                                                             ConvertIfGiven(rejected), &kept.Convert(), progress);
    // It turns about the normal as it is after the fit, no longer about the nominal one.
    fixed.XDir = TurnForPolygonFit(fixed.XDir, fixed.Normal, sides, -1.0);
    // A new polygon replaces the old one even if the fit failed, so no geometry of an earlier fit
    // remains.
    ActualFeature = std::make_unique<FRegularPolygon>();
    if (result == 0) Select<FRegularPolygon>(MF_ACTUAL)->Init(fixed.Center, fixed.Normal, fixed.XDir, sides, size);
    // The cloud is replaced only after the fit has read it, and before the deviations are stored
    // for it.
    MeasuredCloud = kept;
    StoreDeviations(*this, rejected);
    return result;
}

int MF_RegularPolygon::UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) {
    return Update(*this, [&] {
        StdDeviation = 0.0;
        return CreateMethod == MF_CreateMethod_RegularPolygon::BestFit ? Fit(rejected, progress) : 0;
    });
}

int MF_RegularPolygon::UpdateNominalFeature() {
    PointCloud points;
    // The gathered points are dropped here; just the code of the gathering is passed on.
    return GatherNominalPoints(*this, false, points);
}

unsigned MF_RegularPolygon::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, OutlineMeasuredOn(Kind::SquareSlot), NominalOutline(Kind::SquareSlot));
}

StoredForm MF_RegularPolygon::GetStoredForm() const { return {.Type = StoredType::MeasuredRegularPolygon}; }
void MF_RegularPolygon::WriteFields(FieldStream& fields) const { fields.Write(CreateMethod, Reserved); }
void MF_RegularPolygon::ReadFields(FieldStream& fields) { fields.Read(CreateMethod, Reserved); }

}  // namespace kyl::Data::Feature
