// Tells places from equal ones that came before, also when there are millions: nearly each one is new, and a single
// look at a table tells so. That look costs most of the time, unless the place was announced a little earlier.
//
//     KnownPlaces places;
//     for (const GPointDouble& p : few) places.Expect(p);
//     for (const GPointDouble& p : few) if (places.Add(p)) { ... }
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Partition {

class KnownPlaces {
public:
    using GPointDouble = Math::Algebra::GPointDouble;

    // (A function that only prefetches is dropped unless it is inlined.)
    [[gnu::always_inline]] void Expect(const GPointDouble& p) const {
        __builtin_prefetch(&m_Slots[HashOf(p) & m_Mask]);
    }

    bool Add(const GPointDouble& p) {  // false when it was known
        if (!AreEqual(p, p)) [[unlikely]]
            return true;  // NaNs would all stand in one row
        if (2 * m_Places.size() >= m_Slots.size()) Grow();
        const std::uint32_t hash = HashOf(p);
        std::size_t i = hash & m_Mask;
        for (; m_Slots[i] != 0; i = (i + 1) & m_Mask)
            if (m_Slots[i] >> 32 == hash && AreEqual(m_Places[std::uint32_t(m_Slots[i]) - 1], p)) return false;
        AppendLarge(m_Places, p);
        m_Slots[i] = std::uint64_t(hash) << 32 | m_Places.size();
        return true;
    }

private:
    static std::uint32_t HashOf(const GPointDouble& p) { return std::uint32_t(Math::Algebra::PlaceHash(p)); }
    static bool AreEqual(const GPointDouble& a, const GPointDouble& b) {
        return a.x == b.x && a.y == b.y && a.z == b.z;
    }

    void Grow() {
        std::vector<std::uint64_t> former = MakeLarge<std::uint64_t>(2 * m_Slots.size());
        former.swap(m_Slots);
        m_Mask = m_Slots.size() - 1;
        for (const std::uint64_t slot : former) {
            if (slot == 0) continue;
            std::size_t i = slot >> 32 & m_Mask;
            while (m_Slots[i] != 0) i = (i + 1) & m_Mask;
            m_Slots[i] = slot;
        }
    }

    std::vector<GPointDouble> m_Places;
    // Half the hash of a place, and its number, counted from 1; or 0.
    std::vector<std::uint64_t> m_Slots = std::vector<std::uint64_t>(1024);
    std::size_t m_Mask = 1023;
};

}  // namespace kyl::Partition
