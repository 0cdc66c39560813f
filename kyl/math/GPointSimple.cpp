#include "kyl/math/GPointSimple.h"

#include "kyl/math/Matrix3x4.h"

namespace kyl::Math::Algebra {

// Not in the header: nearly all sources include it, and would each build the spans.
std::span<float, 3> GPointSimple::GetCoords() { return m_Coords; }
std::span<const float, 3> GPointSimple::GetCoords() const { return m_Coords; }

GPointSimple& GPointSimple::operator*=(const Matrix3x3& matrix) { return *this = matrix * GPointDouble(*this); }
GPointSimple& GPointSimple::operator*=(const Matrix3x4& matrix) { return *this = matrix * GPointDouble(*this); }

}  // namespace kyl::Math::Algebra
