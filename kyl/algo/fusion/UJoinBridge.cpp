// A sweep: the first edge is carried along the curve by the shortest rotation from the start tangent to the present
// one. What it then lacks to meet the second edge is the twist, which is spread evenly over the way.
#include "kyl/algo/fusion/UJoinBridge.h"

#include <algorithm>
#include <numbers>
#include <optional>

#include "kyl/algo/extraction/contour/ExtractMeshSingleFreeContour.h"
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/math/geometry/Curves.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Trigo.h"

namespace kyl::Algo::Fusion {

using Data::Primitive::NextCorner;
using Math::Details::BezierCurve3;
using std::numbers::pi;

namespace {

// The edges of both borders are pooled, so the border with more of them weighs more. Two triangles
// with sides 1, 1.118 and 1.118 give 6.472 / 6 = 1.079.
double AverageEdgeOfBorders(Triangle& a, Triangle& b) {  // 0 when one has no border
    using Extraction::ExtractMeshSingleFreeContour;
    double length = 0.0, edges = 0.0;
    for (Triangle* const seed : {&a, &b}) {
        const auto [border, code] = ExtractMeshSingleFreeContour::Compute({.SeedTriangle = seed});
        if (code != ExtractMeshSingleFreeContour::ExitCode::Success) return 0.0;
        length += border.Contour.GetLength();
        edges += border.Contour.GetPointCount() - 1.0;
    }
    return length > 0.0 ? length / edges : 0.0;
}

std::optional<int> EdgeThrough(const Triangle& t, const GPointDouble& p) {  // at a corner, a free one if there is one
    std::optional<int> found;
    for (int j = 0; j < 3; ++j) {
        const double square = Math::Distance::SquareDistPtInfLine(p, t.Corner(j), t.Corner(NextCorner(j)));
        // Negated, so that an edge whose distance comes out as NaN is skipped too.
        if (!(square <= Math::Utility::s_AbsoluteAccuracySquare)) continue;
        found = j;
        if (!t.Neighbor[j]) break;
    }
    return found;
}

// The points along one side of the bridge, each ahead of the one before: else the strip would fold back.
class Side {
public:
    struct Stop {
        int Section;
        GPointDouble Point;
    };

    explicit Side(const GPointDouble& start) : m_Stops{{0, start}} {}

    void Pass(const Stop& stop, const GVector3& ahead) {
        if (IsAhead(stop.Point, ahead)) m_Stops.push_back(stop);
    }
    // The end can't be left out, so the points that have overshot it go instead.
    void EndAt(const Stop& end, const GVector3& ahead) {
        while (m_Stops.size() > 1 && !IsAhead(end.Point, ahead)) m_Stops.pop_back();
        // An end that coincides with the last stop would make a triangle without area. Where the
        // two edges share a vertex, a side may thus keep a single stop, and the strip becomes a
        // fan around it.
        if (!end.Point.IsEqual(m_Stops.back().Point)) m_Stops.push_back(end);
    }
    const std::vector<Stop>& GetStops() const { return m_Stops; }

private:
    bool IsAhead(const GPointDouble& p, const GVector3& ahead) const {
        return Dot(p - m_Stops.back().Point, ahead) > 0.0;
    }

    std::vector<Stop> m_Stops;
};

// Grows by one triangle for each point on either of its two sides.
class Strip {
public:
    Strip(const GPointDouble& a, const GPointDouble& b) : m_Last{AddVertex(a), AddVertex(b)} {}

    // The triangle stands on the line between the last points of the two sides, which is its edge
    // 0 and also a side of the triangle before. That edge runs from side 1 to side 0, against the
    // first edge, so the strip agrees in orientation with the first mesh.
    void Advance(int side, const GPointDouble& p) {
        MeshVertex* const v = AddVertex(p);
        Triangle* const t = m_Mesh.AddTriangle(new Triangle(m_Last[1], m_Last[0], v));
        if (m_Previous) t->SetNeighbor(0, m_Previous, true, Triangle::MarkTransfer::None);
        m_Previous = t;
        m_Last[side] = v;
    }

    Mesh Finish() {
        if (!m_Previous) return {};
        using Reorganize = Polish::ReorganizeAlgo<decltype(m_Mesh.GetTriangles())>;
        constexpr Unit::Radian FiveDegrees{pi / 36.0};
        Reorganize::Compute({.MaxIteration = 2, .NeighborLevel = 0, .MinTriangleAngle = FiveDegrees},
                            {m_Mesh.GetTriangles()});
        return m_Mesh;
    }

private:
    MeshVertex* AddVertex(const GPointDouble& p) { return m_Mesh.AddVertex(new MeshVertex(p.x, p.y, p.z)); }

    // Must be declared before m_Last, whose initialiser already adds two vertices to it.
    Data::Surface::MeshExt m_Mesh;
    MeshVertex* m_Last[2];
    Triangle* m_Previous = nullptr;
};

// Merges the sides by section, as one may lack stops that the other has. Sides of n and m stops
// give n + m - 2 triangles: with sections 0, 1, 2 on the first and 0, 2 on the second, the points
// follow as first 1, first 2, second 2.
Mesh StripBetween(const Side& first, const Side& second) {
    const std::vector<Side::Stop>&a = first.GetStops(), &b = second.GetStops();
    Strip strip(a[0].Point, b[0].Point);
    for (std::size_t i = 1, j = 1; i < a.size() || j < b.size();) {
        // On a tie the first side goes ahead, so when both ends are added, the last two vertices
        // are the start and then the end of the second edge.
        if (j == b.size() || (i < a.size() && a[i].Section <= b[j].Section))
            strip.Advance(0, a[i++].Point);
        else
            strip.Advance(1, b[j++].Point);
    }
    return strip.Finish();
}

}  // namespace

UJoinBridge::UJoinBridge(const GPointDouble& p0, const GPointDouble& p1, Triangle& tri0, Triangle& tri1, int edge0,
                         int edge1, int planar, GVector3* normalOut, double shapeFactor)
    : UJoinLine(p0, p1, tri0, tri1, edge0, edge1, planar, normalOut, shapeFactor) {
    const double averageEdge = AverageEdgeOfBorders(tri0, tri1);
    const std::optional<int> first = EdgeThrough(tri0, p0), second = EdgeThrough(tri1, p1);
    // The average stays 0 on this way out, which GetTwistAngle and GetJunctionMesh test before
    // they use the edges.
    if (averageEdge == 0.0 || !first || !second) return;

    m_AverageEdgeLength = averageEdge;
    m_SameMesh = tri0.Owner == tri1.Owner;
    m_Edge0Start = tri0.Corner(*first);
    m_Edge0End = tri0.Corner(NextCorner(*first));
    // Taken in reverse, since triangles of like orientation run along a shared edge in opposite
    // directions. With edges from (0, 0, 0) to (0, 1, 0) and from (5, 1, 0) to (5, 0, 0), the
    // starts are joined along y = 0 and the ends along y = 1.
    m_Edge1Start = tri1.Corner(NextCorner(*second));
    m_Edge1End = tri1.Corner(*second);
    m_Edge0Direction = (m_Edge0End - m_Edge0Start).Normalized();
    m_EdgeLengthRatio = (m_Edge1End - m_Edge1Start).Length() / (m_Edge0End - m_Edge0Start).Length();
    m_DistStart0 = (p0 - m_Edge0Start).Length();
    m_DistEnd0 = (p0 - m_Edge0End).Length();
    m_DistStart1 = (p1 - m_Edge1Start).Length();
    m_DistEnd1 = (p1 - m_Edge1End).Length();
    if (!tri1.GetNormal(0).IsValid()) Reverse();  // it has no orientation to agree with
}

// The distances must go with the ends, as each side of the strip blends its distance at the first
// edge into that at the second.
void UJoinBridge::Reverse() {
    std::swap(m_Edge1Start, m_Edge1End);
    std::swap(m_DistStart1, m_DistEnd1);
}

Matrix3x3 UJoinBridge::TurnOfStartOnto(const GVector3& tangent) const {
    const GVector3 start = m_ControlPoints[1] - m_ControlPoints[0];
    // A half turn about this normal of the bend leaves an edge that is parallel to it as it is.
    // One about another axis square to the start could flip that edge and feign a twist of pi.
    const GVector3 bendAxis = Cross(start, m_ControlPoints[3] - m_ControlPoints[0]);
    Matrix3x3 turn;
    // After a U-turn no rotation is the shortest: it has to be the one that the curve has made.
    if (GVector3().VectProdParal(tangent, start) && Dot(tangent, start) < 0.0 && bendAxis.IsValid())
        turn.InitRot(bendAxis, pi, 0);
    else
        turn.InitRot(tangent, start);
    return turn;
}

double UJoinBridge::GetTwistAngle(GVector3* axis) const {
    if (m_AverageEdgeLength == 0.0) return 0.0;
    const Matrix3x3 turn = TurnOfStartOnto(m_ControlPoints[4] - m_ControlPoints[3]);
    const GVector3 carried = turn * m_Edge0Direction, wanted = (m_Edge1End - m_Edge1Start).Normalized();
    GVector3 across;
    const bool areParallel = across.VectProdParal(carried, wanted);
    // The axis is turned back to the start, because GetJunctionMesh twists the edge first and
    // carries it along afterwards. Parallel directions have no cross product, so the curve's start
    // direction serves instead; even at angle 0 the extra twist needs an axis.
    if (axis) *axis = (areParallel ? m_ControlPoints[1] - m_ControlPoints[0] : turn.Transpose() * across).Normalized();
    if (areParallel) return Dot(carried, wanted) >= 0.0 ? 0.0 : pi;
    // No sign is needed, since the axis points so that this angle leads from carried to wanted:
    // for y and z it is a quarter turn about x.
    return Math::Trigo::ACos(Dot(carried, wanted));
}

int UJoinBridge::CountSections() const {
    constexpr int Steps = 100;                // chords, by which a curve's length is measured
    constexpr double Fewest = 3, Most = 1e7;  // more would only fill the memory
    const BezierCurve3 curve{m_ControlPoints};
    double length = 0.0;
    for (int i = 0; i < Steps; ++i)
        length += (curve.Position((i + 1.0) / Steps) - curve.Position(double(i) / Steps)).Length();
    // Both ends are counted: a straight length of 5 with an average edge of 1.079 gives int(4.63 +
    // 2) = 6 sections, and so 5 steps of length 1. Fewest comes first in std::max so that a NaN
    // length yields 3, and the cap keeps the cast to int in range.
    return int(std::min(Most, std::max(Fewest, length / m_AverageEdgeLength + 2.0)));
}

Mesh UJoinBridge::GetJunctionMesh(int, double extraTwist) const {
    if (m_AverageEdgeLength == 0.0) return {};
    const BezierCurve3 curve{m_ControlPoints};
    GVector3 axis;
    const double twist = GetTwistAngle(&axis);
    const int last = CountSections() - 1;
    Side starts(m_Edge0Start), ends(m_Edge0End);
    for (int i = 1; i < last; ++i) {
        const double t = double(i) / last;
        const GPointDouble centre = curve.Position(t);
        const GVector3 tangent = curve.Derivative(t);
        Matrix3x3 twisted;
        // The extra part is full at t = 0.5 and 0 at both ends, where the strip has to keep the
        // directions of the edges.
        twisted.InitRot(axis, t * twist + 2.0 * std::min(t, 1.0 - t) * extraTwist, 0);
        const GVector3 across = TurnOfStartOnto(tangent) * (twisted * m_Edge0Direction);
        // The line may meet an edge off its middle, so each side has its own distance. One that
        // goes from 0.5 to 1.5 is 1 halfway.
        starts.Pass({i, centre - std::lerp(m_DistStart0, m_DistStart1, t) * across}, tangent);
        ends.Pass({i, centre + std::lerp(m_DistEnd0, m_DistEnd1, t) * across}, tangent);
    }
    // The last points are the edge's own, not computed from the curve, so the strip meets them
    // without rounding.
    starts.EndAt({last, m_Edge1Start}, curve.Derivative(1.0));
    ends.EndAt({last, m_Edge1End}, curve.Derivative(1.0));
    return StripBetween(starts, ends);
}

}  // namespace kyl::Algo::Fusion
