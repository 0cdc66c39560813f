// The points of a cloud as files want them: colour and value apart, whatever the value type.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <optional>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ValueSteps.h"

namespace kyl::IO::Cloud {

struct PointToWrite {
    Math::Algebra::GPointDouble Position;
    std::array<std::uint8_t, 3> Rgb{};
    std::optional<float> Value;  // see PointsToWrite::Values
};

class PointsToWrite {
public:
    enum class Values {
        WithinARange,  // none when the values of the cloud span no range: for files that scale them
        All,
    };

    explicit PointsToWrite(const Data::Cloud::GCloud& cloud, Values values = Values::WithinARange)
        : m_Cloud(cloud), m_Values(values) {
        if (cloud.GetGradientRange(Min, Max) != 0) Min = Max = 0.0f;
    }

    float Min = 0.0f, Max = 0.0f;  // of the values

    template <class F>
    void ForEach(std::uint64_t first, std::uint64_t end, const F& f) const {  // calls f(PointToWrite)
        using namespace Data::Cloud;
        if (m_Cloud.GetColorPID() == -1) {
            for (const auto& position : CloudRange(m_Cloud, first, end, Component::Coordinate())) {
                f(PointToWrite{position, {}, {}});
            }
            return;
        }
        const ValueSteps steps(Min, Max);
        const bool hasValues = m_Values == Values::All || Min < Max;
        for (const auto& [position, word] :
             CloudRange(m_Cloud, first, end, Component::Coordinate(), Component::ReadUntypedColor())) {
            PointToWrite point{position, {}, {}};
            word.GetRGB(point.Rgb.data());
            const float value = steps.Decode(word);
            if (hasValues && std::abs(value) < Data::Primitive::ColorValue::NoValue / 2) point.Value = value;
            f(point);
        }
    }

private:
    const Data::Cloud::GCloud& m_Cloud;
    Values m_Values;
};

}  // namespace kyl::IO::Cloud
