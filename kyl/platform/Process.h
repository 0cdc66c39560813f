// The running program: what it was started with, and whether someone debugs it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kyl {

// The value of an argument that was given as "--Name value" or "--Name=value"; nothing when it was not given.
std::optional<std::string> GetCmdLineArgValue(std::string_view name);

// The folder of the running program, ending in "/".
std::string GetSourcePathAsString();

// Replace what the process says, for hosts that know better and for tests. Set them before other threads ask.
void SetCmdLineArgs(std::vector<std::string> args);
void SetSourcePath(std::string folder);

void BreakIntoDebugger();  // stops there; does nothing when no debugger is attached

}  // namespace kyl
