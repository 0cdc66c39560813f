// Where the scanner stood and looked when it measured a point, and the normal of the surface there.
#pragma once

#include <optional>

#include "kyl/data/cloud/component/Coordinate.h"
#include "kyl/data/cloud/component/ExtraData.h"

namespace kyl::Data::Cloud::Component {

//     for (auto&& info : CloudRange(cloud, Component::CloudScanningInfo())) Use(info.GetScanningDirection());
struct CloudScanningInfo {
    static constexpr bool Writes = false;
    class Reader;
    template <int IsConst>
    using Access = Reader;
};

// Answers for the point where the range stands, in world coordinates. They come from the stripe, the tile or the patch
// around the point: the first one that knows.
class CloudScanningInfo::Reader {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;

    Reader(const CloudScanningInfo&, const GCloud& cloud);

    const GPointDouble& GetScannerPosition();  // the invalid point when it isn't known
    GVector3 GetAttributeScanningDirection();  // or else that of the point itself; null when there is none
    // Towards the scanner, a unit vector; without its position, the direction above.
    const GVector3& GetScanningDirection();

    void Start(CloudCursor& cursor);
    void Advance(std::uint64_t step);
    Reader& Get(const CloudCursor& cursor) {
        m_Cursor = &cursor;
        return *this;
    }

private:
    const CloudCursor* m_Cursor = nullptr;
    StoredPoint m_Point;
    StoredValue m_StoredDirection;
    std::optional<GPointDouble> m_Position;  // of this point, once someone has asked
    std::optional<GVector3> m_Direction;
};

//     for (auto&& normal : CloudRange(cloud, Component::EstimatedNormal())) Use(normal.Value(true));
struct EstimatedNormal {
    static constexpr bool Writes = false;
    class Reader;
    template <int IsConst>
    using Access = Reader;
};

class EstimatedNormal::Reader {
public:
    Reader(const EstimatedNormal&, const GCloud& cloud);

    // The stored normal; where it is missing, one from the neighbours, if the cloud has an octree or a normal table.
    // Null when there is none.
    Math::Algebra::GVector3 Value(bool estimateIfMissing) const;

    void Start(CloudCursor& cursor);
    void Advance(std::uint64_t step);
    const Reader& Get(const CloudCursor& cursor) {
        m_Cursor = &cursor;
        return *this;
    }

private:
    const CloudCursor* m_Cursor = nullptr;
    StoredPoint m_Point;
    StoredValue m_Normal;
    const Partition::Octree3D::VoxBaseMulti* m_Octree;
};
using CloudEstimatedNormal = EstimatedNormal::Reader;

}  // namespace kyl::Data::Cloud::Component
