// Parallel loops over few, long parts: one for each thread, at most 16, so that a part may own costly memory.
// For everything else see TBBHelper.h, which also says what holds for exceptions, stops and inner loops.
//
// "first" and "last" are indices or random-access iterators.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "kyl/platform/Progress.h"

namespace kyl::Multithread::ThreadAlgo {

constexpr std::uint32_t AnyNumber = std::numeric_limits<std::uint32_t>::max();

// The number of the part or slot that a body works for, from 0. Two bodies at work never have the same.
struct ThreadIdxContext {
    std::uint32_t Index = 0;
    operator std::uint32_t() const { return Index; }
};

// Stands for the value, and for its join, in a reduction that has none: the body is then called without a value.
struct NoReductionValueType {
    NoReductionValueType operator()(NoReductionValueType, NoReductionValueType) const { return {}; }
};
inline constexpr NoReductionValueType NoReductionValue;

namespace Core {

// At least 1 and at most 16, the threads there are, count, and maximum. Throws NullptrException when that is 0.
std::uint32_t CountParts(std::size_t count, std::uint32_t maximum);

using PartBody = std::function<void(std::size_t first, std::size_t last, ThreadIdxContext part, General::Thermometer*)>;
void ForEachPart(std::size_t count, std::uint32_t parts, const PartBody& body, General::Thermometer* thermometer);

using BatchBody = std::function<void(std::size_t first, std::size_t last, ThreadIdxContext slot)>;
void ForEachBatch(std::size_t count, std::size_t batch, std::uint32_t slots, const BatchBody& body,
                  General::Thermometer* thermometer);

// Calls the task so many times, in parallel. A running task may ask for further calls.
using MoreCalls = std::function<void(std::size_t)>;
void RunTasks(std::size_t count, const std::function<void(const MoreCalls&)>& task);

std::uint32_t CountStackSlots();
[[noreturn]] void ThrowNoFreeSlot();
bool IsWalkStopped();

template <class Iterator>
std::size_t Distance(const Iterator& first, const Iterator& last) {
    return first < last ? std::size_t(last - first) : 0;
}
template <class Iterator>
Iterator Advance(const Iterator& first, std::size_t count) {
    return Iterator(first + std::ptrdiff_t(count));
}

// Calls the body without the optional arguments that it doesn't take.
template <class Body, class... Arguments>
decltype(auto) Call(const Body& body, ThreadIdxContext part, General::Thermometer* progress, Arguments&&... arguments) {
    if constexpr (std::is_invocable_v<const Body&, Arguments..., ThreadIdxContext, General::Thermometer*>) {
        return body(std::forward<Arguments>(arguments)..., part, progress);
    } else if constexpr (std::is_invocable_v<const Body&, Arguments..., ThreadIdxContext>) {
        return body(std::forward<Arguments>(arguments)..., part);
    } else {
        return body(std::forward<Arguments>(arguments)...);
    }
}

// One value for each part or slot, apart in memory so that threads don't slow each other.
template <class Value>
class Values {
public:
    Values(std::uint32_t count, const Value& initial) : m_Values(count, Padded{initial}) {}

    template <class Iterator, class Body, class Join>
    void Fold(const Iterator& first, const Iterator& last, const Body& body, const Join& join, ThreadIdxContext slot,
              General::Thermometer* progress) {
        Value& value = m_Values[slot].value;
        if constexpr (std::is_same_v<Value, NoReductionValueType>) {
            Call(body, slot, progress, first, last);
        } else if constexpr (std::is_invocable_v<const Body&, Iterator, Iterator>) {
            value = join(std::move(value), body(first, last));
        } else {
            value = Call(body, slot, progress, first, last, std::move(value));
        }
    }

    template <class Join>
    Value JoinAll(const Join& join) {
        Value& all = m_Values[0].value;
        for (std::size_t i = 1; i < m_Values.size(); ++i) all = join(std::move(all), std::move(m_Values[i].value));
        return std::move(all);
    }

private:
    struct alignas(64) Padded {
        Value value;
    };
    std::vector<Padded> m_Values;
};

}  // namespace Core

// Cuts the range into equal parts and calls body(first, last, part, thermometer) once for each; the body may leave out
// the last arguments. Its thermometer is a share of the caller's, and null without one. Returns the number of parts.
template <class Iterator, class Body>
std::uint32_t ParallelForEach(std::type_identity_t<Iterator> first, Iterator last, const Body& body,
                              General::Thermometer* thermometer = nullptr, std::uint32_t maximumParts = AnyNumber) {
    const std::size_t count = Core::Distance<Iterator>(first, last);
    if (count == 0) return 0;
    const std::uint32_t parts = Core::CountParts(count, maximumParts);
    const auto run = [&](std::size_t from, std::size_t to, ThreadIdxContext part, General::Thermometer* progress) {
        Core::Call(body, part, progress, Core::Advance(first, from), Core::Advance(first, to));
    };
    Core::ForEachPart(count, parts, std::ref(run), thermometer);
    return parts;
}

// The same with a value for each part, which starts as a copy of "initial": value = body(first, last, value, part,
// thermometer); or body(first, last) gives a value, which is joined to it. In the end join(left, right) brings the
// parts together in their order. So the result may change with the number of threads, but not from run to run.
template <class Iterator, class Value, class Body, class Join>
Value ParallelForEachReduce(std::type_identity_t<Iterator> first, Iterator last, const Value& initial, const Body& body,
                            const Join& join, General::Thermometer* thermometer = nullptr,
                            std::uint32_t maximumParts = AnyNumber) {
    const std::size_t count = Core::Distance<Iterator>(first, last);
    if (count == 0) return initial;
    const std::uint32_t parts = Core::CountParts(count, maximumParts);
    Core::Values<Value> values(parts, initial);
    const auto run = [&](std::size_t from, std::size_t to, ThreadIdxContext part, General::Thermometer* progress) {
        values.Fold(Core::Advance(first, from), Core::Advance(first, to), body, join, part, progress);
    };
    Core::ForEachPart(count, parts, std::ref(run), thermometer);
    return values.JoinAll(join);
}

// The same for uneven work. Every slot works through its part in batches, in order, and then takes over half of what
// the slowest one has left. The body is called for each batch, without a thermometer. Which slot gets which batch
// changes from run to run: put what is gathered into an order of its own.
template <class Iterator, class Value, class Body, class Join>
Value ParallelForEachDynDistributionReduce(std::type_identity_t<Iterator> first, Iterator last, std::size_t batch,
                                           const Value& initial, const Body& body, const Join& join,
                                           General::Thermometer* thermometer = nullptr,
                                           std::uint32_t maximumSlots = AnyNumber) {
    const std::size_t count = Core::Distance<Iterator>(first, last);
    if (count == 0) return initial;
    const std::uint32_t slots = count <= batch ? 1 : Core::CountParts(count, maximumSlots);
    Core::Values<Value> values(slots, initial);
    const auto run = [&](std::size_t from, std::size_t to, ThreadIdxContext slot) {
        values.Fold(Core::Advance(first, from), Core::Advance(first, to), body, join, slot, nullptr);
    };
    Core::ForEachBatch(count, batch, slots, std::ref(run), thermometer);
    return values.JoinAll(join);
}

// What an action of ParallelForEachStack works with. One action at a time uses a slot.
template <class Item, class SlotValue>
struct alignas(64) StackSlot {
    std::vector<Item> Stack;    // push new items here; the last one comes next
    std::uint32_t Share = 0;    // so many items on top of the stack may go to other threads; 0 before each item
    std::uint32_t Counter = 0;  // the action's own
    SlotValue Value;            // made by slotValue(number of the slot)
};

inline constexpr auto NoSlotValue = [](std::uint32_t) { return NoReductionValue; };

// Processes items that bring forth further items, such as the nodes of a tree: calls action(item, slot) for each, depth
// first, until none is left. slotValue is called once for each slot in use; their numbers lie below
// GetMaxThreadCount(). Progress moves after every 2^shift items of a thread. After an exception the remaining items are
// destroyed. An action that runs parallel loops must isolate them: a thread that takes up a second item while it waits
// needs a second slot, and throws InvalidArgumentsException when none is free.
template <class Item, class MakeValue, class Action>
void ParallelForEachStack(std::vector<Item> items, const MakeValue& slotValue, const Action& action,
                          General::Thermometer* thermometer = nullptr, unsigned shift = 7) {
    if (items.empty()) return;
    struct Slot {
        Slot(const MakeValue& slotValue, std::uint32_t number, double share, General::Thermometer* parent)
            : Work{{}, 0, 0, slotValue(number)}, Gauge(share, parent) {
            Work.Stack.reserve(128);
        }
        StackSlot<Item, std::decay_t<std::invoke_result_t<const MakeValue&, std::uint32_t>>> Work;
        General::Thermometer Gauge;
    };
    std::vector<std::unique_ptr<Slot>> slots(Core::CountStackSlots());
    std::vector<std::uint32_t> freeSlots(slots.size());
    for (std::size_t i = 0; i < slots.size(); ++i) freeSlots[i] = std::uint32_t(slots.size() - 1 - i);
    std::mutex mutex;  // of items and freeSlots

    // Each call takes one item, and works until everything that came from it is processed or given away.
    const auto run = [&](const Core::MoreCalls& callMore) {
        std::unique_lock lock(mutex);
        if (freeSlots.empty()) Core::ThrowNoFreeSlot();
        const std::uint32_t number = freeSlots.back();
        freeSlots.pop_back();
        Item start = std::move(items.back());
        items.pop_back();
        lock.unlock();

        std::unique_ptr<Slot>& slot = slots[number];
        if (!slot) slot = std::make_unique<Slot>(slotValue, number, 1.0 / double(slots.size()), thermometer);
        General::ThermProgress progress(&slot->Gauge, 1.0);
        auto& work = slot->Work;
        work.Stack.push_back(std::move(start));
        for (std::size_t done = 1; !work.Stack.empty() && !Core::IsWalkStopped(); ++done) {
            Item item = std::move(work.Stack.back());
            work.Stack.pop_back();
            work.Share = 0;
            action(std::move(item), work);
            if (done % (std::size_t(1) << shift) == 0)
                progress.Progress((1.0 - slot->Gauge.GetPosition()) / 4, ProgressMode::Increment);

            if (work.Share == 0 || work.Stack.size() < 2) continue;
            const std::size_t given = std::min<std::size_t>(work.Share, work.Stack.size() - 1);
            lock.lock();
            for (std::size_t i = 0; i < given; ++i) {
                items.push_back(std::move(work.Stack.back()));
                work.Stack.pop_back();
            }
            lock.unlock();
            callMore(given);
        }

        lock.lock();
        freeSlots.push_back(number);
    };
    Core::RunTasks(items.size(), std::ref(run));
}

}  // namespace kyl::Multithread::ThreadAlgo
