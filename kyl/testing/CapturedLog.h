// Keeps what is written to the application log while it lives.
#pragma once

#include <string>

#include "kyl/platform/Log.h"

namespace kyl::Testing {

class CapturedLog {
public:
    CapturedLog() { Capture(true); }
    ~CapturedLog() { Capture(false); }
    CapturedLog(const CapturedLog&) = delete;
    CapturedLog& operator=(const CapturedLog&) = delete;

    bool Contains(const std::string& text) const {
        return Log::ApplicationLog().GetLogVariable().find(text) != std::string::npos;
    }

private:
    static void Capture(bool on) {
        Log::ApplicationLog().ClearLogVariable();
        Log::ApplicationLog().ToVariable(on);
    }
};

}  // namespace kyl::Testing
