// Chooses the points of a cloud that become vertices of its tetrahedrization, and inserts them.
//
// Either every point goes in, from coarse to fine, or each leaf of the cloud's octree gives one that stands for it. A
// leaf that was scanned from several sides, such as one with a thin wall in it, gives one for each side.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/data/primitive/PointInfo.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Data {
namespace Cloud {
class PointSelection;
enum class ScanFeatureStorage;
}  // namespace Cloud
namespace Surface {
class GPolyVolum;
}  // namespace Surface
}  // namespace kyl::Data
namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
class VoxOctree3D;
}  // namespace kyl::Partition::Octree3D

namespace kyl::Algo::Reconstruction {

class Mesh3D_internal;

class iS3_GPolyMesh {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using GPolyhedron = Data::Surface::GPolyhedron;
    using PointCloud = Data::Cloud::PointCloud;
    using PointSelection = Data::Cloud::PointSelection;
    using Thermometer = General::Thermometer;
    using VoxBaseMulti = Partition::Octree3D::VoxBaseMulti;
    using VoxOctree3D = Partition::Octree3D::VoxOctree3D;
    using Leaves = std::vector<const VoxOctree3D*>;

    // A point on its way into the tetrahedra.
    struct VoxelPoint {
        Data::Cloud::PointInfo Reference;
        GPointDouble Position;  // in the world; smoothing moves it
        GVector3 Direction;     // towards the scanner, or the normal on that side; null: not known
    };
    using VoxelPoints = std::vector<VoxelPoint>;

    // Where a subset keeps its scanning directions: looked up once for many points.
    struct SubsetScanDirType {
        const Data::Cloud::GCloudSubset* Subset = nullptr;
        Data::Cloud::ScanFeatureStorage Storage{};
    };

    // By the direction from which points were scanned: four steps around the z axis, times four of height.
    using DirectionBins = std::array<VoxelPoints, 16>;

    enum Option : int { IgnoreScanDir = 4 };

    explicit iS3_GPolyMesh(const Mesh3D_internal& work);  // with its octree and volume, which it borrows

    // mode 0: some points of each leaf; else all points. inserted is counted on, up to the limit, unless that is 0.
    // Points that the volume can't take are selected in "refused".
    void AddPointsTetra(int mode, bool, int& inserted, Thermometer* progress, std::uint64_t limit,
                        PointSelection& refused, int options);
    void AddAllPointsInTetra(Thermometer* progress, PointSelection& refused, int& inserted, std::uint64_t limit,
                             int options);
    void ParallelAddOneOrMorePointsPerVoxelInTetra(Thermometer* progress, PointSelection& refused, int& inserted,
                                                   std::uint64_t limit, int options);

    // ---- Steps

    // The leaves that stand for the surface on some level of the octree, from coarse to fine. all: then also the others
    // that have points.
    static void GetVoxels(const VoxBaseMulti* octree, int all, Leaves& leaves);
    void GetVoxels(int all, Leaves& leaves) const { GetVoxels(m_Octree, all, leaves); }
    // In the order of the leaves. On all cores.
    VoxelPoints FindPointsToInsert(Leaves leaves, bool ignoreDirections, Thermometer* progress) const;
    void ExtractPointsToInsert_NoScanDir(const VoxOctree3D& leaf, VoxelPoints& points) const;
    void ExtractPointsToInsert_WithScanDir(const VoxOctree3D& leaf, DirectionBins& bins, VoxelPoints& points,
                                           SubsetScanDirType& subset) const;  // the bins only lend their memory
    static bool ExtractVoxelPointData(const VoxOctree3D& leaf, VoxelPoint& point, std::uint32_t i);  // always true
    static bool ExtractVoxelPointDataWithScanDir(const VoxOctree3D& leaf, VoxelPoint& point, std::uint32_t i,
                                                 SubsetScanDirType& subset);
    // Returns how many were inserted.
    int InsertVoxelPointsInTetra(PointSelection& refused, const VoxelPoints& points, Thermometer* progress,
                                 std::uint64_t limit);

    struct RevertResult {
        enum : int {
            Done = 0,
            NoScanner = 1,  // nothing is known about it
            NoPieces = 2,   // the mesh has no triangle, or they could not be told apart
        };
    };
    // Turns each piece of a mesh to the side from which the points near it were scanned. (iS3_GPolyMeshOrientation.cpp)
    static int RevertWithScanDirection(GPolyhedron& mesh, const PointCloud& cloud, Thermometer* progress);

    // Points nearer than this to a face between the vertices so far stay out, so that plain parts get few. 0: none
    // does.
    double MinimumSquareDistance;

private:
    int Insert(const VoxelPoint& point, PointSelection& refused);                                // 1 or 0
    int InsertIfLonely(const VoxelPoint& point);                                                 // the same
    int InsertAllTogether(bool usesDirections, PointSelection& refused, Thermometer* progress);  // how many
    int Offer(const VoxelPoint& point, double squareFaceDistance, double squareVertexDistance);
    void Smooth(VoxelPoint& point) const;

    const PointCloud& m_Cloud;
    const VoxBaseMulti* m_Octree;
    const GVector3 m_Translation;
    Data::Surface::GPolyVolum* m_Volume;
    double m_EqualityAccuracy;
    double m_SquareVolumicTolerance;
    double m_SmoothingRadius;
    bool m_RecomputesNormals;
    bool m_IsSpacingAutomatic;
    double m_MeanSpacing;
    double m_LongestSide;  // of triangles; 0 or less: any
};

}  // namespace kyl::Algo::Reconstruction
