// Hands the points of a file to a cloud, which it keeps from growing far beyond a maximum.
//
//     PointAppender appender(cloud, maxPoints);
//     while (Read(appender.Point)) appender.Add();
//     appender.Finish();
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::IO::Cloud {

class PointAppender {
public:
    PointAppender(Data::Cloud::GCloud& cloud, unsigned maxPoints);  // 0: any number
    PointAppender(const PointAppender&) = delete;
    PointAppender& operator=(const PointAppender&) = delete;

    // The next point. The record tells whether it has the value, and which extra data.
    Math::Algebra::GPointDouble Point;
    Data::Primitive::ColorValue Value;
    Data::Cloud::GCloudPointData Record;

    void Add();                   // thins the cloud out when it has more than twice the maximum
    void Finish() { ThinOut(); }  // leaves the maximum at most

private:
    void ThinOut();

    Data::Cloud::GCloud& m_Cloud;
    unsigned m_MaxPoints;
    std::uint64_t m_Count = 0, m_CrowdedAt = 0;
};

// From the least to the greatest of the intensities that a file has.
struct ValueRange {
    float Min = std::numeric_limits<float>::max();
    float Max = std::numeric_limits<float>::lowest();

    bool IsEmpty() const { return Min > Max; }
    void Widen(float value) {
        if (!(std::abs(value) < Data::Primitive::ColorValue::NoValue)) return;
        if (value < Min) Min = value;
        if (value > Max) Max = value;
    }
};

}  // namespace kyl::IO::Cloud
