/*
 * Checks three loaders of GCloud, for 3PI text, binary Psl and bare numbers, with files put
 * together in the tests. The fixture writes each one to m_Path, which holds the last file until
 * the next is written. The tests follow poses, stripes and patches into the cloud, count the
 * points that stay after a failed load, and feed damaged files to all three loaders.
 */
#include <gtest/gtest.h>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/RecordWriter_internal.h"
#include "kyl/testing/CloudFiles.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Exception::EFileError;
using Attribute::CloudPatch;
using Attribute::CloudStripe;
using ScannerFiles = Testing::CloudFileTest;

const std::string Pose = "#:Pose Transformation\n0 -1 0 10\n1 0 0 20\n0 0 1 30\n0 0 0 1\n";

// Packs the values without gaps and fills up with zeros to the size, which must be no less than
// theirs, or their end would be cut off.
template <class... Values>
std::string Record(std::size_t size, const Values&... values) {
    std::string bytes((sizeof values + ...), 0);
    IO::PutBytes(bytes.data(), values...);
    bytes.resize(size);
    return bytes;
}

// A scan of two lines, the second without a direction; one without lines; and one with a line.
std::string Psl(int directionsAreForward) {
    // The first scan's header begins at 512, its first line's at 576 and the points of that line
    // at 640. The tests below cut and change the file at such places.
    return Record(136, 'P', 'S', 'L', 'F') + Record(376, 3, directionsAreForward) +                      //
           Record(64, 2) + Record(64, 2, 0.0f, 0.0f, 2.0f) + Record(24, 1.f, 2.f, 3.f, 4.f, 5.f, 6.f) +  //
           Record(64, 0) + Record(64, -1) +                                                              //
           Record(64, 1) + Record(64, 1, 1.0f, 0.0f, 0.0f) + Record(12, 7.f, 8.f, 9.f);
}

TEST_F(ScannerFiles, PosesOf3PI) {
    // The second pose has a comment for its second row, so it is dropped and the last point stays
    // at 1 0 0. That is one bad line in 13, which is allowed.
    std::string text =
        "1 0 0 0\n" + Pose + "P 1:0:0:5:7\n#:Pose Transformation\n1 0 0 9\n# 1 2 3 4\n0 0 1 9\n0 0 0 1\n1 0 0 2\n";
    FileWith(text);
    GCloud cloud(GCloud::RgbColor, 0, 5);
    cloud.LoadCloud3PI(m_Path, nullptr, 1);
    ExpectPoints(cloud, {{1, 0, 0}, {10, 21, 30}, {1, 0, 0}});
    EXPECT_EQ(RangeOf(cloud), std::pair(0.0f, 5.0f));
    EXPECT_EQ(ValueOf(cloud, 2), 2.0f);
    cloud.LoadCloud3PI(m_Path, nullptr, 0);
    ExpectPoints(cloud, {{1, 0, 0}, {1, 0, 0}, {1, 0, 0}});
}

TEST_F(ScannerFiles, ATenthOfTheLinesOf3PIMayBeBad) {
    const auto withBadLines = [&](int bad) {
        return FileWith(
            SquareOfLines(10, [&](int x, int y) { return x == 7 || (x == 8 && y <= bad - 10) ? "" : " 1"; }));
    };
    GCloud cloud;
    cloud.LoadCloud3PI(withBadLines(10), nullptr, 1);
    EXPECT_EQ(cloud.GetNumber(), 90u);
    try {
        cloud.LoadCloud3PI(withBadLines(11), nullptr, 1);
        FAIL();
    } catch (const E_SyntaxError& error) {
        EXPECT_STREQ(error.what(), E_SyntaxError(m_Path, 7).what());
    }
    EXPECT_THROW(cloud.LoadCloud3PI(m_Missing, nullptr, 1), E_ImpossibleToOpenFile);
    EXPECT_EQ(cloud.GetNumber(), 86u);  // those before the eleventh bad line
}

TEST_F(ScannerFiles, PslLinesAreStripesAndScansPatches) {
    for (const int forward : {0, 1}) {
        GCloud cloud;
        ASSERT_EQ(cloud.LoadCloudPsl(FileWith(Psl(forward)), nullptr, 0, 3), 0);
        ExpectPoints(cloud, {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}});
        const auto stripes = All<CloudStripe>(cloud);
        ASSERT_EQ(stripes.size(), 2u);
        EXPECT_EQ(stripes[0].Orientation, GVector3(0, 0, forward ? 1 : -1));
        EXPECT_EQ(stripes[1].Name, "0");
        // The scan without lines counts, though it got no patch.
        EXPECT_EQ(All<CloudPatch>(cloud).at(1).Id, 2u);
    }
    GCloud bare, cut;
    EXPECT_EQ(bare.LoadCloudPsl(m_Path, nullptr, 2, 0), 0);
    EXPECT_EQ(bare.GetNumber(), 2u);
    const std::string whole = Psl(1);
    EXPECT_THROW(cut.LoadCloudPsl(FileWith(whole.substr(0, whole.size() - 1)), nullptr, 0, 0), E_FileError);
    EXPECT_EQ(cut.GetNumber(), 2u);  // those before the break
    EXPECT_TRUE(All<CloudStripe>(bare).empty() && All<CloudPatch>(bare).empty());
}

TEST_F(ScannerFiles, PslFailures) {
    GCloud cloud;
    EXPECT_EQ(cloud.LoadCloudPsl(m_Missing, nullptr, 0, 0), 1);
    // One byte short of the header, a wrong mark, and 0x80 in the highest byte of the count of
    // scans.
    for (const std::string& bytes :
         {Psl(1).substr(0, 511), Psl(1).replace(3, 1, "X"), Psl(1).replace(139, 1, "\x80")}) {
        EXPECT_EQ(cloud.LoadCloudPsl(FileWith(bytes), nullptr, 0, 0), 1);
    }
    // Byte 579 is the highest of the first line's count, which turns negative.
    EXPECT_THROW(cloud.LoadCloudPsl(FileWith(Psl(1).replace(579, 1, "\x80")), nullptr, 0, 0), E_FileError);
    EXPECT_THROW(cloud.LoadCloudPsl(FileWith(Psl(1).substr(0, 700)), nullptr, 0, 0), E_FileError);
    // Only the file cut at 700, within the header of the second line, had brought points.
    EXPECT_EQ(cloud.GetNumber(), 2u);
}

TEST_F(ScannerFiles, RawNumbersComeInThrees) {
    GCloud cloud;
    cloud.LoadCloudRaw(FileWith("1 2\n3,4;5\t6 7"));
    ExpectPoints(cloud, {{1, 2, 3}, {4, 5, 6}});
    EXPECT_THROW(cloud.LoadCloudRaw(m_Missing), E_ImpossibleToOpenFile);
}

TEST_F(ScannerFiles, DamagedFiles) {
    const auto survives = [&](const std::string& bytes, const auto& load) {
        Testing::ForEachDamage(FileWith(bytes), [&](const std::string& path) {
            GCloud cloud;
            try {
                load(cloud, path);
            } catch (const E_FileError&) {
            }
            // A point takes about six bytes at least, as in "1 2 3" and a separator, so more
            // points than this would come from nothing in the file.
            EXPECT_LE(cloud.GetNumber(), bytes.size() / 6);
        });
    };
    survives(Pose + "1 2 3 4\n#\n5 6 1e38 8\n",
             [](GCloud& cloud, const auto& path) { cloud.LoadCloud3PI(path, nullptr, 1); });
    survives(Psl(1), [](GCloud& cloud, const auto& path) { cloud.LoadCloudPsl(path, nullptr, 2, 3); });
    survives("1.5 -2 3e1\n4, 5, 6e38\n", [](GCloud& cloud, const auto& path) { cloud.LoadCloudRaw(path); });
}

}  // namespace
}  // namespace kyl::Data::Cloud
