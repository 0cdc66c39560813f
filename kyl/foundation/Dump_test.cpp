/*
 * Checks which names the dump tool lets through and how it numbers their files, without writing
 * any geometry. The tests dump an object that merely asks for two paths and remembers them, so an
 * object left without paths was skipped. The configuration changes between calls, and the tool is
 * expected to follow it at the next dump.
 */
#include "kyl/foundation/Dump.h"

#include <gtest/gtest.h>

#include <set>

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/testing/DebugTools.h"

namespace kyl::DebugTool {
namespace {

using enum ConfigOptionsBase;

// An object of two files, which it names without writing them.
struct Contour : DumpableObject {
    // Mutable because Dump is const. Nothing guards the list, so two threads must not dump the
    // same object.
    mutable std::vector<std::string> files;

    void Dump(DumpEmpty&, const std::string& name, const PathMaker& nextPath) const override {
        for (const char* suffix : {"_Outer", "_Holes"}) files.push_back(nextPath(name + suffix, ".mli").ToUtf8());
    }
};

// The names that pass the configuration.
std::vector<std::string> Written(const std::vector<std::string>& names) {
    std::vector<std::string> written;
    for (const std::string& name : names) {
        // A new object for each name: paths kept from an earlier name would make a skipped one
        // look written.
        const Contour contour;
        Dump().Object(name, contour);
        if (!contour.files.empty()) written.push_back(name);
    }
    return written;
}

TEST(Dump, NumbersItsFiles) {
    const Testing::DebugToolsOn tools;
    DebugToolsManager manager("Fusion", true);
    manager.Config().Set({{Folder_OutputBaseDirectory, IO::FilePath(tools.Folder() / "new")},
                          {Folder_CreateSpecificSubfolder, false},
                          {Log_Activate, true},
                          {Log_Level, kyl::Log::Verbosity::Progress},
                          {Log_InVariable, true}});
    const Contour contour;
    // Dumps are still off, so this must not use up a number; otherwise "a" wouldn't start at 0000.
    manager.Dump().Object("Hidden", contour);
    manager.Config().Set(Dump_Activate, true);
    manager.Dump().Object("a", contour);
    manager.Dump().Desactivate();
    manager.Dump().Object("Hidden", contour);
    manager.Config().Set(Dump_Activate, true);
    // Here i is the first of the two numbers that a dump takes: 2, 4 and so on to 10000. These
    // 5000 dumps add 10,000 files to the two of "a", and the last number, 10001, outgrows the four
    // padded digits.
    for (int i = 2; i < 10'001; i += 2) manager.Dump().Object("b", contour);

    const std::string folder = tools.Folder() / "new/";
    ASSERT_EQ(contour.files.size(), 10'002u);
    EXPECT_EQ(contour.files[0], folder + "0000_a_Outer.mli");
    EXPECT_EQ(contour.files[1], folder + "0001_a_Holes.mli");
    EXPECT_EQ(contour.files[2], folder + "0002_b_Outer.mli");
    EXPECT_EQ(contour.files[10'001], folder + "10001_b_Holes.mli");
    EXPECT_TRUE(std::filesystem::is_directory(folder));
    EXPECT_NE(manager.Log().GetLogVariableContent().find("Dump file: 0001_a_Holes.mli\n"), std::string::npos);
}

TEST(Dump, ThreadsGetFilesOfTheirOwn) {
    const Testing::DebugToolsOn tools;
    DebugToolsManager::GetInstance().Config().Set(Dump_Activate, true);
    std::vector<Contour> contours(2000);
    // All objects share one name, so only the number can tell their paths apart. A number given
    // out twice would shrink the set below 4000.
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, contours.size(), 1),
                                            [&](std::size_t i) { Dump().Object("a", contours[i]); });
    std::set<std::string> files;
    for (const Contour& contour : contours) files.insert(contour.files.begin(), contour.files.end());
    EXPECT_EQ(files.size(), 2 * contours.size());
}

TEST(Dump, FiltersNames) {
    const Testing::DebugToolsOn tools;
    DebugToolsManager::GetInstance().Config().Set(Dump_Activate, true);
    const std::vector<std::string> names = {"ab", "ba", "Mesh3D_Cloud", "Mesh3D"};
    const struct {
        std::string included, excluded;
        std::vector<std::string> written;
    } cases[] = {
        {"", "", names},
        {"a.*", "", {"ab"}},
        {"", ".*Cloud.*", {"ab", "ba", "Mesh3D"}},
        {"Mesh3D.*", ".*Cloud", {"Mesh3D"}},
        {"(a", "(a", names},  // not expressions
    };
    // A pattern has to match the whole name: "a.*" takes "ab" but not "ba". In the fourth case
    // Mesh3D_Cloud passes the inclusion filter and falls to the exclusion filter.
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DebugToolsManager::GetInstance().Config().Set(
            {{Dump_IncludedFiles, c.included}, {Dump_ExcludedFiles, c.excluded}});
        EXPECT_EQ(Written(names), c.written);
    }

    DebugToolsManager::GetInstance().Config().Set({{Dump_LogSkippedFiles, true},
                                                   {Dump_IncludedFiles, std::string("a.*")},
                                                   {Dump_ExcludedFiles, std::string("ab")}});
    const std::string before = tools.Log();
    EXPECT_TRUE(Written({"ab", "ba"}).empty());
    // "ab" matches both patterns and is reported under the exclusion filter; "ba" matches neither
    // and fails the inclusion filter.
    EXPECT_EQ(tools.Log().substr(before.size()),
              "Skipping dump file (exclusion filter): ab\nSkipping dump file (inclusion filter): ba\n");
}

}  // namespace
}  // namespace kyl::DebugTool
