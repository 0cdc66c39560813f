// A measured circle. Among two circles or more, each counts with its centre only: that gives the circle through holes.
//
// Its zone is a ring: within ZoneMargin of the nominal radius, and ZoneHalfThickness of its plane. Where one of the two
// isn't above 0, the ring has no end. All points in it count: around a hole in a sheet they make the circle too large.
//
// The automotive processing looks for the rim. Where a hole has no wall, and the data count as noisy, as clouds do by
// default, the radius comes out larger by 0.7 to 1.4 point spacings. If the noise is below a third of the spacing, set
// QZ_COMPUTATION_STRATEGY__NOISY_DATA to false: that leaves a quarter of a spacing.
#pragma once

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/measured/MFeature.h"

namespace kyl::Data::Feature {

struct MeasuredCircleValues {
    MF_CreateMethod_Circle CreateMethod = MF_CreateMethod_Circle::LeastSquares;  // with unnamed ones nothing is fitted
    double LowestDeviation = 0.0, HighestDeviation = 0.0;                      // of the distances from the actual axis
    bool IsCenterFixed = false, IsNormalFixed = false, IsRadiusFixed = false;  // the fit keeps the nominal ones
    std::array<std::uint32_t, 5> Reserved = {};                                // only copied and stored
};

class MF_Circle : public MFeatureOf<MF_Circle, FCircle, MeasuredCircleValues> {
public:
    MF_Circle() = default;
    explicit MF_Circle(MF_CreateMethod_Circle method) { CreateMethod = method; }

    double GetRadius(MF_ELEMENT element) const { return Get(element, &FCircle::Radius); }
    void SetRadius(MF_ELEMENT element, double size) { SetSize(element, &FCircle::Radius, size); }

    // Made from polylines, points and circles; measured also on meshes, clouds and measured circles.
    unsigned GetAcceptedKinds(unsigned selector) const override;
    int ExtractCloud() override;
    int UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) override;
    int UpdateNominalFeature() override;  // the circle fitted to the members
    // Holes: CA; askew to the sheet CB; and brought onto the nominal plane CD. Studs likewise: HA, HB, HD.
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;

private:
    int Fit(PointCloud* rejected, Thermometer* progress);

    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
