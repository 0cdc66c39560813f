// Region growing and refitting in turn. Each refit grows its patch anew from the first triangle, so what an early plane
// took by mistake drops out again. It ends when the patch gains nothing, or when the plane would leave that triangle.
#include "kyl/algo/extraction/shape/ExtractPlaneFromMesh.h"

#include <algorithm>

#include "kyl/algo/extraction/shape/Fits_internal.h"
#include "kyl/algo/extraction/shape/MeshRegion_internal.h"
#include "kyl/algo/selection/IndexSets.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {
namespace {

using Input = ExtractPlaneFromMesh::Input;
using Output = ExtractPlaneFromMesh::Output;
using ExitCode = ExtractPlaneFromMesh::ExitCode;

constexpr int MostGrowths = 10;  // each goes on from a new fit

// Distances are true lengths only while Normal has unit length, which FitPlane sees to. For a
// triangle the corners are enough, as no point inside it can be further from a plane than its
// furthest corner.
struct Plane {
    GPointDouble Point;
    GVector3 Normal;

    double Distance(const GPointDouble& p) const { return std::abs(Dot(p - Point, Normal)); }
    double Distance(const Triangle& t) const {
        return std::max({Distance(t.Corner(0)), Distance(t.Corner(1)), Distance(t.Corner(2))});
    }
};

// The sign of a fitted normal is arbitrary, so it is turned to the side of facing. GrowPatch
// relies on this: it compares signed cosines, and a flipped plane would shut out the very
// triangles it was fitted to.
std::optional<Plane> FitPlane(std::span<const GPointDouble> points, const GVector3& facing) {
    Plane plane;
    if (LocalCloudOf(points).BestPlane(plane.Point, plane.Normal, nullptr) != 0 || !plane.Normal.IsValid()) return {};
    plane.Normal = (Dot(plane.Normal, facing) < 0.0 ? -plane.Normal : plane.Normal).Normalized();
    return plane;
}

struct FirstPair {
    Triangle* Neighbour;
    Plane Through;
};

std::optional<FirstPair> FindFirstPair(const Triangle& start, double tolerance) {
    for (Triangle* const beside : start.Neighbor) {
        if (!beside) continue;
        // Looks for the corner that the neighbour doesn't share with the start. A neighbour on the
        // same three vertices has none and is passed over.
        const auto apex =
            std::ranges::find_if(beside->Vertex, [&](const MeshVertex* v) { return start.FindVertexIndex(v) < 0; });
        if (apex == std::end(beside->Vertex)) continue;
        const std::array points = {start.Corner(0), start.Corner(1), start.Corner(2), (*apex)->Position};
        const std::optional<Plane> plane = FitPlane(points, start.GetNormal(1));
        // The first neighbour that fits is taken, not the best one. If the fourth corner of a unit
        // square is raised by 0.02, the fitted plane misses each corner by about 0.005, so a
        // tolerance of 0.01 accepts the pair.
        if (plane && plane->Distance(start) < tolerance && plane->Distance(*beside) < tolerance)
            return FirstPair{beside, *plane};
    }
    return {};
}

// The plane becomes the one that grew the patch.
MeshRegion GrowPatch(const Input& iParam, std::vector<Triangle*> from, Plane& plane, double tolerance) {
    // A cosine of -1 stands for no limit, and mayEnter then doesn't ask for the normal of the
    // triangle.
    const double leastCosine = iParam.MaxAngle ? std::cos(iParam.MaxAngle->Value) : -1.0;
    // The plane is captured by reference, so each growth tests against the latest fit.
    const auto isOnPlane = [&](const GPointDouble& p) { return plane.Distance(p) < tolerance; };
    const auto mayEnter = [&](const Triangle& t) {
        return t.IsSelected() && (leastCosine <= -1.0 || Dot(plane.Normal, t.GetNormal(1)) >= leastCosine);
    };

    RegionGrower grower(iParam.Mesh);
    // The first plane was fitted to the four corners of the pair, so a patch has to bring a fifth
    // point to be worth a refit.
    std::size_t fittedCount = 4;
    for (int growths = 1;; ++growths) {
        MeshRegion patch = grower.Grow(from, isOnPlane, mayEnter);
        // With patches of 50 and again 50 points, the first leads to a refit and the second ends
        // the loop. The last growth returns before any refit, so plane and patch still belong
        // together.
        if (patch.Points.size() <= fittedCount || growths == MostGrowths) return patch;
        const std::optional<Plane> refitted = FitPlane(patch.Points, plane.Normal);
        // The new plane is only stored after this check; on failure the caller keeps the one that
        // grew this patch.
        if (!refitted || refitted->Distance(*from.front()) > tolerance) return patch;
        plane = *refitted;
        fittedCount = patch.Points.size();
        // Only the start triangle is certain to lie on the new plane; its neighbour has to pass
        // the tests again.
        from.resize(1);
    }
}

Output Measure(const MeshRegion& patch, const Plane& plane) {
    Output output;
    output.Plane.Init(plane.Point, plane.Normal);
    output.TriangleIndices = Selection::TrianglesToIndices(patch.Triangles);
    Deviations distances;
    // These distances have no sign, so Max is the largest to either side.
    for (const GPointDouble& p : patch.Points) distances.Add(plane.Distance(p));
    output.MaxDistance = distances.Max;
    output.RmsDistance = distances.GetRootMeanSquare();
    output.Cloud = LocalCloudOf(patch.Points);
    StoreDeviations(output.Cloud.Convert(), output.Plane);
    return output;
}

// Used when no neighbour lies in one plane with the start. The triangle's own normal defines the
// plane, and if that gives none, there is nothing to start from.
Result<Output, ExitCode> LoneTriangle(const Triangle& triangle, bool fillCloud) {
    Output output;
    output.Plane.Init(triangle.Corner(0), triangle.GetNormal(1));
    if (!output.Plane.IsInitialized()) return {{}, ExitCode::NoStartTriangle};
    output.TriangleIndices = {triangle.TableIndex};
    if (fillCloud) output.Cloud = LocalCloudOf(std::array{triangle.Corner(0), triangle.Corner(1), triangle.Corner(2)});
    return {std::move(output), ExitCode::Success};
}

Result<Output, ExitCode> Run(const Input& iParam) {
    const std::vector<Triangle*> hit = TrianglesUnder(iParam.Mesh, {&iParam.SeedPoint, 1});
    if (hit.empty()) return {{}, ExitCode::NoStartTriangle};

    const double tolerance = ToleranceOrAccuracy(iParam.Tolerance);
    const std::optional<FirstPair> pair = FindFirstPair(*hit.front(), tolerance);
    if (!pair) return LoneTriangle(*hit.front(), iParam.FillCloud);

    Plane plane = pair->Through;
    // The hit triangle has to come first, since GrowPatch holds on to the front of the list. The
    // plane is changed by the call, so Measure may only read it afterwards.
    const MeshRegion patch = GrowPatch(iParam, {hit.front(), pair->Neighbour}, plane, tolerance);
    return {Measure(patch, plane), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractPlaneFromMesh::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
