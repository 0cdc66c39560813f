// Hands the points of a file to a cloud, which it keeps from growing far beyond a maximum.
//
//     PointAppender appender(cloud, maxPoints);
//     while (Read(appender.Point)) appender.Add();
//     appender.Finish();
//
// Unless there is a maximum, they get there in thousands.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GPointSimple.h"

namespace kyl::IO::Cloud {

class PointAppender {
public:
    enum class Ranges { FollowValues, AreSetLater };  // those of the cloud's values, with each point or by the caller

    PointAppender(Data::Cloud::GCloud& cloud, unsigned maxPoints,  // 0: any number
                  Ranges ranges = Ranges::FollowValues);
    ~PointAppender();
    PointAppender(const PointAppender&) = delete;
    PointAppender& operator=(const PointAppender&) = delete;

    // The next point. The record tells whether it has the value, and which extra data.
    Math::Algebra::GPointDouble Point;
    Data::Primitive::ColorValue Value;
    Data::Cloud::GCloudPointData Record;

    void Add();      // thins the cloud out when it has more than twice the maximum
    void Finish() {  // leaves the maximum at most
        Flush();
        ThinOut();
    }
    void Flush();  // now the cloud has all points so far. To be called before it gets anything else

private:
    void ThinOut();
    bool MayWait() const;
    bool IsSettled();

    // Those that wait for the next Flush.
    std::vector<Math::Algebra::GPointDouble> m_Places;
    std::vector<std::uint32_t> m_Colors;  // when the record has them
    std::vector<float> m_Intensities;     // when they are its extra data
    std::vector<Math::Algebra::GPointSimple> m_Locals;
    std::size_t m_PlacesSeen = 0;
    Math::Algebra::GPointDouble m_LastPlace;
    std::optional<Data::Cloud::ScopeOctreeRegen> m_WithoutOctree;
    const Ranges m_Ranges;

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
