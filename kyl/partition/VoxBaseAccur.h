// Welding: finds out which points are the same within a tolerance, while they come one after the other.
//
//     VoxBaseAccur<MeshVertex> welder(false);                 // borrows the vertices
//     for (MeshVertex& v : vertices) {
//         MeshVertex* const same = welder.Insert(v, 0.0, 0);  // v itself, or the earlier vertex that stands for it
//     }
//
// T is GPointDouble, LineVertex or MeshVertex. Equal positions are always welded. Positions closer than the tolerance
// nearly always are: the search looks into the cell of the point and into those around it that a few probes reach.
// Which ones are welded depends on the order in which they come.
//
// Wherever a tolerance is asked for, 0 stands for the absolute accuracy of the library, Math::Utility.
//
// For one thread at a time; several may call GetPoint together.
#pragma once

#include <unordered_set>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/Cells.h"
#include "kyl/platform/Memory.h"

namespace kyl::Data::Primitive {
class LineVertex;
}  // namespace kyl::Data::Primitive

namespace kyl::Partition::Octree3D {

class VoxOctree3D;

template <class T>
class VoxBaseAccur : public AllocatedObject {
public:
    using GPointDouble = Math::Algebra::GPointDouble;

    // Whether the destructor deletes the elements, those that were inserted without a copy included.
    explicit VoxBaseAccur(bool deletePoints = true) : m_DeletePoints(deletePoints) {}
    VoxBaseAccur(const VoxBaseAccur&) = delete;
    VoxBaseAccur& operator=(const VoxBaseAccur&) = delete;
    ~VoxBaseAccur();

    // The element that stands for p: one that is less than the tolerance away, or else p itself, which then belongs to
    // the tree: a new copy of it, unless copy is 0. isNew, which may be null, becomes 1 in the second case, else 0. A
    // position that isn't valid (see GPointDouble::IsValid) equals no other one.
    T* Insert(const T& p, double tolerance, int copy, int* isNew = nullptr);
    // An element whose coordinates all differ from p's by less than the tolerance, or null.
    T* GetPoint(const T& p, double tolerance) const;
    // Takes out the element with exactly this position, and deletes it if asked to. 0, or 1 when there is none.
    int RemovePoint(T p, int deletePoint);
    void DelPoints();  // deletes all elements

    // Starts an empty tree with one element, in a cell with this side around it.
    void Init(const T& p, double side, int copy);
    // The deepest node on the way of p, from the root, or from a node of which centre and quarter (of its side) are
    // given, with its own centre and quarter. "octant" tells which child of it p belongs to. Null in an empty tree, and
    // when p lies outside: then "octant" is the child that the start would be of a larger cell towards p. The path,
    // which may be null, gets the nodes passed, the one found included.
    VoxOctree3D* WhichVoxel(const T& p, int& octant, double& quarter, GPointDouble& centre, VoxOctree3D* start,
                            std::vector<VoxOctree3D*>* path) const;

    const VoxOctree3D* GetRoot() const { return m_Root; }
    GPointDouble GetRootCentre() const { return m_Roots.empty() ? GPointDouble() : m_Roots.back().Centre; }
    double GetRootSide() const { return m_Roots.empty() ? 0.0 : m_Roots.back().Quarter * 4; }

private:
    struct Place;

    Place RootPlace() const;
    bool IsInRoot(const GPointDouble& p) const;
    Place PlaceOf(const Cell<3>& cell) const;
    Place ChildPlace(const Place& place, int child) const;
    VoxOctree3D* Descend(VoxOctree3D* node, Place& place, const GPointDouble& p, int& child,
                         std::vector<VoxOctree3D*>* path) const;
    template <class Match>
    T* FindAround(const GPointDouble& p, double tolerance, VoxOctree3D* node, const Place& place,
                  const Match& matches) const;
    void GrowTowards(const GPointDouble& p);
    T* Store(const T& p, int copy, VoxOctree3D* node, Place place);

    VoxOctree3D* m_Root = nullptr;  // null while the tree is empty
    bool m_DeletePoints;
    // The cell of the root, last, and before it those of the roots before it had to grow.
    std::vector<Cell<3>> m_Roots;
    std::unordered_set<T*> m_Unplaced;  // elements without a valid position
};

extern template class VoxBaseAccur<Math::Algebra::GPointDouble>;
extern template class VoxBaseAccur<Data::Primitive::LineVertex>;
extern template class VoxBaseAccur<Data::Primitive::MeshVertex>;

}  // namespace kyl::Partition::Octree3D
