// What stripes and tiles know of the scanner that measured them: where it stood, and where it looked.
#pragma once

#include <cstdint>

#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Memory.h"

namespace kyl::Scanner {

class SensorData : public AllocatedObject {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Matrix3x4 = Math::Algebra::Matrix3x4;

    SensorData() = default;
    SensorData(const GVector3* direction, const GPointDouble* position);  // what is null or not valid isn't known
    SensorData(const SensorData&) = default;
    SensorData& operator=(const SensorData&) = default;
    virtual ~SensorData() = default;

    virtual void Transform(const Matrix3x4& matrix);

    GVector3 Direction;     // only with HasDirection
    GPointDouble Position;  // only with HasPosition
    // Both tags are the application's own, and go along with copies. Files keep the second one.
    std::uint32_t TransientTag = 0;
    std::uint32_t StoredTag = 0;
    bool HasPosition = false;
    bool HasDirection = false;
};

}  // namespace kyl::Scanner
