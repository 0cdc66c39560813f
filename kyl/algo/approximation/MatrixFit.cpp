// The best rotation is the quaternion that is the first eigenvector of a 4x4 matrix of the pairs' sums (Horn,
// "Closed-form solution of absolute orientation using unit quaternions", 1987). All sums are taken about the centroids,
// so points far from the origin lose no digits.
#include "kyl/algo/approximation/MatrixFit.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numbers>
#include <optional>

#include "kyl/math/solver/DenseMath.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Approximation {

using Math::Utility::DenseMath;
using Math::Utility::ZERO_DBLE;
using Points = std::vector<GPointDouble>;

namespace {

using Turn = std::array<double, 4>;  // a quaternion: w, x, y, z

Points Gather(const MatrixFit::PointTable& table) {
    Points points;
    points.reserve(table.size());
    for (const GPointDouble* const p : table) points.push_back(*p);
    return points;
}

GPointDouble CentroidOf(const Points& points) {
    GVector3 sum;
    for (const GPointDouble& p : points) sum += p - points[0];
    return points[0] + sum / double(points.size());
}

GVector3 FreePartOf(GVector3 move, unsigned freedoms) {
    for (unsigned i = 0; i < 3; ++i) {
        if (!(freedoms & (MatrixFit::MoveX << i))) move[i] = 0.0;
    }
    return move;
}

// The sums of a[k] * b[l], in row k and column l, about the centroids.
Matrix3x3 SumOfProducts(const Points& a, const GPointDouble& centerA, const Points& b, const GPointDouble& centerB) {
    GVector3 x, y, z;
    for (std::size_t i = 0; i < a.size(); ++i) {
        const GVector3 u = a[i] - centerA, v = b[i] - centerB;
        x += u.x * v, y += u.y * v, z += u.z * v;
    }
    return {x.x, x.y, x.z, y.x, y.y, y.z, z.x, z.y, z.z};
}

double SpreadOf(const Points& points, const GPointDouble& centre) {
    double sum = 0.0;
    for (const GPointDouble& p : points) sum += (p - centre).SquareLength();
    return sum;
}

// The turn goes about the axis square to both directions; there is none if one of them has hardly
// any length. From x to y, sine is 1 and half is 45 degrees, which gives (0.71, 0, 0, 0.71).
std::optional<Turn> ShortestTurn(GVector3 from, GVector3 to) {
    if (from.SquareLength() < ZERO_DBLE || to.SquareLength() < ZERO_DBLE) return {};
    from.Normalize(), to.Normalize();
    GVector3 axis = Cross(from, to);
    const double sine = axis.Normalize(), half = std::atan2(sine, Dot(from, to)) / 2.0;
    // Parallel directions leave the axis undefined. If they agree, half is 0 and the axis drops
    // out; if they are opposed, half is 90 degrees and any orthogonal axis gives a half turn.
    if (sine < ZERO_DBLE) axis = GVector3::FindOrthogonal(from);
    axis *= std::sin(half);
    return Turn{std::cos(half), axis.x, axis.y, axis.z};
}

std::optional<Turn> BestTurn(const Matrix3x3& products, const Points& targets, const Points& sources) {
    const auto& p = products.m;
    // The matrix is symmetric, and only its upper triangle is filled. For sources equal to targets
    // the rest of the first row is 0 and its first entry the largest eigenvalue, which gives (1,
    // 0, 0, 0), no turn.
    double n[4][4] = {{p[0][0] + p[1][1] + p[2][2], p[1][2] - p[2][1], p[2][0] - p[0][2], p[0][1] - p[1][0]},
                      {0.0, p[0][0] - p[1][1] - p[2][2], p[0][1] + p[1][0], p[2][0] + p[0][2]},
                      {0.0, 0.0, p[1][1] - p[0][0] - p[2][2], p[1][2] + p[2][1]},
                      {0.0, 0.0, 0.0, p[2][2] - p[0][0] - p[1][1]}};
    double values[4], vectors[4][4];
    double *rows[] = {n[0], n[1], n[2], n[3]}, *vectorRows[] = {vectors[0], vectors[1], vectors[2], vectors[3]};
    if (!DenseMath::JacobiN(rows, 4, values, vectorRows)) return {};
    const bool isLine = values[0] == values[1] || targets.size() == 2;  // any twist about it would do
    if (isLine) {
        // The farthest source gives the longest base for the direction, and the target of the same
        // index is its partner.
        const auto farthest = std::ranges::max_element(
            sources, {}, [&](const GPointDouble& p) { return (p - sources[0]).SquareLength(); });
        return ShortestTurn(*farthest - sources[0], targets[std::size_t(farthest - sources.begin())] - targets[0]);
    }
    return Turn{vectors[0][0], vectors[1][0], vectors[2][0], vectors[3][0]};
}

// The linear part of a transform, the turn in it, and how much it enlarges.
struct LinearPart {
    Matrix3x3 Matrix;
    Turn Rotation{};
    double Scale = 1.0;
};

LinearPart TurnAndScale(const Turn& turn, double scale) {
    LinearPart part{{}, turn, scale};
    part.Matrix.InitQuaternion(turn.data());
    for (int i = 0; i < 3; ++i) part.Matrix.SetRow(i, part.Matrix.Row(i) * scale);
    return part;
}

std::optional<LinearPart> BestLinearPart(const Points& targets, const GPointDouble& targetCenter, const Points& sources,
                                         const GPointDouble& sourceCenter, int mode) {
    const double targetSpread = SpreadOf(targets, targetCenter), sourceSpread = SpreadOf(sources, sourceCenter);
    // If all points of one side coincide, they show no direction, and the caller falls back to a
    // mere move.
    if (targetSpread < ZERO_DBLE || sourceSpread < ZERO_DBLE) return {};
    const Matrix3x3 products = SumOfProducts(sources, sourceCenter, targets, targetCenter);
    if (mode == MatrixFit::Linear) {
        constexpr double Flat = 1e-14;  // the volume, against that of an even spread, which rounding alone leaves
        const Matrix3x3 scatter = SumOfProducts(sources, sourceCenter, sources, sourceCenter);
        // The spread is the trace of the scatter, so a third of it, cubed, is the determinant of
        // an even spread. Sources in a plane have one near 0, which can't be inverted, and are
        // fitted rigidly instead.
        if (scatter.Determinant() > Flat * std::pow(sourceSpread / 3.0, 3)) {
            // Solves source rows times a matrix against target rows by least squares; the
            // transpose makes it act on columns.
            LinearPart part{(scatter.Inverse() * products).Transpose()};
            part.Scale = part.Matrix.Determinant();
            for (int j = 0; j < 3; ++j) part.Matrix.SetColumn(j, part.Matrix.Column(j).Normalized());
            DenseMath::Matrix3x3ToQuaternion(part.Matrix.m, part.Rotation.data());
            return part;
        }
        mode = MatrixFit::Rigid;
    }
    const std::optional<Turn> turn = BestTurn(products, targets, sources);
    if (!turn) return {};
    // Targets twice as far from their centroid have four times the spread, so the scale is 2. The
    // number of points cancels out, being the same on both sides.
    return TurnAndScale(*turn, mode == MatrixFit::Rigid ? 1.0 : std::sqrt(targetSpread / sourceSpread));
}

// Keeps the part of the quaternion about one axis and brings it back to length 1. For (0.5, 0.5,
// 0.5, 0.5) and z, norm is 0.71 and the turn (0.71, 0, 0, 0.71), a quarter turn.
Matrix3x3 AboutAxisOnly(const LinearPart& part, int axis) {
    const double w = part.Rotation[0], along = part.Rotation[std::size_t(1 + axis)], norm = std::hypot(w, along);
    Turn turn{1.0, 0.0, 0.0, 0.0};
    // For a half turn about an axis square to this one both parts are 0, and no turn is kept.
    if (norm * norm > Math::Utility::s_AbsoluteAccuracy) turn[0] = w / norm, turn[std::size_t(1 + axis)] = along / norm;
    Matrix3x3 matrix = TurnAndScale(turn, part.Scale).Matrix;
    for (int i = 0; i < 3; ++i) matrix.m[axis][i] = matrix.m[i][axis] = i == axis ? part.Scale : 0.0;
    return matrix;
}

}  // namespace

// Returns 1 and leaves the identity if the lists are empty, differ in length or give no valid
// centroid. Where no turn can be found, the sources are just moved, which counts as success.
int MatrixFit::InitBestAlign(Matrix3x4& oMatrix, const Points& iTargetPoints, const Points& iSourcePoints, int iMode,
                             unsigned iFreedoms, const GPointDouble* iCentre, const GVector3* iAxis) {
    oMatrix.InitIdentity();
    if (iTargetPoints.empty() || iTargetPoints.size() != iSourcePoints.size()) return 1;
    const GPointDouble target = CentroidOf(iTargetPoints), source = CentroidOf(iSourcePoints);
    if (!target.IsValid() || !source.IsValid()) return 1;
    // The division shifts the turn flags down to the lowest bits, so the place of a single flag is
    // its axis: TurnZ alone gives 4, with two zero bits below, hence axis 2.
    const unsigned freedoms = iFreedoms & AllFreedoms, turns = freedoms / TurnX;
    // A restricted fit turns about the given centre, so without one it can only move.
    const bool mayTurn = turns != 0 && (freedoms == AllFreedoms || iCentre);
    const auto part = mayTurn ? BestLinearPart(iTargetPoints, target, iSourcePoints, source, iMode) : std::nullopt;
    if (!part) {
        oMatrix.t = FreePartOf(target - source, freedoms);
        return 0;
    }

    oMatrix.Linear() = std::has_single_bit(turns) ? AboutAxisOnly(*part, std::countr_zero(turns)) : part->Matrix;
    if (freedoms == AllFreedoms) {
        oMatrix.t = target - oMatrix.Linear() * source;
        return 0;
    }
    // This keeps the centre where it is. What still separates the centroids is then made up by a
    // move along iAxis, if given, or else along the free axes.
    oMatrix.t = *iCentre - oMatrix.Linear() * *iCentre;
    const GVector3 left = target - oMatrix * source;
    oMatrix.t += iAxis ? Dot(left, iAxis->Normalized()) * iAxis->Normalized() : FreePartOf(left, freedoms);
    return 0;
}

int MatrixFit::InitBestAlign(Matrix3x4& oMatrix, const PointTable& iTargetPoints, const PointTable& iSourcePoints,
                             int iMode, unsigned iFreedoms, const GPointDouble* iCentre, const GVector3* iAxis) {
    return InitBestAlign(oMatrix, Gather(iTargetPoints), Gather(iSourcePoints), iMode, iFreedoms, iCentre, iAxis);
}

int MatrixFit::InitBestTranslate(Matrix3x4& oMatrix, const PointTable& iTargetPoints, const PointTable& iSourcePoints) {
    return InitBestAlign(oMatrix, iTargetPoints, iSourcePoints, Rigid, MoveX | MoveY | MoveZ, nullptr, nullptr);
}

// Turns about iCentre in two steps: first the centroid is brought into the direction of its
// target, then a mean twist about that direction fits the single points.
int MatrixFit::InitBestRotate(Matrix3x4& oMatrix, const PointTable& iTargetPoints, const PointTable& iSourcePoints,
                              const GPointDouble& iCentre) {
    oMatrix.InitIdentity();
    if (iTargetPoints.empty() || iTargetPoints.size() != iSourcePoints.size()) return 1;
    const Points targets = Gather(iTargetPoints), sources = Gather(iSourcePoints);
    const GPointDouble target = CentroidOf(targets), source = CentroidOf(sources);
    if (!target.IsValid() || !source.IsValid()) return 1;
    oMatrix.InitAlign(iCentre, target, iCentre, source);
    const GVector3 axis = (target - iCentre).Normalized();

    // Each twist counts in the form, of those a full turn apart, that is nearest to the mean so far.
    double mean = 0.0, count = 0.0;
    for (std::size_t i = 0; i < targets.size(); ++i) {
        // The cross product drops the part along the axis and turns both vectors by the same
        // quarter, so the angle between them is the twist.
        const GVector3 from = Cross(axis, oMatrix * sources[i] - iCentre), to = Cross(axis, targets[i] - iCentre);
        if (std::min(from.SquareLength(), to.SquareLength()) < Math::Utility::s_AbsoluteAccuracySquare) continue;
        const double twist = std::atan2(Dot(Cross(from, to), axis), Dot(from, to));
        // After 170 degrees, a twist of -170 differs by -340, which becomes 20; half of it makes
        // the mean 180, where a plain mean would be 0.
        mean += std::remainder(twist - mean, 2.0 * std::numbers::pi) / ++count;
    }
    // The twist comes on the left, so it acts after the first step. If no point counted, mean is 0
    // and the first step stands.
    oMatrix = Matrix3x4(iCentre, target, mean, 0) * oMatrix;
    return 0;
}

}  // namespace kyl::Algo::Approximation
