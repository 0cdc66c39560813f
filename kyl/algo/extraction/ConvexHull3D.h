// The convex hull of a cloud, as a closed mesh that faces outwards.
//
//     cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
//     const auto [output, code] = ConvexHull3D::Compute({cloud});
//
// Its vertices are points of the cloud, and it is exactly convex: no edge is reflex, not even by a rounding error. No
// point lies outside a face by more than the absolute accuracy. A point in the middle of a flat face or of a straight
// edge may be a vertex. Points that aren't finite are left out. Each face on the way costs one search of the octree.
#pragma once

#include <cstdint>
#include <set>
#include <utility>
#include <vector>

#include "kyl/data/surface/MeshExt.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ConvexHull3D {
    struct Input {
        const PointCloud& InitialCloud;  // with a search octree
        Thermometer* TheThermometer = nullptr;
    };
    struct Output {
        Mesh ConvexHull;  // empty on failure, except for InvalidHull
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoSpaceTree = 1,
        // Fewer than four points, or all about on a line, or within the square root of the absolute accuracy (0.003) of
        // a plane. In clouds of less than 3 units, a thousandth of their size takes the place of that.
        FlatCloud = 2,
        InvalidHull = 3,      // not convex or not manifold; it is handed out to be looked at
        UnexpectedError = 4,  // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

// The steps. Edges are those of a triangle, 0 to 2; "changed" gets the indices of the triangles that are new or have
// another shape, some more than once.
namespace Details {

using TriangleEdge = std::pair<Triangle*, int>;
struct ByTriangleIndex {
    bool operator()(const TriangleEdge& a, const TriangleEdge& b) const {
        return std::pair(a.first->TableIndex, a.second) < std::pair(b.first->TableIndex, b.second);
    }
};
using PendingEdges = std::set<TriangleEdge, ByTriangleIndex>;  // that may have to be flipped

// A tetrahedron of outermost points. For a flat cloud one triangle, or none.
Mesh Init3DConvexHull(const PointCloud& cloud);
// The point farthest above a triangle of the hull, and the index of the triangle that faces it best. -1 when that point
// lies within the absolute accuracy of the hull, or there is none above.
int FindPointToAdd(const PointCloud& cloud, const Triangle* triangle, const Mesh& hull, GPointDouble& point);
// Makes a point above a triangle a vertex, and the hull convex again. Vertices that come to lie inside are deleted;
// triangles that thereby get another index count as changed. False without such a triangle.
bool AddPointOnMesh(const GPointDouble& point, Data::Surface::MeshExt& hull, int triangleIndex,
                    std::vector<unsigned>& changed);

// Split a triangle in three, or it and its neighbour in two each. False without a triangle, or without a neighbour.
bool InsertInTriangle(Triangle* triangle, const GPointDouble& point, Data::Surface::MeshExt& hull,
                      PendingEdges& pending, std::vector<unsigned>& changed);
bool InsertOnEdge(Triangle* triangle, const GPointDouble& point, int edge, Data::Surface::MeshExt& hull,
                  PendingEdges& pending, std::vector<unsigned>& changed);
// Afterwards the four outer edges of the two triangles are pending. False for a free edge.
bool FlipEdge(Mesh& hull, Triangle* triangle, int edge, PendingEdges& pending);

bool NeedToFlipEdge(const Triangle& triangle, int edge);  // it is reflex or flat; a free edge is neither
bool IsFlipValid(const Triangle& triangle, int edge);     // the other diagonal is convex, and no edge yet
// Whether p - q points to the side of the triangle's normal.
bool IsProjectionValid(const GPointDouble& p, const GPointDouble& q, const Triangle* triangle);
bool CheckNeighborhood(const Mesh& mesh);  // every link to a neighbour leads back
bool IsConvexHullValid(const Mesh& hull);  // and no edge is reflex

}  // namespace Details
}  // namespace kyl::Algo::Extraction
