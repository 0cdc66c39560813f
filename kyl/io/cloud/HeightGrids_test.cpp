/*
 * Checks the two loaders of height grids and the splitting of lines that one of them rests on. The
 * tables pair a text with the points it must give, so the expected values show how the header
 * places the cells. Refused files are checked by result for rasters and by exception for
 * microscope tables. The last test feeds damaged files to both loaders and then uses whatever
 * cloud they leave.
 */
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/DelimitedLine_internal.h"
#include "kyl/testing/CloudFiles.h"
#include "kyl/testing/QuietLog.h"

namespace kyl::IO::Cloud {
namespace {

using namespace Testing;
using namespace Exception::EFileError;
using HeightGrids = CloudFileTest;

TEST_F(HeightGrids, RasterCellsBecomeTheirCentres) {
    // With cells of 10, a corner at 100, 200 puts the lower left centre at 105, 205 and the upper
    // row at 215; a given centre is taken as it is. A keyword for no data without a number keeps
    // -9999, while another number makes -9999 a height. "nan" fills a cell, so the next one keeps
    // its column, but gives no point.
    const std::pair<const char*, Points> cases[] = {
        {"xllcorner 100\nyllcorner 200\n1 -9999\n-9999.0 4.5", {{105, 215, 1}, {115, 205, 4.5}}},
        {"xllcenter 100\nYLLCENTER 200\r\nNoData_Value 1\r\n1\t2\r\n-9999 1\r\n", {{110, 210, 2}, {100, 200, -9999}}},
        {"xllcenter 0\nyllcenter 0\nnodata_value\n1 -9999\n-9999 -9999\n", {{0, 10, 1}}},
        {"xllcenter 100\nyllcorner 200\nnodata_value nan\n\n nan 2 \n\n3 -nan\n", {{110, 215, 2}, {100, 205, 3}}},
    };
    for (const auto& [rest, points] : cases) {
        SCOPED_TRACE(rest);
        GCloud cloud;
        EXPECT_EQ(cloud.LoadCloudESRI(FileWith(std::string("NCOLS 2\n  nrows 2\ncellsize 1e1\n") + rest), nullptr), 0);
        ExpectPoints(cloud, points);
    }
    GCloud cloud;
    EXPECT_EQ(cloud.LoadCloudESRI(FileWith(""), nullptr), 1);
    // Only four of the five keywords that are required: the cell size is missing.
    EXPECT_EQ(cloud.LoadCloudESRI(FileWith("ncols 1\nnrows 1\nxllcorner 0\nyllcorner 0\n5\n"), nullptr), 1);
    EXPECT_THROW(cloud.LoadCloudESRI(m_Missing, nullptr), E_ImpossibleToOpenFile);
}

TEST_F(HeightGrids, RasterRowsMayBeWrappedButNotCutShort) {
    const Points whole = {{0, 1, 1}, {1, 1, 2}, {2, 1, 3}, {0, 0, 4}, {1, 0, 5}, {2, 0, 6}};
    // Six cells for 2 rows of 3 fit the header, so the line breaks don't matter. With 2 or 9
    // columns the count doesn't fit, and the two lines of equal length serve as rows. Five cells
    // in lines of 3 and 2 are cut short, because the last line is shorter than the first.
    const std::pair<const char*, Points> cases[] = {
        {"ncols 3\n1 2\n3\n4 5\n6\n", whole},
        {"ncols 3\n1 2 3 4\n5 6\n", whole},
        {"ncols 3\n1 2 3 4 5 6", whole},
        {"ncols 2\n1 2 3\n4 5 6\n", whole},  // the header is wrong
        {"ncols 9\n1 2 3\n4 5 6\n", whole},
        {"ncols 3\n1 2 3\n4 5", {}},
        {"ncols 3\n1 2 3\n", {}},
        {"ncols 3\n1 2\n3\n4 5\n", {}},
        {"ncols 3\n", {}},
    };
    for (const auto& [rest, points] : cases) {
        SCOPED_TRACE(rest);
        GCloud cloud;
        const std::string header = "nrows 2\ncellsize 1\nxllcenter 0\nyllcenter 0\n";
        EXPECT_EQ(cloud.LoadCloudESRI(FileWith(header + rest), nullptr), points.empty() ? 2 : 0);
        ExpectPoints(cloud, points);
    }
}

TEST_F(HeightGrids, MicroscopeRowsAreReadFromTheirEnds) {
    // Without Ycv the first field, 2.5, is y; with Ycv =2 the rows lie at 0 and 2 and their 7 is
    // ignored. The first height stands at x 0, and the points come from the last column to the
    // first.
    const std::pair<const char*, Points> cases[] = {
        {"Title\nXcv = 0.1\n;a;b;c\n2.5;1;\"2\";3\n", {{0.2, 2.5, 3}, {0.1, 2.5, 2}, {0, 2.5, 1}}},
        {"Xcv =1\nYcv =2\nX Calibration =10\nY Calibration =20\n\"Z Calibration =30\"\n;a\n7;1\n7;2\n",
         {{10, 20, 31}, {10, 22, 32}}},
    };
    for (const auto& [text, points] : cases) {
        GCloud cloud;
        cloud.LoadCloudCSLM(FileWith(text), ';', nullptr);
        ExpectPoints(cloud, points);
    }
    // A blank line has one field instead of two, the next has three, and the last goes on behind
    // its closing quote. The row read before the exception stays in the cloud.
    for (const char* bad : {"\n", "1;2;3\n", "\"1\"x;2\n"}) {
        GCloud cloud;
        EXPECT_THROW(cloud.LoadCloudCSLM(FileWith(std::string("y;z\n1;2\n") + bad), ';', nullptr), E_UnknownFormat);
        ExpectPoints(cloud, {{0, 1, 2}});
    }
}

TEST(DelimitedLine, KnowsQuotes) {
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"", {""}},
        {"a;;b;\n", {"a", "", "b", ""}},
        {R"("a;b";"c""d";"";e"f)", {"a;b", "c\"d", "", "e\"f"}},
        {"\"open;\n", {"open;"}},
    };
    Collection::TableSimpleOf<char> fields;
    // Taken by value, as the split writes into the line and the cases are const.
    for (auto [line, expected] : cases) {
        EXPECT_EQ(SplitDelimitedLine(line.data(), ';', fields), 0);
        EXPECT_EQ(std::vector<std::string>(fields.begin(), fields.end()), expected);
    }
}

TEST_F(HeightGrids, SurviveDamage) {
    const QuietLog quiet;
    const auto use = [](const GCloud& cloud, const std::string& path) {
        cloud.GetMaxDimension();
        EXPECT_EQ(cloud.SaveNSD(path, nullptr), 0);
    };
    // The step of 1e208 and the height of 4e38, which is beyond the range of float, make measuring
    // and saving face extreme coordinates too.
    FileWith("ncols 2\nnrows 2\nxllcorner 1\nyllcorner 2\ncellsize 1e208\n1 2\n3 4e38\n");
    ForEachDamage(m_Path, [&](const std::string& path) {
        GCloud cloud;
        cloud.LoadCloudESRI(path, nullptr);
        use(cloud, path);
    });
    ForEachDamage(FileWith("Xcv =1\n\"y\"\"\";a;b\n1;\"2\";3\n2;4;5\n"), [&](const std::string& path) {
        GCloud cloud;
        // A damaged table may be refused, but with no other exception. The rows added before that
        // must still make a usable cloud.
        try {
            cloud.LoadCloudCSLM(path, ';', nullptr);
        } catch (const E_UnknownFormat&) {
        }
        use(cloud, path);
    });
}

}  // namespace
}  // namespace kyl::IO::Cloud
