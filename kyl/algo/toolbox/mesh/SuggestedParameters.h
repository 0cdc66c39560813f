// Lengths that suit a cloud, as defaults for meshing it.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshToolbox {

struct ComputedParameters {
    // The sides of cubes of which 100,000, and 25,000, hold points; or as many as the cloud can fill. 0 without points.
    double FineGridSize = 0.0;
    double CoarseGridSize = 0.0;
    double FineGridSizeX3 = 0.0;
    double CoarseGridSizeX3 = 0.0;
    double MeanDistance = 0.0;  // see CloudToolbox::ComputeMeanDistance
    double MeanDistanceX3 = 0.0;
};

ComputedParameters ComputeSuggestedParameters(const PointCloud& cloud);  // builds its octree, if that is missing

}  // namespace kyl::Algo::MeshToolbox
