/*
 * Sends one message at each level from 2 to 6 through the manager's tracker, then reads the file
 * back and compares the levels and texts, the header included.
 */
#include "kyl/foundation/Tracker.h"

#include <gtest/gtest.h>

#include <fstream>

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/testing/DebugTools.h"

namespace kyl::DebugTool {
namespace {

TEST(Tracker, NamesItsLevelsAndStartsWithAHeader) {
    const Testing::DebugToolsOn tools;
    DebugToolsManager& manager = DebugToolsManager::GetInstance();
    // Level 6 lies above Low and has no enumerator; the expected text leaves its message out.
    for (const unsigned level : {2, 3, 4, 5, 6}) manager.Tracker().Track(ETrackerVerbosity(level), "%d%%", level);
    std::ifstream stream(manager.Config().TrackerFilePath().ToUtf8());
    const std::string trail{std::istreambuf_iterator<char>(stream), {}};
    EXPECT_EQ(Testing::LevelsAndMessages(trail),
              "[Workflow] ====================\n[Workflow] Tracking for SDK\n[Workflow] ====================\n"
              "[  Algo  ] 2%\n[ Second ] 3%\n[  Util  ] 4%\n[  Low   ] 5%\n");
}

}  // namespace
}  // namespace kyl::DebugTool
