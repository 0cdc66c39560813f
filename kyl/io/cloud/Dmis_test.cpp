
/*
 * Checks the DMIS output by its exact text and by loading it again. Each test works on the
 * fixture's file, first saving or filling it and then comparing the points that come back.
 */
#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/CloudFiles.h"
#include "kyl/testing/Clouds.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing;
using Dmis = CloudFileTest;

TEST_F(Dmis, PointsReturnAlsoFromAnAppendedFile) {
    ASSERT_EQ(Clouds::From({{1, 2, 3}, {-4.5, 0, 123456}}).Convert().SaveDmis(m_Path, "P1", 0, nullptr), 0);
    const std::string text = ReadText(m_Path);
    EXPECT_TRUE(text.starts_with("TEXT/OUTFIL,'(a) P1'\nTEXT/OUTFIL,'(b) '\nTEXT/OUTFIL,'(c) ")) << text;
    EXPECT_TRUE(
        text.ends_with("0.9938597 0\n"
                       "/    1.000000,   2.000000,   3.000000,          0,          0,          1\n"
                       "/   -4.500000,   0.000000,123456.000000,          0,          0,          1\n"
                       "ENDAT\n\n"))
        << text;

    // The second save appends a whole header and end behind the first. Its label holds a line that
    // would pass for a point if the break were kept, yet just 7, 8, 9 may be added.
    ASSERT_EQ(Clouds::From({{7, 8, 9}}).Convert().SaveDmis(m_Path, "no point\n/ 1 1 1 0 0 1", 1, nullptr), 0);
    GCloud cloud;
    cloud.LoadCloudDmis(m_Path);
    ExpectPoints(cloud, {{1, 2, 3}, {-4.5, 0, 123456}, {7, 8, 9}});
    EXPECT_EQ(cloud.SaveDmis(m_Missing, "", 0, nullptr), 1);
    EXPECT_THROW(cloud.LoadCloudDmis(m_Missing), Exception::EFileError::E_ImpossibleToOpenFile);
}

TEST_F(Dmis, PointsThatAreNotFiniteAreLeftOut) {
    const PointCloud cloud = Clouds::From({{1, 2, 3}, {4, std::nan(""), 6}, {7, 8, 9}});
    EXPECT_EQ(cloud.Convert().SaveDmis(m_Path, "", 0, nullptr), GCloud::SaveResult::PointsLeftOut);
    EXPECT_EQ(ReadText(m_Path).find("nan"), std::string::npos);
    GCloud loaded;
    loaded.LoadCloudDmis(m_Path);
    ExpectPoints(loaded, {{1, 2, 3}, {7, 8, 9}});
}

TEST_F(Dmis, OnlyStatementsOfSixNumbersBehindTheHeaderArePoints) {
    GCloud cloud;
    // Refused in turn: a point before the header, a blank before the slash, five numbers, seven
    // numbers, and an infinite one. The exponent in 3e1, the carriage return and the missing blank
    // in "/4" do no harm.
    cloud.LoadCloudDmis(
        FileWith("/ 9,9,9,0,0,1\nTEXT/OUTFIL\n/ 1,2,3e1,0,0,1\r\n / 9,9,9,0,0,1\n/ 9,9,9,0,0\n"
                 "/ 9,9,9,0,0,1,1\n/ -inf,9,9,0,0,1\n/4,5,6,0,0,1"));
    ExpectPoints(cloud, {{1, 2, 30}, {4, 5, 6}});
    ForEachDamage(m_Path, [&](const std::string& path) {
        GCloud damaged;
        damaged.LoadCloudDmis(path);
        damaged.GetMaxDimension();
        // Which points survive the damage is left open. Result 0 still demands that those loaded
        // are finite, as SaveDmis would otherwise report points left out.
        EXPECT_EQ(damaged.SaveDmis(path, "", 0, nullptr), 0);
    });
}

}  // namespace
}  // namespace kyl::Data::Cloud
