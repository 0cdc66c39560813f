// Where the nodes of a glTF document place its meshes.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"

namespace tinygltf {
class Model;
class Node;
}  // namespace tinygltf

namespace kyl::IO::Details {

struct GltfGeometry;

struct GltfNodeTransform {
    Matrix3x4 Scale;   // comes first
    Matrix3x4 Motion;  // rotation, translation and mirrors
};
GltfNodeTransform GetGltfNodeTransform(const tinygltf::Node& node);  // a matrix that shears gives null matrices

// The transforms from a root down to a node. They are kept as their product, so that depth costs nothing.
struct TransformChain {
    Matrix3x4 Product;
    bool IsAccepted = true;  // Mesh::Transform takes each of the factors
};
using GltfInstances = std::vector<TransformChain>;

// For each mesh, the chains of the nodes that name it, as a walk through all scenes meets them: one for each way from a
// root to the node. A root that several scenes list counts once. Ways that run in a circle or nowhere end there. Throws
// for a document with endless ways.
std::vector<GltfInstances> CollectGltfNodeTransforms(const tinygltf::Model& model);

// False when the chain isn't accepted, or takes the mesh beyond the range of single precision. After a mirror
// the triangles face the same side of the surface as before.
bool ApplyTransformChain(Mesh& mesh, const TransformChain& chain);
bool ApplyTransformChain(GltfGeometry& geometry, const TransformChain& chain);

}  // namespace kyl::IO::Details
