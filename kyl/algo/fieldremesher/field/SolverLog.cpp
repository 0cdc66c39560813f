/*
 * Turns times and sizes into short texts by dividing until the value fits its unit, and hands
 * finished lines to the debug tools' log. Writing doesn't ask whether the log is on; the callers
 * in the header do so first, which also spares them the formatting.
 */
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"

#include <cmath>
#include <iterator>

#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Logger.h"

namespace kyl::Algo::FieldRemesher {

using General::KylStringUtils::FormatBraces;

namespace {

std::string WithDecimals(double value, bool precise) { return FormatBraces(precise ? "{:.4f}" : "{:.1f}", value); }

}  // namespace

std::string format_duration(double milliseconds, bool precise) {
    if (!std::isfinite(milliseconds)) return "inf";
    // Each factor is relative to the unit before it: 90000 ms are 90 s, and then 1.5 m.
    constexpr std::pair<double, const char*> LargerUnits[] = {{1000.0, "s"}, {60.0, "m"}, {60.0, "h"}, {12.0, "d"}};
    double value = milliseconds;
    const char* unit = "ms";
    for (const auto& [factor, name] : LargerUnits) {
        // A value equal to the factor keeps the smaller unit, as do negative ones.
        if (value <= factor) break;
        value /= factor;
        unit = name;
    }
    return WithDecimals(value, precise) + unit;
}

std::string format_memory(std::uint64_t bytes, bool precise) {
    constexpr const char* Units[] = {"B", "KiB", "MiB", "GiB", "TiB", "PiB"};
    double value = double(bytes);
    std::size_t unit = 0;
    for (; value > 1024.0 && unit + 1 < std::size(Units); ++unit) value /= 1024.0;
    // Plain bytes are written from the integer, without decimals.
    return (unit == 0 ? std::to_string(bytes) : WithDecimals(value, precise)) + " " + Units[unit];
}

double Timer::value() const {
    using namespace std::chrono;
    return double(duration_cast<milliseconds>(steady_clock::now() - m_Start).count());
}

double Timer::reset() {
    // Must be read before the assignment below sets a new start.
    const double elapsed = value();
    *this = Timer();
    return elapsed;
}

bool IsSolverLogOn() { return DebugTool::DebugToolsManager::GetInstance().Log().IsActivated(); }

void WriteToSolverLog(const std::string& line) {
    DebugTool::DebugToolsManager::GetInstance().Log().Log(Log::Verbosity::Detail, line.c_str());
}

std::string CountIfAny(std::size_t count, const char* text) { return count ? std::to_string(count) + text : ""; }

}  // namespace kyl::Algo::FieldRemesher
