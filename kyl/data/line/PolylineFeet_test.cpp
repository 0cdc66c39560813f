#include "kyl/data/line/PolylineFeet_internal.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardInput.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Projection {
namespace {

using namespace Testing;

TEST(PolylineFeet, AreThoseOfALookAtEachSegment) {
    Random random;
    auto lines = HardInput::Lines();
    std::vector<GPointDouble> walk{{1e6, 2e6, 0}};
    while (walk.size() < 300) walk.push_back(walk.back() + random.Vector());
    lines.push_back({"far away", Multiline(walk)});
    walk.insert(walk.end(), walk.rbegin() + 1, walk.rend());
    lines.push_back({"there and back", Multiline(walk)});
    lines.push_back({"fine circle", Polylines::Circle(1, 3000)});
    for (const auto& [name, line] : lines) {
        SCOPED_TRACE(name);
        const PolylineFeet feet(line);
        for (int n = 0; n < 50 && !line.IsEmpty(); ++n) {
            const GPointDouble& vertex = line[unsigned(random.Index(line.GetPointCount()))];
            for (const GPointDouble& p : {vertex, vertex + random.Vector(), random.Point(-3, 3)}) {
                const auto [expected, code] = ProjectPointOnMultiline::Compute({p, line});
                const auto found = feet.Find(p);
                ASSERT_EQ(found.has_value(), code == ProjectPointOnMultiline::ExitCode::Success);
                if (!found) continue;
                EXPECT_EQ(found->SegmentIndex, expected.SegmentIndex);
                EXPECT_EQ(found->SquaredDistance, expected.SquaredDistance);
                EXPECT_TRUE(found->ProjectedPoint == expected.ProjectedPoint);
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Projection
