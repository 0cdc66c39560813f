// The points around a place in the octree of a cloud, for the plane that fits them. They come nearest cells first, up
// to a greatest number, and are kept as sums, not as a list:
//
//     SelPrcNormalComputation neighbours(radius, centre, 128, nullptr);
//     Select(ConstructVoxOcExplo3D(cloud), neighbours, nullptr, nullptr, nullptr, nullptr);
//     const std::array<double, 6> covariance = neighbours.GetMatrix(nullptr);
//
// With a scanning direction, points that were scanned from the other side are left out, and the others weigh more the
// better the directions agree; of a stripe, 11 points are taken at most. Directions of single points don't count.
//
// For another search call Init. Around the same centre, it keeps what was learnt about the subsets. Each thread needs
// an object of its own.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Data::Cloud {
class GCloudAttributeSetBase;
class GCloudExtraDataContainer;
enum class ScanFeatureStorage;
namespace Attribute {
class RangeAttribute;
}
}  // namespace kyl::Data::Cloud

namespace kyl::Partition::Selection {

struct SelPrcNormalComputation : SelectProc3D {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using GCloudSubset = Data::Cloud::GCloudSubset;
    using ScanFeatureStorage = Data::Cloud::ScanFeatureStorage;

    // What is known about a subset. Positions, directions and sums are in its frame.
    struct SubsetScanDirType {
        struct Attribute {
            const Data::Cloud::Attribute::RangeAttribute* m_Range;
            std::uint32_t m_Count;  // points taken from it
            GVector3 m_Direction;   // as stored; may be null
        };

        SubsetScanDirType(const GCloudSubset* subset, ScanFeatureStorage storage, const GPointDouble& centre,
                          const GVector3* scanDir);
        void Reset();  // the sums and counts
        // The direction towards the scanner that is stored for a point, and the attribute around the point, if that is
        // where it stands. Without one the direction stays, and the result is null.
        Attribute* GetScanDir(std::uint32_t pointIndex, GVector3& dir);

        const GCloudSubset* m_Subset;
        std::vector<Attribute> m_Attributes;  // those met so far
        std::shared_ptr<Data::Cloud::GCloudExtraDataContainer> m_ScanDirExtraData;
        Data::Cloud::GCloudAttributeSetBase* m_AttributeSet = nullptr;
        GPointDouble m_LocalCenter;
        GVector3 m_LocalScanDir;
        // With d from the point to the centre, times the weight: x, y, z, xx, xy, xz, yy, yz, zz, 1.
        std::array<double, 10> m_Moments{};
        ScanFeatureStorage m_Storage;
    };

    SelPrcNormalComputation() { Clear(); }
    // Unless it is null, the direction points towards the scanner.
    SelPrcNormalComputation(double radius, const GPointDouble& center, std::uint32_t maxSize, const GVector3* scanDir);

    void SetScanDir(const GVector3* dir);
    void Init(double radius, const GPointDouble& center, std::uint32_t maxSize);
    void Clear();                                 // no place and no points
    void ResetCache() { m_SubsetCache.clear(); }  // for when the cloud has changed
    void SetUsedVoxels(std::vector<Octree3D::VoxOctree3D*>* leaves) { m_UsedVoxels = leaves; }  // lists those looked at

    std::uint32_t GetNumber() const { return m_Number; }  // of points found
    std::uint32_t GetMaxSize() const { return m_MaxSize; }
    bool IsFull() const { return m_Number >= m_MaxSize; }
    const GPointDouble& GetCenter() const { return m_Center; }
    double GetRadius() const { return m_Radius; }
    // False without points, and when they come from single stripes only, or from two: these lie in narrow bands.
    bool IsSelectionValid() const;
    // The products of the offsets from the centroid, summed up with their weights: xx, xy, xz, yy, yz, zz. All 0
    // without points. The mean offset, which may be null, gets the way from the centroid to the centre.
    std::array<double, 6> GetMatrix(GPointDouble* meanOffset) const;

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    int SelectPointsInVoxel(VoxOcExplo3D* leaf);  // 1 when there are enough points, else 0
    int ShouldSelLstBeSmaller(const GPointDouble& a, const GPointDouble& b) const {  // for the corners of a cloud's box
        return 0.01 * (a - b).SquareLength() > m_SquaredRadius;
    }
    SubsetScanDirType* FindSubsetInfo(const GCloudSubset* subset, bool withScanFeature);

    bool m_HasScanDir = false;
    GVector3 m_ScanDir;
    std::uint32_t m_Number;
    std::uint32_t m_MaxSize;
    double m_WeightFactor;  // of all points: keeps the sums over small neighbourhoods away from 0
    GPointDouble m_Center;
    double m_Radius;
    double m_SquaredRadius;
    std::vector<SubsetScanDirType> m_SubsetCache;
    std::vector<Octree3D::VoxOctree3D*>* m_UsedVoxels = nullptr;
};

}  // namespace kyl::Partition::Selection
