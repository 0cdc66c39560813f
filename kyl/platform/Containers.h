// Small helpers for the standard containers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

namespace kyl {

// The element of a map or a vector, as ".at" gives it, but the std::out_of_range has the given text.
template <class Container, class Key>
auto& At(Container& container, const Key& key, const char* text) {
    if constexpr (requires { container.find(key)->second; }) {
        const auto found = container.find(key);
        if (found == container.end()) throw std::out_of_range(text);
        return found->second;
    } else {
        if (static_cast<std::size_t>(key) >= container.size()) throw std::out_of_range(text);
        return container[static_cast<std::size_t>(key)];
    }
}

// Hash of an ordered pair of integers or pointers.
struct PairHash {
    template <class A, class B>
    std::size_t operator()(const std::pair<A, B>& pair) const noexcept {
        constexpr std::uint64_t k = 0x9e3779b97f4a7c15;
        const std::uint64_t h = Number(pair.first) + k;
        return h ^ ((h << 12) + (h >> 4) + k + Number(pair.second));
    }

private:
    template <class T>
    static std::uint64_t Number(T value) noexcept {
        if constexpr (std::is_pointer_v<T>)
            return reinterpret_cast<std::uintptr_t>(value);
        else
            return static_cast<std::uint64_t>(value);
    }
};

// The order in which a hash map gives its entries, for results that follow it: bucket after bucket, and the newest
// first inside a bucket. The entries themselves are kept in the order of their insertion: hashes[i] belongs to the
// i-th, and the result lists these positions. Removed entries are not allowed for.
std::vector<std::uint32_t> BucketOrder(const std::vector<std::uint64_t>& hashes);

template <class HashOf>
std::vector<std::uint32_t> BucketOrder(std::uint32_t count, HashOf hashOf) {  // hashOf(position)
    std::vector<std::uint64_t> hashes(count);
    for (std::uint32_t i = 0; i < count; ++i) hashes[i] = hashOf(i);
    return BucketOrder(hashes);
}

}  // namespace kyl
