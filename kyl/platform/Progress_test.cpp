/*
 * Drives small trees of gauges with counters and compares the positions with shares worked out by
 * hand. Many expectations come after an inner block, because destroying a child gauge completes
 * its share of the parent, unless a stop was requested. The test with threads adds a display, and
 * checks that its calls neither overlap nor go back.
 */
#include "kyl/platform/Progress.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "kyl/foundation/Exceptions.h"

namespace kyl::General {
namespace {

TEST(Thermometer, ChildrenFillTheirShares) {
    Thermometer root;
    {
        Thermometer child(0.5, 0, &root);
        Thermometer grandchild(0.5, &child);
        // One step of 4 is 0.25 of the grandchild, 0.125 of the child and 0.0625 of the root. The
        // counter dies at once without moving anything.
        ThermProgress(&grandchild, 4).Progress(1, 3);
        EXPECT_DOUBLE_EQ(root.GetPosition(), 0.0625);
    }
    EXPECT_DOUBLE_EQ(root.GetPosition(), 0.5);
    {
        // The share is fixed here: 0.5 of the remaining 0.5, so 0.25 of the root.
        Thermometer rest(0.5, 1, &root);  // half of what is left
        rest.ProgressUntilMaxi();
        EXPECT_DOUBLE_EQ(root.GetPosition(), 0.75);
        // The root has 0.25 left, of which 0.2 is 0.05. The root gets that when the gauge is
        // destroyed, and stands at 0.8.
        rest.ReInitChild(0.2, 1);
        EXPECT_DOUBLE_EQ(rest.GetPosition(), 0.0);
    }
    EXPECT_DOUBLE_EQ(root.GetPosition(), 0.8);
    // 0.8 + 0.5 would be 1.3; the root is clamped at 1.
    Thermometer(0.5, 0, &root).ProgressUntilMaxi();  // more than there is left
    EXPECT_DOUBLE_EQ(root.GetPosition(), 1.0);
}

TEST(ThermProgress, CountsPositionsAndIncrements) {
    struct Call {
        double value;
        int mode;
        double position;  // of the gauge afterwards
    };
    struct Case {
        const char* name;
        double count;
        std::vector<Call> calls;
    };
    // A negative increment is ignored, as positions never fall. With a count of 0 the first call
    // fills the gauge, even for 0 steps, and nothing is divided by the count.
    const Case cases[] = {
        {"positions never fall", 4, {{2, 4, 0.5}, {1, 4, 0.5}, {3, 1, 0.75}, {4, 5, 1}}},
        {"increments add up", 4, {{1, 3, 0.25}, {0.5, 2, 0.375}, {2, 3, 0.875}}},
        {"both", 4, {{2, 5, 0.5}, {1, 3, 0.75}, {-1, 3, 0.75}}},
        {"more steps than counted", 2, {{2, 3, 1}, {1, 3, 1}, {9, 4, 1}}},
        {"nothing to count", 0, {{0, 4, 1}, {1, 3, 1}}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        Thermometer gauge;
        ThermProgress progress(&gauge, test.count);
        for (const Call& call : test.calls) {
            progress.Progress(call.value, call.mode);
            EXPECT_DOUBLE_EQ(gauge.GetPosition(), call.position);
        }
    }
    ThermProgress(nullptr, 3).Progress(1, 3);
}

TEST(ThermProgress, DividesWhatIsLeft) {
    Thermometer gauge;
    ThermProgress first(&gauge, 2);
    first.Progress(1, 3);
    // The gauge stands at 0.5, so a fifth of the rest brings it to 0.6. The second counter starts
    // there, and a quarter of the remaining 0.4 makes 0.7.
    first.RecalculateRatio(5);
    first.Progress(1, 4);
    EXPECT_DOUBLE_EQ(gauge.GetPosition(), 0.6);
    ThermProgress second(&gauge, 4);
    second.Progress(1, 3);
    EXPECT_DOUBLE_EQ(gauge.GetPosition(), 0.7);
}

TEST(ThermProgress, StopReachesTheWholeTree) {
    Thermometer root;
    // Without a parent, the last gauge is a root of its own, which the stop doesn't reach.
    Thermometer left(0.5, &root), right(0.5, &root), elsewhere(0.5, nullptr);
    ThermProgress progress(&left, 10), other(&elsewhere, 10);
    progress.Progress(1, 3);
    right.RequestStop();
    EXPECT_TRUE(root.IsStopRequested());
    EXPECT_THROW(progress.Progress(1, 3), Exception::E_Escape);
    other.Progress(1, 3);
}

TEST(Thermometer, StaysWhereAStopFoundIt) {
    Thermometer root;
    {
        Thermometer half(0.5, &root);
        const ThermProgressAutonomous rest(&half, 5.0);
        // The gauge is at 0.05 already, and a quarter of the rest takes it to 0.2875, which is
        // 0.14375 of the root. Had the destructors completed it after the stop, the root would be
        // at 0.5.
        ThermProgress(&half, 4).Progress(1, ProgressMode::Increment);
        root.RequestStop();
    }
    EXPECT_GT(root.GetPosition(), 0.1);
    EXPECT_LT(root.GetPosition(), 0.2);
}

TEST(Thermometer, ShowsProgressOfManyThreadsInOrder) {
    std::vector<double> shown;
    std::atomic<int> displays{0};
    {
        Thermometer root("Counting", [&](double fraction, const KylString& title) {
            // The vector has no lock of its own: it relies on the display never running twice at a
            // time, which this counter checks.
            EXPECT_EQ(++displays, 1);
            EXPECT_EQ(title, KylString("Half way"));
            shown.push_back(fraction);
            --displays;
        });
        constexpr int Threads = 7, Steps = 20000;
        Thermometer half(0.5, &root);
        ThermProgress together(&half, Threads * Steps, "Half way");
        std::vector<std::thread> threads;
        for (int t = 0; t < Threads; ++t) {
            threads.emplace_back([&] {
                // Seven shares of 0.5/7 may add up to a little less than 0.5; the root must still
                // reach its end.
                Thermometer own(0.5 / Threads, &root);
                ThermProgress alone(&own, Steps);
                for (int i = 0; i < Steps; ++i) {
                    together.Progress(1, 3);
                    alone.Progress(i + 1, 4);
                }
            });
        }
        for (std::thread& thread : threads) thread.join();
        EXPECT_DOUBLE_EQ(half.GetPosition(), 1.0);
        EXPECT_DOUBLE_EQ(root.GetPosition(), 1.0);
    }
    EXPECT_GT(shown.size(), 100u);
    // A call needs a move of at least a thousandth, which allows 1000 of them, and one more for
    // reaching the end.
    EXPECT_LE(shown.size(), 1001u);
    EXPECT_TRUE(std::is_sorted(shown.begin(), shown.end()));
    EXPECT_DOUBLE_EQ(shown.back(), 1.0);
}

TEST(ThermProgressAutonomous, CompletesItsGauge) {
    Thermometer gauge;
    {
        const ThermProgressAutonomous progress(&gauge, 5.0);
        EXPECT_GT(gauge.GetPosition(), 0.0);
        EXPECT_LT(gauge.GetPosition(), 0.5);
    }
    EXPECT_DOUBLE_EQ(gauge.GetPosition(), 1.0);
    const ThermProgressAutonomous nowhere(nullptr, 5.0);
}

}  // namespace
}  // namespace kyl::General
