/*
 * Drives TableIndexOf with random steps, with two threads and with whole-table operations, and
 * holds it against a plain vector or an order worked out by hand. ExpectNumbered states the rule
 * behind it all: an element in the table carries the position of the slot that holds it. The
 * tables borrow their elements, so these are declared first and outlive them.
 */
#include "kyl/platform/table/TableIndex.h"

#include <gtest/gtest.h>

#include <thread>

#include "kyl/platform/table/TableSimple.h"
#include "kyl/testing/Random.h"

namespace kyl::Collection {
namespace {

struct Element {
    int key = 0;
    std::uint32_t TableIndex = NoTableIndex;
};
int CompareKeys(const Element* a, const Element* b) { return (a->key > b->key) - (a->key < b->key); }

void ExpectNumbered(const TableIndexOf<Element>& table) {
    for (std::uint32_t i = 0; i < table.size(); ++i) {
        ASSERT_TRUE(!table[i] || (table[i]->TableIndex == i && table.IsPresent(table[i])));
    }
}

TEST(TableIndex, ElementsKnowTheirPlaceThroughEveryChange) {
    std::vector<Element> elements(40);
    // Two elements share each key, so a sort that is not stable would show. The elements also
    // reach the next seed with old positions, which IsPresent must not believe without looking
    // into the slot.
    for (int i = 0; i < 40; ++i) elements[i].key = i / 2;
    for (unsigned seed = 0; seed < 5; ++seed) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        TableIndexOf<Element> table;
        std::vector<Element*> expected;
        for (int step = 0; step < 2000; ++step) {
            Element* const e = &elements[random() % elements.size()];
            const auto at = std::find(expected.begin(), expected.end(), e);
            const bool there = at != expected.end();
            switch (random() % 6) {
                case 0:
                case 1:
                case 2: {
                    std::uint32_t index = 0;
                    ASSERT_EQ(table.RecordNewElm(e, index), !there);
                    // For a new element at is the end, which gives the old size, the position it
                    // is appended at.
                    ASSERT_EQ(index, static_cast<std::uint32_t>(at - expected.begin()));
                    if (!there) expected.push_back(e);
                    break;
                }
                case 3:
                    ASSERT_EQ(table.RemoveElm(e, 0), there);
                    if (there) *at = expected.back(), expected.pop_back();
                    break;
                case 4:
                    ASSERT_EQ(table.RemoveElm(e, 1), there);
                    if (there) expected.erase(at);
                    break;
                case 5:
                    if (step % 50 != 0) break;
                    table.Sort(CompareKeys);
                    std::stable_sort(expected.begin(), expected.end(),
                                     [](const Element* a, const Element* b) { return a->key < b->key; });
                    break;
            }
            ASSERT_TRUE(std::ranges::equal(table, expected));
            ExpectNumbered(table);
        }
    }
}

TEST(TableIndex, SlotsMayBeFilledByManyThreads) {
    std::vector<Element> elements(2000);
    TableIndexOf<Element> table;
    table.Reallocate(1000, true);
    std::atomic<int> claimed{0};
    {
        // The vector's destruction joins the threads, so the checks after the block see all their
        // writes.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 2; ++t) {
            threads.emplace_back([&, t] {
                // Both threads go for the same 1000 slots with different elements. One wins each
                // slot, so the successes add up to 1000, not 2000.
                for (int i = 0; i < 1000; ++i) claimed += table.ClaimElm(i, &elements[1000 * t + i]);
            });
        }
    }
    EXPECT_EQ(claimed, 1000);
    ExpectNumbered(table);

    table.SetElm(5, nullptr);
    EXPECT_EQ(table.RemoveElm(5, 0), 0);
    table.Sort(CompareKeys);
    EXPECT_EQ(table.GetElm(999), nullptr);
    EXPECT_NE(table.GetElm(5), nullptr);
}

TEST(TableIndex, WholeTables) {
    Element a{1}, b{2}, c{3}, d{5};
    TableIndexOf<Element> table, other;
    table.RecordNewElm(&a), table.RecordNewElm(&b);
    other.RecordNewElm(&d), other.RecordNewElm(&c);
    table.Append(other);
    EXPECT_TRUE(other.empty());
    table.SwapElements(2, 3);
    // Position 4 is beyond the end, so nothing moves.
    table.SwapElements(0, 4);
    EXPECT_TRUE(std::ranges::equal(table, std::vector{&a, &b, &c, &d}));
    ExpectNumbered(table);

    const auto compare = [](const Element* e, int key) { return e->key - key; };
    EXPECT_EQ(table.WhereSort(5, compare), 3u);
    EXPECT_EQ(table.WhereSort(4, compare), NoTableIndex);
    EXPECT_EQ(table.GetElm(table.WhereSort(6, compare)), nullptr);

    other.Swap(table);
    // d, the last element, moves into slot 0. a keeps its old position 0, but that slot now holds
    // d, so a counts as absent.
    EXPECT_EQ(other.RemoveElm(0, 0), 1);
    EXPECT_EQ(other.RemoveLast(), &c);
    EXPECT_EQ(d.TableIndex, 0u);
    EXPECT_FALSE(other.IsPresent(&a));
}

}  // namespace
}  // namespace kyl::Collection
