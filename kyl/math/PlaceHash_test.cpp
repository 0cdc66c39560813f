#include "kyl/math/PlaceHash_internal.h"

#include <gtest/gtest.h>

#include <set>

namespace kyl::Math::Algebra {
namespace {

// Symmetric parts have many, and tables take the lowest bits.
TEST(PlaceHash, MirroredPlacesAndWholeNumbersFillATable) {
    constexpr int Size = 4096;
    std::set<std::uint64_t> mirrored, whole;
    for (int i = 0; i < Size; ++i) {
        mirrored.insert(PlaceHash({i % 16 - 7.5, i / 16 % 16 - 7.5, i / 256 - 7.5}) % Size);
        whole.insert(PlaceHash({3.0, 5.0, double(i)}) % Size);
    }
    EXPECT_GT(mirrored.size(), 0.5 * Size);  // 0.63 at random
    EXPECT_GT(whole.size(), 0.5 * Size);
}

}  // namespace
}  // namespace kyl::Math::Algebra
