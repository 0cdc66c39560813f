// What the routes of GCompHelper::CompareInspect share.
#pragma once

#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Analysis::Inspection_internal {
class CompareInspectStructBase;
}

namespace kyl::Algo::Inspection {

constexpr unsigned MostVertices = 4'000'000;  // of a mesh that stands for a feature

double DiagonalOf(const Data::Feature::GFeature& feature);  // of its box
unsigned VertexCountFor(const Data::Feature::GFeature& feature, double size);
// As GCompHelper::DiscretizeFeatureToMesh, but throws E_InconsistentValue for a feature without a surface: an
// inspection over an empty mesh would end well, and have measured nothing.
Data::Surface::Mesh MeshOf(const Data::Feature::GFeature& feature, unsigned vertexCount);

// Samples the triangles of a mesh, and spreads the deviations of the samples to the vertices: of that mesh, or with
// CompareMode_OnReference of the engine's. The further clouds, which may be null, get the samples appended.
void InspectSamples(Analysis::Inspection_internal::CompareInspectStructBase& engine,
                    const Data::Surface::GPolyhedron& compared, int mode, Data::Cloud::GCloud* projectionCloud,
                    Data::Cloud::GCloud* deviationCloud);

}  // namespace kyl::Algo::Inspection
