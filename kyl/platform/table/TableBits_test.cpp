/*
 * Checks the bit tables against std::vector<bool>, which serves as a slow but plain model: a
 * change is made to both, then sizes, bits and counts are compared. The typed tests run the same
 * steps on both table classes; the others cover what LightTableOfBit adds, such as ranks, runs,
 * the walk, compaction and the memory measure. The helpers use fatal assertions, which leave just
 * the helper itself, so their callers wrap them in ASSERT_NO_FATAL_FAILURE to stop as well.
 */
#include "kyl/platform/table/TableBits.h"

#include <gtest/gtest.h>

#include <thread>

#include "kyl/platform/File.h"
#include "kyl/platform/Stream.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Collection {
namespace {

using Bits = std::vector<bool>;

// Runs of on and off bits of very different lengths.
Bits RandomBits(unsigned seed, std::size_t count) {
    Testing::Random random(seed);
    Bits bits;
    while (bits.size() < count) {
        // About one draw in four allows a run of up to 3000 bits, the others up to 5. So a table
        // can have words with many changes as well as runs that cover whole blocks of 1024 bits.
        const unsigned most = random() % 4 == 0 ? 3000 : 5, length = 1 + random() % most;
        bits.insert(bits.end(), length, random() % 2);
    }
    bits.resize(count);
    return bits;
}

template <class Table>
Table ToTable(const Bits& bits) {
    // The size is set at once with all bits off, so SetBit doesn't lengthen the table here, and
    // the counts of a LightTableOfBit arise from single changes.
    Table table(bits.size());
    for (std::size_t i = 0; i < bits.size(); ++i) table.SetBit(i, bits[i]);
    return table;
}

template <class Table>
void ExpectSame(const Table& table, const Bits& bits) {
    ASSERT_EQ(table.size(), bits.size());
    for (std::size_t i = 0; i < bits.size(); ++i) ASSERT_EQ(table.GetBit(i), bits[i]) << i;
    const auto on = static_cast<std::size_t>(std::count(bits.begin(), bits.end(), true));
    ASSERT_EQ(table.GetNumberOnBits(), on);
    ASSERT_EQ(table.AllBitsTrue(), on == bits.size());
    ASSERT_EQ(table.AllBitsFalse(), on == 0);
}

// Ranks, runs and the walk against a plain count.
void ExpectSameRanks(const LightTableOfBit& table, const Bits& bits) {
    std::size_t rank = 0;
    LightTableOfBit::Iterator walk(table, 0);
    for (std::size_t i = 0; i < bits.size(); ++i) {
        ASSERT_EQ(table.GetLocalIndex(i), rank) << i;
        if (!bits[i]) continue;
        ASSERT_EQ(LightTableOfBit::Iterator(table, rank).GetPosition(), i);
        ASSERT_EQ(walk.GetPosition(), i);
        const std::size_t advanced = walk.Increment();
        // The expected value is also where rank goes up, so from here on it counts bit i. After
        // the last on bit Increment must give 0, otherwise the distance to the next one.
        ASSERT_EQ(advanced, ++rank == table.GetNumberOnBits() ? 0 : walk.GetPosition() - i);
    }
    // Having passed the last on bit, the walk stands at the end. Without any on bit it stood there
    // from the start.
    ASSERT_EQ(walk.GetPosition(), table.size());
    ASSERT_EQ(table.GetLocalIndex(bits.size()), ~std::size_t(0));

    std::size_t first = 0, last = 0, from = 0;
    Bits runs(bits.size());
    while (table.FindBlockAt(from, first, last)) {
        // The bit before a run must be off. If a run were cut short, the next one would start
        // right behind an on bit and fail here; a run that is left out or too long shows when runs
        // is compared with bits.
        ASSERT_TRUE(first >= from && last >= first && (first == 0 || !bits[first - 1]));
        std::fill(runs.begin() + first, runs.begin() + last + 1, true);
        from = last + 1;
    }
    ASSERT_EQ(runs, bits);
}

template <class Table>
class TableBits : public testing::Test {};
using Tables = testing::Types<QuickTableOfBit, LightTableOfBit>;
TYPED_TEST_SUITE(TableBits, Tables);

TYPED_TEST(TableBits, ChangesAgreeWithPlainBits) {
    for (unsigned seed = 0; seed < 30; ++seed) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        Bits bits = RandomBits(seed, random() % 5000);
        TypeParam table = ToTable<TypeParam>(bits);
        // Models what Reset sets for later gaps: the value of the bits between the old end and the
        // position at which SetBit makes the table longer.
        bool gap = false;
        for (int step = 0; step < 30; ++step) {
            const std::size_t i = random() % 6000, n = random() % 3000;
            const bool on = random() % 2;
            switch (random() % 6) {
                case 0: {
                    const bool before = i < bits.size() && bits[i];
                    // Only the bits before i take the gap's value; bit i itself starts off. With
                    // 10 bits and gap on, SetBit(12, true) turns on 10 and 11 and returns 1, while
                    // SetBit(12, false) returns 0 although the table grows to 13.
                    if (i >= bits.size()) bits.resize(i, gap), bits.push_back(false);
                    bits[i] = on;
                    ASSERT_EQ(table.SetBit(i, on), on != before);
                    break;
                }
                case 1:
                    if (i > bits.size()) bits.resize(i, gap);
                    // Both ends belong to the range, so the last position i + n needs a size of i
                    // + n + 1.
                    if (i + n >= bits.size()) bits.resize(i + n + 1);
                    std::fill(bits.begin() + i, bits.begin() + i + n + 1, on);
                    table.SetBit(i, i + n, on);
                    break;
                case 2:
                    bits.resize(i, on);
                    table.Resize(i, on ? BitInit::AllOn : BitInit::AllOff);
                    break;
                case 3:
                    bits.flip(), table.Invert();
                    break;
                case 4:
                    // Reset wipes out the mixture of bits, so it happens at most at each fifth
                    // step.
                    if (step % 5 != 0) break;
                    gap = on;
                    std::fill(bits.begin(), bits.end(), on);
                    table.Reset(on);
                    break;
                case 5: {
                    const Bits others = RandomBits(seed + step, i);
                    const TypeParam other = ToTable<TypeParam>(others);
                    const int kind = random() % 3;
                    // The other table has i bits and may be shorter or longer. Only |= takes over
                    // a greater length. Behind the other's end its bits count as off, so &= clears
                    // there and -= changes nothing.
                    if (kind == 1) bits.resize(std::max(i, bits.size()));
                    for (std::size_t b = 0; b < bits.size(); ++b) {
                        const bool o = b < i && others[b];
                        bits[b] = kind == 0 ? bits[b] && o : kind == 1 ? bits[b] || o : bits[b] && !o;
                    }
                    kind == 0 ? table &= other : kind == 1 ? table |= other : table -= other;
                    break;
                }
            }
            ASSERT_NO_FATAL_FAILURE(ExpectSame(table, bits));
        }
        const TypeParam moved = std::move(table);
        EXPECT_EQ(table.size(), 0u);
        EXPECT_FALSE(table.GetBit(0));
        // Equality compares whole words, so this also notices bits that were left on behind the
        // end, which GetBit would hide.
        EXPECT_TRUE(moved == ToTable<TypeParam>(bits));
    }
}

TYPED_TEST(TableBits, FilesAreSharedByBothClasses) {
    const Testing::TempFolder folder;
    IO::FileContainer file(folder / "bits", IO::EFileOpenMode::BinaryWrite);
    IO::ReadWrite stream;
    ASSERT_TRUE(stream.InitWriteTo(file));
    std::int64_t end = 0;
    // The lengths lie around the borders of bytes and words. They ascend, so the longest table is
    // written last and fills the file for the check of wrong counts below.
    for (const std::size_t count : {0, 1, 8, 9, 64, 70, 1'200'005}) {
        SCOPED_TRACE(count);
        const Bits bits = RandomBits(static_cast<unsigned>(count), count);
        stream.SetPosition(0);
        ASSERT_EQ(ToTable<TypeParam>(bits).SaveInExternalFile(stream, nullptr, nullptr), 0);
        stream.GetPosition(end);
        // 8 bytes for the count, then the bits rounded up to whole bytes: 9 bits take 8 + 2 = 10
        // bytes.
        EXPECT_EQ(end, static_cast<std::int64_t>(8 + (count + 7) / 8));
        stream.SetPosition(0);
        QuickTableOfBit quick(3);
        ASSERT_EQ(quick.LoadFromExternalFile(stream, nullptr, nullptr), 0);
        ASSERT_NO_FATAL_FAILURE(ExpectSame(quick, bits));
        stream.SetPosition(0);
        LightTableOfBit light(3);
        ASSERT_EQ(light.LoadFromExternalFile(stream, nullptr, nullptr), 0);
        ASSERT_NO_FATAL_FAILURE(ExpectSame(light, bits));
    }

    // Counts that are larger than what follows.
    for (const std::uint64_t count : {std::uint64_t(1'200'009), std::uint64_t(1) << 40, ~std::uint64_t(0)}) {
        SCOPED_TRACE(count);
        stream.SetPosition(0);
        stream.WriteNext(&count, sizeof count);
        stream.SetPosition(0);
        TypeParam table(3, BitInit::AllOn);
        EXPECT_NE(table.LoadFromExternalFile(stream, nullptr, nullptr), 0);
        ASSERT_NO_FATAL_FAILURE(ExpectSame(table, Bits(3, true)));
    }
}

TEST(LightTableOfBit, RanksAgreeWithPlainCounting) {
    for (const std::size_t count : {0, 1, 64, 1023, 1024, 1025, 20000}) {
        SCOPED_TRACE(count);
        Bits bits = RandomBits(static_cast<unsigned>(count), count);
        LightTableOfBit table = ToTable<LightTableOfBit>(bits);
        ASSERT_NO_FATAL_FAILURE(ExpectSameRanks(table, bits));
        // The check above has made the table compute its rank sums. The changes from here on must
        // drop those that no longer hold, or the next check finds old ranks.
        for (int i = 0; i < 1500; ++i) table.AddTBit(), bits.push_back(true);
        for (std::size_t i = 700; i < bits.size(); i += 1000) table.SetBit(i, !bits[i]), bits[i] = !bits[i];
        ASSERT_NO_FATAL_FAILURE(ExpectSameRanks(table, bits));
        table.Reset(true);
        ASSERT_NO_FATAL_FAILURE(ExpectSameRanks(table, Bits(bits.size(), true)));
    }
}

TEST(LightTableOfBit, FarStepsEqualManySmallOnes) {
    const LightTableOfBit table = ToTable<LightTableOfBit>(RandomBits(3, 20000));
    // A step of 1500 on bits can't stay within a block of 1024 bits, while the small steps often
    // end in the same word or a near one.
    for (const std::size_t step : {2, 3, 100, 1500}) {
        SCOPED_TRACE(step);
        LightTableOfBit::Iterator far(table, 0);
        std::size_t rank = 0;
        while (far.Increment(step) != 0) {
            rank += step;
            ASSERT_EQ(far.GetPosition(), LightTableOfBit::Iterator(table, rank).GetPosition());
        }
        // A step fails when no on bit has that rank. With 10 on bits and steps of 3 the walk
        // reaches ranks 0, 3, 6 and 9; 12 is too many, and the walk goes to the end.
        EXPECT_GE(rank + step, table.GetNumberOnBits());
        EXPECT_EQ(far.GetPosition(), table.size());
    }
}

TEST(LightTableOfBit, CompactKeepsTheChosenBits) {
    for (unsigned seed = 0; seed < 10; ++seed) {
        SCOPED_TRACE(seed);
        const Bits bits = RandomBits(seed, 9000), keep = RandomBits(seed + 100, 9000);
        Bits expected;
        for (std::size_t i = 0; i < bits.size(); ++i) {
            // Bits 1, 0, 1, 1 with keep 0, 1, 1, 0 give 0, 1: keep chooses positions, and a chosen
            // bit may well be off.
            if (keep[i]) expected.push_back(bits[i]);
        }
        LightTableOfBit table = ToTable<LightTableOfBit>(bits);
        table.Compact(ToTable<LightTableOfBit>(keep));
        ASSERT_NO_FATAL_FAILURE(ExpectSame(table, expected));
        ASSERT_NO_FATAL_FAILURE(ExpectSameRanks(table, expected));
    }
}

TEST(LightTableOfBit, ManyReadersMayRankAtOnce) {
    const Bits bits = RandomBits(1, 200000);
    // No rank is asked for before the threads start, so they have to build the shared sums while
    // others read them.
    const LightTableOfBit table = ToTable<LightTableOfBit>(bits);
    std::vector<std::size_t> ranks(bits.size());
    for (std::size_t i = 1; i < bits.size(); ++i) ranks[i] = ranks[i - 1] + bits[i - 1];
    std::atomic<int> wrong{0};
    {
        // The threads are joined when this vector is destroyed at the end of the inner block, so
        // wrong is final when it is compared.
        std::vector<std::jthread> threads;
        for (std::size_t t = 0; t < 4; ++t) {
            threads.emplace_back([&, t] {
                for (std::size_t i = t * 50; i < bits.size(); i += 977) wrong += table.GetLocalIndex(i) != ranks[i];
            });
        }
    }
    EXPECT_EQ(wrong, 0);
}

TEST(LightTableOfBit, MemoryIsTakenByMixedBlocks) {
    LightTableOfBit table(20000, BitInit::AllOn);
    // 20000 bits make 3 blocks of 8192, each with a count of 8 bytes. The last one has just 3616
    // bits, but all are on, so it isn't mixed.
    EXPECT_EQ(table.GetMemorySize(), 24u);
    EXPECT_EQ(LightTableOfBit::GetMemorySizeOfFullTable(20000), 24u);
    table.SetBit(19999, false);
    table.SetBit(8192, 16383, false);
    // Bit 19999 makes the last block mixed, which adds 8192 / 8 = 1024 bytes. The second block is
    // now off as a whole and adds nothing.
    EXPECT_EQ(table.GetMemorySize(), 24u + 1024u);
}

}  // namespace
}  // namespace kyl::Collection
