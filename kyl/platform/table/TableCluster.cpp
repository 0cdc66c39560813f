// Each block of memory is one cluster larger than all blocks before it together. So elements never move, room for many
// takes few allocations, and the address of an element follows from its index by a shift and a mask.
#include "kyl/platform/table/TableCluster.h"

#include <cassert>
#include <cstring>

#include "kyl/platform/LargePages.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/table/TableDetails.h"

namespace kyl::Collection {
namespace {

constexpr std::size_t DefaultClusterSize = 64;
// The mask has 32 bits and holds the cluster size less one, so this is the largest size that fits.
constexpr std::size_t LargestClusterSize = std::size_t(1) << 32;

}  // namespace

TableCluster::TableCluster(std::size_t elementSize, std::size_t count, std::size_t clusterSize) {
    // The layout comes first, because Extend needs the shift and the mask to find addresses.
    SetLayout(elementSize, clusterSize);
    Extend(count);
}

TableCluster::TableCluster(const TableCluster& other) {
    SetLayout(other.m_ElementSize, other.GetClusterSize());
    *this += other;
}

TableCluster::TableCluster(TableCluster&& other) noexcept {
    m_ElementSize = other.m_ElementSize;
    m_Shift = other.m_Shift;
    Swap(other);
}

TableCluster& TableCluster::operator=(const TableCluster& other) {
    // The copy is complete before anything here changes, so running out of memory leaves this
    // table as it was, and assigning a table to itself works. The element and cluster sizes are
    // taken over too.
    TableCluster copy(other);
    Swap(copy);
    return *this;
}

TableCluster& TableCluster::operator=(TableCluster&& other) noexcept {
    TableCluster old(std::move(other));
    Swap(old);
    return *this;
}

void TableCluster::SetLayout(std::size_t elementSize, std::size_t clusterSize) {
    assert(elementSize > 0);
    if (clusterSize == 0) clusterSize = DefaultClusterSize;
    m_ElementSize = static_cast<std::uint32_t>(elementSize);
    // The bit width of the size less one rounds up to a power of two: 100 gives 99, which has 7
    // bits, so 128; 64 gives 63 with 6 bits and stays 64.
    m_Shift = static_cast<std::uint16_t>(std::bit_width(std::min(clusterSize, LargestClusterSize) - 1));
    m_Mask = static_cast<std::uint32_t>((std::size_t(1) << m_Shift) - 1);
}

void* TableCluster::New(bool zero) {
    // One more element takes the whole next block, so a growing table rarely allocates. When that
    // fails, the size hasn't changed yet.
    if (m_Size == m_Capacity) Reserve(m_Size + 1);
    std::byte* const element = Address(m_Size);
    if (zero) std::memset(element, 0, m_ElementSize);
    ++m_Size;
    return element;
}

bool TableCluster::Resize(std::size_t count) {
    if (count == m_Size) return false;
    Reserve(count);
    // Fills one stretch at a time, since memory is continuous only up to the end of a block. When
    // the table shrinks, the loop does nothing.
    while (m_Size < count) {
        const std::size_t n = std::min(count - m_Size, RoomFrom(m_Size));
        std::memset(Address(m_Size), 0, n * m_ElementSize);
        m_Size += n;
    }
    m_Size = count;
    ReleaseUnusedBlocks();
    return true;
}

bool TableCluster::CopyBlock(std::size_t to, std::size_t first, std::size_t last) {
    // The last test subtracts so that no sum can overflow. With 10 elements, copying 2 to 4 allows
    // targets up to 7, as 10 - 2 = 8 is the first one refused.
    if (to == first || first > last || last >= m_Size || to >= m_Size - (last - first)) return false;
    std::size_t left = last - first + 1;
    if (to < first) {
        while (left > 0) {
            const std::size_t n = std::min({left, RoomFrom(first), RoomFrom(to)});
            // Source and target overlap when they are closer together than n elements, hence
            // memmove.
            std::memmove(Address(to), Address(first), n * m_ElementSize);
            first += n;
            to += n;
            left -= n;
        }
    } else {  // from the last one down, so that no element is overwritten before it is copied
        while (left-- > 0) std::memcpy(Address(to + left), Address(first + left), m_ElementSize);
    }
    return true;
}

TableCluster& TableCluster::operator+=(const TableCluster& other) {
    assert(m_ElementSize == other.m_ElementSize);
    // The count is read beforehand, so a table can be appended to itself: its size grows in the
    // loop, but only the old elements are copied. Reserve doesn't move them.
    const std::size_t count = other.m_Size;
    Reserve(m_Size + count);
    for (std::size_t i = 0; i < count;) {
        const std::size_t n = std::min({count - i, other.RoomFrom(i), RoomFrom(m_Size)});
        std::memcpy(Address(m_Size), other.Address(i), n * m_ElementSize);
        m_Size += n;
        i += n;
    }
    return *this;
}

bool TableCluster::operator==(const TableCluster& other) const {
    if (m_Size != other.m_Size || m_ElementSize != other.m_ElementSize) return false;
    for (std::size_t i = 0; i < m_Size;) {
        // The cluster sizes may differ, so a stretch ends where the first of the two blocks ends.
        // With 64 and 128 the blocks end at 64 and 192 against 128 and 384, which gives stretches
        // of 64 elements at first.
        const std::size_t n = std::min({m_Size - i, RoomFrom(i), other.RoomFrom(i)});
        if (std::memcmp(Address(i), other.Address(i), n * m_ElementSize) != 0) return false;
        i += n;
    }
    return true;
}

void TableCluster::Swap(TableCluster& other) noexcept {
    std::swap(m_Size, other.m_Size);
    std::swap(m_Capacity, other.m_Capacity);
    std::swap(m_Clusters, other.m_Clusters);
    std::swap(m_OnlyCluster, other.m_OnlyCluster);
    std::swap(m_ElementSize, other.m_ElementSize);
    std::swap(m_Mask, other.m_Mask);
    std::swap(m_Shift, other.m_Shift);
    std::swap(m_BlockCount, other.m_BlockCount);
    // A table without a list points at its own m_OnlyCluster. After the swap that pointer leads
    // into the other object and must be turned back, or it would dangle once the other one is
    // gone.
    if (m_Clusters == &other.m_OnlyCluster) m_Clusters = &m_OnlyCluster;
    if (other.m_Clusters == &m_OnlyCluster) other.m_Clusters = &other.m_OnlyCluster;
}

TableCluster::Run TableCluster::GetRun(std::size_t i) const {
    if (m_Size == 0) return {};
    // The end has no element of its own, so it counts to the run of the last one. With clusters of
    // 64, position 100 lies in the block that ends at 192 and starts at (192 - 64) / 2 = 64.
    const std::size_t inside = std::min(i, m_Size - 1);
    const std::size_t end = BlockEnd(inside);
    const std::size_t position = (end - GetClusterSize()) / 2;  // each block is one cluster longer than all before it
    std::byte* const first = Address(position);
    return {first, first + (std::min(m_Size, end) - position) * m_ElementSize, position};
}

void TableCluster::Reserve(std::size_t count) {
    if (count <= m_Capacity) return;
    const std::size_t clusters = (count >> m_Shift) + ((count & m_Mask) != 0);
    // Blocks of 1, 2, 4, ... clusters hold 2^blocks - 1 together. 200 elements in clusters of 64
    // need 4 clusters, so 3 blocks with 7 clusters, room for 448.
    const int blocks = std::bit_width(clusters);
    // Keeps the sizes in bytes computed below from overflowing.
    if (blocks + m_Shift + std::bit_width(m_ElementSize) > 62) Details::ThrowNotEnoughMemory();

    // The largest block first: an impossible count fails at once.
    std::byte* added[64];
    int b = blocks;
    // Blocks are added from the highest down to b, so those from b on are the ones to free. The
    // table itself hasn't been touched up to then.
    const auto giveUp = [&] {
        while (b < blocks) Free(added[b++]);
        Details::ThrowNotEnoughMemory();
    };
    while (b > m_BlockCount) {
        const std::size_t size = (GetClusterSize() << (b - 1)) * m_ElementSize;
        std::byte* const block = static_cast<std::byte*>(Malloc(size));
        if (!block) giveUp();
        if (size > LargePage) AdviseLargePages(block, size);  // smaller ones mostly come from memory in use before
        added[--b] = block;
    }
    if (blocks > 1) {
        // The new list has room for the clusters of all blocks. The old one is given up only after
        // its entries are copied; the clusters stay where they are.
        auto** const list = static_cast<std::byte**>(Malloc(((std::size_t(1) << blocks) - 1) * sizeof(std::byte*)));
        if (!list) giveUp();
        std::copy_n(m_Clusters, m_Capacity >> m_Shift, list);
        if (m_Clusters != &m_OnlyCluster) Free(m_Clusters);
        m_Clusters = list;
    }
    for (; b < blocks; ++b) {
        // Block b has 2^b clusters, and as many less one lie before it. Block 2 fills the entries
        // 3 to 6.
        const std::size_t first = (std::size_t(1) << b) - 1;
        for (std::size_t c = 0; c <= first; ++c) m_Clusters[first + c] = added[b] + (c << m_Shift) * m_ElementSize;
    }
    m_BlockCount = static_cast<std::uint16_t>(blocks);
    m_Capacity = BlockStart(blocks);
}

void TableCluster::ReleaseBlocks(int kept) {
    if (m_BlockCount <= kept) return;
    while (m_BlockCount > kept) Free(m_Clusters[(std::size_t(1) << --m_BlockCount) - 1]);
    // The freed entries may remain in the list: the capacity now ends before them, and Reserve
    // copies no more than that.
    m_Capacity = BlockStart(kept);
    if (kept <= 1 && m_Clusters != &m_OnlyCluster) {
        m_OnlyCluster = m_Clusters[0];
        Free(m_Clusters);
        m_Clusters = &m_OnlyCluster;
    }
}

// Keeps the block of the last element, and always the first one.
void TableCluster::ReleaseUnusedBlocks() {
    const std::size_t last = m_Size == 0 ? 0 : m_Size - 1;
    // With clusters of 64, 64 elements keep one block and 65 keep two. A table that has no memory
    // yet takes none here.
    ReleaseBlocks(std::bit_width((last >> m_Shift) + 1));
}

void TableCluster::Iterator::GoTo(std::size_t position) {
    m_Run = m_Table->GetRun(position);
    m_Step = m_Table->m_ElementSize;
    // At or beyond the end it stands at the end of the last run. Going there again after elements
    // were appended fetches a new run, and so finds them.
    m_Current = m_Run.end;
    if (position < m_Table->m_Size) m_Current = m_Run.first + (position - m_Run.position) * m_Step;
}

}  // namespace kyl::Collection
