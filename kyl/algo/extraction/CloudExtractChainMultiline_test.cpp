#include "kyl/algo/extraction/CloudExtractChainMultiline.h"

#include <gtest/gtest.h>

#include <numbers>
#include <set>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Chaining = CloudExtractChainMultiline;
using enum Chaining::Closing;
using std::numbers::pi;

constexpr int Strategies[] = {Chaining::Insertion::AtEnds, Chaining::Insertion::Anywhere, Chaining::Insertion::Reorder};

Clouds::Points Circle(int count, double radius, double z = 0.0) {
    Clouds::Points points;
    for (int i = 0; i < count; ++i)
        points.emplace_back(radius * std::cos(2 * pi * i / count), radius * std::sin(2 * pi * i / count), z);
    return points;
}

TEST(CloudExtractChainMultiline, ShuffledCirclesComeBack) {
    Clouds::Points points = Circle(300, 1.0);
    std::ranges::copy(Circle(300, 2.0), std::back_inserter(points));
    std::shuffle(points.begin(), points.end(), Random());
    for (const int strategy : Strategies) {
        SCOPED_TRACE(strategy);
        const auto lines =
            Chaining::Compute({Clouds::From(points), 0.2, 0.0, true, LimitedClosing, strategy}).Output.Multilines;
        ASSERT_EQ(lines.size(), 2u);
        EXPECT_TRUE(lines[0].IsClosed() && lines[1].IsClosed());
        const auto [shorter, longer] = std::minmax({lines[0].GetLength(), lines[1].GetLength()});
        EXPECT_NEAR(shorter, 2 * pi, 1e-3);
        EXPECT_NEAR(longer, 4 * pi, 1e-3);
    }
}

TEST(CloudExtractChainMultiline, OptionsDecideWhatComesOut) {
    const Clouds::Points stacked{{0, 0, 0}, {1, 0, 0}, {0, 1, 9}, {1, 1, 9}};
    const struct {
        Clouds::Points points;
        double distance, accuracy;
        bool in3D;
        Chaining::Closing closing;
        std::vector<unsigned> counts;
    } cases[] = {{stacked, 2, 0, true, NoClosing, {2, 2}},          {stacked, 2, 0, false, NoClosing, {4}},
                 {stacked, 0, 0, true, FullClosing, {5}},           {stacked, 0, 1.5, true, NoClosing, {2}},
                 {stacked, 0.5, 0, true, NoClosing, {1}},           {Circle(10, 1), 1, 0, true, LimitedClosing, {10}},
                 {Circle(11, 1), 1, 0, true, LimitedClosing, {12}}, {Circle(11, 1), 0, 0, true, LimitedClosing, {11}}};
    for (const auto& c : cases) {
        const auto [output, code] =
            Chaining::Compute({Clouds::From(c.points), c.distance, c.accuracy, c.in3D, c.closing});
        std::vector<unsigned> counts;
        for (const Multiline& line : output.Multilines) counts.push_back(line.GetPointCount());
        EXPECT_EQ(counts, c.counts) << "case " << &c - cases;
    }
}

TEST(CloudExtractChainMultiline, APointLeftBehindIsPutInItsPlace) {
    Clouds::Points points;
    for (int i = 0; i < 10; ++i) points.emplace_back(i, 0, 0);
    points.emplace_back(4.5, 1, 0);
    for (const int strategy : Strategies) {
        const auto lines =
            Chaining::Compute({Clouds::From(points), 1.5, 0.0, true, NoClosing, strategy}).Output.Multilines;
        ASSERT_EQ(lines.size(), strategy == Chaining::Insertion::AtEnds ? 2u : 1u);
        EXPECT_NEAR(lines[0].GetLength(), lines.size() == 2 ? 9.0 : 8.0 + std::sqrt(5.0), 1e-6);
    }
}

TEST(CloudExtractChainMultiline, AThousandDashesComeBackWithoutTheDotsBetweenThem) {
    Clouds::Points points;
    for (int dash = 0; dash < 1000; ++dash)
        for (const int step : {0, 1, 2, 3, 6}) points.emplace_back(dash % 40 * 10 + step, dash / 40 * 2, 0);
    std::shuffle(points.begin(), points.end(), Random());
    const auto [output, code] =
        Chaining::Compute({Clouds::From(points), 1.5, 0.0, true, NoClosing, Chaining::Insertion::Reorder});
    ASSERT_EQ(output.Multilines.size(), 1000u);
    for (const Multiline& line : output.Multilines) ASSERT_NEAR(line.GetLength(), 3.0, 1e-4);
}

// Scattered points make chains of one point, splits, and refinements that leave no chain.
TEST(CloudExtractChainMultiline, ScatteredPointsAreUsedAtMostOnce) {
    Random random;
    for (int round = 0; round < 90; ++round) {
        const PointCloud cloud = Clouds::From(random.Points(3 + round));
        const auto [output, code] =
            Chaining::Compute({cloud, random.Number(0.05, 0.5), -1.0, false, NoClosing, Strategies[round % 3]});
        ASSERT_TRUE(code == Chaining::ExitCode::Success || code == Chaining::ExitCode::NoChain);
        std::set<GVector3> used;
        for (const Multiline& line : output.Multilines)
            for (const GPointDouble& p : line) EXPECT_TRUE(used.insert(GVector3(p)).second);
    }
}

TEST(CloudExtractChainMultiline, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        if (cloud.HasSpaceTree()) return;  // it isn't used
        for (const int strategy : Strategies) {
            const auto [output, code] = Chaining::Compute({cloud, 0.0, -1.0, true, NoClosing, strategy});
            if (!c.Succeeds(code == Chaining::ExitCode::Success, {"empty", "one point"})) continue;
            ASSERT_EQ(output.Multilines.size(), 1u);
            EXPECT_EQ(output.Multilines[0].GetPointCount(), FinitePointsOf(cloud.Convert()).size());
            c.Succeeds(Chaining::Compute({cloud, 0.3 * c.size, 0.0, true, FullClosing, strategy}).ExitCode ==
                       Chaining::ExitCode::Success);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
