// The search octree of a mesh for algorithms that report their progress.
#pragma once

#include "kyl/data/surface/MeshCore.h"

namespace kyl::Data::Surface::Details {

// The search octree of a mesh, as OptimStruct gives it, and built here and now if there is none. Meanwhile the gauge,
// which may be null, advances. A stop throws Exception::E_Escape, a lack of memory Exception::E_NotEnoughMemory, and
// both leave the mesh without an octree.
Primitive::TriangleSearchOctree* OptimStructWithProgress(const MeshCore& mesh, Thermometer* progress);

}  // namespace kyl::Data::Surface::Details
