/*
 * Checks that a type has one manager even when threads race for it, that working tools show only
 * in an enabled manager, that a redirected output folder comes back, and that the geometric tests
 * behind the break points are right. The race uses the process-wide registry, where the manager of
 * type 7 stays afterwards. The other tests build managers of their own, so that their switches and
 * options don't reach the shared ones.
 */
#include "kyl/foundation/DebugToolsManager.h"

#include <gtest/gtest.h>

#include <cmath>
#include <latch>
#include <set>
#include <thread>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/Tracker.h"
#include "kyl/math/Tolerances.h"

namespace kyl::DebugTool {
namespace {

using enum ConfigOptionsBase;

TEST(DebugToolsManager, OneForEachType) {
    std::set<DebugToolsManager*> found;
    std::mutex mutex;
    // Lets the threads go together, so that their first look-ups can collide. The count must equal
    // the number of threads: with fewer threads they would wait forever.
    std::latch start(8);
    {
        // The threads join when the vector leaves this block, so found is complete and read
        // without the mutex below.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 8; ++t)
            threads.emplace_back([&] {
                start.arrive_and_wait();
                DebugToolsManager* manager = &DebugToolsManager::GetInstance(7);
                std::lock_guard lock(mutex);
                found.insert(manager);
            });
    }
    EXPECT_EQ(found.size(), 1u);
    EXPECT_NE(*found.begin(), &DebugToolsManager::GetInstance());
}

TEST(DebugToolsManager, ShowsWorkingToolsOnlyWhenEnabled) {
    for (const bool enabled : {false, true}) {
        SCOPED_TRACE(enabled);
        DebugToolsManager manager("Fusion", enabled);
        EXPECT_EQ(dynamic_cast<Configuration*>(&manager.Config()) != nullptr, enabled);
        // Tells by the dynamic type which form of log, tracker and dump is in force.
        const auto working = [&] {
            return std::vector<bool>{dynamic_cast<Logger*>(&manager.Log()) != nullptr,
                                     dynamic_cast<TrackerFull*>(&manager.Tracker()) != nullptr,
                                     dynamic_cast<DumpFull*>(&manager.Dump()) != nullptr};
        };
        // Even an enabled manager starts with the tools that do nothing.
        EXPECT_EQ(working(), std::vector<bool>(3, false));
        manager.ActivateLog(true);
        manager.ActivateTracker(true);
        manager.ActivateDump(true);
        EXPECT_EQ(working(), std::vector<bool>(3, enabled));
        // Being in force is not being activated: the calls above exchange the objects, while the
        // options still say off. Activate then sets the options.
        EXPECT_FALSE(manager.Log().IsActivated() || manager.Tracker().IsActivated() || manager.Dump().IsActivated());
        manager.Log().Activate();
        manager.Tracker().Activate();
        manager.Dump().Activate();
        EXPECT_EQ(manager.Log().IsActivated(), enabled);
        EXPECT_EQ(manager.Tracker().IsActivated(), enabled);
        EXPECT_EQ(manager.Dump().IsActivated(), enabled);
        // Turning the options off takes the working tools out of force again, without any call to
        // DeactivateLog and the like.
        manager.Config().Set({{Dump_Activate, false}, {Log_Activate, false}, {Tracker_Activate, false}});
        EXPECT_EQ(working(), std::vector<bool>(3, false));
    }
}

TEST(DebugToolsManager, OtherFolderForAScope) {
    DebugToolsManager manager("Fusion", true), off("Off", false);
    manager.Config().Set({{Folder_OutputBaseDirectory, IO::FilePath("/a")}, {Folder_CreateSpecificSubfolder, false}});
    {
        // Both results need names: an unnamed one would die at the semicolon and restore the
        // folder before the check.
        const auto redirected = manager.SetTemporaryFolderToDump("/b");
        // The disabled manager has no full configuration in force, so this must pass without
        // setting anything.
        const auto nothing = off.SetTemporaryFolderToDump("/b");
        EXPECT_EQ(manager.Config().OutputDir(), "/b");
    }
    EXPECT_EQ(manager.Config().OutputDir(), "/a");
}

TEST(DebugToolsManager, TestsOfBreakPoints) {
    const DebugToolsManager manager("Fusion", false);
    const double accuracy = std::sqrt(Math::Utility::s_AbsoluteAccuracySquare);
    const GPointDouble a(0, 0, 0), b(1, 0, 0), c(0, 1, 0), other(1, 1, 1);
    // The distances lie just beside the bound, not on it, where the rounding of the root could tip
    // the result either way.
    EXPECT_TRUE(manager.IsAtPosition(a, 0, accuracy * 0.999, 0));
    EXPECT_FALSE(manager.IsAtPosition(a, 0, accuracy * 1.001, 0));

    MeshVertex corners[] = {MeshVertex(a), MeshVertex(b), MeshVertex(c)};
    Triangle t;
    for (int i = 0; i < 3; ++i) t.Vertex[i] = &corners[i];
    t.TableIndex = corners[1].TableIndex = 5;
    EXPECT_TRUE(manager.IsAtTriangleIndex(t, 5) && manager.IsAtVertexIndex(corners[1], 5));
    EXPECT_FALSE(manager.IsAtTriangleIndex(t, 4) || manager.IsAtVertexIndex(corners[0], 5));
    EXPECT_TRUE(manager.IsAtVertex(corners[1], 1, 0, 0));

    // The same corners, in order, rotated and with the opposite orientation.
    EXPECT_TRUE(manager.IsAtTriangle(t, a, b, c) && manager.IsAtTriangle(t, c, a, b) &&
                manager.IsAtTriangle(t, b, a, c));
    // A point given twice can't stand for two corners, and two matching corners out of three
    // aren't enough.
    EXPECT_FALSE(manager.IsAtTriangle(t, a, a, b) || manager.IsAtTriangle(t, a, b, other));
    EXPECT_TRUE(manager.IsAtTriangleEdge(t, a, c) && manager.IsAtTriangleEdge(t, c, b));
    EXPECT_FALSE(manager.IsAtTriangleEdge(t, a, a) || manager.IsAtTriangleEdge(t, other, a));
}

}  // namespace
}  // namespace kyl::DebugTool
