#include "kyl/algo/meshhealing/AlignFaces_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using Frame = std::array<GVector3, 3>;  // three directions, square to each other

constexpr Frame Axes{GVector3{1, 0, 0}, GVector3{0, 1, 0}, GVector3{0, 0, 1}};

using Places = std::array<double, 3>;  // of a triangle's corners in a direction

Places PlacesOf(const Triangle& t, const GVector3& direction) {
    const auto placeOf = [&](int k) { return Dot(t.Corner(k) - GPointDouble(), direction); };
    return {placeOf(0), placeOf(1), placeOf(2)};
}

// Never where a place isn't a number, and not for crumbs and slivers: all of a finely meshed ball would be square to
// anything.
bool IsSquareTo(const Triangle& t, const GVector3& direction, double tolerance) {
    constexpr double LeastHeight = 10.0;  // tolerances
    const Places places = PlacesOf(t, direction);
    const double low = std::ranges::min(places);
    return std::ranges::all_of(places, [=](double place) { return place - low <= tolerance; }) &&
           t.GetNormal(0).Length() >= LeastHeight * tolerance * t.LongestEdge();
}

constexpr double LargestAngle = 1e-4;  // radians: what rounding turns a face by, unless it is tiny

// Of the triangles that pass a test, the largest one shows the way, and all that are parallel to it make it exact.
// Nothing, if there is none.
template <class Test>
GVector3 FindDirection(const GPolyhedron& mesh, const Test& isMeant) {
    GVector3 largest, sum;
    for (const Triangle* const t : mesh.Triangles) {
        const GVector3 normal = t->GetNormal(0);
        const double square = normal.SquareLength();
        if (square > largest.SquareLength() && std::isfinite(square) && isMeant(normal)) largest = normal;
    }
    if (!(largest.SquareLength() > 0.0)) return {};
    const GVector3 direction = largest.Normalized();
    for (const Triangle* const t : mesh.Triangles) {
        const GVector3 normal = t->GetNormal(0);
        const double along = Dot(normal, direction);
        if (std::isfinite(along) && Cross(normal, direction).Length() <= LargestAngle * std::abs(along))
            sum += (along < 0.0 ? -1.0 : 1.0) * normal;
    }
    return sum.Normalized();
}

// That of the largest faces. The axes, if no two of these are square to each other.
Frame FindFrame(const GPolyhedron& mesh) {
    const GVector3 first = FindDirection(mesh, [](const GVector3&) { return true; });
    const GVector3 other = FindDirection(
        mesh, [&](const GVector3& normal) { return std::abs(Dot(normal, first)) <= LargestAngle * normal.Length(); });
    if (!(first.SquareLength() > 0.0 && other.SquareLength() > 0.0)) return Axes;
    const GVector3 third = Cross(first, other).Normalized();
    return {first, Cross(third, first), third};
}

// Whether most of the surface is square to one of the directions.
bool IsMostSquareTo(const Frame& frame, const Mesh& mesh, double tolerance) {
    double area = 0.0;
    for (const Triangle* const t : mesh.GetTriangles())
        if (std::ranges::any_of(frame, [&](const GVector3& d) { return IsSquareTo(*t, d, tolerance); }))
            area += t->GetArea();
    return 2.0 * area > mesh.ComputeSurface();
}

// The places in a direction where faces are square to it. For all within the tolerance of each other there is one,
// where most of their corners are.
std::vector<double> FindPlanes(const GPolyhedron& mesh, const GVector3& direction, double tolerance) {
    std::vector<double> corners;
    for (const Triangle* const t : mesh.Triangles)
        if (IsSquareTo(*t, direction, tolerance))
            for (const double place : PlacesOf(*t, direction)) corners.push_back(place);
    std::ranges::sort(corners);
    std::vector<double> planes;
    for (auto first = corners.begin(); first != corners.end();) {
        const auto last = std::upper_bound(first, corners.end(), *first + tolerance);
        planes.push_back(first[(last - first) / 2]);
        first = last;
    }
    return planes;
}

double NearestOf(const std::vector<double>& planes, double place) {
    const auto above = std::ranges::lower_bound(planes, place);
    if (above == planes.end()) return planes.back();
    if (above == planes.begin()) return *above;
    return *above - place < place - above[-1] ? *above : above[-1];
}

}  // namespace

Mesh WithAlignedFaces(const Mesh& mesh, double tolerance) {
    const Frame own = FindFrame(mesh.Convert());
    const bool isTurned = IsMostSquareTo(own, mesh, tolerance) && !IsMostSquareTo(Axes, mesh, tolerance);
    std::vector<GPointDouble> places;
    for (const MeshVertex* const v : mesh.GetVertices()) places.push_back(v->Position);
    bool hasMoved = false;
    for (const std::size_t axis : {0, 1, 2}) {
        const GVector3& direction = (isTurned ? own : Axes)[axis];
        const std::vector<double> planes = FindPlanes(mesh.Convert(), direction, tolerance);
        if (planes.empty()) continue;
        for (GPointDouble& p : places) {
            const double place = Dot(p - GPointDouble(), direction), plane = NearestOf(planes, place);
            if (place == plane || !(std::abs(place - plane) <= tolerance)) continue;
            if (isTurned)
                p += (plane - place) * direction;
            else
                p[axis] = plane;  // to the last digit
            hasMoved = true;
        }
    }
    if (!hasMoved) return mesh;
    Mesh aligned = mesh.Clone();
    const Data::Surface::MeshEdit edit(aligned.Convert(), Data::Surface::MeshEdit::Octree::Drop);
    for (MeshVertex* const v : aligned.GetVertices()) v->Position = places[v->TableIndex];
    return aligned;
}

}  // namespace kyl::Algo::MeshHealing::Details
