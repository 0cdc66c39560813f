// The cursor steps through the subsets of a cloud, and within one through its set bits. It keeps the subset's frame at
// hand, and follows the stripes, tiles and patches only once somebody has asked for them.
#include "kyl/data/cloud/CloudCursor.h"

#include <algorithm>
#include <tuple>

#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"

namespace kyl::Data::Cloud {

using namespace Attribute;

const Math::Algebra::Matrix3x4& CloudCursorInfo::GetMatrix() const { return Subset->GetMatrix(); }
const Math::Algebra::Matrix3x4& CloudCursorInfo::GetInverseMatrix() const { return Subset->GetInverseMatrix(); }

// For each kind, the first attribute that doesn't end before the point.
struct CloudCursor::AttributeBlock {
    explicit AttributeBlock(const GCloud& cloud) : Cursors(cloud, cloud, cloud) {}

    void MoveTo(std::uint64_t pointIndex) {
        const auto move = [&](auto& cursor) {
            if (!cursor.IsAtEnd() && cursor->Last < pointIndex) cursor.MoveTo(pointIndex);
        };
        std::apply([&](auto&... cursors) { (move(cursors), ...); }, Cursors);
    }
    template <class T>
    const T* Get() const {
        const auto& cursor = std::get<CloudAttributeCursor<T>>(Cursors);
        return cursor.IsAtEnd() ? nullptr : &*cursor;
    }

    std::tuple<CloudAttributeCursor<CloudPatch>, CloudAttributeCursor<CloudStripe>, CloudAttributeCursor<CloudTile>>
        Cursors;
};

CloudCursor::CloudCursor(const GCloud& cloud, std::uint64_t start, std::optional<std::uint32_t> subset) {
    m_Info.Cloud = &cloud;
    m_EndIndex = cloud.GetNumber();
    if (start >= m_EndIndex) {
        GotoEnd();
        return;
    }
    const auto subsets = cloud.GetSubsets();
    auto first = subsets.begin(), last = subsets.end();
    if (subset && *subset < subsets.size()) {
        first += *subset;
        last = std::min(first + 2, last);
    }
    const auto found =
        std::partition_point(first, last, [&](const GCloudSubset* s) { return s->GetEndIndex() <= start; });
    const auto index = std::uint32_t(found - subsets.begin());
    for (auto s = subsets.begin(); s != found; ++s) m_GlobalStart += (*s)->GetTotalNumber();
    m_PointIndex = start;
    SetCurrentSubset(index, index == 0 ? start : start - subsets[index - 1]->GetEndIndex());
}

CloudCursor::CloudCursor() = default;

CloudCursor::CloudCursor(const CloudCursor& other)
    : CloudCursorPlace(other),
      m_Attributes(other.m_Attributes ? std::make_unique<AttributeBlock>(*other.m_Attributes) : nullptr) {}

CloudCursor& CloudCursor::operator=(const CloudCursor& other) { return *this = CloudCursor(other); }
CloudCursor::CloudCursor(CloudCursor&& other) noexcept = default;
CloudCursor& CloudCursor::operator=(CloudCursor&& other) noexcept = default;
CloudCursor::~CloudCursor() = default;

// Takes the first subset from the given one on that has a point.
void CloudCursor::SetCurrentSubset(std::uint32_t subset, std::uint64_t rank) {
    const auto subsets = GetCloud().GetSubsets();
    while (subset < subsets.size() && subsets[subset]->GetNumber() == 0) {
        m_GlobalStart += subsets[subset]->GetTotalNumber();
        ++subset;
    }
    if (subset == subsets.size()) {
        GotoEnd();
        return;
    }
    const GCloudSubset& current = *subsets[subset];
    m_Info.Subset = &current;
    m_SubsetIndex = subset;
    m_Selected = current.GetNumber();
    m_SubsetEnd = m_PointIndex - rank + m_Selected;
    m_Matrix = current.GetMatrix();
    m_InverseMatrix = current.GetInverseMatrix();
    const Collection::LightTableOfBit& bits = current.GetBitTableConst();
    if (bits.AllBitsTrue()) {
        m_Bits.reset();
        m_Position = rank;
    } else {
        m_Bits.emplace(bits, rank);
        m_Position = m_Bits->GetPosition();
    }
}

void CloudCursor::GotoEnd() {
    m_Info.Subset = nullptr;
    m_SubsetIndex = std::uint32_t(GetCloud().GetSubsets().size());
    m_PointIndex = m_EndIndex;
    m_GlobalStart = GetCloud().GetNumberGlobal();
    m_Position = m_Selected = 0;
    m_Bits.reset();
}

CloudCursor::MoveInfo CloudCursor::LeaveSubset() {
    m_GlobalStart += m_Info.Subset->GetTotalNumber();
    SetCurrentSubset(m_SubsetIndex + 1, 0);
    if (m_Attributes) FollowAttributes();
    return {true, 0};
}

CloudCursor::MoveInfo CloudCursor::MoveNext(std::uint64_t n) {
    if (n == 0 || IsAtEnd()) return {false, 0};
    if (n >= m_EndIndex - m_PointIndex) {
        GotoEnd();
        return {true, 0};
    }
    const std::uint64_t target = m_PointIndex + n;
    m_PointIndex = target;
    if (target < m_SubsetEnd) {
        const std::uint64_t step = m_Bits ? m_Bits->Increment(n) : n;
        m_Position += step;
        if (m_Attributes) FollowAttributes();
        return {false, step};
    }
    const auto subsets = GetCloud().GetSubsets();
    std::uint32_t subset = m_SubsetIndex;
    std::uint64_t end = m_SubsetEnd;
    while (end <= target) {
        m_GlobalStart += subsets[subset]->GetTotalNumber();
        end += subsets[++subset]->GetNumber();
    }
    SetCurrentSubset(subset, target - (end - subsets[subset]->GetNumber()));
    if (m_Attributes) FollowAttributes();
    return {true, 0};
}

Collection::TableCluster::Iterator CloudCursor::GetExtraDataIterator(int typeId, std::uint64_t position) const {
    if (!m_Info.Subset) return {};
    const auto container = m_Info.Subset->GetExtraData(typeId);
    return container ? container->GetIterator(position) : Collection::TableCluster::Iterator();
}

// ---- Attributes

void CloudCursor::ResetAttributeIterator() {
    m_Attributes = std::make_unique<AttributeBlock>(GetCloud());
    FollowAttributes();
}

void CloudCursor::FollowAttributes() {
    if (!IsAtEnd()) m_Attributes->MoveTo(m_PointIndex);
}

const CloudPatch* CloudCursor::GetPatch() const {
    return m_Attributes && !IsAtEnd() ? m_Attributes->Get<CloudPatch>() : nullptr;
}
const CloudStripe* CloudCursor::GetStripe() const {
    return m_Attributes && !IsAtEnd() ? m_Attributes->Get<CloudStripe>() : nullptr;
}
const CloudTile* CloudCursor::GetTile() const {
    return m_Attributes && !IsAtEnd() ? m_Attributes->Get<CloudTile>() : nullptr;
}

}  // namespace kyl::Data::Cloud
