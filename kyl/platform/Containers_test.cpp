/*
 * Checks that element access writes through to the container and throws with the caller's text,
 * that hash table positions come out bucket by bucket, and that the pair hash depends on the order
 * of its values. The expected positions are written out, so a change to the bucket counts they use
 * shows here.
 */
#include "kyl/platform/Containers.h"

#include <gtest/gtest.h>

#include <map>
#include <unordered_set>

namespace kyl {
namespace {

TEST(Containers, MissingKeysAreNamed) {
    std::map<int, char> map{{3, 'c'}};
    const std::vector<int> vector{1, 2};
    At(map, 3, "") = 'd';
    EXPECT_EQ(map[3], 'd');
    EXPECT_EQ(At(vector, 1, ""), 2);
    for (const int key : {2, -1}) {
        try {
            key < 0 ? void(At(map, key, "no such key")) : void(At(vector, key, "no such key"));
            ADD_FAILURE() << key;
        } catch (const std::out_of_range& e) {
            EXPECT_STREQ(e.what(), "no such key");
        }
    }
    // The cast to std::size_t turns -1 into a huge position, so the single upper bound test
    // catches it.
    EXPECT_THROW(At(vector, -1, ""), std::out_of_range);
}

TEST(Containers, BucketOrderWalksBucketsAndNewestFirst) {
    // Five entries fill a table of 5 buckets: 10, 5 and 0 share the first one, 7 and 2 the third.
    const std::vector<std::uint64_t> keys{7, 10, 5, 2, 0};
    EXPECT_EQ(BucketOrder(keys), (std::vector<std::uint32_t>{4, 2, 1, 3, 0}));
    // A sixth entry makes it 11 buckets.
    EXPECT_EQ(BucketOrder(6, [&](std::uint32_t i) { return i < 5 ? keys[i] : 11; }),
              (std::vector<std::uint32_t>{5, 4, 3, 2, 0, 1}));
    EXPECT_TRUE(BucketOrder({}).empty());
}

TEST(Containers, PairHashTellsPairsApart) {
    std::unordered_set<std::size_t> hashes;
    for (std::uint32_t a = 0; a < 100; ++a)
        for (std::uint32_t b = 0; b < 100; ++b) hashes.insert(PairHash()(std::pair(a, b)));
    // Tolerates at most 99 collisions among the 10000 pairs.
    EXPECT_GT(hashes.size(), 9900u);
    const int values[2] = {};
    EXPECT_NE(PairHash()(std::pair(&values[0], &values[1])), PairHash()(std::pair(&values[1], &values[0])));
}

}  // namespace
}  // namespace kyl
