// A strip of triangles from a free edge of one mesh to one of another, or of the same. It follows the junction line,
// and turns and widens evenly on its way.
//
//     const Mesh strip = UJoinBridge(p0, p1, tri0, tri1, edge0, edge1, 0, nullptr, 1.0).GetJunctionMesh(0, 0.0);
#pragma once

#include "kyl/algo/fusion/UJoinLine.h"

namespace kyl::Algo::Fusion {

class UJoinBridge : public UJoinLine {
public:
    // The points must lie on edges of their triangles, which must be at a border: else there is no bridge. It keeps
    // nothing of the meshes.
    UJoinBridge(const GPointDouble& p0, const GPointDouble& p1, Triangle& tri0, Triangle& tri1, int edge0, int edge1,
                int planar, GVector3* normalOut, double shapeFactor);

    // A mesh of its own, oriented like the two triangles, with edges about as long as those of their borders; empty
    // without a bridge. The extra twist, in radians, grows towards the middle and is gone at the ends.
    Mesh GetJunctionMesh(int unused, double extraTwist) const;

protected:
    // From 0 to pi: by which the first edge, carried along the line, must turn to meet the second. The axis, which may
    // be null, is that at the start.
    double GetTwistAngle(GVector3* axis) const;
    void Reverse();  // exchanges the ends of the second edge

    double m_AverageEdgeLength = 0.0;  // of the two borders; 0: there is no bridge
    bool m_SameMesh = false;
    GPointDouble m_Edge0Start, m_Edge0End;        // as the first triangle runs
    GPointDouble m_Edge1Start, m_Edge1End;        // against the second one
    double m_EdgeLengthRatio = 0.0;               // the second by the first
    double m_DistStart0 = 0.0, m_DistEnd0 = 0.0;  // from the line's ends to those of the edges
    double m_DistStart1 = 0.0, m_DistEnd1 = 0.0;
    GVector3 m_Edge0Direction;

private:
    Matrix3x3 TurnOfStartOnto(const GVector3& tangent) const;
    int CountSections() const;
};

}  // namespace kyl::Algo::Fusion
