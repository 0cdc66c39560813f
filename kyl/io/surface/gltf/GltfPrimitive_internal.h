// One primitive of a glTF document as a mesh.
#pragma once

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace tinygltf {
class Model;
struct Primitive;
}  // namespace tinygltf

namespace kyl::IO::Details {

class GltfImages;

// With all that the primitive carries, and one texture at most. The triangles have no links yet, and may have one
// vertex at two corners. Throws InvalidGltf.
Mesh ReadGltfPrimitive(const tinygltf::Model& model, const tinygltf::Primitive& primitive, GltfImages& images,
                       bool withFeatures, Thermometer* progress);

}  // namespace kyl::IO::Details
