// Points by the cubic cells that they lie in: finds those that are very close to a place. A hash table, for points of
// which most stand alone.
//
//     PointCells cells(points.size(), 0.01);
//     for (std::uint32_t i = 0; i < points.size(); ++i) cells.Add(i, points[i]);
//     cells.ForEachNear(p, [&](std::uint32_t i) { found |= (points[i] - p).Length() <= 0.01; });
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/PlaceHash_internal.h"

namespace kyl::Partition {

class PointCells {
public:
    using GPointDouble = Math::Algebra::GPointDouble;

    // Numbers of points are below the count; the reach is above 0. Cells are at least twice as wide as it: a larger
    // factor saves time where few points lie near each other.
    PointCells(std::size_t count, double reach, double factor = 64.0)
        : m_Reach(reach), m_Side(factor * reach), m_First(std::bit_ceil(count + 1), None), m_Next(count, None) {}

    void Add(std::uint32_t i, const GPointDouble& p) {
        std::uint32_t& first =
            m_First[Bucket(std::floor(p.x / m_Side), std::floor(p.y / m_Side), std::floor(p.z / m_Side))];
        m_Next[i] = first;
        first = i;
    }

    // Visits each point within the reach of p once, and others with them. visit(i) may return true to end that.
    template <class Visit>
    void ForEachNear(const GPointDouble& p, const Visit& visit) const {
        double cell[3][3];
        int count[3];
        for (std::size_t a = 0; a < 3; ++a) {
            const double low = std::floor((p[a] - m_Reach) / m_Side), high = std::floor((p[a] + m_Reach) / m_Side);
            cell[a][0] = low;
            count[a] = 1;
            if (high - low > 1.0) cell[a][count[a]++] = std::floor(p[a] / m_Side);  // both were rounded out of it
            if (high > low) cell[a][count[a]++] = high;
        }
        std::size_t seen[27];  // different cells may share a bucket
        std::size_t* end = seen;
        for (int x = 0; x < count[0]; ++x)
            for (int y = 0; y < count[1]; ++y)
                for (int z = 0; z < count[2]; ++z) {
                    const std::size_t bucket = Bucket(cell[0][x], cell[1][y], cell[2][z]);
                    if (std::find(seen, end, bucket) != end) continue;
                    *end++ = bucket;
                    for (std::uint32_t i = m_First[bucket]; i != None; i = m_Next[i]) {
                        if constexpr (std::is_same_v<decltype(visit(i)), bool>) {
                            if (visit(i)) return;
                        } else {
                            visit(i);
                        }
                    }
                }
    }

private:
    static constexpr std::uint32_t None = ~0u;

    std::size_t Bucket(double x, double y, double z) const {
        return PlaceHash(GPointDouble(x, y, z)) & (m_First.size() - 1);
    }

    double m_Reach, m_Side;
    std::vector<std::uint32_t> m_First, m_Next;  // of each bucket; after each point, in the same bucket
};

}  // namespace kyl::Partition
