#include "kyl/math/solver/ShortestLength.h"

#include <gtest/gtest.h>

#include "kyl/math/GPointSimple.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Random.h"

namespace kyl::General::Util1 {
namespace {

using namespace Testing;

// Of the path after the search, which must hold each point once.
double ShortenedLength(std::vector<GPointDouble> points, bool in3D) {
    Collection::TableSimpleOf<GPointDouble> table;
    for (GPointDouble& p : points) table.Add(&p);
    ShortestLength(table, in3D);

    double length = 0.0;
    for (std::size_t i = 1; i < table.size(); ++i) {
        const GVector3 d = *table[i] - *table[i - 1];
        length += GVector3(d.x, d.y, in3D ? d.z : 0.0).Length();
    }
    std::sort(table.begin(), table.end());
    for (std::size_t i = 0; i < points.size(); ++i) EXPECT_EQ(table[i], &points[i]);
    return length;
}

TEST(Util1, NearestPoint) {
    const GPointDouble a(2, 0, 0), b(0, 2, 0), above(0, 0, 5), *const points[] = {&above, &a, &b};
    double square = 0.0;
    EXPECT_EQ(NearestPoint(GPointDouble(), points, 3, square, true), 1u);
    EXPECT_EQ(square, 4.0);
    EXPECT_EQ(NearestPoint(GPointDouble(), points, 3, square, false), 0u);
    EXPECT_EQ(square, 0.0);
    EXPECT_EQ(NearestPoint(GPointSimple(), nullptr, 0, square, true), 0u);
    EXPECT_EQ(square, double(std::numeric_limits<float>::max()));
}

TEST(Util1, ShortestLengthPutsShuffledPointsInOrder) {
    EXPECT_EQ(ShortenedLength({{0, 0, 0}, {1, 1, 0}, {1, 0, 0}, {0, 1, 0}}, true), 3.0);
    for (const unsigned seed : {1u, 2u, 3u}) {
        Random random(seed);
        std::vector<GPointDouble> row, scattered;
        for (int i = 0; i <= 200; ++i) {
            row.push_back({double(i), 0, random.Number(0, 1000)});
            scattered.push_back({random.Number(), 0, random.Number()});
        }
        std::ranges::shuffle(row, random.Engine());
        EXPECT_EQ(ShortenedLength(row, false), 200.0);
        EXPECT_LT(ShortenedLength(scattered, true), 12.0);  // from 105; the shortest is about 10.5
    }
}

TEST(Util1, ShortestLengthLosesNoPointOfHardInput) {
    for (const auto& [name, points] : HardInput::PointSets()) {
        SCOPED_TRACE(name);
        ShortenedLength(points, true);
    }
}

}  // namespace
}  // namespace kyl::General::Util1
