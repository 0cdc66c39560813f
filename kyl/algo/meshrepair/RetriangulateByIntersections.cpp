// In the triangle's plane, the segments become edges between numbered points. They are cut where they cross or overlap,
// until they form a planar graph, and then are the constraints of a Delaunay triangulation. Plane coordinates start at
// the first corner, so that a small triangle far from the origin loses no digits.
#include "kyl/algo/meshrepair/RetriangulateByIntersections.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Algo::MeshRepair::Details {

using Math::Algebra::Point2D;
using Math::Algebra::Vector2D;
using Reconstruction::ConstrainedDelaunay2D;

namespace {

constexpr std::uint32_t CornerCount = 3;
// Cutting bends edges by up to the tolerance, which may make new crossings. Two or three scans are the rule.
constexpr int MostScans = 50;

double SquareRadius(double radius) { return radius == 0.0 ? Math::Utility::s_AbsoluteAccuracySquare : radius * radius; }

ConstraintEdge Unordered(const ConstraintEdge& e) { return std::minmax(e.first, e.second); }

Vector2D Unit(const Vector2D& v) {
    const double length = v.Length();
    return length < Math::Utility::ZERO_DBLE ? Vector2D() : v / length;
}

class PlanarGraph {
public:
    std::vector<Point2D> points;
    std::vector<ConstraintEdge> edges;

    explicit PlanarGraph(double tolerance) : m_Tolerance(tolerance) {}

    void AddSegment(const Point2D& start, const Point2D& end) {
        const std::uint32_t a = FindOrAddPoint(points, start, m_Tolerance),
                            b = FindOrAddPoint(points, end, m_Tolerance);
        if (std::max(a, b) >= CornerCount) edges.emplace_back(a, b);  // else it is a side of the triangle
    }

    bool Untangle() {  // false when the edges don't come to rest
        for (int scan = 0; scan < MostScans; ++scan) {
            CleanConstraintEdges(edges);
            bool isChanged = false;
            const std::size_t count = edges.size();  // the parts that are cut off wait for the next scan
            for (std::size_t i = 0; i < count; ++i)
                for (std::size_t j = i + 1; j < count; ++j) isChanged |= Separate(i, j);
            if (!isChanged) return true;
        }
        return false;
    }

private:
    bool Separate(std::size_t i, std::size_t j) {
        const Point2D a = points[edges[i].first], b = points[edges[i].second];
        const Point2D c = points[edges[j].first], d = points[edges[j].second];
        const auto areApart = [&](double Point2D::*axis) {
            return std::min(a.*axis, b.*axis) > std::max(c.*axis, d.*axis) + m_Tolerance ||
                   std::min(c.*axis, d.*axis) > std::max(a.*axis, b.*axis) + m_Tolerance;
        };
        if (areApart(&Point2D::x) || areApart(&Point2D::y) || Unordered(edges[i]) == Unordered(edges[j])) return false;

        const Vector2D u = Unit(b - a), v = Unit(d - c), toOther = Unit((edges[i].first == edges[j].first ? d : c) - a);
        const double cosine = GetDegenerateAngleValue();
        if (std::abs(Dot(u, v)) >= cosine && std::abs(Dot(u, toOther)) >= cosine) return CutOverlap(i, j, u);

        const double extra = 0.1 * m_Tolerance;  // so that an end which lies on the other edge surely crosses it
        const auto crossing =
            IntersectionLineLine(a - extra * u, b + extra * u, c - extra * v, d + extra * v, m_Tolerance);
        if (!crossing) return false;
        const std::uint32_t x = FindOrAddPoint(points, *crossing, m_Tolerance);
        const bool isFirstCut = CutAt(i, x), isSecondCut = CutAt(j, x);
        return isFirstCut || isSecondCut;
    }

    bool CutAt(std::size_t edge, std::uint32_t point) {
        const auto [start, end] = edges[edge];
        if (point == start || point == end) return false;
        edges[edge].second = point;
        edges.emplace_back(point, end);
        return true;
    }

    // Two edges on one line give way to the stretches between their four ends.
    bool CutOverlap(std::size_t i, std::size_t j, const Vector2D& direction) {
        const bool isSteep = std::abs(direction.x) <= std::abs(direction.y);
        const auto along = [&](std::uint32_t p) {
            return isSteep ? std::pair(points[p].y, points[p].x) : std::pair(points[p].x, points[p].y);
        };
        const auto endsBefore = [&](std::uint32_t end, std::uint32_t start) {
            return along(end) < along(start) ||
                   (points[end] - points[start]).SquareLength() <= SquareRadius(m_Tolerance);
        };
        std::uint32_t ends[] = {edges[i].first, edges[i].second, edges[j].first, edges[j].second};
        for (const int k : {0, 2})
            if (along(ends[k + 1]) < along(ends[k])) std::swap(ends[k], ends[k + 1]);
        if (endsBefore(ends[1], ends[2]) || endsBefore(ends[3], ends[0])) return false;

        std::ranges::sort(ends, {}, along);
        const auto count = std::unique(std::begin(ends), std::end(ends)) - ends;  // 3 or 4, as the edges differ
        edges[i] = {ends[0], ends[1]};
        edges[j] = {ends[1], ends[2]};
        if (count == 4) edges.emplace_back(ends[2], ends[3]);
        return true;
    }

    double m_Tolerance;
};

// A point that rounding has moved off a side, into the triangle, leaves a sliver between itself and that side. With the
// neighbour's sliver, it would make edges of four triangles once the pieces are welded.
bool LiesAlongSide(const std::vector<Point2D>& points, const std::array<std::uint32_t, 3>& piece, double tolerance) {
    constexpr double Flat = 1e-4;  // of the side: under a generous tolerance, a thicker piece is surface
    for (std::uint32_t k = 0; k < CornerCount; ++k) {
        const Vector2D side = points[(k + 1) % CornerCount] - points[k], along = Unit(side);
        const double margin = std::min(tolerance, Flat * side.Length());
        const auto isOnSide = [&](std::uint32_t i) {
            const Vector2D offset = points[i] - points[k];
            return std::abs(along.x * offset.y - along.y * offset.x) <= margin;
        };
        if (std::ranges::all_of(piece, isOnSide)) return true;
    }
    return false;
}

}  // namespace

std::uint32_t FindOrAddPoint(std::vector<Point2D>& points, const Point2D& p, double tolerance) {
    const double ofCorners = SquareRadius(Math::Utility::ZERO_DBLE), ofOthers = SquareRadius(tolerance);
    for (std::uint32_t i = 0; i < points.size(); ++i)
        if ((points[i] - p).SquareLength() <= (i < CornerCount ? ofCorners : ofOthers)) return i;
    points.push_back(p);
    return std::uint32_t(points.size() - 1);
}

void CleanConstraintEdges(std::vector<ConstraintEdge>& edges) {
    std::erase_if(edges, [](const ConstraintEdge& e) { return e.first == e.second; });
    std::ranges::stable_sort(edges, {}, Unordered);
    edges.erase(std::ranges::unique(edges, {}, Unordered).begin(), edges.end());
}

std::vector<TriangleCorners> RetriangulateByIntersections(const TriangleCorners& triangle,
                                                          const std::vector<Intersections>& records, double tolerance) {
    const GVector3 normal(triangle[0], triangle[1], triangle[2], false);
    Matrix3x3 frame;
    frame.InitLandmarkZ(normal);
    const GVector3 xAxis = frame.Row(0), yAxis = frame.Row(1);
    const auto flattened = [&](const GPointDouble& p) {
        return Point2D{Dot(p - triangle[0], xAxis), Dot(p - triangle[0], yAxis)};
    };

    PlanarGraph graph(tolerance);
    for (const GPointDouble& corner : triangle) graph.points.push_back(flattened(corner));
    for (const Intersections& record : records)
        for (const auto& [start, end] : record.Segments) graph.AddSegment(flattened(start), flattened(end));
    if (!graph.Untangle() || graph.points.size() == CornerCount) return {triangle};

    const auto [output, code] = ConstrainedDelaunay2D::Compute({graph.points, graph.edges});
    if (code != ConstrainedDelaunay2D::ExitCode::Success || output.Triangles.empty()) return {triangle};

    const auto lifted = [&](std::uint32_t i) {
        return i < CornerCount ? triangle[i] : triangle[0] + (graph.points[i].x * xAxis + graph.points[i].y * yAxis);
    };
    std::vector<TriangleCorners> pieces;
    for (const auto& [a, b, c] : output.Triangles) {
        if (LiesAlongSide(graph.points, {a, b, c}, tolerance)) continue;
        TriangleCorners& piece = pieces.emplace_back(TriangleCorners{lifted(a), lifted(b), lifted(c)});
        if (Dot(GVector3(piece[0], piece[1], piece[2], false), normal) < 0.0) std::swap(piece[0], piece[1]);
    }
    if (pieces.empty()) return {triangle};
    return pieces;
}

}  // namespace kyl::Algo::MeshRepair::Details
