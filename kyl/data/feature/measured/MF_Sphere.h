// A measured sphere. Its zone is the shell within a ZoneMargin above 0 of the nominal sphere.
#pragma once

#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/measured/MFeature.h"

namespace kyl::Data::Feature {

struct MeasuredSphereValues {
    MF_CreateMethod_Sphere CreateMethod = MF_CreateMethod_Sphere::LeastSquares;  // with others nothing is fitted
    double LowestDeviation = 0.0, HighestDeviation = 0.0;  // of the distances from the actual centre
    bool IsCenterFixed = false, IsRadiusFixed = false;     // the fit keeps those of the nominal sphere
    std::array<std::uint32_t, 5> Reserved = {};            // only copied and stored
};

class MF_Sphere : public MFeatureOf<MF_Sphere, FSphere, MeasuredSphereValues> {
public:
    double GetRadius(MF_ELEMENT element) const { return Get(element, &FSphere::Radius); }
    void SetRadius(MF_ELEMENT element, double size) { SetSize(element, &FSphere::Radius, size); }

    // Measured on clouds; made from spheres.
    unsigned GetAcceptedKinds(unsigned selector) const override;
    int ExtractCloud() override;
    int UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) override;
    int UpdateNominalFeature() override;  // a single sphere, and nothing else
    // LC: a ball that stands out of the sheet. Its centre is brought onto the sheet, along the nominal normal.
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;

private:
    int Fit(PointCloud* rejected);

    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
