// The sorts of the solver's large arrays. It includes oneTBB: for sources only.
#pragma once

#include <oneapi/tbb/parallel_invoke.h>
#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <memory>
#include <new>
#include <vector>

namespace kyl::Algo::FieldRemesher {
namespace pss {

namespace internal {

// Elements: to split so few isn't worth a task.
constexpr std::ptrdiff_t LongestSerialSort = 500, LongestSerialMerge = 2000;
constexpr std::ptrdiff_t BetweenPauses = 100'000;  // elements: a few milliseconds

// Of equal records, those of the first run come first.
template <class Iterator, class Output, class Compare>
void merge(Iterator first1, Iterator last1, Iterator first2, Iterator last2, Output out, const Compare& compare) {
    const auto count1 = last1 - first1, count2 = last2 - first2;
    if (count1 + count2 <= LongestSerialMerge) {
        std::merge(first1, last1, first2, last2, out, compare);
        return;
    }
    // The middle of the longer run tells where to part the other one.
    Iterator middle1 = first1 + count1 / 2, middle2 = first2 + count2 / 2;
    if (count1 >= count2) {
        middle2 = std::lower_bound(first2, last2, *middle1, compare);
    } else {
        middle1 = std::upper_bound(first1, last1, *middle2, compare);
    }
    const Output middle = out + (middle1 - first1) + (middle2 - first2);
    tbb::parallel_invoke([&] { merge(first1, middle1, first2, middle2, out, compare); },
                         [&] { merge(middle1, last1, middle2, last2, middle, compare); });
}

enum class Target { InPlace, Scratch };

// Both halves are sorted into the other one of the two places, and from there merged into the target.
template <class Iterator, class Record, class Compare>
void stable_sort(Iterator first, Iterator last, Record* scratch, Target target, const Compare& compare,
                 const std::function<void()>& pause) {
    const auto count = last - first, half = count / 2;
    const bool isInPlace = target == Target::InPlace;
    if (count <= LongestSerialSort) {
        std::stable_sort(first, last, compare);
        if (!isInPlace) std::copy(first, last, scratch);
        return;
    }
    const Target halves = isInPlace ? Target::Scratch : Target::InPlace;
    tbb::parallel_invoke([&] { stable_sort(first, first + half, scratch, halves, compare, pause); },
                         [&] { stable_sort(first + half, last, scratch + half, halves, compare, pause); });
    if (count > BetweenPauses) pause();
    if (isInPlace) {
        merge(scratch, scratch + half, scratch + half, scratch + count, first, compare);
    } else {
        merge(first, first + half, first + half, last, scratch, compare);
    }
}

}  // namespace internal

// A merge sort. Equal records keep their order, so the result doesn't depend on the threads. It takes as much memory
// again as the records; without that, it sorts on one thread.
template <class Iterator, class Compare>
void parallel_stable_sort(Iterator first, Iterator last, Compare compare, const std::function<void()>& pause) {
    using Record = std::iter_value_t<Iterator>;
    const std::unique_ptr<Record[]> scratch(new (std::nothrow) Record[std::size_t(last - first)]);
    if (scratch) {
        internal::stable_sort(first, last, scratch.get(), internal::Target::InPlace, compare, pause);
    } else {
        std::stable_sort(first, last, compare);
    }
}

}  // namespace pss

// The order of equal records is free unless it is deterministic. Then "pause" is called meanwhile, and may throw.
template <class Record, class Compare>
void sort_records(
    std::vector<Record>& records, Compare compare, bool deterministic, const std::function<void()>& pause = [] {}) {
    if (deterministic)
        pss::parallel_stable_sort(records.begin(), records.end(), compare, pause);
    else
        tbb::parallel_sort(records.begin(), records.end(), compare);
}

}  // namespace kyl::Algo::FieldRemesher
