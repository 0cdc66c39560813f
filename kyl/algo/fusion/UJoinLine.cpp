// The length of the curve is estimated from the circular arc that turns by the same angle over the same chord. The
// second and the fourth control point lie a quarter of that length along the two directions, and the middle one is
// pushed out beyond them until the curve is round.
#include "kyl/algo/fusion/UJoinLine.h"

#include <algorithm>
#include <numbers>

#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/math/geometry/Curves.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Trigo.h"

namespace kyl::Algo::Fusion {

using Math::Projection::ProjPtPlane;
using Math::Utility::s_AbsoluteAccuracy;
using std::numbers::pi;

namespace {

constexpr double StraightCosine = double(0.9999f);  // below a degree of turning, the arc's radius is all rounding
constexpr double Bulge = 1.366;                     // (1 + sqrt 3) / 2: of the middle control point, for a round curve
constexpr int DefaultPointCount = 10;               // of the polyline that stands for a junction

struct Arc {
    double Angle, Length;
};

Arc EstimateArc(const GVector3& chord, const GVector3& t0, const GVector3& t1, double shapeFactor) {
    const double cosine = -Dot(t0, t1), distance = chord.Length();
    const bool isLoop = shapeFactor >= 1.0 && (Dot(chord, t0) < 0.0 || Dot(chord, t1) > 0.0);
    if (cosine > StraightCosine) return {0.0, isLoop ? pi * distance : distance};

    const double angle = Math::Trigo::FastACos(cosine), radius = distance / (2.0 * Math::Trigo::FastSin0(angle / 2.0));
    const Arc direct{angle, 2.0 * angle * radius - distance};
    if (!isLoop) return direct;
    const Arc around{2.0 * pi - angle, (3.0 * pi - angle) * radius - distance};
    const double share = std::min(shapeFactor - 1.0, 1.0);
    return {std::lerp(direct.Angle, around.Angle, share), std::lerp(direct.Length, around.Length, share)};
}

// The chord as seen in the plane of the triangle, pointing out of it; null when the chord stands square on that plane.
GVector3 OutwardsAlong(const Triangle& t, int edge, const GVector3& chord) {
    GVector3 direction;
    ProjPtPlane(direction, t.GetNormal(0), chord);
    if (direction.Normalize() < s_AbsoluteAccuracy) return {};
    return Dot(direction, OutwardsAcross(t, edge)) < 0.0 ? -direction : direction;
}

// The tangent at the first point of the circle through the points, if that fits them better than the line does.
GVector3 TangentOrChord(const std::vector<GPointDouble>& points, const GVector3& chord) {
    PointCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPoint(p);
    GPointDouble centre;
    GVector3 normal;
    double radius = 0.0;
    if (BestCircleOf(cloud.Convert(), centre, normal, radius, {.InPlane = true}) != 0) return chord;

    double offCircle = 0.0, offLine = 0.0;
    for (const GPointDouble& p : points) {
        offCircle += std::abs(radius - (p - centre).Length());
        offLine += std::sqrt(Math::Distance::SquareDistPtInfLine(p, points[0], points[1]));
    }
    if (!(offLine > offCircle)) return chord;
    const GVector3 tangent = Cross(points[0] - centre, normal);
    return Dot(tangent, chord) > 0.0 ? tangent : -tangent;
}

}  // namespace

UJoinLine::UJoinLine(const GPointDouble& p0, const GPointDouble& p1, const GVector3& t0, const GVector3& t1,
                     double shapeFactor) {
    MakePolygon(p0, p1, t0, t1, shapeFactor);
}

UJoinLine::UJoinLine(const GPointDouble& p0, const GPointDouble& p1, Triangle& tri0, Triangle& tri1, int edge0,
                     int edge1, int planar, GVector3* normalOut, double shapeFactor) {
    const GVector3 t0 = OutwardsAlong(tri0, edge0, p1 - p0), t1 = OutwardsAlong(tri1, edge1, p1 - p0);
    if (planar && t0.IsValid() && t1.IsValid())
        MakePolygon(p0, p1, t0, t1, shapeFactor);
    else
        MakePolygon(p0, p1, OutwardsAcross(tri0, edge0), OutwardsAcross(tri1, edge1), shapeFactor);
    FindPlane(planar, normalOut);
}

UJoinLine::UJoinLine(const Multiline& line0, const Multiline& line1, int end0, int end1, int planar,
                     GVector3* normalOut, double shapeFactor) {
    if (line0.GetPointCount() < 2 || line1.GetPointCount() < 2) return;
    GPointDouble p0, p1;
    GVector3 t0, t1;
    GetDir(line0, end0, p0, t0);
    GetDir(line1, end1, p1, t1);
    MakePolygon(p0, p1, t0, t1, shapeFactor);
    FindPlane(planar, normalOut);
}

void UJoinLine::MakePolygon(const GPointDouble& p0, const GPointDouble& p1, const GVector3& t0, const GVector3& t1,
                            double shapeFactor) {
    const Arc arc = EstimateArc(p1 - p0, t0, t1, shapeFactor);
    const GVector3 lead0 = arc.Length / 4.0 * t0, lead1 = arc.Length / 4.0 * t1;
    GVector3 outwards = (lead0 + lead1) / 2.0;
    // Beyond a half turn the two leads begin to cancel, so the length of the loop has to tell how far out it goes.
    if (arc.Angle > pi) outwards = outwards.Normalized() * (arc.Length / 4.0 * (1.0 + 0.3 * std::sqrt(arc.Angle - pi)));
    // Factors from 1 to 2 are spent on opening the loop.
    const double gain = shapeFactor <= 1.0 ? shapeFactor : std::max(shapeFactor - 1.0, 1.0);
    m_ControlPoints = {p0, p0 + lead0, 0.5 * (p0 + p1) + Bulge * gain * outwards, p1 + lead1, p1};
}

void UJoinLine::GetDir(const Multiline& line, int end, GPointDouble& point, GVector3& direction) {
    // Of a line with 3 to 6 points, the tangent is only fitted at the first end; at the last, it is the end segment.
    constexpr unsigned FittedPoints = 4, LeastForFirstEnd = 3, LeastForLastEnd = 7;
    const unsigned count = line.GetPointCount();
    std::vector<GPointDouble> points;  // from the end inwards
    for (unsigned i = 0; i < std::min(count, FittedPoints); ++i) points.push_back(line[end ? count - 1 - i : i]);
    point = points[0];
    direction = points[0] - points[1];
    if (count >= (end ? LeastForLastEnd : LeastForFirstEnd)) direction = TangentOrChord(points, direction);
    direction.Normalize();
}

void UJoinLine::FindPlane(bool flatten, GVector3* normalOut) {
    std::vector<GPointDouble>& p = m_ControlPoints;
    GVector3 normal;
    // A point that only rounding has put beside the chord would give any plane.
    for (const int third : {2, 1, 3})
        if (!normal.IsValid() && !Math::Utility::Aligned3D(p[0], p[4], p[third]))
            normal = GVector3(p[0], p[4], p[third], true);
    const bool isStraight = !normal.IsValid();
    if (normalOut) *normalOut = isStraight ? GVector3::ZDir : normal;
    if (flatten && !isStraight)
        for (const int i : {1, 3}) ProjPtPlane(p[i], p[0], normal, p[i]);
}

GPointDouble UJoinLine::SampleAt(int i, int count) const {
    if (i == 0) return m_ControlPoints.front();
    if (i == count - 1) return m_ControlPoints.back();
    return Math::Details::BezierCurve3{m_ControlPoints}.Position(i / (count - 1.0));
}

Multiline UJoinLine::GetJunctionLine(int pointCount) const {
    Multiline line;
    if (m_ControlPoints.empty()) return line;
    if (pointCount < 2) pointCount = DefaultPointCount;
    for (int i = 0; i < pointCount; ++i) line.InsertBack(SampleAt(i, pointCount), 0.0);
    return line;
}

void UJoinLine::GetJunctionLine(GPointDouble* points, int pointCount) const {
    if (m_ControlPoints.empty()) return;
    for (int i = 0; i < pointCount; ++i) points[i] = SampleAt(i, pointCount);
}

Multiline UJoinLine::GetJunctionLine(double step) const {
    constexpr double MostPoints = 1e7;  // more would only fill the memory
    if (!(step > 0.0)) return {};
    step = std::max(step, s_AbsoluteAccuracy);  // finer ones only repeat points
    double count = 3;
    Multiline line = GetJunctionLine(int(count));
    if (step > line.GetLength()) return GetJunctionLine(2);
    if (step == line.GetLength()) return line;
    // A finer sample is longer, and so may ask for still more points.
    do {
        count = std::min(MostPoints, std::floor(line.GetLength() / step + 2.0));
        line = GetJunctionLine(int(count));
    } while (count < MostPoints && line.GetLength() / (count - 1.0) > step);
    return line;
}

int UJoinLine::GetControlPoint(int index, GPointDouble& point) const {
    if (index < 0 || index >= GetCtrlPointNumber()) return ControlPointResult::NoSuchPoint;
    point = m_ControlPoints[index];
    return ControlPointResult::Done;
}

int UJoinLine::SetControlPoint(int index, const GPointDouble& point) {
    if (index < 0 || index >= GetCtrlPointNumber()) return ControlPointResult::NoSuchPoint;
    if (index == 0 || index == GetCtrlPointNumber() - 1) return ControlPointResult::EndsAreFixed;
    m_ControlPoints[index] = point;
    return ControlPointResult::Done;
}

}  // namespace kyl::Algo::Fusion
