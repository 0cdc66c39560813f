// Plain elements for many megabytes, without initial values. So their memory is first touched by whoever fills them,
// mostly on all cores, and not by one thread before.
#pragma once

#include <cstddef>
#include <memory>
#include <type_traits>

#include "kyl/platform/LargePages.h"

namespace kyl {

template <class T>
class LargeArray {
    static_assert(std::is_trivially_default_constructible_v<T> && std::is_trivially_destructible_v<T>);

public:
    LargeArray() = default;
    explicit LargeArray(std::size_t count) : m_Elements(std::make_unique_for_overwrite<T[]>(count)), m_Size(count) {
        AdviseLargePages(m_Elements.get(), count * sizeof(T));
    }

    std::size_t size() const { return m_Size; }
    bool empty() const { return m_Size == 0; }
    T& operator[](std::size_t i) { return m_Elements[i]; }
    const T& operator[](std::size_t i) const { return m_Elements[i]; }
    T* begin() { return m_Elements.get(); }
    T* end() { return begin() + m_Size; }
    void Truncate(std::size_t count) { m_Size = count < m_Size ? count : m_Size; }  // keeps the memory
    const T* begin() const { return m_Elements.get(); }
    const T* end() const { return begin() + m_Size; }

private:
    std::unique_ptr<T[]> m_Elements;
    std::size_t m_Size = 0;
};

}  // namespace kyl
