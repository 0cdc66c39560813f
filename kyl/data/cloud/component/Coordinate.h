// The places of points, to read and to write, and their names in octrees.
#pragma once

#include "kyl/data/cloud/CloudCursor.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/math/GPointSimple.h"

namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Data::Cloud {
class GCloudData;
}

namespace kyl::Data::Cloud::Component {

// The stored point under a cursor.
class StoredPoint {
public:
    void Start(const CloudCursor& cursor);
    void Advance(std::uint64_t step) {
        if (step < m_Left) [[likely]] {
            m_Point += step;
            m_Left -= step;
        } else {
            GoTo(m_End - m_Left + step);
        }
    }
    const Math::Algebra::GPointSimple& operator*() const { return *m_Point; }

private:
    void GoTo(std::uint64_t position);

    const Math::Algebra::GPointSimple* m_Point = nullptr;
    std::uint64_t m_Left = 0;  // points from this one on that follow each other in memory
    std::uint64_t m_End = 0;   // the position behind them
    const GCloudData* m_Data = nullptr;
};

template <int IsConst>
class CloudPointCoordinate : public StoredPoint {
public:
    template <class Tag>
    CloudPointCoordinate(const Tag&, const GCloud&) {}
    // A copy. Constant, so that nobody takes writing to it for moving the point: that is what EditCoordinate does.
    const Math::Algebra::GPointDouble Get(const CloudCursor& cursor) const {
        return cursor.GetMatrix() * Math::Algebra::GPointDouble(**this);
    }
};

// The point, in world coordinates.
struct Coordinate {
    static constexpr bool Writes = false;
    template <int IsConst>
    using Access = CloudPointCoordinate<IsConst>;
};

// The PointInfo by which octrees know the point.
struct CloudPointInfo {
    static constexpr bool Writes = false;
    class Reader : public StoredPoint {
    public:
        Reader(const CloudPointInfo&, const GCloud&) {}
        PointInfo Get(const CloudCursor& cursor) const {
            return {const_cast<Math::Algebra::GPointSimple*>(&**this), cursor.GetSubset(),
                    std::uint32_t(cursor.GetPosition())};
        }
    };
    template <int IsConst>
    using Access = Reader;
};

// Moves points, and keeps octree and normal table up to date. Not for several threads at once. Points that go far from
// where the cloud began lose digits: to shift all of them, use PointCloud::Transform or Translate.
//     for (auto&& point : CloudRange(cloud, Component::EditCoordinate())) point.SetValue(point.GetValue() + offset);
class EditCloudPointCoordinate : public StoredPoint {
public:
    template <class Tag>
    EditCloudPointCoordinate(const Tag&, GCloud& cloud) : EditCloudPointCoordinate(cloud) {}
    explicit EditCloudPointCoordinate(GCloud& cloud);  // unshares the points

    class Point {
    public:
        Math::Algebra::GPointDouble GetValue() const;  // in world coordinates
        void SetValue(const Math::Algebra::GPointDouble& world);

    private:
        friend class EditCloudPointCoordinate;
        Point(EditCloudPointCoordinate& access, const CloudCursor& cursor) : m_Access(&access), m_Cursor(&cursor) {}
        EditCloudPointCoordinate* m_Access;
        const CloudCursor* m_Cursor;
    };
    Point Get(const CloudCursor& cursor) { return {*this, cursor}; }

private:
    GCloud* m_Cloud;
};
struct EditCoordinate {
    static constexpr bool Writes = true;
    template <int IsConst>
    using Access = EditCloudPointCoordinate;
};

}  // namespace kyl::Data::Cloud::Component
