// Records in which applications pass on what a scanner delivers. Their fields mean nothing to the library.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Scanner {

struct KylScannerData {
    using GPointDouble = Math::Algebra::GPointDouble;
    static constexpr short OwnsPoints = 1;  // a bit of OwnerFlags: all four pointers come from Malloc, and are freed

    KylScannerData() = default;
    explicit KylScannerData(short ownerFlags) : OwnerFlags(ownerFlags) {}
    KylScannerData(const KylScannerData& other);  // owns copies of the points; the three words are 0
    KylScannerData& operator=(const KylScannerData&) = delete;
    ~KylScannerData();

    GPointDouble* FirstPoint = nullptr;  // a single one, or null
    GPointDouble* SecondPoint = nullptr;
    GPointDouble* Points = nullptr;
    std::int32_t PointCount = 0;
    std::uint64_t FirstWord = 0;
    std::uint64_t SecondWord = 0;
    GPointDouble* SecondPoints = nullptr;
    std::int32_t SecondPointCount = 0;
    short OwnerFlags = 0;
    short Spare = 0;
    std::uint64_t ThirdWord = 0;
};

struct KylScannerPoint {
    std::uint64_t LeadingWords[3] = {};
    std::uint32_t ShortWord = 0;
    std::uint64_t TrailingWords[2] = {};
};

}  // namespace kyl::Scanner
