/*
 * Copies, shifts and stores a contour measurement. Assigning leaves the two elements to the base
 * class, then adds the results that they don't get there, so the base must come first. The master
 * points are a map keyed by input type: assigning replaces it whole, the stream methods write and
 * read it, and a shift leaves it alone.
 */
#include "kyl/data/feature/measured/MF_Contour.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/KeyedData_internal.h"

namespace kyl::Data::Feature {

namespace {

const RegisterComponent<MF_Contour> Registration(StoredType::MeasuredContour);

// What a contour that is made from a feature lacks.
void CopyResults(const FContour* from, GFeature* to) {
    // With no source, nothing is read from the target either, so both may be null together. With a
    // source, the target must exist and be an FContour, as the cast doesn't check it.
    if (!from) return;
    auto& copy = static_cast<FContour&>(*to);
    copy.setGap_Or_Flushness_Or_Radius(from->getGap_Or_Flushness_Or_Radius());
    std::vector<QZMM::ContourOutputTypeId> types;
    from->GetListOfOutputDataType(types);
    for (const QZMM::ContourOutputTypeId type : types) copy.SetOutputData(type, *from->GetOutputData(type));
}

}  // namespace

MF_Contour& MF_Contour::operator=(const MF_Contour& other) {
    if (this == &other) return *this;
    MFeatureOf::operator=(other);
    CopyResults(other.getResult(), ActualFeature.get());
    CopyResults(other.getNominal(), NominalFeature.get());
    m_MasterPoints = other.m_MasterPoints;
    return *this;
}

const MasterPoint* MF_Contour::GetInputData(QZMM::ContourInputTypeId type) const {
    return Details::FindOrNull(m_MasterPoints, type);
}

void MF_Contour::UndoAlignOnOutputData(const GVector3& translation) {
    for (GFeature* const element : {NominalFeature.get(), ActualFeature.get()}) {
        auto* const contour = dynamic_cast<FContour*>(element);
        if (!contour) continue;
        auto& [sections, smoothing, master] = contour->getContour();
        for (ContourSection& section : sections) {
            // Copies of the feature share this polyline. Without a clone of its own, the shift
            // would move their sections too.
            section.Section = section.Section.Clone();
            section.Section.Translate(translation);
            section.MaxCurvaturePoint += translation;
        }
        master.Point += translation;
        std::vector<QZMM::ContourOutputTypeId> types;
        contour->GetListOfOutputDataType(types);
        // The types were listed beforehand, so the loop doesn't walk the table that it writes to.
        // Only the point moves, as a direction has no place: with a translation of (1, 0, 0), (8,
        // 8, 8) becomes (9, 8, 8).
        for (const QZMM::ContourOutputTypeId type : types) {
            const auto& [point, vector] = *contour->GetOutputData(type);
            contour->SetOutputData(type, {point + translation, vector});
        }
    }
}

unsigned MF_Contour::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, PointMeasuredOn | Kind::Polyline, Kind::FittedFeature | UnusedOfContours);
}

StoredForm MF_Contour::GetStoredForm() const { return {.Type = StoredType::MeasuredContour}; }

void MF_Contour::WriteFields(FieldStream& fields) const {
    fields.WriteMap(m_MasterPoints, [&](const MasterPoint& point) { fields.Write(point); });
}

void MF_Contour::ReadFields(FieldStream& fields) {
    fields.ReadMap(m_MasterPoints, [&](MasterPoint& point) { fields.Read(point); });
}

}  // namespace kyl::Data::Feature
