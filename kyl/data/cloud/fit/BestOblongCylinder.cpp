/*
 * Sorts points to the two arcs and two flats of an oblong section, and measures how far they are
 * from it. In the local frame, the axis is z and the arcs face along x. assignSidesToPoints
 * estimates the section from the outermost points, whereas computeStatistics takes it from the
 * given shape. Both then hand each point to assignSideToPoint, with half the distance between the
 * arc centres as a and the radius as b.
 */
#include "kyl/data/cloud/fit/BestOblongCylinder.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/cloud/fit/BestElementShared.h"

namespace kyl::Algo::Approximation::BestOblongCylinder {

using Points = std::vector<GPointDouble>;

namespace {

// The values of Side index this list, so its order must match theirs: arcs at even places, flats
// at odd ones.
std::vector<GVector3> SideNormals() { return {GVector3::XDir, GVector3::YDir, -GVector3::XDir, -GVector3::YDir}; }

double sideDistance(const GPointDouble& p, const std::vector<GVector3>& normals, double a, double b, int side) {
    const GVector3& outwards = normals[side];
    if (side == Side::LeftFlat || side == Side::RightFlat) return std::abs(Dot(GVector3(p), outwards) - b);
    // The distance is taken in the section, so z is dropped. With a = 2 and b = 1, the point (3.5,
    // 0, 7) is 1.5 from the arc's centre and so 0.5 from the arc.
    return std::abs(GVector3(p.x - a * outwards.x, p.y - a * outwards.y, 0.0).Length() - b);
}

}  // namespace

void computeSidesRefPointsAndNormals(const Points& points, Points& refPoints, std::vector<GVector3>& normals) {
    std::ranges::copy(SideNormals(), normals.begin());
    const auto extent = [&](int side) {
        const GVector3 outermost(GeneralSlotShared::findSideRefPoint(points, GVector3::ZDir, normals[side]));
        return std::abs(Dot(outermost, normals[side]));
    };
    // The smaller extent of each pair counts, so a stray on one side doesn't enlarge the shape.
    // Extents of 1 and 1.1 across and 3 and 3.2 along give a radius of 1 and arc centres at 2. For
    // the arcs, the reference points are these centres, not the outermost points.
    const double radius = std::min(extent(Side::LeftFlat), extent(Side::RightFlat));
    const double toCentre = std::min(extent(Side::FrontArc), extent(Side::BackArc)) - radius;
    for (int side = 0; side < Side::Count; ++side)
        refPoints[side] = GPointDouble() + normals[side] * (side % 2 == 0 ? toCentre : radius);
}

void assignSideToPoint(const GPointDouble& point, const std::vector<GVector3>& normals, double a, double b,
                       std::pair<int, double>& result) {
    int side = Side::None;
    // The comparisons are strict, so a point with x exactly at a or -a gets no side, and neither
    // does one whose x isn't a number.
    if (-a < point.x && point.x < a) {
        side = point.y > 0.0 ? Side::LeftFlat : Side::RightFlat;
    } else if (point.x > a) {
        side = Side::FrontArc;
    } else if (point.x < -a) {
        side = Side::BackArc;
    }
    result = {side, side == Side::None ? 0.0 : sideDistance(point, normals, a, b, side)};
}

void assignSidesToPoints(const Points& points, const Matrix3x4& toLocal, std::vector<std::vector<std::size_t>>& sides,
                         double maxDistance) {
    Points local = points, layout(Side::Count);
    BestElementShared::transformPoints(local, toLocal);
    std::vector<GVector3> normals(Side::Count);
    computeSidesRefPointsAndNormals(local, layout, normals);

    for (std::vector<std::size_t>& side : sides) side.clear();
    for (std::size_t i = 0; i < local.size(); ++i) {
        std::pair<int, double> found;
        assignSideToPoint(local[i], normals, layout[Side::FrontArc].x, layout[Side::LeftFlat].y, found);
        const auto [side, distance] = found;
        // Side::None must be ruled out before side is used as an index. A maxDistance of 0 means
        // no limit.
        if (side != Side::None && (maxDistance == 0.0 || distance < maxDistance)) sides[side].push_back(i);
    }
}

// The shape itself tells the sides here. The outermost points would do only where all four sides were scanned.
void computeStatistics(const GCloud* cloud, const GeneralSlotData& shape, double& maxResidual, double& sigma) {
    constexpr std::size_t Unknowns = 5;
    Points points;
    BestElementShared::transformPointsToCentroid(cloud, shape.center, points);
    // The points are centred already, so the frame only turns them.
    BestElementShared::transformPoints(points, BestElementShared::GetTransf({}, shape.axis, shape.direction));
    const std::vector<GVector3> normals = SideNormals();

    // Distances have no sign here, so the result is at least 0 as soon as one point has a side;
    // otherwise this value remains.
    maxResidual = -1e20;
    double squares = 0.0;
    for (const GPointDouble& p : points) {
        std::pair<int, double> found;
        // The length includes both arcs. A length of 6 and a width of 2 give arc centres at 2 and
        // a radius of 1.
        assignSideToPoint(p, normals, (shape.length - shape.width) / 2.0, shape.width / 2.0, found);
        const auto [side, distance] = found;
        if (side == Side::None) continue;
        maxResidual = std::max(maxResidual, distance);
        squares += distance * distance;
    }
    sigma = points.size() > Unknowns ? std::sqrt(squares / double(points.size() - Unknowns)) : 0.0;
}

}  // namespace kyl::Algo::Approximation::BestOblongCylinder
