// Small types that many callers share and no one module owns.
#pragma once

#include <compare>
#include <cstddef>
#include <utility>

#include "kyl/platform/Exception.h"

namespace kyl {

namespace Unit {

// An angle. A plain number doesn't turn into one by itself: write Radian{0.5}.
struct Radian {
    double Value = 0.0;
    friend constexpr auto operator<=>(const Radian&, const Radian&) = default;
};

}  // namespace Unit

// A value with a meaning: the tag keeps two meanings of the same V apart.
template <class V, class Tag>
struct NamedType {
    V Value{};
    friend constexpr bool operator==(const NamedType&, const NamedType&) = default;
};

// Joins two {minimum, maximum} pairs, for parallel reductions.
template <class Pair>
struct MinMaxPair {
    constexpr Pair operator()(const Pair& a, const Pair& b) const {
        return {b.first < a.first ? b.first : a.first, a.second < b.second ? b.second : a.second};
    }
};

// A raw buffer that is freed at the end of the scope. Throws E_NotEnoughMemory.
class ScopeMemAlloc {
public:
    explicit ScopeMemAlloc(std::size_t size) : m_Block(Malloc(size ? size : 1)) {
        if (!m_Block) throw Exception::E_NotEnoughMemory();
    }
    ~ScopeMemAlloc() { Free(m_Block); }
    ScopeMemAlloc(const ScopeMemAlloc&) = delete;
    ScopeMemAlloc& operator=(const ScopeMemAlloc&) = delete;

    template <class T = char>
    T* Get() const {
        return static_cast<T*>(m_Block);
    }

private:
    void* m_Block;
};

}  // namespace kyl
