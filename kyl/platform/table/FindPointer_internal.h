// Finds a pointer in a long list, as one of the thousands of triangles around a vertex.
#pragma once

#include <cstddef>

namespace kyl::Collection {

// The place of the first one that is equal, in a list of pointers of any type; the count when there is none.
std::size_t FindPointer(const void* list, std::size_t count, const void* pointer);

}  // namespace kyl::Collection
