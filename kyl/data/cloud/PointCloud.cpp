// A handle shares its cloud with its copies, and passes each operation on to it; codes and flags of the cloud become
// enumerators.
#include "kyl/data/cloud/PointCloud.h"

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/partition/PartialVoxBaseMulti.h"

namespace kyl::Data::Cloud {

using General::GetFactoryTypeId;

PointCloud::PointCloud() : m_Cloud(std::make_shared<GCloud>()) {}
PointCloud::PointCloud(GCloud&& cloud) : m_Cloud(std::make_shared<GCloud>(std::move(cloud))) {}
PointCloud::PointCloud(GCloud* cloud) : PointCloud(std::unique_ptr<GCloud>(cloud)) {}
PointCloud::PointCloud(std::unique_ptr<GCloud> cloud)
    : m_Cloud(cloud ? std::shared_ptr<GCloud>(std::move(cloud)) : std::make_shared<GCloud>()) {}
PointCloud::PointCloud(GCloud* cloud, Conversion::DontTakeOwnership)
    : m_Cloud(cloud ? std::shared_ptr<GCloud>(cloud, [](GCloud*) {}) : std::make_shared<GCloud>()) {}

PointCloud PointCloud::Clone() const { return PointCloud(std::make_unique<GCloud>(*m_Cloud, false)); }

// ---- Points

std::size_t PointCloud::GetPointCount() const { return m_Cloud->GetNumber(); }
Math::Algebra::GPointDouble PointCloud::GetPoint(std::size_t i) const { return m_Cloud->GetPoint(i); }
void PointCloud::AddPoint(const GPointDouble& point) { m_Cloud->AddPointInMemory(point); }

PointCloud::ExitCodeAddPoint PointCloud::AddPoint(const GCloudPointData& point, bool allowReframe) {
    const int subset = m_Cloud->AddPoint(point, allowReframe);
    if (subset >= 0) return ExitCodeAddPoint::Success;
    return subset == -1 ? ExitCodeAddPoint::Refused : ExitCodeAddPoint::Failure;
}

bool PointCloud::AddCloud(const PointCloud& other, Thermometer* progress) {
    return m_Cloud->Append(*other.m_Cloud, progress, Partition::Octree3D::ReplaceWorst);
}

PointCloud::iterator PointCloud::begin() { return CloudRange<0, Component::Coordinate>(*this, {}).begin(); }
PointCloud::iterator PointCloud::end() { return CloudRange<0, Component::Coordinate>(*this, {}).end(); }
PointCloud::const_iterator PointCloud::begin() const { return CloudRange<1, Component::Coordinate>(*this, {}).begin(); }
PointCloud::const_iterator PointCloud::end() const { return CloudRange<1, Component::Coordinate>(*this, {}).end(); }
PointCloud::const_iterator PointCloud::cbegin() const { return begin(); }
PointCloud::const_iterator PointCloud::cend() const { return end(); }

// ---- Geometry

Primitive::GBBox PointCloud::ComputeBoundingBox() const { return {m_Cloud->GetLowerPoint(), m_Cloud->GetUpperPoint()}; }

Math::Algebra::GPointDouble PointCloud::ComputeCentroid() const {
    GPointDouble centroid;
    m_Cloud->GetCentroid(centroid);
    return centroid;
}

double PointCloud::ComputeMaxDimension() const { return m_Cloud->GetMaxDimension(); }
bool PointCloud::Transform(const Matrix3x4& matrix) { return *m_Cloud *= matrix; }
void PointCloud::Translate(const GVector3& translation) { *m_Cloud += translation; }

PointCloud::ExitCodeComputeNormal PointCloud::ComputeNormals(double radius, bool perPatch, bool firstPatch,
                                                             bool keepExisting, Thermometer* progress) {
    using Flag = GCloud::NormalsFlag;
    const int flags =
        perPatch * Flag::WithinPatches | firstPatch * Flag::FirstPatchOnly | keepExisting * Flag::KeepKnown;
    const int code = m_Cloud->ComputePointNormals(radius, flags, progress);
    return code >= 0 && code <= 4 ? ExitCodeComputeNormal(code) : ExitCodeComputeNormal::Failure;
}

// ---- Scanner attributes and extra data

bool PointCloud::AddExtraData(int typeId) { return m_Cloud->AddExtraData(typeId); }
bool PointCloud::DeleteExtraData(int typeId) { return m_Cloud->DeleteExtraData(typeId); }
bool PointCloud::IsExtraDataDefinedOnAllPoints(int typeId) const {
    return m_Cloud->IsExtraDataDefinedOnAllPoints(typeId);
}
bool PointCloud::IsScanningDirectionDefinedOnAllPoints() const {
    return m_Cloud->IsScanningDirectionDefinedOnAllPoints();
}
bool PointCloud::IsScanningPositionDefinedOnAllPoints() const {
    return m_Cloud->IsScanningPositionDefinedOnAllPoints();
}

template <class T>
unsigned PointCloud::GetAttributeCount() const {
    return m_Cloud->GetTotalAttributeCount(GetFactoryTypeId<T>(), false);
}
template <class T>
bool PointCloud::IsAttributeDefined(bool onAllPoints) const {
    return m_Cloud->IsAttributeDefined(GetFactoryTypeId<T>(), onAllPoints);
}
template unsigned PointCloud::GetAttributeCount<Attribute::CloudPatch>() const;
template unsigned PointCloud::GetAttributeCount<Attribute::CloudStripe>() const;
template unsigned PointCloud::GetAttributeCount<Attribute::CloudTile>() const;
template bool PointCloud::IsAttributeDefined<Attribute::CloudPatch>(bool) const;
template bool PointCloud::IsAttributeDefined<Attribute::CloudStripe>(bool) const;
template bool PointCloud::IsAttributeDefined<Attribute::CloudTile>(bool) const;

bool PointCloud::NewPatch(std::size_t id, const GPointDouble* position, const GVector3* direction,
                          const std::string* name) {
    return m_Cloud->NewPatch(id, position, direction, name);
}
bool PointCloud::NewStripe(const GPointDouble* position, const GVector3* direction, const std::string* name) {
    return m_Cloud->NewStripe(name ? *name : std::string(), direction ? *direction : GVector3(), position);
}
bool PointCloud::NewTile(std::size_t id, unsigned rows, unsigned columns, const GPointDouble* position,
                         const GVector3* direction) {
    return m_Cloud->NewTile(id, rows, columns, direction, position);
}

// ---- Search structures and memory

void PointCloud::CreateSpaceTree(SpaceTreeWaitMode wait) {
    m_Cloud->NormalTableReset();
    m_Cloud->OptimStructEnable(GCloud::WaitMode(wait), nullptr, nullptr);
}
void PointCloud::DeleteSpaceTree() {
    m_Cloud->OptimStructDisable();
    m_Cloud->NormalTableReset();
}
bool PointCloud::HasSpaceTree() const {
    const int state = m_Cloud->GetOptimStructState();
    return state == GCloud::OctreeState::Filling || state == GCloud::OctreeState::Ready;
}
void PointCloud::CreateDensitySpaceTree(double size, bool onePointPerVoxel, bool worstPoint) {
    m_Cloud->NormalTableCreate(size, nullptr, onePointPerVoxel + 2 * worstPoint);
}
bool PointCloud::HasDensitySpaceTree() const { return m_Cloud->NormalTableGet() != nullptr; }

bool PointCloud::Compact() { return m_Cloud->Compact(true); }
void PointCloud::UnshareAllData() { m_Cloud->SetThreadSafe(); }

}  // namespace kyl::Data::Cloud
