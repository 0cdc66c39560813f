// What the sections of meshes share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <optional>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/AccuracyWithin.h"

namespace kyl::Algo::Section {

// A minimum number of points as GradientLines takes it.
inline int AsMinimum(std::uint32_t count) {
    return int(std::min<std::uint32_t>(count, std::numeric_limits<int>::max()));
}

// The accuracy that was asked for, or else one that suits the mesh. The absolute accuracy, as the default of an option,
// stands for none.
inline double AccuracyOfSection(const Data::Surface::Mesh& mesh, std::optional<double> wanted) {
    using namespace Math::Utility;
    if (wanted && *wanted != s_AbsoluteAccuracy) return *wanted;
    const Data::Primitive::GBBox box = mesh.ComputeBoundingBox();
    return AccuracyWithin(box.GetMaxDimension(), box.GetCenter());
}

}  // namespace kyl::Algo::Section
