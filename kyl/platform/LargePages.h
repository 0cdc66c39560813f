// Vectors of 128 KB and more. The system hands out their memory page by page when it is first written to, which takes
// longer than filling them, unless the pages are large ones. All of this is advice: no harm where there are none.
#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <vector>

namespace kyl {

constexpr std::size_t LargePage = 2 << 20;

void AdviseLargePages(const void* untouched, std::size_t size) noexcept;

template <class T>
[[gnu::noinline]] void ReserveLarge(std::vector<T>& elements, std::size_t count) {
    if (count <= elements.capacity()) return;
    std::vector<T> larger;
    larger.reserve(count);
    AdviseLargePages(larger.data(), count * sizeof(T));
    larger.assign(std::move_iterator(elements.begin()), std::move_iterator(elements.end()));
    elements.swap(larger);
}

template <class T>
std::vector<T> MakeLarge(std::size_t count, const T& value = T()) {
    std::vector<T> elements;
    ReserveLarge(elements, count);
    elements.resize(count, value);
    return elements;
}

template <class T>
[[gnu::always_inline]] inline void AppendLarge(std::vector<T>& elements, T value) {
    if (elements.size() == elements.capacity()) [[unlikely]]
        ReserveLarge(elements, std::max<std::size_t>(16, 3 * elements.size()));  // what stays untouched costs nothing
    elements.push_back(value);
}

}  // namespace kyl
