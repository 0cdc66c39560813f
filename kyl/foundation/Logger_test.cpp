/*
 * Checks when a log opens, what it lets through and where its lines go. Each test configures a
 * manager, logs through it and compares the text kept in memory, and in one test also the file,
 * with the expected levels and messages. Two tests build managers of their own; the last uses the
 * shared instance while a DebugToolsOn is alive. Settings must precede the messages they are to
 * affect.
 */
#include "kyl/foundation/Logger.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/testing/DebugTools.h"

namespace kyl::DebugTool {
namespace {

using enum ConfigOptionsBase;
using kyl::Log::Verbosity;
using Testing::LevelsAndMessages;

std::string ReadFile(const IO::FilePath& path) {
    std::ifstream stream(path.ToUtf8());
    // The empty braces are the end-of-stream iterator. A file that can't be opened reads as an
    // empty text.
    return {std::istreambuf_iterator<char>(stream), {}};
}

// Expected once per opening, so a text that spans two openings holds it twice.
const std::string Header = "[progress] ===============\n[progress] Log for Fusion\n[progress] ===============\n";

TEST(Logger, OpensWithItsFirstMessage) {
    const Testing::TempFolder folder;
    DebugToolsManager manager("Fusion", true);
    manager.Log().Log(Verbosity::Error, "dropped: still off");
    manager.Config().Set({{Folder_OutputBaseDirectory, IO::FilePath(folder.Path())},
                          {Log_Activate, true},
                          {Log_Level, Verbosity::Progress},
                          {Log_InFile, true},
                          {Log_InVariable, true}});
    const IO::FilePath file = manager.Config().LogFilePath();
    // Activation alone writes nothing: the header and the file wait for the first message that
    // passes.
    EXPECT_EQ(manager.Log().GetLogVariableContent(), "");
    EXPECT_FALSE(IO::FileExists(file));

    // Log takes its text literally, percent sign and braces included; LogFormatted fills in 3 and
    // 0.5 as "3 of 0.50".
    manager.Log().Log(Verbosity::Progress, "100% {}");
    manager.Log().LogFormatted(Verbosity::Error, "{} of {:.2f}", 3, 0.5);
    manager.Log().Log(Verbosity::Detail, "dropped: too detailed");
    const std::string first = Header + "[progress] 100% {}\n[error] 3 of 0.50\n";
    EXPECT_EQ(LevelsAndMessages(manager.Log().GetLogVariableContent()), first);
    EXPECT_EQ(LevelsAndMessages(ReadFile(file)), first);

    manager.Config().Set(Log_Level, Verbosity::Detail);  // counts at once
    // Empties the text in memory only; the file keeps its earlier lines, as the last check shows.
    manager.Log().ResetLogVariableContent();
    manager.Log().Log(Verbosity::Detail, "detail");
    EXPECT_EQ(LevelsAndMessages(manager.Log().GetLogVariableContent()), "[detail] detail\n");

    manager.Log().Desactivate();
    manager.Log().Log(Verbosity::Error, "dropped: off again");
    manager.Config().Set(Log_Activate, true);
    manager.Log().Log(Verbosity::Error, "second");
    // Opening again appends to the same file, with a second header before the new message.
    EXPECT_EQ(LevelsAndMessages(ReadFile(file)), first + "[detail] detail\n" + Header + "[error] second\n");
}

TEST(Logger, OpensOnceForManyThreads) {
    DebugToolsManager manager("Fusion", true);
    manager.Config().Set({{Log_Activate, true}, {Log_Level, Verbosity::Progress}, {Log_InVariable, true}});
    {
        // The jthreads join at the end of this block, so all 8 * 50 = 400 messages are logged
        // before the text is read.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 8; ++t)
            threads.emplace_back([&] {
                for (int i = 0; i < 50; ++i) manager.Log().Log(Verbosity::Error, "x");
            });
    }
    // Equal messages make the order of threads irrelevant, while a second header or a lost line
    // would show.
    std::string expected = Header;
    for (int i = 0; i < 400; ++i) expected += "[error] x\n";
    EXPECT_EQ(LevelsAndMessages(manager.Log().GetLogVariableContent()), expected);
}

// The message about the folder goes to the log that is being opened.
TEST(Logger, SaysThatItsFolderCannotBeCreated) {
    const Testing::DebugToolsOn tools;
    // A plain file takes the place of a parent folder, so "file/sub" can't be created.
    std::ofstream(tools.Folder() / "file") << "in the way";
    DebugToolsManager& manager = DebugToolsManager::GetInstance();
    manager.Config().Set({{Folder_OutputBaseDirectory, IO::FilePath(tools.Folder() / "file/sub")}, {Log_InFile, true}});
    manager.Log().Log(Verbosity::Error, "still in memory");
    EXPECT_TRUE(manager.Log().GetLogVariableContent().ends_with("[error] still in memory\n"));
    EXPECT_TRUE(LevelsAndMessages(manager.Log().GetLogVariableContent())
                    .starts_with("[error] Creation of output directory failed : " + (tools.Folder() / "file/sub")));
}

}  // namespace
}  // namespace kyl::DebugTool
