/*
 * Checks union-find in both of its ways of uniting. The small tests fix which root survives and
 * show that a lock taken through one element holds for its whole set. The large test deals random
 * pairs out to four threads, first lock-free and then with locked roots, and compares the sets
 * with labels made by plain relabelling on one thread.
 */
#include "kyl/platform/table/DisjointSets.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <thread>

#include "kyl/testing/Random.h"

namespace kyl::Collection {
namespace {

// The size of each set is kept with its root, guarded by nothing but the root's lock.
void UniteWithLocks(DisjointSets& sets, std::uint32_t x, std::uint32_t y, std::vector<int>& sizes) {
    // A failed attempt yields and then asks find again, since another thread may have united the
    // two sets meanwhile.
    for (std::uint32_t a, b; sets.find(x) != sets.find(y); std::this_thread::yield()) {
        if (!sets.try_lock(x, a)) continue;
        // If x and y came into one set since the check, their root is locked already and this
        // fails, so a and b differ at unite.
        if (!sets.try_lock(y, b)) {
            sets.unlock(a);
            continue;
        }
        // Written to both, as either root may survive, and before unite, which releases the locks.
        sizes[a] = sizes[b] = sizes[a] + sizes[b];
        sets.unite(a, b);
    }
}

TEST(DisjointSets, TheHigherRankSurvivesThenTheSmallerIndex) {
    DisjointSets sets(5);
    sets.unite_lock_free(4, 3);
    EXPECT_EQ(sets.find(4), 3u);
    // Root 3 has rank 1 by now, so it survives against the smaller 0 of rank 0.
    sets.unite_lock_free(0, 4);
    EXPECT_EQ(sets.find(0), 3u);

    std::uint32_t a, b;
    ASSERT_TRUE(sets.try_lock(2, a) && sets.try_lock(1, b));
    EXPECT_EQ(sets.unite(a, b), 1u);
    ASSERT_TRUE(sets.try_lock(0, a) && sets.try_lock(2, b));
    EXPECT_EQ(sets.unite(a, b), 1u);  // both have rank 1
}

TEST(DisjointSets, ALockHoldsTheWholeSet) {
    DisjointSets sets(3);
    sets.unite_lock_free(1, 2);
    std::uint32_t root;
    ASSERT_TRUE(sets.try_lock(2, root));
    EXPECT_EQ(root, 1u);
    EXPECT_FALSE(sets.try_lock(1, root));
    sets.unlock(1);
    EXPECT_TRUE(sets.try_lock(1, root));
}

TEST(DisjointSets, ThreadsFindTheSetsThatRelabellingFinds) {
    constexpr std::uint32_t count = 1000, threadCount = 4;
    Testing::Random random(1);
    std::vector<std::pair<std::uint32_t, std::uint32_t>> pairs(700);
    std::vector<std::uint32_t> labels(count);
    std::iota(labels.begin(), labels.end(), 0u);
    for (auto& [x, y] : pairs) {
        x = random() % count, y = random() % count;
        // The casts make copies: replace takes references, and the labels they refer to would
        // change halfway through.
        std::ranges::replace(labels, std::uint32_t(labels[x]), std::uint32_t(labels[y]));
    }

    for (const bool withLocks : {false, true}) {
        DisjointSets sets(count);
        std::vector<int> sizes(count, 1);
        std::vector<std::jthread> threads;
        for (std::uint32_t first = 0; first < threadCount; ++first) {
            threads.emplace_back([&, first] {
                for (std::size_t i = first; i < pairs.size(); i += threadCount) {
                    const auto [x, y] = pairs[i];
                    withLocks ? UniteWithLocks(sets, x, y, sizes) : sets.unite_lock_free(x, y);
                }
            });
        }
        // Destroying a jthread joins it, so all unions are done before the checks.
        threads.clear();
        for (std::uint32_t x = 0; x < count; ++x) {
            // A label is itself an element of its set. This check finds sets that stayed apart,
            // the next one sets wrongly united.
            ASSERT_EQ(sets.find(x), sets.find(labels[x]));
            ASSERT_EQ(labels[x], labels[sets.find(x)]);
            ASSERT_EQ(sizes[sets.find(x)], withLocks ? std::ranges::count(labels, labels[x]) : 1);
        }
    }
}

}  // namespace
}  // namespace kyl::Collection
