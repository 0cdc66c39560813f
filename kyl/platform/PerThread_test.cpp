/*
 * Checks that each thread gets values of its own, and that they are deleted when it ends.
 */
#include "kyl/platform/PerThread.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <type_traits>

namespace kyl {
namespace {

using Holder = PerThread<std::shared_ptr<int>>;
static_assert(std::is_trivially_destructible_v<Holder>);

TEST(PerThread, EachThreadHasItsOwnAndGivesItBack) {
    const auto shared = std::make_shared<int>(1);
    const auto work = [&] {
        // Two holders, so that the thread's end has a list of calls to go through.
        thread_local Holder first, second;
        EXPECT_FALSE(*first);
        *first = *second = shared;
        // The owners are shared, first and second.
        EXPECT_EQ(shared.use_count(), 3);
    };
    for (int i = 0; i < 2; ++i) std::thread(work).join();
    EXPECT_EQ(shared.use_count(), 1);
}

}  // namespace
}  // namespace kyl
