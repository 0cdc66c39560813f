/*
 * Checks what callers of the TBBHelper loops and reductions rely on: which elements reach a body,
 * how an exception, a stop or a value ends a loop, and in which order partial results are joined.
 * The bodies report through atomics, or through vector elements that one body at a time touches,
 * and the expectations read these after the loop has returned. Where timing decides how much work
 * is done, the tests check bounds instead of exact counts.
 */
#include "kyl/foundation/TBBHelper.h"

#include <gtest/gtest.h>
#include <oneapi/tbb/global_control.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <numeric>
#include <stdexcept>
#include <thread>
#include <vector>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/Threads.h"

namespace kyl::Multithread {
namespace {

TEST(ParallelLoops, VisitEveryElementOnce) {
    for (const std::size_t count : {0, 1, 7, 1024, 1025, 100000}) {
        for (const std::size_t grain : {0, 1, 1024}) {
            SCOPED_TRACE(testing::Message() << count << " elements, grain " << grain);
            std::vector<int> visits(count);
            Thermometer progress;
            TBBHelper::ParallelForEach(
                TBBHelper::MakeBlockedRange(visits, grain), [](int& v) { ++v; }, &progress);
            TBBHelper::ParallelForEach(Indices(0, count, grain), [&](std::size_t i) { ++visits[i]; });
            TBBHelper::ParallelForRange(Indices(0, int(count), grain), [&](const auto& chunk) {
                EXPECT_LT(*chunk.begin(), *chunk.end());
                for (const int i : chunk) ++visits[i];
            });
            EXPECT_EQ(visits, std::vector<int>(count, 3));
            EXPECT_DOUBLE_EQ(progress.GetPosition(), count ? 1.0 : 0.0);
        }
    }
    // The start lies above the end: an unsigned subtraction would give about four billion elements
    // instead of none.
    TBBHelper::ParallelForEach(Indices(5u, 3u), [](unsigned) { FAIL() << "an empty range"; });
}

TEST(ParallelLoops, RethrowAndLeaveNothingRunning) {
    for (const int count : {100, 100000}) {
        std::atomic<int> running{0}, calls{0};
        const auto body = [&](int i) {
            ++running;
            ++calls;
            std::this_thread::yield();
            --running;
            // With 100 elements only element 50 throws. With 100000 there are 1562 that would,
            // perhaps several at once, and one exception must come out.
            if (i % 64 == 50) throw std::out_of_range("50");
        };
        EXPECT_THROW(TBBHelper::ParallelForEach(Indices(0, count, 64), body), std::out_of_range);
        // The body lowers the count before it throws, so a value above 0 would mean a body still
        // at work after the loop returned.
        EXPECT_EQ(running, 0);
        const int after = calls;
        EXPECT_LT(after, count);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        EXPECT_EQ(calls, after);
    }
}

TEST(ParallelLoops, StartNoChunkAfterAStop) {
    Thermometer progress;
    std::atomic<int> late{0};
    const auto body = [&](const auto& chunk) {
        // The check comes before the request, so the chunk that stops the loop doesn't count
        // itself as late.
        if (progress.IsStopRequested()) ++late;
        if (*chunk.begin() == 0) progress.RequestStop();
    };
    EXPECT_THROW(TBBHelper::ParallelForRange(Indices(0, 1000000, 1), body, &progress), Exception::E_Escape);
    EXPECT_LE(late, 64);  // a thread may have asked just before the stop
    EXPECT_LT(progress.GetPosition(), 1.0);

    // Alone, a thread gets chunks of thousands of elements.
    int calls = 0;
    // Every call asks for a stop, so more than 100 calls would mean that the loop looks for one
    // only between its long chunks and not within them.
    Testing::RunOnThreads(1, [&] {
        Thermometer own;
        const auto stop = [&](int) { ++calls, own.RequestStop(); };
        EXPECT_THROW(TBBHelper::ParallelForEach(Indices(0, 1000000, 100), stop, &own), Exception::E_Escape);
    });
    EXPECT_LE(calls, 100);

    std::vector<std::function<void()>> functions(100, [&] { ++late; });
    late = 0;
    // The gauge still carries the stop from above, yet this loop must run all 100 functions and
    // fill it.
    TBBHelper::ParallelForRangeNoEscape(TBBHelper::MakeBlockedRange(functions, 1), &progress);
    EXPECT_EQ(late, 100);
    EXPECT_DOUBLE_EQ(progress.GetPosition(), 1.0);
}

// Calls "inner" on all threads but one, inside a loop that has just been stopped.
template <class Inner>
void RunInsideStoppedLoop(const Inner& inner) {
    // Waiting for the cancellation makes sure that inner starts after element 0 has thrown. What
    // inner throws in turn must not replace the runtime_error.
    const auto outer = [&](int i) {
        if (i == 0) throw std::runtime_error("stop");
        while (!TBBHelper::Core::IsCancelled()) std::this_thread::yield();
        inner();
    };
    EXPECT_THROW(TBBHelper::ParallelForEach(Indices(0, 64, 1), outer), std::runtime_error);
}

TEST(ParallelLoops, UnwindInsideAStoppedLoopUnlessIsolated) {
    std::atomic<int> returned{0}, wrong{0};
    const auto sum = [] {
        return TBBHelper::ParallelDeterministicReduce(
            Indices(0, 10000, 16), 0,
            [](const auto& chunk, int value) { return std::accumulate(chunk.begin(), chunk.end(), value); },
            std::plus<>());
    };
    // The isolated sum doesn't see the outer cancellation and must be complete: 10000 * 9999 / 2 =
    // 49995000. The plain one belongs to the stopped loop and throws, so returned stays 0.
    RunInsideStoppedLoop([&] {
        if (TBBHelper::InvokeInIsolatedTBBContext(sum) != 49995000) ++wrong;
        sum();  // throws E_TbbTasksCancelled
        ++returned;
    });
    EXPECT_EQ(returned, 0);
    EXPECT_EQ(wrong, 0);
    EXPECT_THROW(TBBHelper::InvokeInIsolatedTBBContext([] { throw std::out_of_range("mine"); }), std::out_of_range);
}

TEST(BreakableParallelForRange, EndsWithAValue) {
    const auto find = [](int wanted, int count) {
        const auto body = [=](const auto& chunk) -> std::optional<int> {
            const auto found = std::find(chunk.begin(), chunk.end(), wanted);
            return found == chunk.end() ? std::nullopt : std::optional<int>(*found);
        };
        return TBBHelper::BreakableParallelForRange(Indices(0, count, 8), body);
    };
    EXPECT_EQ(find(70001, 100000), 70001);
    EXPECT_EQ(find(3, 5), 3);
    EXPECT_EQ(find(100000, 100000), std::nullopt);

    // The end of an inner loop isn't that of the outer one.
    std::atomic<int> sum{0};
    // Each inner search finds its i and ends. If that ended the outer loop too, the sum would fall
    // short of 1000 * 999 / 2 = 499500.
    TBBHelper::ParallelForEach(Indices(0, 1000, 1), [&](int i) { sum += *find(i, 1000); });
    EXPECT_EQ(sum, 499500);
}

TEST(ParallelReduce, JoinsInOrder) {
    // Appending is associative but depends on the order, so the list comes out sorted only when
    // neighbours are joined left to right.
    const auto gather = [](const auto& chunk, std::vector<int> list) {
        list.insert(list.end(), chunk.begin(), chunk.end());
        return list;
    };
    const auto join = [](std::vector<int> left, const std::vector<int>& right) {
        left.insert(left.end(), right.begin(), right.end());
        return left;
    };
    std::vector<int> all(50000);
    std::iota(all.begin(), all.end(), 0);
    Thermometer progress;
    const auto range = Indices(0, 50000, 100);
    EXPECT_EQ(TBBHelper::ParallelReduce(range, std::vector<int>(), gather, join, &progress), all);
    EXPECT_DOUBLE_EQ(progress.GetPosition(), 1.0);
    EXPECT_EQ(TBBHelper::ParallelDeterministicReduce(range, std::vector<int>(), gather, join), all);
    const auto gatherWithGauge = [&](const auto& chunk, std::vector<int> list, const Thermometer* gauge) {
        EXPECT_EQ(gauge, &progress);
        return gather(chunk, std::move(list));
    };
    EXPECT_EQ(
        TBBHelper::ParallelDeterministicReduceWithThermo(range, std::vector<int>(), gatherWithGauge, join, &progress),
        all);
    EXPECT_EQ(TBBHelper::ParallelReduce(Indices(0, 0), std::vector<int>{7}, gather, join), std::vector<int>{7});
}

TEST(ParallelDeterministicReduce, GivesTheSameBitsOnAnyNumberOfThreads) {
    const auto sum = [](std::size_t threads) {
        const oneapi::tbb::global_control limit(oneapi::tbb::global_control::max_allowed_parallelism, threads);
        // Rounding makes a floating-point sum depend on how it is grouped. Exact equality on 2 to
        // 8 threads therefore shows that the grouping doesn't follow the threads.
        const auto body = [](const auto& chunk, double value) {
            for (const int i : chunk) value += 1.0 / (i + 1);
            return value;
        };
        return TBBHelper::ParallelDeterministicReduce(Indices(0, 200000, 100), 0.0, body, std::plus<>());
    };
    const double one = sum(1);
    for (int run = 0; run < 20; ++run) EXPECT_EQ(sum(2 + run % 7), one);
}

TEST(ParallelLoops, AJoinMayThrow) {
    const auto add = [](const auto& chunk, std::size_t sum) { return sum + chunk.size(); };
    // Every element counts 1. A limit of 1 already fails when two elements are joined, while 4095
    // fails only at the join that completes 4096, so both early and late joins throw.
    for (const std::size_t most : {1, 100, 4095}) {
        const auto join = [most](std::size_t a, std::size_t b) {
            return a + b > most ? throw std::bad_alloc() : a + b;
        };
        EXPECT_THROW(
            TBBHelper::ParallelDeterministicReduce(Indices<std::size_t>(0, 4096, 1), std::size_t(0), add, join),
            std::bad_alloc);
    }
}

}  // namespace
}  // namespace kyl::Multithread
