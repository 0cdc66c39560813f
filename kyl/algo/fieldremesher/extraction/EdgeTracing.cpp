// An edge is laid on the mesh by cutting that with a plane through both ends, and walking along the cut from triangle
// to triangle. Nine planes are tried, tilted about the edge, and the shortest way wins: it is close to the geodesic.
// Where the walks from both ends stop at free borders, the gap between them is searched for further borders, from which
// the walk goes on, and what is left is bridged.
#include <algorithm>
#include <array>
#include <limits>

#include "kyl/algo/fieldremesher/extraction/Surface_internal.h"
#include "kyl/algo/intersection/IntersectionMultilinePlane.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Algo::FieldRemesher {

using Math::Distance::SquareDistPtLine3D;
using Math::Utility::s_AbsoluteAccuracySquare;

double LengthOf(const std::vector<GPointDouble>& points) {
    double length = 0.0;
    for (std::size_t i = 1; i < points.size(); ++i) length += (points[i] - points[i - 1]).Length();
    return length;
}

namespace {

constexpr double NoWay = std::numeric_limits<double>::max();

// A way over the mesh is better than one up to a border, and much better than a bridge.
double WeightedLength(const EdgePieces& pieces) {
    double sum = 0.0;
    for (const auto& [points, kind] : pieces)
        sum += LengthOf(points) * (kind == EdgePieceKind::OnMesh ? 1.0 : kind == EdgePieceKind::ToBorder ? 1.1 : 2.0);
    return sum > 0.0 ? sum : NoWay;
}

void Append(std::vector<GPointDouble>& points, const GPointDouble& point) {
    if (points.empty() || (point - points.back()).SquareLength() > s_AbsoluteAccuracySquare) points.push_back(point);
}

EdgePiece Segment(const GPointDouble& from, const GPointDouble& to, EdgePieceKind kind) {
    EdgePiece piece{{from}, kind};
    Append(piece.Points, to);
    return piece;
}

// A point on the rim of a triangle.
struct WalkCursor {
    const Triangle* On = nullptr;
    GPointDouble Point;
    int Code = 0;  // k + 1 at corner k, ~k on edge k
};

// The plane through P and Q that holds the direction Up.
class CuttingPlane {
public:
    CuttingPlane(const Surface& surface, const GPointDouble& p, const GPointDouble& q, const GVector3& up)
        : m_Surface(surface), m_P(p), m_Q(q), m_Up(up) {}

    EdgePieces TraceBetween(const EdgeEnd& a, const EdgeEnd& b, int depth) const;

private:
    std::size_t CutTriangle(const Triangle& triangle, std::array<WalkCursor, 2>& cuts) const;
    bool CutCurrentTriangle(WalkCursor& cursor) const;
    bool StepToNextTriangle(WalkCursor& cursor) const;
    std::optional<EdgePiece> Walk(const EdgeEnd& from, WalkCursor cursor, const EdgeEnd& to, double longest) const;
    EdgePieces WalksFrom(const EdgeEnd& from, const EdgeEnd& to) const;
    EdgePieces SpanGap(const GPointDouble& p, const GPointDouble& q, int depth) const;
    std::optional<EdgeEnd> FindBorderCrossing(const GPointDouble& near, double squaredRadius) const;

    const Surface& m_Surface;
    GPointDouble m_P, m_Q;
    GVector3 m_Up;
};

// Gives the number of cuts.
std::size_t CuttingPlane::CutTriangle(const Triangle& triangle, std::array<WalkCursor, 2>& cuts) const {
    GPointDouble points[2];
    int codes[2] = {};
    const int count = Data::Primitive::TriangleUtils::ProjLine(triangle, &m_Up, m_P, m_Q, true, points, codes);
    if (count != 1 && count != 2) return 0;
    for (std::size_t i = 0; i < std::size_t(count); ++i) {
        if (codes[i] == 0) return 0;
        cuts[i] = {&triangle, points[i], codes[i]};
    }
    return std::size_t(count);
}

// Moves the cursor from where the plane enters its triangle to where it leaves.
bool CuttingPlane::CutCurrentTriangle(WalkCursor& cursor) const {
    std::array<WalkCursor, 2> cuts;
    if (CutTriangle(*cursor.On, cuts) != 2 || (cuts[0].Code == cursor.Code) == (cuts[1].Code == cursor.Code))
        return false;
    cursor = cuts[0].Code == cursor.Code ? cuts[1] : cuts[0];
    return true;
}

// The point stays where it is. False at a free border.
bool CuttingPlane::StepToNextTriangle(WalkCursor& cursor) const {
    const Triangle& current = *cursor.On;
    if (cursor.Code < 0) {
        const Triangle* const next = current.Neighbor[~cursor.Code];
        int here = -1, there = -1;
        if (!next || !Triangle::GetEdgeCommon(&current, here, next, there, false) || here != ~cursor.Code) return false;
        cursor = {next, cursor.Point, ~there};
        return true;
    }
    const MeshVertex* const vertex = current.Vertex[cursor.Code - 1];
    std::vector<const Triangle*> fan;
    current.TriangleAroundVertex(vertex, fan);
    for (const Triangle* const next : fan) {
        const WalkCursor entry{next, cursor.Point, next->FindVertexIndex(vertex) + 1};
        WalkCursor exit = entry;
        if (CutCurrentTriangle(exit) && (exit.Code < 0 || current.FindVertexIndex(next->Vertex[exit.Code - 1]) < 0)) {
            cursor = entry;
            return true;
        }
    }
    return false;
}

// From an end, out of its triangle at the cursor. None if the cut strays, comes round, or can't be followed, nor if the
// way to the other end would become longer than the longest one.
std::optional<EdgePiece> CuttingPlane::Walk(const EdgeEnd& from, WalkCursor cursor, const EdgeEnd& to,
                                            double longest) const {
    std::vector<GPointDouble> points{from.Point};
    double length = 0.0;
    const auto arrive = [&] {
        Append(points, to.Point);
        return EdgePiece{std::move(points), EdgePieceKind::OnMesh};
    };
    for (std::size_t steps = CoreOf(m_Surface.Triangles).Triangles.size(); steps > 0; --steps) {
        // An end on an edge or a vertex of the mesh may be reached through another triangle than its own.
        if (to.Anchor && SquareDistPtLine3D(to.Point, points.back(), cursor.Point) <= s_AbsoluteAccuracySquare)
            return arrive();
        if (SquareDistPtLine3D(cursor.Point, m_P, m_Q) > m_Surface.Reach * m_Surface.Reach) return {};
        length += (cursor.Point - points.back()).Length();
        if (length + (to.Point - cursor.Point).Length() > longest) return {};
        Append(points, cursor.Point);
        if (!StepToNextTriangle(cursor)) return EdgePiece{std::move(points), EdgePieceKind::ToBorder};
        if (cursor.On == to.Anchor) return arrive();
        if (cursor.On == from.Anchor || !CutCurrentTriangle(cursor)) return {};
    }
    return {};
}

// Both ways along the cut. Once the one towards the other end has arrived there, the other one mostly ends soon.
EdgePieces CuttingPlane::WalksFrom(const EdgeEnd& from, const EdgeEnd& to) const {
    constexpr double ForRounding = 1.0 + 1e-9;
    std::array<WalkCursor, 2> cuts;
    std::array<std::optional<EdgePiece>, 2> ways;
    const std::size_t count = from.Anchor ? CutTriangle(*from.Anchor, cuts) : 0;
    const auto distance = [&](std::size_t i) { return (cuts[i].Point - to.Point).SquareLength(); };
    const std::size_t first = count == 2 && distance(1) < distance(0) ? 1 : 0;
    double longest = NoWay;
    for (std::size_t i = 0; i < count; ++i) {
        std::optional<EdgePiece>& way = ways[i ^ first];
        way = Walk(from, cuts[i ^ first], to, longest);
        if (way && way->Kind == EdgePieceKind::OnMesh) longest = ForRounding * LengthOf(way->Points);
    }
    EdgePieces walks;
    for (std::optional<EdgePiece>& way : ways)
        if (way) walks.push_back(std::move(*way));
    return walks;
}

// The crossing of the plane with a free border that is nearest to a point.
std::optional<EdgeEnd> CuttingPlane::FindBorderCrossing(const GPointDouble& near, double squaredRadius) const {
    using Intersection::IntersectionMultilinePlane;
    using Projection::ProjectPointOnMesh;
    const Data::Feature::FPlane plane(m_P, Cross(m_Up, m_Q - m_P).Normalized());
    const double radius = std::sqrt(squaredRadius);
    std::optional<GPointDouble> nearest;
    for (std::size_t i = 0; i < m_Surface.Contours.size(); ++i) {
        const Surface::Ball& bounds = m_Surface.ContourBounds[i];
        if ((bounds.Centre - near).Length() > bounds.Radius + radius) continue;
        const auto [crossings, code] = IntersectionMultilinePlane::Compute({m_Surface.Contours[i], plane});
        if (code != IntersectionMultilinePlane::ExitCode::Success) return {};
        for (const GPointDouble& point : crossings.Points) {
            const double squaredDistance = (point - near).SquareLength();
            if (squaredDistance < squaredRadius) nearest = point, squaredRadius = squaredDistance;
        }
    }
    if (!nearest) return {};
    const auto [foot, code] = ProjectPointOnMesh::Compute({m_Surface.Triangles, *nearest});
    if (code != ProjectPointOnMesh::ExitCode::Success ||
        (foot.ProjectedPoint - *nearest).SquareLength() >= s_AbsoluteAccuracySquare) {
        return {};
    }
    return EdgeEnd{*nearest, foot.ProjectionTriangle};
}

EdgePieces CuttingPlane::SpanGap(const GPointDouble& p, const GPointDouble& q, int depth) const {
    // A little less than half the gap, so that its own ends aren't found.
    const double squaredRadius = (q - p).SquareLength() / 4.0001;
    const auto crossing =
        FindBorderCrossing(p + (q - p) * 0.5, squaredRadius > 0.0 ? squaredRadius : m_Surface.Reach * m_Surface.Reach);
    if (!crossing) return {Segment(p, q, EdgePieceKind::Bridge)};
    EdgePieces pieces = TraceBetween({p}, *crossing, depth + 1);
    std::ranges::move(TraceBetween(*crossing, {q}, depth + 1), std::back_inserter(pieces));
    return pieces;
}

EdgePieces CuttingPlane::TraceBetween(const EdgeEnd& a, const EdgeEnd& b, int depth) const {
    constexpr int MaxDepth = 10;  // of pieces that are traced in their turn
    if (depth >= MaxDepth || (a.Point - b.Point).SquareLength() <= 4.0 * s_AbsoluteAccuracySquare) return {};
    if (a.Anchor && a.Anchor == b.Anchor) return {Segment(a.Point, b.Point, EdgePieceKind::OnMesh)};

    const std::array ends{&a, &b};
    std::array<EdgePieces, 2> walks;
    for (std::size_t side = 0; side < 2; ++side) {
        walks[side] = WalksFrom(*ends[side], *ends[1 - side]);
        const auto shortest = std::ranges::min_element(walks[side], {}, [](const EdgePiece& walk) {
            return walk.Kind == EdgePieceKind::OnMesh ? LengthOf(walk.Points) : NoWay;
        });
        if (shortest != walks[side].end() && shortest->Kind == EdgePieceKind::OnMesh) return {std::move(*shortest)};
    }

    // The gap is the smallest one between the two sides. After its walks, each offers the end itself.
    const auto tipOf = [&](std::size_t side, std::size_t i) -> const GPointDouble& {
        return i < walks[side].size() ? walks[side][i].Points.back() : ends[side]->Point;
    };
    std::array<std::size_t, 2> best{};
    double smallest = NoWay;
    for (std::size_t i = 0; i <= walks[0].size(); ++i) {
        for (std::size_t j = 0; j <= walks[1].size(); ++j) {
            const double gap = (tipOf(0, i) - tipOf(1, j)).SquareLength();
            if (gap < smallest) best = {i, j}, smallest = gap;
        }
    }
    EdgePieces pieces = SpanGap(tipOf(0, best[0]), tipOf(1, best[1]), depth);
    for (std::size_t side = 0; side < 2; ++side)
        if (best[side] < walks[side].size()) pieces.push_back(std::move(walks[side][best[side]]));
    return pieces;
}

}  // namespace

EdgePieces TraceEdge(const Surface& surface, const EdgeEnd& a, const EdgeEnd& b, const GVector3& normal) {
    constexpr int InDegrees = 1;
    const GVector3 along = (b.Point - a.Point).Normalized();
    const GVector3 up = Cross(along, Cross(normal, along).Normalized()).Normalized();
    EdgePieces best;
    double bestLength = NoWay;
    constexpr double ForRounding = 1.0 + 1e-12;
    const double shortest = ForRounding * (b.Point - a.Point).Length();
    for (const double tilt : {0.0, 7.5, -7.5, 15.0, -15.0, 22.5, -22.5, 30.0, -30.0}) {
        if (bestLength <= shortest) break;  // in a flat place all planes give the same way
        Matrix3x3 turn;
        turn.InitRot(along, tilt, InDegrees);
        EdgePieces pieces = CuttingPlane(surface, a.Point, b.Point, turn * up).TraceBetween(a, b, 0);
        if (const double length = WeightedLength(pieces); length < bestLength) {
            best = std::move(pieces);
            bestLength = length;
        }
    }
    return best;
}

}  // namespace kyl::Algo::FieldRemesher
