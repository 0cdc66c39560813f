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

// Tells the thread that waits for a loop what failed there, on any thread. While it waits it may also take up tasks of
// other work: what fails in these is forgotten.
class FailuresInLoop {
public:
    FailuresInLoop() = default;
    ~FailuresInLoop() {
        Details::ForgetMemoryFailuresSince(m_Before);
        if (m_HasFailed) Details::NoteMemoryFailure();
    }
    FailuresInLoop(const FailuresInLoop&) = delete;
    FailuresInLoop& operator=(const FailuresInLoop&) = delete;

    // Lives during each call of the loop's body.
    class Call {
    public:
        explicit Call(FailuresInLoop& loop) : m_Loop(loop) {}
        ~Call() {
            if (Details::CountMemoryFailures() != m_Before) m_Loop.m_HasFailed = true;
        }
        Call(const Call&) = delete;
        Call& operator=(const Call&) = delete;

    private:
        FailuresInLoop& m_Loop;
        const std::uint64_t m_Before = Details::CountMemoryFailures();
    };

private:
    const std::uint64_t m_Before = Details::CountMemoryFailures();
    std::atomic<bool> m_HasFailed = false;
};

}  // namespace kyl
