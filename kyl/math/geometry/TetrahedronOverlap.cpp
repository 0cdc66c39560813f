// Two convex bodies are apart exactly when they are apart as seen along some axis. For bodies with flat faces a few
// axes tell: the normals of the faces, and the directions across one edge of each body. The first that separates them
// ends the search, so the axes that cost least come first.
//
// An axis is as long as it comes out, and so are distances along it: the margin is scaled alike. Without that, small
// tetrahedra would always seem apart, and so would bodies with almost parallel edges, whose axis is next to nothing.
#include "kyl/math/geometry/TetrahedronOverlap.h"

#include <span>

namespace kyl::Math::Intersection {

namespace {

constexpr double Margin = 1e-10;  // how deep bodies may reach into each other and still only touch: a distance

constexpr int Faces[4][3] = {{0, 1, 2}, {1, 3, 2}, {2, 3, 0}, {3, 1, 0}};
constexpr int Edges[6][2] = {{0, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}, {2, 3}};
constexpr int TriangleEdges[3][2] = {{0, 1}, {0, 2}, {1, 2}};

// What a body covers along an axis.
struct Range {
    double Min, Max;

    Range(double min, double max) : Min(min), Max(max) {}
    Range(std::span<const GVector3> corners, const GVector3& axis) : Min(Dot(corners[0], axis)), Max(Min) {
        for (const GVector3& corner : corners.subspan(1)) {
            const double at = Dot(corner, axis);
            Min = std::min(Min, at);
            Max = std::max(Max, at);
        }
    }
};

// No axis at all separates nothing.
bool Separates(const GVector3& axis, const Range& a, const Range& b) {
    const double margin = Margin * axis.Length();
    return margin > 0.0 && (a.Max <= b.Min + margin || a.Min >= b.Max - margin);
}

GVector3 FaceNormal(const std::array<GVector3, 4>& corners, const int (&face)[3]) {
    return Cross(corners[face[1]] - corners[face[0]], corners[face[2]] - corners[face[1]]);
}

}  // namespace

bool AreTetrahedronAndAACubeIntersecting(const GPointDouble& centre, double halfSide,
                                         std::array<GPointDouble, 4> tetrahedron) {
    std::array<GVector3, 4> corners;  // from the centre of the cube
    for (int i = 0; i < 4; ++i) corners[i] = tetrahedron[i] - centre;

    const auto separates = [&](const GVector3& axis) {
        const double reach = halfSide * (std::abs(axis.x) + std::abs(axis.y) + std::abs(axis.z));
        return Separates(axis, Range(corners, axis), Range(-reach, reach));
    };
    constexpr GVector3 axes[] = {GVector3::XDir, GVector3::YDir, GVector3::ZDir};
    for (const GVector3& axis : axes)
        if (separates(axis)) return false;
    for (const auto& face : Faces)
        if (separates(FaceNormal(corners, face))) return false;
    for (const auto& edge : Edges)
        for (const GVector3& axis : axes)
            if (separates(Cross(corners[edge[1]] - corners[edge[0]], axis))) return false;
    return true;
}

bool AreTetrahedronAndTriangleIntersecting(std::array<GPointDouble, 4> tetrahedron,
                                           const std::array<GPointDouble, 3>& triangle) {
    std::array<GVector3, 4> corners;  // from the tetrahedron's first
    for (int i = 0; i < 4; ++i) corners[i] = tetrahedron[i] - tetrahedron[0];
    std::array<GVector3, 3> flat;
    for (int i = 0; i < 3; ++i) flat[i] = triangle[i] - tetrahedron[0];

    const auto separates = [&](const GVector3& axis) {
        return Separates(axis, Range(corners, axis), Range(flat, axis));
    };
    if (separates(Cross(flat[1] - flat[0], flat[2] - flat[0]))) return false;
    for (const auto& face : Faces)
        if (separates(FaceNormal(corners, face))) return false;
    for (const auto& edge : Edges)
        for (const auto& side : TriangleEdges)
            if (separates(Cross(corners[edge[1]] - corners[edge[0]], flat[side[1]] - flat[side[0]]))) return false;
    return true;
}

}  // namespace kyl::Math::Intersection
