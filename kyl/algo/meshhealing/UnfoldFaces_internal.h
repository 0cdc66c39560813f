// Lays flat faces smooth that are folded in themselves.
#pragma once

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// What a face is folded by. Triangles that reach across its holes or beyond its outline, and others that take them
// back, look like a flag: a sheet without thickness that shows both sides, and may be meant.
enum class Folds {
    OnFace,      // some lie on the face itself, and no flag does
    OnAnything,  // also where there would be nothing but a flag
};

// Each face that is folded gets new triangles between the same borders, so that nothing in its plane is covered twice.
// The same mesh if there is none. A stop throws Exception::E_Escape.
Mesh WithUnfoldedFaces(const Mesh& mesh, double tolerance, Folds folds, const Thermometer* onlyForStop = nullptr);

}  // namespace kyl::Algo::MeshHealing::Details
