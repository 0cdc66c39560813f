// The dominant normal comes from a histogram of directions: 4 steps of azimuth by 4 of height cut the sphere into bins
// of equal area. Bins with less than an even share are taken for noise, or for other faces nearby.
#include "kyl/algo/approximation/NormalsNearLines_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/partition/selection/CombineSelection.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/Factory.h"

namespace kyl::Algo::Approximation {

namespace {

constexpr std::size_t Steps = 4, BinCount = Steps * Steps;  // of longitude and of height on the unit sphere

// Azimuth and height both run from -1 to 1 and are cut into 4 steps. The clamp keeps the upper end
// in the last step: for z = 1, (1 + 1) / 2 * 4 = 4 would lie one past it. So (0, 0, 1), whose
// azimuth is set to 0, falls into bin 2 + 4 * 3 = 14.
std::size_t BinOf(const GVector3& unit) {
    const double azimuth = unit.x == 0.0 && unit.y == 0.0 ? 0.0 : std::atan2(unit.y, unit.x) * std::numbers::inv_pi;
    const auto stepOf = [](double fromMinusOneToOne) {
        return std::size_t(std::clamp((fromMinusOneToOne + 1.0) / 2.0 * Steps, 0.0, Steps - 1.0));
    };
    return stepOf(azimuth) + Steps * stepOf(unit.z);
}

}  // namespace

bool HasNormalsOnAllPoints(const PointCloud& cloud) {
    return cloud.IsExtraDataDefinedOnAllPoints(General::GetFactoryTypeId<Data::ExtraData::CloudNormalExtraData>());
}

// The tree is asked for before the radius is looked at, so a cloud that yields none throws even
// when a radius is given. A wanted radius of 0, below 0 or NaN gives 2.5 times the average point
// distance.
double SearchRadiusFor(const PointCloud& cloud, double wanted) {
    const auto* const octree = CoreOf(cloud).GetOctree(true);
    if (!octree) throw Exception::ImpossibleOperation();
    return wanted > 0.0 ? wanted : 2.5 * octree->GetAvgDistPoint();
}

std::vector<PointWithNormal> GatherNormals(const PointCloud& cloud,
                                           const std::function<bool(const GPointDouble&, double)>& isNear) {
    using namespace Partition::Selection;
    std::vector<PointWithNormal> gathered;
    // Half the diagonal of a cube, about 0.87 of its edge, reaches from the centre to the corners,
    // so a cell with a near point at its rim is still entered. The exact test is left to the
    // points.
    SelectVoxels cells([&](VoxOcExplo3D* cell) {
        return isNear(cell->centre, cell->size * std::numbers::sqrt3 / 2.0) ? SelProc_VoxExplore : SelProc_VoxAllOut;
    });
    SelectElements points([&](const PointInfo& stored, SelectedComp*) {
        const GPointDouble p = stored.Subset->GetMatrix() * GPointDouble(*stored.Point);
        if (!isNear(p, 0.0)) return SelProc_CompOut;
        const GVector3 normal = Data::Cloud::GCloudSubset::GetNormalExtraDataOfPoint(stored);
        // A near point still counts as selected when its normal is dropped here. A single NaN
        // would spoil the sums of DominantNormal.
        if (normal.IsValid() && std::isfinite(normal.SquareLength())) gathered.push_back({p, normal});
        return SelProc_CompIn;
    });
    CombineSelection both(cells, points);
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(cloud), both);
    return gathered;
}

GVector3 DominantNormal(const std::vector<PointWithNormal>& points) {
    std::array<GVector3, BinCount> sums;
    std::array<std::size_t, BinCount> counts{};
    for (const PointWithNormal& p : points) {
        const std::size_t bin = BinOf(p.Normal.Normalized());
        sums[bin] += p.Normal;
        ++counts[bin];
    }
    GVector3 total;
    // Compared in integers, without rounding: of 33 points, a bin with 3 is kept (48 >= 33) and
    // one with 2 is dropped (32). Some bin always reaches the average, so the points can't all be
    // dropped. Without points the sum stays null.
    for (std::size_t bin = 0; bin < BinCount; ++bin)
        if (counts[bin] * BinCount >= points.size()) total += sums[bin];
    return total.Normalized();
}

void DumpNormals(const char* pointsName, const std::vector<PointWithNormal>& points, const char* estimateName,
                 const Multiline& line, const GVector3& estimate) {
    DebugTool::DumpEmpty& dump = DebugTool::Dump();
    if (!dump.IsActivated()) return;
    std::vector<Multiline> segments;
    for (const auto& [point, normal] : points) segments.push_back(Multiline{point, point + normal});
    dump.ListOfMultilines(pointsName, segments);
    dump.Multiline(estimateName, line.GetFirstPoint(), line.GetFirstPoint() + estimate);
}

}  // namespace kyl::Algo::Approximation
