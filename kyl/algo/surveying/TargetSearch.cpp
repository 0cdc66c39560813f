// Round windows are laid all over the plane around the picked point, small enough that one of them sees the middle of
// the target and nothing of its rim. A cross found in a window is fitted to the edges of the whole target, and must
// explain nearly all of them, along both lines and without a gap. The one that leaves least unexplained wins.
#include <map>
#include <vector>

#include "kyl/algo/surveying/TargetCross.h"
#include "kyl/algo/surveying/TargetIntensity.h"
#include "kyl/algo/surveying/TargetIntensity_internal.h"
#include "kyl/algo/surveying/TargetPlane.h"
#include "kyl/algo/surveying/TargetSearch_internal.h"
#include "kyl/foundation/Dump.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/selection/shape/SelPrcCyl.h"

namespace kyl::Algo::Surveying::Details {
namespace {

using Target = ExtractTargetCenter::Output;

constexpr unsigned NeighborCount = 10;  // among which a point finds its partner across an edge
constexpr int WindowsPerSide = 11;      // an odd number, so that one lies in the middle
constexpr std::size_t LeastWindowPoints = 15, LeastEdgePoints = 5;  // for a cross to be looked for
constexpr double MaxOffShare = 0.1;                                 // of a window's edge points, off both lines

// In diameters of the target. Only its inner four fifths are judged, which keeps the rim out.
constexpr double WindowStep = 1.0 / 3.0, WindowRadius = 0.9 * WindowStep, CrossTolerance = 1.0 / 30.0;
constexpr double Inner = 0.8;  // of the diameter: its rim isn't looked at
// In diameters, too.
constexpr double FitBand = 0.3 * Inner, OffDistance = 0.05 * Inner, LeastExtent = 0.8 * Inner, WidestGap = Inner / 3.0;

// The nearest one first: of equally clear targets, the first one is taken.
std::vector<GVector3> MakeCandidateOffsets(double step, int count) {
    std::vector<GVector3> offsets;
    for (int i = -(count / 2); i <= count / 2; ++i)
        for (int j = -(count / 2); j <= count / 2; ++j) offsets.emplace_back(i * step, j * step, 0.0);
    std::ranges::stable_sort(offsets, {}, &GVector3::SquareLength);
    return offsets;
}

bool IsAcrossThreshold(float a, float b, double threshold) {
    return std::max(a, b) < Data::Primitive::ColorValue::NoValue && (a - threshold) * (b - threshold) < 0.0;
}

Target TargetOf(const CrossFrame& cross, double diameter) {
    const auto line = [&](const GVector3& direction) {
        return Multiline{cross.Centre() - direction * (diameter / 2.0), cross.Centre() + direction * (diameter / 2.0)};
    };
    return {cross.Centre(), line(cross.First()), line(cross.Second())};
}

void DumpLines(const char* name, const CrossFrame& cross, double diameter, const Matrix3x4& matrix = {}) {
    if (!DebugTool::Dump().IsActivated()) return;
    Target target = TargetOf(cross, diameter);
    Transform(target, matrix);
    const Multiline lines[] = {target.FirstLine, target.SecondLine};
    DebugTool::Dump().ListOfMultilines(name, Collection::Span<const Multiline>(lines, 2));
}

bool CoversLine(std::vector<double> places, double diameter) {
    std::ranges::sort(places);
    const auto isGap = [&](double a, double b) { return b - a > WidestGap * diameter; };
    return !places.empty() && places.back() - places.front() >= LeastExtent * diameter &&
           std::ranges::adjacent_find(places, isGap) == places.end();
}

// The less the better; nothing when the edges aren't those of a target.
std::optional<double> Score(const PointCloud& edges, const CrossFrame& cross, double diameter, double tolerance) {
    std::vector<double> us, vs;
    double offCount = 0.0, squares = 0.0;
    for (const GPointDouble& p : edges) {
        us.push_back(cross.U(p));
        vs.push_back(cross.V(p));
        const double distance = cross.DistanceToLines(p);
        offCount += distance > OffDistance * diameter;
        if (distance > tolerance) squares += distance * distance;
    }
    const double count = double(us.size());
    if (offCount > MaxOffShare * count || !CoversLine(us, diameter) || !CoversLine(vs, diameter)) return std::nullopt;
    return squares / count;
}

struct Candidate {
    double Score;
    CrossFrame Cross;  // in the frame of its window
    Matrix3x4 ToPlane;
};

std::optional<Candidate> TryWindow(const PointCloud& plane, const GPointDouble& middle, double diameter,
                                   double tolerance, int typeId) {
    PointCloud window;
    Partition::Selection::SelPrcCyl cylinder(middle, middle + GVector3::ZDir, 0.0, WindowRadius * diameter, true);
    plane.Convert().ApplySelectionProcedure(cylinder, &window.Convert(), nullptr, nullptr,
                                            GCloud::AutoCompactOption::None);
    if (window.GetPointCount() < LeastWindowPoints) return std::nullopt;

    const float threshold = FindThreshold(window.Convert(), typeId);
    PointCloud edges = ComputeEdgeCenterCloud(window, threshold, typeId);
    if (edges.GetPointCount() < LeastEdgePoints) return std::nullopt;
    const Matrix3x4 toWindow = ComputeTransformationMatrixFromWorldToPlane(window), toPlane = toWindow.Inverse();
    edges.Transform(toWindow);
    DebugTool::Dump().Cloud("ExtractTargetCenter_PlanarCloud_edgeCenterCloud", edges);

    const auto rough = FindCross(edges, CrossTolerance * diameter);
    if (!rough) return std::nullopt;
    DumpLines("ExtractTargetCenter_PlanarCloud_CrossLinesBeforeOptim", {rough->first, rough->second}, diameter);

    PointCloud whole(plane.Convert().GetClone());
    GPointDouble average;
    plane.Convert().GetPointAvr(toPlane * rough->first, Inner / 2.0 * diameter, average, &whole.Convert());
    PointCloud allEdges = ComputeEdgeCenterCloud(whole, threshold, typeId);
    allEdges.Transform(toWindow);
    DebugTool::Dump().Cloud("ExtractTargetCenter_PlanarCloud_fullTargetEdgeCenterCloud", allEdges);

    const auto [centre, angle] = OptimizeCross(allEdges, rough->first, rough->second, FitBand * diameter);
    const CrossFrame cross(centre, angle);
    DumpLines("ExtractTargetCenter_PlanarCloud_CrossLines", cross, diameter);
    const std::optional<double> score = Score(allEdges, cross, diameter, tolerance);
    if (!score) return std::nullopt;
    return Candidate{*score, cross, toPlane};
}

}  // namespace

void Transform(Target& target, const Matrix3x4& matrix) {
    target.Center = matrix * target.Center;
    target.FirstLine.Transform(matrix);
    target.SecondLine.Transform(matrix);
}

PointCloud ComputeEdgeCenterCloud(const PointCloud& cloud, double threshold, int typeId) {
    using namespace Partition::Octree3D;
    std::vector<GPointDouble> points;
    std::vector<float> values;
    ForEachValue(cloud.Convert(), typeId, [&](const GPointDouble& p, float value) {
        points.push_back(p);
        values.push_back(value);
    });

    // A point offers itself to the nearest one across the edge, which keeps the nearest of those that do. So two that
    // are each other's nearest count twice.
    const KDTree tree(points);
    KNNResultSet near(NeighborCount);
    std::map<std::size_t, std::pair<double, std::size_t>> partners;
    for (std::size_t i = 0; i < points.size(); ++i) {
        tree.KnnSearch(points[i], near, false);
        const auto across = std::ranges::find_if(near.GetResults(), [&](const KNNResult& n) {
            return IsAcrossThreshold(values[i], values[n.Index], threshold);
        });
        if (across == near.GetResults().end()) continue;
        const std::pair offer(across->SquareDistance, i);
        auto& kept = partners.try_emplace(across->Index, offer).first->second;
        kept = std::min(kept, offer);
    }

    PointCloud edges;
    for (const auto& [j, partner] : partners) edges.AddPoint((points[j] + points[partner.second]) / 2.0);
    return edges;
}

std::optional<Target> FindTargetCenterInPlanarCloud(double diameter, double tolerance, const GPointDouble& picked,
                                                    int typeId, const PointCloud& plane) {
    std::optional<Candidate> best;
    for (const GVector3& offset : MakeCandidateOffsets(WindowStep * diameter, WindowsPerSide)) {
        const std::optional<Candidate> candidate = TryWindow(plane, picked + offset, diameter, tolerance, typeId);
        if (candidate && (!best || candidate->Score < best->Score)) best = candidate;
    }
    if (!best) return std::nullopt;

    Target target = TargetOf(best->Cross, diameter);
    Transform(target, best->ToPlane);
    DumpLines("ExtractTargetCenter_PlanarCloud_OptimizedLines", best->Cross, diameter, best->ToPlane);
    DumpLines("ExtractTargetCenter_Lines", best->Cross, diameter, best->ToPlane);
    DebugTool::Dump().Point("ExtractTargetCenter_Center", target.Center);
    return target;
}

}  // namespace kyl::Algo::Surveying::Details
