// A tetrahedron with a margin around it, prepared for many quick tests in a walk through an octree.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/tetra/GTetrah.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/triangle/SliverTree_internal.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Algo::Extraction::Details {

// Whether test(leaf, cell) holds for a leaf below the cell, among those to which mayMatter(cell) lets the walk go down.
template <class CellTest, class LeafTest>
bool AnyLeaf(const Partition::Octree3D::VoxOcExplo3D& cell, const CellTest& mayMatter, const LeafTest& test) {
    // The cell is tested before its children, so one refusal spares the whole branch. That is only
    // right if mayMatter never refuses a cell that has a matching leaf below it.
    if (!cell.voxel || !mayMatter(cell)) return false;
    // A leaf is handed over with a quarter of its edge length, from which MayMeet for sliver boxes
    // derives its unit.
    if (!cell.voxel->IsInternal()) return test(*cell.voxel, Partition::Cell<3>{cell.centre, cell.size / 4});
    for (int i = 0; i < 8; ++i)
        if (cell.voxel->children[i] && AnyLeaf(cell.Child(i), mayMatter, test)) return true;
    return false;
}

class TetraReach {
public:
    // The accuracy is added once here, so that all tests below err towards keeping what lies just
    // at the margin, even when that is zero.
    TetraReach(const Data::Primitive::GTetrah& t, double margin)
        : m_Margin(margin + Math::Utility::s_AbsoluteAccuracy) {
        for (int f = 0; f < 4; ++f) {
            // Unit length makes the dot products in HeightOver true distances, which can be
            // compared with the margin.
            m_Normals[f] = t.GetNormal(f).Normalized();
            m_Corners[f] = t.GetVertex2(f, 0)->Position;
            m_Vertices[f] = t.Vertex[f]->Position;
            m_Box.Update(m_Vertices[f]);
        }
    }

    double HeightOver(int face, const GPointDouble& p) const { return Dot(p - m_Corners[face], m_Normals[face]); }
    // The tetrahedron lies wholly below the plane of each face, so a point beyond one of them is
    // too far away. The reverse doesn't hold: off an edge or corner, a point may be farther than
    // the margin and yet beyond no face.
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
            // This is how far the box extends from its centre along n. Half extents of 1, 2 and 3
            // with a normal of (0.6, 0, -0.8) give 3; a centre at height 3.5 then leaves the
            // lowest corner at 0.5.
            const double reach = half.x * std::abs(n.x) + half.y * std::abs(n.y) + half.z * std::abs(n.z);
            if (HeightOver(f, centre) - reach > m_Margin) return false;
        }
        // Some boxes that pass miss the tetrahedron, as directions across pairs of edges aren't
        // tried. That costs time, but loses nothing.
        return true;
    }
    bool MayMeet(const Partition::Octree3D::VoxOcExplo3D& cell) const {
        const GVector3 half = 0.5 * GVector3(cell.size, cell.size, cell.size);
        return MayMeet(GBBox(cell.centre - half, cell.centre + half));
    }

    bool MayMeet(const Partition::Octree3D::SliverTree::Box& box, const Partition::Cell<3>& cell) const {
        // The ranges count in halves of the cell's edge, from its centre: a cell of size 8 has a
        // Quarter of 2 and a unit of 4.
        const double unit = 2 * cell.Quarter;
        GPointDouble centre = cell.Centre;
        GVector3 halves[3];
        for (int k = 0; k < 3; ++k) {
            const auto& [direction, low, high] = box.Ranges[k];
            const GVector3 axis(direction[0], direction[1], direction[2]);
            double least = std::numeric_limits<double>::max(), most = -least;
            for (const GPointDouble& v : m_Vertices) {
                const double at = Dot(v - cell.Centre, axis);
                least = std::min(least, at), most = std::max(most, at);
            }
            if (least - m_Margin > unit * high || most + m_Margin < unit * low) return false;
            // Rebuilds the box from its ranges, which takes axes of unit length at right angles.
            // With a unit of 4, a range from -0.5 to 1 has its middle at 1 and a half length of 3,
            // so it spans -2 to 4.
            centre += axis * (0.5 * unit * (double(high) + low));
            halves[k] = axis * (0.5 * unit * (double(high) - low));
        }
        const double rounding = 1e-5 * unit;  // of the axes, which are floats
        for (int f = 0; f < 4; ++f) {
            double reach = m_Margin + rounding;
            for (const GVector3& half : halves) reach += std::abs(Dot(half, m_Normals[f]));
            if (HeightOver(f, centre) > reach) return false;
        }
        return true;
    }

    // Whether all of it is beyond one face, or beyond the triangle's plane or one of its edges. In doubt false.
    bool IsApartFrom(const Data::Primitive::Triangle& t) const {
        const GPointDouble &a = t.Corner(0), &b = t.Corner(1), &c = t.Corner(2);
        // All three corners must be beyond the same face; then so is everything between them.
        for (int f = 0; f < 4; ++f)
            if (IsBeyond(f, a) && IsBeyond(f, b) && IsBeyond(f, c)) return true;
        // A triangle without area has a zero normal, for which IsAbove is false, so only the faces
        // can tell it apart.
        const GVector3 normal = Cross(b - a, c - a);
        // The cross product of an edge with the normal lies in the triangle's plane and points
        // away from the triangle.
        return IsAbove(a, normal) || IsAbove(a, -normal) || IsAbove(a, Cross(b - a, normal)) ||
               IsAbove(b, Cross(c - b, normal)) || IsAbove(c, Cross(a - c, normal));
    }

private:
    bool IsAbove(const GPointDouble& onPlane, const GVector3& normal) const {
        double lowest = std::numeric_limits<double>::max();
        for (const GPointDouble& v : m_Vertices) lowest = std::min(lowest, Dot(v - onPlane, normal));
        // Comparing squares avoids a root for normals of any length. With a normal of length 2 and
        // a margin of 0.5, a lowest of 1.2 passes, as 1.44 > 1. The sign is tested first, since
        // squaring loses it.
        return lowest > 0.0 && lowest * lowest > m_Margin * m_Margin * normal.SquareLength();
    }

    double m_Margin;
    std::array<GPointDouble, 4> m_Vertices;
    std::array<GVector3, 4> m_Normals;      // outwards
    std::array<GPointDouble, 4> m_Corners;  // one of each face
    GBBox m_Box;
};

}  // namespace kyl::Algo::Extraction::Details
