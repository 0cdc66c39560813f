// Cuts the real surface out of a mesh that covers all directions around a centre.
#pragma once

#include <cstdint>
#include <memory>

#include "kyl/algo/selection/AlphaShape_internal.h"

namespace kyl::Algo::Reconstruction::Details {

struct SphericalCriteria {  // see SphericalMesh.h; 0 switches each off
    double Alpha, KeepLength, MaxLength;
    std::uint32_t MinComponentSize;
};

// The mesh faces the centre, and stays as it is. The records are those of its triangles; their verdicts are
// overwritten.
std::unique_ptr<GPolyhedron> ExtractMesh(const GPolyhedron& mesh, const GPointDouble& center,
                                         Selection::Details::iS3_AlphaShapeTri::Records& records,
                                         const SphericalCriteria& criteria, Thermometer* progress);

}  // namespace kyl::Algo::Reconstruction::Details
