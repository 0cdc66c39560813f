// The library's own debug tools, on while the object lives: for tests of what an algorithm logs and how it traces its
// call.
//
//     const DebugToolsOn tools;
//     Density::Compute(input);
//     EXPECT_EQ(tools.Trail(), "kyl::Algo::Analysis::Density::Compute ( iParam.Radius=0.5 )\n");
#pragma once

#include <string>

#include "kyl/testing/TempFolder.h"

namespace kyl::Testing {

class DebugToolsOn {
public:
    DebugToolsOn();  // at the highest levels
    ~DebugToolsOn();
    DebugToolsOn(const DebugToolsOn&) = delete;
    DebugToolsOn& operator=(const DebugToolsOn&) = delete;

    const TempFolder& Folder() const { return m_Folder; }  // of all outputs
    // One line for each message, without time, thread, level and the log's header.
    std::string Log() const;
    std::string Trail() const;

    // Lets the process have these tools; once, before anything asks for them.
    static void Prepare();

private:
    const TempFolder m_Folder;
};

// The lines of a log without time and thread: "[level] message".
std::string LevelsAndMessages(const std::string& log);

}  // namespace kyl::Testing
