// The walk behind VoxBaseMultiPointCursor and VoxBaseMulti::GetNextPoint: over the representatives of the nodes of each
// level, and then over all points, in rounds. Each round takes one point from every leaf that still has one.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/primitive/PointInfo.h"
#include "kyl/Fwd.h"

namespace kyl::Partition::Octree3D {

class VoxBaseMulti;
class VoxOctree3D;

class CoarseToFineWalk {
public:
    using PointInfo = Data::Cloud::PointInfo;

    // With marks, a leaf gives only one representative, which the rounds then leave out.
    CoarseToFineWalk(const VoxBaseMulti& octree, bool marksLeaves);
    ~CoarseToFineWalk();  // takes the marks back
    CoarseToFineWalk(const CoarseToFineWalk&) = delete;
    CoarseToFineWalk& operator=(const CoarseToFineWalk&) = delete;

    // No point marks the end. The outputs may be null.
    PointInfo Next(bool allPoints, Math::Algebra::GVector3* normalOut, const VoxOctree3D** voxelOut);
    PointInfo NextOfRound(const VoxOctree3D** voxelOut);
    bool IsInRounds() const { return m_IsInRounds; }

private:
    VoxOctree3D* NextNode();
    bool StartRound();

    const VoxBaseMulti& m_Octree;
    const bool m_MarksLeaves;
    std::uint32_t m_MarkCount = 0;
    bool m_IsInRounds = false;
    std::uint32_t m_Round = 0;
    std::vector<VoxOctree3D*> m_Nodes;  // of the present level, or the leaves of the present round
    std::size_t m_Position = 0;         // the next one of them
};

}  // namespace kyl::Partition::Octree3D
