// Loose triangles that lie on each other, of which a sound surface needs only one.
#pragma once

#include <cstddef>
#include <vector>

#include "kyl/io/surface/import/TriangleSoup_internal.h"

namespace kyl::IO::MeshImport {

// The numbers of those to leave out, in ascending order: what comes again the same way round, and the backs of closed
// surfaces. Both sides of an open sheet stay, and so does the common face of two solids. A stop is thrown.
std::vector<std::size_t> FindNeedless(const TriangleSoup& soup, const Thermometer* onlyForStop);

}  // namespace kyl::IO::MeshImport
