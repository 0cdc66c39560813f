// Ranks are counted in blocks of 1024 bits: the number of on bits in each block is always right, the sums over the
// blocks before it are made when first asked for and hold up to the first block that changed since.
#include "kyl/platform/table/TableBits.h"

#include <mutex>
#include <new>
#include <stdexcept>
#include <utility>

#include "kyl/platform/Stream.h"
#include "kyl/platform/table/TableDetails.h"

namespace kyl::Collection {
namespace {

// 65 bits need 1 + 1 = 2 words. Adding 63 before dividing could overflow for a huge count.
constexpr std::size_t WordCount(std::size_t bits) { return bits / 64 + (bits % 64 != 0); }

constexpr std::uint64_t BitsFrom(std::size_t i) { return ~std::uint64_t(0) << (i % 64); }  // of i's word, i included

// The number of on bits in up to 31 words. std::popcount is a call for each word where the processor isn't known to
// have an instruction for it. Here neighbouring bits are added up to counts in bytes, and these are added for all
// words.
int CountOn(const std::uint64_t* first, const std::uint64_t* end) {
    constexpr std::uint64_t Ones = ~std::uint64_t(0), Pairs = Ones / 3, Fours = Ones / 5, Eights = Ones / 17,
                            Sixteens = Ones / 257;
    // A word adds at most 8 to each byte, so 31 words reach 248, while 32 could reach 256 and
    // carry into the next byte.
    std::uint64_t bytes = 0;
    for (; first != end; ++first) {
        // Two bits of value 3 become 3 - 1 = 2, and of value 2 become 2 - 1 = 1: the number of on
        // bits among them.
        const std::uint64_t pairs = *first - (*first >> 1 & Pairs);
        const std::uint64_t fours = (pairs & Fours) + (pairs >> 2 & Fours);
        bytes += (fours + (fours >> 4)) & Eights;
    }
    // Bytes are joined to four counts of 16 bits. The multiplication by 0x0001000100010001 adds
    // all four up in the top 16 bits, where even 31 * 64 = 1984 fits.
    const std::uint64_t sums = (bytes & Sixteens) + (bytes >> 8 & Sixteens);
    return int(sums * (Ones / 0xFFFF) >> 48);
}

std::uint16_t CountInBlock(const std::vector<std::uint64_t>& words, std::size_t blockWords, std::size_t block) {
    const std::uint64_t* const first = words.data() + block * blockWords;
    // The last block may have fewer words than the others.
    const std::uint64_t* const end = words.data() + std::min(words.size(), (block + 1) * blockWords);
    std::uint64_t any = 0, all = ~any;  // most blocks are wholly on or off
    for (const std::uint64_t* word = first; word != end; ++word) any |= *word, all &= *word;
    if (any == 0) return 0;
    return std::uint16_t(~all == 0 ? 64 * (end - first) : CountOn(first, end));
}

// A vector asked for more than its max_size throws length_error instead of bad_alloc; callers get
// the same error for both.
template <class Action>
void WithMemory(Action action) {
    try {
        action();
    } catch (const std::bad_alloc&) {
        Details::ThrowNotEnoughMemory();
    } catch (const std::length_error&) {
        Details::ThrowNotEnoughMemory();
    }
}

// The place of the on bit in a word that has so many on bits before it.
int SelectInWord(std::uint64_t word, std::size_t rank) {
    while (rank-- > 0) word &= word - 1;
    // Each round above cleared the lowest on bit: 10110 with rank 1 became 10100, whose lowest on
    // bit is at place 2. The word must have more than rank on bits.
    return std::countr_zero(word);
}

}  // namespace

QuickTableOfBit::QuickTableOfBit(const QuickTableOfBit& other) : m_Size(other.m_Size), m_Default(other.m_Default) {
    WithMemory([&] { m_Words = other.m_Words; });
}

void QuickTableOfBit::Swap(QuickTableOfBit& other) noexcept {
    m_Words.swap(other.m_Words);
    std::swap(m_Size, other.m_Size);
    std::swap(m_Default, other.m_Default);
}

void QuickTableOfBit::Resize(std::size_t count, Init init) {
    const std::size_t before = m_Size;
    WithMemory([&] { m_Words.resize(WordCount(count)); });
    m_Size = count;
    if (count > before) {
        if (init == Init::AllOn) Fill(before, count, true);
    } else if (count % 64 != 0) {
        // Bits past the end of the last word are kept off. Growing within that word takes them
        // over as they are, and the counts go by whole words.
        m_Words.back() &= ~BitsFrom(count);
    }
}

// The value is also remembered as the one that Lengthen gives to skipped positions.
void QuickTableOfBit::Reset(bool on) {
    m_Default = on;
    Fill(0, m_Size, on);
}

// Makes i the last position. With size 3 and i = 6, bits 3 to 5 take the default, bit 6 is off,
// and the size becomes 7. A position before the end would shorten the table.
void QuickTableOfBit::Lengthen(std::size_t i) {
    const std::size_t before = m_Size;
    WithMemory([&] { m_Words.resize(i / 64 + 1); });
    m_Size = i + 1;
    if (m_Default) Fill(before, i, true);
}

void QuickTableOfBit::Fill(std::size_t first, std::size_t end, bool on) {
    if (first >= end) return;
    const auto set = [on](std::uint64_t& word, std::uint64_t bits) { word = on ? word | bits : word & ~bits; };
    // The masks go by the last bit, not by the end: for end = 64 the tail is the whole of word 0,
    // and word 1, which may not exist, isn't touched.
    const std::size_t last = end - 1;
    const std::uint64_t head = BitsFrom(first);
    const std::uint64_t tail = ~std::uint64_t(0) >> (63 - last % 64);
    // Within one word both masks must apply together, or the bits outside the range would change
    // too.
    if (first / 64 == last / 64) {
        set(m_Words[first / 64], head & tail);
        return;
    }
    set(m_Words[first / 64], head);
    std::fill(m_Words.begin() + first / 64 + 1, m_Words.begin() + last / 64, on ? ~std::uint64_t(0) : 0);
    set(m_Words[last / 64], tail);
}

void QuickTableOfBit::SetBit(std::size_t first, std::size_t last, bool on) {
    if (first > last) return;
    // Positions between the old end and first take the default. What Lengthen puts into the range
    // itself is overwritten by Fill.
    if (last >= m_Size) {
        if (first > m_Size) Lengthen(first);
        Lengthen(last);
    }
    Fill(first, last + 1, on);
}

std::size_t QuickTableOfBit::GetNumberOnBits() const {
    std::size_t count = 0;
    for (const std::uint64_t word : m_Words) count += std::popcount(word);
    return count;
}

bool QuickTableOfBit::AllBitsFalse() const {
    return std::all_of(m_Words.begin(), m_Words.end(), [](std::uint64_t word) { return word == 0; });
}

// Positions past the end of the other table count as off there, so they are cleared here; the size
// stays.
QuickTableOfBit& QuickTableOfBit::operator&=(const QuickTableOfBit& other) {
    const std::size_t both = std::min(m_Words.size(), other.m_Words.size());
    for (std::size_t w = 0; w < both; ++w) m_Words[w] &= other.m_Words[w];
    std::fill(m_Words.begin() + both, m_Words.end(), 0);
    return *this;
}

QuickTableOfBit& QuickTableOfBit::operator|=(const QuickTableOfBit& other) {
    // Growing first gives each word of the other table its counterpart here.
    if (other.m_Size > m_Size) Resize(other.m_Size);
    for (std::size_t w = 0; w < other.m_Words.size(); ++w) m_Words[w] |= other.m_Words[w];
    return *this;
}

QuickTableOfBit& QuickTableOfBit::operator-=(const QuickTableOfBit& other) {
    const std::size_t both = std::min(m_Words.size(), other.m_Words.size());
    for (std::size_t w = 0; w < both; ++w) m_Words[w] &= ~other.m_Words[w];
    return *this;
}

void QuickTableOfBit::Invert() {
    for (std::uint64_t& word : m_Words) word = ~word;
    // Inverting whole words turned on the bits past the end.
    if (m_Size % 64 != 0) m_Words.back() &= ~BitsFrom(m_Size);
}

// Writes the number of bits in 8 bytes, then the bits in as few bytes as hold them: 9 bits take (9
// - 1) / 8 + 1 = 2. An empty table is handled apart, as count - 1 would wrap around. The result is
// 0 on success.
int QuickTableOfBit::SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer*, char*) const {
    const std::uint64_t count = m_Size;
    if (stream.WriteNext(&count, sizeof count) != 0) return 1;
    return count == 0 ? 0 : stream.WriteNext(m_Words.data(), (count - 1) / 8 + 1);
}

int QuickTableOfBit::LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer*, char*) {
    std::uint64_t count = 0;
    if (stream.ReadNext(&count, sizeof count) != 0) return 1;
    const std::size_t bytes = count / 8 + (count % 8 != 0);
    if (!stream.MayHold(bytes, 1)) return 1;
    // Reading goes into a table of its own, so a failure halfway leaves this one as it was.
    QuickTableOfBit read;
    // In growing pieces: the length of some sources isn't known, and the count may be damaged.
    for (std::size_t done = 0; done < bytes;) {
        // The pieces start at 65536 bytes and then match what was read so far: 200000 bytes come
        // as 65536, 65536 and 68928. So the memory taken stays in proportion to the data that
        // really arrived.
        const std::size_t piece = std::min(bytes - done, std::max<std::size_t>(done, 1 << 16));
        WithMemory([&] { read.m_Words.resize((done + piece + 7) / 8); });
        if (stream.ReadNext(reinterpret_cast<char*>(read.m_Words.data()) + done, piece) != 0) return 1;
        done += piece;
    }
    // The last byte in the stream may have bits on past the count.
    if (count % 64 != 0) read.m_Words.back() &= ~BitsFrom(count);
    read.m_Size = count;
    read.m_Default = m_Default;
    Swap(read);
    return 0;
}

void LightTableOfBit::Swap(LightTableOfBit& other) noexcept {
    m_Bits.Swap(other.m_Bits);
    std::swap(m_On, other.m_On);
    m_OnInBlock.swap(other.m_OnInBlock);
    m_RankOfBlock.swap(other.m_RankOfBlock);
    // exchange hands our number to the other table and returns its own. Only this number is
    // atomic, not the swap of the vectors, so no other thread may use either table meanwhile.
    m_RankedBlocks = other.m_RankedBlocks.exchange(m_RankedBlocks);
}

void LightTableOfBit::Resize(std::size_t count, Init init) {
    // From 3000 bits to 1500, counting starts again in block 1, which holds position 1500; block 0
    // is unchanged.
    const std::size_t start = std::min(size(), count);
    m_Bits.Resize(count, init);
    CountFrom(start);
}

void LightTableOfBit::Reset(bool on) {
    m_Bits.Reset(on);
    CountFrom(0);
}

void LightTableOfBit::Lengthen(std::size_t i) {
    const std::size_t before = size();
    m_Bits.Lengthen(i);
    // Nothing to count when only bit i is new: it is off.
    if (i > before || i / BlockBits >= m_OnInBlock.size()) CountFrom(before);
}

// Counts the on bits again from the block of a position on. The counts of the blocks before hold.
void LightTableOfBit::CountFrom(std::size_t position) {
    const std::vector<std::uint64_t>& words = m_Bits.m_Words;
    const std::size_t first = position / BlockBits;
    // The old counts leave the total before the resize, because shrinking drops the counts of the
    // blocks that vanish.
    for (std::size_t b = first; b < m_OnInBlock.size(); ++b) m_On -= m_OnInBlock[b];
    const std::size_t blocks = (words.size() + BlockWords - 1) / BlockWords;
    WithMemory([&] { m_OnInBlock.resize(blocks); });
    WithMemory([&] { m_RankOfBlock.resize(blocks); });
    for (std::size_t b = first; b < blocks; ++b) {
        m_OnInBlock[b] = CountInBlock(words, BlockWords, b);
        m_On += m_OnInBlock[b];
    }
    // A block's rank sums only the blocks before it, so after a change in block 2 the ranks of
    // blocks 0 to 2 still hold.
    KeepRanks(std::min(first + 1, blocks));
}

void LightTableOfBit::RankBlocks(std::size_t count) const {
    // Acquire pairs with the release below: a thread that sees enough ranked blocks also sees
    // their ranks, and needs no lock.
    if (m_RankedBlocks.load(std::memory_order_acquire) >= count) return;
    static std::mutex mutex;  // for all tables: each needs it rarely and briefly
    const std::lock_guard lock(mutex);
    // Read again under the lock, as another thread may have ranked further meanwhile; the mutex
    // already gives the order.
    std::size_t b = m_RankedBlocks.load(std::memory_order_relaxed);
    // Goes on from where the last call stopped. Blocks with 1024, 10 and 500 on bits get the ranks
    // 0, 1024 and 1034.
    for (; b < count; ++b) m_RankOfBlock[b] = b == 0 ? 0 : m_RankOfBlock[b - 1] + m_OnInBlock[b - 1];
    m_RankedBlocks.store(b, std::memory_order_release);
}

void LightTableOfBit::SetBit(std::size_t first, std::size_t last, bool on) {
    if (first > last) return;
    // Taken before the table grows: when first lies beyond the end, the gap may be filled with the
    // default, so counting must start at the old end.
    const std::size_t changed = std::min(first, size());
    m_Bits.SetBit(first, last, on);
    CountFrom(changed);
}

// A few points are taken out of large clouds again and again, so only blocks that may lose a bit are counted.
LightTableOfBit& LightTableOfBit::operator&=(const LightTableOfBit& other) {
    m_Bits &= other.m_Bits;
    for (std::size_t b = 0; b < m_OnInBlock.size(); ++b) {
        if (m_OnInBlock[b] == 0) continue;
        m_On -= m_OnInBlock[b];
        m_On += m_OnInBlock[b] = CountInBlock(m_Bits.m_Words, BlockWords, b);
    }
    KeepRanks(0);
    return *this;
}

LightTableOfBit& LightTableOfBit::operator|=(const LightTableOfBit& other) {
    m_Bits |= other.m_Bits;
    // The table may have grown, and then it needs counts for new blocks as well.
    CountFrom(0);
    return *this;
}

LightTableOfBit& LightTableOfBit::operator-=(const LightTableOfBit& other) {
    m_Bits -= other.m_Bits;
    for (std::size_t b = 0; b < std::min(m_OnInBlock.size(), other.m_OnInBlock.size()); ++b) {
        // A block that is wholly off on either side can't lose a bit.
        if (m_OnInBlock[b] == 0 || other.m_OnInBlock[b] == 0) continue;
        m_On -= m_OnInBlock[b];
        m_On += m_OnInBlock[b] = CountInBlock(m_Bits.m_Words, BlockWords, b);
    }
    KeepRanks(0);
    return *this;
}

void LightTableOfBit::Invert() {
    m_Bits.Invert();
    CountFrom(0);
}

// Keeps the bits at the places where keep is on and closes them up in order. With bits 0, 1 and 3
// on and keep on at 1, 2 and 3, the new table has 3 bits, of which 0 and 2 are on. Places past
// this table's end give off bits.
void LightTableOfBit::Compact(const LightTableOfBit& keep) {
    QuickTableOfBit kept(keep.GetNumberOnBits());
    kept.m_Default = m_Bits.m_Default;
    std::size_t to = 0;
    for (std::size_t w = 0; w < keep.m_Bits.m_Words.size(); ++w) {
        std::uint64_t places = keep.m_Bits.m_Words[w];
        const std::uint64_t word = w < m_Bits.m_Words.size() ? m_Bits.m_Words[w] : 0;
        if (places == 0) continue;
        // Collect the kept bits of this word at its low end.
        const int count = std::popcount(places);
        std::uint64_t packed = word;
        if (count < 64) {
            packed = 0;
            for (int i = 0; places != 0; ++i, places &= places - 1) {
                packed |= (word >> std::countr_zero(places) & 1) << i;
            }
        }
        kept.m_Words[to / 64] |= packed << (to % 64);
        // With 60 bits of the word used and 10 to add, 4 fit and the other 6 go to the next word.
        // When to % 64 is 0 this can't happen, so there is no undefined shift by 64.
        if (to % 64 + count > 64) kept.m_Words[to / 64 + 1] |= packed >> (64 - to % 64);
        to += count;
    }
    m_Bits = std::move(kept);
    CountFrom(0);
}

// The first on bit at or after a position within the table; a position beyond its end when there is none.
static std::size_t NextOnBit(const std::vector<std::uint64_t>& words, const std::vector<std::uint16_t>& onInBlock,
                             std::size_t blockWords, std::size_t from) {
    std::size_t w = from / 64;
    std::uint64_t on = words[w] & BitsFrom(from);
    // Blocks without on bits are passed over by their counts, but only from their first word on,
    // as the search may start in the middle of one.
    while (on == 0) {
        ++w;
        while (w < words.size() && w % blockWords == 0 && onInBlock[w / blockWords] == 0) w += blockWords;
        if (w >= words.size()) return w * 64;
        on = words[w];
    }
    return w * 64 + std::countr_zero(on);
}

// Gives the first run of on bits at or after a position, with last inside the run. Without one,
// first and last are left alone.
bool LightTableOfBit::FindBlockAt(std::size_t from, std::size_t& first, std::size_t& last) const {
    if (from >= size()) return false;
    const std::vector<std::uint64_t>& words = m_Bits.m_Words;
    const std::size_t start = NextOnBit(words, m_OnInBlock, BlockWords, from);
    if (start >= size()) return false;
    first = start;
    std::size_t w = first / 64;
    std::uint64_t off = ~words[w] & BitsFrom(first);
    while (off == 0) {
        ++w;
        while (w < words.size() && w % BlockWords == 0 && m_OnInBlock[w / BlockWords] == BlockBits) w += BlockWords;
        if (w >= words.size()) break;
        off = ~words[w];
    }
    // A run up to the end of 70 bits meets the off bit 6 of word 1, so last is 64 + 6 - 1 = 69. If
    // the last word is full, no off bit is found and the size serves instead.
    last = (off == 0 ? size() : w * 64 + std::countr_zero(off)) - 1;
    return true;
}

// The number of on bits before i, whether or not i itself is on; the largest size_t past the end.
std::size_t LightTableOfBit::GetLocalIndex(std::size_t i) const {
    if (i >= size()) return ~std::size_t(0);
    if (m_On == size()) return i;
    const std::size_t block = i / BlockBits;
    RankBlocks(block + 1);
    std::size_t rank = m_RankOfBlock[block];
    // For i = 2200 this counts words 32 and 33, after the rank of block 2; the line below adds the
    // low 24 bits of word 34. At most 15 words come here, within the limit of CountOn.
    rank += CountOn(&m_Bits.m_Words[block * BlockWords], &m_Bits.m_Words[i / 64]);
    return rank + std::popcount(m_Bits.m_Words[i / 64] & ~BitsFrom(i));
}

// A figure by formula, not what the vectors here take: 8 bytes for each started 8192 bits, and
// 1024 more where on and off bits are mixed. 10000 bits that are all on give 16, as the second
// part is compared with its own 1808 bits.
std::size_t LightTableOfBit::GetMemorySize() const {
    constexpr std::size_t bits = 8192;
    constexpr std::size_t blocks = bits / BlockBits;
    std::size_t bytes = 0;
    for (std::size_t b = 0; b < m_OnInBlock.size(); b += blocks) {
        const std::size_t end = std::min(b + blocks, m_OnInBlock.size());
        std::size_t on = 0;
        for (std::size_t i = b; i < end; ++i) on += m_OnInBlock[i];
        const bool mixed = on != 0 && on != std::min(bits, size() - b * BlockBits);
        bytes += 8 + (mixed ? bits / 8 : 0);
    }
    return bytes;
}

std::size_t LightTableOfBit::GetMemorySizeOfFullTable(std::size_t count) { return (count + 8191) / 8192 * 8; }

int LightTableOfBit::SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const {
    return m_Bits.SaveInExternalFile(stream, progress, message);
}

int LightTableOfBit::LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) {
    const int result = m_Bits.LoadFromExternalFile(stream, progress, message);
    // The stream holds no counts, so they are made anew. After a failed read the bits are
    // unchanged and the old counts still hold.
    if (result == 0) CountFrom(0);
    return result;
}

void LightTableOfBit::Iterator::StandAt(std::size_t position) {
    m_Position = position;
    // Keeps the on bits after the position in its word. Shifting in two steps matters at place 63,
    // where a single shift by 64 would be undefined.
    m_Later = position < m_Table->size() ? m_Table->m_Bits.m_Words[position / 64] & (BitsFrom(position) << 1) : 0;
}

void LightTableOfBit::Iterator::Reset(std::size_t rank) {
    m_Rank = std::min(rank, m_Table->m_On);
    // A rank past the last on bit puts the iterator at the table's end, with the number of on bits
    // as its rank.
    if (rank >= m_Table->m_On) return StandAt(m_Table->size());
    if (m_Table->m_On == m_Table->size()) return StandAt(rank);
    m_Table->RankBlocks(m_Table->m_OnInBlock.size());
    const std::vector<std::size_t>& ranks = m_Table->m_RankOfBlock;
    // Takes the last block whose rank isn't above the one sought. With ranks 0, 5, 5 and 9, rank 5
    // lies in block 2, since block 1 has no on bits.
    const std::size_t block = std::upper_bound(ranks.begin(), ranks.end(), rank) - ranks.begin() - 1;
    std::size_t left = rank - ranks[block];
    // Needs no end: the rank is below the number of on bits, so a word must hold it.
    for (std::size_t w = block * BlockWords;; ++w) {
        const std::uint64_t word = m_Table->m_Bits.m_Words[w];
        const std::size_t on = std::popcount(word);
        if (left < on) return StandAt(w * 64 + SelectInWord(word, left));
        left -= on;
    }
}

// Moves on by count on bits and returns the distance in positions, or 0 when it reaches the end.
std::size_t LightTableOfBit::Iterator::IncrementFar(std::size_t count) {
    const std::size_t before = m_Position;
    if (count == 0) return 0;
    // The difference includes the current bit: at rank 7 of 10, a step of 2 reaches the last bit
    // and a step of 3 the end.
    if (count >= m_Table->m_On - m_Rank) {
        Reset(m_Table->m_On);
        return 0;
    }
    if (count > 1) {
        Reset(m_Rank + count);
        return m_Position - before;
    }
    // At least one more on bit follows here, so before + 1 lies within the table, as NextOnBit
    // requires.
    ++m_Rank;
    // Not by FindBlockAt: to seek the end of a long run anew at each of its words would make a walk quadratic.
    StandAt(NextOnBit(m_Table->m_Bits.m_Words, m_Table->m_OnInBlock, BlockWords, before + 1));
    return m_Position - before;
}

}  // namespace kyl::Collection
