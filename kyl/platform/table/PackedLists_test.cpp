/*
 * Fills packed lists and plain vectors with the same random values and compares them list by list.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/platform/table/PackedLists_internal.h"

#include "kyl/testing/Random.h"

namespace kyl::Collection {
namespace {

TEST(PackedLists, KeepTheOrderOfEachList) {
    for (const std::size_t count : {0u, 1u, 7u, 1000u}) {
        SCOPED_TRACE(count);
        std::vector<std::vector<int>> expected(count);
        const PackedLists<int, std::uint32_t> lists(count, [&](const auto& add) {
            // The callback runs twice, so it starts afresh each time: otherwise expected would
            // hold each value twice, and the random numbers would differ between the runs.
            expected.assign(count, {});
            Testing::Random random(7);
            for (int i = 0; count > 0 && i < 2000; ++i) {
                // With 7 lists, 5 becomes 5 / 2 * 2 = 4.
                const std::size_t list = random() % count / 2 * 2;  // every other one stays empty
                expected[list].push_back(i);
                add(list, i);
            }
        });
        ASSERT_EQ(lists.size(), count);
        for (std::size_t i = 0; i < count; ++i) EXPECT_TRUE(std::ranges::equal(lists[i], expected[i])) << i;
    }
}

}  // namespace
}  // namespace kyl::Collection
