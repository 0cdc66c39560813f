// Parallel loops. Every heavy loop of the library runs through these or through ThreadAlgo.h:
//
//     TBBHelper::ParallelForEach(Indices(triangles), [&](std::size_t t) { areas[t] = triangles[t].Area(); }, progress);
//
// The calling thread works too, and comes back when the loop is over. What all loops share:
// - A range is halved while it is larger than its grain. 1024 suits elements of some nanoseconds; take 1 for elements
//   that are long work by themselves.
// - The body runs on several threads at once. Let each element write its own slot, and the result won't depend on them.
// - A Thermometer, which may be null, learns of each finished chunk. When a stop is requested there, no further chunk
//   starts, and the loop throws Exception::E_Escape. To be heard soon, it gets long chunks in parts of a grain or more.
// - An exception of the body stops the loop in the same way, and comes out of it on the calling thread.
// - A loop inside the body of another one that is being stopped throws Exception::E_TbbTasksCancelled.
// - While it waits, a thread may start another chunk of an outer loop. So a loop under a lock, or one that uses what is
//   stored for the thread, belongs into InvokeInIsolatedTBBContext.
//
// A loop costs about a microsecond to start, unless all its elements fit into one chunk: that runs as a plain call.
#pragma once

#include <compare>
#include <cstddef>
#include <functional>
#include <iterator>
#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>
#include <utility>

#include "kyl/Fwd.h"

namespace kyl::Multithread {
namespace TBBHelper {

constexpr std::size_t DefaultGrain = 1024;

// An integer that walks like an iterator.
template <class Integer>
class IntegralIteratorAdaptor {
public:
    using iterator_category = std::random_access_iterator_tag;
    using value_type = Integer;
    using difference_type = std::ptrdiff_t;
    using pointer = const Integer*;
    using reference = Integer;

    IntegralIteratorAdaptor() = default;
    IntegralIteratorAdaptor(Integer value) : m_Value(value) {}

    Integer operator*() const { return m_Value; }
    Integer operator[](difference_type n) const { return *(*this + n); }
    IntegralIteratorAdaptor& operator++() { return ++m_Value, *this; }
    IntegralIteratorAdaptor& operator--() { return --m_Value, *this; }
    IntegralIteratorAdaptor operator++(int) { return m_Value++; }
    IntegralIteratorAdaptor operator--(int) { return m_Value--; }
    IntegralIteratorAdaptor& operator+=(difference_type n) { return m_Value = Integer(m_Value + n), *this; }
    IntegralIteratorAdaptor& operator-=(difference_type n) { return m_Value = Integer(m_Value - n), *this; }
    friend IntegralIteratorAdaptor operator+(IntegralIteratorAdaptor a, difference_type n) { return a += n; }
    friend IntegralIteratorAdaptor operator+(difference_type n, IntegralIteratorAdaptor a) { return a += n; }
    friend IntegralIteratorAdaptor operator-(IntegralIteratorAdaptor a, difference_type n) { return a -= n; }
    friend difference_type operator-(IntegralIteratorAdaptor a, IntegralIteratorAdaptor b) {
        return difference_type(a.m_Value) - difference_type(b.m_Value);
    }
    friend auto operator<=>(const IntegralIteratorAdaptor&, const IntegralIteratorAdaptor&) = default;

private:
    Integer m_Value = 0;
};

// What a loop runs over, and the chunks that its body gets: the elements from begin up to, not including, end.
template <class Iterator>
class BlockedRange {
public:
    BlockedRange(Iterator begin, Iterator end, std::size_t grain = DefaultGrain)
        : m_Begin(begin), m_End(end), m_Grain(grain) {}

    Iterator begin() const { return m_Begin; }
    Iterator end() const { return m_End; }
    std::size_t size() const { return empty() ? 0 : std::size_t(m_End - m_Begin); }
    bool empty() const { return !(m_Begin < m_End); }
    std::size_t grainsize() const { return m_Grain; }

private:
    Iterator m_Begin, m_End;
    std::size_t m_Grain;
};

// The elements of a whole table.
template <class Table>
auto MakeBlockedRange(Table& table, std::size_t grain = DefaultGrain) {
    return BlockedRange(table.begin(), table.end(), grain);
}

}  // namespace TBBHelper

// The indices from first up to, not including, last.
template <class Integer>
auto Indices(std::type_identity_t<Integer> first, Integer last, std::size_t grain = TBBHelper::DefaultGrain) {
    using Iterator = TBBHelper::IntegralIteratorAdaptor<Integer>;
    return TBBHelper::BlockedRange<Iterator>(Iterator(first), Iterator(last), grain);
}

// The indices of a table.
template <class Table>
requires requires(const Table& table) { table.size(); }
auto Indices(const Table& table) { return Indices<std::size_t>(0, table.size()); }

namespace TBBHelper {

// The loops themselves are compiled once, and know chunks by the positions of their elements in the range.
namespace Core {

// The body returns whether the loop shall end.
void ForEachChunk(std::size_t count, std::size_t grain, const std::function<bool(std::size_t, std::size_t)>& body,
                  General::Thermometer* thermometer);

void CallEach(std::size_t count, std::size_t grain, const std::function<void(std::size_t)>& call,
              General::Thermometer* thermometer);

// What a reduction does with its values, which it knows by pointers only.
class Reduction {
public:
    virtual void* CopyIdentity() const = 0;
    virtual void Fold(void* value, std::size_t first, std::size_t last) const = 0;
    virtual void Merge(void* left, void* right) const = 0;
    virtual void Delete(void* value) const noexcept = 0;

protected:
    ~Reduction() = default;
};

enum class Split { ByDemand, Always };
// The caller deletes the value. Null when there is nothing to reduce.
void* Reduce(std::size_t count, std::size_t grain, const Reduction& reduction, Split split,
             General::Thermometer* thermometer);

void RunIsolated(const std::function<void()>& work);

// Whether the loop in whose body the calling thread stands is being stopped.
bool IsCancelled();
void ThrowIfCancelled();

template <class Range>
Range Part(const Range& range, std::size_t first, std::size_t last) {
    return Range(range.begin() + std::ptrdiff_t(first), range.begin() + std::ptrdiff_t(last), range.grainsize());
}

template <class Range, class Value, class Body, class Join>
Value Reduce(const Range& range, const Value& identity, const Body& body, const Join& join, Split split,
             General::Thermometer* thermometer) {
    struct Typed final : Reduction {
        Typed(const Range& r, const Value& i, const Body& b, const Join& j) : range(r), identity(i), body(b), join(j) {}
        void* CopyIdentity() const override { return new Value(identity); }
        void Fold(void* value, std::size_t first, std::size_t last) const override {
            Value& v = *static_cast<Value*>(value);
            v = body(Part(range, first, last), std::move(v));
        }
        void Merge(void* left, void* right) const override {
            Value& l = *static_cast<Value*>(left);
            l = join(std::move(l), std::move(*static_cast<Value*>(right)));
        }
        void Delete(void* value) const noexcept override { delete static_cast<Value*>(value); }

        const Range& range;
        const Value& identity;
        const Body& body;
        const Join& join;
    };
    const Typed reduction(range, identity, body, join);
    const std::unique_ptr<Value> result(
        static_cast<Value*>(Reduce(range.size(), range.grainsize(), reduction, split, thermometer)));
    return result ? std::move(*result) : identity;
}

}  // namespace Core

// Calls body(chunk) for each chunk of the range.
template <class Range, class Body>
void ParallelForRange(const Range& range, const Body& body, General::Thermometer* thermometer = nullptr) {
    const auto run = [&](std::size_t first, std::size_t last) { return body(Core::Part(range, first, last)), false; };
    Core::ForEachChunk(range.size(), range.grainsize(), std::ref(run), thermometer);
}

// Calls body(element) for each element; within a chunk in order.
template <class Range, class Body>
void ParallelForEach(const Range& range, const Body& body, General::Thermometer* thermometer = nullptr) {
    const auto each = [&](const Range& chunk) {
        const auto end = chunk.end();
        for (auto i = chunk.begin(); i != end; ++i) body(*i);
    };
    ParallelForRange(range, each, thermometer);
}

// As ParallelForRange, but body(chunk) returns a std::optional. A present value ends the loop once the running chunks
// are done. Returns the last value found, or nothing.
template <class Range, class Body>
auto BreakableParallelForRange(const Range& range, const Body& body, General::Thermometer* thermometer = nullptr) {
    std::invoke_result_t<const Body&, Range> found;
    std::mutex mutex;
    const auto run = [&](std::size_t first, std::size_t last) {
        auto value = body(Core::Part(range, first, last));
        if (!value) return false;
        const std::lock_guard lock(mutex);
        found = std::move(value);
        return true;
    };
    Core::ForEachChunk(range.size(), range.grainsize(), std::ref(run), thermometer);
    return found;
}

// Folds the range into one value: value = body(chunk, value) starts from the identity, and join(left, right) brings
// neighbouring values together. The chunks differ from run to run: for joins that are exact whatever the split.
template <class Range, class Value, class Body, class Join>
Value ParallelReduce(const Range& range, const Value& identity, const Body& body, const Join& join,
                     General::Thermometer* thermometer = nullptr) {
    return Core::Reduce(range, identity, body, join, Core::Split::ByDemand, thermometer);
}

// The same, but chunks and joins depend on the range and its grain alone, and so does every bit of the result.
template <class Range, class Value, class Body, class Join>
Value ParallelDeterministicReduce(const Range& range, const Value& identity, const Body& body, const Join& join,
                                  General::Thermometer* thermometer = nullptr) {
    return Core::Reduce(range, identity, body, join, Core::Split::Always, thermometer);
}

// The same, but body(chunk, value, thermometer) reports the progress itself.
template <class Range, class Value, class Body, class Join>
Value ParallelDeterministicReduceWithThermo(const Range& range, const Value& identity, const Body& body,
                                            const Join& join, General::Thermometer* thermometer) {
    const auto report = [&](const Range& chunk, Value value) { return body(chunk, std::move(value), thermometer); };
    return Core::Reduce(range, identity, report, join, Core::Split::Always, nullptr);
}

// Calls every function of the range, also when a stop is requested.
template <class Range>
void ParallelForRangeNoEscape(const Range& range, General::Thermometer* thermometer = nullptr) {
    const auto call = [&](std::size_t i) { range.begin()[std::ptrdiff_t(i)](); };
    Core::CallEach(range.size(), range.grainsize(), std::ref(call), thermometer);
}

// Calls f on this thread and returns its result. The loops that f starts run to their end even when a loop around is
// being stopped, and while they wait this thread starts nothing else. For work under a lock, and for destructors.
template <class F>
auto InvokeInIsolatedTBBContext(const F& f) {
    if constexpr (std::is_void_v<std::invoke_result_t<const F&>>) {
        Core::RunIsolated(std::ref(f));
    } else {
        std::optional<std::invoke_result_t<const F&>> result;
        Core::RunIsolated([&] { result.emplace(f()); });
        return std::move(*result);
    }
}

}  // namespace TBBHelper
}  // namespace kyl::Multithread
