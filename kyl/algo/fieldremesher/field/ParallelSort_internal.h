// The sorts of the solver's large arrays. It includes oneTBB: for sources only.
#pragma once

#include <oneapi/tbb/parallel_sort.h>

#include <cstdint>
#include <iterator>
#include <utility>
#include <vector>

namespace kyl::Algo::FieldRemesher {
namespace pss {

// Equal records keep their order, so the result doesn't depend on the threads. For fewer than 2^32 records.
template <class Iterator, class Compare>
void parallel_stable_sort(Iterator first, Iterator last, Compare compare) {
    using Numbered = std::pair<std::iter_value_t<Iterator>, std::uint32_t>;
    std::vector<Numbered> records;
    records.reserve(std::size_t(last - first));
    for (Iterator i = first; i != last; ++i) records.emplace_back(*i, std::uint32_t(records.size()));
    tbb::parallel_sort(records.begin(), records.end(), [&](const Numbered& a, const Numbered& b) {
        return compare(a.first, b.first) || (!compare(b.first, a.first) && a.second < b.second);
    });
    for (const Numbered& record : records) *first++ = record.first;
}

}  // namespace pss

// The order of equal records is free unless it is deterministic.
template <class Record, class Compare>
void sort_records(std::vector<Record>& records, Compare compare, bool deterministic) {
    if (deterministic)
        pss::parallel_stable_sort(records.begin(), records.end(), compare);
    else
        tbb::parallel_sort(records.begin(), records.end(), compare);
}

}  // namespace kyl::Algo::FieldRemesher
