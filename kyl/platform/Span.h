// A view of elements that stand one behind the other: pointer and count.
#pragma once

#include <span>

namespace kyl::Collection {

template <class T>
using Span = std::span<T>;

}  // namespace kyl::Collection
