#include <algorithm>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/WithNormals_internal.h"

namespace kyl::Data::Surface {

Mesh WithNormals(const Mesh& mesh) {
    const auto hasNormal = [](const MeshVertex* v) { return v->GetCompressedNormal().IsValid(); };
    if (std::ranges::all_of(CoreOf(mesh).Vertices, hasNormal)) return mesh;
    Mesh copy = mesh.Clone();
    copy.UpdateNormals();
    return copy;
}

}  // namespace kyl::Data::Surface
