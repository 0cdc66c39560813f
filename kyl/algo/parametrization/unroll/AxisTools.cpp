// Lengthening the axis, measuring around it, and finding the seam. On a mesh the seam is exact: a ribbon is swept along
// the axis, and intersected with it. In a cloud it is the smoothed line through the centroids of the points near that
// ribbon, segment by segment.
#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"
#include "kyl/algo/extraction/contour/ExtractMeshHighestVertex.h"
#include "kyl/algo/intersection/IntersectionBetweenMeshes.h"
#include "kyl/algo/parametrization/unroll/Unroll_internal.h"
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"
#include "kyl/algo/reconstruction/MultilineExtrusionAlongPath.h"
#include "kyl/algo/section/CloudPlaneSection.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"

namespace AlgoUnroll {

using namespace kyl;
using namespace kyl::Algo;
using Math::Utility::s_AbsoluteAccuracy;
using Section::MeshPlaneSection;

namespace {

// The handle doesn't own the cloud, which must outlive it. The const is cast away only to make the
// handle, so nothing may change the points through it.
PointCloud Borrow(const GCloud& cloud) {
    return PointCloud(const_cast<GCloud*>(&cloud), Data::Conversion::DontTakeOwnership());
}

// Cuts the mesh with a single plane. Borrow is qualified because the one for clouds above hides
// the one for meshes inside this unnamed namespace.
auto CutOnce(const GPolyhedron& mesh, const GPointDouble& point, const GVector3& normal, Section::ChainingMode mode) {
    return MeshPlaneSection::Compute({.Mesh = AlgoUnroll::Borrow(mesh),
                                      .Normal = normal,
                                      .PointOnTheFirstPlane = point,
                                      .NumberOfParallelPlanes = 1,
                                      .Mode = mode});
}

}  // namespace

// Gives nothing for a point with a coordinate that isn't finite, or when the search finds no foot.
// The axis needs two points or more, or the count less 2 would wrap around.
std::optional<AxisFoot> FindFoot(const AxisSearch& axis, const GPointDouble& p) {
    if (!std::isfinite(p.x + p.y + p.z)) return {};
    const auto foot = axis.Find(p);
    if (!foot) return {};
    const Multiline& line = axis.GetLine();
    // At the far end of the axis the index can be that of the last vertex, where no segment
    // begins. Segment is then the one before: with 5 points, index 4 gives segment 3. So Index is
    // for vertices, and Segment is the one to use with the vertex after it.
    const std::uint32_t index = std::uint32_t(foot->SegmentIndex);
    const std::uint32_t segment = std::min(index, line.GetPointCount() - 2);
    return AxisFoot{foot->ProjectedPoint, index, segment, line[segment + 1] - line[segment]};
}

// ---- A longer axis

namespace {

constexpr double Overshoot = 1.1;     // so that the end of the axis lies beyond the object
constexpr double Growth = 1.33;       // from one added segment to the next
constexpr int MostGrowthSteps = 200;  // they reach 1e24 times as far as the first

// A mesh, or else a cloud.
struct Object {
    // The mesh takes precedence when both are set; the cloud is only read without one. Neither is
    // owned.
    const GPolyhedron* Surface;
    const GCloud* Cloud;

    // How far the object extends from a point along a unit direction. It is negative when the
    // whole object lies behind: for a tube that ends at z = 10, it is 1 from z = 9 and -0.1 from z
    // = 10.1. If the search on a mesh fails, it is 0, which PointsBeyond takes for nothing to
    // reach.
    double Reach(const GPointDouble& from, const GVector3& direction) const {
        using Extraction::ExtractMeshHighestVertex;
        GPointDouble highest = from;
        if (!Surface) {
            Cloud->GetHighestPoint(direction, highest);
        } else if (const auto [found, exitCode] =
                       ExtractMeshHighestVertex::Compute({AlgoUnroll::Borrow(*Surface), direction});
                   exitCode == ExtractMeshHighestVertex::ExitCode::Success) {
            highest = Surface->Vertices[found.VertexIndex]->Position;
        }
        return Dot(highest - from, direction);
    }
    bool IsCutBy(const GPointDouble& point, const GVector3& normal) const {
        // A cloud has no surface to cut, so it counts as cut when it has points on both sides of
        // the plane, by more than the accuracy.
        if (!Surface) return Reach(point, normal) > s_AbsoluteAccuracy && Reach(point, -normal) > s_AbsoluteAccuracy;
        // Only the exit code matters here, so the pieces needn't be chained into lines.
        return CutOnce(*Surface, point, normal, Section::ChainingMode::NoChaining).ExitCode ==
               MeshPlaneSection::ExitCode::Success;
    }
};

// The normal of the plane that contains the reference direction and is otherwise as square to the
// axis as possible: it is the outward direction less its part along the reference. For the
// reference (1, 0, 0.25) and outwards +z it is about (-0.24, 0, 0.97). A null vector, when the two
// are parallel, keeps PointsBeyond from using the plane at all.
GVector3 GetExtensionPlaneNormal(const GVector3& reference, const GVector3& outwards) {
    const GVector3 w = reference.Normalized(), across = Cross(w, outwards);
    return across.Length() < 1e-12 ? GVector3() : Cross(across.Normalized(), w).Normalized();  // else only rounding
}

// The points to add beyond an end, whose neighbour is given.
std::vector<GPointDouble> PointsBeyond(GPointDouble end, const GPointDouble& neighbour, const GVector3& reference,
                                       const Object& object) {
    std::vector<GPointDouble> added;
    GVector3 outwards = end - neighbour;
    // The length of the last segment is where growth starts from if the object doesn't reach
    // beyond this end.
    double length = outwards.Normalize();
    // An object with infinite coordinates would otherwise put an infinite point on the axis.
    if (const double reach = object.Reach(end, outwards); reach > s_AbsoluteAccuracy && std::isfinite(reach)) {
        length = Overshoot * reach;
        // The end itself moves along, so the plane below is tested at the new end.
        added.push_back(end += outwards * length);
    }
    const GVector3 normal = GetExtensionPlaneNormal(reference, outwards);
    // A slanted plane through the end may still cut the object, even when the end lies beyond it.
    // Each step is 1.33 times the one before, so after a first length of 1.1 come 1.46 and 1.95.
    // The limit ends the loop for an object that can't be left behind.
    for (int step = 0; step < MostGrowthSteps && normal.SquareLength() > 0.0 && object.IsCutBy(end, normal); ++step) {
        length *= Growth;
        added.push_back(end += outwards * length);
    }
    return added;
}

}  // namespace

// Lets exceptions through, for callers that must tell a failure from an axis that is long enough;
// ExtendAxis reports them instead.
void Extend(GMultiLine& axis, const GVector3& reference, const GPolyhedron* mesh, const GCloud* cloud) {
    const std::uint32_t count = axis.GetPointCount();
    if (count < 2 || axis.IsClosed() || (!mesh && !cloud)) return;  // a ring has no ends
    const Object object{mesh, cloud};
    // Both ends are worked out before any point is inserted. Inserting at the front would shift
    // the indices for the other end, and a failure during this work leaves the axis as it was.
    const auto before = PointsBeyond(axis.GetPoint(0), axis.GetPoint(1), reference, object);
    const auto after = PointsBeyond(axis.GetPoint(count - 1), axis.GetPoint(count - 2), reference, object);
    // The points run from the old end outwards, so inserting them at the front one after the other
    // makes the farthest one point 0.
    for (const GPointDouble& p : before) axis.InsertFirst(p, 0.0);
    for (const GPointDouble& p : after) axis.InsertLast(p, 0.0);
}

void ExtendAxis(GMultiLine& axis, const GVector3& reference, const GPolyhedron* mesh, const GCloud* cloud) try {
    Extend(axis, reference, mesh, cloud);
} catch (...) {
    HandleException();
}

// ---- The radius

double GetGeneralRadius(const Data::GComp* object, const GMultiLine& axis, Thermometer* progress) try {
    // A null object fails both casts, and so gives 0 just like an object of another type.
    const auto* const mesh = dynamic_cast<const GPolyhedron*>(object);
    const auto* const cloud = dynamic_cast<const GCloud*>(object);
    const std::uint32_t count = axis.GetPointCount();
    if ((!mesh && !cloud) || count < 2) return 0.0;
    const StepsInMemory inMemory;
    General::ThermProgress steps(progress, 2);

    const Multiline line = GMultiLine(axis);
    PointCloud points = cloud ? Borrow(*cloud) : PointCloud(), section;
    GPointDouble centre;
    GVector3 normal;
    std::uint32_t segment = 0;
    double ratio = 0.0;
    MultilineToolbox::CurvilinearPoint(line, axis.GetLength() / 2, 0, centre, &segment, &ratio);
    // The first try is at half the length, the next ones at the vertices after it, going on from
    // vertex 1 after the last. With 5 points and the middle in segment 1, the vertices tried are
    // 2, 3, 4, 1 and 2. Vertex 0 is left out.
    for (std::uint32_t attempt = 0; attempt <= count; ++attempt) {
        // The last point has no segment to go along.
        const double along = segment + 1 < count ? std::clamp(ratio, 0.0, 1.0) : 0.0;
        // The mean tangent, rather than that of one segment, keeps the plane square to the axis
        // near a bend.
        normal = Approximation::MultilineTangentMeanOnPoint::Compute({line, segment, along, true}).Output;
        const std::vector<Multiline> lines =
            mesh ? CutOnce(*mesh, centre, normal, Section::ChainingMode::OpenedLine).Output.Multilines
                 : Section::CloudPlaneSection::Compute({.Cloud = points,
                                                        .Normal = normal,
                                                        .PointOnTheFirstPlane = centre,
                                                        .NumberOfParallelPlanes = 1,
                                                        .PlaneThickness = 1.0})
                       .Output.Multilines;
        // The pieces of a section are put together in one cloud, since the circle is fitted to
        // points and needs no order.
        for (const Multiline& piece : lines) section.Convert() += piece;
        if (!section.IsEmpty()) break;
        segment = segment + 1 < count ? segment + 1 : 1;
        centre = axis.GetPoint(segment);
        steps.Progress(double(attempt) / count, ProgressMode::Position);
    }

    // Centre and normal are held fixed, so the radius is the only unknown of the fit. It remains 0
    // if no try found a section.
    double radius = 0.0;
    if (!section.IsEmpty())
        BestCircleOf(section.Convert(), centre, normal, radius,
                     {.Flags = GCloud::CircleFit::KeepCentre | GCloud::CircleFit::KeepNormal, .InPlane = true});
    // Comes before the radius is returned: a failure ends in the handler and gives 0, not a radius
    // from half a section.
    inMemory.ThrowIfOneFailed();
    steps.Progress(2, ProgressMode::Position);
    return radius;
} catch (...) {
    HandleException();
    return 0.0;
}

// ---- The seam among points

namespace {

constexpr std::uint32_t FewestAxisPoints = 100;  // so that the seam follows the points between them

// What is known of the points whose feet lie on the segment that begins at a vertex of the axis.
struct AxisVertexRecord {
    double DistanceSum = 0.0;  // from the vertex
    // Counts are doubles because EstimateRadius adds those of the neighbours with a weight.
    double PointCount = 0.0;
    // Offsets from the vertex, with their sideways part removed. Divided by SeamCount, they give
    // the mean place of the seam.
    GVector3 SeamSum;  // of those at the seam, as seen from the vertex
    double SeamCount = 0.0;
};

// The mean distance at vertex i. Its neighbours help, with falling weight, until there are enough points.
double EstimateRadius(const std::vector<AxisVertexRecord>& records, std::size_t i) {
    constexpr double EnoughPoints = 16.0, Fading = 1.1;  // no reason known
    double sum = records[i].DistanceSum, count = records[i].PointCount, weight = 1.0;
    // The nearest neighbours count in full, the next ones by 1 / 1.1 = 0.91, and so on. With 10
    // points at i and 4 at either neighbour there are 18, and the search ends after one step.
    // Before the start of the axis, i - step wraps around to a huge number, which the test against
    // the size rejects along with indices past the end.
    for (std::size_t step = 1; step < records.size() && count < EnoughPoints; ++step, weight /= Fading)
        for (const std::size_t k : {i - step, i + step})
            if (k < records.size()) {
                sum += weight * records[k].DistanceSum;
                count += weight * records[k].PointCount;
            }
    // Without any points the estimate is 0, and the seam falls on the axis.
    return count > 0.0 ? sum / count : 0.0;
}

// Sums up the points in parallel, with one record for each axis vertex. The seam must be a unit
// vector, as the distances to the ribbon are measured with it.
std::vector<AxisVertexRecord> GatherRecords(std::span<const GPointDouble> points, double maxDistance,
                                            const Multiline& axis, const GVector3& seam, Thermometer* progress) {
    using Records = std::vector<AxisVertexRecord>;
    const AxisSearch search(axis);
    const auto add = [&](const auto& chunk, Records records) {
        for (const std::size_t i : chunk) {
            const GPointDouble& p = points[i];
            const std::optional<AxisFoot> foot = FindFoot(search, p);
            if (!foot) continue;
            // Counted for the points on all sides, hence before the test for the seam:
            // EstimateRadius needs them just where the seam has none.
            records[foot->Index].DistanceSum += (p - axis[foot->Index]).Length();
            records[foot->Index].PointCount += 1.0;
            // Square to the ribbon that the segment sweeps in the seam direction, so aside is the
            // distance from that ribbon.
            const GVector3 sideways = Cross(seam, foot->Along).Normalized();
            const double aside = Dot(p - foot->Point, sideways);
            // Leaves out the points on the far side of the axis, and those farther from the ribbon
            // than about one point spacing.
            if (Dot(p - foot->Point, seam) < 0.0 || std::abs(aside) > maxDistance) continue;
            // Without its sideways part the offset lies in the ribbon, so an uneven spread of
            // points to the left and right can't pull the line aside.
            records[foot->Segment].SeamSum += p - axis[foot->Segment] - sideways * aside;
            records[foot->Segment].SeamCount += 1.0;
        }
        return records;
    };
    const auto join = [](Records a, const Records& b) {
        for (std::size_t i = 0; i < a.size(); ++i)
            a[i] = {a[i].DistanceSum + b[i].DistanceSum, a[i].PointCount + b[i].PointCount, a[i].SeamSum + b[i].SeamSum,
                    a[i].SeamCount + b[i].SeamCount};
        return a;
    };
    // The deterministic form splits the points the same way at each run, so rounding in the sums
    // doesn't depend on the threads.
    return Multithread::TBBHelper::ParallelDeterministicReduce(
        Multithread::Indices(points), Records(axis.Convert().GetPointCount()), add, join, progress);
}

// Gathers the points near the ribbon by axis vertex, joins their centroids to a line, and smooths
// it. Gives null for an axis of fewer than two points.
std::unique_ptr<GMultiLine> ProjectAxisThroughPoints(std::span<const GPointDouble> points, double maxDistance,
                                                     const GMultiLine& givenAxis, const GVector3& seamDirection,
                                                     Thermometer* progress) {
    if (givenAxis.GetPointCount() < 2) return nullptr;
    // A copy, as the resampling below must not touch the axis of the caller.
    Multiline axis = GMultiLine(givenAxis);
    if (givenAxis.GetPointCount() < FewestAxisPoints) {
        Deformation::ResampleMultilineByNumberOfPoints::InOut resampled{axis};
        Deformation::ResampleMultilineByNumberOfPoints::Compute({FewestAxisPoints}, resampled);
    }
    const GVector3 seam = seamDirection.Normalized();
    const std::vector<AxisVertexRecord> records = GatherRecords(points, maxDistance, axis, seam, progress);

    // Vertices without points at the seam are passed over, and the line goes straight across the
    // gap.
    std::vector<GPointDouble> onSeam;
    for (std::uint32_t i = 0; i < records.size(); ++i)
        if (records[i].SeamCount > 0.0) onSeam.push_back(axis[i] + records[i].SeamSum / records[i].SeamCount);
    // One centroid makes no line. The seam is then estimated along the whole axis, except at the
    // last vertex, where no segment begins.
    if (onSeam.size() < 2) {
        onSeam.clear();
        for (std::uint32_t i = 0; i + 1 < records.size(); ++i)
            onSeam.push_back(axis[i] + seam * EstimateRadius(records, i));
    }

    using Smooth = Polish::SmoothMultilineByLaplacian;
    Multiline line(onSeam);
    Smooth::InOut smoothed{line};
    Smooth::Compute({.Displacement = 1.0, .Intensity = 5, .Type = Smooth::Type::SecondOrder}, smoothed);
    return Data::Line::MoveToUniqueGMultiLine(line);
}

}  // namespace

GMultiLine* GetProjectedAxisThroughCloud(const GCloud& cloud, const GMultiLine& axis, const GVector3& seamDirection,
                                         Thermometer* progress) try {
    const PointCloud handle = Borrow(cloud);
    // The parallel loop needs the points in one array. Those that aren't finite may come along, as
    // FindFoot rejects them.
    std::vector<GPointDouble> points;
    points.reserve(handle.GetPointCount());
    for (const GPointDouble& p : handle) points.push_back(p);
    // The mean distance between points sets how far from the ribbon a point still belongs to the
    // seam, so the strip adapts to the density of the cloud.
    return ProjectAxisThroughPoints(points, CloudToolbox::ComputeMeanDistance(handle), axis, seamDirection, progress)
        .release();
} catch (...) {
    HandleException();
    return nullptr;
}

// ---- The seam on a mesh

Lines ComputeCutLines(const GPolyhedron& mesh, const GMultiLine& axis, GVector3& seamDirection, Thermometer* progress) {
    using Intersection::IntersectionBetweenMeshes;
    GPointDouble low, high;
    // No lines for an axis without a segment or a mesh without a bounding box. The seam direction
    // then stays as it was given.
    if (axis.GetPointCount() < 2 || mesh.GetBoundingBox(low, high) != 0) return {};
    Multiline path = GMultiLine(axis);
    // The ribbon must pass both ends of the mesh, or the cut would stop short. The copy is
    // extended, not the axis of the caller.
    Extend(path.Convert(), seamDirection, &mesh, nullptr);

    const GPointDouble start = path[0];
    const GVector3 tangent = (path[1] - start).Normalized(), wanted = seamDirection.Normalized();
    // Refuses a seam parallel to the start of the axis. Written with a negation so that a NaN, for
    // which each comparison is false, is refused too.
    if (!(std::abs(Dot(tangent, wanted)) <= 1.0 - s_AbsoluteAccuracy)) return {};
    // Takes away the part along the axis, and hands the result back to the caller. For an axis
    // along z, (3, 0, 1) becomes (1, 0, 0).
    seamDirection = (wanted - tangent * Dot(tangent, wanted)).Normalized();

    ProgressStages stages(progress, {2, 8});
    stages.Next();
    // The ribbon begins on the axis and extends to the seam side only, so the opposite wall isn't
    // cut. The diagonal of the box is long enough to get through the wall from an axis inside the
    // object.
    const Mesh ribbon = Reconstruction::MultilineExtrusionAlongPath::Compute(
                            {.Profile = Multiline{start, start + seamDirection * (high - low).Length()},
                             .PathToFollow = path,
                             .TurnWithPath = true,
                             .ProfileOrigin = start,
                             .IntersectionProfileWithPath = start})
                            .Output;
    auto [curves, exitCode] =
        IntersectionBetweenMeshes::Compute({AlgoUnroll::Borrow(mesh), ribbon, true, stages.Next()});
    // Taken for "no seam", a failure would leave the mesh uncut.
    ThrowIfStopped(progress);
    if (exitCode == IntersectionBetweenMeshes::ExitCode::ExceptionCaught) throw Exception::E_InconsistentValue();

    Lines lines;
    for (Multiline& curve : curves.Multilines) lines.push_back(Data::Line::MoveToUniqueGMultiLine(curve));
    return lines;
}

Lines GetProjectedAxisThroughMesh(const GPolyhedron& mesh, const GMultiLine& axis, const GVector3& seamDirection,
                                  Thermometer* progress) try {
    // A copy, because ComputeCutLines may change it, while the estimate below starts from the
    // direction as given.
    GVector3 used = seamDirection;
    Lines lines = ComputeCutLines(mesh, axis, used, progress);
    if (!lines.empty() && !lines[0]->IsEmpty()) return lines;

    lines.clear();
    std::vector<GPointDouble> points;
    for (const MeshVertex* v : mesh.Vertices) points.push_back(v->Position);
    // The average edge length plays the part that the mean point distance has for a cloud. Only
    // the vertices are used here. For an axis that is too short there is no line, and the list
    // stays empty.
    if (auto line = ProjectAxisThroughPoints(points, mesh.AverageEdgeLength(false), axis, seamDirection, progress))
        lines.push_back(std::move(line));
    return lines;
} catch (...) {
    HandleException();
    return {};
}

}  // namespace AlgoUnroll
