// A ball of a few radii around a point of the wall cuts out a piece of the tube, which spreads most along the axis. A
// thin slice across that direction is a ring, and a circle fitted to it gives a point of the axis. Samples all over
// the cloud give such centres, which are chained. Most samples are turned down at once, as centres lie near them.
//
// A short tube fits into a few balls, and may spread most across its axis. But all its normals stand square on that: so
// it is cut into slices from end to end.
#include "kyl/algo/surveying/axis/HelpLine.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "kyl/algo/extraction/CloudExtractChainMultiline.h"
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/BestLineFromCloud.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/line/ExtractMultilineClosestVertex.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Surveying::NeutralAxis {
namespace {

using ExitCode = HelpLine::ExitCode;

constexpr unsigned MaxPoints = 1'000'000;      // to which a cloud is thinned out
constexpr std::uint64_t MaxCentersInBall = 4;  // with more, the place is known well enough
constexpr std::size_t ReplanningSample = 20;   // after so many, the number of samples is chosen anew
constexpr double LeastAlignment = 0.8;         // a cosine, between the line and the axis of a circle

constexpr double ShortTube = 8.0;        // in radii
constexpr int RingCount = 10;            // of a short tube
constexpr unsigned MaxNormals = 20'000;  // to which a cloud is thinned out

struct Circle {
    GPointDouble Centre;
    GVector3 Axis;
    double Radius = 0.0;
    std::size_t BallCount = 0;  // of the points that gave the axis
};

struct Circles {
    std::vector<Circle> All;
    PointCloud Centres;  // of the last ones of these
    double RadiusSum = 0.0;

    double MeanRadius() const { return RadiusSum / double(All.size()); }
    void Add(const Circle& circle) {
        All.push_back(circle);
        Centres.AddPoint(circle.Centre);
        RadiusSum += circle.Radius;
    }
};

GCloud WorkingCloud(const ScannedGeometry& geometry) {
    GCloud cloud;
    if (const Mesh* const mesh = std::get_if<Mesh>(&geometry))
        AddSamples(mesh->Convert(), 0.0, cloud);
    else
        cloud = std::get<PointCloud>(geometry).Convert();
    if (cloud.GetNumber() > MaxPoints) {
        cloud.Reduce(MaxPoints, nullptr);
        cloud.Compact(true);  // each selection costs a bit for every stored point
    }
    cloud.OptimStructEnable(GCloud::WaitMode::Wait, nullptr, nullptr);
    return cloud;
}

// A third of the structure. A stray far away mustn't count: the ball would hold all of it, and never shrink.
double FirstBallRadius(const GCloud& cloud) {
    GPointDouble lower, upper;
    if (cloud.GetRestrictedBBox(lower, upper, nullptr) != 0)
        lower = cloud.GetLowerPoint(), upper = cloud.GetUpperPoint();
    const GVector3 extent = upper - lower;
    return std::max({extent.x, extent.y, extent.z}) / 3.0;
}

// The radius is the imposed one, or about the expected one.
std::optional<Circle> FitRing(const GCloud& cloud, const GPointDouble& place, const GVector3& axis,
                              double halfThickness, double radius, bool isImposed) {
    GCloud slice;
    SplitByShape(cloud, Data::Feature::FPlane(place, axis), {.Margin = halfThickness, .Inside = &slice});
    Circle circle{{}, axis, radius, cloud.GetNumber()};
    const unsigned kept = GCloud::CircleFit::KeepNormal | (isImposed ? unsigned(GCloud::CircleFit::KeepRadius) : 0u);
    const int fit = BestCircleOf(slice, circle.Centre, circle.Axis, circle.Radius, {.Flags = kept});
    return fit == GCloud::FitResult::Done && circle.Radius > 0.0 ? std::optional(circle) : std::nullopt;
}

std::optional<Circle> FitLocalCircle(const GCloud& cloud, const GCloud& centers, const GPointDouble& sample,
                                     double ballRadius, bool isImposed) {
    if (!std::isfinite(sample.x + sample.y + sample.z + ballRadius)) return std::nullopt;
    GPointDouble near;
    if (centers.GetPointAvr(sample, ballRadius, near, nullptr) > MaxCentersInBall) return std::nullopt;

    GCloud ball;
    SplitByShape(cloud, Data::Feature::FSphere(sample, ballRadius), {.Inside = &ball});
    GPointDouble centroid;
    if (ball.GetCentroid(centroid) != 0) return std::nullopt;
    const double halfThickness = ballRadius / 10.0;
    if (centers.GetNumber() > 0 && centers.IsPointCloseTo(halfThickness, centroid)) return std::nullopt;
    Matrix3x3 axes;
    if (ball.GetInertiaOrientation(axes, &centroid, nullptr, nullptr) != 0) return std::nullopt;

    const std::optional<Circle> circle =
        FitRing(ball, centroid, axes.Row(0).Normalized(), halfThickness, ballRadius / 4.0, isImposed);
    return circle && circle->Radius < ballRadius ? circle : std::nullopt;  // else it is only an arc of the wall
}

// The cloud has at least two points. Without a diameter, the ball follows the radii found so far.
Circles FindCircles(const GCloud& cloud, double ballRadius, bool isImposed, const HelpLine::Input& iParam) {
    const std::size_t count = cloud.GetNumber(), leastSamples = iParam.HighPrecision ? 1000 : 500;
    std::size_t samples = std::min(iParam.HighPrecision ? std::max(count / 100, leastSamples) : leastSamples, count);
    std::size_t ballCounts = 0;
    General::ThermProgress progress(iParam.ProgressBar, double(samples));

    Circles found;
    for (std::size_t i = 0; i < samples; ++i) {
        progress.Progress(1, ProgressMode::Increment);
        // Up to the last point, which in a cloud in order lies at the far end.
        const GPointDouble sample = cloud.GetPoint(i * (count - 1) / (samples - 1));
        const std::optional<Circle> circle =
            FitLocalCircle(cloud, found.Centres.Convert(), sample, ballRadius, isImposed);
        if (!circle) continue;

        found.Add(*circle);
        ballCounts += circle->BallCount;
        if (!isImposed) {
            ballRadius = 3.0 * found.MeanRadius();
            if (i <= 1) found.Centres = PointCloud();  // they come from a ball of any size
        }
        // Small balls mean a long structure: it gets four samples for each ball that it could fill.
        if (const std::size_t halfBall = ballCounts / (2 * ReplanningSample); i == ReplanningSample && halfBall > 0) {
            samples = std::max(2 * (count / halfBall), leastSamples);
            progress.RecalculateRatio(double(samples - i));
        }
    }
    // As the cloud has rounded them, they are found again among the vertices of the line.
    const std::size_t centerCount = found.Centres.GetPointCount();
    for (std::size_t k = 0; k < centerCount; ++k)
        found.All[found.All.size() - centerCount + k].Centre = found.Centres.GetPoint(k);
    return found;
}

// The direction on which the normals stand square. Null when there is none, as for an elbow or a ball, or when they
// leave several, as for a wall.
GVector3 AxisByNormals(const GCloud& cloud) {
    GCloud thinned;
    if (cloud.Reduce(MaxNormals, thinned, nullptr) != 0) thinned = cloud;
    EstimateNormals(thinned);
    CovarianceAccumulator sums;
    for (const GVector3& normal : thinned.BuildNormalTable()) sums.AddOffset(normal, 1.0);
    const Matrix3x3 moments = SymmetricMatrixOf(sums.SecondMoments);
    const std::array<double, 3> shares = ComputeSymmetricEigenValues(moments);
    if (!(shares[1] > 0.1 * shares[0] && shares[2] < 0.25 * shares[1])) return {};
    return ComputeSymmetricEigenVectors(moments, shares).Transpose().Row(2);
}

// Of a short straight tube, from end to end; none for other shapes. The radius is 0 unless it is imposed.
Circles FindRings(const GCloud& cloud, double radius) {
    const GVector3 axis = AxisByNormals(cloud);
    GPointDouble centroid;
    if (!axis.IsValid() || cloud.GetCentroid(centroid) != 0) return {};
    std::vector<double> places;
    double distances = 0.0;
    for (const GPointDouble& p : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::Coordinate())) {
        const GVector3 offset = p - centroid;
        places.push_back(Dot(offset, axis));
        distances += (offset - axis * places.back()).Length();
    }
    const double meanDistance = distances / double(places.size());
    std::ranges::sort(places);
    const std::size_t strays = places.size() / 200;
    const double start = places[strays], length = places[places.size() - 1 - strays] - start, step = length / RingCount;
    if (!(length < ShortTube * meanDistance)) return {};

    Circles found;
    for (int i = 0; i < RingCount; ++i) {
        const std::optional<Circle> ring = FitRing(cloud, centroid + axis * (start + (i + 0.5) * step), axis,
                                                   step / 2.0, radius > 0.0 ? radius : meanDistance, radius > 0.0);
        if (ring && ring->Radius < 2.0 * meanDistance) found.Add(*ring);
    }
    return found;
}

// Those whose radius lies within two standard deviations of the mean, both taken without the worst tenth.
std::vector<Circle> OfUsualRadius(std::vector<Circle> circles) {
    PointCloud radii;
    for (std::size_t k = 0; k < circles.size(); ++k) radii.AddPoint({double(k), circles[k].Radius, 0.0});
    const auto [level, code] =
        Approximation::BestLineFromCloud::Compute({.Cloud = &radii,
                                                   .ComputeDeviations = true,
                                                   .Direction = {0.1, 0.0, 0.0},
                                                   .NumberOfPointsToRemove = std::uint32_t(circles.size() / 10)});
    const double usual = level.Line.Center.y, tolerance = 2.0 * level.RMSDistance;
    std::erase_if(circles, [&](const Circle& c) { return std::abs(float(c.Radius) - usual) > tolerance; });
    return circles;
}

// Removes the centres at which the line leaves the axis of their circle on both sides.
void PruneCorners(Multiline& line, const std::vector<Circle>& circles) {
    for (const Circle& circle : circles) {
        const auto nearest = Extraction::ExtractMultilineClosestVertex::Compute({line, circle.Centre}).Output;
        if (nearest.SquaredDistance > Math::Utility::s_AbsoluteAccuracySquare) continue;
        const unsigned j = nearest.VertexIndex;
        const auto strays = [&](unsigned next) {
            return std::abs(Dot((line[next] - line[j]).Normalized(), circle.Axis)) < LeastAlignment;
        };
        if (j > 0 && j + 1 < line.GetPointCount() && strays(j - 1) && strays(j + 1)) line.RemoveAt(j);
    }
}

bool Smooth(Multiline& line, double maxDeviation) {
    using Laplacian = Polish::SmoothMultilineByLaplacian;
    using Resample = Deformation::ResampleMultilineByNumberOfPoints;
    Laplacian::InOut smoothed{line};
    Resample::InOut resampled{line};
    return Laplacian::Compute({1.0, 2, Laplacian::Type::FirstOrder, maxDeviation}, smoothed) ==
               Laplacian::ExitCode::Success &&
           Resample::Compute({3 * line.GetPointCount()}, resampled) == Resample::ExitCode::Success &&
           Laplacian::Compute({1.0, 10, Laplacian::Type::SecondOrder, maxDeviation}, smoothed) ==
               Laplacian::ExitCode::Success;
}

Result<HelpLine::Output, ExitCode> Run(const HelpLine::Input& iParam, double& diameter) {
    if (IsEmpty(iParam.Geometry)) return {{}, ExitCode::EmptyGeometry};
    const bool isImposed = diameter > 0.0;
    const GCloud cloud = WorkingCloud(iParam.Geometry);
    if (cloud.GetNumber() < 2) return {{}, ExitCode::HelpLineNotFound};

    Circles circles = FindRings(cloud, isImposed ? diameter / 2.0 : 0.0);
    if (circles.All.size() < 2)
        circles = FindCircles(cloud, isImposed ? 2.0 * diameter : FirstBallRadius(cloud), isImposed, iParam);
    if (circles.All.empty()) return {{}, ExitCode::HelpLineNotFound};
    if (!isImposed) diameter = 2.0 * circles.MeanRadius();

    using Chain = Extraction::CloudExtractChainMultiline;
    const auto [chains, code] =
        Chain::Compute({.Cloud = circles.Centres, .InsertionStrategy = Chain::Insertion::Reorder});
    if (code != Chain::ExitCode::Success) return {{}, ExitCode::HelpLineNotFound};
    Multiline line = chains.Multilines.front();
    PruneCorners(line, OfUsualRadius(circles.All));
    if (line.GetPointCount() < 2) return {{}, ExitCode::HelpLineNotFound};

    if (iParam.SmoothHelpLine && !Smooth(line, isImposed ? 0.0 : circles.MeanRadius() / 5.0))
        return {{}, ExitCode::UnexpectedError};
    return {{line}, ExitCode::Success};
}

}  // namespace

Result<HelpLine::Output, ExitCode> HelpLine::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Diameter);
}

}  // namespace kyl::Algo::Surveying::NeutralAxis
