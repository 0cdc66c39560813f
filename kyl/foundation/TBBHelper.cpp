// The scheduler is oneTBB. Two of its habits shape this file:
// - It drops an exception that is thrown in a group which is already cancelled, and runs nothing at all in a group
//   below such a one. So a loop can come back without a word and without its result: hence ThrowIfCancelled after each.
// - Every loop has a context of its own below that of the calling task, so that a stop reaches inner loops but an inner
//   loop that ends early doesn't stop the outer one.
#include "kyl/foundation/TBBHelper.h"

#include <oneapi/tbb/blocked_range.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/parallel_reduce.h>
#include <oneapi/tbb/task.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>

#include <algorithm>
#include <chrono>
#include <exception>
#include <thread>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Thread.h"

namespace kyl::Multithread::TBBHelper::Core {
namespace {

using Chunk = tbb::blocked_range<std::size_t>;

#if defined(__SANITIZE_THREAD__)
// The thread checker only judges what threads do side by side. For it small loops are cut, too, and each chunk
// takes long enough for other threads to come for the rest.
Chunk Whole(std::size_t count, std::size_t grain) {
    constexpr std::size_t FewestChunks = 16;  // for all cores to have some
    return Chunk(0, count, std::max<std::size_t>(std::min(grain, count / FewestChunks), 1));
}
void LetOthersCome() {
    if (GetThreadCount() > 1) std::this_thread::sleep_for(std::chrono::microseconds(100));
}
#else
Chunk Whole(std::size_t count, std::size_t grain) { return Chunk(0, count, std::max<std::size_t>(grain, 1)); }
void LetOthersCome() {}
#endif

// Runs body on the chunks of [0, count).
template <class Body>
void For(std::size_t count, std::size_t grain, const Body& body, tbb::task_group_context& context) {
    const Chunk all = Whole(count, grain);
    if (all.is_divisible()) {
        ReserveWorkers();
        FailuresInLoop failures;
        const auto run = [&](const Chunk& chunk) {
            LetOthersCome();
            const FailuresInLoop::Call call(failures);
            body(chunk);
        };
        tbb::parallel_for(all, run, tbb::auto_partitioner(), context);
    } else if (!all.empty()) {
        body(all);
    }
    ThrowIfCancelled();
}

void ThrowIfStopRequested(General::ThermProgress& progress) { progress.Progress(0.0, ProgressMode::Increment); }

// Calls work(part) for the parts of a chunk, in order, until it returns false. Where few threads share a long loop, a
// chunk may take many seconds, and a stop is only heard between two calls. So with a gauge, each part takes a moment:
// they begin with a grain, and grow while that is done sooner.
template <class Work>
void InParts(const Chunk& chunk, const General::Thermometer* gauge, General::ThermProgress& progress,
             const Work& work) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds Moment(10);
    ThrowIfStopRequested(progress);
    if (!gauge) {
        work(chunk);
        return;
    }
    std::size_t first = chunk.begin();
    for (std::size_t length = chunk.grainsize(); length < chunk.end() - first;) {
        const Clock::time_point start = Clock::now();
        if (!work(Chunk(first, first + length))) return;
        progress.Progress(double(length), ProgressMode::Increment);
        first += length;
        if (Clock::now() - start < Moment) length *= 2;
    }
    if (work(Chunk(first, chunk.end()))) progress.Progress(double(chunk.end() - first), ProgressMode::Increment);
}

// The value of one part of a reduction. It comes into being with the first chunk, outside the scheduler's own steps,
// which must not throw. A join is one of these steps: its exception travels on in place of the value.
class PartialValue {
public:
    PartialValue(const Reduction& reduction, const General::Thermometer* gauge, General::ThermProgress& progress,
                 FailuresInLoop& failures)
        : m_Reduction(reduction), m_Gauge(gauge), m_Progress(progress), m_Failures(failures) {}
    PartialValue(PartialValue& other, tbb::split)
        : PartialValue(other.m_Reduction, other.m_Gauge, other.m_Progress, other.m_Failures) {}
    PartialValue(const PartialValue&) = delete;
    ~PartialValue() {
        if (m_Value) m_Reduction.Delete(m_Value);
    }

    void operator()(const Chunk& chunk) {
        LetOthersCome();
        ThrowIfFailed();
        InParts(chunk, m_Gauge, m_Progress, [&](const Chunk& part) {
            if (!m_Value) m_Value = m_Reduction.CopyIdentity();
            const FailuresInLoop::Call call(m_Failures);
            m_Reduction.Fold(m_Value, part.begin(), part.end());
            return true;
        });
    }
    void join(PartialValue& right) noexcept {
        if (!m_Failure) m_Failure = right.m_Failure;
        if (m_Failure || !right.m_Value) return;
        if (!m_Value) return std::swap(m_Value, right.m_Value);
        try {
            const FailuresInLoop::Call call(m_Failures);
            m_Reduction.Merge(m_Value, right.m_Value);
        } catch (...) {
            m_Failure = std::current_exception();
        }
    }
    void* Release() {
        ThrowIfFailed();
        return std::exchange(m_Value, nullptr);
    }

private:
    void ThrowIfFailed() const {
        if (m_Failure) std::rethrow_exception(m_Failure);
    }

    const Reduction& m_Reduction;
    const General::Thermometer* const m_Gauge;
    General::ThermProgress& m_Progress;
    FailuresInLoop& m_Failures;
    void* m_Value = nullptr;
    std::exception_ptr m_Failure;
};

}  // namespace

void ForEachChunk(std::size_t count, std::size_t grain, const std::function<bool(std::size_t, std::size_t)>& body,
                  General::Thermometer* thermometer) {
    General::ThermProgress progress(thermometer, double(count));
    tbb::task_group_context context;
    const auto run = [&](const Chunk& chunk) {
        const auto work = [&](const Chunk& part) {
            if (!body(part.begin(), part.end())) return true;
            context.cancel_group_execution();
            return false;
        };
        InParts(chunk, thermometer, progress, work);
    };
    For(count, grain, run, context);
}

void CallEach(std::size_t count, std::size_t grain, const std::function<void(std::size_t)>& call,
              General::Thermometer* thermometer) {
    General::ThermProgress progress(thermometer, double(count));
    tbb::task_group_context context;
    const auto run = [&](const Chunk& chunk) {
        for (std::size_t i = chunk.begin(); i != chunk.end(); ++i) call(i);
        try {
            progress.Progress(double(chunk.size()), ProgressMode::Increment);
        } catch (const Exception::E_Escape&) {
        }
    };
    For(count, grain, run, context);
}

void* Reduce(std::size_t count, std::size_t grain, const Reduction& reduction, Split split,
             General::Thermometer* thermometer) {
    General::ThermProgress progress(thermometer, double(count));
    tbb::task_group_context context;
    FailuresInLoop failures;
    PartialValue value(reduction, thermometer, progress, failures);
    const Chunk all = Whole(count, grain);
    if (all.is_divisible()) ReserveWorkers();
    if (!all.is_divisible()) {
        if (!all.empty()) value(all);
    } else if (split == Split::ByDemand) {
        tbb::parallel_reduce(all, value, tbb::auto_partitioner(), context);
    } else {
        tbb::parallel_deterministic_reduce(all, value, tbb::simple_partitioner(), context);
    }
    ThrowIfCancelled();
    return value.Release();
}

void RunIsolated(const std::function<void()>& work) {
    tbb::this_task_arena::isolate([&] {
        tbb::task_group_context context(tbb::task_group_context::isolated);
        tbb::task_group group(context);
        group.run_and_wait(work);
    });
}

bool IsCancelled() {
    tbb::task_group_context* const context = tbb::task::current_context();
    return context && context->is_group_execution_cancelled();
}

void ThrowIfCancelled() {
    if (IsCancelled()) throw Exception::E_TbbTasksCancelled();
}

}  // namespace kyl::Multithread::TBBHelper::Core
