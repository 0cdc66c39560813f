// Distances are measured in the frame of the tetrahedra, where the mesh beside the contour has its search octree. Most
// points lie on the surface, and their search ends at the first triangle that is near enough.
#include "kyl/algo/reconstruction/cloud/BorderImprovementHelper.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_set>

#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/surface/volume/ContourMirror_internal.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Chrono.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/Logger_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction::BorderImprovementHelper {

using namespace Data::Cloud;
using namespace Multithread;
using Data::Primitive::GContElmChn;
using Data::Surface::ContourMirror;
using Data::Surface::FindSurface_internal::Block;
using Log::Verbosity;

namespace {

// std::invoke lets the place be a lambda as well as a pointer to a member, and it follows a
// pointer element to its object, so no element may be null. The test comes first so that a run
// without dumps doesn't pay for building a cloud.
template <class Range, class Place>
void DumpPlaces(const char* name, const Range& elements, const Place& place) {
    if (!DebugTool::Dump().IsActivated() || elements.empty()) return;
    PointCloud cloud;
    for (const auto& element : elements) cloud.AddPoint(std::invoke(place, element));
    DebugTool::Dump().Cloud(name, cloud);
}

// Those farther from the mesh than "near". From "far" on they have no triangle, and are only listed to be dumped.
std::vector<NonRepresentedPoint> FindFarPoints(const GPolyhedron& mesh, const PointCloud& cloud,
                                               const GVector3& translation, double near, double far,
                                               Thermometer* progress) {
    using Points = std::vector<NonRepresentedPoint>;
    auto* const search = mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    const bool isDumped = DebugTool::Dump().IsActivated();
    // Extends the list it is given by the points of one chunk. As join puts the right part behind
    // the left one, the result keeps the order of the cloud, however the threads shared the work.
    const auto measure = [&](const auto& chunk, Points found) {
        for (auto&& [place, scanner] :
             CloudRange(cloud, *chunk.begin(), *chunk.end(), Component::Coordinate(), Component::CloudScanningInfo())) {
            const GPointDouble p = place + translation;
            if (!p.IsValid()) continue;
            int where = 0;
            double square = 0.0;
            // For a point within "near", this may not be the nearest triangle. That does no harm,
            // as such a point is dropped below. Without a triangle the distance counts as "far",
            // so the point fails the test for the band.
            const Triangle* const t = search->GetTriangle(p, near * near, where, square, far, nullptr, -2.0);
            const double distance = t ? std::sqrt(square) : far;
            // Both ends are excluded: with 0.5 and 4.0, a point at exactly 0.5 is left out, and
            // with two equal ends nothing passes. Entries from the other branch have a null
            // triangle, by which the caller tells them apart.
            if (distance > near && distance < far)
                found.push_back({p, t, distance, scanner.GetScanningDirection()});
            else if (isDumped && (!t || distance > near))
                found.push_back({p, nullptr, distance, {}});
        }
        return found;
    };
    const auto join = [](Points left, const Points& right) {
        left.insert(left.end(), right.begin(), right.end());
        return left;
    };
    // The lambda uses the octree without a test of its own, so this has to come before the
    // reduction.
    if (!search) return {};
    StopGauge onlyForStop(progress);
    return TBBHelper::ParallelReduce(Indices<std::uint64_t>(0, cloud.GetPointCount()), Points(), measure, join,
                                     &onlyForStop);
}

}  // namespace

// Measures in parallel, then sorts in a single pass. The factors become lengths through the mean
// spacing: with 0.5 and 4.0 and a spacing of 2.0, the band reaches from 1.0 to 8.0.
std::optional<CloudsNonRepresented> GetCloudPointNonRepresentedInMesh(const Mesh3D_internal& work,
                                                                      const PointCloud& cloud,
                                                                      const std::array<double, 2>& distanceFactors) {
    const DebugTool::ScopeChronoAndLog timed(Logger(), "Points far from mesh detection", Verbosity::Progress);
    const auto [lower, upper] = distanceFactors;
    const ContourMirror* const mirror = work.Contour ? ContourMirror::Of(*work.Contour) : nullptr;
    // Negated as a whole, so that a factor that isn't a number is refused too. The empty optional
    // differs from a valid band without points, which gives two empty lists.
    if (!(lower >= 0.0 && lower <= upper) || !mirror) return {};
    const GVector3& shift = work.Translation;
    Logger().LogFormatted(Verbosity::Detail, "translation {{{:.5f}, {:.5f}, {:.5f}}}", shift.x, shift.y, shift.z);

    const auto points = FindFarPoints(mirror->Mesh, cloud, shift, lower * work.MeanSpacing, upper * work.MeanSpacing,
                                      work.Input.ProgressBar);
    // Takes the translation off again, so this dump lies over the given cloud, while those of
    // DumpDetectedCloud stay in the frame of the tetrahedra.
    DumpPlaces("CloudFarFromMesh", points, [&](const NonRepresentedPoint& point) { return point.Point - shift; });
    CloudsNonRepresented sorted;
    for (const NonRepresentedPoint& point : points) {
        if (!point.Triangle) continue;
        // The mesh triangle is a key here: the border is read from the edge elements at the
        // corners of its contour triangle. A triangle without such a counterpart counts as inside
        // the surface.
        const auto under = mirror->ContourTriangles.find(point.Triangle);
        const bool isAtBorder =
            under != mirror->ContourTriangles.end() &&
            std::ranges::any_of(under->second->GetEdges(), [](const GContElmChn* e) { return e != nullptr; });
        (isAtBorder ? sorted.CloseToBorder : sorted.InSurface).push_back(point);
    }
    return sorted;
}

// The density tree of a cloud would do the same, but in single precision: on a large site its points would no longer
// coincide with the candidates.
std::vector<NonRepresentedPoint> DecimatePoints(double radius, const std::vector<NonRepresentedPoint>& candidates,
                                                const std::optional<std::uint32_t>& maxCount) {
    if (candidates.empty()) return {};
    std::map<std::array<double, 3>, GPointDouble> cubes;
    std::vector<NonRepresentedPoint> kept;
    for (const NonRepresentedPoint& candidate : candidates) {
        const GPointDouble& p = candidate.Point;
        // Rounds down also below zero, so the cubes on both sides of an axis stay apart. With a
        // radius of 1.0, 5000.1 and 5000.2 share cube 5000. Points in adjacent cubes, such as 0.9
        // and 1.1, may both stay although they are closer than the radius.
        const std::array cube{std::floor(p.x / radius), std::floor(p.y / radius), std::floor(p.z / radius)};
        // If the cube is taken, this is the point that took it; otherwise it is the candidate
        // itself, at distance zero. Hence the order of the candidates decides which point stands
        // for a cube.
        const GPointDouble& first = cubes.try_emplace(cube, p).first->second;
        if ((first - p).SquareLength() < Math::Utility::s_AbsoluteAccuracySquare) kept.push_back(candidate);
    }
    DumpPlaces("PointsAfterDecimation", kept, &NonRepresentedPoint::Point);
    if (kept.size() != cubes.size())
        Logger().LogFormatted(Verbosity::Warning, "SomePoints have been lost during decimation");
    Logger().LogFormatted(Verbosity::Progress, "{} points kept after decimation from {} points.", kept.size(),
                          candidates.size());
    // Cuts after thinning, so that the limit counts points that stay. As the largest distances
    // come first, the nearest points are lost. A limit of zero leaves none.
    if (maxCount && *maxCount < kept.size()) kept.resize(*maxCount);
    return kept;
}

void UpdateTheBLinfoForAllVertices(GPolyVolum* volume) { volume->InitTablesNoSort(); }

std::vector<TetraVertex*> GetVerticesFromWhichToContinue(const std::set<GContTri*>& triangles) {
    if (triangles.empty()) Logger().LogFormatted(Verbosity::Warning, "No triangle from which to continue.");
    std::vector<TetraVertex*> vertices;
    // Ends the walk round a closed border when it comes back to its start, and skips a border that
    // an earlier triangle has already led to.
    std::unordered_set<const GContElmChn*> walked;
    for (const GContTri* const t : triangles)
        for (const GContElmChn* e : t->GetEdges())
            for (; e && walked.insert(e).second; e = e->Next()) vertices.push_back(e->Vertex);
    // The set is ordered by address, which may change from run to run; the table index gives a
    // repeatable order. It also brings equal vertices together, as std::unique needs, for a vertex
    // may belong to several edge elements.
    std::ranges::sort(vertices, {}, [](const TetraVertex* v) { return v->TableIndex; });
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());

    constexpr double next = 1e38;  // see FindSurface_internal.h
    // Undoes the mark of an earlier pass, or the extraction would take these vertices as done.
    // Inserted vertices need their blocks by now, so UpdateTheBLinfoForAllVertices has to come
    // first.
    for (const TetraVertex* const v : vertices) {
        Block(v).IsProcessed = false;
        Block(v).FanQuality = next;
    }
    return vertices;
}

void DumpDetectedCloud(const std::vector<NonRepresentedPoint>& closeToBorder,
                       const std::vector<NonRepresentedPoint>& inSurface) {
    DumpPlaces("CloudCloseToBorder", closeToBorder, &NonRepresentedPoint::Point);
    DumpPlaces("CloudInSurface", inSurface, &NonRepresentedPoint::Point);
}

void DumpTetraVertices(const GPolyVolum& volume) {
    DumpPlaces("TetrahedrisationCloud", volume.Vertices, &TetraVertex::Position);
}

void DumpTetraVertices(const std::vector<TetraVertex*>& vertices) {
    DumpPlaces("Vertices", vertices, &TetraVertex::Position);
}

}  // namespace kyl::Algo::Reconstruction::BorderImprovementHelper
