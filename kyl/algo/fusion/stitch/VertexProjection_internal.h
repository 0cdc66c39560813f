// Where a vertex of one mesh lies on another. Threads may ask together; the mesh should have its search octree.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <unordered_map>
#include <vector>

#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Fusion::Stitch {

struct Reach {
    double MaxDistance = 0.0;
    bool KeepTriangleOrientation = false;  // triangles that face away are passed over
};

struct MeshPoint {
    Triangle* Face = nullptr;  // null: there is no such point
    GPointDouble Point;
    explicit operator bool() const { return Face != nullptr; }
};

// Of length 1: the vertex's own normal if it has one that fits its triangles, else theirs. Null without a triangle.
GVector3 VertexProjectionDirection(const MeshVertex& v);
// The same for who asks often: those of vertices with very many triangles are found once. Good until the mesh changes.
class ProjectionDirections {
public:
    explicit ProjectionDirections(const Mesh& mesh);
    GVector3 Of(const MeshVertex& v) const;

private:
    std::unordered_map<const MeshVertex*, GVector3> m_OfLargeFans;
};
// The barycentric coordinates of a point's foot in the triangle's plane; thirds for a triangle without area.
std::array<double, 3> WeightsIn(const Triangle& t, const GPointDouble& p);
GPointDouble NearestPointIn(const Triangle& t, const GPointDouble& p);

// Both within reach. "facing" is the direction in which p's own surface faces.
MeshPoint NearestPoint(const Mesh& mesh, const GPointDouble& p, const GVector3& facing, const Reach& reach);
MeshPoint NearestHit(const Mesh& mesh, const GPointDouble& p, const GVector3& facing, const Reach& reach);  // along it
// Whether it holds for the triangle at p's foot or for one around that, within the distance of p: beside a sharp edge,
// the nearest point may be on its other side.
bool IsAnyAround(const MeshPoint& foot, const GPointDouble& p, double distance,
                 const std::function<bool(const Triangle&)>& condition);
// Whether p, whose nearest triangle this is, lies beyond a free border.
bool LiesBeyondBorder(const Triangle& nearest, const GPointDouble& p);

bool IsAtBorder(const MeshPoint& p);  // of a point on the mesh

// The nearest point, if the vertex lies over the mesh: not beyond a free border, nor sideways off a ridge.
MeshPoint ProjectVertexOnMesh(const MeshVertex& v, const Mesh& mesh, const Reach& reach);
// The point that is met along the mean of both surfaces' normals.
MeshPoint ProjectVertexAlongNormal(const MeshVertex& v, const Mesh& mesh, const ProjectionDirections& directions,
                                   const Reach& reach);
// As ProjectVertexOnMesh, on the smooth surface through the mesh's vertices and their normals.
std::optional<GPointDouble> ProjectVertexOnSurface(const MeshVertex& v, const Mesh& mesh, const Reach& reach);

// A triangle of the mesh that t crosses, or null. One thread at a time.
Triangle* FindIntersectedTriangle(const Mesh& mesh, const Triangle& t, bool keepTriangleOrientation);

}  // namespace kyl::Algo::Fusion::Stitch
