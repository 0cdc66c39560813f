// A quadtree of mesh vertices by where they lie on a plane, for finding those near a point of it.
//
//     VoxBaseVertex2D tree(&direction);       // the plane across this direction
//     tree.Insert(vertices, progress);        // all at once, on all cores
//
// As a cursor on its own root the tree can be handed to every walk. Vertices are borrowed: they must neither move nor
// die while they are in it. Leaves hold at most 7, unless they are as small as the absolute accuracy.
#pragma once

#include <memory>
#include <span>

#include "kyl/Fwd.h"
#include "kyl/partition/segment/VoxOctree2D.h"

namespace kyl::Partition {
template <int Axes>
struct Cell;
}

namespace kyl::Partition::Octree2D {

class VoxBaseVertex2D : public VoxOcExplo2D {
public:
    using MeshVertex = Data::Primitive::MeshVertex;
    using GPointDouble = Math::Algebra::GPointDouble;

    std::unique_ptr<Math::Algebra::Matrix3x3> matrix;  // its first two rows are the plane's axes; null: x and y

    explicit VoxBaseVertex2D(const Math::Algebra::GVector3* direction = nullptr);  // null: along z
    ~VoxBaseVertex2D();
    VoxBaseVertex2D(const VoxBaseVertex2D& other);  // with nodes of its own, over the same vertices
    VoxBaseVertex2D& operator=(const VoxBaseVertex2D&) = delete;

    void SetDirection(const Math::Algebra::GVector3* direction);  // for vertices to come
    void Clear();                                                 // the plane, too, is the one of x and y again

    GPointDouble PlanePosition(const MeshVertex& vertex) const;  // with a height of 0

    // Adds a vertex; the root grows as needed. Always 0.
    short Insert(MeshVertex* vertex);
    // Adds a vertex below a node with this centre and a quarter h of the side, at the front or the back of a leaf's
    // table. 0, or 1 when the vertex lies outside. A leaf that isn't full takes it without looking.
    int Insert(MeshVertex* vertex, VoxOctree2D* node, const GPointDouble& nodeCentre, double h, bool front);
    // Adds many vertices in parallel. The tree is the one that adding them below the root one after the other gives.
    // 0, or 1 when it was stopped or failed: then some of them are missing.
    short Insert(std::span<MeshVertex* const> vertices, General::Thermometer* progress);
    static short CreateOctree2D(VoxBaseVertex2D& octree, std::span<MeshVertex* const> vertices,
                                General::Thermometer* progress) {
        return octree.Insert(vertices, progress);
    }

    // Steps of growth, for those who build the tree themselves.
    void CreateRootPtVoxel(const GPointDouble& p);              // nothing when there is a root
    void ExtendOctreeSize(VoxOctree2D* newRoot, int quadrant);  // the old root becomes this child
    void ExtendOctreeToContain(const GPointDouble* corners);    // the two of a box

private:
    struct Batch;

    void StoreBelow(VoxOctree2D& node, Cell<2> cell, const GPointDouble& p, MeshVertex* vertex, bool front);
    void SplitLeaf(VoxOctree2D& leaf, const Cell<2>& cell);
    void FitRootToLeaf();
    void FitRootToBox(const GPointDouble& low, const GPointDouble& high);
    template <class Next>
    void Sink(const Batch& batch, const Next& next);
    void SinkToLeaves(const Batch& batch);
};

// Projects along the direction from now on, and adds the vertices to what the tree holds.
void ConstructVoxBaseVertex2D(VoxBaseVertex2D& octree, std::span<Data::Primitive::MeshVertex* const> vertices,
                              const Math::Algebra::GVector3* direction, General::Thermometer* progress = nullptr);
void ConstructVoxBaseVertex2D(VoxBaseVertex2D& octree, const Data::Surface::GPolyhedron& mesh,
                              const Math::Algebra::GVector3* direction, General::Thermometer* progress = nullptr);

}  // namespace kyl::Partition::Octree2D
