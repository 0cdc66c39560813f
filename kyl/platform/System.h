// The program's version and build date, and the time.
#pragma once

#include <array>
#include <cstdint>

namespace kyl {

namespace General::Utilities {

std::array<std::uint16_t, 3> GetDllVersion();  // of this library: major, minor, patch
std::array<std::int16_t, 3> GetBuildDate();    // day, month, year, as the build was configured
std::uint32_t GetTickCount();                  // milliseconds since some moment; starts again after 49 days

}  // namespace General::Utilities

namespace Security {

struct TimePoint {
    int year, month, day, hour, minute, second;  // the year in full, months and days from 1

    static TimePoint Now();  // local time
};

}  // namespace Security
}  // namespace kyl
