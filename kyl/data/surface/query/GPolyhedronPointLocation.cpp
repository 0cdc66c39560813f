// Without a search octree, the triangle under a point is found by walking towards the point from a triangle near it.
// The walk goes straight, so a hole or a bay of the mesh may stop it; then all triangles are looked at.
#include <algorithm>
#include <limits>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Point2D.h"
#include "kyl/partition/segment/VoxBaseVertex2D.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Surface {

using Math::Algebra::Point2D;
using Math::Utility::Predicates::Orient;
using Partition::Octree2D::VoxBaseVertex2D;
using Partition::Octree2D::VoxOctree2D;
using Primitive::NextCorner;

namespace {

// Elements of a table that are looked at to find one near a point.
std::uint32_t SampleStep(std::uint32_t count, std::uint32_t samples) {
    const std::uint32_t step = count / samples;
    return std::max(1u, step >= samples ? step : std::min(count - 1, samples));
}

// The vertex nearest to a point in a leaf near it.
MeshVertex* VertexNear(const VoxBaseVertex2D& quadtree, const GPointDouble& p) {
    if (!quadtree.voxel) return nullptr;
    const GPointDouble at = quadtree.PlanePosition(MeshVertex(p));
    double quarter = quadtree.size / 4;
    GPointDouble centre = quadtree.centre;
    int quadrant = -1;
    const VoxOctree2D* node = quadtree.voxel->WhichVoxel(&at, 1, 0, quarter, centre, quadrant);
    while (node && node->IsInternal()) {
        const auto* const child = std::find_if(node->children, node->children + 4, [](auto* c) { return c; });
        node = child == node->children + 4 ? nullptr : *child;
    }
    if (!node) return nullptr;
    if (node->kind == VoxOctree2D::OneElement) return static_cast<MeshVertex*>(node->element);

    MeshVertex* nearest = nullptr;
    double best = std::numeric_limits<double>::infinity();
    for (MeshVertex* const v : node->table.As<MeshVertex>()) {
        const double distance = (quadtree.PlanePosition(*v) - at).SquareLength();
        if (distance >= best) continue;
        best = distance;
        nearest = v;
    }
    return nearest;
}

// The corners of a triangle as seen from the point: it is the origin.
struct View {
    GPointDouble p;
    Matrix3x3 frame;

    Point2D operator()(const GPointDouble& q) const {
        const GVector3 at = q - p;
        return {Dot(frame.Row(0), at), Dot(frame.Row(1), at)};
    }
    bool IsIn(const Triangle& t) const {
        const Point2D a = (*this)(t.Corner(0)), b = (*this)(t.Corner(1)), c = (*this)(t.Corner(2));
        return Orient(a, b, {}) >= 0 && Orient(b, c, {}) >= 0 && Orient(c, a, {}) >= 0;
    }
};

}  // namespace

Triangle* GPolyhedron::FindStartTriangleBySampling(const GPointDouble& p, bool planar) const {
    const auto distance = [&](const MeshVertex& v) {
        const GVector3 d = v.Position - p;
        return d.x * d.x + d.y * d.y + (planar ? 0.0 : d.z * d.z);
    };
    if (Vertices.empty()) return nullptr;
    const MeshVertex* nearest = nullptr;
    double best = std::numeric_limits<double>::infinity();
    for (std::uint32_t i = 0, step = SampleStep(Vertices.size(), 30); i < Vertices.size(); i += step) {
        if (!Vertices[i] || distance(*Vertices[i]) >= best) continue;
        nearest = Vertices[i];
        best = distance(*nearest);
    }
    if (nearest && Triangles.IsPresent(nearest->TriUsing)) return nearest->TriUsing;

    Triangle* start = nullptr;
    best = std::numeric_limits<double>::infinity();
    if (Triangles.empty()) return nullptr;
    for (std::uint32_t i = 0, step = SampleStep(Triangles.size(), 15); i < Triangles.size(); i += step) {
        if (!Triangles[i] || distance(*Triangles[i]->Vertex[0]) >= best) continue;
        start = Triangles[i];
        best = distance(*start->Vertex[0]);
    }
    return start;
}

Triangle* GPolyhedron::TriangleContainingPoint(const GPointDouble& p, VoxBaseVertex2D* quadtree) const {
    return TriangleContainingPoint(p, nullptr, quadtree);
}

Triangle* GPolyhedron::TriangleContainingPoint(const GPointDouble& p, const GVector3* direction,
                                               VoxBaseVertex2D* quadtree) const {
    const bool isUp = !direction || (direction->x == 0.0 && direction->y == 0.0 && direction->z > 0.0);
    if (auto* const octree = OptimStruct(Operation::Get, WaitMode::Wait))
        return octree->FindClosestTriangle2D(p, isUp ? GVector3::ZDir : *direction);
    View view{p, {}};
    if (!isUp && view.frame.InitLandmarkZ(*direction) != 0) return nullptr;

    const MeshVertex* const v = quadtree ? VertexNear(*quadtree, p) : nullptr;
    Triangle* t = v && Vertices.IsPresent(v) && v->TriUsing && v->TriUsing->FindVertexIndex(v) >= 0
                      ? v->TriUsing
                      : FindStartTriangleBySampling(p, true);
    for (std::uint32_t steps = 0; t && steps < Triangles.size(); ++steps) {
        const Point2D corners[] = {view(t->Corner(0)), view(t->Corner(1)), view(t->Corner(2))};
        const Point2D centre = (corners[0] + corners[1] + corners[2]) * (1.0 / 3.0);
        // The edge through which the point is seen from the centre, among those that it lies outside of.
        int edge = -1;
        bool isSeen = false;
        for (int k = 0; k < 3 && !isSeen; ++k) {
            const Point2D &a = corners[k], &b = corners[NextCorner(k)];
            if (Orient(a, b, {}) >= 0) continue;
            edge = k;
            isSeen = Orient(centre, a, {}) >= 0 && Orient(centre, b, {}) <= 0;
        }
        if (edge < 0) return t;
        if (!t->Neighbor[edge]) {
            const Point2D &a = corners[edge], &b = corners[NextCorner(edge)];
            const double distance = Math::Distance::SquareDistPtLine2D({}, {a.x, a.y, 0.0}, {b.x, b.y, 0.0});
            if (distance < Math::Utility::s_AbsoluteAccuracySquare) return t;
        }
        t = t->Neighbor[edge];
    }
    const auto found = std::find_if(Triangles.begin(), Triangles.end(),
                                    [&view](const Triangle* each) { return each && view.IsIn(*each); });
    return found == Triangles.end() ? nullptr : *found;
}

}  // namespace kyl::Data::Surface
