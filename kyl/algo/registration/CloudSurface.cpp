#include "kyl/algo/registration/CloudSurface_internal.h"

#include "kyl/algo/approximation/CovarianceAccumulator.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Registration {

using Data::Cloud::CloudRange;
namespace Component = Data::Cloud::Component;

namespace {

// So many points show any shape well enough. More would only lie closer together than the scanner is exact.
constexpr std::size_t MostPoints = 250'000;
constexpr unsigned NeighbourCount = 12;

// Of mean square extents. Thicker neighbourhoods lie on edges or in foliage, longer ones on a single line of a scan.
constexpr double LargestThickness = 0.2, LeastWidth = 0.01;

}  // namespace

CloudSurface::CloudSurface(const GCloud& cloud) {
    const std::size_t step = (cloud.GetNumber() + MostPoints - 1) / MostPoints;
    std::vector<GPointDouble> points;
    std::size_t i = 0;
    for (const GPointDouble& p : CloudRange(cloud, Component::Coordinate()))
        if (i++ % step == 0) points.push_back(p);
    m_Tree = Partition::Octree3D::KDTree(points);

    if (!cloud.IsScanningDirectionDefinedOnAllPoints()) return;
    i = 0;
    for (auto&& info : CloudRange(cloud, Component::CloudScanningInfo()))
        if (i++ % step == 0) m_TowardsScanner.push_back(info.GetScanningDirection());
}

std::optional<CloudSurface::Foot> CloudSurface::FootOf(const GPointDouble& p) const {
    thread_local Partition::Octree3D::KNNResultSet near;
    near.Init(NeighbourCount);
    m_Tree.KnnSearch(p, near, false);
    if (near.GetResults().empty()) return {};

    Approximation::Details::CovarianceAccumulator sums;
    sums.Reference = near.GetResults().front().Point;
    for (const auto& neighbour : near.GetResults()) sums.Add(neighbour.Point, 1.0);
    const auto [xx, xy, xz, yy, yz, zz] = sums.GetScatterMatrix();
    const Matrix3x3 scatter(xx, xy, xz, xy, yy, yz, xz, yz, zz);
    const auto [length, width, thickness] = ComputeSymmetricEigenValues(scatter);
    if (!(width > LeastWidth * length) || thickness > LargestThickness * width) return {};

    GVector3 normal = ComputeSymmetricEigenVector(scatter, thickness);
    const GVector3 off = p - (m_Tree.GetCentre() + GVector3(sums.GetCentroid()));
    const GVector3 above = Dot(off, normal) * normal;
    // Beyond the border, the nearest points all lie to one side.
    if ((off - above).SquareLength() * sums.TotalWeight > length + width) return {};
    if (!m_TowardsScanner.empty() && Dot(normal, m_TowardsScanner[near.GetResults().front().Index]) < 0.0)
        normal = -normal;
    return Foot{p - above, normal};
}

}  // namespace kyl::Algo::Registration
