// Walks over the points of a cloud, subset by subset. This is the engine of CloudRange, which most callers want.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "kyl/data/extradata/CloudCursorInfo.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/table/TableBits.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Cloud {

namespace Attribute {
class CloudPatch;
class CloudStripe;
class CloudTile;
}  // namespace Attribute

// Where a cursor stands: all of it that is copied as it is.
struct CloudCursorPlace {
    CloudCursorInfo m_Info;
    std::optional<Collection::LightTableOfBit::Iterator> m_Bits;  // only when some bits of the subset are off
    std::uint64_t m_Position = 0;
    std::uint64_t m_Selected = 0;  // points of the subset
    std::uint64_t m_PointIndex = 0;
    std::uint64_t m_SubsetEnd = 0;    // point index behind the subset
    std::uint64_t m_GlobalStart = 0;  // stored points in the subsets before
    std::uint64_t m_EndIndex = 0;     // points of the cloud
    std::uint32_t m_SubsetIndex = 0;
    Math::Algebra::Matrix3x4 m_Matrix, m_InverseMatrix;
};

// It belongs to one thread, and must not outlive its cloud. When subsets, bits or points of the cloud change, make a
// new one.
class CloudCursor : private CloudCursorPlace {
public:
    using Matrix3x4 = Math::Algebra::Matrix3x4;

    struct MoveInfo {
        bool SubsetChanged;  // also at the end
        std::uint64_t Step;  // the positions advanced in the same subset
    };

    // From a point index on; at the end when it is too high. The subset, if known, holds that point or is the one
    // before it.
    CloudCursor(const GCloud& cloud, std::uint64_t start, std::optional<std::uint32_t> subset = {});
    CloudCursor();  // only to be assigned to, or destroyed
    CloudCursor(const CloudCursor& other);
    CloudCursor(CloudCursor&& other) noexcept;
    CloudCursor& operator=(const CloudCursor& other);
    CloudCursor& operator=(CloudCursor&& other) noexcept;
    ~CloudCursor();

    bool IsAtEnd() const { return !m_Info.Subset; }
    std::uint64_t GetPointIndex() const { return m_PointIndex; }
    const GCloud& GetCloud() const { return *m_Info.Cloud; }
    const GCloudSubset* GetSubset() const { return m_Info.Subset; }  // null at the end
    std::uint32_t GetSubsetIndex() const { return m_SubsetIndex; }
    std::uint64_t GetPosition() const { return m_Position; }  // storage position in the subset
    std::uint64_t GetGlobalIndex() const { return m_GlobalStart + m_Position; }
    const CloudCursorInfo& GetInfo() const { return m_Info; }
    const Matrix3x4& GetMatrix() const { return m_Matrix; }  // of the subset
    const Matrix3x4& GetInverseMatrix() const { return m_InverseMatrix; }

    MoveInfo Increment() {  // not at the end
        std::uint64_t step = 1;
        if (m_Bits) {
            step = m_Bits->Increment();
        } else if (m_Position + 1 >= m_Selected) {
            step = 0;
        }
        ++m_PointIndex;
        if (step == 0) [[unlikely]]
            return LeaveSubset();
        m_Position += step;
        if (m_Attributes) [[unlikely]]
            FollowAttributes();
        return {false, step};
    }
    MoveInfo MoveNext(std::uint64_t n);  // on by n points, and no further than the end

    // On the values of the current subset, from a storage position on. At its end for ever without such values.
    Collection::TableCluster::Iterator GetExtraDataIterator(int typeId, std::uint64_t position) const;

    // From then on the cursor knows the attributes around its point. They may begin behind the point: look at First.
    // Null when there is no further one.
    void TrackAttributes() {
        if (!m_Attributes) ResetAttributeIterator();
    }
    void ResetAttributeIterator();  // after attributes have changed
    const Attribute::CloudPatch* GetPatch() const;
    const Attribute::CloudStripe* GetStripe() const;
    const Attribute::CloudTile* GetTile() const;

private:
    struct AttributeBlock;

    MoveInfo LeaveSubset();
    void SetCurrentSubset(std::uint32_t subset, std::uint64_t rank);
    void GotoEnd();
    void FollowAttributes();

    std::unique_ptr<AttributeBlock> m_Attributes;
};

// 1 for walks that only read, 0 for those that write.
template <int IsConst>
class CloudCursorBase : public CloudCursor {
public:
    using CloudCursor::CloudCursor;
};

}  // namespace kyl::Data::Cloud
