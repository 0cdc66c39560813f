// Tables of bits.
//
// QuickTableOfBit is a plain set of marks. LightTableOfBit also counts: it tells how many bits are on, how many of them
// lie before a position, and where the n-th one is. Clouds use it to say which stored points belong to them.
//
// Positions beyond the end read as off, and setting them makes the table longer.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Collection {

enum class BitInit { AllOn = 0, AllOff = 1 };

class QuickTableOfBit {
public:
    using Init = BitInit;

    QuickTableOfBit() = default;
    explicit QuickTableOfBit(std::size_t count, Init init = Init::AllOff) { Resize(count, init); }
    QuickTableOfBit(const QuickTableOfBit& other);
    QuickTableOfBit(QuickTableOfBit&& other) noexcept { Swap(other); }
    QuickTableOfBit& operator=(QuickTableOfBit other) noexcept { return Swap(other), *this; }
    void Swap(QuickTableOfBit& other) noexcept;

    std::size_t size() const { return m_Size; }
    void Resize(std::size_t count, Init init = Init::AllOff);  // init is for new bits; the others stay
    void Reset(bool on);  // all bits, and from now on those in a gap that SetBit leaves when it makes the table longer

    bool GetBit(std::size_t i) const { return i < m_Size && (m_Words[i / 64] >> (i % 64) & 1); }
    std::uint32_t SetBit(std::size_t i, bool on) {  // 1 when the bit changed, else 0
        if (i >= m_Size) Lengthen(i);
        std::uint64_t& word = m_Words[i / 64];
        const std::uint64_t before = word;
        word = (before & ~(std::uint64_t(1) << (i % 64))) | std::uint64_t(on) << (i % 64);
        return word != before;
    }
    void SetBit(std::size_t first, std::size_t last, bool on);  // both ends included
    void SwitchOnShared(std::size_t i) {  // several threads may call it together; not beyond the end
        const std::atomic_ref<std::uint64_t> word(m_Words[i / 64]);
        const std::uint64_t bit = std::uint64_t(1) << (i % 64);
        if (!(word.load(std::memory_order_relaxed) & bit)) word.fetch_or(bit, std::memory_order_relaxed);
    }

    std::size_t GetNumberOnBits() const;
    bool AllBitsTrue() const { return GetNumberOnBits() == m_Size; }
    bool AllBitsFalse() const;

    QuickTableOfBit& operator&=(const QuickTableOfBit& other);
    QuickTableOfBit& operator|=(const QuickTableOfBit& other);  // becomes as long as the longer one
    QuickTableOfBit& operator-=(const QuickTableOfBit& other);
    void Invert();
    bool operator==(const QuickTableOfBit& other) const { return m_Size == other.m_Size && m_Words == other.m_Words; }

    // The number of bits in 64 bits, then the bits packed into bytes, lowest first. 0 when all went well; a table that
    // can't be read stays as it was. Takes the arguments of all stored objects, but touches neither gauge nor message.
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const;
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message);

private:
    friend class LightTableOfBit;

    void Lengthen(std::size_t i);  // up to position i, which is off
    void Fill(std::size_t first, std::size_t end, bool on);

    std::vector<std::uint64_t> m_Words;  // lowest bit first; the bits behind the end are off
    std::size_t m_Size = 0;
    bool m_Default = false;  // of the bits in a gap
};

class LightTableOfBit {
public:
    using Init = BitInit;
    class Iterator;

    LightTableOfBit() = default;
    explicit LightTableOfBit(std::size_t count, Init init = Init::AllOff) { Resize(count, init); }
    LightTableOfBit(const QuickTableOfBit& bits) : m_Bits(bits) { CountFrom(0); }
    LightTableOfBit(const LightTableOfBit& other) : LightTableOfBit(other.m_Bits) {}
    LightTableOfBit(LightTableOfBit&& other) noexcept { Swap(other); }
    LightTableOfBit& operator=(LightTableOfBit other) noexcept { return Swap(other), *this; }
    void Swap(LightTableOfBit& other) noexcept;
    operator const QuickTableOfBit&() const { return m_Bits; }

    std::size_t size() const { return m_Bits.size(); }
    void Resize(std::size_t count, Init init = Init::AllOff);  // init is for new bits; the others stay
    void Reset(bool on);  // all bits, and from now on those in a gap that SetBit leaves when it makes the table longer

    bool GetBit(std::size_t i) const { return m_Bits.GetBit(i); }
    std::uint32_t SetBit(std::size_t i, bool on) {  // 1 when the bit changed, else 0
        if (i >= size()) Lengthen(i);
        if (!m_Bits.SetBit(i, on)) return 0;
        const std::size_t block = i / BlockBits;
        m_OnInBlock[block] += on ? 1 : -1;
        m_On += on ? 1 : -1;
        KeepRanks(block + 1);
        return 1;
    }
    void SetBit(std::size_t first, std::size_t last, bool on);  // both ends included
    void AddTBit() { SetBit(size(), true); }                    // one more bit, on

    std::size_t GetNumberOnBits() const { return m_On; }
    bool AllBitsTrue() const { return m_On == size(); }
    bool AllBitsFalse() const { return m_On == 0; }

    LightTableOfBit& operator&=(const LightTableOfBit& other);
    LightTableOfBit& operator|=(const LightTableOfBit& other);  // becomes as long as the longer one
    LightTableOfBit& operator-=(const LightTableOfBit& other);
    void Invert();
    bool operator==(const LightTableOfBit& other) const { return m_Bits == other.m_Bits; }

    // Keeps, in order, the bits at the positions that keep has on, and drops the others.
    void Compact(const LightTableOfBit& keep);
    // The next run of on bits at or after a position: its first and last one. False when there is none.
    bool FindBlockAt(std::size_t from, std::size_t& first, std::size_t& last) const;
    // How many bits before position i are on, whether bit i is on or not; all ones when i lies beyond the end.
    std::size_t GetLocalIndex(std::size_t i) const;

    // Bytes of a table that stores one count for each block of 8192 bits, and bits only for mixed blocks. It is the
    // measure by which clouds decide whether they are worth compacting.
    std::size_t GetMemorySize() const;
    static std::size_t GetMemorySizeOfFullTable(std::size_t count);

    // As a QuickTableOfBit: each class reads what the other one wrote.
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const;
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message);

private:
    static constexpr std::size_t BlockWords = 16;
    static constexpr std::size_t BlockBits = 64 * BlockWords;

    void Lengthen(std::size_t i);
    void CountFrom(std::size_t position);
    void KeepRanks(std::size_t count) {  // of the first blocks at most
        if (m_RankedBlocks.load(std::memory_order_relaxed) > count) m_RankedBlocks.store(count);
    }
    void RankBlocks(std::size_t count) const;  // makes the first count entries of m_RankOfBlock hold

    QuickTableOfBit m_Bits;
    std::size_t m_On = 0;
    std::vector<std::uint16_t> m_OnInBlock;
    mutable std::vector<std::size_t> m_RankOfBlock;      // on bits before the block
    mutable std::atomic<std::size_t> m_RankedBlocks{0};  // so many of these sums hold; readers add more under a lock
};

// Walks from on bit to on bit. The table must not change meanwhile.
class LightTableOfBit::Iterator {
public:
    Iterator(const LightTableOfBit& table, std::size_t rank) : m_Table(&table) { Reset(rank); }

    void Reset(std::size_t rank);                           // to the on bit with that many on bits before it
    std::size_t GetPosition() const { return m_Position; }  // the table's size when there is no such bit

    // Moves on by that many on bits. Gives the positions advanced, 0 when so many aren't left: then it is at the end.
    std::size_t Increment(std::size_t count = 1) {
        const std::size_t before = m_Position;
        if (count == 1 && m_Later != 0) {
            m_Position = (before & ~std::size_t(63)) + std::countr_zero(m_Later);
            m_Later &= m_Later - 1;
            ++m_Rank;
            return m_Position - before;
        }
        return IncrementFar(count);
    }

private:
    std::size_t IncrementFar(std::size_t count);
    void StandAt(std::size_t position);

    const LightTableOfBit* m_Table;
    std::size_t m_Rank = 0;
    std::size_t m_Position = 0;
    std::uint64_t m_Later = 0;  // the on bits behind the position in its word
};

}  // namespace kyl::Collection
