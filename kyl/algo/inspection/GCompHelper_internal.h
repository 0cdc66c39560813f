// What the routes of GCompHelper::CompareInspect share.
#pragma once

#include "kyl/algo/inspection/GCompHelper.h"

namespace kyl::Algo::Analysis::Inspection_internal {
class CompareInspectStructBase;
}

namespace kyl::Algo::Inspection {

constexpr unsigned MostVertices = 4'000'000;  // of a mesh that stands for a feature

double DiagonalOf(const Data::Feature::GFeature& feature);  // of its box
unsigned VertexCountFor(const Data::Feature::GFeature& feature, double size);

// Samples the triangles of a mesh, and spreads the deviations of the samples to the vertices: of that mesh, or with
// CompareMode_OnReference of the engine's. The further clouds, which may be null, get the samples appended.
void InspectSamples(Analysis::Inspection_internal::CompareInspectStructBase& engine,
                    const Data::Surface::GPolyhedron& compared, int mode, Data::Cloud::GCloud* projectionCloud,
                    Data::Cloud::GCloud* deviationCloud);

}  // namespace kyl::Algo::Inspection
