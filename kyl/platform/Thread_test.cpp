/*
 * Checks that tasks in the background run elsewhere, are awaited, and don't depend on the loop or
 * thread that submitted them, and that workers start within a memory limit. Cases that need a
 * fresh process, or that end it, stand in functions that don't return; EXPECT_EXIT runs these in a
 * child and compares its exit code.
 */
#include "kyl/platform/Thread.h"

#include <gtest/gtest.h>
#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/parallel_for.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <thread>

#include "kyl/testing/HandledExceptions.h"

namespace kyl::Multithread {
namespace {

TEST(Thread, ThreadCountFollowsTheAllowedParallelism) {
    const std::uint32_t most = TBBHelper::GetMaxThreadCount();
    EXPECT_EQ(TBBHelper::GetThreadCount(), most);
    // While this object lives, GetThreadCount follows it down to 1. GetMaxThreadCount must not,
    // since tables with a slot per thread are sized by it.
    const tbb::global_control one(tbb::global_control::max_allowed_parallelism, 1);
    EXPECT_EQ(TBBHelper::GetThreadCount(), 1u);
    EXPECT_EQ(TBBHelper::GetMaxThreadCount(), most);
}

TEST(Thread, GlobalTasksRunOnOtherThreads) {
    const Testing::HandledExceptions handled;
    std::atomic<int> done = 0;
    std::atomic<bool> returned = false;
    // With 1, SubmitGlobalTask uses the passing thread; with 4 it uses the arena, provided the
    // machine offers more than one thread.
    for (const std::size_t threads : {1, 4}) {
        const tbb::global_control allowed(tbb::global_control::max_allowed_parallelism, threads);
        returned = false;
        // The task spins until the submitter has gone on, so a call that ran it in place would
        // hang here.
        TBBHelper::SubmitGlobalTask([&, caller = std::this_thread::get_id()] {
            while (!returned) std::this_thread::yield();
            EXPECT_NE(std::this_thread::get_id(), caller);
            ++done;
        });
        // The wait below comes before any DrainGlobalTasks, so the task has to start without help
        // from a waiting caller.
        returned = true;
        while (done == 0) std::this_thread::yield();
        for (int i = 0; i < 100; ++i) TBBHelper::SubmitGlobalTask([&] { ++done; });
        TBBHelper::SubmitGlobalTask([] { throw std::runtime_error("lost octree"); });
        TBBHelper::DrainGlobalTasks();
        // The first task and the 100 short ones make 101; the one that throws adds nothing. The
        // exchange resets the count, on which the next round's wait for the first task relies.
        EXPECT_EQ(done.exchange(0), 101);
    }
    EXPECT_EQ(handled.Count<std::runtime_error>(), 2);
}

// Linux keeps one entry in this directory for each thread of the process.
std::size_t CountThreads() {
    const std::filesystem::directory_iterator threads("/proc/self/task");
    return std::size_t(std::distance(begin(threads), end(threads)));
}

// In a new process, which has no workers yet: 0 when it has a single thread in the end.
[[noreturn]] void DropSomethingOnOneThread() {
    const tbb::global_control one(tbb::global_control::max_allowed_parallelism, 1);
    const std::size_t before = CountThreads();
    TBBHelper::SubmitGlobalTask([] {});
    TBBHelper::DrainGlobalTasks();
    // DrainGlobalTasks returns once the passing thread has reported its end, which is slightly
    // before the system has removed it. Hence up to 10,000 looks, a millisecond apart.
    for (int i = 0; i < 10'000 && CountThreads() > before; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    _exit(CountThreads() > before);
}

TEST(Thread, GlobalTasksLeaveNoWorkerBesideASingleThread) {  // it would spin as long as there are loops
    // In this style the child runs the test program anew instead of going on from a fork, so it
    // has no workers from earlier tests.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(DropSomethingOnOneThread(), testing::ExitedWithCode(0), "");
}

// In a new process: 0 when a task still runs after the loop that submitted the first one was stopped.
[[noreturn]] void StopTheFirstLoopThatSubmits() {
    tbb::task_group_context loop;
    const auto submit = [](int) { TBBHelper::SubmitGlobalTask([] {}); };
    tbb::parallel_for(0, 4, submit, loop);
    // The loop is already over. If the queue still hung on its context, the next task would be
    // skipped and the exit code would be 1.
    loop.cancel_group_execution();
    std::atomic<bool> hasRun = false;
    TBBHelper::SubmitGlobalTask([&] { hasRun = true; });
    TBBHelper::DrainGlobalTasks();
    _exit(!hasRun);
}

TEST(Thread, GlobalTasksOutliveTheLoopThatSubmitsThem) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(StopTheFirstLoopThatSubmits(), testing::ExitedWithCode(0), "");
}

TEST(Thread, GlobalTasksOutliveTheThreadThatSubmitsThem) {
    std::atomic<int> done = 0;
    for (int i = 0; i < 100; ++i) {
        // The join ends the submitting thread at once, while its task, which sleeps first, may
        // still be waiting or running.
        std::thread([&] {
            TBBHelper::SubmitGlobalTask([&] {
                std::this_thread::sleep_for(std::chrono::microseconds(100));
                ++done;
            });
        }).join();
    }
    TBBHelper::DrainGlobalTasks();
    EXPECT_EQ(done, 100);
}

TEST(Thread, GlobalTasksRunTheirLoopsWhenAStoppedOneWaits) {
    std::atomic<int> done = 0;
    tbb::task_group_context loop;
    // Cancelling doesn't interrupt this body, which goes on to submit and wait. The waiting thread
    // may run tasks itself, and their loops must not inherit the cancellation: 100 tasks of 10
    // steps give 1000.
    const auto stopAndWait = [&](int) {
        loop.cancel_group_execution();
        for (int i = 0; i < 100; ++i)
            TBBHelper::SubmitGlobalTask([&] { tbb::parallel_for(0, 10, [&](int) { ++done; }); });
        TBBHelper::DrainGlobalTasks();
    };
    tbb::parallel_for(0, 1, stopAndWait, loop);
    EXPECT_EQ(done, 1000);
}

// As when the last octree is released while the program ends.
struct SubmitsWhenDestroyed {
    ~SubmitsWhenDestroyed() {
        TBBHelper::SubmitGlobalTask([] { std::fputs(", and the last one", stderr); });
    }
};
[[noreturn]] void EndDuringATask(std::size_t threads) {
    // Constructed before the first submission registers the exit handler, so it is destroyed after
    // that handler has drained the tasks. Its own task then runs in place, which fixes the order
    // of the output.
    static const SubmitsWhenDestroyed last;
    const tbb::global_control allowed(tbb::global_control::max_allowed_parallelism, threads);
    TBBHelper::SubmitGlobalTask([] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        std::fputs("released", stderr);
    });
    std::exit(0);
}

TEST(Thread, TheProgramAwaitsGlobalTasks) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const std::size_t threads : {1, 4})
        EXPECT_EXIT(EndDuringATask(threads), testing::ExitedWithCode(0), "released, and the last one");
}

#ifndef __SANITIZE_ADDRESS__  // which needs more addresses than any limit leaves
// In a new process, with room for that much more: 0 when workers ran, 1 for a lack of memory.
[[noreturn]] void WorkWithin(std::size_t megabytes) {
    std::size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    // The first number in statm is the size of the address space in pages, so the limit leaves
    // just the given megabytes on top of it.
    const rlim_t bytes = pages * std::size_t(getpagesize()) + (megabytes << 20);
    const rlimit limit{bytes, bytes};
    setrlimit(RLIMIT_AS, &limit);
    try {
        TBBHelper::ReserveWorkers();
    } catch (const std::bad_alloc&) {
        _exit(1);
    }
    // Uses up the remaining addresses, so that a worker not yet started by ReserveWorkers could no
    // longer get a stack.
    while (mmap(nullptr, 1 << 20, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) != MAP_FAILED) {
    }  // no stack fits any more
    tbb::parallel_for(0, 64, [](int) { std::this_thread::sleep_for(std::chrono::microseconds(200)); });
    _exit(0);
}

TEST(Thread, NoWorkerFailsToStartUnderAMemoryLimit) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // 3 MiB is less than the 8 MiB that ReserveWorkers wants beside a stack, so it throws. 30 MiB
    // can't admit a third thread, which takes at least 4 * 2 * 64 = 512 MiB.
    EXPECT_EXIT(WorkWithin(3), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(WorkWithin(30), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(WorkWithin(1000), testing::ExitedWithCode(0), "");
}
#endif

}  // namespace
}  // namespace kyl::Multithread
