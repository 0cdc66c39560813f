// A measured cylinder. The fit starts from the nominal one, whose axis should point the right way within some 15
// degrees, or 5 where a zone picks the points: else it may end at another cylinder. The actual one reaches as far as
// the points.
//
// Its zone is a tube: within a ZoneMargin above 0 of the nominal radius, and longer at both ends by a ZoneHalfThickness
// of 0 or more. Where one of the two is missing, the tube has no end.
#pragma once

#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/measured/MFeature.h"

namespace kyl::Data::Feature {

struct MeasuredCylinderValues {
    MF_CreateMethod_Cylinder CreateMethod = MF_CreateMethod_Cylinder::LeastSquares;  // others reject no points
    double LowestDeviation = 0.0, HighestDeviation = 0.0;  // of the distances from the actual axis
    // The fit keeps those of the nominal cylinder. The centre may still slide along the axis.
    bool IsCenterFixed = false, IsNormalFixed = false, IsRadiusFixed = false;
    std::array<std::uint32_t, 7> Reserved = {};  // only copied and stored
};

class MF_Cylinder : public MFeatureOf<MF_Cylinder, FCylinder, MeasuredCylinderValues> {
public:
    double GetRadius(MF_ELEMENT element) const { return Get(element, &FCylinder::Radius); }
    double GetLength(MF_ELEMENT element) const { return Get(element, &FCylinder::Length); }
    void SetRadius(MF_ELEMENT element, double size) { SetSize(element, &FCylinder::Radius, size); }
    void SetLength(MF_ELEMENT element, double size) { SetSize(element, &FCylinder::Length, size); }

    // Measured on meshes and clouds; made from cylinders.
    unsigned GetAcceptedKinds(unsigned selector) const override;
    int ExtractCloud() override;
    int UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) override;
    int UpdateNominalFeature() override;  // a single cylinder, and nothing else
    // Studs: LB and LD; LG from their top, which R1 below 0 cuts out; LH on the sheet, but with the wall counted from
    // the top. Holes: LE; and brought onto the nominal plane LEH.
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;
    int Compute_LH(QZMM::InputParameter& params, QZMM::OutputInformation& output);  // that code alone

private:
    int Fit(PointCloud* rejected);

    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
