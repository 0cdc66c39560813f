/*
 * Checks tables of pointers against known results: long random runs against a std::deque that gets
 * the same changes, then small cases worked by hand for order, membership, base class addresses
 * and ownership. Except in the ownership test, the elements are locals or sit in a vector, and the
 * tables only borrow them. There, destructors write keys into a vector, which makes the order of
 * deletion comparable.
 */
#include "kyl/platform/table/TableSimple.h"

#include <gtest/gtest.h>

#include <deque>

#include "kyl/testing/Random.h"

namespace kyl::Collection {
namespace {

struct Item {
    int key = 0;
    // When set, the vector must outlive the item, whose destructor appends to it.
    std::vector<int>* deleted = nullptr;
    ~Item() {
        if (deleted) deleted->push_back(key);
    }
};
// Comparing instead of subtracting gives -1, 0 or 1 without overflow for any two keys.
int CompareKeys(const Item* a, const Item* b) { return (a->key > b->key) - (a->key < b->key); }

std::vector<int> Keys(const TableSimpleOf<Item>& table) {
    std::vector<int> keys;
    for (const Item* item : table) keys.push_back(item ? item->key : -1);
    return keys;
}

TEST(TableSimple, KeepsPaceWithADeque) {
    std::vector<Item> items(50);
    for (int i = 0; i < 50; ++i) items[i].key = i;
    for (unsigned seed = 0; seed < 20; ++seed) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        TableSimpleOf<Item> table;
        std::deque<Item*> expected;
        const unsigned kinds = 5 + seed % 4;  // some runs only grow, others also shrink
        for (int step = 0; step < 2000; ++step) {
            Item* const item = &items[random() % items.size()];
            // Below the size, or 0 for an empty table, where the removals by index must then
            // return 0.
            const std::uint32_t place = expected.empty() ? 0 : random() % expected.size();
            switch (random() % kinds) {
                case 0:
                case 1:
                    table.Add(item), expected.push_back(item);
                    break;
                case 2:
                    table.AddFront(item), expected.push_front(item);
                    break;
                case 3: {
                    Item* const first = expected.empty() ? nullptr : expected.front();
                    if (!expected.empty()) expected.pop_front();
                    ASSERT_EQ(table.RemoveFirst(), first);
                    break;
                }
                case 4:
                    table.InsertNulls(place, 2);
                    expected.insert(expected.begin() + place, 2, nullptr);
                    break;
                case 5:
                    ASSERT_EQ(table.RemoveElm(place, 1), !expected.empty());
                    if (!expected.empty()) expected.erase(expected.begin() + place);
                    break;
                case 6:
                    ASSERT_EQ(table.RemoveElm(place, 0), !expected.empty());
                    // The deque's version of removal without keepOrder: the last entry fills the
                    // hole. When place is the last entry, it is assigned to itself and then
                    // dropped.
                    if (!expected.empty()) expected[place] = expected.back(), expected.pop_back();
                    break;
                case 7:
                    table.Reserve(random() % 100);
                    break;
            }
            // Given both ends, std::equal also compares the lengths. Checking after every step
            // stops the test at the operation that first differs.
            ASSERT_TRUE(std::equal(table.begin(), table.end(), expected.begin(), expected.end()));
        }
        EXPECT_EQ(TableSimpleOf<Item>(table).HasSameContent(table), true);
    }
}

TEST(TableSimple, OrderedTables) {
    Item a{1}, b{3}, b2{3}, c{5};
    TableSimpleOf<Item> table, other;
    // b2 comes last and has the key of b, so it must land behind it, at index 2 of a, b, c.
    for (Item* item : {&c, &b, &a, &b2}) table.RecordSort(item, CompareKeys);
    EXPECT_TRUE(std::ranges::equal(table, std::vector{&a, &b, &b2, &c}));

    Item a2{1}, d{4};
    other.Add(&a2);
    other.Add(&d);
    table.Add(other, [](const Item* x, const Item* y) { return x->key < y->key; });
    EXPECT_TRUE(std::ranges::equal(table, std::vector{&a, &a2, &b, &b2, &d, &c}));
    table.Add(table, CompareKeys);
    EXPECT_EQ(table.size(), 6u);

    table.Sort([](const Item* x, const Item* y) { return CompareKeys(y, x); });
    EXPECT_TRUE(std::ranges::equal(table, std::vector{&c, &d, &b, &b2, &a, &a2}));
}

TEST(TableSimple, ElementsAreRecordedOnce) {
    Item a{1}, b{2};
    TableSimpleOf<Item> table;
    EXPECT_EQ(table.RecordNewElm(&a), 1);
    EXPECT_EQ(table.insert(&b), 1);
    EXPECT_EQ(table.insert(&a), 0);
    EXPECT_EQ(Keys(table), (std::vector{1, 2}));
    EXPECT_EQ(table.RemoveElm(&a, 0), 1);
    EXPECT_EQ(table.RemoveElm(&a, 0), 0);
    // A literal 0 is an exact match for the index overload, not a null pointer to search for. It
    // takes out b, which had moved into the hole left by a.
    EXPECT_EQ(table.RemoveElm(0, 0), 1);

    TableSimpleOf<Item> swapped;
    table.Add(&a), table.Add(&b), swapped.Add(&b), swapped.Add(&a);
    EXPECT_TRUE(table.HasSameContent(swapped));
    // Now a, a against a, b: equal sizes, and each entry of swapped is in table, so only counting
    // the repeats tells them apart.
    swapped[0] = &a;
    EXPECT_FALSE(table.HasSameContent(swapped));
}

struct Base1 {
    int one = 1;
};
struct Base2 {
    int two = 2;
};
struct Both : Base1, Base2 {};

TEST(TableSimple, TypedAndUntypedViewsAgree) {
    Both both;
    TableSimpleOf<Base2> table;
    // The pointer becomes a Base2* before it loses its type, so the untyped entry must be cast
    // back to Base2*, not to Both*.
    table.Add(&both);
    EXPECT_TRUE(table.IsPresent(&both));
    const TableSimple& untyped = table;
    EXPECT_EQ(static_cast<Base2*>(untyped[0])->two, 2);
    EXPECT_EQ(untyped.As<Base2>()[0], &both);
    const TableSimpleOf<const Base2> constant = table;
    EXPECT_EQ(constant[0]->two, 2);
}

TEST(TableSimple, OwnersDeleteFromTheLastToTheFirst) {
    std::vector<int> deleted;
    {
        TableSimpleDOf<Item> owner;
        for (int key : {1, 2, 3, 4}) owner.Add(new Item{key, &deleted});
        // The fifth entry is null, and deleting it at the end records nothing.
        owner.Resize(5);
        // For a moment two owners hold item 2, until the next line takes it out of the table.
        const std::unique_ptr<Item> taken(owner[1]);
        owner.RemoveElm(1, 1);
        TableSimpleDOf<Item> next;
        next.Add(new Item{9, &deleted});
        next = std::move(owner);
        // Move assignment deletes the former content at once, not when next goes out of scope.
        EXPECT_EQ(deleted, std::vector{9});
        taken->deleted = nullptr;
    }
    // After the removal next held 1, 3, 4 and null. Key 2 is missing because its item no longer
    // points to the vector.
    EXPECT_EQ(deleted, (std::vector{9, 4, 3, 1}));
}

}  // namespace
}  // namespace kyl::Collection
