// Version and date come from cmake/KylTargets.cmake.
#include "kyl/platform/System.h"

#include <chrono>
#include <ctime>

namespace kyl {

std::array<std::uint16_t, 3> General::Utilities::GetDllVersion() { return {KYL_VERSION}; }

std::array<std::int16_t, 3> General::Utilities::GetBuildDate() { return {KYL_BUILD_DATE}; }

std::uint32_t General::Utilities::GetTickCount() {
    using namespace std::chrono;
    // The steady clock ignores changes of the system time. The cast keeps the count modulo 2^32,
    // so an unsigned difference of two ticks stays right across one wrap.
    return static_cast<std::uint32_t>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

Security::TimePoint Security::TimePoint::Now() {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    // std::tm counts years from 1900 and months from 0: 124 and 0 become 2024 and 1.
    return {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec};
}

}  // namespace kyl
