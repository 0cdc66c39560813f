// Gives each vertex of a mesh a measure of its curvature as its value, for a viewer to show as a gradient.
#pragma once

#include <cstdint>
#include <deque>

#include "kyl/algo/analysis/MeshCurvature.h"

namespace kyl::Algo::Analysis {

// Of the principal curvatures k1 >= k2. Other values stand for Mean.
enum class CurvatureType : std::uint32_t {
    Maximum = 0,              // k1
    Minimum = 1,              // k2
    MaximumAbsolute = 2,      // max(|k1|, |k2|)
    Mean = 3,                 // (k1 + k2) / 2
    Gaussian = 4,             // k1 k2
    GeometricMean = 5,        // sqrt(|k1 k2|)
    MinimumRadius = 6,        // 1 / MaximumAbsolute
    MeanRadius = 7,           // 1 / |Mean|
    GeometricMeanRadius = 8,  // 1 / GeometricMean
};

// The curvatures are those of this mesh, one for each vertex. A vertex without any gets ColorValue::NoValue. These and
// infinite radii stay out of the mesh's gradient range; when nothing is left, its value type is RgbColor, else
// FloatValue.
void ApplyColorsFromCurvature(Mesh& mesh, const std::deque<MeshCurvature::VertexCurvature>& curvatures,
                              CurvatureType type);

}  // namespace kyl::Algo::Analysis
