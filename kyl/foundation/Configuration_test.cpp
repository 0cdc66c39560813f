/*
 * Reads small JSON files into fresh configurations and compares the options and the application
 * log with what is expected, then checks the output folder and the defaults without a file. The
 * fixture writes the text, points --DebugToolsConfig at it, lets a Configuration read it and keeps
 * the messages in m_Messages. The command line and the application log belong to the whole
 * process, so the fixture puts them back after each test, and its tests can't run side by side in
 * one process.
 */
#include "kyl/foundation/Configuration.h"

#include <gtest/gtest.h>

#include <fstream>
#include <regex>

#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Tracker.h"
#include "kyl/platform/Process.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::DebugTool {
namespace {

using enum ConfigOptionsBase;
using kyl::Log::Verbosity;

// What a manager's configuration is after reading a file, and what the application log says about the file.
class ConfigurationFile : public testing::Test {
protected:
    // The pattern leaves the bare message, without time or thread, so that the text can be
    // compared as a whole.
    ConfigurationFile() {
        kyl::Log::ApplicationLog().ToVariable(true);
        kyl::Log::ApplicationLog().SetPattern("%v");
    }
    ~ConfigurationFile() override {
        kyl::Log::ApplicationLog().ToVariable(false);
        kyl::Log::ApplicationLog().SetPattern("[%Y-%m-%d %T.%e] [tid:%t] [%l] %v");
        // Drops --DebugToolsConfig, so that configurations made later don't read this test's file.
        SetCmdLineArgs({"program"});
    }
    Configuration Read(const std::string& text) {
        // The stream is a temporary that closes at the semicolon. The text is therefore on disk
        // before ReadFile opens it; a named stream could still hold it in its buffer.
        std::ofstream(m_Folder / "tools.json") << text;
        return ReadFile(m_Folder / "tools.json");
    }
    Configuration ReadFile(const std::string& path) {
        SetCmdLineArgs({"program", "--DebugToolsConfig", path});
        // The log gathers messages across reads. Clearing it here limits m_Messages to this read,
        // though one test may read several times.
        kyl::Log::ApplicationLog().ClearLogVariable();
        Configuration config;
        config.UpdateConfig("Fusion");
        config.UpdateConfig("Other");  // too late
        EXPECT_EQ(config.GetDebugToolName(), "Fusion");
        m_Messages = kyl::Log::ApplicationLog().GetLogVariable();
        return config;
    }
    const Testing::TempFolder m_Folder;
    std::string m_Messages;
};

TEST_F(ConfigurationFile, GivesEveryOption) {
    const Configuration config = Read(R"({"SDK": {
        "Folder": {"OutputBaseDirectory": "/base", "CreateSpecificSubfolder": false, "UseTestNameInFormat": false,
                   "SubfolderFormat": "run"},
        "Log": {"Activate": true, "FileName": "a.log", "Level": 3, "InConsole": true, "InFile": true,
                "InVariable": true},
        "Tracker": {"Activate": true, "FileName": "b.log", "Level": 2, "InConsole": true, "InFile": true},
        "Dump": {"Activate": true, "IncludedFiles": "x.*", "ExcludedFiles": "y", "LogSkippedFiles": true,
                 "Depth": -4}}})");
    // A complete file with the right types is read without a word in the log.
    EXPECT_EQ(m_Messages, "");
    EXPECT_EQ(std::get<IO::FilePath>(config.GetValue(Folder_OutputBaseDirectory)), "/base");
    EXPECT_EQ(std::get<std::string>(config.GetValue(Folder_SubfolderFormat)), "run");
    EXPECT_FALSE(std::get<bool>(config.GetValue(Folder_CreateSpecificSubfolder)));
    EXPECT_TRUE(config.IsLogActivated() && config.IsLogInConsole() && config.IsLogInFile() && config.IsLogInVariable());
    EXPECT_TRUE(config.IsTrackerActivated() && config.IsTrackerInConsole() && config.IsTrackerInFile());
    EXPECT_TRUE(config.IsDumpActivated() && config.IsLogSkippedDump());
    EXPECT_EQ(config.LogFileName() + config.TrackerFileName(), "a.logb.log");
    EXPECT_EQ(config.GetFilterIncludedFiles() + config.GetFilterExcludedFiles(), "x.*y");
    EXPECT_EQ(config.LogLevel(), Verbosity::Progress);
    EXPECT_EQ(config.TrackerLevel(), ETrackerVerbosity::Algo);
    // The file says -4. A plain conversion to a 32-bit unsigned would give 4294967292 instead of
    // 0.
    EXPECT_EQ(config.GetFilterDepth(), 0u);  // never negative
    // The file patterns "x.*" and "y" choose dumps; they don't count as filters of calls.
    EXPECT_FALSE(config.IsFiltering());
}

TEST_F(ConfigurationFile, ReportsWhatIsWrongAndGoesOn) {
    const std::string absent = "[DebugTools] Config file not found\n";
    Configuration config = ReadFile(m_Folder.Path());  // a folder is no file
    EXPECT_EQ(m_Messages, absent);
    EXPECT_EQ(config.LogFileName(), "Fusion.log");
    EXPECT_EQ(config.TrackerFileName(), "Fusion_tracker.log");

    config = Read("{ no JSON");
    // Text that can't be parsed gives the same message as an absent file, but four times, and the
    // log's name ends as SDK_log.log instead of Fusion.log.
    EXPECT_EQ(m_Messages, absent + absent + absent + absent);
    EXPECT_EQ(config.LogFileName(), "SDK_log.log");

    // The test name is shared by the process and is needed while the file is read, since
    // UseTestNameInFormat is true there. It is cleared right after the read so that it doesn't
    // reach later tests.
    DebugToolsMemoryManager::GetInstance().SetCurrentTestName("Merge");
    config = Read(R"({"SDK": {
        "Folder": {"OutputBaseDirectory": "", "CreateSpecificSubfolder": true, "UseTestNameInFormat": true},
        "Log": {"Activate": true, "FileName": "a.log", "Level": "high", "InConsole": [], "InFile": 1},
        "Dump": {"Activate": false, "IncludedFiles": "", "ExcludedFiles": "", "LogSkippedFiles": false, "Depth": 2}}})");
    DebugToolsMemoryManager::GetInstance().SetCurrentTestName("");
    // The comparison fixes the order as well: Folder, Log, Tracker, and within Log the order of
    // its options. A missing section gives a single message, not one for each of its options.
    EXPECT_EQ(m_Messages,
              "[DebugTools] /SDK/Folder /SubfolderFormat not found.\n"
              "[DebugTools] Bad type for /SDK/Log /Level in config file.\n"
              "[DebugTools] Bad type for /SDK/Log /InConsole in config file.\n"
              "[DebugTools] /SDK/Log /InVariable not found.\n"
              "[DebugTools] /SDK/Tracker not found in config file.\n");
    // InFile is the number 1 in the file, which is accepted as true and not reported.
    EXPECT_TRUE(config.IsLogActivated() && config.IsLogInFile());
    EXPECT_EQ(config.LogLevel(), Verbosity::Nothing);
    EXPECT_EQ(config.GetFilterDepth(), 2u);
    // The test name becomes the format, even though SubfolderFormat is missing from the file and
    // was reported.
    EXPECT_EQ(std::get<std::string>(config.GetValue(Folder_SubfolderFormat)), "Merge");
    // An empty base directory stands for the system's temporary folder.
    EXPECT_EQ(std::get<IO::FilePath>(config.GetValue(Folder_OutputBaseDirectory)), IO::GetTempDir());
}

TEST(Configuration, OutputFolderIsStampedAndCreatedWhenNeeded) {
    const Testing::TempFolder folder;
    DebugToolsManager manager("Fusion", true);
    ConfigurationEmpty& config = manager.Config();
    config.Set(Folder_OutputBaseDirectory, IO::FilePath(folder.Path()));
    config.Set(Folder_SubfolderFormat, std::string("Fusion__%Y%m%d_%H%M%S_%s"));
    // Asking for the path fixes its name but creates nothing. The stamp is eight digits for the
    // day, six for the time and three for the milliseconds.
    const std::string path = config.OutputDir().ToUtf8();
    EXPECT_TRUE(std::regex_match(path, std::regex(folder.Path() + "/Fusion__\\d{8}_\\d{6}_\\d{3}"))) << path;
    EXPECT_FALSE(std::filesystem::exists(path));
    // The folder must get the name already given out. A stamp taken anew here would differ in its
    // milliseconds, and earlier users of the path would look in the wrong place.
    EXPECT_EQ(config.CreateOutputDirIfNecessary(), path);
    EXPECT_TRUE(std::filesystem::is_directory(path));

    // Without a subfolder the output goes straight into the base folder, and the path follows the
    // option at once.
    config.Set(Folder_CreateSpecificSubfolder, false);
    EXPECT_EQ(config.OutputDir(), folder.Path());
    config.ResetOutputPath();
    // After a reset the path stays empty until CreateOutputDirIfNecessary works it out again;
    // OutputDir alone doesn't.
    EXPECT_TRUE(config.OutputDir().IsEmpty());
    EXPECT_EQ(config.CreateOutputDirIfNecessary(), folder.Path());
}

TEST(Configuration, DefaultsComeBack) {
    Configuration config;
    // No manager is attached here, so Set has to work without tools to inform.
    config.Set({{Log_Level, Verbosity::Detail}, {Dump_Depth, 5}});
    config.UnSet(Log_Level);
    EXPECT_EQ(config.LogLevel(), Verbosity::Nothing);
    // Define names only Log_InFile, so the depth of 5 set above falls back to its default of 1.
    config.Define({{Log_InFile, true}});
    EXPECT_EQ(config.GetFilterDepth(), 1u);
    EXPECT_TRUE(config.IsLogInFile());

    ConfigurationEmpty off;
    // The value is stored, but the empty configuration's getters don't look at it.
    off.Set(Log_InFile, true);
    EXPECT_FALSE(off.IsLogInFile());
    EXPECT_TRUE(off.CreateOutputDirIfNecessary().IsEmpty());
}

}  // namespace
}  // namespace kyl::DebugTool
