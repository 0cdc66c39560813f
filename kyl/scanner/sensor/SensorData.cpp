/*
 * Keeps a scanner's direction and position only where they were given and valid, and moves just
 * those by a matrix; an unknown one stays at its default.
 */
#include "kyl/scanner/sensor/SensorData.h"

#include "kyl/math/Matrix3x4.h"

namespace kyl::Scanner {

SensorData::SensorData(const GVector3* direction, const GPointDouble* position)
    : HasPosition(position && position->IsValid()), HasDirection(direction && direction->IsValid()) {
    if (HasDirection) Direction = *direction;
    if (HasPosition) Position = *position;
}

void SensorData::Transform(const Matrix3x4& matrix) {
    if (HasDirection) Direction = matrix * Direction;
    if (HasPosition) Position = matrix * Position;
}

}  // namespace kyl::Scanner
