// The first points of a block, with all their digits.
//
// Points are stored as floats, from an origin that follows the first ten. As long as nobody can tell a stray from the
// others, that origin may lie far from all of them. So they are kept here until it has settled.
#pragma once

#include <cstddef>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Cloud {

class FirstPoints {
public:
    using PointTable = Collection::TableClusterOf<GPointSimple>;

    // A point that repeats the one before doesn't count: some scanners write "0 0 0" for each ray that hit the sky.
    static constexpr std::size_t Most = 10;

    bool IsEmpty() const { return m_Runs.empty(); }
    bool IsFull() const { return m_Runs.size() >= Most; }
    void Clear() { *this = {}; }

    // Whether nobody else has added points or changed the frame.
    bool Follows(const PointTable& points, const Matrix3x4& frame) const;
    void StartFrom(const PointTable& points, const Matrix3x4& frame);
    bool Add(const GPointDouble& world);  // the point that is stored next; false when it repeats the last

    GPointDouble GetMeanWithoutStrays() const;
    // Stores the points anew, for another frame. One that was moved since it came stays where it is now.
    void Reframe(PointTable& points, const Matrix3x4& frame);

private:
    struct Run {
        GPointDouble World;
        std::size_t Count;
    };
    std::vector<Run> m_Runs;
    std::size_t m_Count = 0;
    Matrix3x4 m_Frame;
};

}  // namespace kyl::Data::Cloud
