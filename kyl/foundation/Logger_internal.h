// The log of the library's algorithms.
#pragma once

#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::Algo {

// The one that is in force.
inline DebugTool::LoggerEmpty& Logger() { return DebugTool::DebugToolsManager::GetInstance().Log(); }

}  // namespace kyl::Algo
