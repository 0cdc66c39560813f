// Guesses from the first lines of a text file what its columns hold: by their usual number, and by whether triples are
// directions, colours or anything else.
#include "kyl/math/AsciiPoints.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "kyl/math/Tolerances.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Text.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::General {
namespace {

constexpr unsigned MostNumbers = 64;    // of a line
constexpr unsigned MostLines = 1000;    // with numbers
constexpr float MissingNumber = 2e37f;  // as for points without a value

struct Line {
    std::vector<float> Numbers;
    unsigned Names = 0;  // fields that aren't numbers
    char Separator = 0;  // the last character that belongs to no number; 0 when there is none
};

Line SplitLine(std::string text) {
    Line line;
    while (!text.empty() && (text.back() == '\r' || text.back() == '\n')) text.pop_back();
    const auto isOfNumber = [](char c) { return c == '_' || KylStringUtils::IsNumberChar(c); };
    const auto separator = std::find_if_not(text.rbegin(), text.rend(), isOfNumber);
    if (separator != text.rend()) line.Separator = *separator;

    for (std::size_t begin = 0, end; begin < text.size() && line.Numbers.size() < MostNumbers; begin = end + 1) {
        end = line.Separator ? std::min(text.find(line.Separator, begin), text.size()) : text.size();
        if (end == begin) continue;  // several separators in a row
        const std::string field = text.substr(begin, end - begin);
        if (field == "_") {
            line.Numbers.push_back(MissingNumber);
        } else if (double number = 0.0; KylStringUtils::IsNumber(field.c_str())) {
            TextScanner(field).Take(number);
            line.Numbers.push_back(float(number));
        } else {
            ++line.Names;
        }
    }
    return line;
}

// What the lines of a file have in common.
struct Statistics {
    std::array<unsigned, MostNumbers> LinesWith{};  // so many numbers
    unsigned Lines = 0, Names = 0;
    char Separator = ' ';

    // Of the three columns after the coordinates and the intensity: a direction or a colour.
    unsigned UnitTriples = 0;
    float Sums[3] = {};
    bool NoneNegative = true;

    void AddTriple(const float* t) {
        const double length = std::sqrt(double(t[0] * t[0] + t[1] * t[1] + t[2] * t[2]));
        // A full component is rather a colour: pure red, green or blue.
        const bool isFull = t[0] == 1.0f || t[1] == 1.0f || t[2] == 1.0f;
        if (!isFull && std::abs(1.0 - length) <= Math::Utility::s_AbsoluteAccuracy) ++UnitTriples;
        if (t[0] < 0.0f || t[1] < 0.0f || t[2] < 0.0f) {
            NoneNegative = false;
        } else {
            for (int i = 0; i < 3; ++i) Sums[i] += t[i];
        }
    }

    bool Add(const Line& line) {  // false when there are enough
        const std::size_t count = line.Numbers.size();
        Names += line.Names;
        if (count < MostNumbers) ++LinesWith[count];
        if (count == 0) return true;
        if (count > 1) Separator = line.Separator;
        if (++Lines > MostLines) return false;
        if (count == 6 || count == 9) AddTriple(&line.Numbers[3]);
        if (count == 7 || count == 10) AddTriple(&line.Numbers[4]);
        return true;
    }

    // Null when the columns aren't recognised.
    const char* ColumnNames() const {
        // By the number of columns; then for directions, colours up to 255, positive numbers and others.
        static constexpr const char* names[][4] = {
            {"XY", "XY", "XY", "XY"},
            {"XYZ", "XYZ", "XYZ", "XYZ"},
            {"XYZI", "XYZI", "XYZI", "XYZI"},
            {"?????", "?????", "?????", "?????"},
            {"XYZUVW", "XYZRGB", "XYZrgb", "XYZUVW"},
            {"XYZIUVW", "XYZIRGB", "XYZIrgb", "XYZIUVW"},
            {"????????", "????????", "????????", "????????"},
            {"XYZUVWRGB", "XYZRGBUVW", "XYZrgbUVW", "XYZrgbUVW"},
            {nullptr, "XYZIRGBUVW", "XYZIrgbUVW", "XYZIrgbUVW"},
        };
        const auto usual = std::max_element(LinesWith.begin() + 2, LinesWith.end());
        const auto columns = usual - LinesWith.begin();
        if (*usual == 0 || columns > 10) return nullptr;

        const bool areDirections = columns != 10 && UnitTriples > 0.6 * *usual;
        const float lowest = float(Lines), highest = 255.0f * lowest;  // mean values of 1 and 255
        const bool areColors = std::any_of(Sums, Sums + 3, [&](float sum) { return sum > lowest; }) &&
                               std::all_of(Sums, Sums + 3, [&](float sum) { return sum <= highest; });
        return names[columns - 2][areDirections ? 0 : areColors ? 1 : NoneNegative ? 2 : 3];
    }
};

}  // namespace

int Util1::DetectAsciiFormat(const KylString& fileName, KylString& format) {
    IO::FileContainer file(fileName, IO::EFileOpenMode::TextRead);
    if (!file.IsOpen()) return 1;

    Statistics statistics;
    char text[256];
    while (file.GetString(text, sizeof(text)) && statistics.Add(SplitLine(text))) continue;

    const char* names = statistics.ColumnNames();
    if (!names) return 1;
    format = std::string(1, statistics.Separator) + (statistics.Names == statistics.Lines ? "O" : "") + names;
    return 0;
}

int ReadRawPoint(char* buffer, unsigned bufferSize, unsigned* position, IO::FileContainer& file, double values[3]) {
    for (int count = 0; count < 3;) {
        char *number = buffer + *position, *end = number;
        while (KylStringUtils::IsNumberChar(*end)) ++end;
        const unsigned length = unsigned(end - number);

        const bool mayGoOn = end == buffer + bufferSize - 1 && number != buffer;  // the line was longer than the buffer
        if (*end == '\0' && (length == 0 || mayGoOn)) {
            std::memmove(buffer, number, length + 1);
            *position = 0;
            if (!file.GetString(buffer + length, bufferSize - length) && length == 0) return 0;
            continue;
        }
        *position = unsigned(end - buffer) + (*end != '\0');
        *end = '\0';
        if (length == 0) continue;
        if (!TextScanner({number, length}).Take(values[count])) values[count] = 0.0;
        ++count;
    }
    return 1;
}

}  // namespace kyl::General
