// What the examples share as programs: a line that shows progress, and an orderly end after a failure.
#pragma once

#include <exception>
#include <iostream>
#include <new>
#include <string>

#include "kyl/Fwd.h"
#include "kyl/platform/Progress.h"

namespace kyl::Examples {

// Long operations report to a Thermometer, which may be null. This one draws a line of dots.
class ProgressLine {
public:
    explicit ProgressLine(const char* title) { std::cout << title << ' ' << std::flush; }
    ~ProgressLine() {
        if (std::uncaught_exceptions() == 0) m_Gauge.ProgressUntilMaxi();
        std::cout << m_Remark << std::endl;
    }
    Thermometer* Gauge() { return &m_Gauge; }
    void Remark(const std::string& text) { m_Remark = " (" + text + ")"; }  // follows the dots

private:
    std::string m_Remark;
    Thermometer m_Gauge{"", [dots = 0](double fraction, const auto&) mutable {
                            for (; dots < 50 * fraction; ++dots) std::cout << '.' << std::flush;
                        }};
};

// For a catch block: tells what went wrong, and gives the program's status.
inline int TellFailure(const char* program, const std::exception& error) {
    const bool isMemory = dynamic_cast<const std::bad_alloc*>(&error);
    std::cerr << program << ": " << (isMemory ? "not enough memory" : error.what()) << "\n";
    return 1;
}

}  // namespace kyl::Examples
