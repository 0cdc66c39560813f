// Which points of a cloud become vertices of the tetrahedrization, and in which order.
//
// With a given spacing, the cloud is thinned out by its octree: each leaf gives one point. Where the scanning
// directions are known, it gives one for each side from which it was seen, so that both faces of a wall thinner than a
// leaf get vertices. Points come from coarse to fine, and the volume refuses those that lie too near to a vertex or a
// face: so plain parts get few.
//
// Choosing points is the costly part when they are smoothed, and needs the cloud only: it runs on all cores. Inserting
// them changes the volume, and follows in the order of the leaves: so the mesh doesn't depend on the number of threads.
#include "kyl/algo/reconstruction/cloud/iS3_GPolyMesh.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/algo/approximation/PolynomialSmoothing.h"
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/query/PointSelection.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/PointInsertion_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/CoarseToFine_internal.h"
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Cloud;
using Data::Surface::GPolyVolum;
using General::ThermProgress;
using Multithread::TBBHelper::ParallelDeterministicReduce;
using Partition::Octree3D::VoxBaseMultiPointCursor;
using Partition::Octree3D::VoxOctree3D;

namespace {

iS3_GPolyMesh::VoxelPoint PointOf(const PointInfo& point) {
    return {point, point.Subset->GetMatrix() * Math::Algebra::GPointDouble(*point.Point), {}};
}

std::vector<PointInfo> AllPoints(const Partition::Octree3D::VoxBaseMulti& octree) {
    std::vector<PointInfo> points;
    if (!octree.GetRoot()) return points;
    octree.GetRoot()->ForEachLeaf([&](const VoxOctree3D& leaf) {
        for (std::uint32_t i = 0; i < leaf.GetSubsetNumber(); ++i) points.push_back(leaf.leaf.points[i]);
    });
    return points;
}

void AddDirection(iS3_GPolyMesh::VoxelPoint& point, iS3_GPolyMesh::SubsetScanDirType& subset) {
    if (subset.Subset != point.Reference.Subset)
        subset = {point.Reference.Subset, point.Reference.Subset->FindScanDirStorage()};
    if (subset.Storage == ScanFeatureStorage::None) return;
    // The stripes of a hand-held scanner are short, and have one direction. Others looked from one place.
    const bool fromPoint = subset.Storage != ScanFeatureStorage::Stripes;
    point.Direction =
        GCloudSubset::GetScanningDirectionOfPoint(point.Reference, fromPoint, subset.Storage).Normalized();
}

// One of 16 parts of the unit sphere: four quarters of longitude by four bands of z. Bands of equal height have equal
// areas.
std::size_t BinOf(const Math::Algebra::GVector3& d) {
    const int around = d.x == 0.0 && d.y == 0.0 ? 2 : int(2.0 * (std::atan2(d.y, d.x) / std::numbers::pi + 1.0));
    const int up = int(2.0 * (d.z + 1.0));
    return std::size_t(std::min(around, 3) + 4 * std::clamp(up, 0, 3));
}

const iS3_GPolyMesh::VoxelPoint& NearestToCentroid(const iS3_GPolyMesh::VoxelPoints& points) {
    assert(!points.empty());
    const Math::Algebra::GPointDouble& first = points.front().Position;
    Math::Algebra::GVector3 sum;
    for (const auto& point : points) sum += point.Position - first;
    const Math::Algebra::GPointDouble centroid = first + sum / double(points.size());
    return *std::min_element(points.begin(), points.end(), [&](const auto& a, const auto& b) {
        return (a.Position - centroid).SquareLength() < (b.Position - centroid).SquareLength();
    });
}

// The direction of a surface, on the side from which it was seen.
Math::Algebra::GVector3 Towards(const Math::Algebra::GVector3& side, const Math::Algebra::GVector3& normal) {
    return Dot(normal, side) > 0.0 ? normal : -normal;
}

}  // namespace

iS3_GPolyMesh::iS3_GPolyMesh(const Mesh3D_internal& work)
    : MinimumSquareDistance(work.GetSqTolVolumic()),
      m_Cloud(work.Input.CloudOfPoints),
      m_Octree(work.Octree),
      m_Translation(work.Translation),
      m_Volume(work.Volume.get()),
      m_EqualityAccuracy(work.Input.EqualityAccuracy),
      m_SquareVolumicTolerance(work.SquareVolumicTolerance),
      m_SmoothingRadius(work.GetSmoothingRadius()),
      m_RecomputesNormals(work.Input.ForceRecalculationOfCloudNormals),
      m_IsSpacingAutomatic(work.IsSpacingAutomatic),
      m_MeanSpacing(work.MeanSpacing),
      m_LongestSide(work.Input.SizeTriHole) {}

void iS3_GPolyMesh::AddPointsTetra(int mode, bool, int& inserted, Thermometer* progress, std::uint64_t limit,
                                   PointSelection& refused, int options) {
    if (mode != 0)
        AddAllPointsInTetra(progress, refused, inserted, limit, options);
    else
        ParallelAddOneOrMorePointsPerVoxelInTetra(progress, refused, inserted, limit, options);
}

void iS3_GPolyMesh::AddAllPointsInTetra(Thermometer* progress, PointSelection& refused, int& inserted,
                                        std::uint64_t limit, int options) {
    const bool usesDirections = !(options & IgnoreScanDir) && m_Cloud.IsScanningDirectionDefinedOnAllPoints();
    if (m_IsSpacingAutomatic && limit == 0 && MinimumSquareDistance == 0.0 && m_EqualityAccuracy == 0.0) {
        inserted += InsertAllTogether(usesDirections, refused, progress);
        return;
    }

    ThermProgress steps(progress, double(m_Cloud.GetPointCount()));
    SubsetScanDirType subset;
    const auto withDirection = [&](const PointInfo& reference) {
        VoxelPoint point = PointOf(reference);
        if (usesDirections) AddDirection(point, subset);
        return point;
    };
    const auto insert = [&](const PointInfo& reference) {
        steps.Progress(1.0, ProgressMode::Increment);
        inserted += Insert(withDirection(reference), refused);
    };

    if (m_IsSpacingAutomatic && limit == 0 && MinimumSquareDistance != 0.0)
        for (auto coarse = CoarseToFine(m_Octree); !coarse.IsAtEnd(); coarse.Next())
            inserted += InsertIfLonely(withDirection(coarse.GetCurrent()));
    for (auto cursor = CoarseToFine(m_Octree, {.AllPoints = true}); !cursor.IsAtEnd(); cursor.Next()) {
        insert(cursor.GetCurrent());
        if (limit != 0 && std::uint64_t(inserted) > limit) return;
    }
}

// Where only duplicates keep each other out, any order gives the same tetrahedra.
int iS3_GPolyMesh::InsertAllTogether(bool usesDirections, PointSelection& refused, Thermometer* progress) {
    const std::vector<PointInfo> references = AllPoints(*m_Octree);
    std::vector<GPointDouble> inCloud, points;
    std::vector<GVector3> directions;
    SubsetScanDirType subset;
    for (const PointInfo& reference : references) {
        VoxelPoint point = PointOf(reference);
        inCloud.push_back(point.Position);
        points.push_back(point.Position + m_Translation);
        if (!usesDirections) continue;
        AddDirection(point, subset);
        directions.push_back(point.Direction);
    }
    const auto results =
        m_Volume->InsertNewPoints(points, {directions, m_Octree, inCloud}, m_SquareVolumicTolerance, progress);
    for (std::size_t i = 0; i < results.size(); ++i)
        if (results[i] == GPolyVolum::NotInsertable)
            refused.select(GCloudPointRef{references[i].Subset->GetIndexInCloud(), references[i].Index});
    return int(std::ranges::count(results, GPolyVolum::Inserted));
}

void iS3_GPolyMesh::ParallelAddOneOrMorePointsPerVoxelInTetra(Thermometer* progress, PointSelection& refused,
                                                              int& inserted, std::uint64_t limit, int options) {
    Leaves leaves;
    GetVoxels(0, leaves);
    const bool hasToFit = m_SmoothingRadius > 0.0 || m_Cloud.IsScanningDirectionDefinedOnAllPoints();  // surfaces
    const bool refusesFlatOnes = MinimumSquareDistance != 0.0 && limit == 0;
    ProgressStages stages(progress, {hasToFit ? 1.0 : 0.05, refusesFlatOnes ? 3.0 : 0.0, 1.0});
    const VoxelPoints points = FindPointsToInsert(std::move(leaves), options & IgnoreScanDir, stages.Next());
    ThermProgress lonely(stages.Next(), double(points.size()));
    if (refusesFlatOnes) {
        for (const VoxelPoint& point : points) {
            inserted += InsertIfLonely(point);
            lonely.Progress(1.0, ProgressMode::Increment);
        }
    }
    inserted += InsertVoxelPointsInTetra(refused, points, stages.Next(), limit);
}

// ---- Choosing points

void iS3_GPolyMesh::GetVoxels(const VoxBaseMulti* octree, int all, Leaves& leaves) {
    const VoxOctree3D* leaf = nullptr;
    for (auto cursor = CoarseToFine(octree, {.Leaf = &leaf}); !cursor.IsAtEnd(); cursor.Next()) leaves.push_back(leaf);
    if (!all || !octree || !octree->GetRoot()) return;
    for (const VoxOctree3D* known : leaves) const_cast<VoxOctree3D*>(known)->isMarked = true;
    octree->GetRoot()->ForEachLeaf([&](VoxOctree3D& other) {
        if (!other.isMarked && other.GetSubsetNumber() > 0) leaves.push_back(&other);
        other.isMarked = false;
    });
}

iS3_GPolyMesh::VoxelPoints iS3_GPolyMesh::FindPointsToInsert(Leaves leaves, bool ignoreDirections,
                                                             Thermometer* progress) const {
    constexpr std::size_t grain = 200;  // leaves for each task, so that its work outweighs its start
    const bool usesDirections = !ignoreDirections && m_Cloud.IsScanningDirectionDefinedOnAllPoints();
    return ParallelDeterministicReduce(
        Multithread::Indices<std::size_t>(0, leaves.size(), grain), VoxelPoints(),
        [&](const auto& chunk, VoxelPoints points) {
            DirectionBins bins;
            SubsetScanDirType subset;
            for (const std::size_t i : chunk) {
                if (usesDirections)
                    ExtractPointsToInsert_WithScanDir(*leaves[i], bins, points, subset);
                else
                    ExtractPointsToInsert_NoScanDir(*leaves[i], points);
            }
            return points;
        },
        [](VoxelPoints left, const VoxelPoints& right) {
            left.insert(left.end(), right.begin(), right.end());
            return left;
        },
        progress);
}

bool iS3_GPolyMesh::ExtractVoxelPointData(const VoxOctree3D& leaf, VoxelPoint& point, std::uint32_t i) {
    point = PointOf(leaf.leaf.points[i]);
    return true;
}

bool iS3_GPolyMesh::ExtractVoxelPointDataWithScanDir(const VoxOctree3D& leaf, VoxelPoint& point, std::uint32_t i,
                                                     SubsetScanDirType& subset) {
    ExtractVoxelPointData(leaf, point, i);
    AddDirection(point, subset);
    return true;
}

void iS3_GPolyMesh::ExtractPointsToInsert_NoScanDir(const VoxOctree3D& leaf, VoxelPoints& points) const {
    if (leaf.GetSubsetNumber() == 0) return;
    ExtractVoxelPointData(leaf, points.emplace_back(), leaf.GetRepresentativeIndex());
    Smooth(points.back());
}

void iS3_GPolyMesh::ExtractPointsToInsert_WithScanDir(const VoxOctree3D& leaf, DirectionBins& bins, VoxelPoints& points,
                                                      SubsetScanDirType& subset) const {
    for (VoxelPoints& bin : bins) bin.clear();
    const std::uint32_t count = leaf.GetSubsetNumber();
    for (std::uint32_t i = 0; i < count; ++i) {
        VoxelPoint point;
        ExtractVoxelPointDataWithScanDir(leaf, point, i, subset);
        bins[BinOf(point.Direction)].push_back(point);
    }

    struct Candidate {
        VoxelPoint Point;
        std::size_t Count;
        bool IsActive = true;
    };
    std::vector<Candidate> candidates;
    const std::size_t fewest = std::max<std::size_t>(count / 10, 1);  // a direction with fewer points is noise
    for (const VoxelPoints& bin : bins) {
        if (bin.size() < fewest) continue;
        VoxelPoint point = NearestToCentroid(bin);
        const GVector3 normal = m_RecomputesNormals || m_SmoothingRadius != 0.0
                                    ? GVector3()
                                    : GCloudSubset::GetNormalExtraDataOfPoint(point.Reference);
        if (normal.IsValid())
            point.Direction = Towards(point.Direction, normal);
        else
            Smooth(point);
        candidates.push_back({point, bin.size()});
    }
    // Directions less than a right angle apart are those of one side.
    for (std::size_t i = 0; i < candidates.size(); ++i) {
        Candidate& a = candidates[i];
        if (!a.IsActive) continue;
        for (std::size_t j = i + 1; j < candidates.size(); ++j) {
            Candidate& b = candidates[j];
            if (b.IsActive && Dot(a.Point.Direction, b.Point.Direction) > 0.0)
                (a.Count < b.Count ? a : b).IsActive = false;
        }
    }
    for (const Candidate& candidate : candidates)
        if (candidate.IsActive) points.push_back(candidate.Point);
}

void iS3_GPolyMesh::Smooth(VoxelPoint& point) const {
    const bool hasDirection = !point.Direction.equals(GVector3());
    GVector3 normal;
    if (m_SmoothingRadius > 0.0) {
        Partition::Selection::SelPrcNormalComputation neighbours(m_SmoothingRadius, point.Position,
                                                                 std::numeric_limits<std::uint32_t>::max(), nullptr);
        const GPointDouble smoothed =
            Approximation::PolynomialSmoothing::ComputePointOnSurface(neighbours, point.Reference, normal, *m_Octree);
        if (!normal.IsValid()) return;
        point.Position = smoothed;
    } else if (!hasDirection || CalculateNormal(*m_Octree, point.Reference, &point.Direction, normal) != 0) {
        return;
    }
    if (hasDirection && normal.IsValid()) point.Direction = Towards(point.Direction, normal);
}

// ---- Inserting them

int iS3_GPolyMesh::Offer(const VoxelPoint& point, double squareFaceDistance, double squareVertexDistance) {
    const GVector3* const direction = point.Direction.equals(GVector3()) ? nullptr : &point.Direction;
    return InsertPoint(*m_Volume, point.Position + m_Translation,
                       {.FaceDistance = squareFaceDistance,
                        .VertexDistance = squareVertexDistance,
                        .Tolerance = m_EqualityAccuracy,
                        .Direction = direction,
                        .CloudOctree = m_Octree,
                        .LookupPoint = &point.Position});
}

// Of a flat wall, only the rim would become vertices, and no surface would be found between them. So before points are
// refused for lying on a face, those go in that have no vertex within two spacings. With four, boxes got holes. The
// sides of triangles then are up to twice as long, and one spacing more: nearer vertices keep them within the caller's
// limit.
int iS3_GPolyMesh::InsertIfLonely(const VoxelPoint& point) {
    const double farthest = m_LongestSide > 0.0 ? (m_LongestSide - m_MeanSpacing) / 2.0 : HUGE_VAL;
    const double distance = std::max(std::min(2.0 * m_MeanSpacing, farthest), std::sqrt(MinimumSquareDistance));
    return Offer(point, 0.0, distance * distance) == GPolyVolum::Inserted;
}

int iS3_GPolyMesh::Insert(const VoxelPoint& point, PointSelection& refused) {
    const int result = Offer(point, MinimumSquareDistance, m_SquareVolumicTolerance);
    if (result == GPolyVolum::NotInsertable)
        refused.select(GCloudPointRef{point.Reference.Subset->GetIndexInCloud(), point.Reference.Index});
    return result == GPolyVolum::Inserted;
}

int iS3_GPolyMesh::InsertVoxelPointsInTetra(PointSelection& refused, const VoxelPoints& points, Thermometer* progress,
                                            std::uint64_t limit) {
    ThermProgress steps(progress, double(points.size()));
    int inserted = 0;
    for (const VoxelPoint& point : points) {
        if (limit != 0 && std::uint64_t(inserted) >= limit) break;
        inserted += Insert(point, refused);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    return inserted;
}

}  // namespace kyl::Algo::Reconstruction
