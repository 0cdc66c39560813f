#include "kyl/partition/triangle/RemoveTriangles_internal.h"

#include <algorithm>
#include <unordered_set>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/triangle/LeafAt_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Data::Primitive {

using Partition::Octree3D::TriangleTree;
using Partition::Octree3D::VoxOctree3D;

namespace {

// How many triangles share a leaf with one of these, as a few of them tell: in the leaves of their corners.
double MeanCrowd(TriangleSearchOctree& octree, std::span<Triangle* const> triangles) {
    constexpr std::size_t Samples = 16;
    double sum = 0.0;
    for (std::size_t i = 0; i < Samples; ++i) {
        const Triangle* const t = triangles[i * triangles.size() / Samples];
        std::size_t most = 0;
        for (int k = 0; TriangleTree::IsUsable(t) && k < 3; ++k) {
            const VoxOctree3D* const leaf = LeafAt(octree, t->Corner(k));
            if (leaf && !leaf->IsInternal()) most = std::max(most, TriangleTree::TrianglesOf(*leaf).size());
        }
        sum += double(most);
    }
    return sum / Samples;
}

// Appends those of a node that aren't known yet, and makes them so.
void Gather(const VoxOctree3D* node, std::unordered_set<const Triangle*>& known, std::vector<Triangle*>& found) {
    if (!node) return;
    if (node->IsInternal()) {
        for (const VoxOctree3D* const child : node->children) Gather(child, known, found);
    } else {
        for (Triangle* const t : TriangleTree::TrianglesOf(*node))
            if (known.insert(t).second) found.push_back(t);
    }
}

}  // namespace

void RemoveTriangles(TriangleSearchOctree& octree, std::span<Triangle* const> triangles, std::size_t count) {
    constexpr double Building = 8000.0;  // a triangle takes as long to build in as to pass so many others in a leaf
    const auto removed = double(triangles.size());
    // No crowd is larger than the mesh: so a few need no look at the leaves.
    if (removed <= Building || MeanCrowd(octree, triangles) * removed <= Building * double(count)) {
        for (Triangle* const t : triangles) octree.RemoveTriangle(t);
        return;
    }
    std::unordered_set<const Triangle*> known(triangles.begin(), triangles.end());
    std::vector<Triangle*> staying;
    Gather(octree.GetFirstVoxel(), known, staying);
    if (staying.empty()) return octree.Clear();
    std::ranges::sort(staying, {}, &Triangle::TableIndex);
    GBBox box;
    for (const Triangle* const t : staying)
        for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
    octree =
        Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] { return TriangleSearchOctree(staying, box, nullptr); });
}

}  // namespace kyl::Data::Primitive
