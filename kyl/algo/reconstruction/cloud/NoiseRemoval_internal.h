// Triangles between points that noise moves by a good part of their distance are spikes, so it goes before meshing.
#pragma once

#include "kyl/data/cloud/filter/ScanNoise_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {

// The same points on a smooth surface through them. It keeps edges, and the two sides of walls that are eight times as
// thick as the noise; where scanning directions count, those of any wall.
Data::Cloud::PointCloud WithoutNoise(const Data::Cloud::PointCloud& cloud, const Data::Cloud::TypicalNoise& noise,
                                     bool usesScanningDirections, General::Thermometer* progress);

}  // namespace kyl::Algo::Reconstruction
