/*
 * Puts the triangle into a mesh of its own, projects the segments into its plane, has CutTriangles
 * split that mesh along them and copies out the triangles it then holds. The input is only read,
 * and the working state is local to the call. The two helpers serve graphs of constraints: points
 * come first, since edges are pairs of indices into them.
 */
#include "kyl/algo/meshrepair/RetriangulateByIntersections.h"

#include <algorithm>

#include "kyl/algo/meshhealing/CutTriangles_internal.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::MeshRepair::Details {

using MeshHealing::Details::CutTriangles;
using MeshHealing::Details::TriangleIntersection;

std::uint32_t FindOrAddPoint(std::vector<Math::Algebra::Point2D>& points, const Math::Algebra::Point2D& p,
                             double tolerance) {
    constexpr std::uint32_t CornerCount = 3;
    for (std::uint32_t i = 0; i < points.size(); ++i) {
        // The lowest matching index wins, so the order of adding counts. With a tolerance of 0.1,
        // a point 0.05 from a corner still gets its own entry.
        const double radius = i < CornerCount ? Math::Utility::ZERO_DBLE : ToleranceOrAccuracy(tolerance);
        if ((points[i] - p).SquareLength() <= radius * radius) return i;
    }
    points.push_back(p);
    return std::uint32_t(points.size() - 1);
}

void CleanConstraintEdges(std::vector<ConstraintEdge>& edges) {
    // (5, 2) and (2, 5) compare equal here, but the edges keep their direction: the one that came
    // first stays, as the sort is stable.
    const auto unordered = [](const ConstraintEdge& e) -> ConstraintEdge { return std::minmax(e.first, e.second); };
    std::erase_if(edges, [](const ConstraintEdge& e) { return e.first == e.second; });
    if (edges.size() < 2) return;
    std::ranges::stable_sort(edges, {}, unordered);
    edges.erase(std::ranges::unique(edges, {}, unordered).begin(), edges.end());
}

std::vector<TriangleCorners> RetriangulateByIntersections(const TriangleCorners& triangle,
                                                          const std::vector<Intersections>& records, double tolerance) {
    GPolyhedron mesh;
    for (const GPointDouble& corner : triangle) mesh.Vertices.RecordNewElm(new MeshVertex(corner));
    Triangle* const t = new Triangle(mesh.Vertices[0], mesh.Vertices[1], mesh.Vertices[2]);
    mesh.InsertInTable(t);

    const GVector3 normal = t->GetNormal(1);
    // Takes off the part along the normal, which must have unit length for this.
    const auto inPlane = [&](const GPointDouble& p) { return p - Dot(p - triangle[0], normal) * normal; };
    // The triangle is paired with itself, so that the segments of all records cut it in one go.
    TriangleIntersection contact{{t, t}, {}};
    for (const Intersections& record : records)
        for (const auto& [start, end] : record.Segments) contact.Segments.emplace_back(inPlane(start), inPlane(end));
    CutTriangles::Compute(mesh, {contact}, ToleranceOrAccuracy(tolerance), CutTriangles::Corners::Share, nullptr);

    std::vector<TriangleCorners> pieces;
    for (const Triangle* const piece : mesh.Triangles) pieces.push_back(CornersOf(*piece));
    return pieces;
}

}  // namespace kyl::Algo::MeshRepair::Details
