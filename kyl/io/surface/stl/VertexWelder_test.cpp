/*
 * Welds random triangles a second time in the plainest way, one corner after another through an
 * ordered map. WeldCorners must give the same points, triangles and number of collapsed ones.
 * Points are numbered by first appearance, so one thread and eight are held to the same answer.
 */
#include "kyl/io/surface/stl/VertexWelder_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <vector>

#include "kyl/testing/Random.h"
#include "kyl/testing/Threads.h"

namespace kyl::IO {
namespace {

// Places on a coarse grid, which come many times and let some triangles collapse.
TEST(WeldCorners, NumbersPointsAsTheyComeOnAnyNumberOfThreads) {
    Testing::Random random;
    // The factor -1 turns 0 into -0, so both zeros occur and have to be welded together.
    const auto coordinate = [&] { return float(random.Index(10)) * (random.Index(2) == 0 ? 1.0f : -1.0f); };
    std::vector<GPointSimple> corners;
    for (int i = 0; i < 3 * 30'000; ++i) corners.push_back({coordinate(), coordinate(), coordinate()});

    using Place = std::array<float, 3>;  // where -0 is 0
    std::map<Place, unsigned> numbers;
    std::vector<Place> places;
    std::vector<unsigned> triangles;
    for (std::size_t i = 0; i < corners.size(); i += 3) {
        unsigned t[3];
        for (std::size_t k = 0; k < 3; ++k) {
            const GPointSimple& p = corners[i + k];
            // The next free number is taken only by a new place; a known one keeps its own.
            const auto [found, isNew] = numbers.try_emplace({p.x(), p.y(), p.z()}, unsigned(places.size()));
            if (isNew) places.push_back(found->first);
            t[k] = found->second;
        }
        // The places of a collapsed triangle are in the list by now, as its points stay in the
        // result too.
        if (t[0] != t[1] && t[1] != t[2] && t[2] != t[0]) triangles.insert(triangles.end(), t, t + 3);
    }

    for (const int threads : {1, 8}) {
        const WeldedTriangles welded = Testing::OnThreads(threads, [&] { return WeldCorners(corners); });
        const auto isAt = [](const GPointDouble& p, const Place& c) {
            return p.x == c[0] && p.y == c[1] && p.z == c[2];
        };
        EXPECT_TRUE(std::ranges::equal(welded.Points, places, isAt));
        EXPECT_TRUE(std::ranges::equal(welded.Triangles, triangles));
        EXPECT_EQ(welded.CollapsedCount, (corners.size() - triangles.size()) / 3);
        EXPECT_GT(welded.CollapsedCount, 0u);
    }
}

}  // namespace
}  // namespace kyl::IO
