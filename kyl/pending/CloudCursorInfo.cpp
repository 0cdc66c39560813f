/*
 * Answers both getters of the cursor's frame with NotBuiltYet, so neither hands out a reference to
 * a matrix.
 */
#include "kyl/data/cloud/CloudCursorInfo.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

const Math::Algebra::Matrix3x4& CloudCursorInfo::GetMatrix() const { NotBuiltYet("frame of a cloud's subset"); }
const Math::Algebra::Matrix3x4& CloudCursorInfo::GetInverseMatrix() const { NotBuiltYet("frame of a cloud's subset"); }

}  // namespace kyl::Data::Cloud
