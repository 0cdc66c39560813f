/*
 * Checks how ThreadAlgo shares out work: in equal parts, in batches that idle slots take over, and
 * as stacks of items that bring forth more. The bodies write to elements of their own or to
 * atomics, so they need no lock, and the results are compared after the loop has returned. The
 * number of parts depends on the machine, so exact parts are tested only where there are four
 * threads.
 */
#include "kyl/foundation/ThreadAlgo.h"

#include <gtest/gtest.h>
#include <oneapi/tbb/global_control.h>

#include <algorithm>
#include <atomic>
#include <numeric>
#include <stdexcept>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Thread.h"

namespace kyl::Multithread {
namespace {

using Part = std::pair<unsigned, unsigned>;

TEST(ThreadAlgoForEach, CutsEqualParts) {
    struct Case {
        unsigned first, last, maximum;
        std::vector<Part> parts;
    };
    // Up to a length of 1000, a part starts at its number times count / parts, rounded down: for 0
    // to 10 that is 2.5, 5 and 7.5, hence 2, 5 and 7. For 0 to 4007 the length is 4007 / 4 = 1001,
    // so three parts have 1001 elements and the last has 1004.
    const Case cases[] = {
        {5, 5, 4, {}},
        {3, 5, 1, {{3, 5}}},
        {0, 10, 4, {{0, 2}, {2, 5}, {5, 7}, {7, 10}}},
        {1, 4, 4, {{1, 2}, {2, 3}, {3, 4}}},
        {0, 4007, 4, {{0, 1001}, {1001, 2002}, {2002, 3003}, {3003, 4007}}},
    };
    if (TBBHelper::GetThreadCount() < 4) GTEST_SKIP() << "needs four threads";
    for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << test.first << " to " << test.last);
        std::vector<Part> parts(test.parts.size());
        Thermometer progress;
        const auto body = [&](unsigned first, unsigned last, unsigned part, Thermometer* thermometer) {
            parts.at(part) = {first, last};
            thermometer->ProgressUntilMaxi();
        };
        EXPECT_EQ(ThreadAlgo::ParallelForEach(test.first, test.last, body, &progress, test.maximum), parts.size());
        EXPECT_EQ(parts, test.parts);
        EXPECT_DOUBLE_EQ(progress.GetPosition(), parts.empty() ? 0.0 : 1.0);
    }
    // A maximum of 0 is an error only because there are elements; an empty range returns before
    // the check.
    EXPECT_THROW(ThreadAlgo::ParallelForEach(
                     0, 9, [](int, int) {}, nullptr, 0),
                 Exception::NullptrException);
}

TEST(ThreadAlgoReduce, FoldsEveryElementOnce) {
    for (const int count : {0, 1, 5, 6, 17, 333, 100000}) {
        SCOPED_TRACE(count);
        std::vector<long> numbers(count);
        std::iota(numbers.begin(), numbers.end(), 1);
        const long sum = long(count) * (count + 1) / 2;
        // The two bodies take different ways through Fold: add receives the value of its slot and
        // returns it grown, while sumOf knows only its elements and has its result joined to the
        // value.
        const auto add = [](auto first, auto last, long value) { return std::accumulate(first, last, value); };
        const auto sumOf = [](auto first, auto last) { return std::accumulate(first, last, 0L); };
        const auto begin = numbers.begin(), end = numbers.end();
        Thermometer progress;

        EXPECT_EQ(ThreadAlgo::ParallelForEachReduce(begin, end, 0L, add, std::plus<>()), sum);
        EXPECT_EQ(ThreadAlgo::ParallelForEachReduce(begin, end, 0L, sumOf, std::plus<>()), sum);
        // Five elements fit into one batch and get a single slot; six may get more. The batch of 0
        // in the next call counts as 1.
        EXPECT_EQ(ThreadAlgo::ParallelForEachDynDistributionReduce(begin, end, 5, 0L, add, std::plus<>()), sum);
        EXPECT_EQ(ThreadAlgo::ParallelForEachDynDistributionReduce(begin, end, 0, 0L, sumOf, std::plus<>(), &progress),
                  sum);
        EXPECT_DOUBLE_EQ(progress.GetPosition(), count ? 1.0 : 0.0);
    }
}

TEST(ThreadAlgoDynDistribution, GivesASlotToOneBodyAtATime) {
    std::vector<std::atomic<int>> busy(16);
    std::vector<int> visits(20000);
    const auto body = [&](int first, int last, unsigned slot) {
        EXPECT_EQ(busy.at(slot)++, 0);
        EXPECT_LE(last - first, 7);
        for (int i = first; i < last; ++i) {
            ++visits[i];
            // These elements take 10 ms or more in all, which gives the other slots time to run
            // out and take over what is left.
            if (i < 500) std::this_thread::sleep_for(std::chrono::microseconds(20));  // the first part is slow
        }
        --busy[slot];
    };
    ThreadAlgo::ParallelForEachDynDistributionReduce(0, 20000, 7, ThreadAlgo::NoReductionValue, body,
                                                     ThreadAlgo::NoReductionValue);
    EXPECT_EQ(visits, std::vector<int>(20000, 1));

    std::atomic<int> calls{0};
    const auto fail = [&](int, int, unsigned) {
        ++calls;
        throw std::out_of_range("here");
    };
    EXPECT_THROW(ThreadAlgo::ParallelForEachDynDistributionReduce(0, 20000, 7, ThreadAlgo::NoReductionValue, fail,
                                                                  ThreadAlgo::NoReductionValue),
                 std::out_of_range);
    // The first batch of a slot throws and so ends that slot, and there are at most 16 slots.
    EXPECT_LE(calls, 16);
}

// Items are the nodes of a binary tree: node n has the children 2n and 2n + 1.
TEST(ThreadAlgoStack, WalksAGrowingTree) {
    constexpr unsigned Nodes = 1 << 16;
    // Share 0 keeps all items in one slot. Share 9 asks for more than there is: after the root the
    // stack holds 2 items and one must stay, so 1 is given away.
    for (const unsigned share : {0u, 1u, 9u}) {
        SCOPED_TRACE(share);
        std::vector<std::atomic<int>> visits(Nodes);
        std::atomic<unsigned> inSlots{0}, slots{0};
        // The action counts without atomics because one action at a time has the slot. The
        // destructor adds the count to the total, so inSlots is complete once the walk has
        // destroyed its slots.
        struct Total {
            std::atomic<unsigned>& all;
            unsigned own = 0;
            ~Total() { all += own; }
        };
        std::vector<std::unique_ptr<unsigned>> roots;
        roots.push_back(std::make_unique<unsigned>(1));
        const auto slotValue = [&](unsigned slot) {
            EXPECT_LT(slot, TBBHelper::GetMaxThreadCount());
            ++slots;
            return std::make_unique<Total>(inSlots);
        };
        const auto action = [&](std::unique_ptr<unsigned> node, auto& slot) {
            ++visits[*node];
            ++slot.Value->own;
            for (const unsigned child : {2 * *node, 2 * *node + 1}) {
                if (child < Nodes) slot.Stack.push_back(std::make_unique<unsigned>(child));
            }
            slot.Share = share;
        };
        Thermometer progress;
        ThreadAlgo::ParallelForEachStack(std::move(roots), slotValue, action, &progress);
        EXPECT_EQ(std::count(visits.begin() + 1, visits.end(), 1), Nodes - 1);
        EXPECT_EQ(inSlots, Nodes - 1);
        EXPECT_TRUE(share > 0 || slots == 1);
        EXPECT_GT(progress.GetPosition(), 0.0);
    }
    ThreadAlgo::ParallelForEachStack(std::vector<int>(), ThreadAlgo::NoSlotValue, [](int, auto&) { FAIL(); });
}

TEST(ThreadAlgoStack, RethrowsAndDestroysWhatIsLeft) {
    const auto item = std::make_shared<int>(0);
    std::atomic<int> done{0};
    const auto action = [&](std::shared_ptr<int> next, auto& slot) {
        if (++done == 5000) throw Exception::E_StopParallelLoop();
        // Each item brings forth three more, so only the exception can end this walk. Copies are
        // then left in stacks and in the shared list, and if one survived, use_count would exceed
        // 1.
        slot.Stack.insert(slot.Stack.end(), 3, next);
        slot.Share = 2;
    };
    EXPECT_THROW(ThreadAlgo::ParallelForEachStack(std::vector(1, item), ThreadAlgo::NoSlotValue, action),
                 Exception::E_StopParallelLoop);
    EXPECT_EQ(item.use_count(), 1);
}

}  // namespace
}  // namespace kyl::Multithread
