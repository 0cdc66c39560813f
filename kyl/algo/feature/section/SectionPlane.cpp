// Finds the two panels of a scan, and the plane that crosses their joint.
//
// The panels are the two largest connected parts. Each is projected on the plane of its top, which is fitted along its
// far edge, away from the bend and the flange. The outlines of the projections give two guesses at the direction of the
// joint: by their best rectangles, and by their four corners. Seen exactly along the joint the gap looks widest, so
// each guess is turned until it does, and the wider one wins.
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>

#include "kyl/algo/deformation/reduction/ReduceMultiline.h"
#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/feature/section/CaseRun_internal.h"
#include "kyl/algo/polish/cloud/ImproveCloud.h"
#include "kyl/algo/reconstruction/constraint/MeshingOperations_internal.h"
#include "kyl/algo/segmentation/cloud/CloudExplode.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/filter/RepeatedPoints_internal.h"
#include "kyl/data/cloud/filter/ScanNoise_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/measured/MF_Contour.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Data::Feature {

using namespace QZMM;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResultSet;

namespace {

enum : int { Left = 0, Right = 1 };
using Panels = std::array<PointCloud, 2>;

constexpr unsigned TooFewPoints = 5;  // for a panel
constexpr double FitRadius = 2.0;     // of the patches and strips that planes are fitted to
constexpr double TopTolerance = 1.0;  // points farther from the plane of the top belong to a flange

struct Plane {
    GPointDouble Point;
    GVector3 Normal;
};

GPointDouble Middle(const GPointDouble& a, const GPointDouble& b) { return a + (b - a) * 0.5; }

// ---- Splitting

void AddVertices(const Mesh& mesh, PointCloud& cloud) {
    AddSamples(mesh.Convert(), 0.0, cloud.Convert(), {.Options = GPolyhedron::SampleWithNormals});
}

std::optional<Panels> SplitCloud(const InputParameter& params, const PointCloud& cloud) {
    const double distance = params.GetDoubleValue(QZ_COMPUTATION_STRATEGY_FG_GAP_TO_CONTOUR_MAX_DISTANCE_EXPLODE);
    for (const double reach : {distance, distance / 2}) {
        const auto [parts, code] = Algo::Segmentation::CloudExplode::Compute(
            {.Cloud = &cloud, .Distance = reach, .SmallPartSize = TooFewPoints, .MaxNbOfParts = 1000});
        if (parts.Clouds.size() >= 2) return Panels{parts.Clouds[0], parts.Clouds[1]};
    }
    return std::nullopt;
}

// ---- Noisy scans

// In which surfaces are fitted to smooth a scan; detail of that size goes with the noise.
double SmoothingRadius(const Cloud::TypicalNoise& noise) { return 3.0 * std::max(noise.Deviation, noise.Spacing); }

// Only around the plane if that is given. The rest just tells what hangs together, as around a hole in the section.
PointCloud Smoothed(const InputParameter& params, const PointCloud& scan, const Cloud::TypicalNoise& noise,
                    const std::optional<Plane>& plane) {
    using Algo::Polish::ImproveCloud;
    const double radius = SmoothingRadius(noise);
    PointCloud smooth, rest;
    if (plane) {
        const double distance = HalfSlabThickness(params) + 4.0 * radius;  // surfaces are fitted over 2.5 of these
        SplitByShape(scan.Convert(), FPlane(plane->Point, plane->Normal),
                     {.Margin = distance, .Inside = &smooth.Convert(), .Outside = &rest.Convert()});
    } else {
        smooth = scan.Clone();
    }
    ImproveCloud::InOut inOut{smooth};
    if (ImproveCloud::Compute({radius, Unit::Radian{0.7}}, inOut) == ImproveCloud::ExitCode::Success) {
        smooth.AddCloud(rest);
        return smooth;
    }
    LogWarning(params, "The noisy scan could not be smoothed, and is measured as it is");
    return scan;
}

// To the farthest of the nearest points, which are so many: single strays may lie anywhere.
double DistanceTo(const KDTree& panel, const GPointDouble& p, unsigned count) {
    KNNResultSet nearest(count);
    panel.KnnSearch(p, nearest, /*toWorld=*/false);
    const auto& results = nearest.GetResults();  // none for a place that isn't finite, or in an empty panel
    return results.empty() ? HUGE_VAL : std::sqrt(results.back().SquareDistance);
}

bool AreWithin(double distance, const Panels& panels) {
    const KDTree right(panels[Right]);
    return std::ranges::any_of(panels[Left], [&](const GPointDouble& p) { return DistanceTo(right, p, 1) < distance; });
}

// Whether a part of the scan lies in the joint. It belongs to a panel that has fallen apart, and without it the joint
// looks far too wide.
bool IsPartMissing(const PointCloud& scan, const Panels& panels, const Cloud::TypicalNoise& noise) {
    constexpr double LeastShare = 0.02;  // of the points: noise alone puts fewer there
    constexpr double Whole = 0.7;        // of them, in both panels. What lies between these is a seal, or dust.
    const std::size_t held = panels[Left].GetPointCount() + panels[Right].GetPointCount();
    if (double(held) > Whole * double(scan.GetPointCount())) return false;
    const std::array trees{KDTree(panels[Left]), KDTree(panels[Right])};
    double width = HUGE_VAL;
    for (const GPointDouble& p : panels[Left]) width = std::min(width, DistanceTo(trees[Right], p, 1));
    const double onPanel = 3.0 * noise.Deviation + noise.Spacing;
    const auto isBetween = [&](const GPointDouble& p) {
        const auto [nearer, farther] = std::minmax({DistanceTo(trees[Left], p, 1), DistanceTo(trees[Right], p, 1)});
        return nearer > onPanel && farther < width;
    };
    return double(std::ranges::count_if(scan, isBetween)) > LeastShare * double(scan.GetPointCount());
}

// Points that noise moves about as far as they lie apart fill a band. Cuts would run around that instead of along it,
// and a flange may part from its top. So the scan is smoothed.
std::optional<Panels> SplitScan(const InputParameter& params, const PointCloud& given,
                                const std::optional<Plane>& plane) {
    const PointCloud scan = Cloud::WithoutRepeatedPoints(given);
    const Cloud::TypicalNoise noise = Cloud::FindTypicalNoise(scan);
    if (!noise.SpoilsMeshes) return SplitCloud(params, given);
    const std::optional<Panels> smooth = SplitCloud(params, Smoothed(params, scan, noise, plane));
    if (smooth && IsPartMissing(scan, *smooth, noise)) {
        LogError(params, "Noise tears the panels of the scan apart");
        return std::nullopt;
    }
    if (!smooth || !AreWithin(3.0 * (SmoothingRadius(noise) + noise.Deviation), *smooth)) return smooth;

    // Across a narrow joint, each panel has drawn the points of the other one aside. So these places only tell whose
    // the points are, and each panel is smoothed again by itself.
    const std::array trees{KDTree((*smooth)[Left]), KDTree((*smooth)[Right])};
    const double reach = 4.0 * (noise.Deviation + noise.Spacing);  // what lies farther away belongs to neither
    Panels panels;
    for (const GPointDouble& p : scan) {
        constexpr unsigned Neighbors = 30;  // the farthest counts, so a few strays near the other panel do no harm
        const double left = DistanceTo(trees[Left], p, Neighbors), right = DistanceTo(trees[Right], p, Neighbors);
        if (std::min(left, right) < reach) panels[right < left ? Right : Left].AddPoint(p);
    }
    // Smoothing leaves ripples, and so near to each other they take much of the gap.
    const double tooNear = std::max(2.0 * noise.Deviation, noise.Spacing);
    const std::size_t left = panels[Left].GetPointCount(), right = panels[Right].GetPointCount();
    const bool areFragments = left + right < scan.GetPointCount() / 2 || std::min(left, right) <= TooFewPoints;
    if (!areFragments) {
        for (PointCloud& panel : panels) panel = Smoothed(params, panel, noise, plane);
        if (!AreWithin(tooNear, panels)) return panels;
    }
    LogError(params, "The joint is too narrow for the noise of the scan");
    return std::nullopt;
}

std::optional<Panels> SplitMesh(const InputParameter& params, const Mesh& mesh) {
    const auto [parts, code] = Algo::Segmentation::MeshExplode::Compute({mesh});
    if (parts.Meshes.size() == 2) {
        Panels panels;
        for (int side : {Left, Right}) AddVertices(parts.Meshes[side], panels[side]);
        const std::size_t left = panels[Left].GetPointCount(), right = panels[Right].GetPointCount();
        if (std::min(left, right) > TooFewPoints && right > left / 20) {  // else it is a speck beside two joined panels
            LogStep(params, "Input Mesh splitted with left/right points: {}, {}", left, right);
            return panels;
        }
    }
    LogError(params, "Input Mesh cannot be splitted: trying to split the equivalent unique cloud");
    PointCloud vertices;
    for (const Mesh& part : parts.Meshes) AddVertices(part, vertices);
    return SplitCloud(params, vertices);
}

std::optional<Panels> SplitFlushAndGapInputData(const InputParameter& params, GComp* inputData,
                                                const std::optional<Plane>& plane) {
    LogStep(params, "Going to split input data in two clouds");
    if (auto* const mesh = dynamic_cast<GPolyhedron*>(inputData)) {
        LogStep(params, "Input Data is a Mesh");
        return SplitMesh(params, Mesh(mesh, Conversion::DontTakeOwnership{}));
    }
    if (auto* const cloud = dynamic_cast<GCloud*>(inputData)) {
        LogStep(params, "Input Data is a Cloud");
        return SplitScan(params, PointCloud(cloud, Conversion::DontTakeOwnership{}), plane);
    }
    LogError(params, "Invalid Input Data");
    return std::nullopt;
}

// ---- The planes of the tops

// The first of the points with the highest score.
GPointDouble BestPoint(const PointCloud& cloud, const auto& score) {
    GPointDouble best;
    double most = std::numeric_limits<double>::lowest();
    for (const GPointDouble& p : cloud)
        if (const double value = score(p); value > most) most = value, best = p;
    return best;
}

std::optional<Plane> FitPlaneWhere(const PointCloud& cloud, const auto& counts) {
    PointCloud points;
    for (const GPointDouble& p : cloud)
        if (counts(p)) points.AddPoint(p);
    Plane plane;
    if (points.GetPointCount() < 3 || points.Convert().BestPlane(plane.Point, plane.Normal, nullptr) != 0)
        return std::nullopt;
    return plane;
}

// Null where there are too few points.
GVector3 ComputeLocalNormal(const PointCloud& cloud, const GPointDouble& at) {
    const auto isNear = [&](const GPointDouble& p) { return (p - at).SquareLength() <= FitRadius * FitRadius; };
    return FitPlaneWhere(cloud, isNear).value_or(Plane()).Normal;
}

void RefinePlaneAlongLine(const PointCloud& cloud, Plane& plane, const GVector3& direction) {
    const ReferenceLine line{plane.Point, direction};
    if (const auto fit = FitPlaneWhere(cloud, [&](const GPointDouble& p) { return line.Distance(p) < FitRadius; }))
        plane = {fit->Point, TurnedLike(fit->Normal, plane.Normal)};
}

// Two corners at the ends of a diagonal of the whole.
std::array<GPointDouble, 2> FindPairOfFarestPointsInTwoClouds(const Panels& panels) {
    const auto farthest = [](const PointCloud& cloud, const GPointDouble& from) {
        return BestPoint(cloud, [&](const GPointDouble& p) { return (p - from).SquareLength(); });
    };
    const GPointDouble left = farthest(panels[Left], panels[Right].ComputeCentroid());
    return {left, farthest(panels[Right], left)};
}

// The corners at the ends of the other diagonal.
std::array<GPointDouble, 2> FindPairOfOppositeFarestPoints(const Panels& panels, const std::array<Plane, 2>& first) {
    const ReferenceLine diagonal{Middle(first[Left].Point, first[Right].Point),
                                 (first[Right].Point - first[Left].Point).Normalized()};
    const auto farthest = [&](int side) {
        return BestPoint(panels[side], [&](const GPointDouble& p) {
            return std::abs(Dot(p - first[side].Point, first[side].Normal)) <= TopTolerance ? diagonal.Distance(p)
                                                                                            : -1.0;
        });
    };
    return {farthest(Left), farthest(Right)};
}

void Trace(const InputParameter& params, const std::string& logName, const std::string& dumpName, int side,
           const Plane& plane) {
    const char* const sideName = side == Left ? "left" : "right";
    const auto& [p, n] = plane;
    LogStep(params, "{} on {} cloud: {}, {}, {}, {}, {}, {}", logName, sideName, p.x, p.y, p.z, n.x, n.y, n.z);
    DumpPoint(params, dumpName + "_on_" + sideName + "_cloud", p, n);
}

std::array<Plane, 2> FindTops(const InputParameter& params, const Panels& panels) {
    std::array<Plane, 2> first, second, tops;
    const auto corners = FindPairOfFarestPointsInTwoClouds(panels);
    for (int side : {Left, Right}) {
        first[side] = {corners[side], TurnedLike(ComputeLocalNormal(panels[side], corners[side]), first[Left].Normal)};
        Trace(params, "First point/normal", "First_point", side, first[side]);
    }
    const auto opposite = FindPairOfOppositeFarestPoints(panels, first);
    for (int side : {Left, Right}) {
        second[side] = {opposite[side],
                        TurnedLike(ComputeLocalNormal(panels[side], opposite[side]), first[side].Normal)};
        Trace(params, "Second point/normal", "Second_point", side, second[side]);
    }
    for (int side : {Left, Right}) {
        tops[side] = {Middle(corners[side], opposite[side]), (first[side].Normal + second[side].Normal).Normalized()};
        RefinePlaneAlongLine(panels[side], tops[side], (corners[side] - opposite[side]).Normalized());
        Trace(params, "Refined plane", "Refined_plane", side, tops[side]);
    }
    return tops;
}

// ---- The outlines

std::optional<Multiline> ExtractExternalContour(const PointCloud& planar, const GVector3& direction) {
    using Flag = GPolyhedron::Mesh2DFlag;
    const Mesh mesh =
        Algo::Reconstruction::MeshSeenAlong(direction, planar, {.Flags = Flag::WithNormals | Flag::WithoutBadAspect});
    const auto [borders, code] = Algo::Extraction::ExtractMeshAllFreeContour::Compute({.Mesh = mesh});
    if (borders.Contours.empty()) return std::nullopt;
    return borders.Contours.front();
}

constexpr unsigned CornerCount = 4;
constexpr unsigned OutlinePointCount =
    40'000;  // of a panel: they give the direction of its sides to a tenth of a degree

struct Outline {
    std::vector<GPointDouble> Points;
    Multiline Corners;  // closed
};
using Outlines = std::array<Outline, 2>;

Outline FindOutline(const InputParameter& params, const PointCloud& panel, const Plane& top, int side) {
    DebugTool::DumpEmpty& dump = DumpOf(params);
    PointCloud planar;
    panel.Convert().ProjectOnPlane(top.Point, top.Normal, planar.Convert(), nullptr);
    dump.Cloud(side == Left ? "leftPlanarCloud" : "rightPlanarCloud", planar);
    if (planar.GetPointCount() > OutlinePointCount) planar.Convert().Reduce(OutlinePointCount, nullptr);
    const auto contour = planar.IsEmpty() ? std::nullopt : ExtractExternalContour(planar, top.Normal);
    if (!contour) ThrowCannot(params, "find flush & gap section plane");

    using Algo::Deformation::ReduceMultiline;
    Outline outline{contour->Convert().GetPoints(), contour->Clone()};
    ReduceMultiline::InOut inOut{outline.Corners};
    ReduceMultiline::Compute(
        {.Deviation = std::numeric_limits<double>::max(), .NbPoint = CornerCount + 1, .OptimizePointPosition = true},
        inOut);
    const std::string name = side == Left ? "New_left" : "right";
    dump.Multiline(name + "CompleteExternalContour", *contour);
    dump.Multiline(name + "ReducedExternalContour", outline.Corners);
    return outline;
}

// ---- The joint

struct Rectangle {
    GPointDouble Centre;
    GVector3 Normal, Axis;
    double Length = 0.0, Width = 0.0;  // along the axis, and across it

    // From the centre to the middle of the side that faces the direction most.
    GVector3 ToSide(const GVector3& direction) const {
        const GVector3 across = Cross(Normal, Axis).Normalized();
        const bool isAlongAxis = std::abs(Dot(Axis, direction)) >= std::abs(Dot(across, direction));
        return TurnedLike(isAlongAxis ? Axis * (Length / 2) : across * (Width / 2), direction);
    }
};

std::optional<Rectangle> FitRectangle(const Outline& outline) {
    PointCloud points;
    for (const GPointDouble& p : outline.Points) points.AddPoint(p);
    Rectangle r;
    double largest = 0.0, rms = 0.0;
    if (points.Convert().BestRectangle(0, r.Centre, r.Normal, r.Axis, r.Length, r.Width, largest, rms, nullptr) != 0)
        return std::nullopt;
    return r;
}

// The plane across the two sides that face each other. "up" becomes the normal of the left rectangle.
std::optional<Plane> GapFromBestRectangles(const Outlines& outlines, GVector3& up) {
    const auto left = FitRectangle(outlines[Left]), right = FitRectangle(outlines[Right]);
    if (!left || !right) return std::nullopt;
    const GVector3 toRight = (right->Centre - left->Centre).Normalized();
    const GVector3 leftReach = left->ToSide(toRight), rightReach = right->ToSide(-toRight);
    const GVector3 leftEdge = Cross(left->Normal, leftReach).Normalized();
    const GVector3 rightEdge = TurnedLike(Cross(right->Normal, rightReach).Normalized(), leftEdge);
    up = left->Normal;
    return Plane{Middle(left->Centre + leftReach, right->Centre + rightReach), (leftEdge + rightEdge).Normalized()};
}

// The plane across the edges between the two pairs of corners that are closest.
std::optional<Plane> GapFromReducedContours(const Multiline& left, const Multiline& right) {
    if (left.GetPointCount() != CornerCount + 1 || right.GetPointCount() != CornerCount + 1) return std::nullopt;
    struct Pair {
        unsigned OfLeft = CornerCount, OfRight = CornerCount;
        double Square = std::numeric_limits<double>::max();
    };
    const auto closestBut = [&](const Pair& taken) {
        Pair best;
        for (unsigned i = 0; i < CornerCount; ++i) {
            for (unsigned j = 0; j < CornerCount; ++j) {
                const double square = (left[i] - right[j]).SquareLength();
                if (i != taken.OfLeft && j != taken.OfRight && square < best.Square) best = {i, j, square};
            }
        }
        return best;
    };
    const Pair a = closestBut({}), b = closestBut(a);
    if (!(a.Square > 0.0 && b.Square > 0.0)) return std::nullopt;

    const GVector3 leftEdge = (left[b.OfLeft] - left[a.OfLeft]).Normalized();
    const GVector3 rightEdge = TurnedLike((right[b.OfRight] - right[a.OfRight]).Normalized(), leftEdge);
    return Plane{Middle(Middle(left[a.OfLeft], left[b.OfLeft]), Middle(right[a.OfRight], right[b.OfRight])),
                 (leftEdge + rightEdge).Normalized()};
}

// How wide the gap around the plane's point looks, seen along its normal.
double ProjectedGapWidth(const Outlines& outlines, const Plane& plane) {
    const auto nearest = [&](const Outline& outline) {
        GVector3 best;
        double least = std::numeric_limits<double>::max();
        for (const GPointDouble& p : outline.Points) {
            const GVector3 seen = (p - plane.Point) - plane.Normal * Dot(p - plane.Point, plane.Normal);
            if (seen.SquareLength() < least) least = seen.SquareLength(), best = seen;
        }
        return best;
    };
    return (nearest(outlines[Left]) - nearest(outlines[Right])).Length();
}

// Turns the normal about the axis for as long as the gap looks wider, and gives that width. After a step in vain, half
// of it is tried, and then the other way.
double OptimizeSectionNormal(const Outlines& outlines, const GVector3& axis, Plane& plane) {
    // The first step is a tenth of a degree; the gain is in width, in the unit of the data.
    constexpr double FirstStep = std::numbers::pi / 1800, LeastStep = FirstStep / 100, LeastGain = 1e-6;
    constexpr int MostSteps = 100;  // ends turns that creep on
    double step = FirstStep, widest = 0.0;
    GVector3 tried = plane.Normal;
    for (int i = 0, failures = 0; i < MostSteps && failures < 3; ++i) {
        const double width = ProjectedGapWidth(outlines, {plane.Point, tried});
        if (width > widest) {
            const double gain = width - widest;
            widest = width, plane.Normal = tried, failures = 0;
            if (gain < LeastGain || std::abs(step) < LeastStep) break;
        } else {
            step = ++failures == 1 ? step / 2 : -step;
        }
        Matrix3x3 turn;
        turn.InitRot(axis, step, 0);
        tried = (turn * plane.Normal).Normalized();
    }
    return widest;
}

Plane FindPlaneAcrossJoint(const InputParameter& params, const Panels& panels) {
    const std::array<Plane, 2> tops = FindTops(params, panels);
    const Outlines outlines{FindOutline(params, panels[Left], tops[Left], Left),
                            FindOutline(params, panels[Right], tops[Right], Right)};
    GVector3 up = tops[Left].Normal;
    std::optional<Plane> plane = GapFromBestRectangles(outlines, up);
    if (auto byCorners = GapFromReducedContours(outlines[Left].Corners, outlines[Right].Corners)) {
        if (plane) plane->Point = byCorners->Point;
        const double widthByRectangles = plane ? OptimizeSectionNormal(outlines, up, *plane) : 0.0;
        if (OptimizeSectionNormal(outlines, up, *byCorners) > widthByRectangles) plane = byCorners;
    }
    if (!plane || !plane->Normal.IsValid()) ThrowCannot(params, "find flush & gap section plane");
    return *plane;
}

bool IsRightNearer(const Panels& panels, const GPointDouble& point) {
    std::array<GPointDouble, 2> closest;
    for (int side : {Left, Right})
        if (ClosestPointOf(panels[side].Convert(), point, closest[side]) != 0) return false;
    return (closest[Right] - point).SquareLength() < (closest[Left] - point).SquareLength();
}

}  // namespace

int MF_Contour::FindFlushAndGapSectionPlane(const InputParameter& params, OutputInformation& output, GComp* inputData,
                                            const GPointDouble* masterPoint, GPointDouble& sectionPoint,
                                            GVector3& sectionNormal, PointCloud& masterCloud, PointCloud& gaugeCloud) {
    LogStep(params, "Main method to find flush and gap section plane");
    output.SetCurrentItermediateStep("FindFlushAndGapSectionPlane");
    std::optional<Plane> given;
    if (masterPoint && sectionNormal.nequals(GVector3::NullVector)) given = {*masterPoint, sectionNormal};
    const std::optional<Panels> panels = SplitFlushAndGapInputData(params, inputData, given);
    if (!panels) ThrowCannot(params, "split input object");
    DumpOf(params).Cloud("leftCloud", (*panels)[Left]);
    DumpOf(params).Cloud("rightCloud", (*panels)[Right]);

    if (sectionNormal.equals(GVector3::NullVector)) {
        const Plane plane = FindPlaneAcrossJoint(params, *panels);
        sectionPoint = plane.Point, sectionNormal = plane.Normal;
    } else if (masterPoint) {
        sectionPoint = *masterPoint;
    }
    const int master = masterPoint && IsRightNearer(*panels, *masterPoint) ? Right : Left;
    masterCloud = (*panels)[master], gaugeCloud = (*panels)[1 - master];
    return 0;
}

}  // namespace kyl::Data::Feature
