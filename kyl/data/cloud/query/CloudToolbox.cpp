// The normal at a point is the direction in which its neighbours spread least. If they are too few, or lie nearly on a
// line, the search is widened up to nine times the radius.
#include "kyl/data/cloud/query/CloudToolbox.h"

#include <algorithm>
#include <Eigen/Eigenvalues>
#include <utility>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/LeastSpread_internal.h"
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Algo::CloudToolbox {

using Data::Cloud::CloudRange;
using Data::Cloud::GCloudSubset;
using Data::Cloud::ScanFeatureStorage;
using Data::Primitive::ColorValue;
using Partition::Octree3D::VoxBaseMulti;
using Partition::Octree3D::VoxOcExplo3D;
using Partition::Selection::SelPrcNormalComputation;
namespace Component = Data::Cloud::Component;

// The count is looked at first, so that no octree is asked for a spacing that a single point can't
// have.
double ComputeMeanDistance(const PointCloud& cloud) {
    return cloud.GetPointCount() < 2 ? 1.0 : cloud.Convert().GetOctree(true)->GetAvgDistPoint();
}

namespace {

// Whether points with this covariance lie in an area, and not nearly on a line: 100 is the greatest ratio of its first
// two eigenvalues.
bool SpreadsOverArea(const std::array<double, 6>& covariance) {
    // The six numbers are the upper triangle of the symmetric matrix, row by row. The array from
    // GetMatrix is read in this order.
    const auto& [xx, xy, xz, yy, yz, zz] = covariance;
    Eigen::Matrix3d matrix;
    matrix << xx, xy, xz, xy, yy, yz, xz, yz, zz;
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;
    const Eigen::Vector3d& values = solver.computeDirect(matrix, Eigen::EigenvaluesOnly).eigenvalues();
    // Eigenvalues come in ascending order, so the ratio compares the greatest with the middle one.
    // That alone would let points in a single place pass, as 0 <= 100 * 0 holds. Their minors are
    // 0 too, and turn them down.
    const double greatestMinor =
        std::max({std::abs(yy * zz - yz * yz), std::abs(xx * zz - xz * xz), std::abs(xx * yy - xy * xy)});
    return values[2] <= 100.0 * values[1] && greatestMinor >= Math::Utility::s_AbsoluteAccuracy;
}

std::uint32_t CountInside(const VoxOcExplo3D& place, const GBBox& box) {
    // Widens the box by the margin on each side. Written as a negated "and", the test also turns
    // down coordinates that aren't numbers.
    const auto isInside = [&](const GPointDouble& p, double margin) {
        for (int axis = 0; axis < 3; ++axis) {
            const double low = box.GetLowerPt()[axis], high = box.GetUpperPt()[axis];
            if (!(low < p[axis] + margin && p[axis] - margin < high)) return false;
        }
        return true;
    };
    // Skips missing children and cells that can't touch the box. With a box from 0 to 10, a cell
    // of size 4 centred at -3 is still searched, as -3 + 4 > 0, though it ends at -1; one centred
    // at -4 is dropped. Searching too much costs time but doesn't change the count, since points
    // are tested one by one in the leaves.
    if (!place.voxel || !isInside(place.centre, place.size)) return 0;  // twice as far as the cell reaches

    std::uint32_t count = 0;
    if (place.voxel->IsInternal()) {
        for (int i = 0; i < 8; ++i) count += CountInside(place.Child(i), box);
    } else {
        for (std::uint32_t i = 0; i < place.voxel->GetSubsetNumber(); ++i) {
            const auto point = Partition::Octree3D::VoxOctree3D::GetLeafPoint(place.voxel, i);
            count += isInside(point.Subset->GetMatrix() * GPointDouble(*point.Point), 0.0);
        }
    }
    return count;
}

}  // namespace

std::uint32_t ComputeNumberOfPointsInBBox(const PointCloud& cloud, const GBBox& box) {
    return cloud.IsEmpty() ? 0 : CountInside(Partition::Octree3D::ConstructVoxOcExplo3D(cloud), box);
}

GVector3 GetAverageScanningDirection(const PointCloud& cloud) {
    const auto add = [&](const auto& chunk, GVector3 sum) {
        const CloudRange points(cloud, *chunk.begin(), *chunk.end(), Component::CloudScanningInfo());
        for (auto&& info : points) sum += info.GetScanningDirection();
        return sum;
    };
    // The deterministic reduction splits the indices alike on each run, whatever the number of
    // threads. The rounding of the sum, which depends on the order of adding, thus stays the same.
    // The sum has the direction of the mean, so there is no division by the count.
    const auto indices = Multithread::Indices<std::uint64_t>(0, cloud.GetPointCount(), 2048);
    return Multithread::TBBHelper::ParallelDeterministicReduce(
               indices, GVector3(), add, [](const GVector3& a, const GVector3& b) { return a + b; })
        .Normalized();
}

// The first condition rules out two handles on one cloud, which would otherwise pass for clones.
bool AreClonedCloud(const PointCloud& a, const PointCloud& b) {
    return !a.IsShallowCopy(b) && GCloud::IsClone(a.Convert(), b.Convert(), false);
}

short ComputePointNormalWithCachedOctree(SelPrcNormalComputation& neighbours, const PointInfo& point, GVector3& normal,
                                         const VoxBaseMulti& octree, std::array<double, 6>& matrix) {
    if (!point.Point || !point.Subset || !octree.GetRoot()) return 1;
    // Read before the loop, because Init sets the neighbours up anew with a wider radius on each
    // pass. They are left as the last pass made them.
    const double radius = neighbours.GetRadius();
    const GPointDouble centre = neighbours.GetCenter();
    const std::uint32_t maximum = neighbours.GetMaxSize();

    std::array<double, 6> covariance;
    for (const double factor : {1.0, 3.0, 6.0, 9.0}) {
        const bool isLast = factor == 9.0;
        neighbours.Init(radius * factor, centre, maximum);
        Select({octree.rootSide, 0.0, octree.rootCentre, octree.GetRoot()}, neighbours);
        // Eight neighbours and a spread over an area are wanted only while the search can still
        // widen. The last pass takes what it finds, provided the width below suffices.
        if (!isLast && (neighbours.GetNumber() < 8 || !neighbours.IsSelectionValid())) continue;
        covariance = neighbours.GetMatrix(nullptr);
        if (!isLast && !SpreadsOverArea(covariance)) continue;
        if (Math::Utility::FindWidth(covariance) > Math::Utility::LeastWidth) break;
        if (isLast) return 1;
    }

    // A direction of least spread has two possible signs. The stored scanning direction picks one;
    // without it, the sign stays as FindLeastSpread gives it.
    GVector3 found = Math::Utility::FindLeastSpread(covariance).Direction;
    const ScanFeatureStorage storage = point.Subset->FindScanDirStorage();
    if (storage != ScanFeatureStorage::None) {
        const bool fromPoint = storage == ScanFeatureStorage::Patches;
        const GVector3 direction = GCloudSubset::GetScanningDirectionOfPoint(point, fromPoint, storage);
        if (Dot(found, direction) < 0.0) found = -found;
    }
    // Written after the last return of 1, so that a failure can't leave half a result.
    normal = found;
    matrix = covariance;
    return 0;
}

short ComputePointNormalWithCachedOctree(SelPrcNormalComputation& neighbours, const PointInfo& point, GVector3& normal,
                                         const VoxBaseMulti& octree) {
    std::array<double, 6> matrix;
    return ComputePointNormalWithCachedOctree(neighbours, point, normal, octree, matrix);
}

void ReverseCloudInspection(PointCloud& cloud) {
    if (cloud.IsEmpty()) return;
    float low = 0.0f, high = 0.0f;
    std::as_const(cloud).Convert().GetGradientRange(low, high);
    for (ColorValue& value :
         CloudRange(cloud, Component::WriteExtraData<Data::ExtraData::CloudInspectionExtraData>())) {
        if (value.IsColour()) {
            // A value beside a colour is held as a step within a range, so it is decoded with the
            // old range and encoded with the mirrored one. In a range of -10 to 30, 5 becomes -5
            // within -30 to 10.
            value.SetCompressedValue(-value.GetCompressedValue(low, high), -high, -low);
        } else {
            value.SetValueFloat(-value.GetValueFloat());
        }
    }
}

}  // namespace kyl::Algo::CloudToolbox
