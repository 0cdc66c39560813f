/*
 * Builds the node for a place where segments of several polylines meet, and gives it a normal. The
 * normal comes from the mesh triangles around the projected place when a mesh is given and the
 * projection succeeds; otherwise from cross products of the directions of the meeting segments.
 * Only when one of the two succeeds is a node taken from the table and entered in the segments, so
 * a refusal leaves everything as it was.
 */
#include "kyl/partition/segment/NetworkNode.h"

#include <algorithm>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/math/GSolidAngle.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"

namespace kyl::Partition::Segment {

using Math::Algebra::GSolidAngle;

namespace {

// The triangles that share the place of a point on the mesh: the whole fan near a vertex, both sides near an edge.
std::vector<const Triangle*> TrianglesAround(const Triangle& triangle, const GPointDouble& p) {
    std::vector<const Triangle*> found{&triangle};
    const auto addAcross = [&](int edge) {
        const Triangle* const neighbour = triangle.Neighbor[edge];
        if (neighbour && std::find(found.begin(), found.end(), neighbour) == found.end()) found.push_back(neighbour);
    };
    const auto addAround = [&](int corner) { triangle.TriangleAroundVertex(triangle.Vertex[corner], found); };

    GPointDouble projected;
    double weights[3];
    const int where = triangle.ProjPtTri(p, nullptr, projected, weights);
    // Values below FirstCorner number an edge and those from there on a corner; other results add
    // nothing here.
    if (where >= 0 && where < Triangle::Location::FirstCorner) addAcross(where);
    if (where >= Triangle::Location::FirstCorner && where < Triangle::Location::Nowhere)
        addAround(where - Triangle::Location::FirstCorner);
    const auto [least, most] = std::minmax_element(weights, weights + 3);
    if (found.size() > 1 && *least >= 0.05 && *most <= 0.95) return found;
    // Also catches places that are only close to a corner or an edge. Edge (corner + 1) % 3 lies
    // opposite the corner, so a small weight means that this edge is near. Weights of 0.95, 0.03
    // and 0.02 add the fan of corner 0 and the neighbours across edges 2 and 0, which both end in
    // that corner.
    for (int corner = 0; corner < 3; ++corner) {
        if (weights[corner] > 0.9) addAround(corner);
        if (weights[corner] < 0.1) addAcross((corner + 1) % 3);
    }
    return found;
}

bool FindNormalOnMesh(const Data::Surface::Mesh& mesh, const GPointDouble& p, GVector3& normal) {
    using Algo::Projection::ProjectPointOnMesh;
    const auto [output, exitCode] = ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = p});
    if (exitCode != ProjectPointOnMesh::ExitCode::Success || !output.ProjectionTriangle) return false;
    GSolidAngle normals;
    for (const Triangle* triangle : TrianglesAround(*output.ProjectionTriangle, output.ProjectedPoint))
        normals.Insert(triangle->GetNormal(1));
    normal = normals.GetNormal().Normalized();
    return true;
}

// Across the segment and each of those that it meets at this end.
bool FindNormalAcross(const KylSeg3D& segment, int end, GVector3& normal) {
    const std::vector<KylSeg3D*>& links = segment.Links[end];
    // A neighbour alone is just the polyline going on, so it makes no junction.
    if (links.empty()) return false;
    GSolidAngle normals;
    GVector3 first;
    const auto add = [&](const KylSeg3D& other) {
        GVector3 across;
        // Parallel directions span no plane, so they give no normal and don't count as a junction.
        if (across.VectProdParal(other.Dir, segment.Dir)) return false;
        if (!first.IsValid()) first = across;
        // The sign of a cross product depends on which way the other segment runs. With this one
        // along y, others along +x and -x give +z and -z, which would cancel; turning each to the
        // side of the first keeps them together.
        normals.Insert(Dot(across, first) < 0.0 ? -across : across);
        return true;
    };
    bool isJunction = false;
    // The |= doesn't short-circuit, so each link is added even once a junction is certain.
    for (std::size_t i = links.size(); i-- > 0;) isJunction |= add(*links[i]);
    if (const KylSeg3D* const neighbour = segment.Neighbour(end)) {
        add(*neighbour);
        isJunction = true;
    }
    normal = normals.GetNormal().Normalized();
    return isJunction;
}

}  // namespace

NetworkNode* MakeNetworkNode(Collection::TableClusterOf<NetworkNode>& nodes, KylSeg3D& segment, int end,
                             const Data::Surface::Mesh* mesh) {
    const GPointDouble place = segment.Point(end);
    GVector3 normal;
    // The mesh search writes the normal only on success, so the fallback starts from an unset one.
    if (!(mesh && FindNormalOnMesh(*mesh, place, normal)) && !FindNormalAcross(segment, end, normal)) return nullptr;

    NetworkNode* const node = nodes.New();
    node->Normal = normal;
    node->FirstSegment = &segment;
    node->FirstEnd = std::uint8_t(end);
    node->Segments.Add(&segment);
    segment.Node(end) = node;
    const auto add = [&](KylSeg3D& other) {
        node->Segments.Add(&other);
        // A segment that doesn't start here is taken to end here; callers must keep the links true
        // to that.
        other.Node(other.P0.IsEqual(place) ? 0 : 1) = node;
    };
    const std::vector<KylSeg3D*>& links = segment.Links[end];
    for (std::size_t i = links.size(); i-- > 0;) add(*links[i]);
    if (KylSeg3D* const neighbour = segment.Neighbour(end)) add(*neighbour);
    return node;
}

}  // namespace kyl::Partition::Segment
