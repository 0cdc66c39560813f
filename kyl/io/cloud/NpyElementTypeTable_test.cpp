/*
 * Spells table entries the way NumPy's header does and compares them with literals, with at least
 * one entry of each kind.
 */
#include "kyl/io/cloud/NpyElementTypeTable_internal.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <string>

namespace kyl::IO::Cloud {
namespace {

template <class T>
std::string Name() {
    const NpyElementType type = NpyElementTypeTable<T>;
    // Braces make a string of these two characters; parentheses would repeat the second as often
    // as the first one's code.
    return std::string{type.ByteOrder, type.Kind} + std::to_string(type.Size);
}

TEST(NpyElementTypeTable, NamesOfTypes) {
    EXPECT_EQ(Name<float>(), "<f4");
    EXPECT_EQ(Name<double>(), "<f8");
    EXPECT_EQ(Name<signed char>(), "|i1");
    EXPECT_EQ(Name<unsigned char>(), "|u1");
    EXPECT_EQ(Name<std::int16_t>(), "<i2");
    EXPECT_EQ(Name<std::uint64_t>(), "<u8");
    EXPECT_EQ(Name<std::complex<float>>(), "<c8");
}

}  // namespace
}  // namespace kyl::IO::Cloud
