// The passes that add triangles. A marked edge gets a vertex in the middle of its cubic curve, or on the edge itself
// where the points don't bear the curve out, and its triangles become two, three or four. Halving one edge of a
// triangle leaves obtuse corners, which Delaunay's rule then takes away.
#include <algorithm>
#include <numbers>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/algo/polish/smoothing/EdgeSplitter_internal.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/surface/edit/EdgeRemeshing_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/repair/TakeBackCrossings_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Algo::Deformation::Refinement {

using Data::Primitive::NextCorner;
using Polish::EdgeSplitter;

namespace {

constexpr double ObtuseAngle = 2.0 * std::numbers::pi / 3.0;  // 120 degrees
constexpr int RemeshDepth = 3;                                // triangles behind the long edge
constexpr double RemeshCosine = double(0.3f);                 // with the obtuse triangle's normal: steeper ones stay
constexpr double PointsPerEdge = 10.0;  // a border doesn't grow to points that are nearer than such a part

struct Edge {
    Triangle* Owner;
    int Index;
};

// Edges that the budget doesn't reach are frozen.
std::vector<Edge> FindEdgesToSplit(GPolyhedron& mesh, const Records& records, unsigned maxTriangles) {
    std::vector<Edge> edges;
    std::size_t count = mesh.Triangles.size();
    for (Triangle* const t : mesh.Triangles) {
        TriangleRecord* const record = t ? records.Of(*t) : nullptr;
        for (int k = 0; record && k < 3; ++k) {
            const Triangle* const n = t->Neighbor[k];
            if (record->EdgeMark[k] != Mark::Split || (n && n->TableIndex < t->TableIndex)) continue;
            const int back = Data::Surface::EdgeBack(*t, k);
            TriangleRecord* const other = back >= 0 ? records.Of(*n) : nullptr;
            if (count > maxTriangles || (n && !other)) {
                record->EdgeMark[k] = Mark::Frozen;
                if (other) other->EdgeMark[back] = Mark::Frozen;
                continue;
            }
            edges.push_back({t, k});
            count += n ? 2 : 1;
        }
    }
    return edges;
}

double DistanceToCloud(const GPointDouble& p, const GCloud& cloud) {  // which has an octree
    GPointDouble closest;
    return Data::Cloud::ClosestPointOf(cloud, p, closest) == 0 ? (closest - p).Length() : 0.0;
}

GPointDouble PlaceOfNewVertex(const Edge& edge, const GCloud* cloud) {
    const MeshVertex &a = *edge.Owner->Vertex[edge.Index], &b = *edge.Owner->Vertex[NextCorner(edge.Index)];
    GPointDouble onCurve;
    KylRefine::GetMiddleEdge(a.Position, b.Position, a.GetCompressedNormal(), b.GetCompressedNormal(), &onCurve);
    const GPointDouble middle = a.Position + 0.5 * (b.Position - a.Position);
    if (!cloud) return onCurve;
    // Beside a sharp edge or the rim of the scan, the curve leads away from the surface, though hardly from the points.
    constexpr double LeastGain = 0.5;  // of the way to the curve
    const double gain = DistanceToCloud(middle, *cloud) - DistanceToCloud(onCurve, *cloud);
    return gain > LeastGain * (onCurve - middle).Length() ? onCurve : middle;
}

// Curves over neighbouring edges may run through each other. The edges themselves don't.
void FlattenCrossingCurves(GPolyhedron& mesh, const Records& records, const EdgeSplitter& splitter,
                           Thermometer* progress) {
    std::vector<GPointDouble> onEdges, onCurves;
    for (const MeshVertex* const v : mesh.Vertices) onCurves.push_back(v->Position);
    onEdges = onCurves;
    for (const EdgeSplitter::Origin& origin : splitter.GetOrigins())
        onEdges[origin.New->TableIndex] = origin.GetPlace();
    Data::Surface::Details::TakeBackCrossings(mesh, onEdges, progress);
    ForEach(mesh.Triangles, [&](const Triangle& t) {
        TriangleRecord* const record = records.Of(t);
        if (!record ||
            std::ranges::all_of(t.Vertex, [&](const MeshVertex* v) { return v->Position == onCurves[v->TableIndex]; }))
            return;
        const auto marks = record->EdgeMark;
        Measure(t, *record);
        record->EdgeMark = marks;
    });
}

}  // namespace

void SplitMarkedEdges(GPolyhedron& mesh, const Records& records, unsigned maxTriangles, const GCloud* cloud,
                      Thermometer* progress) {
    const std::vector<Edge> edges = FindEdgesToSplit(mesh, records, maxTriangles);
    std::vector<GPointDouble> places(edges.size());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(edges),
                                            [&](std::size_t i) { places[i] = PlaceOfNewVertex(edges[i], cloud); });
    EdgeSplitter splitter(mesh);
    for (std::size_t i = 0; i < edges.size(); ++i) splitter.Add(*edges[i].Owner, edges[i].Index, places[i]);
    splitter.AvoidFolds(EdgeSplitter::Remedy::SplitInTheMiddle);
    const std::vector<MeshVertex*> added = splitter.Split([&](std::span<const EdgeSplitter::Part> parts) {
        for (const EdgeSplitter::Part& part : parts) {
            TriangleRecord& record = records.Adopt(*part.Piece, *parts.front().Piece);
            Measure(*part.Piece, record);
            for (int k = 0; k < 3; ++k)
                if (part.IsHalf[k]) record.EdgeMark[k] = Mark::Split;
        }
    });
    for (MeshVertex* const v : added) records.Adopt(*v);
    FlattenCrossingCurves(mesh, records, splitter, progress);
    if (!added.empty() && mesh.Triangles.size() <= maxTriangles)
        mesh.UpdateCompressedNormal(GPolyhedron::NormalUpdate::VerticesAndTriangles);
}

// It ends, since each change takes a measured triangle away and makes none.
void RelieveObtuseCorners(GPolyhedron& mesh, const Records& records, const Remeshed& remeshed) {
    Data::Surface::WatchList inserted(mesh);
    Data::Surface::Details::CrossingSearch crossings(mesh);
    for (std::size_t i = 0; i < mesh.Triangles.size(); ++i) {
        Triangle* const t = mesh.Triangles[i];
        const TriangleRecord* const record = t ? records.Of(*t) : nullptr;
        if (!record) continue;
        const int corner =
            int(std::ranges::find_if(record->Angle, [](double a) { return a > ObtuseAngle; }) - record->Angle.begin());
        if (corner == 3) continue;
        const int opposite = NextCorner(corner);
        if (record->EdgeMark[corner] == Mark::None && record->EdgeMark[opposite] == Mark::None) continue;

        Matrix3x3 frame;
        if (frame.InitLandmarkZ(record->Normal) != 0) continue;
        const bool wasOutside = records.IsOutsideSelection(*t);
        if (!Data::Surface::RemeshBehind(t, opposite, &frame,
                                         {.Depth = RemeshDepth, .LeastCosine = RemeshCosine, .Crossings = &crossings}))
            continue;
        for (const Triangle* const each : inserted.Triangles) crossings.InsertTriangle(each);
        remeshed(inserted.Triangles, wasOutside);
        inserted.Triangles.clear();
    }
}

int GrowBorders(GPolyhedron& mesh, const GCloud& cloud, double distance, double averageEdge) {
    const double step = distance > 0.0 ? std::min(distance, averageEdge) : averageEdge;
    return InsertCloud(
        mesh, cloud,
        {.Spacing = step / PointsPerEdge, .MaximumDistance = distance, .BorderDistance = distance, .Passes = 2});
}

}  // namespace kyl::Algo::Deformation::Refinement
