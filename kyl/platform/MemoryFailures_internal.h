// Keeps a lack of memory from being forgotten. A step of an algorithm turns it into a code, and a caller may take such
// a step for one that found nothing. So each thread counts what it has caught, and RunAlgorithm looks at the count.
#pragma once

#include <atomic>
#include <cstdint>

#include "kyl/platform/Exception.h"

namespace kyl {
namespace Details {

// How often memory ran out and the work went on all the same: on this thread, and in the loops that it waited for.
std::uint64_t CountMemoryFailures() noexcept;
void NoteMemoryFailure() noexcept;
void ForgetMemoryFailuresSince(std::uint64_t count) noexcept;

}  // namespace Details

// For functions that have older ways to say that they failed than RunAlgorithm: at their end, the exception that a step
// has kept to itself.
class StepsInMemory {
public:
    void ThrowIfOneFailed() const {
        if (Details::CountMemoryFailures() != m_Before) throw Exception::E_NotEnoughMemory();
    }

private:
    const std::uint64_t m_Before = Details::CountMemoryFailures();
};

// While it lives, memory may run out without harm, since other work replaces what fails. An exception that comes out is
// none of these.
class ReplaceableStep {
public:
    ReplaceableStep() = default;
    ~ReplaceableStep() { Details::ForgetMemoryFailuresSince(m_Before); }
    ReplaceableStep(const ReplaceableStep&) = delete;
    ReplaceableStep& operator=(const ReplaceableStep&) = delete;

private:
    const std::uint64_t m_Before = Details::CountMemoryFailures();
};

// Tells the thread that waits for a loop what the others have caught there.
class FailuresInLoop {
public:
    FailuresInLoop() = default;
    ~FailuresInLoop() {
        if (m_HasFailed) Details::NoteMemoryFailure();
    }
    FailuresInLoop(const FailuresInLoop&) = delete;
    FailuresInLoop& operator=(const FailuresInLoop&) = delete;

    template <class Work>
    void Run(const Work& work) {
        const std::uint64_t before = Details::CountMemoryFailures();
        work();
        if (Details::CountMemoryFailures() != before) m_HasFailed = true;
    }

private:
    std::atomic<bool> m_HasFailed = false;
};

}  // namespace kyl
