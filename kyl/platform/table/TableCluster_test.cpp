/*
 * Runs typed, class-holding and untyped cluster tables through their public calls and compares
 * them with plain counters, vectors or numbers of living objects. Several tests start from
 * Counting, whose element i holds the value i, so that a wrong position shows as a wrong value.
 * Small cluster sizes put many cluster borders in the way of iteration, copying and growth.
 * Counted has static counters that its test sets and reads, so a changed budget must be restored
 * before the test goes on.
 */
#include "kyl/platform/table/TableCluster.h"

#include <gtest/gtest.h>
#include <oneapi/tbb/blocked_range.h>
#include <oneapi/tbb/parallel_for.h>

#include <iterator>
#include <memory>
#include <numeric>

#include "kyl/platform/Exception.h"

namespace kyl::Collection {
namespace {

struct Point {
    float x, y, z;
    bool operator==(const Point&) const = default;
};
static_assert(std::random_access_iterator<TableClusterOf<Point>::Iterator>);
static_assert(std::random_access_iterator<TableClusterOf<Point>::ConstIterator>);
static_assert(std::is_convertible_v<TableClusterOf<Point>::Iterator, TableClusterOf<Point>::ConstIterator>);

TableClusterOf<int> Counting(std::size_t count, std::size_t clusterSize) {
    TableClusterOf<int> table(0, clusterSize);
    for (std::size_t i = 0; i < count; ++i) table.New(static_cast<int>(i));
    return table;
}

TEST(TableCluster, EveryWayToAnElementAgrees) {
    for (const std::size_t clusterSize : {1, 2, 5, 64}) {
        // The counts sit on and beside multiples of the cluster sizes: 192 fills three clusters of
        // 64, 191 leaves one slot free, 193 starts a fourth.
        for (const std::size_t count : {0, 1, 2, 3, 7, 8, 9, 63, 64, 65, 191, 192, 193, 1000}) {
            SCOPED_TRACE(testing::Message() << count << " elements in clusters of " << clusterSize);
            TableClusterOf<int> table = Counting(count, clusterSize);
            const TableClusterOf<int>& constant = table;
            std::size_t n = 0;
            for (int& value : table) {
                ASSERT_EQ(value, static_cast<int>(n));
                ASSERT_EQ(table.GetElm(n), &value);
                ASSERT_EQ(table.GetIndex(&value), static_cast<std::int64_t>(n));
                ASSERT_EQ(&*(table.begin() + n), &value);
                ASSERT_EQ(&*(table.end() - (count - n)), &value);
                ++n;
            }
            EXPECT_EQ(n, count);
            EXPECT_EQ(static_cast<std::size_t>(constant.end() - constant.begin()), count);
            EXPECT_EQ(table.GetElm(count), nullptr);

            n = 0;
            for (std::size_t c = 0; c < table.GetClusterCount(); ++c) {
                const auto cluster = table.GetCluster(c);
                EXPECT_TRUE(cluster.size() == table.GetClusterSize() || c + 1 == table.GetClusterCount());
                for (std::size_t i = 0; i < cluster.size(); ++i, ++n) ASSERT_EQ(table.GetElm(c, i), &cluster[i]);
            }
            EXPECT_EQ(n, count);

            n = 0;
            for (TableCluster::Iterator it(table, 0); it.GetElm(); ++it, ++n) ASSERT_EQ(it.GetElm(), &table[n]);
            EXPECT_EQ(n, count);
            // Step 70 is longer than the largest cluster. With 193 elements it visits 0, 70 and
            // 140 and stops at 210, so GetElm must give null well past the end, not just at it.
            for (const std::size_t step : {2, 5, 70}) {
                TableCluster::Iterator it(table, 0);
                for (n = 0; n < count; n += step, it += step) ASSERT_EQ(it.GetElm(), &table[n]);
                EXPECT_EQ(it.GetElm(), nullptr);
            }
        }
    }
    const TableClusterOf<int>::Iterator none;
    EXPECT_TRUE(none == TableClusterOf<int>().end());
    EXPECT_EQ(TableCluster::Iterator().GetElm(), nullptr);
}

TEST(TableCluster, GrowthMovesNothing) {
    TableClusterOf<int> table = Counting(5, 2);
    std::vector<int*> places;
    for (int& value : table) places.push_back(&value);
    // Taken at five elements and used after 495 more are added, so it must not depend on the old
    // end. Its sum is 0 + ... + 499 = 124750 without 0 + 1 + 2 + 3 = 6.
    auto walker = table.begin() + 4;
    for (int i = 5; i < 500; ++i) table.New(i);
    for (std::size_t i = 0; i < places.size(); ++i) EXPECT_EQ(table.GetElm(i), places[i]);
    EXPECT_EQ(std::accumulate(walker, table.end(), 0), 499 * 500 / 2 - 6);

    const int stranger = 3;
    EXPECT_LT(table.GetIndex(&stranger), 0);
    // The address is only compared after the deletion. Its position 499 is then no longer below
    // the size, so GetIndex has to refuse it.
    int* const dropped = table.GetElm(499);
    table.DeleteLast();
    EXPECT_LT(table.GetIndex(dropped), 0);
}

TEST(TableCluster, IteratorsServeSortingAndParallelLoops) {
    TableClusterOf<int> table(0, 8);
    // 7919 shares no factor with 1000, so the remainders are 0 to 999, once each, in mixed order.
    // Less 1 they start at -1, and the parallel loop adds the 1 again.
    for (int i = 0; i < 1000; ++i) table.New(i * 7919 % 1000 - 1);
    std::sort(table.begin(), table.end());
    tbb::parallel_for(tbb::blocked_range(table.begin(), table.end()), [](const auto& range) {
        for (int& value : range) ++value;
    });
    EXPECT_TRUE(table == Counting(1000, 64));
}

// Counts the objects alive, and fails to be built when "left" runs out.
struct Counted {
    static inline int alive = 0;
    static inline int left = 1 << 30;
    std::unique_ptr<int> value = std::make_unique<int>(7);
    Counted() { Enter(); }
    Counted(const Counted& other) : value(std::make_unique<int>(*other.value)) { Enter(); }
    Counted& operator=(const Counted& other) { return *value = *other.value, *this; }
    ~Counted() { --alive; }
    static void Enter() {
        // With left at 13, thirteen objects are built and the fourteenth throws. It throws before
        // alive goes up, because no destructor runs for an object whose constructor failed.
        if (left-- == 0) throw std::runtime_error("no more");
        ++alive;
    }
};

TEST(TableCluster, ObjectsAreBuiltAndDestroyedOnce) {
    {
        TableClusterClassOf<Counted> table(10, 4);
        EXPECT_EQ(Counted::alive, 10);
        EXPECT_FALSE(table.Resize(10));
        EXPECT_TRUE(table.Resize(50));
        EXPECT_EQ(Counted::alive, 50);
        *table[49].value = 49;
        // The last position is included: elements 45 to 49 go to 3 to 7.
        EXPECT_TRUE(table.CopyBlock(3, 45, 49));
        EXPECT_EQ(*table[7].value, 49);
        // The table is its own source while it grows; exactly the 50 elements from before may be
        // appended.
        table += table;
        EXPECT_EQ(Counted::alive, 100);
        EXPECT_EQ(*table[99].value, 49);
        TableClusterClassOf<Counted> copy = table;
        copy = std::move(table);
        EXPECT_EQ(Counted::alive, 100);
        copy.Resize(20);
        EXPECT_EQ(Counted::alive, 20);

        Counted::left = 13;
        // copy has 20 elements, so the 13 already built must be destroyed when the fourteenth
        // fails. Any left over would make alive exceed the size compared below.
        EXPECT_THROW(TableClusterClassOf<Counted>{copy}, std::runtime_error);
        Counted::left = 13;
        EXPECT_THROW(copy.Resize(100), std::runtime_error);
        Counted::left = 1 << 30;
        EXPECT_EQ(copy.size(), static_cast<std::size_t>(Counted::alive));
    }
    EXPECT_EQ(Counted::alive, 0);
}

TEST(TableCluster, BlocksAreCopiedInEitherDirection) {
    struct Case {
        std::size_t to, first, last;
        bool done;
    };
    // Moving 3 to 90 down to 0 and up to 10 makes source and target overlap on either side.
    // Refused are a block onto itself, a reversed one, a last position of 100 among 100 elements,
    // and a target ending at 100.
    for (const auto& [to, first, last, done] : {Case{0, 3, 90, true},
                                                {10, 3, 90, true},
                                                {99, 0, 0, true},
                                                {5, 5, 9, false},
                                                {5, 9, 8, false},
                                                {0, 50, 100, false},
                                                {50, 0, 50, false}}) {
        SCOPED_TRACE(testing::Message() << first << " to " << last << " moved to " << to);
        TableClusterOf<int> table = Counting(100, 4);
        std::vector<int> expected(table.begin(), table.end());
        if (done) {
            const std::vector<int> moved(table.begin() + first, table.begin() + last + 1);
            std::copy(moved.begin(), moved.end(), expected.begin() + to);
        }
        EXPECT_EQ(table.CopyBlock(to, first, last), done);
        EXPECT_TRUE(std::ranges::equal(table, expected));
    }
}

TEST(TableCluster, UntypedElements) {
    TableCluster table(12, 3, 2);
    *static_cast<Point*>(table.New()) = {1, 2, 3};
    EXPECT_EQ(table.size(), 4u);
    EXPECT_EQ(*static_cast<Point*>(table.GetElm(2)), (Point{0, 0, 0}));
    EXPECT_EQ(*static_cast<Point*>(table.GetElm(3)), (Point{1, 2, 3}));
    EXPECT_EQ(table.GetIndex(table.GetElm(3)), 3);

    table += table;
    const TableCluster copy = table;
    EXPECT_TRUE(copy == table);
    table.Resize(7);
    EXPECT_FALSE(copy == table);
    // Slot 7 held {1, 2, 3} before Resize(7), so growing again has to clear what was there.
    table.Extend(8);
    EXPECT_EQ(*static_cast<Point*>(table.GetElm(7)), (Point{0, 0, 0}));
    table = std::move(const_cast<TableCluster&>(copy));
    EXPECT_EQ(*static_cast<Point*>(table.GetElm(7)), (Point{1, 2, 3}));
}

TEST(TableCluster, TooManyElementsAreAnException) {
    TableClusterOf<Point> table(3);
    EXPECT_THROW(table.Resize(std::size_t(1) << 60), Exception::E_NotEnoughMemory);
    EXPECT_EQ(table.size(), 3u);
}

}  // namespace
}  // namespace kyl::Collection
