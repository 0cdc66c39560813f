// A tetrahedron with a margin around it, prepared for many quick tests in a walk through an octree.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/tetra/GTetrah.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Algo::Extraction::Details {

// Whether test(leaf) holds for a leaf below the cell, among those to which mayMatter(cell) lets the walk go down.
template <class CellTest, class LeafTest>
bool AnyLeaf(const Partition::Octree3D::VoxOcExplo3D& cell, const CellTest& mayMatter, const LeafTest& test) {
    if (!cell.voxel || !mayMatter(cell)) return false;
    if (!cell.voxel->IsInternal()) return test(*cell.voxel);
    for (int i = 0; i < 8; ++i)
        if (cell.voxel->children[i] && AnyLeaf(cell.Child(i), mayMatter, test)) return true;
    return false;
}

class TetraReach {
public:
    TetraReach(const Data::Primitive::GTetrah& t, double margin)
        : m_Margin(margin + Math::Utility::s_AbsoluteAccuracy) {
        for (int f = 0; f < 4; ++f) {
            m_Normals[f] = t.GetNormal(f).Normalized();
            m_Corners[f] = t.GetVertex2(f, 0)->Position;
            m_Box.Update(t.Vertex[f]->Position);
        }
    }

    double HeightOver(int face, const GPointDouble& p) const { return Dot(p - m_Corners[face], m_Normals[face]); }
    bool IsBeyond(int face, const GPointDouble& p) const { return HeightOver(face, p) > m_Margin; }

    // False only for boxes that lie beyond the margin.
    bool MayMeet(const GBBox& box) const {
        const GPointDouble &low = box.GetLowerPt(), &high = box.GetUpperPt();
        for (int axis = 0; axis < 3; ++axis)
            if (low[axis] - m_Margin > m_Box.GetUpperPt()[axis] || high[axis] + m_Margin < m_Box.GetLowerPt()[axis])
                return false;
        const GPointDouble centre = box.GetCenter();
        const GVector3 half = box.GetHalfExtents();
        for (int f = 0; f < 4; ++f) {
            const GVector3& n = m_Normals[f];
            const double reach = half.x * std::abs(n.x) + half.y * std::abs(n.y) + half.z * std::abs(n.z);
            if (HeightOver(f, centre) - reach > m_Margin) return false;
        }
        return true;
    }
    bool MayMeet(const Partition::Octree3D::VoxOcExplo3D& cell) const {
        const GVector3 half = 0.5 * GVector3(cell.size, cell.size, cell.size);
        return MayMeet(GBBox(cell.centre - half, cell.centre + half));
    }

private:
    double m_Margin;
    std::array<GVector3, 4> m_Normals;      // outwards
    std::array<GPointDouble, 4> m_Corners;  // one of each face
    GBBox m_Box;
};

}  // namespace kyl::Algo::Extraction::Details
