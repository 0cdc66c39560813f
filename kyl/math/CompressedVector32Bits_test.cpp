/*
 * Checks the packed form of unit vectors from both ends: the words that packing must give, and the
 * vectors that words must give back. The helpers below feed the cases: one packs a vector and
 * returns its word, the other builds an expected word from its fields. Exact words are compared
 * for the fixed cases; random vectors are compared with error bounds, and a rotation has to land
 * on the word of the turned vector.
 */
#include "kyl/math/CompressedVector32Bits.h"

#include <gtest/gtest.h>

#include <limits>

#include "kyl/math/Matrix3x3.h"
#include "kyl/testing/Random.h"

namespace kyl::Math::Algebra {
namespace {

std::uint32_t WordOf(const GVector3& v) {
    CompressedVector32Bits packed;
    packed.VectorSet(v);
    return packed.GetWord();
}

// The mask keeps the low 14 bits of the two's complement form, so -4096 becomes 0x3000 and its
// sign doesn't spill into the neighbouring field.
constexpr std::uint32_t Word(int axis, bool notNegative, int a, int b) {
    return std::uint32_t(notNegative) << 30 | std::uint32_t(axis) << 28 | (std::uint32_t(b) & 0x3FFF) << 14 |
           (std::uint32_t(a) & 0x3FFF);
}

// Stored in files: these words never change.
TEST(CompressedVector32Bits, StoredWords) {
    const double half = 0.7071067811865475, invalid = std::numeric_limits<double>::quiet_NaN();
    // half / (sqrt(2) / 8191) is about 4095.5 and is stored as 4096; 0.5 gives 2895.96, hence
    // 2896. Both rows with a tie name axis 3, even {half, half, 0}, where z is 0.
    const struct {
        GVector3 v;
        std::uint32_t word;
    } cases[] = {
        {{0, 0, 0}, 0},
        {{0, 0, 1}, 0x70000000},
        {{0, 0, -1}, 0x30000000},
        {{1, 0, 0}, 0x50000000},
        {{0, -1, 0}, 0x20000000},
        {{half, half, 0}, Word(3, true, 4096, 4096)},
        {{-half, 0, half}, Word(3, true, -4096, 0)},
        {{half, 0.5, -0.5}, Word(1, true, 2896, -2896)},
        {{0.5, -half, -0.5}, Word(2, false, 2896, -2896)},
        {{invalid, 0, 1}, 0},
    };
    for (const double accuracy : {1e-5, 1.0}) {  // a file's words don't depend on it
        const Utility::ScopeChangeAbsoluteAccuracy scope(accuracy);
        for (const auto& c : cases) EXPECT_EQ(WordOf(c.v), c.word) << &c - cases;
    }
}

TEST(CompressedVector32Bits, ComesBackWithinHalfAStep) {
    Testing::Random generator(1);
    const auto random = [&] { return double(generator()) / double(generator.max()) * 2.0 - 1.0; };
    for (int i = 0; i < 20000; ++i) {
        GVector3 v{random(), random(), random()};
        // Every fourth vector gets a near tie, each axis in turn, as the choice of the largest
        // component is most delicate there.
        if (i % 4 == 0) v[i / 4 % 3] = v[(i / 4 + 1) % 3] + 1e-5 * random();  // two components of one size
        v.Normalize();
        GVector3 back;
        ASSERT_EQ(CompressedVector32Bits(WordOf(v)).VectorGet(back), 0);
        // Wider than the bound of a stored component: the largest one isn't stored, so it is
        // rebuilt from the two others and takes on the errors of both.
        ASSERT_LT((back - v).MaxAbs(), 2.6e-4);
        ASSERT_NEAR(back.Length(), 1.0, 1e-7);
        ASSERT_LT((back - v).Length(), 2.7e-4);
    }
}

TEST(CompressedVector32Bits, AnyWordIsAVector) {
    GVector3 v;
    // The word wraps past 2^32, and each sweep starts 65296 above the one before. The sixteenth
    // reaches 2^32 - 3600, which ends the loop. A new step or limit must still let it end.
    for (std::uint32_t word = 0; word < 0xFFFF0000u; word += 65521 * 16) {
        const int isNull = CompressedVector32Bits(word).VectorGet(v);
        ASSERT_EQ(v.IsValid(), !isNull) << word;
    }
    // Two components of 4096 steps have squares that sum to (8192 / 8191)^2, slightly above 1.
    // Nothing is left for z, and x must come back scaled to length 1.
    EXPECT_EQ(CompressedVector32Bits(Word(3, true, 4096, 4096)).VectorGet(v), 0);
    EXPECT_NEAR(v.x, 0.7071067812, 1e-10);
    EXPECT_EQ(v.z, 0.0);
}

TEST(CompressedVector32Bits, Turns) {
    Matrix3x3 quarter;
    quarter.InitRotOz(2.0 * std::atan(1.0));
    CompressedVector32Bits x(WordOf({1, 0, 0})), null;
    EXPECT_EQ((x *= quarter).GetWord(), WordOf({0, 1, 0}));
    EXPECT_EQ((null *= quarter).GetWord(), 0u);
}

}  // namespace
}  // namespace kyl::Math::Algebra
