#include "kyl/math/GPointSimple.h"

#include "kyl/math/Matrix3x4.h"

namespace kyl::Math::Algebra {

GPointSimple& GPointSimple::operator*=(const Matrix3x3& matrix) { return *this = matrix * GPointDouble(*this); }
GPointSimple& GPointSimple::operator*=(const Matrix3x4& matrix) { return *this = matrix * GPointDouble(*this); }

}  // namespace kyl::Math::Algebra
