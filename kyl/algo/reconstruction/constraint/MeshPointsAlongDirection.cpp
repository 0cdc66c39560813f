// A 2.5D Delaunay triangulation by incremental insertion: the points go one by one into a frame mesh that is seen along
// the direction (AddPointVoro2D); a quadtree of the vertices gives each a triangle to start its walk from. Those of a
// cloud come in the order of its octree. Those of polylines are shuffled, with a fixed seed: in their own order each
// insertion would rework a long fan.
#include "kyl/algo/reconstruction/constraint/MeshPointsAlongDirection_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"

#include <algorithm>
#include <numeric>
#include <random>

#include "kyl/algo/selection/SelectTrianglesWithBadAspect.h"
#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudOctree_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleSearch.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/FillContourHoles_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/geometry/KylGeom.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/CoarseToFine_internal.h"
#include "kyl/partition/segment/VoxBaseVertex2D.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Partition::Octree2D::VoxBaseVertex2D;

namespace {

// With exactly this many points there is still no quadtree, and AddPointVoro2D gets null for it.
constexpr std::size_t MostWithoutQuadtree = 1000;  // points

// A mesh that takes points, as seen in a frame; null: along z.
class Triangulation {
public:
    // The mesh and the frame are kept by reference and must outlive this object. The quadtree is
    // built from the vertices that the mesh has now, so the mesh must already have its frame. The
    // point count decides about the quadtree and is the full range of the progress.
    Triangulation(GPolyhedron& mesh, const Matrix3x3* frame, const GVector3& direction, std::size_t pointCount,
                  General::Thermometer* progress)
        : m_Mesh(mesh), m_Frame(frame), m_Steps(progress, double(pointCount)) {
        if (pointCount <= MostWithoutQuadtree) return;
        m_Quadtree = std::make_unique<VoxBaseVertex2D>();
        ConstructVoxBaseVertex2D(*m_Quadtree, mesh, frame ? &direction : nullptr);
    }

    // The new vertex, or null when the point was refused.
    MeshVertex* Insert(const GPointDouble& p, double tolerance) {
        // An invalid point is dropped before it counts as progress; a refused one does count.
        if (!p.IsValid()) return nullptr;
        const std::uint32_t count = m_Mesh.Vertices.size();
        m_Mesh.AddPointVoro2D(GPolyhedron::UsualDepth, p, m_Frame, /*attrib=*/0, /*skipHeightTest=*/0, tolerance,
                              m_Quadtree.get(), nullptr);
        m_Steps.Progress(1.0, ProgressMode::Increment);
        // New vertices go to the end of the table, so a grown table has the new one at the old
        // count. An unchanged size means that the point was refused, for example because it lies
        // closer to the mesh than the tolerance.
        return m_Mesh.Vertices.size() > count ? m_Mesh.Vertices[count] : nullptr;
    }

private:
    GPolyhedron& m_Mesh;
    const Matrix3x3* m_Frame;
    std::unique_ptr<VoxBaseVertex2D> m_Quadtree;
    General::ThermProgress m_Steps;
};

// In random order, without those that are seen in the place of the one before.
std::vector<GPointDouble> PointsOf(const std::vector<Line::Multiline>& lines, const GVector3& direction) {
    std::vector<GPointDouble> points;
    for (const Line::Multiline& line : lines) {
        // The filter works on a clone, because the caller's polylines are needed with all their
        // points when they become contours.
        Line::Multiline filtered = line.Clone();
        filtered.Convert().FilterDirection_Private(direction);
        for (const GPointDouble& p : std::as_const(filtered)) points.push_back(p);
    }
    Shuffle(points);
    return points;
}

Mesh FrameAround(const Primitive::GBBox& box, const Matrix3x3* frame, const GVector3& direction) {
    // Without a valid point the box shrinks to the origin. The frame then has no area, but the
    // mesh still has its two triangles, and RemoveFrame later empties it.
    auto [min, max] = box.IsValid() ? box.GetLowerAndUpperPoints() : std::pair<GPointDouble, GPointDouble>();
    // From here the box is measured in the rotated frame, whose z axis is the direction. The
    // rectangle is built there, and the transposed matrix, which is the inverse of a rotation,
    // turns it back into the world.
    if (frame) KylGeom::ComputeBallBoxInAxisFrame(min, max, direction, min, max);
    Mesh mesh(CreateFrameMesh(min, max));
    if (frame) mesh.Convert().TransformNoCheck(Math::Algebra::Matrix3x4(frame->Transpose()));
    return mesh;
}

void InsertCloud(const Cloud::GCloud& cloud, double tolerance, int flags, Triangulation& triangulation) {
    using namespace Partition::Octree3D;
    constexpr double TwoDiagonals = 3.4641016151377544;  // of a unit cube
    // A leaf's diagonal is half the tolerance: for 0.01 the edge is about 0.0029 and the diagonal
    // 0.005. So two points of one leaf are always closer to each other than the tolerance.
    const std::unique_ptr<VoxBaseMulti> octree(CreateOctree(CoreOf(cloud), {.Leaf = tolerance / TwoDiagonals}));
    // By now the caller's mesh has already changed: it keeps the frame and the polylines when this
    // throws.
    if (!octree) throw Exception::ImpossibleOperation();

    const bool takesAll = !(flags & AlongDirection::RepresentativesOnly);
    for (auto at = CoarseToFine(octree.get(), {.AllPoints = takesAll}); !at.IsAtEnd(); at.Next()) {
        const Cloud::PointInfo& point = at.GetCurrent();
        MeshVertex* const v =
            triangulation.Insert(Partition::Selection::WorldPoint(point.Point, point.Subset), tolerance);
        // A refused point has no vertex that could take its scanning direction.
        if (!v || !(flags & AlongDirection::ScanningDirectionsAsNormals)) continue;
        const GVector3 scanned = Cloud::GCloudSubset::GetScanningDirectionOfPoint(
            point, flags & AlongDirection::FromScannerPosition, Cloud::ScanFeatureStorage::None);
        if (scanned.IsValid()) v->SetCompressedNormal(scanned.Normalized(), MeshVertex::NormalKind::Measured);
    }
}

}  // namespace

// The steps depend on their order. The view fixes the frame, an empty mesh gets its rectangle, and
// the polylines go in before the cloud. Zones are numbered when all points are in, and the frame
// goes last, since until then it encloses the points and lets each fall into a triangle.
void MeshPointsAlongDirection(const std::optional<Cloud::PointCloud>& cloud, const std::optional<GVector3>& direction,
                              Mesh& mesh, const std::optional<std::vector<Line::Multiline>>& lines, double tolerance,
                              short contourOptionA, short contourOptionB, short mode, int flags,
                              General::Thermometer* progress) {
    GVector3 view = direction ? *direction
                    : cloud   ? Algo::CloudToolbox::GetAverageScanningDirection(*cloud)
                              : GVector3::ZDir;
    Matrix3x3 rotation;
    // A direction that gives no axes is replaced by z. The rotation is then not used, as the
    // comparison with z makes the frame null.
    if (rotation.InitLandmarkZ(view) != 0) view = GVector3::ZDir;
    const Matrix3x3* const frame = view.equals(GVector3::ZDir) ? nullptr : &rotation;

    const std::size_t cloudCount = cloud ? cloud->GetPointCount() : 0;
    const std::vector<GPointDouble> linePoints = lines ? PointsOf(*lines, view) : std::vector<GPointDouble>();
    if (mesh.IsEmpty()) {
        Primitive::GBBox box = cloudCount > 0 ? cloud->ComputeBoundingBox() : Primitive::GBBox();
        // An invalid point must not reach the box; Insert drops it later as well.
        for (const GPointDouble& p : linePoints)
            if (p.IsValid()) box.Update(p);
        mesh = FrameAround(box, frame, view);
    }
    // Returns before the flags are looked at, so the frame stays even with RemoveFrame, and a
    // later call can go on in it.
    if (mode == AlongDirection::FrameOnly) return;

    GPolyhedron& polyhedron = mesh.Convert();
    const ScopeBase carried = KeepCarriedData(polyhedron);
    Triangulation triangulation(polyhedron, frame, view, cloudCount + linePoints.size(), progress);
    // The tolerance 0 keeps polyline points from being refused for lying close together, as the
    // contours below need them as vertices.
    for (const GPointDouble& p : linePoints) triangulation.Insert(p, 0.0);
    if (!linePoints.empty()) {
        // Points exist only if polylines were given, so lines can be dereferenced here. The
        // contours take the unfiltered polylines in their own order, not the shuffled points.
        Line::GMultiLine::MultiLineTable contours;
        for (const Line::Multiline& line : *lines) contours.Add(new Line::GMultiLine(line.Convert()));
        Details::FillContourHoles(polyhedron, contours, &view, nullptr, contourOptionA, contourOptionB,
                                  mode == AlongDirection::NumberZones ? short(0) : mode, progress);
    }
    // Coming after the polylines, cloud points within the tolerance of them give way.
    if (cloudCount > 0) InsertCloud(cloud->Convert(), tolerance, flags, triangulation);
    // Numbered only now, because inserting the cloud replaces triangles. That is why the contours
    // above got the mode 0 instead.
    if (mode == AlongDirection::NumberZones) polyhedron.MarkContourTriangles_Private(GPolyhedron::ZoneMarking::Number);
    // A stop throws while the frame is still in the mesh.
    ThrowIfStopped(progress);
    if (flags & AlongDirection::RemoveFrame) RemoveFrameAndMarkedTriangles(polyhedron, 1, nullptr);
}

// Both corners are changed for the caller too. For a box of 10 by 4 by 2 from the origin, half is
// (5, 2, 1) and the margin (0.25, 0.1, 8): the rectangle goes from (-0.25, -0.1) to (10.25, 4.1)
// and lies at z = -8. That is 8 below the lowest point, so a smaller tolerance doesn't refuse
// points for being close to the floor.
std::unique_ptr<GPolyhedron> CreateFrameMesh(GPointDouble& min, GPointDouble& max) {
    const GVector3 half(std::abs(max.x - min.x) / 2.0, std::abs(max.y - min.y) / 2.0, std::abs(max.z - min.z) / 2.0);
    const GVector3 margin(0.05 * half.x, 0.05 * half.y, half.z + half.x + half.y);
    min -= margin;
    max += margin;

    auto mesh = std::make_unique<GPolyhedron>();
    for (const auto& [x, y] : {std::pair(min.x, min.y), {max.x, min.y}, {max.x, max.y}, {min.x, max.y}}) {
        auto* const v = new MeshVertex(x, y, min.z);
        // This mark is how RemoveFrameAndMarkedTriangles recognises the frame.
        v->SetAttribInternal(1);
        mesh->Vertices.RecordNewElm(v);
    }
    const auto add = [&mesh](unsigned a, unsigned b, unsigned c) {
        auto* const t = new Triangle(mesh->Vertices[a], mesh->Vertices[b], mesh->Vertices[c]);
        t->Flags = 0;
        mesh->InsertInTable(t);
        return t;
    };
    Triangle* const upper = add(0, 2, 3);
    Triangle* const lower = add(0, 1, 2);
    // Neighbor[k] lies across the edge from corner k to the next one. The diagonal joins the
    // vertices 0 and 2: it is edge 0 of (0, 2, 3) and edge 2 of (0, 1, 2). Both links are needed,
    // as walks cross it either way.
    upper->Neighbor[0] = lower;
    lower->Neighbor[2] = upper;
    return mesh;
}

// A triangle goes as soon as one corner belongs to the frame. Points in a row, or fewer than
// three, have no triangle among themselves, so nothing of them is left.
void RemoveFrameAndMarkedTriangles(GPolyhedron& mesh, int withZone, Primitive::TriangleSearch* search) {
    const int marks = Triangle::InternalFlag | (withZone ? Triangle::ZoneFlag : 0);
    const auto isOfFrame = [](const MeshVertex* v) { return v->GetAttribInternal() != 0; };
    for (std::uint32_t i = 0; i < mesh.Triangles.size();) {
        Triangle* const t = mesh.Triangles[i];
        if (!(t->Flags & marks) && std::none_of(t->Vertex, t->Vertex + 3, isOfFrame)) {
            ++i;
            continue;
        }
        // The search must forget the triangle before it is deleted. The index stays, because
        // another triangle now has this place in the table.
        if (search) search->RemoveTriangle(t);
        mesh.RemoveTriAndDel(t);
    }
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    mesh.ResetNumberOfPieces();
}

// Goes from the back and swaps each place with a random one at or before it. For 4 places left,
// the values 0 to 3 are drawn again, and the remaining 4294967292 are a multiple of 4, so each
// remainder comes equally often. Any change to the draws changes the order in which points are
// inserted.
void ShuffleIndices(std::vector<std::uint32_t>& indices, std::uint32_t seed) {
    std::mt19937 random(seed);
    for (std::size_t left = indices.size(); left > 1; --left) {
        std::uint64_t value = random();
        while (value <= std::mt19937::max() % left) value = random();  // so that no remainder is more frequent
        std::swap(indices[left - 1], indices[value % left]);
    }
}

void Shuffle(std::vector<GPointDouble>& points) {
    std::vector<std::uint32_t> order(points.size());
    std::iota(order.begin(), order.end(), 0u);
    ShuffleIndices(order, 0);
    const std::vector<GPointDouble> given = points;
    for (std::size_t i = 0; i < order.size(); ++i) points[i] = given[order[i]];
}

// Without polylines no contour is filled, so the two contour options and KeepInside have no effect
// here. The frame is always removed, and triangles of bad aspect are deleted afterwards, since
// those at the frame would otherwise be judged too.
Mesh GPolyhedron::MeshIn2DWithDirection(const Cloud::PointCloud& cloud, const GVector3& direction, double tolerance,
                                        Thermometer* progress, int flags) {
    const int engineFlags = AlongDirection::RemoveFrame |
                            (flags & Mesh2DFlag::WithNormals ? AlongDirection::ScanningDirectionsAsNormals : 0) |
                            (flags & Mesh2DFlag::FromScanner ? AlongDirection::FromScannerPosition : 0) |
                            (flags & Mesh2DFlag::Coarse ? AlongDirection::RepresentativesOnly : 0);
    Mesh mesh;
    MeshPointsAlongDirection(cloud, direction, mesh, {}, tolerance, 1, 1, AlongDirection::KeepInside, engineFlags,
                             progress);
    if (flags & Mesh2DFlag::WithoutBadAspect && !mesh.IsEmpty()) {
        const double threshold = flags & Mesh2DFlag::Coarse ? 2.0 : 3.0;
        mesh.DeleteTriangles(Algo::Selection::SelectTrianglesWithBadAspect::Compute({mesh, threshold, direction})
                                 .Output.SelectedTriangles);
    }
    return mesh;
}

}  // namespace kyl::Data::Surface
