// Memory for many objects from a pool at once: a call for each would take longer than to fill it.
#pragma once

#include <cstddef>
#include <span>

namespace kyl {

// Each block is as from PooledObject::operator new, and goes back by its operator delete. Throws E_NotEnoughMemory, and
// keeps none then.
void TakePooledBlocks(std::size_t size, std::span<void*> blocks);

}  // namespace kyl
