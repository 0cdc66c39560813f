/*
 * Turns the ends of segments into vertices of the mesh, then looks for an edge between them.
 * VertexAt does the first step by position. IsValidSegment does the second by walking the
 * triangles around one vertex and comparing addresses, so both vertices must belong to the same
 * mesh. For a polyline each point is looked up once, although an inner one ends two segments.
 */
#include "kyl/algo/toolbox/mesh/RepresentedSegments.h"

#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::MeshToolbox {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

constexpr unsigned FewPoints = 100;  // so many looks at every vertex cost about what building the octree does

const MeshVertex* VertexAt(const GPointDouble& p, const Mesh& mesh, double tolerance) {
    if (!p.IsValid()) return nullptr;
    // With tolerance 0 the search still gets the absolute accuracy as its reach; the return below
    // then accepts only a distance of exactly 0.
    const double reach = tolerance > 0.0 ? tolerance : Math::Utility::s_AbsoluteAccuracy;
    const MeshVertex* const nearest = mesh.Convert().GetVertexNear(-reach, p);
    return nearest && (tolerance != 0.0 || (nearest->Position - p).SquareLength() == 0.0) ? nearest : nullptr;
}

}  // namespace

bool IsValidSegment(const MeshVertex& a, const MeshVertex& b, bool borderOnly) {
    bool isValid = false;
    // Edge i runs from corner i to the next one. With a at corner 0, edge 0 leaves a towards
    // corner 1, and edge 2 arrives from corner 2. The arriving edge counts only if it is free,
    // since otherwise it leaves a in the neighbour.
    const auto findEdge = [&](const Triangle& t, int corner) {
        if (corner < 0) return true;
        const int before = PreviousCorner(corner);
        if (t.Vertex[NextCorner(corner)] == &b) isValid = !borderOnly || !t.Neighbor[corner];
        if (t.Vertex[before] == &b && !t.Neighbor[before]) isValid = true;  // the one edge that starts in no triangle
        return isValid;
    };
    Data::Primitive::WalkFan(a.TriUsing, &a, findEdge, true);
    return isValid;
}

bool IsSegmentRepresentedInMesh(const std::array<GPointDouble, 2>& segment, const Mesh& mesh, bool borderOnly,
                                double tolerance) {
    const MeshVertex *const a = VertexAt(segment[0], mesh, tolerance), *const b = VertexAt(segment[1], mesh, tolerance);
    return a && b && IsValidSegment(*a, *b, borderOnly);
}

std::uint32_t CountRepresentedSegmentsInMesh(const Multiline& line, const Mesh& mesh, bool borderOnly,
                                             double tolerance) {
    if (line.GetPointCount() > FewPoints)
        mesh.Convert().OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    std::vector<const MeshVertex*> vertices(line.GetPointCount());
    // Each index writes only its own slot, so the threads need no lock.
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(vertices), [&](std::size_t i) {
        vertices[i] = VertexAt(line[unsigned(i)], mesh, tolerance);
    });
    std::uint32_t count = 0;
    // A point without a vertex costs both segments that it ends. An empty line or a single point
    // gives 0.
    for (std::size_t i = 1; i < vertices.size(); ++i)
        count += vertices[i - 1] && vertices[i] && IsValidSegment(*vertices[i - 1], *vertices[i], borderOnly);
    return count;
}

}  // namespace kyl::Algo::MeshToolbox
