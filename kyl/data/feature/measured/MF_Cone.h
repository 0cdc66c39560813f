// A measured cone. The base of the actual one is its wider end. The points get no distances as values.
//
// With a ZoneMargin above 0 its zone is the shell between a wider and a narrower nominal cone, both longer at each end
// by ZoneHalfThickness. Else, with a ZoneHalfThickness of 0 or more, it is all that lies between these ends.
#pragma once

#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/measured/MFeature.h"

namespace kyl::Data::Feature {

struct MeasuredConeValues {
    MF_CreateMethod_Cone CreateMethod = {};                // it has no effect
    double LowestDeviation = 0.0, HighestDeviation = 0.0;  // from the actual cone, rejected points included
    std::array<std::uint32_t, 9> Reserved = {};            // only copied and stored
};

class MF_Cone : public MFeatureOf<MF_Cone, FCone, MeasuredConeValues> {
public:
    double GetBaseRadius(MF_ELEMENT element) const { return Get(element, &FCone::BaseRadius); }
    double GetLength(MF_ELEMENT element) const { return Get(element, &FCone::Length); }
    void SetBaseRadius(MF_ELEMENT element, double size) { SetSize(element, &FCone::BaseRadius, size); }
    void SetLength(MF_ELEMENT element, double size) { SetSize(element, &FCone::Length, size); }
    double GetTopRadius(MF_ELEMENT element) const { return Get(element, &FCone::TopRadius); }
    void SetTopRadius(MF_ELEMENT element, double size) { Set(element, &FCone::TopRadius, std::max(size, 0.0)); }
    // The half angle by which the cone narrows. Setting it changes the top radius.
    double GetAngle(MF_ELEMENT element) const;
    double GetAngleDegree(MF_ELEMENT element) const;
    void SetAngle(MF_ELEMENT element, double radians);
    void SetAngleDegree(MF_ELEMENT element, double degrees);

    // Measured on clouds; made from cones.
    unsigned GetAcceptedKinds(unsigned selector) const override;
    int ExtractCloud() override;
    int UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) override;
    int UpdateNominalFeature() override;  // a single cone, or the one fitted to the members
    // Studs: LA; LF from their top, which R1 below 0 cuts out.
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;

private:
    int Fit(PointCloud* rejected, Thermometer* progress);

    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
