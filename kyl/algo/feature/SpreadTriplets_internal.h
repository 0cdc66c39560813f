// The triplets i < j < k of sorted angles in which each two are a least gap apart. The gap is their difference, less pi
// when that exceeds pi. They are counted, and found by their rank in lexicographic order, without ever being listed.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace kyl::Algo::FeatureToolbox {

class SpreadTriplets {
public:
    using Triplet = std::array<std::uint64_t, 3>;
    static constexpr std::uint64_t MostAngles = 4'000'000;  // whose triplets 64 bits can count

    SpreadTriplets(std::span<const double> sortedAngles, double leastGap);  // in n log n

    std::uint64_t size() const { return m_Before.back(); }
    Triplet operator[](std::uint64_t rank) const;  // in log² n

private:
    struct Run {
        std::uint64_t First, End;
    };
    // An index for each angle, which never falls from one to the next.
    struct Bounds {
        std::vector<std::uint64_t> Values, Sums{0};  // Sums[j] is that of the values before j

        void Add(std::uint64_t value) { Values.push_back(value), Sums.push_back(Sums.back() + value); }
        std::uint64_t SumClamped(const Run& angles, const Run& limits) const;
    };

    std::array<Run, 2> PartnersOf(std::uint64_t i) const;
    std::uint64_t CountWith(std::uint64_t i, std::uint64_t endOfSecond) const;

    Bounds m_NearFirst, m_NearEnd, m_FarFirst;
    std::vector<std::uint64_t> m_Before{0};  // for each i, the triplets that begin with a lower one; then all
};

}  // namespace kyl::Algo::FeatureToolbox
