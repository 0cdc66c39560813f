/*
 * Checks how text becomes a cloud, from the number in one field, through the columns found out
 * from the lines, to points with values, colours, names, stripes and patches. Most tests write a
 * short text to the fixture's file and load it through one of two overloads of LoadCloudAscii. One
 * finds out a format that isn't given and throws on failure; the other needs a format and
 * separators and returns a number. The last tests turn to thinned, stopped, big and damaged files.
 */
#include <gtest/gtest.h>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/AsciiColumns_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/CloudFiles.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::IO::Cloud {
namespace {

using namespace Data::Cloud;
using namespace Exception::EFileError;
using Attribute::CloudPatch;
using Attribute::CloudStripe;
using Data::Primitive::ColorValue;

class Ascii : public Testing::CloudFileTest {
protected:
    // A null format is found out from the text. Of the options, 1 keeps stripes and directions,
    // and 2 also takes lines with too few numbers.
    GCloud Detect(const std::string& text, unsigned options = 0, const char* format = nullptr) {
        GCloud cloud;
        cloud.LoadCloudAscii(FileWith(text), nullptr, 0, format, options);
        return cloud;
    }
};

// The first two stripes share patch 4, the third has patch 5. The second has a direction but no
// position.
const std::string Stripes =
    "first##4##4##0##0##2##1##2##3\n"
    "1 0 0\n"
    "2 0 0\n"
    "second##4##4##0##3##0\n"
    "3 0 0\n"
    "third##5##5##1##0##0##7##8##9\n"
    "4 0 0\n";

TEST_F(Ascii, NumbersInFields) {
    // A sign counts only right before the number: the minus in a-b3 belongs to the label, while
    // two signs give nothing. 1 2 and 1.2.3 give no number rather than their first.
    const std::pair<const char*, std::optional<double>> cases[] = {
        {"-1.5", -1.5},  {"2,5", 2.5},    {",5", 0.5},    {"1.5,", 1.5},   {"x=-1,5m", -1.5}, {" 7 ", 7.0},
        {"E12.5", 12.5}, {"-1e-2", -.01}, {"+1e+2", 100}, {"a-b3", 3.0},   {"1.2.3", {}},     {"1 2", {}},
        {"--1", {}},     {"++1", {}},     {"1e2e3", {}},  {"nothing", {}}, {"-.", {}},
    };
    for (const auto& [field, number] : cases) EXPECT_EQ(ParseNumberField(field), number) << field;
}

TEST_F(Ascii, ColumnsAreFoundOut) {
    // Without titles, three columns behind the position are told apart by their numbers. 0.6 0.8 0
    // has length 1 (0.36 + 0.64) and is a direction, as is 0.5 -0.5 0, since no colour is
    // negative; 0.5 0.5 0 has neither mark and is a colour in fractions. A title doesn't help
    // where the lines lack its column: intensity over three columns still gives XYZ.
    const std::pair<const char*, const char*> cases[] = {
        {"1 2\n", "XY"},
        {"x,y,z\n1 , 2 , 3\n", "XYZ"},
        {"1 2 3\n1 2 3 4\n", "XYZ"},
        {"1;2;3;4\r\n", "XYZI"},
        {"1 2 3 _\n", "XYZI"},
        {"1 2 3 4 wall_left\n", "XYZI"},
        {"1 2 3 4 5\n", "XYZ"},
        {"1 2 3 4 5 6 7 8 9\n1 2 3 4 5 6 7 8\n1 2\n", "XYZ"},
        {"1 2 3 255 0 0\n", "XYZRGB"},
        {"1 2 3 0.6 0.8 0\n", "XYZUVW"},
        {"1 2 3 0.5 -0.5 0\n", "XYZUVW"},
        {"1 2 3 0.5 0.5 0\n", "XYZrgb"},
        {"1 2 3 1 1 0\n1 2 3 0 1 1\n\n", "XYZrgb"},
        {"1 2 3 4 0 -1 0\n", "XYZIUVW"},
        {"1 2 3 4 0.5 1 0\n", "XYZIrgb"},
        {"1 2 3 4 255 1 0\n1 2 3 4 255 1 0\n1 2 3 4 255 1 0\n1 2 3 4 255 1 0\n", "XYZIRGB"},
        {"# 1 2\n# 3 4\n1 2 3\n", "XYZ"},
        {"only words\n1\n", ""},
        {"//X Y Z R G B Intensity\n1\n1 2 3 9 8 7 0.5\n1 2 3 9 8 7 0.5\n", "XYZRGBI"},
        {"id;Easting;Northing;Height\r\n1;2,5;3,5;4,5\r\n", "?XYZ"},
        {"# x y z nx ny nz red green blue class\n1 2 3 0 0 1 0.5 1 0 2\n", "XYZUVWrgb"},
        {"x y z intensity\n1 2 3\n", "XYZ"},
        {"x y z distance\n1 2 3 4\n", "XYZI"},
        {"\nNr;X [m];Y [m];Z [m]\n1;2;3;4\n", "?XYZ"},
        {",lon,lat,height,x,y,z\n0,1,2,3,4,5,6\n", "????XYZ"},
        {"x,y,z,nx,ny,nz,r,g,b\n1,2,3,0,0,1,,,\n1,2,3,0,0,1,9,9,9\n1,2,3,0,0,1,9,9,9\n", "XYZ"},
        {"(x=1 y=2 z=3)\n", "XYZ"},
        {"X,Y,Z,I,J,K\n1,2,3,0,0.6,0.8\n", "XYZUVW"},
        {"x y z dirx diry dirz\n1 2 3 0 0.6 0.8\n", "XYZUVW"},
        {"x y z i r n\n1 2 3 40 1 2\n", "XYZI"},
        {"x y z r\n1 2 3 40\n", "XYZI"},
        {"//X Y Z distance Nx Ny Nz\n1 2 3 4 0 -0.6 0.8\n", "XYZIUVW"},
        {"x y z class r g b\n1 2 3 4 50 60 70\n", "XYZIRGB"},
        {"x y z r g b i\n1 2 3 0 0 0 5\n", "XYZRGBI"},
    };
    for (const auto& [text, format] : cases) EXPECT_EQ(AsciiLayout::Detect(FileWith(text)).Format, format) << text;
}

TEST_F(Ascii, BlackMayBeginBytesAndFractions) {
    std::string black;
    // 0 0 0 fits bytes as well as fractions, so Detect has to read past all these lines. The 2
    // behind them can only be a byte, the 0.5 only a fraction.
    for (int i = 0; i < 100'000; ++i) black += "1 2 3 0 0 0\n";
    EXPECT_EQ(AsciiLayout::Detect(FileWith(black + "1 2 3 0 1 2\n")).Format, "XYZRGB");
    EXPECT_EQ(AsciiLayout::Detect(FileWith(black + "1 2 3 0 1 0.5\n")).Format, "XYZrgb");
    Testing::StoppingGauge stopped;
    EXPECT_THROW(AsciiLayout::Detect(FileWith(black), &stopped), Exception::E_Escape);
}

TEST_F(Ascii, ABinaryFileIsNoText) {
    using namespace std::string_literals;
    // The s suffix keeps the nulls, at which a plain literal would end when made into a string.
    // The lines of numbers behind them must not pass for a cloud.
    EXPECT_THROW(Detect("\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\1\0\n1 2 3\n4 5 6\n"s), E_UnknownFormat);
    const std::string nulls(5000, '\0');
    ExpectPoints(Detect("1 2 3\n4 5 6\n" + nulls), {{1, 2, 3}, {4, 5, 6}});
    ExpectPoints(Detect("1 2 3" + nulls), {{1, 2, 3}});
    // An octal escape takes at most three digits, so the null ends before the 4, which is the
    // first digit of the line.
    ExpectPoints(Detect("1 2 3\n\0004 5 6\n\0"s), {{1, 2, 3}, {4, 5, 6}});
}

TEST_F(Ascii, PointsAmongOtherText) {
    const std::string longLine = "4" + std::string(300, ' ') + "5 6\n";
    // The date would be a point if the # didn't make it a comment, 7 8 is too short, and -1-2 is
    // one field that counts as -1.
    const std::string text = "# made 2020 12 31\r\n(1e0; +2.0, .3e1)\r\n7 8\n\n" + longLine + "-1-2 0 0";
    ExpectPoints(Detect(text), {{1, 2, 3}, {4, 5, 6}, {-1, 0, 0}});
    // Option 2 lets 7 8 through: Z is 7, ? passes over the 8, and the missing x is 0.
    ExpectPoints(Detect("1 2 3\n7 8\n\n", 2, "Z?x"), {{3, 0, 1}, {0, 0, 7}});
    const std::string emptyLines(100'000, '\n');
    ExpectPoints(Detect(emptyLines + "1 2 3\n" + emptyLines + "4 5 6", 0, "XYZ"), {{1, 2, 3}, {4, 5, 6}});
}

TEST_F(Ascii, TitlesAreNoPoint) {
    const std::string numbers = "1 2 3 0 1 2 7 8\r\n4 5 6 0 1 2 7 8\r\n";
    for (const char* const titles : {"//X Y Z Number_Of_Returns Return_Number Scan_Angle GPS_Time Class\r\n",
                                     "//X Y Z C2C_distances C2C_X C2C_Y C2C_Z Class\r\n"})
        ExpectPoints(Detect(titles + numbers), {{1, 2, 3}, {4, 5, 6}});
    ExpectPoints(Detect("(x=1 y=2 z=3)\n(x=4 y=5 z=6)\n"), {{1, 2, 3}, {4, 5, 6}});
    ExpectPoints(Detect("(x 1 y 2 z 3)\n(x 4 y 5 z 6)\n"), {{1, 2, 3}, {4, 5, 6}});
}

TEST_F(Ascii, ACommaIsADecimalMarkWhereSomethingElsePartsTheColumns) {
    ExpectPoints(Detect("x;y;z\r\n1,5;-2,25;3\r\n4;5;6,125\r\n"), {{1.5, -2.25, 3}, {4, 5, 6.125}});
    ExpectPoints(Detect("1,5 2,25 3,0 7\n", 0, "XYZ"), {{1.5, 2.25, 3}});
    // Here the comma parts columns, also beside spaces: with a decimal comma, 1,2 3 would have
    // only two numbers.
    ExpectPoints(Detect("1,2,3\n4, 5, 6\n7,8.5 9\n1,2 3\n"), {{1, 2, 3}, {4, 5, 6}, {7, 8.5, 9}, {1, 2, 3}});
    ExpectPoints(Detect("1,2,3 4,5,6\n", 0, "XYZ"), {{1, 2, 3}});
}

TEST_F(Ascii, MapCoordinatesStayExactBesidePointsThatAreNowhere) {
    // A float has steps of 0.5 near 5648349.895, far too coarse for the 1e-5 asked for below. The
    // nan and the overflowing 1e999 must not spoil the exact points, yet both lines count as
    // points.
    const GCloud cloud =
        Detect("-nan 0 0\n665187.522 5648349.895 241.767\n1e999 0 0\n665180.366 5648347.104 241.992\n");
    ASSERT_EQ(cloud.GetNumber(), 4u);
    EXPECT_TRUE(cloud.GetPoint(1).IsEqual({665187.522, 5648349.895, 241.767}, 1e-5));
    EXPECT_TRUE(cloud.GetPoint(3).IsEqual({665180.366, 5648347.104, 241.992}, 1e-5));
}

TEST_F(Ascii, ColoursValuesAndDirections) {
    EXPECT_EQ(ColorOf(Detect("1 2 3 255 0 7\n"), 0), (Rgb{255, 0, 7}));
    // 0.2 gives 0.2 * 255 = 51, and the green that no column gives is 127.
    EXPECT_EQ(ColorOf(Detect("1 2 3 1 0.2\n", 0, "XYZrb"), 0), (Rgb{255, 127, 51}));

    GCloud values = Detect("1 2 3 0\n1 2 3 _\n1 2 3 5\n");
    EXPECT_EQ(values.GetType(), GCloud::FloatValue);
    EXPECT_EQ(RangeOf(values), std::pair(0.0f, 5.0f));
    EXPECT_NEAR(ValueOf(values, 1) / ColorValue::NoValue, 1.0f, 1e-6f);
    // Loading into a filled cloud adds points and widens the range, here from 0 to 5 to 0 to 9.
    // The gap stays out of it.
    values.LoadCloudAscii(FileWith("1 2 3 9\n1 2 3 _\n"), "XYZI", " ", 0, 0, nullptr, 0);
    EXPECT_EQ(values.GetNumber(), 5u);
    EXPECT_EQ(RangeOf(values), std::pair(0.0f, 9.0f));

    GCloud both = Detect("1 2 3 2 7 8 9\n1 2 3 4 7 8 9\n", 0, "XYZIRGB");
    both.LoadCloudAscii(FileWith("1 2 3 _ 1 1 1\n1 2 3 8 3 2 1\n"), nullptr, 0, "XYZIRGB", 0);
    // The second load goes on in the extra data of the first instead of adding its own, and a gap
    // keeps NoValue.
    EXPECT_EQ(both.GetExtraDataCount(), 1u);
    EXPECT_EQ(RangeOf(both), std::pair(2.0f, 8.0f));
    EXPECT_EQ((std::array{ValueOf(both, 1), ValueOf(both, 2), ValueOf(both, 3)}),
              (std::array{4.0f, ColorValue::NoValue, 8.0f}));
    EXPECT_EQ(ColorOf(both, 3), (Rgb{3, 2, 1}));

    const int direction = General::GetFactoryTypeId<Data::ExtraData::CloudScanDirExtraData>();
    EXPECT_FALSE(Detect("1 2 3 0.6 0.8 0\n").IsExtraDataDefinedOnAllPoints(direction));
    EXPECT_EQ(Detect("1 2 3 0.6 0.8 0\n", 1).BuildScanDirTable().at(0), GVector3(0.6, 0.8, 0));
}

TEST_F(Ascii, GivenSeparators) {
    FileWith("9;9;9;9;9\n\"P 1\";1.5;2,5;3;?\nshort\nP2;1;x;3;4\nP3;1000;2000\nP4;;4;5;6\r\n");
    GCloud cloud;
    // The first line is skipped, and two separators in a row count as one, so P4 has its 4 as x.
    // The other lines lack a number for x, y or z and give neither point nor name.
    EXPECT_EQ(cloud.LoadCloudAscii(m_Path, "OXYZ?", ";", '"', 1, nullptr, 0), 1);
    ExpectPoints(cloud, {{1.5, 2.5, 3}, {4, 5, 6}});
    std::vector<General::KylString> names;
    for (const auto& name : CloudRange(cloud, Component::ReadExtraData<Data::ExtraData::CloudNameExtraData>())) {
        names.push_back(name);
    }
    EXPECT_EQ(names, (std::vector<General::KylString>{"P 1", "P4"}));

    EXPECT_EQ(cloud.LoadCloudAscii(m_Path, "?XYZ", ";", 0, 0, nullptr, 0), 1);  // without a title
    EXPECT_EQ(cloud.GetNumber(), 5u);
}

TEST_F(Ascii, HeadersBeginStripesAndPatches) {
    GCloud given;
    EXPECT_EQ(given.LoadCloudAscii(FileWith(Stripes), "XYZ", " ", 0, 1, nullptr, 0), 0);
    for (const GCloud& cloud : {given, Detect(Stripes, 1)}) {
        const auto stripes = All<CloudStripe>(cloud);
        ASSERT_EQ(stripes.size(), 3u);
        EXPECT_TRUE(stripes[0].Name == "first" && stripes[0].Last == 1 && stripes[0].Position.IsEqual({1, 2, 3}));
        // The direction 0 3 0 is brought to length 1.
        EXPECT_TRUE(stripes[1].Orientation == GVector3(0, 1, 0) && !stripes[1].Position.IsValid());
        const auto patches = All<CloudPatch>(cloud);
        ASSERT_EQ(patches.size(), 2u);
        EXPECT_TRUE(patches[1].Id == 5 && patches[1].First == 3 && patches[1].Position.IsEqual({7, 8, 9}));
    }
    EXPECT_TRUE(All<CloudStripe>(Detect(Stripes)).empty());
    given.LoadCloudAscii(FileWith(Stripes), nullptr, 0, nullptr, 1 | 4);
    // The second load adds its three stripes, while with option 4 the patches stay at two.
    EXPECT_EQ(All<CloudStripe>(given).size(), 6u);
    EXPECT_EQ(All<CloudPatch>(given).size(), 2u);
}

TEST_F(Ascii, ThinnedPointsKeepAllThatIsTheirs) {
    FileWith(SquareOfLines(100, [](int x, int y) {
                 // Value, red and stripe name all tell the row or column, so that each kept point
                 // can be checked against its own coordinates. x = 100 ends a row and brings the
                 // next header along.
                 const std::string next = x < 100 ? "" : "\nrow" + std::to_string(y + 1) + "##0##0##0##0##1";
                 return " " + std::to_string(100 + y) + " " + std::to_string(x) + " 0 0" + next;
             }).insert(0, "row1##0##0##0##0##1\n"));
    for (const unsigned most : {31u, 300u}) {
        SCOPED_TRACE(most);
        GCloud cloud;
        cloud.LoadCloudAscii(m_Path, nullptr, most, nullptr, 1);
        EXPECT_TRUE(cloud.GetNumber() + 10 > most && cloud.GetNumber() <= most) << cloud.GetNumber();
        EXPECT_LE(cloud.GetNumberGlobal(), 2 * most);
        EXPECT_EQ(RangeOf(cloud), std::pair(101.0f, 200.0f));
        std::size_t inStripes = 0;
        for (const CloudStripe& stripe : All<CloudStripe>(cloud)) {
            for (std::size_t i = stripe.First; i <= stripe.Last; ++i, ++inStripes) {
                const GPointDouble point = cloud.GetPoint(i);
                EXPECT_EQ(stripe.Name, "row" + std::to_string(std::lround(point.y)));
                EXPECT_EQ(ColorOf(cloud, i)[0], std::lround(point.x));
                // Rows differ by 1 in value, so 0.4 still tells neighbours apart.
                EXPECT_NEAR(ValueOf(cloud, i), 100 + point.y, 0.4);
            }
        }
        EXPECT_EQ(inStripes, cloud.GetNumber());
    }
}

TEST_F(Ascii, BigFilesShowProgressAndCanBeStopped) {
    FileWith(SquareOfLines(100, [](int, int) { return std::string(100, ' '); }));
    General::Thermometer whole, stopped("", [&](double fraction, const auto&) {
        if (fraction > 0.5) stopped.RequestStop();
    });
    GCloud().LoadCloudAscii(m_Path, &whole, 0, nullptr, 0);
    EXPECT_EQ(whole.GetPosition(), 1.0);
    GCloud cloud;
    EXPECT_THROW(cloud.LoadCloudAscii(m_Path, &stopped, 0, nullptr, 0), Exception::E_Escape);
    // The points read before the stop stay in the cloud: a little over half of them, from 5000 to
    // 6000.
    EXPECT_NEAR(double(cloud.GetNumber()), 5500.0, 500.0);

    General::Thermometer small;
    GCloud().LoadCloudAscii(FileWith("1 2 3\n"), &small, 0, nullptr, 0);
    EXPECT_EQ(small.GetPosition(), 1.0);
}

// With a maximum, even one that isn't reached, points are stored one by one.
TEST_F(Ascii, ManyPointsAreStoredAsOneByOne) {
    std::string text = "first##4##4##0##0##2##1##2##3\n";
    for (int i = 0; i < 140'000; ++i) {
        // A new stripe and patch in the middle, and 1e38 in every thousandth y, must come out the
        // same in both ways of storing.
        if (i == 70'000) text += "second##5##5##0##3##0\n";
        text += std::to_string(1e6 + i * 0.5) + (i % 1000 == 0 ? " 1e38" : " 2") + " 3 " + std::to_string(i % 77);
        text += " " + std::to_string(i % 256) + " 0 9\n";
    }
    FileWith(text);
    // The cast gives the list one element type, which nullptr beside literals would not.
    for (const char* const format : {static_cast<const char*>(nullptr), "XYZ", "XYZI"}) {
        SCOPED_TRACE(format ? format : "found out, with headers");
        GCloud many, oneByOne;
        many.LoadCloudAscii(m_Path, nullptr, 0, format, 1);
        oneByOne.LoadCloudAscii(m_Path, nullptr, 1'000'000, format, 1);
        EXPECT_GE(many.GetNumber(), 140'000u);
        EXPECT_TRUE(GCloud::IsEqual(many, oneByOne));
    }
}

TEST_F(Ascii, Failures) {
    GCloud cloud;
    EXPECT_THROW(cloud.LoadCloudAscii(m_Missing, nullptr, 0, nullptr, 0), E_ImpossibleToOpenFile);
    EXPECT_THROW(Detect("no numbers\n"), E_UnknownFormat);
    EXPECT_THROW(Detect("1 2 3\n", 0, ""), E_UnknownFormat);
    EXPECT_EQ(cloud.LoadCloudAscii(m_Missing, "XYZ", " ", 0, 0, nullptr, 0), 1);
    // m_Path still holds 1 2 3 from the Detect above, so what fails is the format: X lacks y and
    // z, and this overload doesn't find out a null one.
    EXPECT_EQ(cloud.LoadCloudAscii(m_Path, "X", " ", 0, 0, nullptr, 0), 1);
    EXPECT_EQ(cloud.LoadCloudAscii(m_Path, nullptr, " ", 0, 0, nullptr, 0), 1);
    EXPECT_EQ(cloud.GetNumber(), 0u);
}

TEST_F(Ascii, DamagedFiles) {
    FileWith(
        "a##1##1##0##0##1##1##2##3\n1 2 3 4 9 8 7\n1e38 2,5 3 _ 9 8 7\nb##2##2\n4 5 6 1e39 1 2 3\n7 8 9 1 1 2 3\n");
    Testing::ForEachDamage(m_Path, [](const std::string& path) {
        GCloud cloud;
        cloud.LoadCloudAscii(path, "XYZIRGO", " ", '7', 1, nullptr, 1);
        try {
            // Whatever the first load left, the cloud may hold at most 2 points at the end, and
            // only an unknown format may be thrown.
            cloud.LoadCloudAscii(path, nullptr, 2, nullptr, 3);
        } catch (const E_UnknownFormat&) {
        }
        EXPECT_LE(cloud.GetNumber(), 2u);
    });
}

}  // namespace
}  // namespace kyl::IO::Cloud
