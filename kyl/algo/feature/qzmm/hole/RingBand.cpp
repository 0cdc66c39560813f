// The sheet around a feature, and its plane. R1 must cover how far the feature may be from its nominal place: else the
// band takes in its edge.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/algo/feature/qzmm/hole/Processing_internal.h"
#include "kyl/algo/feature/qzmm/NormalFilter_internal.h"
#include "kyl/algo/feature/qzmm/Skins_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;

namespace {

template <class Slot>
std::unique_ptr<GFeature> WiderSlot(const GFeature& nominal, double margin) {
    const auto& slot = static_cast<const Slot&>(nominal);
    return std::make_unique<Slot>(slot.Center, slot.Normal, slot.XDir, slot.Length + 2.0 * margin,
                                  slot.Width + 2.0 * margin);
}

// Around the nominal axis, and long enough to pass right through the cloud.
std::unique_ptr<GFeature> Tube(const GFeature& nominal, double radius, const PointCloud& cloud) {
    GPointDouble low, high;
    cloud.Convert().GetRestrictedBBox(low, high, nullptr);
    const double reach = (high - low).Length();
    const double from = Dot(low - nominal.Center, nominal.Normal) - reach;
    const double to = Dot(high - nominal.Center, nominal.Normal) + reach;
    return std::make_unique<FCylinder>(nominal.Center + from * nominal.Normal, nominal.Normal, radius, to - from);
}

}  // namespace

std::unique_ptr<GFeature> Enlarged(const GFeature& nominal, double margin, bool fromNarrowEnd,
                                   const PointCloud& cloud) {
    const auto circle = [&](double radius) {
        return std::make_unique<FCircle>(nominal.Center, nominal.Normal, radius + margin);
    };
    switch (nominal.Type) {
        case GFeatureType::Circle:
            return circle(static_cast<const FCircle&>(nominal).Radius);
        case GFeatureType::RoundSlot:
            return WiderSlot<FRoundSlot>(nominal, margin);
        case GFeatureType::SquareSlot:
            return WiderSlot<FSquareSlot>(nominal, margin);
        case GFeatureType::RegularPolygon: {  // from the circle through its corners
            const auto& polygon = static_cast<const FRegularPolygon&>(nominal);
            return circle(polygon.Size / (2.0 * std::cos(std::numbers::pi / double(polygon.SideCount))));
        }
        case GFeatureType::Sphere:
            return std::make_unique<FSphere>(nominal.Center, static_cast<const FSphere&>(nominal).Radius + margin);
        case GFeatureType::Cylinder:
            return Tube(nominal, static_cast<const FCylinder&>(nominal).Radius + margin, cloud);
        case GFeatureType::Cone: {
            const auto& cone = static_cast<const FCone&>(nominal);
            const auto [narrow, wide] = std::minmax(cone.BaseRadius, cone.TopRadius);
            return Tube(nominal, (fromNarrowEnd ? narrow : wide) + margin, cloud);
        }
        default:
            ThrowUnknownType();
    }
}

namespace {

struct FittedPlane {
    FPlane Plane;
    double Rms = 0.0;
};

std::optional<FittedPlane> FitPlane(const PointCloud& points) {
    FittedPlane fit;
    double largest = 0.0;
    if (points.GetPointCount() < 3 || BestPlaneOf(points.Convert(), fit.Plane.Center, fit.Plane.Normal,
                                                  {.MaxDeviation = &largest, .RmsDeviation = &fit.Rms}) != 0)
        return std::nullopt;
    return fit;
}

PointCloud PointsNear(const FPlane& plane, double distance, const PointCloud& cloud) {
    PointCloud near;
    cloud.Convert().SeparateCloudWithDistanceToPlane(plane, distance, &near.Convert(), nullptr, nullptr);
    return near;
}

struct Layer {
    FPlane Plane;
    std::size_t PointCount = 0;
};

// Of all layers so thick across the plane's normal, the one nearest to the plane that holds at least half as many
// points as the fullest.
Layer FindNearestLayer(const FPlane& plane, double thickness, const PointCloud& cloud) {
    std::vector<double> heights;
    for (const GPointDouble& p : cloud) heights.push_back(Dot(p - plane.Center, plane.Normal));
    std::ranges::sort(heights);
    std::vector<std::size_t> counts;  // for the layer that begins at each height
    for (std::size_t first = 0, end = 0; first < heights.size(); ++first) {
        while (end < heights.size() && heights[end] <= heights[first] + thickness) ++end;
        counts.push_back(end - first);
    }
    const std::size_t fullest = std::ranges::max(counts);
    double nearest = std::numeric_limits<double>::max(), sum = 0.0;  // of the heights in the layer
    for (std::size_t first = 0, end = 0; first < heights.size(); ++first) {
        while (end < first + counts[first]) sum += heights[end++];
        const double mean = sum / double(counts[first]);
        if (2 * counts[first] >= fullest && std::abs(mean) < std::abs(nearest)) nearest = mean;
        sum -= heights[first];
    }
    return {FPlane(plane.Center + nearest * plane.Normal, plane.Normal), fullest};
}

// The band has no ends, so on a solid part it also takes in the walls beside the face, and what lies behind it. When
// it is too rough for a sheet, only the layer nearest to the nominal plane is kept. That is found across the nominal
// normal, or across the band's own if more points lie level that way, and then grows to all points that fit its plane.
PointCloud WithoutWallsAndFarFaces(const PointCloud& all, const FPlane& nominal) {
    constexpr double RoughestSheet = 0.015;  // the deviation from its plane; both are shares of the band's width
    constexpr double FirstThickness = 0.02;  // less than that of the metal
    constexpr double Outlier = 3.0;          // deviations
    constexpr int MostRounds = 50;           // ends fits that creep on

    // A thin sheet isn't rough, even with both its skins. Which side the hole was drawn on isn't told by its normal.
    const std::vector<Skin> skins = FindSkins(all, nominal);
    const PointCloud band =
        std::ranges::min_element(skins, {}, [](const Skin& s) { return std::abs(s.Height); })->Points;

    double width = 0.0;
    for (const GPointDouble& p : band)
        width = std::max(width, 2.0 * PartAcross(p - nominal.Center, nominal.Normal).Length());
    std::optional<FittedPlane> fit = FitPlane(band);
    if (!fit || fit->Rms <= RoughestSheet * width) return band;

    const double thickness = FirstThickness * width;
    const Layer level = FindNearestLayer(nominal, thickness, band),
                fitted = FindNearestLayer(FPlane(nominal.Center, fit->Plane.Normal), thickness, band);
    PointCloud kept = PointsNear((fitted.PointCount > level.PointCount ? fitted : level).Plane, thickness / 2.0, band);
    for (int round = 0; round < MostRounds; ++round) {
        fit = FitPlane(kept);
        if (!fit) return band;
        const PointCloud next = PointsNear(fit->Plane, std::max(Outlier * fit->Rms, 1e-4 * width), band);
        const bool isSettled = next.GetPointCount() == kept.GetPointCount();
        kept = next;
        if (isSettled) break;
    }
    return kept;
}

}  // namespace

std::unique_ptr<GFeature> Processing::ComputeRingBandFeature(InputParameterId radius, const std::string& name) const {
    const bool isTopOfStud = radius == QZ_COMPUTATION_STRATEGY__R1 && !Options.ComputeBestPlaneOnRingBand;
    auto shape = Enlarged(*NominalFeature, Parameters.GetDoubleValue(radius), isTopOfStud, InputCloud);
    DumpOf(Parameters).Feature(name, *shape);
    return shape;
}

Processing& Processing::ComputeSmallerRingBandFeature() {
    SmallerRingBandFeature = ComputeRingBandFeature(QZ_COMPUTATION_STRATEGY__R1, "smaller_ring_band_feature");
    return *this;
}

Processing& Processing::ComputeBiggerRingBandFeature() {
    BiggerRingBandFeature = ComputeRingBandFeature(QZ_COMPUTATION_STRATEGY__R2, "bigger_ring_band_feature");
    return *this;
}

Processing& Processing::ExtractRingBandPoints() {
    if (!Options.ComputeBestPlaneOnRingBand) {
        LogStep(Parameters, ExtractingOnTop);
        RingBandPoints = Steps::ExtractSubCloudInShapeAndSurrounding(Parameters, InputCloud, *SmallerRingBandFeature,
                                                                     *BiggerRingBandFeature, true, &InsidePoints);
        return *this;
    }
    RingBandPoints = Steps::ExtractSubCloudBetweenTwoShapes(Parameters, InputCloud, *SmallerRingBandFeature,
                                                            *BiggerRingBandFeature, true, &InsidePoints);
    if (Options.UseNormalFilteringIfPossible && HasNormals(RingBandPoints)) {
        const double degrees =
            AngleOrRightAngle(Parameters, QZ_COMPUTATION_STRATEGY__ANGLE_IN_DEGREES_TO_FILTER_RING_BAND_NORMALS);
        FilterCloudByNominalNormal(Parameters, RingBandPoints, *NominalFeature, degrees, "the ring band",
                                   "RingBandPoints_after_filtering");
    }
    RingBandPoints = WithoutWallsAndFarFaces(
        RingBandPoints, FPlane(NominalFeature->Center, NominalPlaneNormal.value_or(NominalFeature->Normal)));
    return *this;
}

Processing& Processing::CheckRingBandDensity() {
    LogStep(Parameters, "check ring band point cloud density");
    Steps::CheckDensityWithKdTree(Parameters, Output, RingBandPoints, true);
    return *this;
}

Processing& Processing::ComputeRingBandPlaneAndFilterInsidePoints() {
    RingBandPlane =
        *std::unique_ptr<FPlane>(Steps::ComputeBestPlane(Parameters, Output, RingBandPoints, NominalFeature->Normal));
    if (!NominalFeature->IsPlanar() || !Options.UseNormalFilteringIfPossible) return *this;

    // What the scanner saw through the hole isn't part of it.
    DumpOf(Parameters).Cloud("New_InsideRingBandPoints_before_filtering", InsidePoints);
    double reach = Parameters.GetDoubleValue(QZ_COMPUTATION_STRATEGY__R2);
    if (Parameters.IsParameterDefined(QZ_COMPUTATION_STRATEGY__H2)) {
        const double depth = Parameters.GetDoubleValue(QZ_COMPUTATION_STRATEGY__H2);
        if (depth != std::numeric_limits<double>::max()) reach = std::max(reach, depth);
    }
    PointCloud near;
    InsidePoints.Convert().SeparateCloudWithDistanceToPlane(RingBandPlane, reach, &near.Convert(), nullptr, nullptr);
    InsidePoints = near;
    DumpOf(Parameters).Cloud("New_InsideRingBandPoints_after_filtering", InsidePoints);
    LogDetail(Parameters, "nb points in the filtered inside ring band: {}", InsidePoints.GetPointCount());
    if (InsidePoints.IsEmpty())
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_POINTS, "no points found in the filtered cloud");
    return *this;
}

}  // namespace kyl::Data::Feature::QZMM
