// Walks over the points of a cloud's octree from coarse to fine, so that the first ones are already spread over the
// whole cloud: first the representatives of the nodes of each level, then, if wanted, all others.
//
// Octree and cloud stay as they are meanwhile. Cursors that mark leaves walk alone.
#pragma once

#include <memory>

#include "kyl/data/primitive/PointInfo.h"
#include "kyl/Fwd.h"

namespace kyl::Partition::Octree3D {

class CoarseToFineWalk;
class VoxBaseMulti;
class VoxOctree3D;

class VoxBaseMultiPointCursor {
public:
    using PointInfo = Data::Cloud::PointInfo;

    // Stands on the first point. The outputs, which may be null, get the normal of the leaf that gave a representative,
    // and the leaf of each point. Unless noMarks is set, leaves are marked so that no point comes twice.
    VoxBaseMultiPointCursor(const VoxBaseMulti* octree, unsigned allPoints, Math::Algebra::GVector3* normalOut,
                            const VoxOctree3D** voxelOut, bool noMarks);
    ~VoxBaseMultiPointCursor();  // takes the marks back
    VoxBaseMultiPointCursor(const VoxBaseMultiPointCursor&) = delete;
    VoxBaseMultiPointCursor& operator=(const VoxBaseMultiPointCursor&) = delete;

    const PointInfo& GetCurrent() const { return m_Current; }
    bool IsAtEnd() const { return !m_Current.Point; }
    PointInfo Next();  // moves on; without a point at the end

private:
    std::unique_ptr<CoarseToFineWalk> m_Walk;  // null at the end
    bool m_AllPoints;
    Math::Algebra::GVector3* m_NormalOut;
    const VoxOctree3D** m_VoxelOut;
    PointInfo m_Current;
};

}  // namespace kyl::Partition::Octree3D
