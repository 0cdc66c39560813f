// Small functions of points and vectors. Their arguments find them: they need no using line.
#pragma once

#include <cmath>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Math::Algebra {

// Unlike IsValid, these accept coordinates beyond the range of float, and the null vector.
inline bool IsFinite(const GVector3& v) { return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z); }
inline bool IsFinite(const GPointDouble& p) { return IsFinite(GVector3(p.x, p.y, p.z)); }

// v without its part along a unit vector.
inline GVector3 PartAcross(const GVector3& v, const GVector3& unit) { return v - Dot(v, unit) * unit; }

// v or its opposite, whichever doesn't point against the reference.
inline GVector3 TurnedLike(const GVector3& v, const GVector3& reference) { return Dot(v, reference) < 0.0 ? -v : v; }

}  // namespace kyl::Math::Algebra
