// The 26 cells around a cell of an octree, and how to look what lies there.
#pragma once

#include <array>

#include "kyl/partition/Cells.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

// Towards the faces, then the edges, then the corners.
constexpr int FaceCount = 6, FaceAndEdgeCount = 18;
inline constexpr std::array<Math::Algebra::GVector3, 26> NeighbourDirections = {{
    {-1, 0, 0},   {1, 0, 0},   {0, -1, 0},  {0, 1, 0},  {0, 0, -1},  {0, 0, 1},   {-1, -1, 0}, {-1, 1, 0}, {-1, 0, -1},
    {-1, 0, 1},   {1, -1, 0},  {1, 1, 0},   {1, 0, -1}, {1, 0, 1},   {0, -1, -1}, {0, -1, 1},  {0, 1, -1}, {0, 1, 1},
    {-1, -1, -1}, {-1, -1, 1}, {-1, 1, -1}, {-1, 1, 1}, {1, -1, -1}, {1, -1, 1},  {1, 1, -1},  {1, 1, 1},
}};

// From a cell's centre to a place just behind the middle of a face, an edge or a corner.
inline Math::Algebra::GVector3 StepBeyond(double side, const Math::Algebra::GVector3& direction) {
    return direction * (side / 1.9999);
}

// The deepest node in whose cell a point lies. Null outside the root, which some octrees would take for its border.
inline VoxOctree3D* FindNode(const VoxBaseMulti& octree, const Math::Algebra::GPointDouble& p, Cell<3>& cell) {
    cell = {octree.rootCentre, octree.rootSide / 4};
    if (!octree.GetRoot() || !cell.Contains(p)) return nullptr;
    int child;
    return Descend(octree.GetRoot(), cell, p, nullptr, child, [](const VoxOctree3D*) {});
}

}  // namespace kyl::Partition::Octree3D
