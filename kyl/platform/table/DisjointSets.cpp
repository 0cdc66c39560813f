// Parent, rank and lock share one word, so that "is it still a root, and free? then take it" is one compare-and-swap
// (after Anderson and Woll, "Wait-free parallel algorithms for the union-find problem", 1991).
#include "kyl/platform/table/DisjointSets.h"

#include <cassert>
#include <utility>

#include "kyl/platform/LargePages.h"

namespace kyl::Collection {
namespace {

constexpr std::uint64_t ParentBits = 0xFFFF'FFFF, LockBit = std::uint64_t(1) << 63;

std::uint32_t ParentIn(std::uint64_t word) { return std::uint32_t(word & ParentBits); }
std::uint32_t RankIn(std::uint64_t word) { return std::uint32_t((word & ~LockBit) >> 32); }
std::uint64_t WordOf(std::uint32_t rank, std::uint32_t parent) { return std::uint64_t(rank) << 32 | parent; }

struct Root {
    std::uint32_t Index, Rank;
};

// The root that survives a union, then the other.
std::pair<Root, Root> WinnerFirst(const Root& a, const Root& b) {
    const bool aWins = a.Rank == b.Rank ? a.Index < b.Index : a.Rank > b.Rank;
    return aWins ? std::pair(a, b) : std::pair(b, a);
}

}  // namespace

DisjointSets::DisjointSets(std::uint32_t count) {
    ReserveLarge(m_Words, count);
    for (std::uint32_t i = 0; i < count; ++i) m_Words.push_back(i);
}

std::uint32_t DisjointSets::find(std::uint32_t x) const {
    for (std::uint64_t word = Word(x); ParentIn(word) != x; word = Word(x)) {
        const std::uint32_t grandparent = ParentIn(Word(ParentIn(word)));
        // When this fails, another thread has shortened the path.
        if (grandparent != ParentIn(word)) Word(x).compare_exchange_strong(word, (word & ~ParentBits) | grandparent);
        x = grandparent;
    }
    return x;
}

void DisjointSets::unite_lock_free(std::uint32_t x, std::uint32_t y) {
    while ((x = find(x)) != (y = find(y))) {
        const auto [winner, loser] = WinnerFirst({x, RankIn(Word(x))}, {y, RankIn(Word(y))});
        std::uint64_t expected = WordOf(loser.Rank, loser.Index);
        if (!Word(loser.Index).compare_exchange_strong(expected, WordOf(loser.Rank, winner.Index))) continue;
        // A rank that misses its step makes a tree a little deeper, and no more.
        expected = WordOf(winner.Rank, winner.Index);
        if (winner.Rank == loser.Rank)
            Word(winner.Index).compare_exchange_strong(expected, WordOf(winner.Rank + 1, winner.Index));
        return;
    }
}

bool DisjointSets::try_lock(std::uint32_t x, std::uint32_t& root) {
    root = find(x);
    std::uint64_t word = Word(root);
    return !(word & LockBit) && ParentIn(word) == root && Word(root).compare_exchange_strong(word, word | LockBit);
}

void DisjointSets::unlock(std::uint32_t root) { Word(root) &= ~LockBit; }

std::uint32_t DisjointSets::survivor(std::uint32_t a, std::uint32_t b) const {
    return WinnerFirst({a, RankIn(Word(a))}, {b, RankIn(Word(b))}).first.Index;
}

std::uint32_t DisjointSets::unite(std::uint32_t a, std::uint32_t b) {
    assert(a != b && Word(a) & Word(b) & LockBit);
    const auto [winner, loser] = WinnerFirst({a, RankIn(Word(a))}, {b, RankIn(Word(b))});
    Word(loser.Index) = WordOf(loser.Rank, winner.Index);
    Word(winner.Index) = WordOf(winner.Rank + (winner.Rank == loser.Rank), winner.Index);
    return winner.Index;
}

}  // namespace kyl::Collection
