// A measured plane. The actual plane gets the size of the points, and the nominal XDir as far as it can.
//
// Its zone is a box: the nominal rectangle, wider by a ZoneMargin of 0 or more, and ZoneHalfThickness to both sides of
// it. Where one of the two is missing, the box has no end.
#pragma once

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/measured/MFeature.h"

namespace kyl::Data::Feature {

struct MeasuredPlaneValues {
    MF_CreateMethod_Plane CreateMethod = MF_CreateMethod_Plane::LeastSquares;  // others reject no points
    double LowestDeviation = 0.0, HighestDeviation = 0.0;                      // of the heights over the actual plane
    bool IsCenterFixed = false, IsNormalFixed = false;  // the fit keeps those of the nominal plane
    bool HasThirdConstraint = false;                    // it has no effect
    std::array<std::uint32_t, 1> Reserved = {};         // only copied and stored
};

class MF_Plane : public MFeatureOf<MF_Plane, FPlane, MeasuredPlaneValues> {
public:
    double GetLength(MF_ELEMENT element) const { return Get(element, &FPlane::Length); }
    double GetWidth(MF_ELEMENT element) const { return Get(element, &FPlane::Width); }
    void SetLength(MF_ELEMENT element, double size) { SetSize(element, &FPlane::Length, size); }
    void SetWidth(MF_ELEMENT element, double size) { SetSize(element, &FPlane::Width, size); }

    // Measured on clouds; made from planes.
    unsigned GetAcceptedKinds(unsigned selector) const override;
    int ExtractCloud() override;
    int UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) override;
    int UpdateNominalFeature() override;  // a single plane, or the one fitted to the members

private:
    int Fit(PointCloud* rejected);

    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
