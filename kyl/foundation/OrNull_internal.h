// Hands an optional value to a function that takes a pointer, which may be null.
#pragma once

#include <optional>

namespace kyl {

template <class T>
const T* OrNull(const std::optional<T>& value) {
    return value ? &*value : nullptr;
}

}  // namespace kyl
