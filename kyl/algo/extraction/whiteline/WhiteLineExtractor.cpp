// The bright points around the seed are meshed flat, and the border of that mesh is the outline of the paint. Reduced
// to four corners, it tells whether the marking crosses the sphere or ends in it.
#include "kyl/algo/extraction/whiteline/WhiteLineExtractor.h"

#include <limits>

#include "kyl/algo/deformation/reduction/ReduceMultiline.h"
#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/algo/reconstruction/constraint/MeshingOperations_internal.h"
#include "kyl/algo/selection/SelectTrianglesWithBadAspect.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::Extraction::WhiteLineExtractor {
namespace {

constexpr std::size_t FewestPoints = 10;  // for a median to say anything

// The two enumerations number the same failures differently, SelectionFailed being 1 there and 3
// here, so a code can't be passed on as it is. Done must be handled before the call, as it would
// become Exception.
unsigned ToMedianResult(unsigned cloudResult) {
    switch (cloudResult) {
        case CloudResult::SelectionFailed:
            return MedianResult::SelectionFailed;
        case CloudResult::TooFewPointsInSphere:
            return MedianResult::TooFewPointsInSphere;
        case CloudResult::NoThreshold:
            return MedianResult::NoThreshold;
        case CloudResult::TooFewWhitePoints:
            return MedianResult::TooFewWhitePoints;
        default:
            return MedianResult::Exception;
    }
}

// Of the marking's end, if the seed is there.
std::optional<GPointDouble> FindMiddleOfEnd(const Multiline& contour, const GPointDouble& seed, double radius) {
    using Deformation::ReduceMultiline;
    // The reduction changes the line it is given, and GetMedianPoint still needs the full contour
    // if no end is found.
    Multiline reduced = contour.Clone();
    ReduceMultiline::InOut inOut{reduced};
    // Five points are four corners and the repeated first one. The unlimited deviation leaves the
    // number of points as the only goal, however much of the shape is lost.
    ReduceMultiline::Compute(
        {.Deviation = std::numeric_limits<double>::max(), .NbPoint = 5, .OptimizePointPosition = true}, inOut);
    // An outline that didn't become a quadrilateral is turned away here too, and the middle is
    // then sought between the sides.
    if (!IsLineExtremity(radius, reduced.Convert())) return std::nullopt;
    const GMultiLine edge = GetExtremityEdge(seed, radius, reduced.Convert());
    // The marking can end in the sphere while the seed lies closer to a long side. The middle of
    // the width is wanted then, not that of the end.
    if (!IsClosestLineOfTheContour(seed, reduced.Convert(), edge)) return std::nullopt;
    return (edge.GetPoint(0) + edge.GetPoint(edge.GetPointCount() - 1)) * 0.5;
}

}  // namespace

std::unique_ptr<GPolyhedron> CreateSmooth2DMeshFromCloud(const GCloud& cloud, GPointDouble& planePoint,
                                                         GVector3& planeNormal) try {
    using Algo::Selection::SelectTrianglesWithBadAspect;
    using Polish::MeshSmoothing;
    PointCloud flat;
    // Besides flattening the points, the plane is handed back, because GetMedianPoint later has to
    // draw its line across the contour within it.
    if (cloud.BestPlane(planePoint, planeNormal, nullptr) != 0) return nullptr;
    if (cloud.ProjectOnPlane(planePoint, planeNormal, flat.Convert(), nullptr) != 0) return nullptr;
    Mesh mesh = Reconstruction::MeshSeenAlong(planeNormal, flat, {.Flags = GPolyhedron::Mesh2DFlag::WithoutBadAspect});
    if (mesh.IsEmpty()) return nullptr;

    const auto [bad, code] = SelectTrianglesWithBadAspect::Compute({.Mesh = mesh, .Direction = planeNormal});
    if (code != SelectTrianglesWithBadAspect::ExitCode::Success) return nullptr;
    // These triangles have to go before the smoothing, since removing them changes the border that
    // is to be smoothed.
    mesh.DeleteTriangles(bad.SelectedTriangles);

    // The free borders are smoothed too, because the outline is later taken from them. The limit
    // is the mean spacing of the flat points, so it adapts to the density of the scan.
    const MeshSmoothing::Input smoothing{.Intensity = 2,
                                         .SmoothFreeBorders = true,
                                         .MaxDistance = CloudToolbox::ComputeMeanDistance(flat),
                                         .NeighborLevel = 3};
    if (MeshSmoothing::Compute(smoothing, {mesh}) != MeshSmoothing::ExitCode::Success) return nullptr;
    return Data::GCompHelper::MakeUniquePolyhedron(mesh);
} catch (...) {
    HandleException();
    return nullptr;
}

unsigned GetMedianPoint(const GCloud& cloud, const GPointDouble& seed, double radius, unsigned options,
                        GPointDouble& median, WhiteLineSubResults* subResults, int source) try {
    if (cloud.GetNumber() < FewestPoints) return MedianResult::TooFewPoints;
    if (radius <= 0.0) return MedianResult::InvalidRadius;

    GCloud white, below;
    // The flags are translated one by one, as their bits differ: DarkPaint is 4 in MedianOption
    // but 2 in CloudOption.
    const unsigned cloudOptions = (options & MedianOption::LargestPart ? CloudOption::LargestPart : 0u) |
                                  (options & MedianOption::DarkPaint ? CloudOption::DarkPaint : 0u);
    const bool keepsBelow = subResults && (options & MedianOption::KeepBelowThreshold);
    const unsigned extracted =
        ExtractWhiteLineCloud(cloud, seed, radius, cloudOptions, white, keepsBelow ? &below : nullptr, source);
    // Comes before the check of the result, so that the dark points are also delivered if too few
    // bright ones were found. The cloud can only be filled if subResults isn't null.
    if (below.GetNumber() > 0) subResults->BelowThresholdCloud = std::move(below);
    if (extracted != CloudResult::Done) return ToMedianResult(extracted);

    GPointDouble planePoint;
    GVector3 planeNormal;
    std::unique_ptr<GPolyhedron> flat = CreateSmooth2DMeshFromCloud(white, planePoint, planeNormal);
    // The cloud may be moved away only now that the mesh has been built from it. It is delivered
    // even if there is no mesh.
    if (subResults) subResults->WhiteLineCloud = std::move(white);
    if (!flat) return MedianResult::NoMesh;

    Mesh mesh(std::move(flat));
    const auto [borders, code] = ExtractMeshAllFreeContour::Compute({mesh});
    // The borders have been extracted by now, so the mesh can be given away.
    if (subResults) subResults->SmoothMesh = std::move(mesh.Convert());
    if (borders.Contours.empty()) return MedianResult::NoContour;
    const Multiline& contour = borders.Contours.front();  // the longest; the others are holes in the paint, and specks
    if (subResults) subResults->Contour = contour.Convert();

    // The end is tried first. Without one, the line through the seed and its nearest contour point
    // gives the two sides, and the median lies halfway between them.
    if (const std::optional<GPointDouble> end = FindMiddleOfEnd(contour, seed, radius)) {
        median = *end;
        return MedianResult::Found;
    }
    std::pair<GPointDouble, GPointDouble> sides;
    if (GetOpposedPointsOnContour(seed, contour.Convert(), planePoint, planeNormal, sides) != OpposedResult::Found)
        return MedianResult::NoOpposedPoints;
    median = (sides.first + sides.second) * 0.5;
    return MedianResult::Found;
} catch (...) {
    HandleException();
    return MedianResult::Exception;
}

}  // namespace kyl::Algo::Extraction::WhiteLineExtractor
