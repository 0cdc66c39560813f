// The points of an octree's leaf lie in one block of memory, with room at both ends. The subset of each point is only
// stored once they come from several; until then one pointer serves all.
#include "kyl/partition/LeafPoints.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "kyl/platform/Exception.h"
#include "kyl/platform/Memory.h"

namespace kyl::Partition::Octree3D {

LeafPoints::LeafPoints(const LeafPoints& other) {
    if (!other.empty()) Append(other);
}

LeafPoints::~LeafPoints() { Free(m_Memory); }

std::uint32_t LeafPoints::Find(const void* point) const {
    const auto all = As<void>();
    return std::uint32_t(std::find(all.begin(), all.end(), point) - all.begin());
}

void LeafPoints::Reserve(std::uint32_t count) {
    // The gap in front doesn't count as room. With capacity 8 and m_First 3, five points fit; a
    // count of 6 moves them to a block of 6 that starts at 0, without a gap.
    if (count > m_Capacity - m_First) MoveTo(count, 0, m_IsMixed);
}

void LeafPoints::AddFront(const PointInfo& point) {
    if (m_First == 0) MakeRoom(true);
    // Must come before m_First and m_Count change, as MeetSubset may copy the points to a new
    // block by their present position.
    if (point.Subset != m_Subset && !m_IsMixed) MeetSubset(point.Subset);
    --m_First;
    ++m_Count;
    Write(0, point);
}

void LeafPoints::Append(const LeafPoints& other) {
    Reserve(m_Count + other.m_Count);
    for (std::uint32_t i = 0; i < other.m_Count; ++i) Add(other[i]);
}

void LeafPoints::Remove(std::uint32_t i) {
    const std::uint32_t last = m_Count - 1;
    if (i == 0) {
        // The gap in front grows by one and no point has to move. An emptied leaf starts at 0
        // again, so all its room lies behind.
        m_First = last == 0 ? 0 : m_First + 1;
    } else if (i < last) {
        Write(i, (*this)[last]);
    }
    m_Count = last;
}

void LeafPoints::Replace(std::uint32_t i, const PointInfo& point) {
    SetSubset(i, point.Subset);
    Write(i, point);
}

void LeafPoints::SetSubset(std::uint32_t i, const GCloudSubset* subset) {
    if (!m_IsMixed) {
        if (subset == m_Subset) return;
        if (m_Count == 1) {
            m_Subset = subset;
            return;
        }
        MeetSubset(subset);
    }
    // MeetSubset makes no column when there was no subset yet; then m_Subset already holds the new
    // one.
    if (m_IsMixed) Subsets()[i] = subset;
}

void LeafPoints::ForgetSubsets() {
    if (m_IsMixed) MoveTo(m_Capacity, m_First, false);
    m_Subset = nullptr;
}

void LeafPoints::Swap(LeafPoints& other) noexcept {
    std::swap(m_Memory, other.m_Memory);
    std::swap(m_Subset, other.m_Subset);
    std::swap(m_First, other.m_First);
    std::swap(m_Count, other.m_Count);
    std::swap(m_Capacity, other.m_Capacity);
    std::swap(m_IsMixed, other.m_IsMixed);
}

// Half as much again, unless half of the room is free at the other end. Who has used the front gets room at both ends.
void LeafPoints::MakeRoom(bool front) {
    // A full block of 8 grows to 12; one with 4 or fewer points keeps its 8, and the points only
    // shift. Counting in 64 bits lets MoveTo see a capacity that is too large.
    const std::uint64_t capacity = m_Count <= m_Capacity / 2 && m_Capacity > 0
                                       ? m_Capacity
                                       : std::max<std::uint64_t>(4, m_Capacity + std::uint64_t(m_Capacity) / 2);
    const std::uint64_t room = capacity - m_Count;
    // Rounded up for the front and down for the back, so that even a single free place lies at the
    // end that asked for it.
    MoveTo(capacity, front ? (room + 1) / 2 : m_First == 0 ? 0 : room / 2, m_IsMixed);
}

// A subset that isn't that of all points.
void LeafPoints::MeetSubset(const GCloudSubset* subset) {
    if (m_Count == 0 || !m_Subset) {
        m_Subset = subset;
    } else {
        MoveTo(m_Capacity, m_First, true);
    }
}

void LeafPoints::MoveTo(std::uint64_t capacity, std::uint64_t first, bool isMixed) {
    if (capacity > std::numeric_limits<std::uint32_t>::max()) throw Exception::E_NotEnoughMemory();
    const std::size_t bytes = sizeof(void*) * (isMixed ? 2 : 1) + sizeof(std::uint32_t);
    // Its destructor frees the old block after the swap. Until then the leaf is unchanged, so a
    // throw leaves it as it was.
    LeafPoints moved;
    moved.m_Memory = static_cast<std::byte*>(Malloc(std::max<std::size_t>(1, capacity * bytes)));
    if (!moved.m_Memory) throw Exception::E_NotEnoughMemory();
    moved.m_Subset = m_Subset;
    moved.m_First = std::uint32_t(first);
    moved.m_Count = m_Count;
    moved.m_Capacity = std::uint32_t(capacity);
    moved.m_IsMixed = isMixed;
    if (m_Count > 0) {
        std::memcpy(moved.m_Memory + sizeof(void*) * first, m_Memory + sizeof(void*) * m_First,
                    sizeof(void*) * m_Count);
        std::memcpy(moved.Indices(), Indices(), sizeof(std::uint32_t) * m_Count);
        // GetSubset still reads the old layout here, so a single shared subset is written out for
        // each point.
        if (isMixed)
            for (std::uint32_t i = 0; i < m_Count; ++i) moved.Subsets()[i] = GetSubset(i);
    }
    Swap(moved);
}

}  // namespace kyl::Partition::Octree3D
