// A pointer of 6 bytes, for objects of which there are so many that their links take most of the memory. It takes and
// gives plain ones.
#pragma once

#include <cassert>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace kyl {

template <class T>
class ShortPointer {
public:
    ShortPointer() = default;
    ShortPointer(std::nullptr_t) {}
    ShortPointer& operator=(T* object) {
        const auto address = reinterpret_cast<std::uintptr_t>(object);
        assert(address >> 48 == 0);  // the system gives programs no higher ones
        const auto low = std::uint32_t(address);
        std::memcpy(m_Words, &low, sizeof low);
        m_Words[2] = std::uint16_t(address >> 32);
        return *this;
    }
    operator T*() const {
        std::uint32_t low;
        std::memcpy(&low, m_Words, sizeof low);
        return reinterpret_cast<T*>(std::uintptr_t(m_Words[2]) << 32 | low);
    }
    T* operator->() const { return *this; }

private:
    std::uint16_t m_Words[3] = {};
};

}  // namespace kyl
