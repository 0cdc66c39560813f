// The noise of a scan. Triangles between points that it moves by a good part of their distance are spikes, so it goes
// before meshing.
#pragma once

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {

struct ScanNoise {
    double Deviation = 0.0;  // standard deviation across the surface
    double Spacing = 0.0;    // the mean distance between points that are next to each other
    // Whether it spoils a mesh. Two layers, as of a wall thinner than the spacing, are no noise.
    bool IsStrong = false;
};
ScanNoise MeasureNoise(const PointCloud& cloud);

// The same points on a smooth surface through them. It keeps edges, and the two sides of walls that are eight times as
// thick as the noise; where scanning directions count, those of any wall.
PointCloud WithoutNoise(const PointCloud& cloud, const ScanNoise& noise, bool usesScanningDirections,
                        Thermometer* progress);

}  // namespace kyl::Algo::Reconstruction
