// The node of every quadtree over the xy plane, and the cursor that walks them. See Cells.h for children and cells.
//
// A node is an inner one, or a leaf with a table of elements. It owns its children, and never the elements.
#pragma once

#include <cstdint>

#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Partition::Octree2D {

class VoxOctree2D : public AllocatedObject {
public:
    enum Kind : std::int8_t { Internal = 0, PointerTable = 1, OneElement = 2 };

    union {
        VoxOctree2D* children[4];       // of an inner node, null where there is none
        Collection::TableSimple table;  // all of one type, see TableSimple::As
        void* element;
    };
    std::int8_t kind = Internal;
    std::uint8_t ownsChildren = 1;

    VoxOctree2D() : children{} {}
    ~VoxOctree2D() { Clear(); }
    VoxOctree2D(const VoxOctree2D&) = delete;
    VoxOctree2D& operator=(const VoxOctree2D&) = delete;

    bool IsInternal() const { return kind == Internal; }

    // The deepest node in whose cell a point lies, or, with a count of 2, two points. On entry h and centre are those
    // of this node (h: a quarter of its side), on return those of the node found. "quadrant" tells which child of it
    // the first point belongs to, or is -1 where two points part.
    // With "check", points outside this node's cell give null and leave h and centre alone; "quadrant" then is the
    // child that this node must become for its parent to reach towards the point.
    VoxOctree2D* WhichVoxel(const Math::Algebra::GPointDouble* points, int count, int check, double& h,
                            Math::Algebra::GPointDouble& centre, int& quadrant) const;
    // The same check for a cell by half its side: 1, or 0 with the quadrant.
    static int IsInside(const Math::Algebra::GPointDouble& p, double half, const Math::Algebra::GPointDouble& centre,
                        int& quadrant);

    int IsPresent(void* element) const;  // below this node: 1, else 0

    // Changes of kind: 0 when done, 1 when the node is of another kind.
    int PointerTableCreate();  // a node without children becomes a leaf with an empty table; a leaf stays
    int PointerTableDel();     // a leaf becomes an inner node without children
    int PointerDel();          // so does a node of one element

    void Swap(VoxOctree2D& other) noexcept;
    void Clear();  // deletes what is below: an inner node without children remains

private:
    void TakeContent(VoxOctree2D& other) noexcept;
};

// A node together with its cell. Plain values, which a walk copies and refines.
struct VoxOcExplo2D {
    double size = 0.0;   // the side of the cell
    double level = 0.0;  // 0 for the root; searches may keep a score here
    Math::Algebra::GPointDouble centre;
    VoxOctree2D* voxel = nullptr;

    void Init(VoxOctree2D* newVoxel, const Math::Algebra::GPointDouble& newCentre, double newSize, double newLevel) {
        *this = {newSize, newLevel, newCentre, newVoxel};
    }
};

struct VoxOcExplo2DUtils {
    // Whether a line meets the cursor's cell, see LineMeetsCell.
    static bool InsideSquare(const VoxOcExplo2D& cursor, const Math::Algebra::GPointDouble& origin,
                             const Math::Algebra::GVector3& direction, double* range);
};

}  // namespace kyl::Partition::Octree2D
