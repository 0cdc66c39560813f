// The walk is depth-first, with a stack of its own: a file may nest its nodes deeper than the call stack reaches.
#include <tiny_gltf.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/io/surface/gltf/GltfAccessors_internal.h"
#include "kyl/io/surface/gltf/GltfNodes_internal.h"
#include "kyl/io/surface/gltf/GltfPrimitive_internal.h"

namespace kyl::IO::Details {

namespace {

// The result has one entry for each node, at the node's own index. So a node that several ways
// reach has its matrices worked out only once.
std::vector<TransformChain> OwnTransformsOf(const std::vector<tinygltf::Node>& nodes) {
    Mesh judge;  // is empty, and only tells which matrices a mesh takes
    std::vector<TransformChain> transforms;
    for (const tinygltf::Node& node : nodes) {
        const auto [scale, motion] = GetGltfNodeTransform(node);
        // The product takes a point through the scale first and then the motion. The mesh judges
        // the two factors one by one, and a motion isn't tried once its scale is refused.
        transforms.push_back({motion * scale, judge.Transform(scale) && judge.Transform(motion)});
    }
    return transforms;
}

bool FitsFloats(const GPointDouble& p) {
    // A NaN fails these comparisons too, so it counts as out of range.
    constexpr double Largest = std::numeric_limits<float>::max();
    return std::abs(p.x) <= Largest && std::abs(p.y) <= Largest && std::abs(p.z) <= Largest;
}

}  // namespace

// A matrix of 16 numbers wins over the three separate properties, which aren't looked at then.
// Without one, a property that is absent or has the wrong count leaves its part at the default.
GltfNodeTransform GetGltfNodeTransform(const tinygltf::Node& node) {
    if (const auto& m = node.matrix; m.size() == 16) {  // by columns
        const auto [rotation, scale] =
            Matrix3x3(m[0], m[4], m[8], m[1], m[5], m[9], m[2], m[6], m[10]).DecomposeTransform();
        return {Matrix3x4(scale), Matrix3x4(rotation, GVector3(m[12], m[13], m[14]))};
    }
    GltfNodeTransform transform;
    if (const auto& q = node.rotation; q.size() == 4) {
        // glTF stores the scalar last, InitQuaternion wants it first.
        double scalarFirst[] = {q[3], q[0], q[1], q[2]};
        const double length = std::hypot(std::hypot(q[0], q[1]), std::hypot(q[2], q[3]));
        // For 0.707 twice and two zeros the length is about 0.99985, so the numbers are divided by
        // it. A length of 1.1 is no rounding, and goes on as it is.
        if (constexpr double Rounding = 1e-3; std::abs(length - 1.0) < Rounding)  // of files that write few digits
            for (double& x : scalarFirst) x /= length;
        transform.Motion.Linear().InitQuaternion(scalarFirst);
    }
    if (const auto& t = node.translation; t.size() == 3) transform.Motion.t = GVector3(t[0], t[1], t[2]);
    if (const auto& s = node.scale; s.size() == 3) {  // a negative factor is a mirror, which belongs to the motion
        Matrix3x4 mirror;
        mirror.InitScaleXYZ({}, std::copysign(1.0, s[0]), std::copysign(1.0, s[1]), std::copysign(1.0, s[2]));
        // For factors (-2, 3, 1) the mirror is (-1, 1, 1) and the scale (2, 3, 1). The mirror
        // stands on the right, so it acts before the rotation and leaves the translation alone.
        transform.Motion = transform.Motion * mirror;
        transform.Scale.InitScaleXYZ({}, std::abs(s[0]), std::abs(s[1]), std::abs(s[2]));
    }
    return transform;
}

std::vector<GltfInstances> CollectGltfNodeTransforms(const tinygltf::Model& model) {
    const std::vector<TransformChain> own = OwnTransformsOf(model.nodes);
    // A sound document reaches each node once. But forty nodes that list the next one twice make 2^40 ways.
    std::size_t stepsLeft = 64 * model.nodes.size();
    // An open node on the way down, with the children still to visit and the product from the root
    // to it.
    struct Level {
        std::size_t node;  // none for a scene
        std::span<const int> childrenLeft;
        TransformChain chain;
    };
    constexpr std::size_t NoNode = std::numeric_limits<std::size_t>::max();
    std::vector<GltfInstances> instances(model.meshes.size());
    std::vector<bool> isOnPath(model.nodes.size()), isRoot(model.nodes.size());
    for (const tinygltf::Scene& scene : model.scenes) {
        for (std::vector<Level> path{{NoNode, scene.nodes, {}}}; !path.empty();) {
            Level& parent = path.back();
            if (parent.childrenLeft.empty()) {
                if (parent.node != NoNode) isOnPath[parent.node] = false;
                path.pop_back();
                continue;
            }
            // Each child entry below a root costs a step, also one that is skipped afterwards. Ten
            // nodes have 640 steps, and the next one throws.
            RequireOfGltf(parent.node == NoNode || stepsLeft-- != 0);  // any number of scenes may list a root
            const auto i = std::size_t(parent.childrenLeft.front());
            // The child is taken off before the checks below, or a skipped one would come up again
            // for ever.
            parent.childrenLeft = parent.childrenLeft.subspan(1);
            // A negative index becomes a huge one by the cast and ends here as well. The mark is
            // cleared when the node is left, so it stops circles but not a second way to the same
            // node.
            if (i >= model.nodes.size() || isOnPath[i]) continue;
            if (parent.node == NoNode) {
                if (isRoot[i]) continue;  // an earlier scene has it
                isRoot[i] = true;
            }
            isOnPath[i] = true;

            const TransformChain chain{parent.chain.Product * own[i].Product,
                                       parent.chain.IsAccepted && own[i].IsAccepted};
            // A node without a mesh has -1, which the cast puts beyond all instances.
            if (const auto mesh = std::size_t(model.nodes[i].mesh); mesh < instances.size())
                instances[mesh].push_back(chain);
            // This may move the levels in memory, so parent mustn't be used after it.
            path.push_back({i, model.nodes[i].children, chain});
        }
    }
    return instances;
}

bool ApplyTransformChain(Mesh& mesh, const TransformChain& chain) {
    if (!chain.IsAccepted) return false;
    const Matrix3x3 identity;
    const Matrix3x4& matrix = chain.Product;
    const auto isKept = [&](int row) { return std::ranges::equal(matrix.m[row], identity.m[row]); };
    if (!isKept(0) || !isKept(1) || !isKept(2))
        mesh.Convert().TransformNoCheck(matrix);
    else if (matrix.t.SquareLength() != 0.0)
        mesh.Translate(matrix.t);
    else
        return true;
    // When this gives false, the mesh has been moved already.
    return std::ranges::all_of(mesh.Convert().Vertices, FitsFloats, &MeshVertex::Position);
}

bool ApplyTransformChain(GltfGeometry& geometry, const TransformChain& chain) {
    if (!chain.IsAccepted) return false;
    for (GPointDouble& p : geometry.Points) p = chain.Product * p;
    if (chain.Product.Determinant() < 0.0) {
        std::vector<std::uint32_t>& corners = geometry.Corners;
        // Corners (0, 1, 2) become (0, 2, 1), which undoes the turning over by the mirror. The
        // loop needs whole triangles, as CornersOf gives them.
        for (std::size_t i = 0; i < corners.size(); i += 3) std::swap(corners[i + 1], corners[i + 2]);
    }
    return std::ranges::all_of(geometry.Points, FitsFloats);
}

}  // namespace kyl::IO::Details
