/*
 * Checks that point clouds pass from Ptx text into GCloud objects and back. The tests put a text
 * together from headers and cells, load it into the table of clouds that the fixture holds, and
 * look at points, values, colours and result codes; others save clouds and read the file again.
 * Each call of Load empties the table first, so a cloud that is needed after a further load has to
 * be copied before it.
 */
#include <gtest/gtest.h>

#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/testing/CloudFiles.h"

namespace kyl::Data::Cloud {
namespace {

using Attribute::CloudPatch;

class Ptx : public Testing::CloudFileTest {
protected:
    int Load(const std::string& text, unsigned maxPoints = 0) {
        m_Clouds.DeleteAll();
        return GCloud::LoadCloudPtx(FileWith(text), m_Clouds, nullptr, maxPoints, 1);
    }
    Collection::TableSimpleDOf<GCloud> m_Clouds;
};

const std::string Still = "1 0 0 0\n0 1 0 0\n0 0 1 0\n0 0 0 1\n";
// The last row is the shift, and a point multiplies the others from the left: the cell 0 2 3 gives
// 2 * (-1 0 0) + 3 * (0 0 1) plus the shift, which is 599998 5000000 403.
const std::string Turned = "0 1 0 0\n-1 0 0 0\n0 0 1 0\n600000 5000000 400 1\n";

std::string Header(int columns, int rows, const std::string& placement = Still) {
    return std::to_string(columns) + "\n" + std::to_string(rows) + "\n0 0 0\n1 0 0\n0 1 0\n0 0 1\n" + placement;
}

// The second cell, 0 0 0, stands for no point, so three cells give two points.
const std::string TwoScans = Header(1, 3, Turned) + "1 0 0 0.25\r\n0 0 0 0.9\r\n0 2 3 0.75\r\n" + Header(2, 1) +
                             "1 2 3 0.2 255 -5 17\n4 5 6 0.4 1 2 3\n";

TEST_F(Ptx, EachScanIsACloud) {
    ASSERT_EQ(Load(TwoScans + "\n"), 0);
    ASSERT_EQ(m_Clouds.size(), 2u);
    const GCloud &first = *m_Clouds[0], &second = *m_Clouds[1];
    ExpectPoints(first, {{600000, 5000001, 400}, {599998, 5000000, 403}});
    EXPECT_EQ(first.GetType(), GCloud::FloatValue);
    // The 0.9 belongs to the empty cell and so doesn't widen the range.
    EXPECT_EQ(RangeOf(first), std::pair(0.25f, 0.75f));
    EXPECT_TRUE(All<CloudPatch>(first).at(0).Position.IsEqual({600000, 5000000, 400}));

    EXPECT_EQ(second.GetType(), GCloud::Intensity);
    EXPECT_EQ(second.GetExtraDataCount(), 1u);
    EXPECT_EQ(ColorOf(second, 0), (Rgb{250, 0, 17}));
    EXPECT_FLOAT_EQ(ValueOf(second, 1), 0.4f);
    EXPECT_EQ(All<CloudPatch>(second).at(0).Id, 1u);
}

TEST_F(Ptx, IntensitiesThatTellNothingAreDropped) {
    // In the first two cases the intensities are equal and get dropped. In the others they differ
    // but all cells are empty: the load still succeeds, with a cloud that has a type and no
    // points.
    const std::tuple<const char*, int, unsigned> cases[] = {
        {"1 2 3 0.5 \n4 5 6 0.5\n", GCloud::NoValue, 2},  // a blank at the end is no colour
        {"1 2 3 0.5 1 2 3\n4 5 6 0.5 1 2 3\n", GCloud::RgbColor, 2},
        {"0 0 0 0.5\n0 0 0 0.7\n", GCloud::FloatValue, 0},
        {"0 0 0 0.5 0 0 0\n0 0 0 0.7 0 0 0\n", GCloud::RgbColor, 0},
    };
    for (const auto& [cells, type, count] : cases) {
        SCOPED_TRACE(cells);
        ASSERT_EQ(Load(Header(1, 2) + cells), 0);
        EXPECT_EQ(m_Clouds[0]->GetType(), type);
        EXPECT_EQ(m_Clouds[0]->GetNumber(), count);
        EXPECT_EQ(m_Clouds[0]->GetExtraDataCount(), type == GCloud::NoValue ? 0u : 1u);
    }
}

TEST_F(Ptx, ThinningOut) {
    // Intensity and blue come from the cell's own y and x, so a point that took the data of
    // another cell during the thinning would show.
    const auto cells =
        SquareOfLines(70, [](int x, int y) { return " " + std::to_string(100 + y) + " 0 0 " + std::to_string(x); });
    ASSERT_EQ(Load(Header(70, 70) + cells, 500), 0);
    const GCloud& cloud = *m_Clouds[0];
    EXPECT_TRUE(cloud.GetNumber() > 490 && cloud.GetNumber() <= 500) << cloud.GetNumber();
    EXPECT_TRUE(cloud.IsScanningPositionDefinedOnAllPoints());
    for (std::size_t i = 0; i < cloud.GetNumber(); ++i) {
        EXPECT_EQ(ColorOf(cloud, i)[2], std::lround(cloud.GetPoint(i).x));
        EXPECT_NEAR(ValueOf(cloud, i), 100 + cloud.GetPoint(i).y, 0.3);
    }
}

TEST_F(Ptx, Failures) {
    // No columns, one cell of four, no cell of one, and a header that ends early: the two whole
    // scans before them stay.
    for (const std::string& rest :
         {Header(0, 5), Header(2, 2) + "1 2 3 4\n", Header(1, 1), std::string("1\n1\n0 0 0\n")}) {
        EXPECT_EQ(Load(TwoScans + rest), 1) << rest;
        EXPECT_EQ(m_Clouds.size(), 2u);
    }
    EXPECT_EQ(GCloud::LoadCloudPtx(m_Missing, m_Clouds, nullptr, 0, 0), 1);
    EXPECT_EQ(m_Clouds[0]->SavePtx(m_Missing, 0, nullptr), 1);
    EXPECT_EQ(m_Clouds[0]->TransferFloatDataToColorVal(0.0f, 1.0f), 1);  // it has no colours
    EXPECT_EQ(m_Clouds[1]->TransferFloatDataToColorVal(0.0f, 1.0f), 1);  // nothing is left to transfer

    General::Thermometer stopped;
    stopped.RequestStop();
    // TextProgress heeds no stop in a file below 1'000'000 bytes, so the blanks lift this one
    // above that. A stop leaves no cloud, unlike a broken scan.
    EXPECT_EQ(GCloud::LoadCloudPtx(FileWith(TwoScans + std::string(1'000'000, ' ')), m_Clouds, &stopped, 0, 0), 2);
    EXPECT_TRUE(m_Clouds.empty());
}

TEST_F(Ptx, ScansComeBack) {
    ASSERT_EQ(Load(TwoScans), 0);
    const GCloud first = *m_Clouds[0], second = *m_Clouds[1];
    ASSERT_EQ(first.SavePtx(m_Path, 0, nullptr), 0);
    const std::string text = Testing::ReadText(m_Path);
    EXPECT_TRUE(text.starts_with("1\n3\n600000.000000 5000000.000000 400.000000\n1.000000 0.000000 0.000000\n"))
        << text;
    // Points are written relative to the scanner, 599998 - 600000 = -2, and intensities are
    // stretched over their range: 0.25 becomes 0 and 0.75 becomes 1. The last row only fills the
    // grid; as 0 0 0 it is dropped on loading.
    EXPECT_TRUE(
        text.ends_with("0.000000 0.000000 1.000000 0\n600000.000000 5000000.000000 400.000000 1\n"
                       "0.000000 1.000000 0.000000 0.000000\n-2.000000 0.000000 3.000000 1.000000\n"
                       "0.000000 0.000000 0.000000 0.500000\n"))
        << text;

    ASSERT_EQ(second.SavePtx(m_Path, 1, nullptr), 0);
    ASSERT_EQ(Load(Testing::ReadText(m_Path)), 0);
    ASSERT_EQ(m_Clouds.size(), 2u);
    ExpectPoints(*m_Clouds[0], {first.GetPoint(0), first.GetPoint(1)});
    EXPECT_EQ(ColorOf(*m_Clouds[1], 0), ColorOf(second, 0));
    EXPECT_EQ(ValueOf(*m_Clouds[1], 1), 1.0f);
}

TEST_F(Ptx, EachPointWithAScannerIsWrittenOnce) {
    // Its height keeps the first point from being written as an empty cell: relative to the
    // scanner, 0 0 0 is 0 0 -5.
    const GPointDouble scanner(0, 0, 5);
    GCloud cloud;
    cloud.NewPatch(7, nullptr, nullptr, nullptr);
    cloud.NewStripe("", {0, 0, 1}, nullptr);
    cloud.AddPointInMemory(GPointDouble(9, 9, 9));
    cloud.NewPatch(0, &scanner, nullptr, nullptr);
    cloud.NewStripe("", {0, 0, 1}, &scanner);
    Points points;
    for (int i = 0; i < 10; ++i) cloud.AddPointInMemory(points.emplace_back(i, 0, 0));

    // The point 9 9 9 lies in a patch without a scanner and is left out, which gives 5. The other
    // ten go into 2 * 6 cells.
    EXPECT_EQ(cloud.SavePtx(m_Path, 0, nullptr), 5);
    EXPECT_TRUE(Testing::ReadText(m_Path).starts_with("2\n6\n"));
    const std::string file = Testing::ReadText(m_Path);
    ASSERT_EQ(Load(file), 0);
    ExpectPoints(*m_Clouds[0], points);

    GCloud nowhere;  // nothing of it can be written: the older file stays
    nowhere.AddPointInMemory(GPointDouble(1, 2, 3));
    EXPECT_EQ(nowhere.SavePtx(m_Path, 0, nullptr), 5);
    EXPECT_EQ(Testing::ReadText(m_Path), file);
}

TEST_F(Ptx, DamagedFiles) {
    Testing::ForEachDamage(FileWith(TwoScans), [](const std::string& path) {
        Collection::TableSimpleDOf<GCloud> clouds;
        EXPECT_LE(GCloud::LoadCloudPtx(path, clouds, nullptr, 1, 1), 1);
    });
}

}  // namespace
}  // namespace kyl::Data::Cloud
