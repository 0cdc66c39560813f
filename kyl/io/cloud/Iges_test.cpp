/*
 * Checks IGES output by taking the file apart again. The fixture picks the lines of one section by
 * their letter and checks their width and numbering on the way, so each test that reads a section
 * also tests its frame. On top of that, the global section is cut into its fields. The tests then
 * compare pointers, fields and numbers with what the points and units demand, and read coordinates
 * back within a tolerance.
 */
#include <limits>
#include <sstream>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/IgesText_internal.h"
#include "kyl/testing/CloudFiles.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardInput.h"

namespace kyl::IO::Cloud {
namespace {

using namespace Testing;
using namespace Exception::EFileError;

// Both helpers read the file anew at each call, so they show what the latest save has written.
class Iges : public CloudFileTest {
protected:
    // Columns 1 to 72 of a section's lines, which must be numbered through.
    static std::vector<std::string> Section(const std::string& path, char letter) {
        std::istringstream text(ReadText(path));
        std::vector<std::string> lines;
        for (std::string line; std::getline(text, line);) {
            EXPECT_EQ(line.size(), 80u);
            if (line.at(72) != letter) continue;
            lines.emplace_back(line.data(), 72);
            // The number follows the letter in column 73 and counts within its own section,
            // starting at 1.
            EXPECT_EQ(std::stoul(line.substr(73)), lines.size());
        }
        return lines;
    }

    static std::vector<std::string> GlobalFields(const std::string& path) {
        std::string text;
        for (const std::string& line : Section(path, 'G')) text += line;
        std::vector<std::string> fields;
        for (std::size_t i = 0; (i = text.find_first_not_of(' ', i)) != text.npos; ++i) {
            std::size_t length = text.find_first_of(",;H", i) - i;
            // A string is measured by its count, so delimiters within it don't end it. For "2HMM,"
            // the length is first 1, up to the H; then 2 is read, i moves behind the H, and the
            // field is MM. The exchange hands out the old i, where the count begins.
            if (text.at(i + length) == 'H') length = std::stoul(text.substr(std::exchange(i, i + length + 1)));
            fields.push_back(text.substr(i, length));
            i += length;
        }
        return fields;
    }
};

TEST_F(Iges, EntriesAndParametersPointToEachOther) {
    ASSERT_EQ(Clouds::From({{1, 2, 3}, {-12345, 0, 0.5}}).Convert().SaveIges(m_Path, 2, nullptr), 0);
    const auto directory = Section(m_Path, 'D'), parameters = Section(m_Path, 'P');
    ASSERT_EQ(directory.size(), 4u);
    EXPECT_EQ(directory[2], "     116       2       0       0       0       0       0       000000000");
    EXPECT_EQ(directory[3], "     116       0       0       1       0                   Point       0");
    EXPECT_EQ(parameters,
              (std::vector<std::string>{"116,1.0000000000000,2.0000000000000,3.0000000000000,0;                 1",
                                        "116,-12345.00000000,0.0000000000000,0.5000000000000,0;                 3"}));
    EXPECT_TRUE(Section(m_Path, 'T').at(0).starts_with("S      2G      7D      4P      2 "));
}

TEST_F(Iges, GlobalFieldsStandWhereTheStandardWantsThem) {
    // A name longer than the 72 columns of data, so its field must run on over several lines
    // without a gap.
    const std::string path = m_Folder / std::string(150, 'n');
    // Unit 3 has no name in the table and 12 lies behind its end, so both fall back to
    // millimetres.
    for (const auto& [units, flag, name] :
         {std::tuple{1, "1", "IN"}, {3, "2", "MM"}, {11, "11", "UIN"}, {12, "2", "MM"}}) {
        ASSERT_EQ(Clouds::From({{1, 2, 3}}).Convert().SaveIges(path, units, nullptr), 0);
        const auto fields = GlobalFields(path);
        ASSERT_EQ(fields.size(), 25u);
        EXPECT_EQ(fields[3], path);
        EXPECT_EQ(fields[13], flag);
        EXPECT_EQ(fields[14], name);
        EXPECT_EQ(fields[17], fields[24]);
    }
}

TEST_F(Iges, Numbers) {
    // The sign takes one place: 2e12 still fits with one decimal, whereas -2e12 doesn't and gets
    // seven. 2e-7 is too small for the fixed width and gets eight.
    const std::pair<double, const char*> cases[] = {
        {10.0, "10.0000000000000"}, {12345.0, "12345.000000000"},      {0.05, "0.0500000000000"},
        {-0.05, "-0.050000000000"}, {2e12, "2000000000000.0"},         {-2e12, "-2000000000000.0000000"},
        {2e-7, "0.00000020"},       {2e13, "20000000000000.00000000"},
    };
    std::string text;
    for (const auto& [value, expected] : cases) {
        // Emptied for each case, since the function appends.
        FormatIgesReal(value, text = {});
        EXPECT_EQ(text, expected);
    }
    EXPECT_THROW(FormatIgesReal(std::numeric_limits<double>::infinity(), text), E_FileError);
}

TEST_F(Iges, HardInputIsWrittenWholeOrReported) {
    auto clouds = HardInput::Clouds();
    // Each of these would take 31 digits before the point, so the three exceed the 64 columns for
    // parameters and must be written with exponents.
    clouds.push_back({"too long for a line", Clouds::From({{-1e30, -2e30, -3e30}})});
    for (const auto& [name, cloud] : clouds) {
        SCOPED_TRACE(name);
        const short result = cloud.Convert().SaveIges(m_Path, 6, nullptr);
        EXPECT_EQ(result, name == "empty" ? 3 : name == "not finite" ? GCloud::SaveResult::PointsLeftOut : 0);
        if (result != 0) continue;
        const auto lines = Section(m_Path, 'P');
        ASSERT_EQ(lines.size(), cloud.GetPointCount());
        for (std::size_t i = 0; i < lines.size(); ++i) {
            GPointDouble p;
            ASSERT_EQ(std::sscanf(lines[i].c_str(), "116,%lf,%lf,%lf", &p.x, &p.y, &p.z), 3);
            // The three characters of the end must lie within column 64, before the pointer. A
            // missing end fails as well, because npos is larger.
            EXPECT_LT(lines[i].find(",0;"), 62u);
            // The fixed part allows for rounded decimals, the relative one for the limited digits
            // of large coordinates.
            EXPECT_LT((p - cloud.GetPoint(i)).Length(), 1e-8 + 1e-10 * GVector3(p).Length());
        }
    }
    EXPECT_THROW(clouds.back().cloud.Convert().SaveIges(m_Missing, 6, nullptr), E_ImpossibleToOpenFile);
}

}  // namespace
}  // namespace kyl::IO::Cloud
