#include <gtest/gtest.h>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/io/line/ASC.h"
#include "kyl/io/line/MLI.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO::Line {
namespace {

using namespace Testing;
using Points = std::vector<GPointDouble>;

Points PointsOf(const Multiline& line) {
    Points points;
    for (unsigned i = 0; i < line.GetPointCount(); ++i) points.push_back(line.GetPoint(i));
    return points;
}

std::string Repeated(const std::string& line, int count) {
    std::string text;
    while (count-- > 0) text += line;
    return text;
}

class LineFiles : public testing::Test {
protected:
    auto LoadText(const std::string& text, bool close = false) const {
        WriteText(m_Path, text);
        return ASC::Load({m_Path, close});
    }

    const QuietLog m_Quiet;
    const TempFolder m_Folder;
    const std::string m_Path = m_Folder / "lines", m_Missing = m_Folder / "missing/lines";
};

TEST_F(LineFiles, TextHasAVertexInEachLineWithTwoOrThreeNumbers) {
    const std::string text = "# title\n1 2\nx=3, y=4, z=5e1, 6\n3 4 50\n7,5;8;9\r\n\n0 0 0\n1 0 0\n1 1 0\n5\n";
    const auto [lines, exitCode] = LoadText(text);
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(PointsOf(lines[0]), (Points{{1, 2, 0}, {3, 4, 50}, {7.5, 8, 9}}));
    EXPECT_FALSE(lines[1].IsClosed());
    for (const Multiline& line : LoadText(text, true).Output) EXPECT_TRUE(line.IsClosed());
}

TEST_F(LineFiles, TextMayHaveOneFaultInTenLines) {
    const std::string sound = "0 0\n1 1\n\n";
    const std::pair<std::string, bool> cases[] = {
        {sound + Repeated("1\n", 10) + Repeated("\n", 87), true},
        {sound + Repeated("1\n", 10) + Repeated("\n", 86), false},
        {sound + Repeated("1\n", 11) + Repeated("\n", 999), false},  // given up early
        {sound + Repeated("\n", 6) + "5 5", true},
        {sound + Repeated("\n", 5) + "5 5", false},
    };
    for (const auto& [text, isTaken] : cases) {
        const auto [lines, exitCode] = LoadText(text);
        EXPECT_EQ(exitCode, isTaken ? ASC::ExitCodeLoad::Success : ASC::ExitCodeLoad::TooManyFaults);
        EXPECT_EQ(lines.size(), isTaken ? 1u : 0u);
    }
}

TEST_F(LineFiles, ReturnHardInput) {
    for (const auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        ASSERT_EQ(MLI::Save({line, m_Path}), MLI::ExitCodeSave::Success);
        const auto native = MLI::Load({m_Path});
        ASSERT_EQ(ASC::Save({line, m_Path}), ASC::ExitCodeSave::Success);
        const auto text = ASC::Load({m_Path});
        if (name == "not finite") continue;

        Points points = PointsOf(line);
        points.erase(std::unique(points.begin(), points.end()), points.end());  // as both readers do
        EXPECT_EQ(PointsOf(native.Output), points);
        EXPECT_EQ(text.ExitCode, points.size() == 1 ? ASC::ExitCodeLoad::TooManyFaults : ASC::ExitCodeLoad::Success);
        if (points.size() > 1) {
            EXPECT_EQ(PointsOf(text.Output.at(0)), points);
        }
    }
}

TEST_F(LineFiles, TellWhatWentWrong) {
    const std::vector<Multiline> lines = {{{0, 0, 0}, {1, 0, 0}}, {{0, 0, 5}, {1, 0, 5}}};
    EXPECT_EQ(ASC::Load({m_Missing}).ExitCode, ASC::ExitCodeLoad::ImpossibleToOpenFile);
    EXPECT_EQ(MLI::Load({m_Missing}).ExitCode, MLI::ExitCodeLoad::ImpossibleToOpenFile);
    EXPECT_EQ(ASC::Save({lines[0], m_Missing}), ASC::ExitCodeSave::ImpossibleToOpenFile);
    EXPECT_EQ(MLI::Save({lines[0], m_Missing}), MLI::ExitCodeSave::ImpossibleToOpenFile);
    EXPECT_EQ(ASC::Save({lines[0], "/dev/full"}), ASC::ExitCodeSave::Failure);

    ASC::Save({lines[0], m_Path});
    EXPECT_EQ(MLI::Load({m_Path}).ExitCode, MLI::ExitCodeLoad::Failure);
    SetOfMLI::Save({lines, m_Path});
    EXPECT_EQ(PointsOf(MLI::Load({m_Path}).Output), PointsOf(lines[0]));
}

TEST_F(LineFiles, SurviveDamage) {
    const auto use = [](const Multiline& line) {
        line.GetLength();
        EXPECT_EQ(ASC::Save({line, "/dev/null"}), ASC::ExitCodeSave::Success);
    };
    LoadText("D\n1 2 3\n4e200 5 6\n7 8\nF\n");
    ForEachDamage(m_Path, [&](const std::string& path) {
        for (const Multiline& line : ASC::Load({path, true}).Output) use(line);
    });
    MLI::Save({{{0, 0, 0}, {1, 2, 3}}, m_Path});
    ForEachDamage(m_Path, [&](const std::string& path) { use(MLI::Load({path}).Output); });
}

}  // namespace
}  // namespace kyl::IO::Line
