/*
 * Converts between points and cells of the hexagonal lattice, and blends the heights and scores of
 * samples. PointToCell leads from skewed coordinates to a cell, and CellLocalPoint and CellPoint
 * lead back through the matrices of the frame that the constructor sets up. Both interpolations of
 * scores go through Mixed, so the five fields are all computed as doubles, then cut and truncated
 * alike. Motions have to go through Transform, which keeps the frame, the viewing axis and the box
 * in step.
 */
#include "kyl/scanner/grid/GridHex.h"

#include <limits>
#include <numbers>

namespace kyl {

using Scanner::ScanningScore;

namespace {

constexpr double Sin60 = std::numbers::sqrt3 / 2.0;

template <class Integer>
Integer Saturated(double value) {
    // NaN fails the comparison and gives 0, so the conversion to an integer is defined for any
    // input.
    return value > 0.0 ? Integer(std::min(value, double(std::numeric_limits<Integer>::max()))) : Integer(0);
}

// The score whose every field is mix(field), where field(s) is that field of a score s.
template <class Mix>
ScanningScore Mixed(const Mix& mix) {
    const auto byte = [&](unsigned char k) {
        return Saturated<std::uint8_t>(mix([k](const ScanningScore& s) { return double(s.GetScore(k)); }));
    };
    return {byte(0), byte(1), byte(2), byte(3),
            Saturated<std::uint16_t>(mix([](const ScanningScore& s) { return double(s.GetMergeQuality()); }))};
}

GPointDouble SkewPoint(const GridHex& grid, const GPoint2DIndex& c, double h) {
    const GridCellHex* const cell = h == 0.0 ? grid.Find(c) : nullptr;
    return GPointDouble(c.i, c.j, cell ? double(cell->height) : h);
}

}  // namespace

PointWithScore InterpolatePointWithScore(const PointWithScore& a, const PointWithScore& b, double t) {
    return {a.point + t * (b.point - a.point),
            Mixed([&](auto field) { return field(a.score) + t * (field(b.score) - field(a.score)); })};
}

ScanningScore InterpolateScore(const ScanningScore& base, const ScanningScore& a, const ScanningScore& b, double u,
                               double v) {
    // Weights of 1.5 and -0.5 have the sum 2 and become 0.75 and 0.
    const double sum = std::max(std::abs(u) + std::abs(v), 1.0);
    u = std::max(u / sum, 0.0);
    v = std::max(v / sum, 0.0);
    return Mixed([&](auto field) { return field(base) + (field(a) - field(base)) * u + (field(b) - field(base)) * v; });
}

bool IsSmallTriangle(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, double squareSide,
                     double factor) {
    // The cross product is twice the area A, so the test is limit * limit > 2 * A * A, without a
    // root.
    const double limit = squareSide * (Sin60 / 2.0) * factor;
    return limit * limit > 0.5 * Cross(b - c, c - a).SquareLength();
}

void GridCellHex::Merge(const PointWithScore& p) {
    const double own = score.GetMergeQuality(), added = p.score.GetMergeQuality(), total = own + added;
    // A height of 2 with quality 100 and a sample at 5 with 300 give 4.25. When both qualities are
    // 0, the sample's height replaces the old one.
    height = float(total == 0.0 ? p.point.z : (height * own + p.point.z * added) / total);
    score.SetMergeQuality(Saturated<std::uint16_t>(total));
}

GridHex::GridHex(const Matrix3x4& worldToLocal, const GVector3& axis1)
    : cellSize(axis1.Length()),
      box(worldToLocal.Linear()),
      frame(worldToLocal, axis1, {0.5 * axis1.x - Sin60 * axis1.y, 0.5 * axis1.y + Sin60 * axis1.x, 0.5 * axis1.z}),
      viewAxis(frame.localToWorld.Column(2).Normalized()) {
    // For cells of size 1, the corners lie 0.577 from the centre.
    const GVector3 along = 0.5 * axis1, across = GVector3(-axis1.y, axis1.x, 0.0) / (4.0 * Sin60);
    hexCorners = {along + across, along - across, -2.0 * across, -along - across, across - along, 2.0 * across};
}

void GridHex::Transform(const Matrix3x4& motion) {
    frame.Transform(motion);
    viewAxis = frame.localToWorld.Column(2).Normalized();
    box.Transform(motion);
}

// A rhombus of the lattice, shifted back by a third along both axes, meets three hexagons only. Three lines part them.
GPoint2DIndex GridHex::PointToCell(const GPointDouble& q) {
    // NaN counts as out of reach too, so the conversions to int below can't overflow.
    if (!IsInReach(q)) return {4 * Reach, 4 * Reach};
    const double x = q.x + 1.0 / 3.0, y = q.y + 1.0 / 3.0;
    const int i = int(std::floor(x)), j = int(std::floor(y));
    const double u = x - i, v = y - j;
    // For (0.5, 0.4), u is 0.83 and v is 0.73; 0.83 exceeds 2 - 1.47, and u is the larger, so the
    // cell is (1, 0).
    if (u > 2.0 - 2.0 * v || v > 2.0 - 2.0 * u) return u > v ? GPoint2DIndex{i + 1, j} : GPoint2DIndex{i, j + 1};
    return {i, j};
}

GPointDouble GridHex::CellLocalPoint(const GPoint2DIndex& c, double h) const {
    return frame.skewToLocal * SkewPoint(*this, c, h);
}

GPointDouble GridHex::CellPoint(const GPoint2DIndex& c, double h) const {
    return frame.skewToWorld * SkewPoint(*this, c, h);
}

}  // namespace kyl
