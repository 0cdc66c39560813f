#include "kyl/platform/Process.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace kyl {
namespace {

TEST(Process, SourcePathIsTheFolderOfTheProgram) {
    EXPECT_TRUE(std::filesystem::exists(GetSourcePathAsString() + "platform_test"));
}

TEST(Process, ArgumentsHaveValues) {
    SetCmdLineArgs({"--program", "--Name2", "x", "--Name", "a b", "--Other=c=d", "--Empty=", "--Last"});
    EXPECT_EQ(GetCmdLineArgValue("--Name"), "a b");
    EXPECT_EQ(GetCmdLineArgValue("--Other"), "c=d");
    EXPECT_EQ(GetCmdLineArgValue("--Empty"), "");
    EXPECT_EQ(GetCmdLineArgValue("--Last"), std::nullopt);
    EXPECT_EQ(GetCmdLineArgValue("--program"), std::nullopt);
}

}  // namespace
}  // namespace kyl
