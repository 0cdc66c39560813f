// Blocks of one size are cut from chunks of 2 MB, which are large pages where the system has them: touching new memory
// page by page costs more than anything else here. A chunk goes back to the system when all its blocks are free.
//
// Every thread keeps a short list of free blocks, so that it locks the pool once in many times only. New memory is
// handed out as it is, and first touched by the thread that got it: under the lock, all others would wait for that.
//
// Linked objects have pools of their own, whose chunks come from their range of addresses.
#include "kyl/platform/Pool.h"

#include <sys/mman.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <utility>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/LinkedObject.h"
#include "kyl/platform/PerThread.h"
#include "kyl/platform/PooledBlocks_internal.h"
#include "kyl/platform/PoolReserve.h"

namespace kyl {
namespace {

#if defined(__SANITIZE_ADDRESS__)
constexpr std::size_t LargestBlock = 0;
#else
constexpr std::size_t LargestBlock = LinkedObject::LargestSize;
#endif
constexpr std::size_t Step = 8;  // between the sizes of blocks
constexpr std::size_t ChunkSize = 2 << 20;
constexpr std::uint32_t Batch = 64;  // blocks that go between a thread and a pool at once

std::atomic<std::size_t> reservedMemory = 0;

constinit thread_local PoolReserve* innermostReserve = nullptr;

void* AllocateChunk() {  // or null
    void* const memory = std::aligned_alloc(ChunkSize, ChunkSize);
    if (memory) madvise(memory, ChunkSize, MADV_HUGEPAGE);
    return memory;
}

struct Block {
    Block* next;
};

// Stands near the start of its own memory, and takes a cache line: blocks of 64 bytes then take one each, too. At the
// very start of all chunks, they would have to share a few lines of the cache.
struct alignas(64) Chunk {
    Chunk *previous = nullptr, *next = nullptr;
    Block* freed = nullptr;
    std::byte* untouched = reinterpret_cast<std::byte*>(this + 1);  // from here on no block was ever used
    std::uint32_t used = 0;
    bool isListed = false;  // in the pool, as a chunk that may have room

    static std::byte* MemoryOf(void* block) {
        return reinterpret_cast<std::byte*>(reinterpret_cast<std::uintptr_t>(block) & ~(ChunkSize - 1));
    }
    static Chunk* Of(void* block) {
        constexpr std::size_t Places = 64;
        std::byte* const memory = MemoryOf(block);
        return reinterpret_cast<Chunk*>(memory) + reinterpret_cast<std::uintptr_t>(memory) / ChunkSize % Places;
    }
    static Chunk* New(bool isLinked) try {  // or null
        void* memory = isLinked ? LinkedObject::Memory.Take(ChunkSize) : PoolReserve::TakeChunk();
        if (!memory) memory = AllocateChunk();
        if (!memory) return nullptr;
        reservedMemory += ChunkSize;
        return new (Of(memory)) Chunk;
    } catch (const Exception::E_NotEnoughMemory&) {
        return nullptr;
    }
    static void Delete(Chunk* chunk, bool isLinked) {
        reservedMemory -= ChunkSize;
        std::byte* const memory = MemoryOf(chunk);
        isLinked ? LinkedObject::Memory.Give(memory, ChunkSize) : std::free(memory);
    }

    std::size_t CountUntouched(std::size_t blockSize) {
        return std::size_t(MemoryOf(this) + ChunkSize - untouched) / blockSize;
    }
};

// What a thread keeps of a pool. Without a limit, until the thread is known and after its end, it keeps nothing.
struct ThreadList {
    Block* head = nullptr;
    std::uint32_t count = 0;
    std::uint32_t limit = 0;
    std::byte *untouched = nullptr, *end = nullptr;  // blocks that were never used, and aren't counted

    void* Take(std::size_t blockSize) {  // or null
        if (head) {
            --count;
            return std::exchange(head, head->next);
        }
        return untouched == end ? nullptr : std::exchange(untouched, untouched + blockSize);
    }
};

template <bool isLinked>
class Pool {
public:
    // Gives at most so many blocks to an empty list; false when memory is exhausted.
    bool Take(std::uint32_t most, std::size_t blockSize, ThreadList& list) {
        std::unique_lock lock(m_Mutex);
        Block** last = &list.head;
        while (list.count < most) {
            if (!m_First) {
                if (list.count > 0) break;
                if (!Grow(lock)) return false;
            }
            Chunk& chunk = *m_First;
            if (chunk.freed) {
                *last = chunk.freed;
                last = &std::exchange(chunk.freed, chunk.freed->next)->next;
                ++list.count;
                ++chunk.used;
            } else if (const std::size_t left = chunk.CountUntouched(blockSize); left == 0) {
                Remove(chunk);
            } else {
                if (list.count > 0) break;
                const auto count = std::uint32_t(std::min<std::size_t>(most, left));
                list.untouched = chunk.untouched;
                list.end = chunk.untouched += count * blockSize;
                chunk.used += count;
                return true;
            }
        }
        *last = nullptr;
        return true;
    }

    void Give(Block* list) {
        const std::lock_guard lock(m_Mutex);
        while (list) {
            Block* const block = std::exchange(list, list->next);
            Chunk& chunk = *Chunk::Of(block);
            block->next = std::exchange(chunk.freed, block);
            if (!chunk.isListed) Insert(chunk);
            if (--chunk.used > 0 || (m_First == &chunk && !chunk.next)) continue;  // one chunk stays for later
            Remove(chunk);
            --m_ChunkCount;
            Chunk::Delete(&chunk, isLinked);
        }
    }

private:
    // The system clears a chunk when it is first written to. Several threads may wait for that at once, as long as that
    // no more than doubles the pool.
    bool Grow(std::unique_lock<std::mutex>& lock) {
        const bool isSideBySide = m_GrowingCount < m_ChunkCount;
        if (isSideBySide) {
            ++m_GrowingCount;
            lock.unlock();
        }
        Chunk* const chunk = Chunk::New(isLinked);
        if (isSideBySide) {
            lock.lock();
            --m_GrowingCount;
        }
        if (!chunk) return false;
        ++m_ChunkCount;
        Insert(*chunk);
        return true;
    }
    void Insert(Chunk& chunk) {
        chunk.isListed = true;
        chunk.next = m_First;
        if (m_First) m_First->previous = &chunk;
        m_First = &chunk;
    }
    void Remove(Chunk& chunk) {
        (chunk.previous ? chunk.previous->next : m_First) = chunk.next;
        if (chunk.next) chunk.next->previous = chunk.previous;
        chunk.previous = chunk.next = nullptr;
        chunk.isListed = false;
    }

    std::mutex m_Mutex;
    Chunk* m_First = nullptr;
    std::uint32_t m_ChunkCount = 0;    // those that are full included
    std::uint32_t m_GrowingCount = 0;  // threads that make another one without the lock
};

constexpr std::size_t PoolCount = LargestBlock / Step + 1;

constinit Pool<false> pools[PoolCount];
constinit Pool<true> linkedPools[PoolCount];
constinit thread_local ThreadList threadLists[PoolCount], linkedThreadLists[PoolCount];
constinit thread_local bool threadHasEnded = false;

template <bool isLinked>
Pool<isLinked>& PoolOf(std::size_t i) {
    if constexpr (isLinked)
        return linkedPools[i];
    else
        return pools[i];
}
template <bool isLinked>
ThreadList& ThreadListOf(std::size_t i) {
    return isLinked ? linkedThreadLists[i] : threadLists[i];
}

template <bool isLinked>
void GiveThreadLists() {
    for (std::size_t i = 0; i < PoolCount; ++i) {
        ThreadList& list = ThreadListOf<isLinked>(i);
        for (; list.untouched != list.end; list.untouched += i * Step)
            list.head = new (list.untouched) Block{list.head};
        PoolOf<isLinked>(i).Give(list.head);
        list = ThreadList();
    }
}
void EndThread(void*) {
    threadHasEnded = true;
    GiveThreadLists<false>();
    GiveThreadLists<true>();
}

void SetLimit(ThreadList& list) {
    constinit thread_local ThreadEndCall atTheEnd{EndThread};
    constinit thread_local bool isKnown = false;
    if (!isKnown) isKnown = atTheEnd.Register();
    if (isKnown && !threadHasEnded) list.limit = 2 * Batch;
}

template <bool isLinked>
[[gnu::noinline]] void* TakeFromPool(std::size_t i) {
    ThreadList& list = ThreadListOf<isLinked>(i);
    SetLimit(list);
    if (!PoolOf<isLinked>(i).Take(list.limit ? Batch : 1, i * Step, list)) throw Exception::E_NotEnoughMemory();
    return list.Take(i * Step);
}

template <bool isLinked>
[[gnu::noinline]] void GiveToPool(std::size_t i) {
    ThreadList& list = ThreadListOf<isLinked>(i);
    SetLimit(list);
    if (list.count <= list.limit) return;
    // The blocks given back last are still in the cache: they stay.
    Block** rest = &list.head;
    for (list.count = 0; list.count < list.limit / 2; ++list.count) rest = &(*rest)->next;
    PoolOf<isLinked>(i).Give(std::exchange(*rest, nullptr));
}

template <bool isLinked>
void* NewBlock(std::size_t size) {
    const std::size_t i = (size + Step - 1) / Step;
    void* const block = ThreadListOf<isLinked>(i).Take(i * Step);
    return block ? block : TakeFromPool<isLinked>(i);
}

template <bool isLinked>
void DeleteBlock(void* block, std::size_t size) {
    if (!block) return;
    const std::size_t i = (size + Step - 1) / Step;
    ThreadList& list = ThreadListOf<isLinked>(i);
    static_cast<Block*>(block)->next = list.head;
    list.head = static_cast<Block*>(block);
    if (++list.count > list.limit) GiveToPool<isLinked>(i);
}

}  // namespace

void* PooledObject::operator new(std::size_t size) {
    return size > LargestBlock ? AllocatedObject::operator new(size) : NewBlock<false>(size);
}
void PooledObject::operator delete(void* block, std::size_t size) noexcept {
    size > LargestBlock ? AllocatedObject::operator delete(block) : DeleteBlock<false>(block, size);
}

void TakePooledBlocks(std::size_t size, std::span<void*> blocks) {
    const std::size_t i = (size + Step - 1) / Step;
    ThreadList* const list = size > LargestBlock ? nullptr : &ThreadListOf<false>(i);
    std::size_t taken = 0;
    try {
        for (; taken < blocks.size(); ++taken) {
            void* const block = list ? list->Take(i * Step) : nullptr;
            blocks[taken] = block ? block : PooledObject::operator new(size);
        }
    } catch (...) {
        for (void* const block : blocks.first(taken)) PooledObject::operator delete(block, size);
        throw;
    }
}

constinit AddressRangeOf<8> LinkedObject::Memory;

void* LinkedObject::operator new(std::size_t size) {
    // Any other size in the range would put chunks where Chunk::Of doesn't find them.
    if (size > LargestSize) throw Exception::E_InconsistentValue();
    return size > LargestBlock ? Memory.Take(size) : NewBlock<true>(size);
}
void LinkedObject::operator delete(void* block, std::size_t size) noexcept {
    size > LargestBlock ? Memory.Give(block, size) : DeleteBlock<true>(block, size);
}

std::size_t PooledObject::GetReservedMemory() { return reservedMemory; }

PoolReserve::PoolReserve() : m_Outer(std::exchange(innermostReserve, this)) {}

PoolReserve::~PoolReserve() {
    innermostReserve = m_Outer;
    for (void* const chunk : m_Chunks) std::free(chunk);
}

void PoolReserve::TopUp(std::size_t expectedBytes) {
    constexpr std::size_t FewestAtOnce = 4, MostAtOnce = 16, SmallPage = 4096;
    const std::size_t left = m_Chunks.size(), needed = expectedBytes / ChunkSize;
    if (LargestBlock == 0 || left > 1 || needed < left + FewestAtOnce) return;

    const std::size_t wanted = std::min(needed, left + MostAtOnce);
    m_Chunks.reserve(wanted);
    while (m_Chunks.size() < wanted) {
        void* const chunk = AllocateChunk();
        if (!chunk) break;
        m_Chunks.push_back(chunk);
    }
    const auto touch = [this](std::size_t i) {
        for (std::size_t at = 0; at < ChunkSize; at += SmallPage) static_cast<volatile char*>(m_Chunks[i])[at] = 0;
    };
    // Isolated: other work that this thread took up while it waits could take a chunk away.
    tbb::this_task_arena::isolate([&] { tbb::parallel_for(left, m_Chunks.size(), touch); });
}

void* PoolReserve::TakeChunk() noexcept {
    if (!innermostReserve || innermostReserve->m_Chunks.empty()) return nullptr;
    void* const chunk = innermostReserve->m_Chunks.back();
    innermostReserve->m_Chunks.pop_back();
    return chunk;
}

}  // namespace kyl
