// What the fits of shapes share. Round shapes are fitted by damped least squares on the true distances. Nearly flat
// points may draw the centre to the wrong side, from where no step leads back; so the shape that bends as their best
// paraboloid does is tried as well.
#include "kyl/data/cloud/fit/Fitting_internal.h"

#include <random>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/data/cloud/fit/BestElementShared.h"
#include "kyl/data/cloud/fit/NormalEquations_internal.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/solver/MeanPlane.h"

namespace kyl::Data::Cloud::Fit {

using Algo::Approximation::MatrixFit;

// ---- Points

Points PointsOf(const GCloud& cloud) {
    Points points;
    Algo::Approximation::BestElementShared::transformPointsToCentroid(&cloud, {}, points);
    return points;
}

const GPointDouble& Nearest(const Points& points, const GPointDouble& place) {
    return Highest(points, [&](const GPointDouble& p) { return -(p - place).SquareLength(); });
}

std::array<GPointDouble, 3> ThreeFarApart(const Points& points, const GPointDouble& low, const GPointDouble& high) {
    const GPointDouble a = Nearest(points, low);
    GPointDouble b = Nearest(points, high);
    // On a cap that faces along the diagonal of the box, one point is the nearest to both corners.
    if ((b - a).SquareLength() == 0.0)
        b = Highest(points, [&](const GPointDouble& p) { return (p - a).SquareLength(); });
    const auto toNearer = [&](const GPointDouble& p) {
        return std::min((p - a).SquareLength(), (p - b).SquareLength());
    };
    return {a, b, Highest(points, toNearer)};
}

Points Flattened(Points points, const GPointDouble& onPlane, const GVector3& unitNormal) {
    for (GPointDouble& p : points) p -= Dot(p - onPlane, unitNormal) * unitNormal;
    return points;
}

Deviations HeightsOf(const Points& points, const GPointDouble& origin, const GVector3& direction) {
    return SumOver<Deviations>(points,
                               [&](Deviations& sum, const GPointDouble& p) { sum.Add(Dot(p - origin, direction)); });
}

// ---- Iterating

Sample::Sample(const Points& all, std::size_t budget) : m_All(&all), m_Budget(budget) { Choose(); }

void Sample::Grow() {
    m_Budget *= 2;
    Choose();
}

void Sample::Choose() {
    m_Chosen.clear();
    const std::size_t stride = m_All->size() / m_Budget;
    // Always the first of each stride might be the same place of each scan line.
    std::minstd_rand random;
    for (std::size_t i = 0; stride > 1 && i + stride <= m_All->size(); i += stride) {
        m_Chosen.push_back((*m_All)[i + random() % stride]);
    }
}

Matrix3x4 Pairs::Align(bool mayScale) const {
    Matrix3x4 motion;
    MatrixFit::InitBestAlign(motion, Targets, Feet, mayScale ? MatrixFit::Similar : MatrixFit::Rigid,
                             MatrixFit::AllFreedoms, nullptr, nullptr);
    return motion;
}

double Extrapolation::FactorFor(const std::array<GVector3, 2>& step) const {
    constexpr double Longest = 1e6;  // where steps hardly shrink, their sum has no end
    double factor = 0.0;
    for (std::size_t i = 0; i < step.size(); ++i) {
        const double length = step[i].Length(), before = m_Remembered[i].Length();
        if (length == 0.0) continue;
        if (Dot(step[i], m_Remembered[i]) < 0.0 || !(length < before)) return 0.0;
        factor = std::min(factor == 0.0 ? Longest : factor, 1.0 / (1.0 - length / before));
    }
    return factor;
}

bool Extrapolation::Take(const GVector3& first, const GVector3& second, const std::function<bool(double)>& accept) {
    if (m_Phase == Phase::Leap) {
        m_Phase = Phase::Plain;
        for (double factor = FactorFor({first, second}); factor > 1.0; factor /= 2.0) {
            if (accept(factor)) return true;
        }
        m_Phase = Phase::Remember;
    }
    m_Phase = m_Phase == Phase::Plain ? Phase::Remember : Phase::Leap;
    m_Remembered = {first, second};
    return accept(1.0);
}

// ---- Round shapes

namespace {

constexpr double Straight = 1000.0;  // times the extent: the radius of what bends by a ten-thousandth of it

// The unknowns, in the shape's own frame: moves along x, y and z, the lean of the axis towards x and y, and the radius.
using RoundEquations = Algo::Approximation::NormalEquations<6>;

RoundEquations Linearise(const Round& shape, RoundKind kind, const Points& points, double nearCenter) {
    const Matrix3x3 frame = FrameAlong(shape.Axis);
    return SumOver<RoundEquations>(points, [&](RoundEquations& equations, const GPointDouble& p) {
        const GVector3 q = frame * (p - shape.Centre);
        GVector3 outwards(q.x, q.y, kind == RoundKind::Sphere ? q.z : 0.0);
        const double distance = outwards.Normalize(), lever = kind == RoundKind::Sphere ? 0.0 : q.z;
        if (distance < nearCenter) return;
        equations.Add(distance - shape.Radius,
                      {-outwards.x, -outwards.y, -outwards.z, -lever * outwards.x, -lever * outwards.y, -1.0});
        if (kind == RoundKind::Circle) equations.Add(q.z, {0.0, 0.0, -1.0, q.x, q.y, 0.0});
    });
}

// Stops where the shape is all but straight. Returns the sum of squares.
double Descend(Round& shape, RoundKind kind, unsigned kept, const Points& points, double extent,
               const Thermometer* onlyForStop) {
    // Points on the shape must stay clear of this however large it is, or a step could gain by dropping them.
    const double nearCenter = std::sqrt(NearCenter) * std::min(shape.Radius, extent);
    const auto move = [&](const Round& from, const RoundEquations::Vector& step) -> std::optional<Round> {
        const double radius = from.Radius + step[5];
        if (!(radius > 0.0) || radius > std::max(from.Radius, Straight * extent)) return {};
        const Matrix3x3 toWorld = FrameAlong(from.Axis).Transpose();
        return Round{from.Centre + toWorld * GVector3(step[0], step[1], step[2]),
                     (toWorld * GVector3(step[3], step[4], 1.0)).Normalized(), radius};
    };
    const auto linearise = [&](const Round& round) {
        ThrowIfStopped(onlyForStop);
        return Linearise(round, kind, points, nearCenter);
    };
    return Minimise(shape, kept, linearise, move);
}

GVector3 SpokeTo(const GPointDouble& p, const Round& shape, RoundKind kind) {
    return kind == RoundKind::Sphere ? p - shape.Centre : PartAcross(p - shape.Centre, shape.Axis);
}

// Of all points, also of those too near the centre to have a foot.
double SquaresFrom(const Round& shape, RoundKind kind, const Points& points) {
    return SumOver<double>(points, [&](double& sum, const GPointDouble& p) {
        const double deviation = SpokeTo(p, shape, kind).Length() - shape.Radius;
        sum += deviation * deviation;
    });
}

// The shape that bends as the best paraboloid over the points does. The rows of the frame: across a circle's or a
// cylinder's axis, along it, and away from the centre.
std::optional<Round> FollowParaboloid(const Points& points, const GPointDouble& middle, const Matrix3x3& frame,
                                      RoundKind kind, bool keepsAxis, double extent) {
    constexpr unsigned AlongAxis = 0b110100;
    const auto add = [&](RoundEquations& equations, const GPointDouble& p) {
        const GVector3 q = frame * (p - middle) / extent;
        equations.Add(-q.z, {1.0, q.x, q.y, q.x * q.x, q.x * q.y, q.y * q.y});
    };
    const bool isArc = kind == RoundKind::Circle || (kind == RoundKind::Cylinder && keepsAxis);
    const auto [height, slopeX, slopeY, xx, xy, yy] = SumOver<RoundEquations>(points, add).Solve(isArc ? AlongAxis : 0);

    // The two main curvatures are mean + and - difference. A cylinder has the stronger one.
    const double mean = xx + yy, difference = std::copysign(std::hypot(xx - yy, xy), mean);
    const double curvature = kind == RoundKind::Sphere ? mean : mean + difference;
    if (!(std::abs(curvature) > 1.0 / Straight)) return {};
    const double turn = 0.5 * std::atan2(xy / difference, (xx - yy) / difference);
    const Matrix3x3 toWorld = frame.Transpose();
    const GVector3 up = GVector3(-slopeX, -slopeY, 1.0).Normalized();
    const GVector3 axis =
        isArc || kind == RoundKind::Sphere ? GVector3::YDir : GVector3(-std::sin(turn), std::cos(turn), 0.0);
    return Round{middle + toWorld * (height * GVector3::ZDir + up / curvature) * extent,
                 toWorld * PartAcross(axis, up).Normalized(), extent / std::abs(curvature)};
}

// A start whose centre lies in the plane of flat points stays there, as both sides are alike. It then cuts through the
// points, and lies much farther from them than their plane does. Gives the normal of that plane.
std::optional<GVector3> FindCloserPlane(const Round& shape, RoundKind kind, const Points& points) {
    constexpr double Ring = 0.05;   // of the radius: up to this deviation, flat points are a ring on the shape
    constexpr double Closer = 0.5;  // of the deviation
    const double squares = SquaresFrom(shape, kind, points);
    if (squares <= std::pow(Ring * shape.Radius, 2) * double(points.size())) return {};
    Feature::FPlane plane;
    if (!Math::Utility::MeanPlane(points, plane) || !plane.Normal.IsValid()) return {};
    if (!(HeightsOf(points, plane.Center, plane.Normal).Squares < Closer * Closer * squares)) return {};
    return plane.Normal;
}

}  // namespace

bool Settle(Round& shape, RoundKind kind, unsigned kept, const Points& points, double extent,
            const Thermometer* onlyForStop) {
    constexpr double Shallow = 10.0;  // times the extent. A single ring is flat too, but has its radius.
    const double squares = Descend(shape, kind, kept, points, extent, onlyForStop);
    if (kept & (KeptCenter | KeptRadius)) return true;
    const bool isSurface = kind == RoundKind::Sphere || (kind == RoundKind::Cylinder && !(kept & KeptAxis));
    const std::optional<GVector3> flat = isSurface ? FindCloserPlane(shape, kind, points) : std::nullopt;
    if (!flat && shape.Radius < Shallow * extent) return true;

    // In the noise of a shallow shape, the start may have bent the wrong way. No step leads through the plane.
    const auto add = [&](GVector3& sum, const GPointDouble& p) { sum += p - points[0]; };
    const GPointDouble middle = points[0] + SumOver<GVector3>(points, add) / double(points.size());
    const GVector3 up = flat ? *flat : SpokeTo(middle, shape, kind).Normalized();
    const GVector3 along = flat || kind == RoundKind::Sphere ? FrameAlong(up).Row(1) : shape.Axis;
    Matrix3x3 frame;
    frame.SetRow(0, Cross(along, up)), frame.SetRow(1, along), frame.SetRow(2, up);
    if (auto other = FollowParaboloid(points, middle, frame, kind, kept & KeptAxis, extent)) {
        if (Descend(*other, kind, kept, points, extent, onlyForStop) < squares) shape = *other;
    }

    const Deviations heights = HeightsOf(points, middle, flat ? *flat : SpokeTo(middle, shape, kind).Normalized());
    return ShowsBend(SquaresFrom(shape, kind, points), heights.Squares, points.size(),
                     Math::Utility::AccuracyWithin(extent, middle));
}

bool ShowsBend(double toCurved, double toStraight, std::size_t pointCount, double accuracy) {
    constexpr double ByChance = 25.0;  // variances of the noise: each further unknown gains about one
    const auto count = double(pointCount);
    return toStraight > count * accuracy * accuracy && toStraight - toCurved > ByChance * toCurved / count;
}

void DrawTurn(Line::Multiline& drawing, const GPointDouble& first, const GPointDouble& centre, const GVector3& axis) {
    Matrix3x3 turn;
    turn.InitRot(axis, 2.0, 1);
    GVector3 spoke = first - centre;
    for (int i = 0; i <= 180; ++i, spoke = turn * spoke) drawing.InsertBack(centre + spoke, 0.0);
}

void DrawCircle(Line::Multiline& drawing, const Round& circle) {
    DrawTurn(drawing, circle.Centre + circle.Radius * FrameAlong(circle.Axis).Row(0), circle.Centre, circle.Axis);
}

Matrix3x3 FrameAlong(const GVector3& z) {
    Matrix3x3 frame;
    frame.InitLandmarkZ(z);
    return frame;
}

}  // namespace kyl::Data::Cloud::Fit
