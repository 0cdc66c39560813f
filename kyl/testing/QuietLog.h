// Keeps the application log silent while it lives: for tests that provoke thousands of errors.
#pragma once

#include "kyl/platform/Log.h"

namespace kyl::Testing {

class QuietLog {
public:
    QuietLog() { Log::ApplicationLog().SetVerbosityLevel(Log::Verbosity::Nothing); }
    ~QuietLog() { Log::ApplicationLog().SetVerbosityLevel(m_Before); }
    QuietLog(const QuietLog&) = delete;
    QuietLog& operator=(const QuietLog&) = delete;

private:
    Log::Verbosity m_Before = Log::ApplicationLog().GetVerbosityLevel();
};

}  // namespace kyl::Testing
