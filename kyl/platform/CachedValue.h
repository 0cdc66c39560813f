// A result that an object works out when it is first asked for, and keeps until it changes.
//
//     if (const GVector3* known = m_Normal.Get()) return *known;
//     ...
//     m_Normal.Keep(normal);  // in a const operation: other threads may do the same meanwhile
#pragma once

#include <atomic>
#include <cstdint>
#include <type_traits>

namespace kyl {

// Get and Keep may run on any threads together. Set, Reset and what is assigned to need the object for themselves.
template <class T>
class CachedValue {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    CachedValue() = default;
    CachedValue(const CachedValue& other) { *this = other; }
    CachedValue& operator=(const CachedValue& other) {
        const T* const value = other.Get();
        if (value && &other != this) Set(*value);
        if (!value) Reset();
        return *this;
    }

    const T* Get() const { return m_State.load(std::memory_order_acquire) == Known ? &m_Value : nullptr; }
    // Of several threads that found the same result, the first one stores it: a value that others read never changes.
    void Keep(const T& value) const {
        std::uint8_t state = None;
        if (!m_State.compare_exchange_strong(state, BeingStored, std::memory_order_relaxed)) return;
        m_Value = value;
        m_State.store(Known, std::memory_order_release);
    }

    void Set(const T& value) {
        m_Value = value;
        m_State.store(Known, std::memory_order_release);
    }
    void Reset() { m_State.store(None, std::memory_order_relaxed); }

private:
    enum : std::uint8_t { None, BeingStored, Known };

    mutable T m_Value{};
    mutable std::atomic<std::uint8_t> m_State{None};
};

}  // namespace kyl
