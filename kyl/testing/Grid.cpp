/*
 * Multiplies each index by the step instead of adding steps up, so rounding doesn't pile up along
 * an axis; a count of zero gives no points.
 */
#include "kyl/testing/Grid.h"

namespace kyl::Testing {

std::vector<GPointDouble> Grid(int countX, int countY, int countZ, double step, const GPointDouble& lowest) {
    std::vector<GPointDouble> points;
    for (int z = 0; z < countZ; ++z)
        for (int y = 0; y < countY; ++y)
            for (int x = 0; x < countX; ++x)
                points.push_back({lowest.x + x * step, lowest.y + y * step, lowest.z + z * step});
    return points;
}

}  // namespace kyl::Testing
