// A measured polygon with as many sides as the nominal one, from whose normal and XDir its fit starts. All points
// count, whatever the RejectedPointCount. A fit that fails leaves an actual one without geometry.
//
// Its zone lies within a ZoneHalfThickness above 0 of the nominal plane. With a ZoneMargin above 0, however large, it
// ends at the square around the nominal inscribed circle.
#pragma once

#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/measured/MFeature.h"

namespace kyl::Data::Feature {

struct MeasuredRegularPolygonValues {
    // With other methods nothing is fitted.
    MF_CreateMethod_RegularPolygon CreateMethod = MF_CreateMethod_RegularPolygon::BestFit;
    std::array<std::uint32_t, 2> Reserved = {};  // only copied and stored
};

class MF_RegularPolygon : public MFeatureOf<MF_RegularPolygon, FRegularPolygon, MeasuredRegularPolygonValues> {
public:
    // The fit keeps those of the nominal element. They are neither copied nor stored.
    bool IsCenterFixed = false, IsNormalFixed = false, IsXDirFixed = false, IsInnerDiameterFixed = false;

    MF_RegularPolygon() = default;
    explicit MF_RegularPolygon(MF_CreateMethod_RegularPolygon method) { CreateMethod = method; }
    MF_RegularPolygon(const MF_RegularPolygon& other) : MFeatureOf(other) {}
    MF_RegularPolygon& operator=(const MF_RegularPolygon& other) {
        MFeatureOf::operator=(other);
        return *this;
    }
    void Reset(bool release) override;

    using MFeatureOf::SetNominal;
    int SetNominal(const GFeature& feature) override { return SetNominal(FRegularPolygon(feature)); }
    double GetInnerDiameter(MF_ELEMENT element) const { return Get(element, &FRegularPolygon::Size); }
    void SetInnerDiameter(MF_ELEMENT element, double size) { SetSize(element, &FRegularPolygon::Size, size); }

    // Made from polylines, points and square slots; measured also on meshes and clouds.
    unsigned GetAcceptedKinds(unsigned selector) const override;
    int ExtractCloud() override;
    int UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) override;
    int UpdateNominalFeature() override;  // keeps it, when the members give three points
    // Holes: GA; askew to the sheet GB; and brought onto the nominal plane GD.
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;

private:
    int Fit(PointCloud* rejected, Thermometer* progress);

    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
