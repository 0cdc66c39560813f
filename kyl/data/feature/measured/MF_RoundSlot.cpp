/*
 * Keeps a round slot with its points, but computes no slot from them. ExtractCloud selects points
 * by the nominal outline, and UpdateMeasuredFeature relates them to the actual slot, which has to
 * be set beforehand if the distances are to mean anything. UpdateNominalFeature checks the members
 * for enough points and then renews the nominal slot.
 */
#include "kyl/data/feature/measured/MF_RoundSlot.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/Measuring_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<MF_RoundSlot> Registration(StoredType::MeasuredRoundSlot);

}  // namespace

MFeature* FRoundSlot::CreateNewMeasuredFeature(unsigned method) const {
    return new (std::nothrow) MF_RoundSlot(MF_CreateMethod_RoundSlot(method));
}

int MF_RoundSlot::ExtractCloud() {
    return ExtractInOutline(*this, GFeatureType::RoundSlot, &FRoundSlot::Length, &FRoundSlot::Width);
}

int MF_RoundSlot::UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) {
    return Update(*this, [&] {
        const General::ThermProgressAutonomous busy(progress, 5.0);
        StoreDeviations(*this, rejected);
        // No fit means no deviation of a fit, so it is 0 after each update, and the update reports
        // success.
        StdDeviation = 0.0;
        return 0;
    });
}

int MF_RoundSlot::UpdateNominalFeature() {
    PointCloud points;
    // A failure returns before Refit, so the nominal slot is not renewed then.
    if (const int failed = GatherNominalPoints(*this, false, points)) return failed;
    // The callback sets nothing and reports success, which is why the new slot has no geometry.
    return Refit<FRoundSlot>(NominalFeature, [](FRoundSlot&) { return 0; });
}

unsigned MF_RoundSlot::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, OutlineMeasuredOn(Kind::RoundSlot), NominalOutline(Kind::RoundSlot));
}

StoredForm MF_RoundSlot::GetStoredForm() const { return {.Type = StoredType::MeasuredRoundSlot}; }
void MF_RoundSlot::WriteFields(FieldStream& fields) const { fields.Write(CreateMethod, Reserved); }
void MF_RoundSlot::ReadFields(FieldStream& fields) { fields.Read(CreateMethod, Reserved); }

}  // namespace kyl::Data::Feature
