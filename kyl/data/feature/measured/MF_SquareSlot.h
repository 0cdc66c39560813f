// A measured slot with square ends. A fit that fails leaves an actual one without geometry.
//
// Its zone lies within a ZoneHalfThickness above 0 of the nominal plane. With a ZoneMargin above 0, however large, it
// ends at the nominal outline.
#pragma once

#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/feature/measured/MFeature.h"

namespace kyl::Data::Feature {

struct MeasuredSquareSlotValues {
    MF_CreateMethod_SquareSlot CreateMethod = MF_CreateMethod_SquareSlot::BestFit;  // with others nothing is fitted
    std::array<std::uint32_t, 4> Reserved = {};                                     // only copied and stored
};

class MF_SquareSlot : public MFeatureOf<MF_SquareSlot, FSquareSlot, MeasuredSquareSlotValues> {
public:
    // The fit keeps those of the nominal element. They are neither copied nor stored.
    bool IsCenterFixed = false, IsNormalFixed = false, IsXDirFixed = false, IsLengthFixed = false, IsWidthFixed = false;

    MF_SquareSlot() = default;
    explicit MF_SquareSlot(MF_CreateMethod_SquareSlot method) { CreateMethod = method; }
    MF_SquareSlot(const MF_SquareSlot& other) : MFeatureOf(other) {}
    MF_SquareSlot& operator=(const MF_SquareSlot& other) {
        MFeatureOf::operator=(other);
        return *this;
    }
    void Reset(bool release) override;

    using MFeatureOf::SetNominal;
    int SetNominal(const GFeature& feature) override { return SetNominal(FSquareSlot(feature)); }
    double GetLength(MF_ELEMENT element) const { return Get(element, &FSquareSlot::Length); }
    double GetWidth(MF_ELEMENT element) const { return Get(element, &FSquareSlot::Width); }
    void SetLength(MF_ELEMENT element, double size) { SetSize(element, &FSquareSlot::Length, size); }
    void SetWidth(MF_ELEMENT element, double size) { SetSize(element, &FSquareSlot::Width, size); }

    // Made from polylines, points and square slots; measured also on meshes and clouds.
    unsigned GetAcceptedKinds(unsigned selector) const override;
    int ExtractCloud() override;
    int UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) override;
    int UpdateNominalFeature() override;  // keeps it, when the members give three points
    // Holes: EG; askew to the sheet EH; and brought onto the nominal plane EI.
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;
    // All points that are measured on become MeasuredCloud; the parameters must ask for the complete cloud. Throws
    // E_QZMM_Exception, also for too few.
    void ExtractCloud_EG(const QZMM::InputParameter& params, QZMM::OutputInformation& output);

private:
    int Fit(PointCloud* rejected, Thermometer* progress);

    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
