/*
 * Checks what allocation does when memory runs out, and that it respects an alignment above the
 * default.
 */
#include "kyl/platform/Memory.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>

#include "kyl/platform/Exception.h"

namespace kyl {
namespace {

// 2^60 bytes: more than a process can get, yet below PTRDIFF_MAX, so Malloc tries its path for
// large blocks.
constexpr std::size_t TooMuch = std::size_t(1) << 60;

// Its alignment makes new choose the align_val_t forms.
struct Wide : AllocatedObject {
    alignas(64) double value = 1.0;
};

TEST(Memory, ExhaustionIsNullOrAnException) {
    EXPECT_EQ(Malloc(TooMuch), nullptr);
    EXPECT_EQ(AllocatedObject::operator new(TooMuch, std::nothrow), nullptr);
    EXPECT_THROW(AllocatedObject::operator new(TooMuch), Exception::E_NotEnoughMemory);
}

TEST(Memory, AlignedMembersAreAligned) {
    const auto one = std::make_unique<Wide>();
    const std::unique_ptr<Wide> other(new (std::nothrow) Wide);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(&one->value) % 64, 0u);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(&other->value) % 64, 0u);
}

}  // namespace
}  // namespace kyl
