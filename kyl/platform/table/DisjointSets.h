// Union-find over the numbers from 0 to count - 1, for one thread or for many at once.
//
//     DisjointSets pieces(vertexCount);
//     for (const auto& [a, b] : edges) pieces.unite_lock_free(a, b);
//     const bool hangTogether = pieces.find(u) == pieces.find(v);
//
// A set is known by its root, one of its elements. Sets are united by rank, and paths are halved on the way up. On
// equal ranks the smaller root survives. What ends up in one set doesn't depend on the order of the unions; its root
// does.
//
// Threads either all use unite_lock_free, or all lock the two roots and call unite. find goes with both.
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

namespace kyl::Collection {

class DisjointSets {
public:
    explicit DisjointSets(std::uint32_t count);  // each element is a set of its own

    std::uint32_t size() const { return std::uint32_t(m_Words.size()); }
    std::uint32_t find(std::uint32_t x) const;               // the root of x's set
    void unite_lock_free(std::uint32_t x, std::uint32_t y);  // the sets of any two elements

    // ---- For threads that keep data of their own with each root
    bool try_lock(std::uint32_t x, std::uint32_t& root);  // the root of x's set; never waits
    void unlock(std::uint32_t root);
    // Of two different roots, both locked by the caller: the one that will survive their union.
    std::uint32_t survivor(std::uint32_t a, std::uint32_t b) const;
    // Of two such roots. Releases both locks, and gives the survivor.
    std::uint32_t unite(std::uint32_t a, std::uint32_t b);

private:
    // For each element: its parent in bits 0 to 31, its rank in bits 32 to 62, its lock in bit 63.
    mutable std::vector<std::uint64_t> m_Words;
    std::atomic_ref<std::uint64_t> Word(std::uint32_t x) const { return std::atomic_ref(m_Words[x]); }
};

}  // namespace kyl::Collection
