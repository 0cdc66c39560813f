// The angle criterion: a point is on a border when its neighbours, in order around its normal, leave a wide gap.
//
// Uneven sampling leaves such gaps too. So each is probed with a ball as large as the smallest hole, set into its
// middle. If that holds less than half as many points as the neighbourhood, the gap is void. Otherwise the points in
// the ball decide, by whether they fill the angle of the gap.
#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"

namespace kyl::Algo::Extraction::Details {

namespace {

double HoleRadius(const Extractor& extractor, double spacing) {
    return extractor.m_HoleThreshold < 0.0 ? 10.0 * spacing : extractor.m_HoleThreshold;
}

CylindricCoords At(double angle, double radius, double height) {
    CylindricCoords c;
    c.Angle = angle, c.Radius = radius, c.SquaredRadius = radius * radius, c.Height = height;
    return c;
}

// Grows by half at a time. Three ever smaller gains in a row mean that the surface has ended.
double GrowRadius(const Extractor& extractor, const GPointDouble& point, double radius, unsigned leastNeighbors,
                  Extractor::Controller timeOut) {
    if (!(radius > 0.5 * extractor.GetMeanDistance())) radius = 4.0 * extractor.GetMeanDistance();
    if (!(radius > 0.0 && radius < extractor.m_HoleThreshold)) return radius;
    std::uint64_t count = extractor.GetNumberNeighbors(point, radius), lastGain = 0;
    for (int stalls = 0; count < leastNeighbors && stalls < 3 && !IsLate(timeOut);) {
        radius *= 1.5;
        if (!(radius < extractor.m_HoleThreshold)) break;
        const std::uint64_t gain = extractor.GetNumberNeighbors(point, radius) - count;
        stalls = gain < lastGain ? stalls + 1 : 0;
        count += gain;
        lastGain = gain;
    }
    return radius;
}

}  // namespace

bool Extractor::IsOnBorder(const GPointDouble& point, bool permute, bool filter, Neighborhood* out, bool checkVoxel,
                           unsigned leastNeighbors, double voidAngle, bool countAll, double radius,
                           Controller timeOut) const {
    if (checkVoxel && !m_VoxelsOnBorder.IsPointInBorderVoxel(point)) return false;
    Neighborhood own;
    Neighborhood& around = out ? *out : own;
    radius = GrowRadius(*this, point, radius, leastNeighbors, timeOut);
    return !GenerateCylindricNeighborhood(point, radius, around, permute, filter, timeOut) ||
           IsNeighborhoodOnBorder(around, permute, filter, voidAngle, countAll, timeOut);
}

bool Extractor::IsOnBorder(Index index, bool permute, bool filter, Neighborhood* out, bool checkVoxel,
                           unsigned leastNeighbors, double voidAngle, int* voidSectors, bool countAll, double radius,
                           Controller timeOut) const {
    const GPointDouble point = GetPoint(index);
    if (checkVoxel && !m_VoxelsOnBorder.IsPointInBorderVoxel(point)) return false;
    Neighborhood own;
    Neighborhood& around = out ? *out : own;
    radius = GrowRadius(*this, point, radius, leastNeighbors, timeOut);
    GenerateCylindricNeighborhood(point, GetNormalAt(index), radius, around, permute, filter, timeOut);
    const int count = ComputeNumberOfExtremities(around, permute, filter, voidAngle, countAll && voidSectors, timeOut);
    if (voidSectors) *voidSectors = count;
    return around.Neighbors.empty() || count != 0;
}

int Extractor::ComputeNumberOfExtremities(const Neighborhood& around, bool permute, bool filter, double voidAngle,
                                          bool countAll, Controller timeOut) const {
    const CylindricCoordsSet& neighbors = around.Neighbors;
    if (neighbors.empty()) return 0;
    const double spacing = std::max(m_MeanDistance, around.MeanSpacing);
    const double reach = HoleRadius(*this, spacing);  // points beyond it lie across a hole, and start no sector

    const auto pointCount = std::uint64_t(double(neighbors.size()) * around.PointsPerNeighbor);

    CylindricCoords previous = neighbors.back();
    for (const CylindricCoords& c : neighbors)
        if (c.Radius < reach) previous.Angle = c.Angle;
    previous.Angle -= FullTurn;

    int count = 0;
    Watch watch(timeOut, 100);
    for (const CylindricCoords& c : neighbors) {
        if (watch.IsLate()) break;
        if (IsSectorVoid(permute, filter, around.LocalAxis, previous.Angle, c.Angle, previous.Radius, c.Radius,
                         previous.Height, c.Height, pointCount, voidAngle * Degree, spacing, nullptr, timeOut)) {
            if (!countAll) return 1;
            ++count;
        }
        if (c.Radius <= reach) previous = c;
    }
    return count;
}

bool Extractor::IsSectorVoid(bool permute, bool filter, const Axis& axis, double startAngle, double endAngle,
                             double startRadius, double endRadius, double startHeight, double endHeight,
                             std::uint64_t neighborCount, double voidAngle, double spacing, double* ratio,
                             Controller timeOut) const {
    if (endAngle - startAngle < voidAngle) return false;

    const double holeRadius = HoleRadius(*this, spacing);
    const GPointDouble middle = axis.ComputeCoord(
        At((startAngle + endAngle) / 2.0, std::max(startRadius, endRadius), (startHeight + endHeight) / 2.0));
    const double probeRadius = std::max(std::isinf(spacing) ? 2.0 * holeRadius : 4.0 * spacing, holeRadius);
    const double filled = double(GetNumberNeighbors(middle, probeRadius)) / double(neighborCount);
    if (ratio) *ratio = filled;
    if (filled < 0.5) return true;  // fewer than half as many points as around the tested one

    Neighborhood probe;
    const RadiusResultSet found = SearchEvenly(middle, probeRadius, probe.PointsPerNeighbor);
    if (!GenerateCylindricNeighborhood(middle, axis, found, probe, permute, filter, timeOut)) return true;

    // The ends of the sector by the angles of the probe, whose axis may have been corrected.
    Axis turned = probe.LocalAxis;
    turned.Origin = axis.Origin;
    const double from = CylindricCoords(axis.ComputeCoord(At(startAngle, startRadius, startHeight)), turned, 0).Angle;
    double to = CylindricCoords(axis.ComputeCoord(At(endAngle, endRadius, endHeight)), turned, 0).Angle;
    if (from > to) to += FullTurn;

    const CylindricCoordsSet& points = probe.Neighbors;
    auto point = std::ranges::find_if(points, [&](const CylindricCoords& c) { return c.Angle >= from; });
    if (point == points.end()) return true;
    double reached = point == points.begin() ? points.back().Angle - FullTurn : point[-1].Angle;
    if (from > reached) reached = startAngle;
    for (Watch watch(timeOut, 20); !watch.IsLate();) {
        if (point->Angle - reached >= voidAngle) return true;
        if ((probe.LocalAxis.ComputeCoord(*point) - axis.Origin).Length() < holeRadius) {
            if (to - point->Angle < voidAngle) return false;
            reached = point->Angle;
        }
        if (++point == points.end()) return true;
        if (point->Angle > endAngle) return false;
    }
    return false;
}

}  // namespace kyl::Algo::Extraction::Details
