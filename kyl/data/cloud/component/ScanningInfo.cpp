#include "kyl/data/cloud/component/ScanningInfo.h"

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/math/CompressedVector32Bits.h"

namespace kyl::Data::Cloud::Component {

namespace {

// What the stripe, the tile or the patch around the point knows, the first of them that knows it.
template <class Value>
std::optional<Value> FindInAttributes(const CloudCursor& cursor, Value Attribute::RangeAttribute::*member) {
    const Attribute::RangeAttribute* const attributes[] = {cursor.GetStripe(), cursor.GetTile(), cursor.GetPatch()};
    for (const auto* const attribute : attributes) {
        const bool isAround = attribute && attribute->First <= cursor.GetPointIndex();
        if (isAround && (attribute->*member).IsValid()) return attribute->*member;
    }
    return std::nullopt;
}

}  // namespace

CloudScanningInfo::Reader::Reader(const CloudScanningInfo&, const GCloud& cloud)
    : m_StoredDirection(General::GetFactoryTypeId<ExtraData::CloudScanDirExtraData>(), cloud) {}

void CloudScanningInfo::Reader::Start(CloudCursor& cursor) {
    cursor.TrackAttributes();
    m_Point.Start(cursor);
    m_StoredDirection.Start(cursor);
    m_Position.reset();
    m_Direction.reset();
}

void CloudScanningInfo::Reader::Advance(std::uint64_t step) {
    m_Point.Advance(step);
    m_StoredDirection.Advance(step);
    m_Position.reset();
    m_Direction.reset();
}

const GPointDouble& CloudScanningInfo::Reader::GetScannerPosition() {
    if (!m_Position) {
        m_Position = FindInAttributes(*m_Cursor, &Attribute::RangeAttribute::Position);
        if (!m_Position) m_Position.emplace().InitInvalid();
    }
    return *m_Position;
}

GVector3 CloudScanningInfo::Reader::GetAttributeScanningDirection() {
    if (const auto direction = FindInAttributes(*m_Cursor, &Attribute::RangeAttribute::Orientation)) return *direction;
    const auto* const stored = static_cast<const GVector3*>(m_StoredDirection.GetAddress());
    return stored ? m_Cursor->GetMatrix() * *stored : GVector3();
}

const GVector3& CloudScanningInfo::Reader::GetScanningDirection() {
    if (!m_Direction) {
        const GPointDouble& position = GetScannerPosition();
        m_Direction = position.IsValid() ? (position - m_Cursor->GetMatrix() * GPointDouble(*m_Point)).Normalized()
                                         : GetAttributeScanningDirection();
    }
    return *m_Direction;
}

EstimatedNormal::Reader::Reader(const EstimatedNormal&, const GCloud& cloud)
    : m_Normal(General::GetFactoryTypeId<ExtraData::CloudNormalExtraData>(), cloud), m_Octree(FindOctree(&cloud)) {}

void EstimatedNormal::Reader::Start(CloudCursor& cursor) {
    m_Point.Start(cursor);
    m_Normal.Start(cursor);
}

void EstimatedNormal::Reader::Advance(std::uint64_t step) {
    m_Point.Advance(step);
    m_Normal.Advance(step);
}

GVector3 EstimatedNormal::Reader::Value(bool estimateIfMissing) const {
    GVector3 normal;
    if (const void* const stored = m_Normal.GetAddress()) {
        static_cast<const Math::Algebra::CompressedVector32Bits*>(stored)->VectorGet(normal);
        normal = m_Cursor->GetMatrix() * normal;
    }
    if (normal.IsValid() || !estimateIfMissing || !m_Octree) return normal;
    const PointInfo point{const_cast<Math::Algebra::GPointSimple*>(&*m_Point), m_Cursor->GetSubset(),
                          std::uint32_t(m_Cursor->GetPosition())};
    return CalculateNormal(*m_Octree, point, nullptr, normal) == 0 ? normal : GVector3();
}

}  // namespace kyl::Data::Cloud::Component
