/*
 * Tests saving and loading trajectories as tables with commas: a round trip, a header in another
 * order, damaged files, and faults that must give an empty result. The fixture's Load writes a
 * text to m_Path and loads it from there. m_Missing lies in a folder that isn't created, so it can
 * be neither read nor written.
 */
#include "kyl/io/scanner/TrajectoryCSV.h"

#include <gtest/gtest.h>

#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/FullDisk.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO::Scanner {
namespace {

using namespace Testing;
using kyl::Scanner::Trajectory;
using Loaded = TrajectoryCSV::ExitCodeLoad;
using Saved = TrajectoryCSV::ExitCodeSave;

class TrajectoryFile : public testing::Test {
protected:
    auto Load(const std::string& text) const {
        WriteText(m_Path, text);
        return TrajectoryCSV::Load({m_Path});
    }

    const QuietLog m_Quiet;
    const TempFolder m_Folder;
    // Both are built from m_Folder, which must therefore be declared before them.
    const std::string m_Path = m_Folder / "way.csv", m_Missing = m_Folder / "missing/way.csv";
};

TEST_F(TrajectoryFile, ReturnsWhatItWasGiven) {
    Trajectory way;
    way.AddDataPoint({1.5, 2, 3}, 10);
    ASSERT_EQ(TrajectoryCSV::Save({way, m_Path}), Saved::Success);
    // Without a rotation the trace is 3, so qw is sqrt(3 + 1) / 2 = 1 and the rest is 0.
    EXPECT_EQ(ReadText(m_Path), "x, y, z, qw, qx, qy, qz, time\n1.5,2,3,1,0,0,0,10\n");

    // Each component in turn is the largest.
    const double quaternions[][4] = {
        {.8, .2, .4, -.4}, {.2, .8, -.4, .4}, {-.4, .2, .8, .4}, {.4, -.4, .2, .8}, {0, 0, 1, 0}};
    // The trace is 4w² - 1. It is 1.56 for the first, which takes the branch for a positive trace.
    // The others have -0.84, -0.36, -0.36 and -1, and go by the largest element of the diagonal:
    // x, y, z and y.
    for (const auto& q : quaternions) {
        // 5400000 / 7 has no finite decimal form, so the exact comparison below shows that enough
        // digits are written.
        Matrix3x4 pose(Matrix3x3(), {5'400'000.0 / 7, 0.1, -1e-300});
        pose.InitQuaternion(q);
        way.AddDataPose(pose, 1305031098.6659 + way.GetNumberOfDataPoint());
    }
    ASSERT_EQ(TrajectoryCSV::Save({way, m_Path}), Saved::Success);
    const auto [read, exitCode] = TrajectoryCSV::Load({m_Path});
    ASSERT_EQ(read.GetNumberOfDataPoint(), way.GetNumberOfDataPoint());
    for (std::size_t i = 0; i < way.GetNodes().size(); ++i) {
        const auto &a = read.GetNodes()[i], &b = way.GetNodes()[i];
        EXPECT_EQ(a.time, b.time);
        ExpectNear(a.pose.t, b.pose.t, 0.0);
        for (int row = 0; row < 3; ++row) ExpectNear(a.pose.Row(row), b.pose.Row(row));
    }

    EXPECT_EQ(TrajectoryCSV::Save({way, m_Missing}), Saved::ImpossibleToOpenFile);
    const std::string older = ReadText(m_Path);
    // The temporary FullDisk lives until the end of the whole expression, so it lasts through Save
    // and is gone when the older file is read.
    EXPECT_EQ((FullDisk(100), TrajectoryCSV::Save({way, m_Path})), Saved::Failure);
    EXPECT_EQ(ReadText(m_Path), older);
}

TEST_F(TrajectoryFile, FindsItsColumnsByNameAndNormalisesQuaternions) {
    const auto [way, exitCode] =
        Load("\xEF\xBB\xBFtime,note,qz,qy,qx,qw,\tz ,y,x\r\n2,fast,3,0,0,3,0,0,+4\r\n 1 ,,0,0,0,1,3,2,1");
    ASSERT_EQ(exitCode, Loaded::Success);
    // The line for time 2 comes first in the file, yet each time finds its own pose. The
    // quaternion (3, 0, 0, 3) has the length sqrt(18) and is a quarter turn about z: it takes (1,
    // 0, 0) to (0, 1, 0), and the position adds (4, 0, 0).
    ExpectNear(way.EstimatePosition(1), {1, 2, 3});
    ExpectNear(way.EstimatePose(2) * GPointDouble(1, 0, 0), {4, 1, 0});
    ForEachDamage(m_Path, [](const std::string& path) {
        const Trajectory damaged = TrajectoryCSV::Load({path}).Output;
        damaged.EstimatePose(1.5);
        EXPECT_EQ(TrajectoryCSV::Save({damaged, path}), Saved::Success);
    });
}

TEST_F(TrajectoryFile, WithAFaultGivesNothing) {
    const std::string header = "x,y,z,qw,qx,qy,qz,time\n", row = "1,2,3,1,0,0,0,4\n";
    EXPECT_EQ(Load(header).ExitCode, Loaded::Success);
    for (const char* bad : {"", "x,y,z,qw,qx,qy,qz\n", "x,y,z,qw,qx,qy,qz,time,x\n"})
        EXPECT_EQ(Load(bad).ExitCode, Loaded::Failure) << bad;
    // Each bad line follows a good one, so the count of 0 below shows that poses already read are
    // dropped as well.
    for (const char* bad : {"\n", "1,2,3,1,0,0,0", "1,2,3,1,0,0,0,4,", "1,,3,1,0,0,0,4", "1m,2,3,1,0,0,0,4",
                            "1,2,3,1,0,0,0,nan", "1,2,3,0,0,0,0,4"}) {
        const auto [way, exitCode] = Load(header + row + bad);
        EXPECT_EQ(exitCode, Loaded::Failure) << bad;
        EXPECT_EQ(way.GetNumberOfDataPoint(), 0u);
    }
    EXPECT_EQ(TrajectoryCSV::Load({m_Missing}).ExitCode, Loaded::ImpossibleToOpenFile);
}

}  // namespace
}  // namespace kyl::IO::Scanner
