// The measures of a cloud's octree, and how a point enters it below a given node. VoxBaseMulti.h has the octree itself.
//
// Leaves split as they fill. A leaf with the greatest number of points that gets another one becomes an inner node,
// unless its side is below the leaf side. What then happens to the new point is the caller's choice.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Data::Cloud {
class GCloudSubset;
}  // namespace kyl::Data::Cloud

namespace kyl::Partition::Octree3D {

class VoxOctree3D;

// What becomes of a point that comes to a full leaf too small to split.
enum EVoxBaseMultiInsertionMode : int {
    InsertAlways = 0,  // the leaf takes more than its greatest number
    RefuseWhenFull = 1,
    ReplaceWorst = 2,  // the worst point leaves: one of the old ones, or the new one
};

// Which point is the worst one: the farthest from the surface through the leaf, or from the centre of its cell.
enum class WorstPointType : std::uint8_t { FarFromSurface = 0, FarFromCentre = 1 };

struct PartialVoxBaseMulti {
    using GCloudSubset = Data::Cloud::GCloudSubset;
    using GPointDouble = Math::Algebra::GPointDouble;
    using GPointSimple = Math::Algebra::GPointSimple;
    using Matrix3x4 = Math::Algebra::Matrix3x4;
    using PointInfo = Data::Cloud::PointInfo;

    double rootSide = 0.0;
    double leafSide = 0.0;  // no smaller cell is split
    GPointDouble rootCentre;
    std::uint16_t depth = 0;  // levels below the root
    WorstPointType worstPoint = WorstPointType::FarFromSurface;
    std::uint16_t minimumCount = 3;   // points that a leaf needs to speak for more than itself
    std::uint16_t maximumCount = 10;  // points in a leaf that may still be split
    std::uint32_t leafCount = 0;      // nodes made so far
    std::uint32_t internalCount = 0;

    // Whether a full leaf with this cell splits. A cell whose centre doesn't differ from its children's never does.
    bool MaySplit(const GPointDouble& centre, double side) const {
        const double quarter = side / 4;
        return side >= leafSide &&
               (centre.x + quarter != centre.x || centre.y + quarter != centre.y || centre.z + quarter != centre.z);
    }

    // The deepest node on the way of a point, whose coordinates are in the frame of its subset, from "start" on. On
    // entry centre, side and level are those of "start", on return those of the node found. "octant" is the child of it
    // to which the point belongs. The path, which may be null, gets the nodes passed. Points outside follow the cells
    // nearest to them. Null for a null start.
    VoxOctree3D* WhichVoxel(VoxOctree3D* start, const GPointSimple* point, GPointDouble& centre, double& side,
                            std::uint16_t& level, std::uint8_t& octant, std::vector<VoxOctree3D*>* path,
                            const Matrix3x4& matrix) const;

    // Inserts a point below a node with this centre, side and level; octant 255. Any other octant tells that the node
    // is where the way of the point ends. Octree is this class or VoxBaseMulti.
    //
    // Returns the point; null when it is refused; or the point that left for it. With copyCoordinates the old point
    // stays instead, and moves to the place of the new one. "representative" gets the new representative of the leaf,
    // if that changed, else null. replacedSubset, unless null, gets the subset of the point returned. atFront: the
    // point becomes the first one of its leaf, not the last.
    template <class Octree>
    static GPointSimple* InsertNoResize(int mode, Octree& octree, const PointInfo& point, GPointSimple*& representative,
                                        VoxOctree3D* node, GPointDouble centre, double side, std::uint16_t level,
                                        bool copyCoordinates, const GCloudSubset** replacedSubset, std::uint8_t octant,
                                        bool atFront);
};

}  // namespace kyl::Partition::Octree3D
