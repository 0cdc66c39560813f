// Questions to a cloud as the library itself asks them: what isn't usual stands by name. For their meaning see
// GCloud.h.
#pragma once

#include "kyl/data/cloud/GCloud.h"

namespace kyl::Data::Cloud {

// Gives the points normals, from neighbours within a radius that suits them.
inline int EstimateNormals(GCloud& cloud, General::Thermometer* progress = nullptr) {
    constexpr double ByDensity = 0.0;
    return cloud.ComputePointNormals(ByDensity, 0, progress);
}

struct ShapeSides {
    double Margin = 0.0;
    GCloud* Inside = nullptr;  // receive the points in the shape, and the others; one may be null
    GCloud* Outside = nullptr;
    General::Thermometer* Progress = nullptr;
};
inline int SplitByShape(const GCloud& cloud, const Feature::GFeature& shape, const ShapeSides& sides) {
    return cloud.AddPointsInOutFeature(shape, sides.Margin, sides.Inside, sides.Outside, sides.Progress);
}

}  // namespace kyl::Data::Cloud
