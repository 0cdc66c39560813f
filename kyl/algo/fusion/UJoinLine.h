// A smooth curve from the end of one contour to that of another: a Bézier curve of five control points.
//
//     const Multiline gap = UJoinLine(a, b, 1, 0, 0, nullptr, 1.0).GetJunctionLine(20);  // from a's end to b's start
//
// The shape factor scales how far the middle bulges; at 1 the curve is near a circular arc. From 1 on, directions that
// point away from the other end make a wide loop.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Fusion {

class UJoinLine {
public:
    // Both directions point into the curve. They are taken as they are: give them length 1.
    UJoinLine(const GPointDouble& p0, const GPointDouble& p1, const GVector3& t0, const GVector3& t1,
              double shapeFactor);
    // From points on edges of two triangles, in whose planes the curve leaves them: square to the edges, or with
    // "planar" towards each other, and then the curve is flat. normalOut, which may be null, gets its plane's normal.
    UJoinLine(const GPointDouble& p0, const GPointDouble& p1, Triangle& tri0, Triangle& tri1, int edge0, int edge1,
              int planar, GVector3* normalOut, double shapeFactor);
    // Continues two polylines at their first point (end 0) or their last. When one has fewer than two points there is
    // no curve: no control points, and empty samples.
    UJoinLine(const Multiline& line0, const Multiline& line1, int end0, int end1, int planar, GVector3* normalOut,
              double shapeFactor);

    // At even steps of the parameter; a count below 2 stands for 10. Polylines leave out repeated points.
    Multiline GetJunctionLine(int pointCount) const;
    void GetJunctionLine(GPointDouble* points, int pointCount) const;  // writes no more than the count
    Multiline GetJunctionLine(double step) const;  // with segments no longer on average; empty unless it is above 0

    struct ControlPointResult {
        enum : int { Done = 0, NoSuchPoint = 1, EndsAreFixed = 2 };
    };
    int GetControlPoint(int index, GPointDouble& point) const;
    int SetControlPoint(int index, const GPointDouble& point);
    int GetCtrlPointNumber() const { return int(m_ControlPoints.size()); }

protected:
    void MakePolygon(const GPointDouble& p0, const GPointDouble& p1, const GVector3& t0, const GVector3& t1,
                     double shapeFactor);
    // An end of a polyline of two points or more, and the unit direction in which it would go on there.
    static void GetDir(const Multiline& line, int end, GPointDouble& point, GVector3& direction);

    std::vector<GPointDouble> m_ControlPoints;  // five, or none

private:
    void FindPlane(bool flatten, GVector3* normalOut);
    GPointDouble SampleAt(int i, int count) const;
};

}  // namespace kyl::Algo::Fusion
