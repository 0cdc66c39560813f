// The solver's messages. They go to the log of the debug tools, as details, and cost next to nothing while that is off.
//
//     const LoggedStep step("Subdividing mesh .. ");
//     ...
//     step.Done("split {} edges, ", splits);  // Subdividing mesh .. done. (split 12 edges, took 3.0ms)
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "kyl/platform/Text.h"

namespace kyl::Algo::FieldRemesher {

// With one decimal, or with four: "523.0ms", "1.5s", "1.5m", "1.5h", "1.5d"; "inf" for what isn't finite. The last unit
// has twelve hours.
std::string format_duration(double milliseconds, bool precise = false);
std::string format_memory(std::uint64_t bytes, bool precise = false);  // "512 B", "1.5 KiB", up to "PiB"

// A stopwatch, in whole milliseconds.
class Timer {
public:
    double value() const;
    double reset();  // gives the value, and starts again

private:
    std::chrono::steady_clock::time_point m_Start = std::chrono::steady_clock::now();
};

bool IsSolverLogOn();
void WriteToSolverLog(const std::string& line);

// One line. Each "{}" takes a value.
template <class... Args>
void solverLog(std::string_view format, const Args&... args) {
    if (IsSolverLogOn()) WriteToSolverLog(General::KylStringUtils::FormatBraces(format, args...));
}

// A step's title and its time make one line, which is written when the step is done.
class LoggedStep {
public:
    explicit LoggedStep(std::string title) : m_Title(std::move(title)) {}

    void Done() const { Done(""); }
    template <class... Args>
    void Done(std::string_view counts, const Args&... args) const {
        if (!IsSolverLogOn()) return;
        WriteToSolverLog(m_Title + "done. (" + General::KylStringUtils::FormatBraces(counts, args...) + "took " +
                         Elapsed() + ")");
    }
    std::string Elapsed() const { return format_duration(m_Timer.value()); }

private:
    std::string m_Title;
    Timer m_Timer;
};

// For the counts of a step: the number and the text, or nothing for 0.
std::string CountIfAny(std::size_t count, const char* text);

}  // namespace kyl::Algo::FieldRemesher
