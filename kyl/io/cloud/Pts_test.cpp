/*
 * Loads short PTS texts through GCloud::LoadCloudPts and checks points, value types, ranges and
 * colours, then writes clouds with SavePts and compares the text. The fixture keeps the clouds of
 * the latest load in m_Clouds, and the next load deletes them, so a reference into that table is
 * good only until then. The last two tests turn to failures and damaged files, where the numeric
 * results count.
 */
#include <gtest/gtest.h>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/testing/CloudFiles.h"
#include "kyl/testing/HandledExceptions.h"

namespace kyl::Data::Cloud {
namespace {

class Pts : public Testing::CloudFileTest {
protected:
    // The returned list has to exist exactly when the result is 0. It is deleted here, while its
    // clouds live on in m_Clouds.
    int LoadFile(const std::string& path, bool splitBlocks = false, unsigned maxPoints = 0) {
        m_Clouds.DeleteAll();
        Collection::TableSimpleOf<GCloud>* clouds = nullptr;
        const int result = GCloud::LoadCloudPts(path, splitBlocks, clouds, nullptr, maxPoints);
        EXPECT_EQ(clouds != nullptr, result == 0);
        if (clouds) m_Clouds.Add(*clouds);
        delete clouds;
        return result;
    }
    GCloud Load(const std::string& text) {
        EXPECT_EQ(LoadFile(FileWith(text)), 0);
        return m_Clouds.size() == 1 ? *m_Clouds[0] : GCloud();
    }
    Collection::TableSimpleDOf<GCloud> m_Clouds;
};

// From 0 to -1535 is within the usual range, so the last value becomes 1 - 1535 / 2047, about
// 0.25, whereas 10 to 500 stays as it is. A channel of 200 in the first line rules out fractions
// for the second, so 0.5 1 300 becomes 0, 1 and the low byte 300 - 256 = 44.
TEST_F(Pts, TheCountOfNumbersTellsWhatTheyAre) {
    const struct {
        const char* text;
        int type;
        float min, max, last;  // of the values
        Rgb colour;            // of the last point
    } cases[] = {
        {"2\n1 2 3\n4,5,6\n\n", GCloud::NoValue, 0, 0, 0, {}},
        {"0\n1\n1 2 3 7\n1\n4 5 6 7", GCloud::NoValue, 0, 0, 0, {}},
        {"2\n1 2 3 1 2 3 4 5\n4 5 6 1 2 3 4 5\n", GCloud::NoValue, 0, 0, 0, {}},
        {"2\n1 2 3 10\n4 5 6 500\n", GCloud::FloatValue, 10, 500, 500, {128, 128, 128}},
        {"2\n1 2 3 0\n4 5 6 -1535\n", GCloud::FloatValue, 0, 1, 0.25f, {128, 128, 128}},
        {"2\n1 2 3 0 0 0\n4 5 6 0.5 1 -1\n", GCloud::RgbColor, 0, 0, 0, {127, 255, 0}},
        {"2\n1 2 3 200 0 0 0 0 1\n4 5 6 0.5 1 300 0 0 1\n", GCloud::RgbColor, 0, 0, 0, {0, 1, 44}},
        {"2\r\n1 2 3 -2047 7 8 9\r\n4 5 6 -1024 7 8 9\r\n", GCloud::Intensity, 0, 1, 0.5f, {7, 8, 9}},
        {"2\n1 2 3 3 7 8 9 0 0 1\n4 5 6 5 7 8 9 0 0 1\n", GCloud::Intensity, 3, 5, 5, {7, 8, 9}},
    };
    for (const auto& [text, type, min, max, last, colour] : cases) {
        SCOPED_TRACE(text);
        const GCloud cloud = Load(text);
        ExpectPoints(cloud, {{1, 2, 3}, {4, 5, 6}});
        ASSERT_EQ(cloud.GetType(), type);
        // Colours or values count as one; the intensities kept beside them while reading must be
        // gone.
        EXPECT_EQ(cloud.GetExtraDataCount(), type == GCloud::NoValue ? 0u : 1u);
        EXPECT_EQ(RangeOf(cloud), std::pair(min, max));
        if (min < max) {
            EXPECT_NEAR(ValueOf(cloud, 1), last, 1e-3);
        }
        if (type != GCloud::NoValue) {
            EXPECT_EQ(ColorOf(cloud, 1), colour);
        }
    }
    // The word 1-2 yields just the 1, so the line has two numbers, x and y, and z is 0.
    ExpectPoints(Load("1\n1-2 3\n"), {{1, 3, 0}});
}

TEST_F(Pts, BlocksApart) {
    ASSERT_EQ(LoadFile(FileWith("2\n1 2 3 10\n1 2 3 20\n1\n4 5 6 30\n1\n7 8 9\n"), true), 0);
    ASSERT_EQ(m_Clouds.size(), 3u);
    EXPECT_EQ(RangeOf(*m_Clouds[0]), std::pair(10.0f, 20.0f));
    // The range spans the blocks so far, though this cloud has only the value 30.
    EXPECT_EQ(RangeOf(*m_Clouds[1]), std::pair(10.0f, 30.0f));
    EXPECT_EQ(m_Clouds[2]->GetType(), GCloud::NoValue);

    for (const bool splitBlocks : {false, true}) {
        EXPECT_EQ(LoadFile(FileWith(""), splitBlocks), 0);
        // Without splitting, the one cloud is handed over at the end even if no block came.
        EXPECT_EQ(m_Clouds.size(), splitBlocks ? 0u : 1u);
    }
}

TEST_F(Pts, ThinningOut) {
    // The intensity depends on x alone, so a point can be checked whichever ones remain.
    const std::string block =
        "2500\n" + SquareOfLines(50, [](int x, int) { return " " + std::to_string(-40 * x) + " 2 2 2"; });
    ASSERT_EQ(LoadFile(FileWith(block + block), false, 200), 0);
    const GCloud& cloud = *m_Clouds[0];
    EXPECT_TRUE(cloud.GetNumber() > 190 && cloud.GetNumber() <= 200) << cloud.GetNumber();
    for (std::size_t i = 0; i < cloud.GetNumber(); ++i) {
        EXPECT_NEAR(ValueOf(cloud, i), 1.0 - 40.0 * cloud.GetPoint(i).x / 2047.0, 0.005);
    }
}

// Of 10, 15 and 20 the middle one gives 2047 * (20 - 15) / (10 - 20) = -1023.5, cut to -1023.
// Points without a value get 0.
TEST_F(Pts, Writing) {
    const std::pair<const char*, const char*> cases[] = {
        {"1\n1 2 3\n", "1\n1.000000 2.000000 3.000000 0\n"},
        {"1\n1 2 3 7 8 9\n", "1\n1.000000 2.000000 3.000000 0 7 8 9\n"},
        {"3\n0 0 0 10\n0 0 0 15\n0 0 0 20\n",
         "3\n0.000000 0.000000 0.000000 -2047\n0.000000 0.000000 0.000000 -1023\n0.000000 0.000000 0.000000 0\n"},
        {"2\n0 0 0 2 7 8 9\n0 0 0 4 9 8 7\n",
         "2\n0.000000 0.000000 0.000000 -2047 7 8 9\n0.000000 0.000000 0.000000 0 9 8 7\n"},
    };
    for (const auto& [read, written] : cases) {
        const GCloud cloud = Load(read);
        EXPECT_EQ(cloud.SavePts(m_Path, 0, nullptr), 0);
        EXPECT_EQ(cloud.SavePts(m_Path, 1, nullptr), 0);
        EXPECT_EQ(Testing::ReadText(m_Path), std::string(written) + written);
    }
}

TEST_F(Pts, Failures) {
    // In the last text a block with intensities follows one without, so they aren't there for all
    // points of the joined cloud.
    for (const char* text : {"1 2 3\n", "-1\n", "1\n", "1\n1\n", "1\n1 2 3 4 5\n", "2\n1 2 3\n1 2 3 4\n",
                             "1e30\n1 2 3\n", "1\n1 2 3\n2\n1 2 3 4 5 6 7\n1 2 3 5 5 6 7\n"}) {
        EXPECT_EQ(LoadFile(FileWith(text)), 3) << text;
    }
    EXPECT_EQ(LoadFile(m_Missing), 1);

    const GCloud cloud = Load("1\n1 2 3\n");
    EXPECT_EQ(cloud.SavePts(m_Missing, 0, nullptr), 1);
    EXPECT_EQ(cloud.SavePts("/dev/full", 0, nullptr), 4);
    const Testing::HandledExceptions handled;
    General::Thermometer stopped;
    stopped.RequestStop();
    EXPECT_EQ(cloud.SavePts(m_Path, 0, &stopped), 4);
    // The stopped save leaves the text that Load put there.
    EXPECT_EQ(Testing::ReadText(m_Path), "1\n1 2 3\n");
}

TEST_F(Pts, DamagedFiles) {
    FileWith("3\n1 2 3 -5 7 8 9\n4 5 1e38 -9 7 8 9\n7 8 9 1e39 0 0 1\n2\n1 2 3 -4\n1 2 3 -7\n1\n1 2\n");
    Testing::ForEachDamage(m_Path, [&](const std::string& path) {
        // With a maximum of one point, thinning out meets the damage too.
        for (const bool splitBlocks : {false, true}) EXPECT_NE(LoadFile(path, splitBlocks, 1), 2);
    });
}

}  // namespace
}  // namespace kyl::Data::Cloud
