/*
 * Fills and empties slabs from several threads and looks for objects that overlap or lose their
 * contents. An item holds a number and its complement, which the deleting threads compare with the
 * item's index in the shared vector.
 */
#include "kyl/platform/Slabs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <thread>
#include <vector>

namespace kyl {
namespace {

// The 41 bytes of members are padded to 48, so a slab holds (2097152 - 64) / 48 = 43689 items, and
// the 100000 of one thread need three slabs.
struct Item final : SlabAllocated<Item> {
    explicit Item(std::uint64_t v) : value(v), check(~v) {}
    std::uint64_t value, check;
    char rest[25] = {};
};

// Several slabs for each thread, and every object is deleted by another thread than its maker.
TEST(Slabs, ObjectsOfManyThreadsKeepApart) {
    constexpr std::size_t threads = 4, count = 100000;
    std::vector<std::unique_ptr<Item>> items(threads * count);
    const auto inThreads = [&](auto work) {
        std::vector<std::thread> running;
        for (std::size_t t = 0; t < threads; ++t) running.emplace_back(work, t);
        for (std::thread& thread : running) thread.join();
    };
    for (int round = 0; round < 2; ++round) {
        inThreads([&](std::size_t t) {
            for (std::size_t i = t * count; i < (t + 1) * count; ++i)
                if (!items[i]) items[i] = std::make_unique<Item>(i);
        });
        std::vector<const Item*> places;
        for (const auto& item : items) places.push_back(item.get());
        std::sort(places.begin(), places.end());
        for (std::size_t i = 1; i < places.size(); ++i) ASSERT_LE(places[i - 1] + 1, places[i]);
        inThreads([&](std::size_t t) {
            // With steps of four, a thread meets items of all four makers. The first round keeps
            // every third item, so the second checks survivors of threads that have ended among
            // new neighbours.
            for (std::size_t i = (t + 1) % threads; i < items.size(); i += threads) {
                EXPECT_EQ(items[i]->value, i);
                EXPECT_EQ(items[i]->check, ~std::uint64_t(i));
                if (i % 3 != 0 || round == 1) items[i].reset();
            }
        });
    }
    delete static_cast<Item*>(nullptr);
    const std::unique_ptr<Item> item(new (std::nothrow) Item(5));
    EXPECT_EQ(item->value, 5u);
}

}  // namespace
}  // namespace kyl
