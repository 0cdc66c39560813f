// For a thread that makes millions of pooled objects one after the other. Up to half of its time would go into the
// first touch of new memory, which the system has to clear: a reserve lets all cores do that, some chunks ahead.
//
// While it lives, the pools draw on it for the thread that made it. It must end on that thread, and gives back what is
// left. It changes nothing but the speed.
#pragma once

#include <cstddef>
#include <vector>

namespace kyl {

class PoolReserve {
public:
    PoolReserve();
    PoolReserve(const PoolReserve&) = delete;
    PoolReserve& operator=(const PoolReserve&) = delete;
    ~PoolReserve();

    // To be called every few thousand objects, with the bytes of all that are still to come. However many those are,
    // the reserve holds 34 MB at most; for a few megabytes, nothing.
    void TopUp(std::size_t expectedBytes);

    static void* TakeChunk() noexcept;  // for the pools: from the innermost reserve of this thread; null without any

private:
    PoolReserve* m_Outer;
    std::vector<void*> m_Chunks;
};

}  // namespace kyl
