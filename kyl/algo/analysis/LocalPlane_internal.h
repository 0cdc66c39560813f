// The plane of a few neighbouring points, as flatness, slope and the search for moving objects take it.
#pragma once

#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/MeanPlane.h"

namespace kyl::Algo::Analysis::Details {

// The unit normal of the mean plane of points of weight 1. Null for points on a line.
inline GVector3 NormalOf(const CovarianceAccumulator& moments) {
    GVector3 normal;
    Math::Utility::MeanPlane(std::uint64_t(moments.TotalWeight), moments.GetScatterMatrix(), normal);
    return normal;
}

// The same, not pointing down.
inline GVector3 UpwardNormal(const CovarianceAccumulator& moments) {
    const GVector3 normal = NormalOf(moments);
    return normal.z < 0.0 ? -normal : normal;
}

// Radians between the line of a normal and the z axis.
inline float SlopeOf(const GVector3& normal) {
    return float(std::atan2(std::sqrt(normal.x * normal.x + normal.y * normal.y), std::abs(normal.z)));
}

}  // namespace kyl::Algo::Analysis::Details
