#include <limits>

#include "kyl/data/extradata/ExtraDataOfElements.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Line {

using Primitive::ColorValue;
using Primitive::LineVertex;

namespace {

constexpr std::uint8_t Inspection = 1;
constexpr float LeastMissingValue = 1e36f;  // what stands for no value is larger

float AsValue(float bound) {
    ColorValue value;
    value.SetValueFloat(bound);
    return value.GetValueFloat();
}

}  // namespace

void GMultiLine::SetType(std::uint8_t type, float* min, float* max) {
    m_Type = type;
    if (type == Inspection && !(min && max)) {
        float lowest = std::numeric_limits<float>::max(), highest = -lowest;
        for (const LineVertex* v : GetVertices()) {
            const float value = v->Colour.GetValueFloat();
            if (value < lowest) lowest = value;
            if (value < LeastMissingValue && value > highest) highest = value;
        }
        if (!min) m_GradientMin = lowest;
        if (!max) m_GradientMax = highest;
    }
    if (min) m_GradientMin = type == Inspection ? AsValue(*min) : *min;
    if (max) m_GradientMax = type == Inspection ? AsValue(*max) : *max;
}

int GMultiLine::GetGradientRange(float& min, float& max) const {
    if (m_Type != 1 && m_Type != 3) return 1;
    min = m_GradientMin;
    max = m_GradientMax;
    return 0;
}

int GMultiLine::VectorDetach(unsigned index) {
    if (index >= GetPointCount()) return VectorResult::NoSuchVertex;
    const std::unique_ptr<GVector3> old = std::move(GetVertex(index).Vector);
    return old ? 1 : 0;
}

int GMultiLine::VectorAttach(unsigned index, const GVector3& vector) {
    auto copy = std::make_unique<GVector3>(vector);  // the vector may be the one that is there
    const int result = VectorDetach(index);
    if (result != VectorResult::NoSuchVertex) GetVertex(index).Vector = std::move(copy);
    return result;
}

bool GMultiLine::AddExtraData(int typeId, MeshExtraDataTable* all) {
    return ExtraData::AddExtraData_Tpl(m_Vertices, typeId, all);
}
bool GMultiLine::GetExtraData(int typeId, MeshExtraDataTable& all) const {
    return ExtraData::GetExtraData_Tpl(m_Vertices, typeId, all);
}
bool GMultiLine::DeleteExtraData(int typeId) { return ExtraData::DeleteExtraData_Tpl(m_Vertices, typeId); }
bool GMultiLine::IsExtraDataDefinedOnAll(int typeId) const {
    return ExtraData::IsExtraDataDefinedOnAll_Tpl(m_Vertices, typeId);
}

}  // namespace kyl::Data::Line
