/*
 * Hands out points one by one from a single list, m_Nodes, with m_Position as the place in it.
 * While the walk goes by levels, NextNode replaces the list by the children of its nodes; once a
 * level comes out empty, Next fills it with the leaves and the rounds begin. The marks are kept in
 * the octree's own leaves, so a marking walk must not share them with another, and the nodes must
 * outlive the walk.
 */
#include "kyl/partition/CoarseToFineWalk_internal.h"

#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

CoarseToFineWalk::CoarseToFineWalk(const VoxBaseMulti& octree, bool marksLeaves)
    : m_Octree(octree), m_MarksLeaves(marksLeaves) {
    if (octree.GetRoot()) m_Nodes.push_back(octree.GetRoot());
    // Standing at the end makes the first NextNode go on to the root's children. A root that is
    // itself a leaf gives its points in the rounds only.
    m_Position = m_Nodes.size();  // the root itself gives no point
}

CoarseToFineWalk::~CoarseToFineWalk() {
    // A walk that went through all rounds has taken back each mark itself; only one that stopped
    // early pays for clearing the tree.
    if (m_MarkCount > 0 && m_Octree.GetRoot()) m_Octree.GetRoot()->ClearLeafMarks();
}

VoxOctree3D* CoarseToFineWalk::NextNode() {
    if (m_Position == m_Nodes.size()) {
        std::vector<VoxOctree3D*> below;
        for (VoxOctree3D* node : m_Nodes) {
            if (!node->IsInternal()) continue;
            for (VoxOctree3D* child : node->children)
                if (child) below.push_back(child);
        }
        m_Nodes.swap(below);
        m_Position = 0;
    }
    return m_Nodes.empty() ? nullptr : m_Nodes[m_Position++];
}

PointInfo CoarseToFineWalk::Next(bool allPoints, GVector3* normalOut, const VoxOctree3D** voxelOut) {
    while (!m_IsInRounds) {
        const VoxOctree3D* const node = NextNode();
        if (!node) {
            if (!allPoints) return {};
            m_IsInRounds = true;
            if (VoxOctree3D* root = m_Octree.GetRoot())
                root->ForEachLeaf([&](VoxOctree3D& leaf) { m_Nodes.push_back(&leaf); });
            m_Position = 0;
            break;
        }
        GVector3 normal;
        const VoxOctree3D* leaf = nullptr;
        const PointInfo point = m_Octree.GetRepresentativPoint(node, &normal, &leaf);
        // A node's representative lies in a leaf further down, which may have given it for a
        // coarser node already.
        if (!point.Point || (m_MarksLeaves && leaf->isMarked)) continue;
        if (m_MarksLeaves) {
            const_cast<VoxOctree3D*>(leaf)->isMarked = true;
            ++m_MarkCount;
        }
        if (normalOut) *normalOut = normal;
        if (voxelOut) *voxelOut = leaf;
        return point;
    }
    if (!allPoints) return {};
    for (;;) {
        const PointInfo point = NextOfRound(voxelOut);
        if (point.Point || !StartRound()) return point;
    }
}

PointInfo CoarseToFineWalk::NextOfRound(const VoxOctree3D** voxelOut) {
    while (m_IsInRounds && m_Position < m_Nodes.size()) {
        VoxOctree3D& leaf = *m_Nodes[m_Position++];
        if (m_Round >= leaf.GetPointCount()) continue;
        // This point came as a representative before. With three points and representative 1, the
        // leaf gives point 0 in round 0, only loses its mark in round 1, and gives point 2 in
        // round 2.
        if (m_MarksLeaves && leaf.isMarked && leaf.GetRepresentativeIndex() == m_Round) {
            leaf.isMarked = false;
            --m_MarkCount;
            continue;
        }
        if (voxelOut) *voxelOut = &leaf;
        return leaf.leaf.points[m_Round];
    }
    return {};
}

// Only the leaves that have more points stay in the list: a single crowded one must not cost a walk over the whole tree
// for each of its points.
bool CoarseToFineWalk::StartRound() {
    // Leaves of 1, 2 and 5 points make rounds over 3, 2, 1, 1 and 1 leaves; then the list is empty
    // and the walk ends.
    ++m_Round;
    std::erase_if(m_Nodes, [&](const VoxOctree3D* leaf) { return leaf->GetPointCount() <= m_Round; });
    m_Position = 0;
    return !m_Nodes.empty();
}

}  // namespace kyl::Partition::Octree3D
