/*
 * Removes random elements from a table until a given number is left, restores the order, and
 * checks that each remaining element knows its slot and that they stand as they did at first.
 */
#include "kyl/platform/table/KeptOrder_internal.h"

#include <gtest/gtest.h>

#include <vector>

#include "kyl/platform/table/TableIndex.h"
#include "kyl/testing/Random.h"

namespace kyl::Collection {
namespace {

struct Element {
    std::uint32_t TableIndex = 0;
};

TEST(KeptOrder, OutlivesRemovals) {
    Testing::Random random(1);
    for (const std::size_t left : {100u, 60u, 3u, 0u}) {
        SCOPED_TRACE(left);
        std::vector<Element> elements(100);
        TableIndexOf<Element> table;
        for (Element& e : elements) table.RecordNewElm(&e);
        const KeptOrder order(table);
        while (table.size() > left) table.RemoveElm(random() % table.size(), 0);
        order.Restore();
        ASSERT_EQ(table.size(), left);
        for (std::size_t i = 0; i < left; ++i) {
            EXPECT_EQ(table[i]->TableIndex, i);
            // The elements were recorded in the order of their vector, so the first order is that
            // of rising addresses.
            EXPECT_TRUE(i == 0 || table[i - 1] < table[i]);
        }
    }
}

}  // namespace
}  // namespace kyl::Collection
