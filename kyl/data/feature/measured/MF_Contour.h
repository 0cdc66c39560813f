// A measurement of gap and flush on a sheet-metal edge: a nominal and an actual contour, and the master points that
// tell where they are taken. Its copies have the contours that FContour(const GFeature&) makes.
#pragma once

#include "kyl/data/feature/measured/MFeature.h"
#include "kyl/data/feature/section/FContour.h"

namespace kyl::Data::Feature {

class MF_Contour : public UnfittedMFeatureOf<MF_Contour, FContour> {
public:
    // The master points are copied and stored. They outlast Reset, and don't move with the feature.
    void SetInputData(QZMM::ContourInputTypeId type, const MasterPoint& point) { m_MasterPoints[type] = point; }
    const MasterPoint* GetInputData(QZMM::ContourInputTypeId type) const;  // or null

    // Measured on meshes, polylines and clouds. No kind of component passes for its nominal table.
    unsigned GetAcceptedKinds(unsigned selector) const override { return MaskFor(selector, 0x4015, 0x20002000); }

private:
    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;

    std::map<QZMM::ContourInputTypeId, MasterPoint> m_MasterPoints;
};

}  // namespace kyl::Data::Feature
