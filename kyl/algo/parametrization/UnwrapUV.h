// Cuts meshes into charts and flattens each, for texturing.
//
//     std::vector<Mesh> charts;
//     if (UnwrapUV(mesh, charts, nullptr)) ...
//
// A chart is a new mesh of some of the triangles, with their extra data and with TriangleUVCoords. Each triangle is in
// one chart, turned over if it faced against its neighbours; only one without area may be left out. Cuts prefer sharp
// edges. Within a chart angles are nearly kept, and the scale of areas varies by a factor of 2 at most. Each chart has
// 100,000 triangles at most, so that large meshes don't take long, and fills the unit square by itself: charts aren't
// packed, have no common scale, and one may overlap itself. The result doesn't depend on the number of threads.
//
// The charts are appended, and the meshes are only read. False, and nothing is appended, when there is no mesh or one
// can't be unwrapped; one without area just gives no chart. The thermometer may be null, and ends at 0.3: the
// rest is left to the caller, who goes on to pack and paint. A stop throws.
#pragma once

#include <utility>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Span.h"

namespace kyl::Algo::Parametrization {

bool UnwrapUV(Mesh& mesh, std::vector<Mesh>& charts, Thermometer* thermometer);
bool UnwrapUV(const Collection::Span<Mesh>& meshes, std::vector<Mesh>& charts, Thermometer* thermometer);
// The charts of this call are numbered from 0.
bool UnwrapUV(const Collection::Span<Mesh>& meshes, std::vector<std::pair<Mesh, unsigned>>& charts,
              Thermometer* thermometer);

}  // namespace kyl::Algo::Parametrization
