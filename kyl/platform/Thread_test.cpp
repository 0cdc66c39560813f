#include "kyl/platform/Thread.h"

#include <gtest/gtest.h>
#include <oneapi/tbb/global_control.h>

#include <atomic>
#include <stdexcept>
#include <thread>

#include "kyl/testing/HandledExceptions.h"

namespace kyl::Multithread {
namespace {

TEST(Thread, ThreadCountFollowsTheAllowedParallelism) {
    const std::uint32_t most = TBBHelper::GetMaxThreadCount();
    EXPECT_EQ(TBBHelper::GetThreadCount(), most);
    const tbb::global_control one(tbb::global_control::max_allowed_parallelism, 1);
    EXPECT_EQ(TBBHelper::GetThreadCount(), 1u);
    EXPECT_EQ(TBBHelper::GetMaxThreadCount(), most);
}

TEST(Thread, GlobalTasksRunOnOtherThreads) {
    const Testing::HandledExceptions handled;
    std::atomic<int> done = 0;
    std::atomic<bool> returned = false;
    for (const std::size_t threads : {1, 4}) {
        const tbb::global_control allowed(tbb::global_control::max_allowed_parallelism, threads);
        returned = false;
        TBBHelper::SubmitGlobalTask([&, caller = std::this_thread::get_id()] {
            while (!returned) std::this_thread::yield();
            EXPECT_NE(std::this_thread::get_id(), caller);
            ++done;
        });
        returned = true;
        while (done == 0) std::this_thread::yield();
        for (int i = 0; i < 100; ++i) TBBHelper::SubmitGlobalTask([&] { ++done; });
        TBBHelper::SubmitGlobalTask([] { throw std::runtime_error("lost octree"); });
        TBBHelper::DrainGlobalTasks();
        EXPECT_EQ(done.exchange(0), 101);
    }
    EXPECT_EQ(handled.Count<std::runtime_error>(), 2);
}

}  // namespace
}  // namespace kyl::Multithread
