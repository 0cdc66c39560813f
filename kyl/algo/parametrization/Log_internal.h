// A line for the log of the debug tools.
#pragma once

#include <string_view>

#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Logger.h"

namespace kyl::Algo::Parametrization::Details {

using Log::Verbosity;

template <class... Args>
void Say(Verbosity level, std::string_view format, const Args&... args) {
    DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(level, format, args...);
}

}  // namespace kyl::Algo::Parametrization::Details
