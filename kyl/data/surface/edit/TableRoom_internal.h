#pragma once

#include <cstddef>

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

// Before a change that would else end in its middle when the table finds no memory for new triangles.
inline void MakeRoom(GPolyhedron& mesh, std::size_t triangles) {
    mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait);  // a build reads the table
    const std::size_t count = mesh.Triangles.size();
    for (const std::size_t slots : {count + triangles, count}) mesh.Triangles.Reallocate(slots, /*slots=*/true);
}

}  // namespace kyl::Data::Surface
