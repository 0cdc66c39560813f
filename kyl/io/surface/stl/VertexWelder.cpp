#include "kyl/io/surface/stl/VertexWelder_internal.h"

#include <bit>
#include <cstring>
#include <utility>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/LargePages.h"

namespace kyl::IO {

namespace {

std::uint64_t Hash(const GPointSimple& p) {
    std::uint64_t hash = 0;
    for (const float c : {p.x(), p.y(), p.z()}) {
        hash = (hash ^ std::bit_cast<std::uint32_t>(c + 0.0f)) * 0x9E3779B97F4A7C15u;
        hash ^= hash >> 32;
    }
    return hash;
}

// By their bits, so that even what isn't a number equals itself.
bool AreEqual(const GPointDouble& a, const GPointDouble& b) { return std::memcmp(&a, &b, sizeof a) == 0; }

}  // namespace

VertexWelder::VertexWelder(std::size_t expectedTriangles)
    : m_Slots(MakeLarge<Slot>(std::bit_ceil(expectedTriangles * 5 / 4 + 1024))) {
    ReserveLarge(Triangles, 3 * expectedTriangles);
    ReserveLarge(Points, expectedTriangles * 2 / 3);  // half as many, and those on borders
}

void VertexWelder::Add(std::span<const GPointSimple> corners) {
    while (2 * (Points.size() + corners.size()) > m_Slots.size()) Grow();
    m_Hashes.clear();
    for (const GPointSimple& p : corners) {
        m_Hashes.push_back(Hash(p));
        __builtin_prefetch(&m_Slots[m_Hashes.back() & (m_Slots.size() - 1)]);
    }
    for (std::size_t i = 0; i + 2 < corners.size(); i += 3) {
        unsigned v[3];
        for (std::size_t k = 0; k < 3; ++k) v[k] = FindOrAdd(corners[i + k], m_Hashes[i + k]);
        if (v[0] == v[1] || v[1] == v[2] || v[2] == v[0])
            ++CollapsedTriangles;
        else
            for (const unsigned corner : v) AppendLarge(Triangles, corner);
    }
}

unsigned VertexWelder::FindOrAdd(const GPointSimple& p, std::uint64_t hash) {
    const GPointDouble position(p.x() + 0.0f, p.y() + 0.0f, p.z() + 0.0f);
    const auto tag = std::uint32_t(hash >> 32);
    const std::size_t mask = m_Slots.size() - 1;
    for (std::size_t i = hash & mask;; i = (i + 1) & mask) {
        Slot& slot = m_Slots[i];
        if (slot.point == None) {
            slot = {tag, std::uint32_t(Points.size())};
            AppendLarge(Points, position);
            return slot.point;
        }
        if (slot.tag == tag && AreEqual(Points[slot.point], position)) return slot.point;
    }
}

void VertexWelder::Grow() {
    if (Points.size() >= None / 2) throw Exception::E_NotEnoughMemory();
    std::vector<Slot> old = MakeLarge<Slot>(4 * m_Slots.size());
    old.swap(m_Slots);
    const std::size_t mask = m_Slots.size() - 1;
    for (const Slot& slot : old) {
        if (slot.point == None) continue;
        std::size_t i = Hash(GPointSimple(Points[slot.point])) & mask;
        while (m_Slots[i].point != None) i = (i + 1) & mask;
        m_Slots[i] = slot;
    }
}

}  // namespace kyl::IO
