/*
 * Checks the text that SaveAscii writes by loading a small text, saving the cloud and comparing
 * the file. Loading and saving share one path, so the file holds the input until a save replaces
 * it, which lets a test see that a refused format left it alone. The expected texts have one
 * decimal, as the fixture asks for.
 */
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/testing/CloudFiles.h"
#include "kyl/testing/HardInput.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing;

class AsciiWriter : public CloudFileTest {
protected:
    GCloud CloudOf(const std::string& text, const char* format) const {
        GCloud cloud;
        cloud.LoadCloudAscii(FileWith(text), format, " ", 0, 0, nullptr, 0);
        return cloud;
    }
    std::string TextOf(const GCloud& cloud, int options, const char* format, char separator = ' ') const {
        EXPECT_EQ(cloud.SaveAscii(m_Path, static_cast<unsigned short>(separator), nullptr, options, format, 1), 0);
        return ReadText(m_Path);
    }
};

TEST_F(AsciiWriter, WritesWhatTheCloudHas) {
    // Each text is already in the form the writer gives it, so that it must come back unchanged.
    // -1 in a header stands for no patch.
    const std::pair<const char*, const char*> cases[] = {
        {"XYZ", "1.0 2.0 -3.5\n4.0 5.0 6.0\n"},
        {"XYZI", "1.0 2.0 3.0 0.5\n4.0 5.0 6.0 _\n7.0 8.0 9.0 -2.0\n"},
        {"XYZI", "1.0 2.0 3.0 7.0\n4.0 5.0 6.0 7.0\n"},  // values without a range
        {"XYZRGB", "1.0 2.0 3.0 255 0 17\n"},
        {"XYZIRGB", "1.0 2.0 3.0 1.0 255 0 17\n4.0 5.0 6.0 3.0 1 2 3\n"},
        {"OXYZUVW", "Säule 1.0 2.0 3.0 0.0 0.6 0.8\nb 4.0 5.0 6.0 -1.0 0.0 0.0\n"},
        {"XYZ",
         "A##4##4##0.000000##0.000000##1.000000\n1.0 2.0 3.0\n"
         "B##4##4##0.000000##1.000000##0.000000\n4.0 5.0 6.0\n4.0 5.0 7.0\n"
         "C##9##9##1.000000##0.000000##0.000000\n7.0 8.0 9.0\n"},
        {"XYZ", "A##-1##-1##0.000000##0.000000##1.000000\n1.0 2.0 3.0\n"},
    };
    for (const auto& [format, text] : cases) {
        const int options = *format == 'O' ? GCloud::SaveNames | GCloud::SaveScanningDirections : GCloud::SaveStripes;
        EXPECT_EQ(TextOf(CloudOf(text, format), options, nullptr), text);
    }
}

TEST_F(AsciiWriter, FollowsAGivenFormat) {
    const GCloud cloud = CloudOf("name 1 2 3 255 0 51\n", "OXYZRGB");
    // Blue is 51: b gives 51 / 255 = 0.2 and B gives 51, while ? leaves no column.
    EXPECT_EQ(TextOf(cloud, 0, "?ZX?bgrB?", ';'), "3.0;1.0;0.2;0.0;1.0;51\n");
    EXPECT_EQ(TextOf(cloud, 0, "XOY", ';'), "1.0;;2.0\n");
    EXPECT_EQ(TextOf(cloud, GCloud::SaveNames, "XOY", ';'), "1.0;name;2.0\n");
}

TEST_F(AsciiWriter, RefusesAFormatBeforeItTouchesTheFile) {
    const GCloud cloud = CloudOf("1 2 3\n", "XYZ");
    // The cloud has only positions, so values, colours and directions are refused, as are an
    // unknown letter, small x, y and z, and no letters at all.
    for (const char* format : {"XYZI", "XYZR", "XYZb", "XYZUVW", "XYZQ", "xyz", ""}) {
        EXPECT_EQ(cloud.SaveAscii(m_Path, ' ', nullptr, GCloud::SaveScanningDirections, format, 3), 4) << format;
        EXPECT_EQ(ReadText(m_Path), "1 2 3\n");
    }
    EXPECT_EQ(cloud.SaveAscii(m_Missing, ' ', nullptr, 0, nullptr, 3), 1);
}

TEST_F(AsciiWriter, WritesALineForEachPointOfHardInput) {
    for (const auto& [name, cloud] : HardInput::Clouds()) {
        // A precision of 1000 is cut to 100 decimals.
        ASSERT_EQ(cloud.Convert().SaveAscii(m_Path, ' ', nullptr, 7, nullptr, 1000), 0) << name;
        EXPECT_EQ(std::size_t(std::ranges::count(ReadText(m_Path), '\n')), cloud.GetPointCount()) << name;
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
