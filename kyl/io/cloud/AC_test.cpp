/*
 * Builds small AC files byte by byte in memory and checks what the reader makes of them. The
 * builders pad headers with blanks to a fixed size, so that the byte positions named in them can
 * be worked out by hand; whoever changes the data must change these positions, too. The fixture
 * writes such a string to a file and loads it, with a cloud for each subset unless told otherwise.
 * Besides points, the tests look at patches, stripes, thinning, exit codes and what is left of
 * files that are cut off or damaged.
 */
#include "kyl/io/cloud/AC.h"

#include "kyl/testing/CloudFiles.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/QuietLog.h"

namespace kyl::IO::Cloud {
namespace {

using namespace Testing;
using Data::Cloud::Attribute::CloudPatch;
using Data::Cloud::Attribute::CloudStripe;
using Code = AC::ExitCodeLoad;

template <class T>
std::string Bytes(const std::vector<T>& values) {
    return {reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T)};
}

// An entry of the scan table has 22 bytes: three ints and a name of ten. A shorter name is filled
// up with null bytes, while "0123456789" just fits and has none at its end.
std::string Scan(int first, int count, std::string name) {
    name.resize(10);
    return Bytes<int>({0, first, count}) + name;
}

std::string Subset(std::string header, std::size_t headerSize, const std::string& data) {
    // A longer header would be cut by the resize below and lose its last keywords.
    EXPECT_LE(header.size(), headerSize);
    header.resize(headerSize, ' ');
    return header + data;
}

// Turns (x, y, z) into (10 - y, x, z), so (1, 2, 3) becomes (8, 1, 3).
const std::string QuarterTurn =
    "TRANSFORMATION_ROW1 0 -1 0 10\nTRANSFORMATION_ROW2 1 0 0 0\nTRANSFORMATION_ROW3 0 0 1 0\n";

// The second subset takes type and count of its points from the first.
std::string TwoSubsets(int next = 224) {
    // Six ints from 200 end at 224, where the next subset begins. Its header takes 50 bytes, which
    // puts its data at 274, counted from the start of the file.
    return Subset("II\r\nDATA_TYPE INTEGER\r\nFIRST_DATA_BYTE 200\r\nNUMBER_OF_POINTS 2\nORIENTATION 1 0 0 0\n" +
                      QuarterTurn + "NEXT_SUBSET " + std::to_string(next) + "\n",
                  200, Bytes<int>({1, 2, 3, 4, 5, 6})) +
           Subset("FIRST_DATA_BYTE 274\nORIENTATION 0 0 1 0\n", 50, Bytes<int>({7, 8, 9, -1, -2, -3}));
}

std::string TwoScans(const std::string& scanCount = "2") {
    // Three points end at 236, where the scan table begins, and its two entries at 280, where the
    // orientations begin. The first scan has the second and third point, the second scan the
    // first.
    return Subset("II\nNUMBER_OF_SCANS " + scanCount +
                      "\nFIRST_SCAN_BYTE 236\nFIRST_SCAN_ORIENT_BYTE 280\nFIRST_DATA_BYTE 200\n" + QuarterTurn,
                  200,
                  Bytes<float>({1, 0, 0, 2, 0, 0, 3, 0, 0}) + Scan(1, 2, "SCAN_A") + Scan(0, 1, "0123456789") +
                      Bytes<float>({1, 0, 0, 0, 0, 1}));
}

std::string RangeImage() {  // of six pixels, the last of which doesn't count
    return Subset(
        "II\nRANGE_IMAGE_Z_SCALE 2\nRASTER_X 10\nRASTER_Y 0.5\nNUMBER_OF_POINTS 5\nFIRST_DATA_BYTE 130\n"
        "FIRST_PIXEL_TABLE_BYTE 154\n",
        130, Bytes<float>({1, 2, 3, 4, 5, 6}) + Bytes<short>({0, 0, 1, 0, 3, 0, 3, 1, 2, 1, 9, 9}));
}

class AcFile : public CloudFileTest {
protected:
    // The maximum counts in each of these calls, but 0 lets any number through.
    auto Load(const std::string& bytes, bool split = true, unsigned maxPoints = 0) const {
        return AC::Load({FileWith(bytes), nullptr, maxPoints, true, split});
    }
    const QuietLog m_Quiet;
};

TEST_F(AcFile, SubsetsArePlacedAndKeepTheirOrientations) {
    const auto [output, exitCode] = Load(TwoSubsets());
    ASSERT_EQ(exitCode, Code::Success);
    ASSERT_EQ(output.clouds.size(), 2u);
    // The quarter turn isn't handed on from the first subset, unlike type and count.
    ExpectPoints(output.clouds[1].Convert(), {{7, 8, 9}, {-1, -2, -3}});
    // Orientations stay as the header has them. Turned with the points, this one would be (0, 1,
    // 0).
    ExpectNear(All<CloudPatch>(output.clouds[0].Convert()).at(0).Orientation, {1, 0, 0});
    EXPECT_EQ(All<CloudPatch>(output.clouds[1].Convert()).at(0).Id, 1u);

    const std::vector<PointCloud> merged = Load(TwoSubsets(), false).Output.clouds;
    ASSERT_EQ(merged.size(), 1u);
    ExpectPoints(merged[0].Convert(), {{8, 1, 3}, {5, 4, 6}, {7, 8, 9}, {-1, -2, -3}});
}

TEST_F(AcFile, ARotationWithFewDigitsStillPlacesThePoints) {
    // The first two rows have a length of about 0.9998 instead of 1, and the third is left out,
    // which must leave z as it is.
    const auto [output, exitCode] =
        Load(Subset("II\nFIRST_DATA_BYTE 150\nNUMBER_OF_POINTS 1\nORIENTATION 0 1 0 0\n"
                    "TRANSFORMATION_ROW1 0.707 -0.707 0 5\nTRANSFORMATION_ROW2 0.707 0.707 0 0\n",
                    150, Bytes<float>({1, 0, 2})));
    ExpectPoints(output.clouds.at(0).Convert(), {{5.707, 0.707, 2}});
    ExpectNear(All<CloudPatch>(output.clouds[0].Convert()).at(0).Orientation, {0, 1, 0});
}

TEST_F(AcFile, ScansBecomeStripes) {
    const PointCloud cloud = Load(TwoScans()).Output.clouds.at(0);
    // The points come in the order of the scans, not of the file.
    ExpectPoints(cloud.Convert(), {{10, 2, 0}, {10, 3, 0}, {10, 1, 0}});
    const auto stripes = All<CloudStripe>(cloud.Convert());
    ASSERT_EQ(stripes.size(), 2u);
    EXPECT_EQ(stripes[0].Name + " " + stripes[1].Name, "SCAN_A 0123456789");
    EXPECT_EQ(stripes[1].First, 2u);
    ExpectNear(stripes[0].Orientation, {1, 0, 0});
}

TEST_F(AcFile, RowsAndGapsOfARangeImageBeginStripes) {
    const PointCloud cloud = Load(RangeImage(), true, 2).Output.clouds.at(0);
    // All five points come despite the maximum of 2, which doesn't hold for range images.
    ExpectPoints(cloud.Convert(), {{0, 0, 2}, {10, 0, 4}, {30, 0, 6}, {30, 0.5, 8}, {20, 0.5, 10}});
    std::vector<std::uint64_t> firsts;
    for (const CloudStripe& stripe : All<CloudStripe>(cloud.Convert())) firsts.push_back(stripe.First);
    // Point 2 follows a gap between columns 1 and 3, and point 3 begins a row. The step back from
    // column 3 to 2 is no gap.
    EXPECT_EQ(firsts, (std::vector<std::uint64_t>{0, 2, 3}));
}

TEST_F(AcFile, IsThinnedOutEvenly) {
    std::vector<float> grid;
    std::string scans;
    for (int y = 0; y < 50; ++y) {
        for (int x = 0; x < 50; ++x) grid.insert(grid.end(), {float(x), float(y), 0.0f});
        scans += Scan(50 * y, 50, "");
    }
    for (const std::string kind : {"NUMBER_OF_POINTS 2500\n", "NUMBER_OF_SCANS 50\nFIRST_SCAN_BYTE 30100\n"}) {
        const auto [output, exitCode] =
            Load(Subset("II\nFIRST_DATA_BYTE 100\n" + kind, 100, Bytes(grid) + scans), true, 300);
        const GCloud& cloud = output.clouds.at(0).Convert();
        EXPECT_LE(cloud.GetNumber(), 300u);
        EXPECT_GT(cloud.GetNumber(), 100u);
        // The first 300 points alone would only reach from y = 0 to 5.
        EXPECT_GT(cloud.GetUpperPoint().y - cloud.GetLowerPoint().y, 40.0);
    }
}

TEST_F(AcFile, WithAFaultGivesWhatCameBefore) {
    std::string sameBytesOverAndOver = std::string(12'000, '\0');
    // A hundred scans claim the same 1000 points, so the file asks for 100,000 out of 12,000
    // bytes.
    for (int i = 0; i < 100; ++i) sameBytesOverAndOver += Scan(0, 1000, "");
    const std::tuple<std::string, Code, std::size_t> cases[] = {
        {"IJ\nFIRST_DATA_BYTE 0\n", Code::WrongFormat, 0},
        {"II\nNUMBER_OF_POINTS 1\n", Code::NoDataPosition, 0},
        {"II\nNUMBER_OF_POINTS 2000000000\nFIRST_DATA_BYTE 0\n", Code::Damaged, 0},
        {TwoSubsets().substr(0, 220), Code::Damaged, 0},
        {TwoSubsets().substr(0, 230), Code::NoDataPosition, 2},
        {TwoSubsets().substr(0, 290), Code::Damaged, 2},
        {TwoSubsets(0), Code::Damaged, 2},
        {TwoScans("-1"), Code::Damaged, 0},
        {TwoScans("2000000000"), Code::Damaged, 0},
        {RangeImage().substr(0, 164), Code::Damaged, 2},
        {Subset("II\nFIRST_DATA_BYTE 80\nNUMBER_OF_SCANS 100\nFIRST_SCAN_BYTE 12080\n", 80, sameBytesOverAndOver),
         Code::Damaged, 0},
    };
    for (const auto& [bytes, expected, points] : cases) {
        SCOPED_TRACE(bytes.size());
        const auto [output, exitCode] = Load(bytes, false);
        EXPECT_EQ(exitCode, expected);
        // Where nothing could be read there is no cloud at all, rather than an empty one.
        ASSERT_EQ(output.clouds.size(), points == 0 ? 0u : 1u);
        for (const PointCloud& cloud : output.clouds) EXPECT_EQ(cloud.GetPointCount(), points);
    }
    EXPECT_EQ(AC::Load({m_Missing}).ExitCode, Code::ImpossibleToOpenFile);
}

TEST_F(AcFile, SurvivesDamage) {
    for (const std::string& bytes : {TwoSubsets(), TwoScans(), RangeImage()}) {
        ForEachDamage(FileWith(bytes), [](const std::string& path) {
            const auto [output, exitCode] = AC::Load({path});
            // Damage has to end in one of the other codes, and what was read must still be fit to
            // measure and save.
            EXPECT_NE(exitCode, Code::Failure);
            for (const PointCloud& cloud : output.clouds) {
                cloud.ComputeMaxDimension();
                EXPECT_EQ(cloud.Convert().SaveAscii("/dev/null", ' ', nullptr, 7, nullptr, 3), 0);
            }
        });
    }
}

}  // namespace
}  // namespace kyl::IO::Cloud
