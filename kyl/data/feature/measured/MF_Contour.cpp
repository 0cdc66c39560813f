#include "kyl/data/feature/measured/MF_Contour.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/KeyedData_internal.h"

namespace kyl::Data::Feature {

namespace {

const RegisterComponent<MF_Contour> Registration(StoredType::MeasuredContour);

}  // namespace

const MasterPoint* MF_Contour::GetInputData(QZMM::ContourInputTypeId type) const {
    return Details::FindOrNull(m_MasterPoints, type);
}

StoredForm MF_Contour::GetStoredForm() const { return {.Type = StoredType::MeasuredContour}; }

void MF_Contour::WriteFields(FieldStream& fields) const {
    fields.WriteMap(m_MasterPoints, [&](const MasterPoint& point) { fields.Write(point); });
}

void MF_Contour::ReadFields(FieldStream& fields) {
    fields.ReadMap(m_MasterPoints, [&](MasterPoint& point) { fields.Read(point); });
}

}  // namespace kyl::Data::Feature
