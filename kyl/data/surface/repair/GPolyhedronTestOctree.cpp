#include <queue>
#include <unordered_set>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Data::Surface {

int GPolyhedron::KylTestOctree(Triangle*, MeshVertex*) {
    using Partition::Octree3D::TriangleTree;
    using Partition::Octree3D::VoxOctree3D;
    const auto* const octree = OptimStruct(Operation::Get, WaitMode::Wait);
    if (!octree) return 0;

    struct Place {
        const VoxOctree3D* node;
        TriangleTree::Box cell;
    };
    const TriangleTree::Box root{octree->GetCenter(), octree->GetSize() / 4};
    const TriangleTree tree(root, 0.0);
    std::unordered_set<const Triangle*> listed;
    std::queue<Place> places;
    if (octree->GetFirstVoxel()) places.push({octree->GetFirstVoxel(), root});
    for (; !places.empty(); places.pop()) {
        const auto [node, cell] = places.front();
        if (node->IsInternal()) {
            for (int i = 0; i < 8; ++i)
                if (node->children[i]) places.push({node->children[i], cell.Child(i)});
            continue;
        }
        for (Triangle* const t : TriangleTree::TrianglesOf(*node)) {
            if (!Triangles.IsPresent(t)) return 4;
            if (!t->Vertex[0] || !t->Vertex[1] || !t->Vertex[2]) return 1;
            if (!tree.Touches(*t, cell)) {
                RemoveTriFromTable(t);
                InsertInTable(t);
                return 2;
            }
            listed.insert(t);
        }
        for (const MeshVertex* const v : TriangleTree::VerticesOf(*node)) {
            if (!Vertices.IsPresent(v)) return 5;
            if (!tree.Holds(*v, cell)) return 3;
        }
    }
    std::size_t count = 0;
    for (const Triangle* const t : Triangles) {
        if (!t) continue;
        if (!listed.contains(t)) return 6;
        ++count;
    }
    return listed.size() == count ? 0 : 6;
}

}  // namespace kyl::Data::Surface
