/*
 * Checks the folder, the arguments and the debugger stop on the running test program itself; for
 * the last, it forks a child and acts as its debugger.
 */
#include "kyl/platform/Process.h"

#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

namespace kyl {
namespace {

TEST(Process, SourcePathIsTheFolderOfTheProgram) {
    EXPECT_TRUE(std::filesystem::exists(GetSourcePathAsString() + "platform_test"));
}

TEST(Process, ArgumentsHaveValues) {
    // "--Name2" stands before "--Name" to catch a match by prefix alone, and "--program" is first,
    // where the search doesn't look.
    SetCmdLineArgs({"--program", "--Name2", "x", "--Name", "a b", "--Other=c=d", "--Empty=", "--Last"});
    EXPECT_EQ(GetCmdLineArgValue("--Name"), "a b");
    EXPECT_EQ(GetCmdLineArgValue("--Other"), "c=d");
    EXPECT_EQ(GetCmdLineArgValue("--Empty"), "");
    EXPECT_EQ(GetCmdLineArgValue("--Last"), std::nullopt);
    EXPECT_EQ(GetCmdLineArgValue("--program"), std::nullopt);
}

TEST(Process, BreaksOnlyIntoAnAttachedDebugger) {
    const pid_t child = fork();
    if (child == 0) {
        // Nobody traces the child yet: a signal here would end it, and the parent would see no
        // stop.
        BreakIntoDebugger();
        if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) _exit(1);
        // The parent is the tracer now, so the signal stops the child and waitpid reports it.
        BreakIntoDebugger();
        _exit(0);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    if (WIFEXITED(status) && WEXITSTATUS(status) == 1) GTEST_SKIP() << "tracing is forbidden here";
    ASSERT_TRUE(WIFSTOPPED(status));
    EXPECT_EQ(WSTOPSIG(status), SIGTRAP);
    ptrace(PTRACE_KILL, child, nullptr, nullptr);
    waitpid(child, &status, 0);
}

}  // namespace
}  // namespace kyl
