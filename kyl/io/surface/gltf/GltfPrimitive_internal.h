// One primitive of a glTF document as arrays, or as a mesh. What is damaged throws InvalidGltf.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace tinygltf {
class Model;
struct Primitive;
}  // namespace tinygltf

namespace kyl::IO::Details {

class GltfImages;

bool HasTriangles(const tinygltf::Primitive& primitive);  // and not points or lines; the others can't be read

struct GltfGeometry {
    std::vector<GPointDouble> Points;
    std::vector<std::uint32_t> Corners;  // three for each triangle
};
GltfGeometry ReadGltfGeometry(const tinygltf::Model& model, const tinygltf::Primitive& primitive);
bool IsOnlyGeometry(const tinygltf::Model& model, const tinygltf::Primitive& primitive);  // nothing else would be read

// With all that the primitive carries, and one texture at most. The triangles have no links yet, and may have one
// vertex at two corners.
Mesh ReadGltfPrimitive(const tinygltf::Model& model, const tinygltf::Primitive& primitive, GltfImages& images,
                       bool withFeatures, Thermometer* progress);

}  // namespace kyl::IO::Details
