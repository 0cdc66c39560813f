#include <queue>
#include <unordered_set>
#include <utility>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Data::Surface {

int GPolyhedron::KylTestOctree(Triangle*, MeshVertex*) {
    using Partition::Octree3D::TriangleTree;
    using Partition::Octree3D::VoxOctree3D;
    auto* const octree = OptimStruct(Operation::Get, WaitMode::Wait);
    if (!octree) return OctreeFault::None;

    struct Place {
        VoxOctree3D* node;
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
        for (Triangle* const t : TriangleTree::TrianglesOf(std::as_const(*node))) {
            if (!Triangles.IsPresent(t)) return OctreeFault::ForeignTriangle;
            if (!t->Vertex[0] || !t->Vertex[1] || !t->Vertex[2]) return OctreeFault::MissingCorner;
            if (!tree.Touches(*t, cell)) {  // the octree wouldn't look for it here
                TriangleTree::TrianglesOf(*node).RemoveElm(static_cast<const void*>(t), 1);
                for (const MeshVertex* const v : t->Vertex)
                    if (!tree.Holds(*v, cell))
                        TriangleTree::VerticesOf(*node).RemoveElm(static_cast<const void*>(v), 1);
                RemoveTriFromTable(t);
                InsertInTable(t);
                return OctreeFault::TriangleInWrongCell;
            }
            listed.insert(t);
        }
        for (const MeshVertex* const v : TriangleTree::VerticesOf(std::as_const(*node))) {
            if (!Vertices.IsPresent(v)) return OctreeFault::ForeignVertex;
            if (!tree.Holds(*v, cell)) return OctreeFault::VertexInWrongCell;
        }
    }
    std::size_t count = 0;
    for (const Triangle* const t : Triangles) {
        if (!t) continue;
        if (!listed.contains(t)) return OctreeFault::TriangleNotListed;
        ++count;
    }
    return listed.size() == count ? OctreeFault::None : OctreeFault::TriangleNotListed;
}

}  // namespace kyl::Data::Surface
