// The outline is a cloud of nominal points. A measured point is matched with the nearest of those that lie around its
// line of sight to their centroid, and its distance is taken in the feature's plane. This is done twice: against the
// outline as it is given, to choose clusters, and against the outline fitted onto these, to choose points.
#include "kyl/algo/experimental/BoundaryCloudFeatureFilter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <numbers>

#include "kyl/algo/approximation/AlignOnFirst_internal.h"
#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/algo/segmentation/cloud/CloudExplode.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/data/feature/DiscretizeToMultiline.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/point/SelPrcRayPnt.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Experimental::Filter {

using namespace Data::Feature;
using Approximation::MatrixFit;
using ExitCode = BoundaryCloudFeatureFilter::ExitCode;
using Input = BoundaryCloudFeatureFilter::Input;

namespace {

constexpr double Unmatched = std::numeric_limits<double>::max();  // as a distance
constexpr double ReachInHalfSizes = 0.3;                          // of a match
constexpr double NearInReaches = 0.2;                             // of a cluster that stays
constexpr double GapInPointDistances = 4.0;                       // between two clusters
constexpr double MostDroppedShare = 0.75;                         // whatever share the caller asks for
constexpr std::size_t LeastInputCount = 6, LeastKeptCount = 10;   // points, for a fit
// Of an outline, whatever point distance is given. The fit takes fewer for no curve.
constexpr double LeastOutlinePoints = 400, MostOutlinePoints = 100'000;

// The feature as a flat outline, and how far a match may reach along its axes.
struct Outline {
    std::unique_ptr<GFeature> Feature;  // null for a type that isn't supported
    double ReachX = ReachInHalfSizes, ReachY = ReachInHalfSizes;

    double GetReach() const { return std::min(ReachX, ReachY); }
};

Outline OutlineOf(const GFeature& feature) {
    const auto copy = [&](double halfX, double halfY) {
        return Outline{std::unique_ptr<GFeature>(static_cast<GFeature*>(feature.GetCopy())),
                       ReachInHalfSizes * std::abs(halfX), ReachInHalfSizes * std::abs(halfY)};
    };
    switch (feature.Type) {
        case GFeatureType::Circle:
        case GFeatureType::Line:
        case GFeatureType::RegularPolygon:
            return copy(feature.GetFirstDimension(), feature.GetFirstDimension());
        case GFeatureType::RoundSlot:
        case GFeatureType::SquareSlot:
            return copy(feature.GetSecondDimension(), feature.GetFirstDimension());
        case GFeatureType::Sphere:
            return {
                std::make_unique<FCircle>(feature.Center, feature.Normal, static_cast<const FSphere&>(feature).Radius)};
        case GFeatureType::Cylinder:
            return {std::make_unique<FCircle>(feature.Center, feature.Normal,
                                              static_cast<const FCylinder&>(feature).Radius)};
        default:
            return {};
    }
}

bool HasFrame(const GFeature& feature) {
    return std::min({feature.XDir.SquareLength(), feature.YDir.SquareLength(), feature.Normal.SquareLength()}) >= 1e-12;
}

bool HasExtent(const Outline& outline) {
    GPointDouble low, high;
    outline.Feature->GetBoundingBox(low, high);
    return (high - low).Length() >= 1e-12 && outline.GetReach() >= ReachInHalfSizes * 1e-12;
}

// The outline, by points about as dense as the measured ones.
PointCloud MakeNominalCloud(const GFeature& feature, double pointDistance) {
    Multiline line;
    if (feature.Type == GFeatureType::RegularPolygon) {
        const auto& polygon = static_cast<const FRegularPolygon&>(feature);
        const double acrossCorners = polygon.Size / std::cos(std::numbers::pi / double(polygon.SideCount));
        const double count =
            std::clamp(std::abs(acrossCorners) * 3.14 / pointDistance, LeastOutlinePoints, MostOutlinePoints);
        using Discretize = Algo::Feature::DiscretizeToMultiline;
        line = Discretize::Compute({.Feature = &polygon, .NumberOfPoints = std::uint32_t(count)}).Output;
    } else {
        const double length = feature.GetPerimeter();
        double step = std::clamp(pointDistance, length / MostOutlinePoints, length / LeastOutlinePoints);
        DrawFeature(feature, {.Line = &line, .Step = &step});
    }
    PointCloud nominal;
    for (const GPointDouble& p : std::as_const(line)) nominal.AddPoint(p);
    nominal.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    return nominal;
}

// For each point of the cloud.
std::vector<double> ComputeDistanceToNominal(const PointCloud& cloud, const PointCloud& nominal,
                                             const Outline& outline) {
    using Ray = Partition::Selection::SelPrcRayPnt;
    constexpr double AnyScanningDirection = 2.0;  // as the limit of a cosine
    const GFeature& frame = *outline.Feature;
    const GPointDouble centroid = nominal.ComputeCentroid();
    std::vector<double> distances(cloud.GetPointCount(), Unmatched);
    const auto match = [&](std::size_t i, const GPointDouble& p) {
        GPointDouble hit;
        if (nominal.Convert().GetProjPoint(p, (centroid - p).Normalized(), outline.GetReach(), hit,
                                           Ray::BothWays | Ray::FromOrigin, AnyScanningDirection,
                                           nullptr) != GCloud::QueryResult::Found)
            return;
        const double x = Dot(p - hit, frame.XDir), y = Dot(p - hit, frame.YDir), z = Dot(p - hit, frame.Normal);
        if (std::abs(x) < outline.ReachX && std::abs(y) < outline.ReachY && std::abs(z) < outline.GetReach())
            distances[i] = std::hypot(x, y);
    };
    ParallelForEachPoint(cloud.Convert(), nullptr, match, Data::Cloud::Component::Coordinate());
    return distances;
}

struct Clusters {
    PointCloud Near, Far;
};

// Far stays empty unless it is asked for. None when memory has run out.
std::optional<Clusters> SplitIntoClusters(const Input& iParam, const PointCloud& nominal, const Outline& outline) {
    const auto [parts, code] =
        Segmentation::CloudExplode::Compute({.Cloud = iParam.Cloud,
                                             .Distance = GapInPointDistances * iParam.MeanPointDistance,
                                             .SmallPartSize = 1,
                                             .FillRejectedCloud = iParam.OutputFarPoints});
    if (code == Segmentation::CloudExplode::ExitCode::Interrupted) return std::nullopt;

    std::vector<std::pair<double, std::size_t>> byDistance;
    for (const PointCloud& cluster : parts.Clouds)
        byDistance.emplace_back(std::ranges::min(ComputeDistanceToNominal(cluster, nominal, outline)),
                                byDistance.size());
    std::ranges::sort(byDistance);

    Clusters clusters;
    for (const auto& [distance, index] : byDistance) {
        if (distance <= NearInReaches * outline.GetReach()) {
            clusters.Near.AddCloud(parts.Clouds[index]);
        } else if (iParam.OutputFarPoints) {
            clusters.Far.AddCloud(parts.Clouds[index]);
        }
    }
    clusters.Far.AddCloud(parts.RejectedCloud);
    return clusters;
}

// The nominal outline where it fits the points best, by closest points from its own place. There, if that fails.
// Each point seeks the outline: the other way round, strays make a surface of the points, on which any place would do.
PointCloud AlignNominalOnCloud(const PointCloud& nominal, const PointCloud& measured, const Outline& outline) {
    Matrix3x4 ofNominal, ofMeasured;
    GCloud nominalCopy(nominal.Convert()), measuredCopy(measured.Convert());
    MatrixFit::ComponentTable components;
    components.Add(&nominalCopy);
    components.Add(&measuredCopy);
    MatrixFit::MatrixTable placements;
    placements.Add(&ofNominal);
    placements.Add(&ofMeasured);
    const int result = Approximation::AlignOnFirst(components, placements, {.MaximumDistance = outline.GetReach()});
    if (result != MatrixFit::BestFitResult::Done) return nominal;

    PointCloud fitted;
    const Matrix3x4 back = ofMeasured.Inverse();
    for (const GPointDouble& p : nominal) fitted.AddPoint(back * p);
    fitted.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    return fitted;
}

std::vector<double> ComputeDistanceToFittedNominal(const PointCloud& cloud, const PointCloud& nominal,
                                                   const Outline& outline) {
    const GFeature& plane = *outline.Feature;
    PointCloud flat;
    const bool isFlat = plane.Type != GFeatureType::Line &&  // its plane stands across it
                        cloud.Convert().ProjectOnPlane(plane.Center, plane.Normal, flat.Convert(), nullptr) == 0;
    return ComputeDistanceToNominal(cloud, AlignNominalOnCloud(nominal, isFlat ? flat : cloud, outline), outline);
}

void SuppressWorstPoints(const PointCloud& cloud, const std::vector<double>& distances, const Input& iParam,
                         PointCloud& kept, PointCloud& dropped) {
    std::vector<std::pair<double, GPointDouble>> worstFirst;
    for (const GPointDouble& p : cloud) worstFirst.emplace_back(distances[worstFirst.size()], p);
    std::ranges::stable_sort(worstFirst, std::greater(), [](const auto& match) { return match.first; });

    const auto most = std::size_t(double(worstFirst.size()) * std::min(iParam.WorstPointsRatio, MostDroppedShare));
    const double limit = worstFirst.back().first + iParam.Tolerance;
    for (std::size_t i = 0; i < worstFirst.size(); ++i) {
        const auto& [distance, p] = worstFirst[i];
        (i < most && distance >= limit ? dropped : kept).AddPoint(p);
    }
}

Result<BoundaryCloudFeatureFilter::Output, ExitCode> Run(const Input& iParam) {
    if (iParam.Cloud->GetPointCount() < LeastInputCount) return {{}, ExitCode::NotEnoughPoints};
    if (!(iParam.MeanPointDistance > 0.0)) return {{}, ExitCode::InvalidMeanPointDistance};
    if (!(iParam.WorstPointsRatio >= 0.0 && iParam.WorstPointsRatio <= 1.0))
        return {{}, ExitCode::InvalidWorstPointsRatio};
    if (!HasFrame(*iParam.Feature)) return {{}, ExitCode::DegenerateFeature};
    const Outline outline = OutlineOf(*iParam.Feature);
    if (!outline.Feature) return {{}, ExitCode::UnsupportedFeature};
    if (!HasExtent(outline)) return {{}, ExitCode::DegenerateFeature};

    const PointCloud nominal = MakeNominalCloud(*outline.Feature, iParam.MeanPointDistance);
    const std::optional<Clusters> clusters = SplitIntoClusters(iParam, nominal, outline);
    if (!clusters) return {{}, ExitCode::ExceptionOccurred};
    const auto& [near, far] = *clusters;
    if (near.GetPointCount() < LeastKeptCount) return {{}, ExitCode::NoPointsNearFeature};

    BoundaryCloudFeatureFilter::Output output;
    PointCloud noisy;
    SuppressWorstPoints(near, ComputeDistanceToFittedNominal(near, nominal, outline), iParam, output.Cloud, noisy);
    if (iParam.OutputFarPoints) output.FarPoints = far;
    if (iParam.OutputNoisyPoints) output.NoisyPoints = noisy;
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<BoundaryCloudFeatureFilter::Output, ExitCode> BoundaryCloudFeatureFilter::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::ExceptionOccurred, Run, iParam);
}

}  // namespace kyl::Algo::Experimental::Filter
