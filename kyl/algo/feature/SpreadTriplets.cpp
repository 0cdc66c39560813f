// The later angles that may go with angle i, its partners, form two runs: a near one, up to half a turn on, and a far
// one, up to the last angle. The triplets that begin with i and j are as many as the partners that the two share, and
// two runs share as much as is left of one when its ends are clamped to the other. These ends rise with j, so their
// clamped sum over a whole run of j takes two binary searches and a prefix sum.
#include "kyl/algo/feature/SpreadTriplets_internal.h"

#include <algorithm>
#include <cassert>
#include <numbers>

namespace kyl::Algo::FeatureToolbox {

SpreadTriplets::SpreadTriplets(std::span<const double> sortedAngles, double leastGap) {
    constexpr double Pi = std::numbers::pi;
    const std::uint64_t n = sortedAngles.size();
    assert(n <= MostAngles);
    for (std::uint64_t i = 0; i < n; ++i) {
        const auto firstWhere = [&](const auto& holds) {  // of the differences to the later angles
            const auto fails = [&](double angle) { return !holds(angle - sortedAngles[i]); };
            return std::uint64_t(std::ranges::partition_point(sortedAngles.subspan(i + 1), fails) -
                                 sortedAngles.begin());
        };
        m_NearFirst.Add(firstWhere([&](double d) { return d >= leastGap || d > Pi; }));
        m_NearEnd.Add(firstWhere([&](double d) { return d > Pi; }));
        m_FarFirst.Add(firstWhere([&](double d) { return d > Pi && d - Pi >= leastGap; }));
    }
    for (std::uint64_t i = 0; i < n; ++i) m_Before.push_back(m_Before.back() + CountWith(i, n));
}

std::uint64_t SpreadTriplets::Bounds::SumClamped(const Run& angles, const Run& limits) const {
    const auto firstFrom = [&](std::uint64_t limit) {
        return std::uint64_t(std::lower_bound(Values.data() + angles.First, Values.data() + angles.End, limit) -
                             Values.data());
    };
    const std::uint64_t within = firstFrom(limits.First), above = firstFrom(limits.End);
    return (within - angles.First) * limits.First + (Sums[above] - Sums[within]) + (angles.End - above) * limits.End;
}

std::array<SpreadTriplets::Run, 2> SpreadTriplets::PartnersOf(std::uint64_t i) const {
    return {Run{m_NearFirst.Values[i], m_NearEnd.Values[i]}, Run{m_FarFirst.Values[i], m_FarFirst.Values.size()}};
}

// The triplets that begin with i, and whose second angle comes before the given one.
std::uint64_t SpreadTriplets::CountWith(std::uint64_t i, std::uint64_t endOfSecond) const {
    std::uint64_t count = 0;
    for (Run seconds : PartnersOf(i)) {
        seconds.End = std::min(seconds.End, endOfSecond);
        if (seconds.First >= seconds.End) continue;
        for (const Run& thirds : PartnersOf(i)) {
            count += m_NearEnd.SumClamped(seconds, thirds) - m_NearFirst.SumClamped(seconds, thirds);
            count += (seconds.End - seconds.First) * thirds.End - m_FarFirst.SumClamped(seconds, thirds);
        }
    }
    return count;
}

SpreadTriplets::Triplet SpreadTriplets::operator[](std::uint64_t rank) const {
    assert(rank < size());
    const auto i = std::uint64_t(std::ranges::upper_bound(m_Before, rank) - m_Before.begin()) - 1;
    rank -= m_Before[i];

    std::uint64_t j = i;  // the last one with no more than "rank" triplets before it
    for (std::uint64_t tooFar = m_FarFirst.Values.size(); tooFar - j > 1;) {
        const std::uint64_t middle = (j + tooFar) / 2;
        (CountWith(i, middle) <= rank ? j : tooFar) = middle;
    }
    rank -= CountWith(i, j);

    for (const Run& a : PartnersOf(i)) {
        for (const Run& b : PartnersOf(j)) {
            const std::uint64_t first = std::max(a.First, b.First), end = std::max(first, std::min(a.End, b.End));
            if (rank < end - first) return {i, j, first + rank};
            rank -= end - first;
        }
    }
    assert(!"the counts agree with the runs");
    return {};
}

}  // namespace kyl::Algo::FeatureToolbox
