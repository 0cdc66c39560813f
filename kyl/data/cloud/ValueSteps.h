// What the compressed values of a range stand for, worked out once instead of for each point.
#pragma once

#include <array>

#include "kyl/data/primitive/ColorValue.h"

namespace kyl::Data::Cloud {

class ValueSteps {
public:
    ValueSteps(float min, float max) {
        for (unsigned code = 0; code < m_Values.size(); ++code) {
            Primitive::ColorValue value;
            value.SetCompressedValue(std::uint8_t(code));
            m_Values[code] = value.GetCompressedValue(min, max);
        }
    }
    float Decode(Primitive::ColorValue value) const {  // as value.GetValue(min, max)
        return value.IsColour() ? m_Values[std::size_t(value.GetValueComp127())] : value.GetValueFloat();
    }

private:
    std::array<float, 128> m_Values;
};

}  // namespace kyl::Data::Cloud
