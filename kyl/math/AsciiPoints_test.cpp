/*
 * Writes small texts to a temporary file and reads them back through the two functions for points
 * in text files. The guess of the columns is compared with the expected format, where an empty one
 * stands for a failure. The numbers are read with several sizes of buffer, since the result must
 * not depend on where a line is cut.
 */
#include "kyl/math/AsciiPoints.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kyl/platform/File.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::General {
namespace {

struct AsciiPoints : testing::Test {
    const Testing::TempFolder Folder;

    std::string Write(const std::string& text) {
        // Binary, so that the line ends reach the file just as the case spells them, "\r\n"
        // included.
        IO::FileContainer file(Folder / "points.txt", IO::EFileOpenMode::BinaryWrite);
        file.Write(text.data(), text.size(), 1);
        EXPECT_TRUE(file.Close());
        return Folder / "points.txt";
    }
};

TEST_F(AsciiPoints, DetectAsciiFormat) {
    std::string long1, long2;
    // 0.6 0.8 0 has length 1, and 0.2 0.5 0.9 about 1.05. With long1 in front of long2 twice, only
    // a third of all lines are directions, too few for UVW; the guess holds because it stops after
    // 1000 lines.
    for (int i = 0; i < 1000; ++i) long1 += "1 2 3 0.6 0.8 0\n", long2 += "1 2 3 0.2 0.5 0.9\n";
    const struct {
        std::string Text, Format;
    } cases[] = {
        {"1.0 2.0 3.0\n4 5 6\n", " XYZ"},
        {"1.0\t2.0\r\n4\t5\r\n", "\tXY"},
        {"1,2,3,255,128,0\n4,5,6,12,12,12", ",XYZRGB"},
        {"1 2 3 0.6 0.8 0\n", " XYZUVW"},
        {"1 2 3 0 0 1\n", " XYZrgb"},
        {"1 2 3 0.2 0.5 0.9\n", " XYZrgb"},
        {"1 2 3 0.2 0.5 0.9\n1 2 3 0.2 -0.5 0.9\n", " XYZUVW"},
        {"1 2 3 7 9 8 300\n", " XYZIrgb"},
        {"1 2 3 0.6 0.8 0 9 9 9\n", " XYZUVWRGB"},
        {"1 2 3 4 9 9 9 0.6 0.8 0\n", " XYZIRGBUVW"},
        {"P1 1 2 3\nP2 1 2 3\n", " OXYZ"},
        {"1 2 _\n", " XYZ"},
        {"1 2 3\n1 2 3\n1 2 3 4\n1 2 3 4\n", " XYZ"},
        {"# points\n\n1;2;3\n4;5;6\n# done\n", ";XYZ"},
        {long1 + long2 + long2, " XYZUVW"},
        {"1 2 3 4 5 6 7 8 9 10 11\n", ""},
        {"1\n2\n3\n", ""},
        {"no numbers\n", ""},
        {"", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Text.substr(0, 60));
        // A failed guess must leave this text untouched.
        KylString format = "before";
        EXPECT_EQ(Util1::DetectAsciiFormat(Write(c.Text), format), c.Format.empty() ? 1 : 0);
        EXPECT_EQ(format.ToUTF8(), c.Format.empty() ? "before" : c.Format);
    }
    KylString format = "before";
    EXPECT_EQ(Util1::DetectAsciiFormat(Folder / "missing.txt", format), 1);
}

TEST_F(AsciiPoints, ReadRawPoint) {
    const struct {
        const char *Name, *Text;
        std::vector<double> Numbers;
    } cases[] = {
        {"spread over lines", "1 2\n3 4 5 6\n", {1, 2, 3, 4, 5, 6}},
        {"any separators", "x=-1.5,y=+.25;z=1e3\r\n\r\n[7|8|0x10]\n", {-1.5, 0.25, 1000, 7, 8, 0, 10}},
        {"no line end after the last number", "1 2 3\n4 5 6", {1, 2, 3, 4, 5, 6}},
        {"an incomplete point", "1 2 3 4 5", {1, 2, 3}},
        {"longer than the buffer",
         "100.25 200.25 300.25 400.25 500.25 600.25",
         {100.25, 200.25, 300.25, 400.25, 500.25, 600.25}},
        {"nothing", "", {}},
    };
    for (const auto& c : cases) {
        // The small sizes move the cut through a number: of "100.25 200.25 300.25", a buffer of 12
        // ends at "200.", one of 14 right behind "200.25", and one of 15 takes the blank too.
        for (const unsigned size : {12u, 13u, 14u, 15u, 16u, 256u}) {
            SCOPED_TRACE(testing::Message() << c.Name << ", buffer of " << size);
            IO::FileContainer file(Write(c.Text), IO::EFileOpenMode::TextRead);
            // Filled with zeros, it begins as an empty line, as ReadRawPoint needs. Buffer and
            // position then live as long as the file, since they carry the rest of a line from
            // call to call.
            std::vector<char> buffer(size);
            unsigned position = 0;
            double p[3];
            std::vector<double> numbers;
            while (ReadRawPoint(buffer.data(), size, &position, file, p)) numbers.insert(numbers.end(), p, p + 3);
            std::vector<double> expected = c.Numbers;
            // Only whole points are returned: of the seven numbers in the second case, the last,
            // 10, is dropped.
            expected.resize(expected.size() / 3 * 3);
            EXPECT_EQ(numbers, expected);
        }
    }
}

}  // namespace
}  // namespace kyl::General
