/*
 * Checks that blocks of a range don't overlap, that places and addresses convert both ways, and
 * that foreign addresses are refused. The first two tests share one range, which stays reserved to
 * the end of the process; the last needs a fresh one, because addresses are reserved only at the
 * first Take.
 */
#include "kyl/platform/AddressRange.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <utility>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/LargePages.h"
#include "kyl/testing/Random.h"

namespace kyl {
namespace {

// 8 times 3, so that PlaceOf needs both its rotation, by 3 bits, and its multiplication by the
// inverse of 3.
constexpr std::size_t Unit = 24;
constinit AddressRangeOf<Unit, std::uint64_t> range;

// Blocks of one unit and of megabytes come and go. The first and the last unit of each hold its number, and so do their
// notes.
TEST(AddressRange, BlocksStayApartAndTheirPlacesLeadBack) {
    struct Block {
        std::byte* memory;
        std::size_t size;
        // A set, because a block of one unit has the same first and last unit: visited twice, its
        // note would no longer be 0.
        std::set<std::byte*> GetEnds() const { return {memory, memory + size - Unit}; }
    };
    Testing::Random random(1);
    std::map<std::uint64_t, Block> blocks;
    for (std::uint64_t i = 1; i < 2000; ++i) {
        // The large blocks take 3 * LargePage bytes, enough for Give to return pages to the
        // system; the others take 24 to 2400 bytes.
        const std::size_t size = Unit * (i % 50 == 0 ? LargePage / 8 : 1 + random() % 100);
        const Block& block = blocks[i] = {static_cast<std::byte*>(range.Take(size)), size};
        for (std::byte* unit : block.GetEnds()) {
            ASSERT_EQ(range.At(range.PlaceOf(unit)), unit);
            ASSERT_EQ(range.NoteOf(unit), 0u);
            range.NoteOf(unit) = i;
            std::memcpy(unit, &i, sizeof i);
        }
        // Three rounds in five give a block back, so the number in use still grows while gaps open
        // and close.
        if (random() % 5 < 2) continue;
        const auto old = std::next(blocks.begin(), std::ptrdiff_t(random() % blocks.size()));
        for (std::byte* unit : old->second.GetEnds()) {
            ASSERT_EQ(std::memcmp(unit, &old->first, sizeof i), 0);
            // Leaves 0 in the note, as the next owner of the unit expects.
            ASSERT_EQ(std::exchange(range.NoteOf(unit), 0), old->first);
        }
        range.Give(old->second.memory, old->second.size);
        blocks.erase(old);
    }
    for (const auto& [i, block] : blocks) range.Give(block.memory, block.size);
}

TEST(AddressRange, StrangersHaveNoPlace) {
    void* const memory = range.Take(Unit);
    EXPECT_EQ(range.PlaceOf(nullptr), 0u);
    EXPECT_THROW(range.PlaceOf(&memory), Exception::E_InconsistentValue);
    // 8 isn't a multiple of 24: the division modulo 2^64 yields a place near 2^61 / 3, far beyond
    // the last one.
    EXPECT_THROW(range.PlaceOf(static_cast<char*>(memory) + 8), Exception::E_InconsistentValue) << "not the start";
    range.Give(memory, Unit);
    // 2^50 bytes exceed even a full range, 2^32 - 1 places of 24 bytes, so no gap is large enough.
    EXPECT_THROW(range.Take(std::size_t(1) << 50), Exception::E_NotEnoughMemory);
}

// The process may use one more gigabyte. What lies behind the shorter range belongs to others, and so does all before
// there is any.
TEST(AddressRange, IsShorterWhereAddressesAreScarce) {
    constinit static AddressRangeOf<Unit> scarce;
    // With nothing reserved m_PlaceZero is 0, so this address would be place 1000; only the place
    // count of 0 rules it out.
    void* const low = reinterpret_cast<void*>(1000 * Unit);
    EXPECT_THROW(scarce.PlaceOf(low), Exception::E_InconsistentValue);

    std::size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    rlimit old;
    getrlimit(RLIMIT_AS, &old);
    const rlimit limit{pages * std::size_t(getpagesize()) + (std::size_t(1) << 30), old.rlim_max};
    setrlimit(RLIMIT_AS, &limit);
    void* memory = nullptr;
    EXPECT_NO_THROW(memory = scarce.Take(Unit));
    // Lifted before the assertion below, which might leave the test with the limit still on.
    setrlimit(RLIMIT_AS, &old);

    ASSERT_TRUE(memory);
    EXPECT_EQ(scarce.At(scarce.PlaceOf(memory)), memory);
    // 2^30 places further on would still lie within a full range, but not within one that fits
    // into a gigabyte.
    EXPECT_THROW(scarce.PlaceOf(static_cast<std::byte*>(memory) + (std::size_t(1) << 30) * Unit),
                 Exception::E_InconsistentValue);
    scarce.Give(memory, Unit);
}

}  // namespace
}  // namespace kyl
