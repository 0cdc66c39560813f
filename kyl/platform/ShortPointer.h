// A pointer of 4 bytes, for objects of which there are so many that their links take most of the memory. It takes and
// gives plain ones. The objects lie in T::Memory, an AddressRangeOf.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kyl/platform/AddressRange.h"

namespace kyl {

template <class T>
class ShortPointer {
public:
    ShortPointer() = default;
    ShortPointer(std::nullptr_t) {}
    ShortPointer& operator=(T* object) {
        m_Place = T::Memory.PlaceOf(object);
        return *this;
    }
    operator T*() const { return m_Place ? operator->() : nullptr; }
    T* operator->() const { return static_cast<T*>(T::Memory.At(m_Place)); }
    T& operator*() const { return *operator->(); }
    explicit operator bool() const { return m_Place != 0; }
    std::uint32_t GetPlace() const { return m_Place; }  // in the range; 0 for null

private:
    std::uint32_t m_Place = 0;
};

}  // namespace kyl
