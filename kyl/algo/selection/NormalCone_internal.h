// The directions within an angle of an axis.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Selection::Details {

class NormalCone {
public:
    NormalCone(const GVector3& unitAxis, double angle)
        : m_Axis(unitAxis), m_Cosine(std::cos(std::min(angle, std::numbers::pi))) {}

    // Rounding may take the product of unit vectors below -1, and yet a cone of half a turn holds everything.
    bool Holds(const GVector3& unitNormal) const { return std::clamp(Dot(m_Axis, unitNormal), -1.0, 1.0) >= m_Cosine; }

private:
    GVector3 m_Axis;
    double m_Cosine;
};

}  // namespace kyl::Algo::Selection::Details
