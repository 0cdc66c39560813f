// A contour is a nominal and a measured section with their curvatures, and the points that were computed from them.
// Most of this file writes and reads these lists.
#include "kyl/data/feature/section/FContour.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/KeyedData_internal.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/math/geometry/Projection.h"

namespace kyl::Data::Feature {

namespace {

const RegisterComponent<FContour> Registration(StoredType::Contour);

static_assert(sizeof(MasterPoint) == 72 && sizeof(ContourPoint) == 48, "stored as their bytes");

void WriteList(FieldStream& fields, const auto& list) {
    fields.Write(std::uint32_t(list.size()));
    for (const auto& value : list) fields.Write(value);
}

void WriteSection(FieldStream& fields, const ContourSection& section) {
    GMultiLine::ConstMultiLineList lines;
    lines.Add(&section.Section.Convert());
    fields.Check(GMultiLine::SaveInExternalFile(lines, fields.GetStream(), fields.GetProgress(), nullptr));
    WriteList(fields, section.Curvatures);
    WriteList(fields, section.Normals);
    fields.Write(section.MaxCurvaturePoint);
}

// The lists grow with what is read, so a damaged count takes no memory.
ContourSection ReadSection(FieldStream& fields) {
    ContourSection section;
    const auto lines = GMultiLine::LoadFromExternalFile(fields.GetStream(), fields.GetProgress(), nullptr);
    fields.Check(!lines);
    if (lines->size() > 0) section.Section = std::move(*(*lines)[0]);
    for (auto left = fields.Next<std::uint32_t>(); left > 0; --left) section.Curvatures.New(fields.Next<double>());
    for (auto left = fields.Next<std::uint32_t>(); left > 0; --left) fields.Read(section.Normals.emplace_back());
    fields.Read(section.MaxCurvaturePoint);
    return section;
}

}  // namespace

FContour::FContour(const GFeature& feature) : FContour() {
    GFeature::operator=(feature);
    if (const auto* const contour = dynamic_cast<const FContour*>(&feature)) Init(contour->m_Contour);
}

FContour& FContour::operator=(const FContour& other) {
    GFeature::operator=(other);
    m_Value = other.m_Value;
    return *this;
}

void FContour::InitNull() {
    GFeature::InitNull();
    for (ContourSection& section : m_Contour.Sections) {
        section.Section.Clear();
        section.Curvatures.Clear();
        section.Normals.clear();
        section.MaxCurvaturePoint = {};
    }
    m_Value = 0.0;
}

const ContourPoint* FContour::GetOutputData(QZMM::ContourOutputTypeId type) const {
    return Details::FindOrNull(m_OutputData, type);
}

void FContour::GetListOfOutputDataType(std::vector<QZMM::ContourOutputTypeId>& types) const {
    Details::AppendKeys(m_OutputData, types);
}

short FContour::DiscretGet(Line::Multiline*, Surface::Mesh*, Cloud::PointCloud*, double*, double*, double*,
                           int*) const {
    return Details::OutlineOutputs::TooFewPoints;
}

int FContour::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    low = high = Center;
    return 0;
}

double FContour::PointDistance(const GPointDouble& p, bool, GPointDouble* projection, GVector3* normal) const {
    GPointDouble foot;
    Math::Projection::ProjPtLine(foot, p, Center, Center + Normal, 0);
    const double distance = (p - foot).Length();
    if (projection) *projection = Center;
    if (normal) *normal = Normal;
    return distance;
}

StoredForm FContour::GetStoredForm() const { return {.Type = StoredType::Contour}; }

void FContour::WriteFields(FieldStream& fields) const {
    fields.Write(m_Contour.SmoothingDeviation, m_Contour.MasterPoint);
    for (const ContourSection& section : m_Contour.Sections) WriteSection(fields, section);
    fields.Write(m_Value);
    fields.WriteMap(m_OutputData, [&](const ContourPoint& point) { fields.Write(point); });
}

void FContour::ReadFields(FieldStream& fields) {
    fields.Read(m_Contour.SmoothingDeviation, m_Contour.MasterPoint);
    for (ContourSection& section : m_Contour.Sections) section = ReadSection(fields);
    fields.Read(m_Value);
    fields.ReadMap(m_OutputData, [&](ContourPoint& point) { fields.Read(point); });
}

}  // namespace kyl::Data::Feature
