// An atomic value in a record that is copied, assigned or exchanged as a whole. While that happens, no other thread may
// use the record; else it is a std::atomic.
#pragma once

#include <atomic>

namespace kyl {

template <class T>
struct CopyableAtomic : std::atomic<T> {
    constexpr CopyableAtomic(T value = T()) noexcept : std::atomic<T>(value) {}
    CopyableAtomic(const CopyableAtomic& other) noexcept : std::atomic<T>(other.load()) {}
    CopyableAtomic& operator=(const CopyableAtomic& other) noexcept {
        this->store(other.load());
        return *this;
    }
    using std::atomic<T>::operator=;
};

}  // namespace kyl
