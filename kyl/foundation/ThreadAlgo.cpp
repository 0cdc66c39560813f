// A loop is cut into one part for each thread. With batches, a thread that has finished its part takes over half of the
// longest one that is left (work stealing).
#include "kyl/foundation/ThreadAlgo.h"

#include <oneapi/tbb/task_group.h>

#include <algorithm>

#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Thread.h"

namespace kyl::Multithread::ThreadAlgo::Core {
namespace {

constexpr std::uint32_t MostParts = 16;  // bounds the memory that the parts of a loop take

// Long parts have equal whole lengths, and the last one takes the rest; short ones spread it.
std::size_t PartStart(std::size_t count, std::uint32_t parts, std::uint32_t part) {
    if (part == parts) return count;
    const std::size_t length = count / parts;
    return length > 1000 ? part * length : std::size_t(part * (double(count) / parts));
}

// Says which elements a slot works on next.
class Distribution {
public:
    Distribution(std::size_t count, std::size_t batch, std::uint32_t slots)
        : m_Batch(std::max<std::size_t>(batch, 1)), m_Left(slots) {
        for (std::uint32_t i = 0; i < slots; ++i)
            m_Left[i] = {PartStart(count, slots, i), PartStart(count, slots, i + 1)};
    }

    struct Range {
        std::size_t first = 0, last = 0;
        std::size_t Size() const { return last - first; }
    };

    // Empty when nothing is left for any slot.
    Range Take(std::uint32_t slot) {
        const std::lock_guard lock(m_Mutex);
        Range& own = m_Left[slot];
        if (own.Size() == 0) own = TakeOver();
        const Range next{own.first, own.first + std::min(m_Batch, own.Size())};
        own.first = next.last;
        return next;
    }

private:
    // About half of the longest rest, in whole batches, from its end.
    Range TakeOver() {
        Range& longest = *std::max_element(m_Left.begin(), m_Left.end(),
                                           [](const Range& a, const Range& b) { return a.Size() < b.Size(); });
        const std::size_t left = longest.Size();
        const std::size_t half = (m_Batch + left) / (2 * m_Batch) * m_Batch;
        const std::size_t taken = std::min(left, std::max(half, m_Batch / 2));
        longest.last -= taken;
        return {longest.last, longest.last + taken};
    }

    std::mutex m_Mutex;
    std::size_t m_Batch;
    std::vector<Range> m_Left;
};

}  // namespace

std::uint32_t CountParts(std::size_t count, std::uint32_t maximum) {
    if (count == 0 || maximum == 0) throw Exception::NullptrException();
    return std::uint32_t(std::min<std::size_t>({MostParts, TBBHelper::GetThreadCount(), maximum, count}));
}

void ForEachPart(std::size_t count, std::uint32_t parts, const PartBody& body, General::Thermometer* thermometer) {
    const auto run = [&](std::size_t first, std::size_t last) {
        for (std::uint32_t part = std::uint32_t(first); part < last; ++part) {
            const std::size_t from = PartStart(count, parts, part), to = PartStart(count, parts, part + 1);
            if (thermometer && parts > 1) {
                General::Thermometer progress(1.0 / parts, thermometer);
                body(from, to, {part}, &progress);
            } else {
                body(from, to, {part}, thermometer);
            }
        }
        return false;
    };
    TBBHelper::Core::ForEachChunk(parts, 1, run, nullptr);
}

void ForEachBatch(std::size_t count, std::size_t batch, std::uint32_t slots, const BatchBody& body,
                  General::Thermometer* thermometer) {
    Distribution distribution(count, batch, slots);
    General::ThermProgress progress(thermometer, double(count));
    const auto run = [&](std::size_t first, std::size_t last) {
        for (std::uint32_t slot = std::uint32_t(first); slot < last; ++slot) {
            progress.Progress(0.0, ProgressMode::Increment);  // throws when a stop is requested
            while (!TBBHelper::Core::IsCancelled()) {
                const Distribution::Range next = distribution.Take(slot);
                if (next.Size() == 0) break;
                body(next.first, next.last, {slot});
                progress.Progress(double(next.Size()), ProgressMode::Increment);
            }
        }
        return false;
    };
    TBBHelper::Core::ForEachChunk(slots, 1, run, nullptr);
}

void RunTasks(std::size_t count, const std::function<void(const MoreCalls&)>& task) {
    TBBHelper::ReserveWorkers();
    FailuresInLoop failures;
    tbb::task_group group;
    const MoreCalls callMore = [&](std::size_t calls) {
        const auto run = [&] {
            const FailuresInLoop::Call call(failures);
            task(callMore);
        };
        for (; calls > 0; --calls) group.run(run);
    };
    group.run_and_wait([&] { callMore(count); });
    TBBHelper::Core::ThrowIfCancelled();
}

std::uint32_t CountStackSlots() { return TBBHelper::GetMaxThreadCount(); }

bool IsWalkStopped() { return TBBHelper::Core::IsCancelled(); }

void ThrowNoFreeSlot() { throw Exception::InvalidArgumentsException(); }

}  // namespace kyl::Multithread::ThreadAlgo::Core
