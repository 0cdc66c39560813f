#include "kyl/data/surface/attribute/VertexColors_internal.h"

#include <algorithm>
#include <numbers>

namespace kyl::Data::Surface {

using Primitive::ColorValue;

VertexColors::VertexColors(const MeshCore& mesh) : m_Type(mesh.GetType()) {
    if (m_Type == MeshCore::FloatValue && (mesh.GetGradientRange(m_Low, m_High) != 0 || !(m_Low < m_High)))
        m_Type = MeshCore::NoValue;
}

float VertexColors::ValueOf(ColorValue color) const {
    constexpr float AsGrey = std::numbers::sqrt3_v<float>;  // that has three parts
    constexpr float Missing = -1.0f;                        // as far from the lowest as the highest is
    const float place = m_Type == MeshCore::FloatValue ? (color.GetValueFloat() - m_Low) / (m_High - m_Low)
                                                       : float(color.GetValueComp127()) / float(ColorValue::NoCode - 1);
    return AsGrey * (color.HasValue() ? std::clamp(place, 0.0f, 1.0f) : Missing);
}

}  // namespace kyl::Data::Surface
