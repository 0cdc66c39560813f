// The pairing of two polylines by projection, for MultilineMultilineInspection. A list of records, each a measured
// point with a point of the reference, is made in the order of the measured polyline (LinePairing.cpp), filled up at
// the vertices of the reference (LinePairingWalk.cpp), and turned into the result (LinePairingResult.cpp).
#pragma once

#include <list>
#include <memory>
#include <optional>
#include <vector>

#include "kyl/algo/inspection/MultilineMultilineInspection.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"

namespace kyl::Algo::Inspection::LinePairing {

using Input = MultilineMultilineInspection::Input;
using Output = MultilineMultilineInspection::Output;
using Data::Primitive::ColorValue;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

inline double MaxDistanceOf(const Input& iParam) { return iParam.MaxDistance > 0.0 ? iParam.MaxDistance : 1e19; }

// A point of the reference. A vertex is the start of its segment; the last one of an open reference has its own index.
struct Foot {
    GPointDouble Projection;
    unsigned Segment = 0;
    double Param = 0.0;  // along the segment. The walk puts a vertex that it has dealt with a little above or below 0.
};

struct Record : Foot {
    unsigned Index = 0;  // of the measured vertex that it belongs to, or follows
    GPointDouble Point;
    double MeasuredParam = 0.0;  // of the point on its measured segment
    bool Invalid = false;        // it has no value
    double Value = 0.0;
};
using Records = std::list<Record>;

struct NoProjection {};  // is thrown by Reference::Project

// The reference polyline, and how points are measured against it. It has a segment at least, and none without length.
class Reference {
public:
    Reference(const Multiline& line, const std::optional<GVector3>& direction);  // which has length 1

    const GMultiLine& Line() const { return m_Line.Convert(); }
    const std::optional<GVector3>& Direction() const { return m_Direction; }
    bool IsClosed() const { return m_Line.IsClosed(); }
    unsigned SegmentCount() const { return m_Line.GetPointCount() - 1; }
    double Length() const { return m_Abscissae.back(); }

    unsigned Next(unsigned k) const { return IsClosed() ? (k + 1) % SegmentCount() : k + 1; }
    int Steps(unsigned from, unsigned to) const;  // between segments, with a sign; round a closed one the shorter way
    Foot Vertex(unsigned k) const { return {m_Line[k], k, 0.0}; }
    GVector3 Along(unsigned k) const;            // of length 1; at the last vertex, along the last segment
    GVector3 TangentAt(const Foot& foot) const;  // at a vertex, between both segments
    double AbscissaOf(const Foot& foot) const;   // the arc length from the start

    Foot Project(const GPointDouble& p) const;
    double Deviation(const GPointDouble& point, const GPointDouble& projection) const;  // signed along a direction
    Record Pair(const GPointDouble& point, const Foot& foot, unsigned index, double measuredParam) const;

private:
    Foot FootOn(unsigned segment, const GPointDouble& p) const;

    Multiline m_Line;
    std::optional<GVector3> m_Direction;
    std::vector<double> m_Abscissae;           // of the points
    Partition::Segment::CapsuleTree m_Search;  // empty unless the line is long
};

// Tells the outside of a reference from its inside, in its plane; for a straight one, in that of both polylines.
class SideOfReference {
public:
    SideOfReference(const GMultiLine& reference, const GMultiLine& measured);
    // 1 or -1, for the way from a point of the reference to the measured one.
    float SignOf(const GVector3& way, const GVector3& tangent) const;

private:
    GVector3 m_Normal;
    float m_Turning = 1.0f;  // -1: the reference runs clockwise about the normal
};

// Bisection: brings two points together until they coincide. isLikeFirst(middle) tells which of them the middle
// replaces.
template <class Test>
void Bisect(GPointDouble& first, GPointDouble& second, const Test& isLikeFirst) {
    constexpr int MostHalvings = 100;  // far from the origin, neighbouring doubles don't coincide
    for (int i = 0; i < MostHalvings && (second - first).SquareLength() > s_AbsoluteAccuracySquare; ++i) {
        const GPointDouble middle = (first + second) * 0.5;
        (isLikeFirst(middle) ? first : second) = middle;
    }
}

// Where the line through p along the direction passes the line from a to b: the point, and its parameter there.
std::optional<std::pair<GPointDouble, double>> MeetAlong(const GPointDouble& p, const GVector3& direction,
                                                         const GPointDouble& a, const GPointDouble& b);

enum class Mark { ByIndex = 2, WithoutValue = 3, ByProjection = 4 };  // the values of the reference cloud
void AddToClouds(const Input& iParam, const GPointDouble& onReference, Mark mark, const GPointDouble& measured,
                 float value, Output& output);

// ---- The stages

void AddReferenceVertices(Records& records, const Reference& reference, const GMultiLine& measured,
                          double ratioTolerance);
// In the unit of the input: the records and lines may be enlarged.
Output ResultOf(Records records, const Reference& reference, const GMultiLine& measured, const Input& iParam,
                double enlargement);

std::optional<Output> PairByProjection(const Input& iParam);  // all of them

}  // namespace kyl::Algo::Inspection::LinePairing
