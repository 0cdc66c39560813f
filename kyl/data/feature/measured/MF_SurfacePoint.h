// A measured point of a surface: the nominal one, and where its normal meets the scanned data.
#pragma once

#include "kyl/data/feature/fitted/FSurfacePoint.h"
#include "kyl/data/feature/measured/MFeature.h"

namespace kyl::Data::Feature {

class MF_SurfacePoint : public UnfittedMFeatureOf<MF_SurfacePoint, FSurfacePoint> {
public:
    // Whether the processing may leave out points that face away. Neither copied, stored nor reset.
    bool FilterByNormal = true;

    MF_SurfacePoint() = default;
    MF_SurfacePoint(const MF_SurfacePoint& other) : UnfittedMFeatureOf(other) {}
    MF_SurfacePoint& operator=(const MF_SurfacePoint& other) {
        MFeatureOf::operator=(other);
        return *this;
    }

    // Measured on meshes and clouds; made from surface points.
    unsigned GetAcceptedKinds(unsigned selector) const override;

    // QZ_PROCESSING_AA (algo/feature/qzmm/point/). Meshes the points around the nearest place where the nominal
    // normal, either way, meets the data, and takes that place on the mesh. With a nominal plane normal, the direction
    // is first laid into that plane. Of a sheet scanned on both sides, the skin that the nominal normal leaves counts.
    // The result keeps that normal.
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;
    // Its first half: MeasuredCloud becomes the points around a centre. Throws E_QZMM_Exception for too few.
    void ExtractCloud_AA(const QZMM::InputParameter& params, QZMM::OutputInformation& output,
                         const GPointDouble& center);

private:
    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream&) const override {}  // it stores no fields of its own
    void ReadFields(FieldStream&) override {}
};

}  // namespace kyl::Data::Feature
