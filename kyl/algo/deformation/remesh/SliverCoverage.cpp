// Space is divided into small cells. What lies nearest to the middle of one is mostly near enough to any other place in
// it; and if nothing is near there by some more, nothing is near to any place.
#include "kyl/algo/deformation/remesh/SliverCoverage_internal.h"

#include <cmath>
#include <limits>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleHole_internal.h"
#include "kyl/math/PlaceHash_internal.h"

namespace kyl::Algo::Deformation {

namespace {

// In radii of the hole.
constexpr double CellSide = 0.25;
constexpr double Reach = 1.0 + 0.87 * CellSide;  // from the middle of a cell to what is near to its corners
constexpr double Widest = 0.25, Shortest = 3.0;  // others lie over few cells, which they don't share

constexpr std::size_t SlotCount = 4096;
constexpr double Nowhere = std::numeric_limits<double>::quiet_NaN();

}  // namespace

SliverCoverage::SliverCoverage(const PointCloud& cloud, double holeSize, double minimumCosine)
    : m_Cloud(cloud), m_Radius(holeSize / 2), m_MinimumCosine(minimumCosine) {}

SliverCoverage::Cell SliverCoverage::Ask(const GPointDouble& middle) const {
    Cell cell{middle, {Nowhere, Nowhere, Nowhere}, {}};
    const Data::Cloud::PointInfo nearest = m_Cloud.Convert().GetClosestSelectedComp(middle, nullptr, Reach * m_Radius);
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
    for (int axis = 0; axis < 3; ++axis) middle[axis] = (std::floor(p[axis] / side) + 0.5) * side;
    Cell& cell = m_Cells[PlaceHash(middle) % SlotCount];
    const bool isKnown = cell.Middle.x == middle.x && cell.Middle.y == middle.y && cell.Middle.z == middle.z;
    return isKnown ? cell : cell = Ask(middle);
}

bool SliverCoverage::FindNear(const GPointDouble& place, const GVector3& normal, GPointDouble& found) {
    const double radius = m_Radius * (1.0 - 1e-9);  // for rounding
    const Cell& cell = CellAt(place);
    if (!cell.Nearest.IsValid()) return false;
    const bool isSeen =
        m_MinimumCosine < 0.0 || !cell.ScannedAlong.IsValid() || Dot(cell.ScannedAlong, normal) >= m_MinimumCosine;
    if (isSeen && (cell.Nearest - place).SquareLength() < radius * radius) {
        found = cell.Nearest;
        return true;
    }
    return Data::Primitive::FindPointNear(m_Cloud, place, m_Radius, normal, m_MinimumCosine, found);
}

bool SliverCoverage::IsLongSliver(const Triangle& t) const {
    const double length = t.LongestEdge();
    return length > Shortest * m_Radius && 2.0 * t.GetArea() < Widest * m_Radius * length;
}

bool SliverCoverage::IsOverHole(const Triangle& t) {
    const GVector3 normal = t.GetNormal(1);
    const bool isShared = IsLongSliver(t);
    const auto findNear = [&](const GPointDouble& place, GPointDouble& found) {
        return isShared ? FindNear(place, normal, found)
                        : Data::Primitive::FindPointNear(m_Cloud, place, m_Radius, normal, m_MinimumCosine, found);
    };
    return Data::Primitive::FindBarePlace(t, m_Radius, findNear).has_value();
}

}  // namespace kyl::Algo::Deformation
