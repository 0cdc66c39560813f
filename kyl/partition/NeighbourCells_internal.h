// The 26 cells around a cell of an octree, and how to look what lies there.
#pragma once

#include <array>
#include <vector>

#include "kyl/partition/Cells.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

// Towards the faces, then the edges, then the corners.
constexpr int FaceCount = 6, FaceAndEdgeCount = 18;
inline constexpr std::array<Math::Algebra::GVector3, 26> NeighborDirections = {{
    {-1, 0, 0},   {1, 0, 0},   {0, -1, 0},  {0, 1, 0},  {0, 0, -1},  {0, 0, 1},   {-1, -1, 0}, {-1, 1, 0}, {-1, 0, -1},
    {-1, 0, 1},   {1, -1, 0},  {1, 1, 0},   {1, 0, -1}, {1, 0, 1},   {0, -1, -1}, {0, -1, 1},  {0, 1, -1}, {0, 1, 1},
    {-1, -1, -1}, {-1, -1, 1}, {-1, 1, -1}, {-1, 1, 1}, {1, -1, -1}, {1, -1, 1},  {1, 1, -1},  {1, 1, 1},
}};

// From a cell's centre to a place just behind the middle of a face, an edge or a corner.
inline Math::Algebra::GVector3 StepBeyond(double side, const Math::Algebra::GVector3& direction) {
    return direction * (side / 1.9999);
}

// Finds nodes by places near the cell around a centre. The way from the root to that cell is kept, and most searches
// leave it only near its end.
class NearbyNodes {
public:
    NearbyNodes(const VoxBaseMulti& octree, const Math::Algebra::GPointDouble& centre) {
        m_Way.reserve(octree.depth + 1u);
        Cell<3> cell{octree.rootCentre, octree.rootSide / 4};
        for (VoxOctree3D* node = octree.GetRoot(); node;) {
            const int child = node->IsInternal() ? cell.ChildAt(centre) : -1;
            m_Way.push_back({node, cell, child});
            if (child < 0) break;
            node = node->children[child];
            cell = cell.Child(child);
        }
    }
    const Cell<3>& GetCell() const { return m_Way.back().cell; }  // of the deepest node around the centre
    // The deepest node in whose cell a place lies. Null outside the root, whose border some octrees stretch to
    // infinity.
    VoxOctree3D* Find(const Math::Algebra::GPointDouble& p, Cell<3>& cell) const {
        if (m_Way.empty() || !m_Way.front().cell.Contains(p)) return nullptr;
        std::size_t i = 0;
        while (i + 1 < m_Way.size() && m_Way[i].cell.ChildAt(p) == m_Way[i].child) ++i;
        cell = m_Way[i].cell;
        int child;
        return Descend(m_Way[i].node, cell, p, nullptr, child, [](const VoxOctree3D*) {});
    }

private:
    struct Step {
        VoxOctree3D* node;
        Cell<3> cell;
        int child;  // the next step
    };
    std::vector<Step> m_Way;
};

}  // namespace kyl::Partition::Octree3D
