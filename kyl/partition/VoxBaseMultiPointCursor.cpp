/*
 * Hands out the points of a coarse-to-fine walk one by one; the walk is dropped at its end, so
 * further calls to Next() give an empty PointInfo, as does a null octree.
 */
#include "kyl/partition/VoxBaseMultiPointCursor.h"

#include "kyl/partition/CoarseToFineWalk_internal.h"

namespace kyl::Partition::Octree3D {

VoxBaseMultiPointCursor::VoxBaseMultiPointCursor(const VoxBaseMulti* octree, unsigned allPoints,
                                                 Math::Algebra::GVector3* normalOut, const VoxOctree3D** voxelOut,
                                                 bool noMarks)
    : m_Walk(octree ? std::make_unique<CoarseToFineWalk>(*octree, !noMarks) : nullptr),
      m_AllPoints(allPoints != 0),
      m_NormalOut(normalOut),
      m_VoxelOut(voxelOut) {
    Next();
}

// Defaulted here, where CoarseToFineWalk is complete, as unique_ptr needs.
VoxBaseMultiPointCursor::~VoxBaseMultiPointCursor() = default;

Data::Cloud::PointInfo VoxBaseMultiPointCursor::Next() {
    m_Current = m_Walk ? m_Walk->Next(m_AllPoints, m_NormalOut, m_VoxelOut) : PointInfo{};
    if (!m_Current.Point) m_Walk.reset();
    return m_Current;
}

}  // namespace kyl::Partition::Octree3D
