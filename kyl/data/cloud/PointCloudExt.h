// A handle of a cloud that also stores it in files, and has more of its operations.
#pragma once

#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/ISerializeBase.h"

namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Scanner {
class StripeData;
}

namespace kyl::Data::Cloud {

class PointCloudExt : public PointCloud, public ISerializeBase {
public:
    using VoxBaseMulti = Partition::Octree3D::VoxBaseMulti;

    using PointCloud::PointCloud;
    PointCloudExt() = default;
    PointCloudExt(const PointCloud& other) : PointCloud(other) {}

    ExitCodeWrite BinaryWrite(IO::ReadWrite& stream, Thermometer* progress) const override;
    ExitCodeRead BinaryRead(IO::ReadWrite& stream, Thermometer* progress) override;  // into a new cloud

    int AddStripe(const Scanner::StripeData& stripe);  // the number of points that were accepted; -1 on failure

    // With clones of this cloud, see GCloud.h.
    void BooleanAnd(const PointCloud& other);
    void BooleanMinus(const PointCloud& other);
    void BooleanOr(const PointCloud& other);
    void BooleanNot();

    std::vector<GVector3> BuildNormalTable() const;  // empty when some points have none
    ExitCodeComputeNormal ComputePointNormalsExt(double radius, bool perPatch, bool firstPatch, bool keepExisting,
                                                 double scanningFactor, Thermometer* progress) const;
    using PointCloud::Compact;
    bool Compact(bool force);
    static bool Compact(std::vector<PointCloud>& clouds, Thermometer* progress);
    std::size_t EstimateByteSize() const;
    std::size_t MemoryGainedIfCompacted() const;
    bool Extend(const PointCloud& other);

    const VoxBaseMulti* GetDensitySpaceTree() const;  // null when there is none
    const VoxBaseMulti* GetSpaceTree() const;

    // All stored points, also those that don't belong to the cloud.
    std::size_t GetPointCountGlobal() const;
    bool GetFlagGlobal(std::size_t global) const;
    bool SetFlagGlobal(std::size_t global, bool value);
    bool SetFlagGlobal(std::size_t first, std::size_t last, bool value);
    void ResetBits(bool value);
    bool IsFull() const;

    GCloud* GetRawPointer() { return m_Cloud.get(); }
    const GCloud* GetRawPointer() const { return m_Cloud.get(); }
    template <class T>
    unsigned GetTotalAttributeCount(bool all) const;  // T is CloudPatch, CloudStripe or CloudTile
    static bool IsEqual(const PointCloud& a, const PointCloud& b);
    bool IsExtraDataShared(int typeId) const;
    bool UnshareExtraData(int typeId);
};

// The points of a cloud with the given point indices, in the order of the cloud. Indices that are too high are skipped.
PointCloud GetSubCloud(const PointCloud& source, const std::vector<std::size_t>& indices);

}  // namespace kyl::Data::Cloud
