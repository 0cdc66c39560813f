/*
 * Fits a rectangle to the measured points and keeps it as the actual slot. UpdateMeasuredFeature
 * clears the deviation and calls Fit for the BestFit method alone. Fit collects the fixed values
 * and their flags, lets the cloud find the rectangle, and then replaces the actual slot, the cloud
 * and the stored deviations, in this order. The flags for fixed values belong to the object and
 * are cleared by Reset.
 */
#include "kyl/data/feature/measured/MF_SquareSlot.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/Measuring_internal.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<MF_SquareSlot> Registration(StoredType::MeasuredSquareSlot);

}  // namespace

MFeature* FSquareSlot::CreateNewMeasuredFeature(unsigned method) const {
    return new (std::nothrow) MF_SquareSlot(MF_CreateMethod_SquareSlot(method));
}

void MF_SquareSlot::Reset(bool release) {
    MFeatureOf::Reset(release);
    // They are not part of MeasuredSquareSlotValues and have to be cleared one by one; a new flag
    // must be added here too.
    IsCenterFixed = IsNormalFixed = IsXDirFixed = IsLengthFixed = IsWidthFixed = false;
}

int MF_SquareSlot::ExtractCloud() {
    return ExtractInOutline(*this, GFeatureType::SquareSlot, &FSquareSlot::Length, &FSquareSlot::Width);
}

int MF_SquareSlot::Fit(PointCloud* rejected, Thermometer* progress) {
    FixedValues fixed(*this);
    // Take is given the flag, its bit for the fit and the nominal value, so fixed.Flags is
    // complete only after both calls.
    double length = fixed.Take(IsLengthFixed, FSquareSlot::FixLength, GetLength(MF_NOMINAL));
    double width = fixed.Take(IsWidthFixed, FSquareSlot::FixWidth, GetWidth(MF_NOMINAL));
    double largest = 0.0;
    PointCloud kept;
    // The variables passed in carry the starting or fixed values and are used below as the result.
    // StdDeviation is written directly, even though the slot is set only on success.
    const int result = MeasuredCloud.Convert().BestRectangle(
        WholeCount(RejectedPointCount), GCloud::BestRectangleForce(fixed.Flags), fixed.Center, fixed.Normal, fixed.XDir,
        length, width, largest, StdDeviation, ConvertIfGiven(rejected), &kept.Convert(), progress);
    // A rectangle fits as well with the opposite normal, so the side is taken from the nominal
    // slot before Init uses it.
    fixed.Normal = FacingLikeNominal(*this, fixed.Normal);
    ActualFeature = std::make_unique<FSquareSlot>();
    if (result == 0) Select<FSquareSlot>(MF_ACTUAL)->Init(fixed.Center, fixed.Normal, fixed.XDir, length, width);
    // On a failure, too, the cloud becomes what the fit put into kept.
    MeasuredCloud = kept;
    StoreDeviations(*this, rejected);
    return result;
}

int MF_SquareSlot::UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) {
    return Update(*this, [&] {
        StdDeviation = 0.0;
        // Other methods report 0 and leave the deviation at the 0 set above.
        return CreateMethod == MF_CreateMethod_SquareSlot::BestFit ? Fit(rejected, progress) : 0;
    });
}

int MF_SquareSlot::UpdateNominalFeature() {
    PointCloud points;
    // The points serve just this check and are dropped.
    return GatherNominalPoints(*this, false, points);
}

unsigned MF_SquareSlot::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, OutlineMeasuredOn(Kind::SquareSlot), NominalOutline(Kind::SquareSlot));
}

StoredForm MF_SquareSlot::GetStoredForm() const { return {.Type = StoredType::MeasuredSquareSlot}; }
void MF_SquareSlot::WriteFields(FieldStream& fields) const { fields.Write(CreateMethod, Reserved); }
void MF_SquareSlot::ReadFields(FieldStream& fields) { fields.Read(CreateMethod, Reserved); }

}  // namespace kyl::Data::Feature
