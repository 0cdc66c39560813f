// A measured slot with round ends. It fits nothing: an update gives the points their distances to the actual slot that
// is there.
//
// Its zone lies within a ZoneHalfThickness above 0 of the nominal plane. With a ZoneMargin above 0, however large, it
// ends at the nominal outline.
#pragma once

#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/measured/MFeature.h"

namespace kyl::Data::Feature {

struct MeasuredRoundSlotValues {
    MF_CreateMethod_RoundSlot CreateMethod = {};  // it has no effect
    std::array<std::uint32_t, 4> Reserved = {};   // only copied and stored
};

class MF_RoundSlot : public MFeatureOf<MF_RoundSlot, FRoundSlot, MeasuredRoundSlotValues> {
public:
    MF_RoundSlot() = default;
    explicit MF_RoundSlot(MF_CreateMethod_RoundSlot method) { CreateMethod = method; }

    double GetLength(MF_ELEMENT element) const { return Get(element, &FRoundSlot::Length); }
    double GetWidth(MF_ELEMENT element) const { return Get(element, &FRoundSlot::Width); }
    void SetLength(MF_ELEMENT element, double size) { SetSize(element, &FRoundSlot::Length, size); }
    void SetWidth(MF_ELEMENT element, double size) { SetSize(element, &FRoundSlot::Width, size); }

    // Made from polylines, points and round slots; measured also on meshes and clouds.
    unsigned GetAcceptedKinds(unsigned selector) const override;
    int ExtractCloud() override;
    int UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) override;
    int UpdateNominalFeature() override;  // one without geometry, when the members give three points
    // Holes: DG; askew to the sheet DH; and brought onto the nominal plane DI. Studs likewise: IG, IH, II.
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;

private:
    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
