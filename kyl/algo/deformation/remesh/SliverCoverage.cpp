// A walk along the longest edge. Each point covers a stretch, on which both long sides of the sliver are within its
// ball; the next one must reach on from there. Where none does, there is mostly a hole: that is for the usual test to
// say, but only its steps towards this place are taken.
#include "kyl/algo/deformation/remesh/SliverCoverage_internal.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <utility>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/data/primitive/Triangle.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

// In radii of the hole.
constexpr double CellSide = 0.25;
constexpr double Widest = 0.25, Shortest = 3.0;  // the usual test of other triangles is quick
constexpr double LeastStep = 0.01;

constexpr std::size_t SlotCount = 4096;
constexpr double Nowhere = std::numeric_limits<double>::quiet_NaN();

int LongestEdge(const std::array<GPointDouble, 3>& corners) {
    const auto square = [&](int k) {
        return (corners[std::size_t(NextCorner(k))] - corners[std::size_t(k)]).SquareLength();
    };
    return std::max({0, 1, 2}, [&](int k, int l) { return square(k) < square(l); });
}

}  // namespace

SliverCoverage::SliverCoverage(const PointCloud& cloud, double holeSize, double minimumCosine)
    : m_Cloud(cloud), m_Radius(holeSize / 2), m_MinimumCosine(minimumCosine) {}

SliverCoverage::Cell SliverCoverage::Ask(const GPointDouble& middle) const {
    Cell cell{middle, {Nowhere, Nowhere, Nowhere}, {}};
    const Data::Cloud::PointInfo nearest = m_Cloud.Convert().GetClosestSelectedComp(middle, nullptr, m_Radius);
    if (!nearest.Point) return cell;
    cell.Nearest = nearest.Subset->GetMatrix() * GPointDouble(*nearest.Point);
    if (m_MinimumCosine >= 0.0) {
        using enum Data::Cloud::ScanFeatureStorage;
        cell.ScannedAlong = Data::Cloud::GCloudSubset::GetScanningDirectionOfPoint(nearest, false, None).Normalized();
    }
    return cell;
}

const SliverCoverage::Cell& SliverCoverage::CellAt(const GPointDouble& p) {
    if (m_Cells.empty()) m_Cells.resize(SlotCount, {{Nowhere, Nowhere, Nowhere}, {}, {}});
    const double side = CellSide * m_Radius;
    GPointDouble middle;
    std::uint64_t hash = 0;
    for (int axis = 0; axis < 3; ++axis) {
        middle[axis] = (std::floor(p[axis] / side) + 0.5) * side;
        hash = (hash ^ std::bit_cast<std::uint64_t>(middle[axis])) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 32;
    }
    Cell& cell = m_Cells[hash % SlotCount];
    const bool isKnown = cell.Middle.x == middle.x && cell.Middle.y == middle.y && cell.Middle.z == middle.z;
    return isKnown ? cell : cell = Ask(middle);
}

// Halves the triangle towards the place. No point may be near to the middle of a longest edge.
bool SliverCoverage::IsOpenAt(std::array<GPointDouble, 3> corners, const GPointDouble& place) const {
    constexpr int deepest = 20;
    for (int depth = 0; depth <= deepest; ++depth) {
        const int longest = LongestEdge(corners);
        const GPointDouble a = corners[std::size_t(longest)], b = corners[std::size_t(NextCorner(longest))],
                           c = corners[std::size_t(PreviousCorner(longest))], middle = (a + b) * 0.5;
        if (!Ask(middle).Nearest.IsValid()) return true;
        const GVector3 cut = c - middle, alongCut = Dot(b - a, cut) / cut.SquareLength() * cut;
        const bool isBeforeB = Dot(place - middle, b - a - alongCut) > 0.0;
        corners = isBeforeB ? std::array{middle, b, c} : std::array{middle, c, a};
    }
    return false;
}

std::optional<bool> SliverCoverage::IsOverHole(const Triangle& t) {
    const std::array<GPointDouble, 3> corners{t.Corner(0), t.Corner(1), t.Corner(2)};
    const int longest = LongestEdge(corners);
    const GPointDouble& start = t.Corner(longest);
    GVector3 along = t.Corner(NextCorner(longest)) - start;
    const double length = along.Normalize();
    if (!(length > Shortest * m_Radius)) return {};
    const GVector3 toApex = t.Corner(PreviousCorner(longest)) - start, across = toApex - Dot(toApex, along) * along;
    if (!(across.Length() < Widest * m_Radius)) return {};

    const GVector3 normal = t.GetNormal(1);
    const double radius = m_Radius * (1.0 - 1e-9);  // for rounding
    const auto placeAt = [&](double at) { return start + std::min(at, length) * along + 0.5 * across; };
    // The stretch of the sliver that the point of a cell covers.
    const auto stretchOf = [&](const Cell& cell) {
        if (m_MinimumCosine >= 0.0 && cell.ScannedAlong.IsValid() && Dot(cell.ScannedAlong, normal) < m_MinimumCosine)
            return std::pair(Nowhere, Nowhere);
        const GVector3 toPoint = cell.Nearest - start;
        const double middle = Dot(toPoint, along);
        const GVector3 beside = toPoint - middle * along;
        const double half =
            std::sqrt(radius * radius - std::max(beside.SquareLength(), (beside - across).SquareLength()));
        return std::pair(middle - half, middle + half);
    };
    for (double covered = 0.0; covered < length;) {
        double reached = covered, resumed = length;
        for (double ahead = 0.8; ahead > -0.1 && reached == covered; ahead -= 0.2) {
            const auto [first, last] = stretchOf(CellAt(placeAt(covered + ahead * m_Radius)));
            if (first > covered) resumed = std::min(resumed, first);
            if (first <= covered && last > covered) reached = last;
        }
        if (!(reached > covered + LeastStep * m_Radius)) {
            if (IsOpenAt(corners, placeAt((covered + resumed) / 2))) return true;
            return {};
        }
        covered = reached;
    }
    return false;
}

}  // namespace kyl::Algo::Deformation
