// What the columns of a text file mean is guessed from its first thousand lines: by the commonest count of numbers, and
// by whether the last three are unit vectors, whole numbers or fractions. Numbers may have decimal commas, and labels
// in front.
#include "kyl/io/cloud/AsciiColumns_internal.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/io/cloud/TextFile_internal.h"

namespace kyl::IO::Cloud {

using General::TextScanner;

namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLetter(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }
bool HasHash(std::string_view line) { return line.find('#') != line.npos; }

// No text has a null byte between others. But some programs end a line with one, or fill up the file.
bool HasNullInside(std::string_view line) {
    const std::size_t first = line.find_first_not_of('\0'), null = line.find('\0', first);
    return first != line.npos && null != line.npos && line.find_first_not_of('\0', null) != line.npos;
}

char FirstAfterBlanks(std::string_view line) {  // 0 when there is none
    const std::size_t i = line.find_first_not_of(' ');
    return i == line.npos ? '\0' : line[i];
}

// How many numbers the lines have, and what the last three are like where these may be a colour or a direction.
class ColumnStatistics {
public:
    void Add(std::string line) {
        General::Utilities::FilterString(line.data());
        TextScanner text(line);
        float numbers[MostColumns];
        std::size_t count = 0;
        while (count < MostColumns && text.Take(numbers[count])) ++count;
        ++m_Lines[count];
        if (count == 6 || count == 7) AddTriple({numbers[count - 3], numbers[count - 2], numbers[count - 1]}, count);
    }

    const char* GetFormat() const {
        const auto commonest = std::max_element(m_Lines.begin() + 2, m_Lines.end());
        if (*commonest == 0) return "";
        switch (commonest - m_Lines.begin()) {
            case 2:
                return "XY";
            case 4:
                return "XYZI";
            case 6:
                if (m_UnitVectors > 0.6 * *commonest) return "XYZUVW";
                if (AreSumsWhole() && m_Sums.x + m_Sums.y + m_Sums.z > 3.0 * *commonest) return "XYZRGB";
                return m_HasNegative ? "XYZUVW" : "XYZrgb";
            case 7:
                if (m_HasNegative) return "XYZIUVW";
                return AreSumsWhole() && std::max({m_Sums.x, m_Sums.y, m_Sums.z}) > 1000.0 ? "XYZIRGB" : "XYZIrgb";
            default:
                return "XYZ";
        }
    }

private:
    static constexpr std::size_t MostColumns = 8;

    void AddTriple(const Math::Algebra::GVector3& v, std::size_t columns) {
        const bool isUnit =
            columns == 6 ? std::abs(v.Length() - 1.0) <= 1e-5 : std::abs(v.SquareLength() - 1.0) < 1e-10;
        if (isUnit && v.x != 1.0 && v.y != 1.0 && v.z != 1.0) ++m_UnitVectors;  // else it may be a pure colour
        if (v.x < 0.0 || v.y < 0.0 || v.z < 0.0) {
            m_HasNegative = true;
        } else {
            m_Sums += v;
        }
    }
    bool AreSumsWhole() const {
        return m_Sums.x == std::floor(m_Sums.x) && m_Sums.y == std::floor(m_Sums.y) && m_Sums.z == std::floor(m_Sums.z);
    }

    std::array<int, MostColumns + 1> m_Lines{};  // by their count of numbers
    int m_UnitVectors = 0;
    bool m_HasNegative = false;
    Math::Algebra::GVector3 m_Sums;  // of the triples without a negative number
};

}  // namespace

// ---- Stripe headers

void StripeHeader::Read(std::string_view line) {
    constexpr int MostFields = 9;
    FieldCount = 0;
    Fields fields(line, "#");
    for (std::string_view field; FieldCount < MostFields && fields.Next(field); ++FieldCount) {
        TextScanner text(field);
        if (FieldCount == 0) Name = text.TakeWord();
        if (FieldCount == 2) text.Take(PatchId);
        if (FieldCount >= 3) text.Take(FieldCount < 6 ? Direction[FieldCount - 3u] : Position[FieldCount - 6u]);
    }
}

bool ParseStripeHeaderLine(StripeHeader& header, std::string_view line) {
    if (!IsLetter(FirstAfterBlanks(line)) || !HasHash(line)) return false;
    header = {};
    header.Read(line);
    return true;
}

// ---- Numbers

std::optional<double> ParseNumberField(std::string_view field) {
    std::size_t first = 0, comma = field.npos;
    struct {
        bool digit, point, exponent, plus, minus, end;
    } seen{};
    for (std::size_t i = 0; i < field.size(); ++i) {
        const char c = field[i];
        if (IsDigit(c)) {
            if (seen.end) return std::nullopt;
            seen.digit = true;
        } else if (seen.end) {
            continue;
        } else if ((c == '.' || c == ',') && (seen.digit || (i + 1 < field.size() && IsDigit(field[i + 1])))) {
            if (c == ',' && !seen.point) comma = i;
            seen.end = std::exchange(seen.point, true);
            seen.digit = true;
        } else if (c == '+' || c == '-') {
            if (std::exchange(c == '+' ? seen.plus : seen.minus, true) && !seen.exponent) return std::nullopt;
        } else if ((c == 'e' || c == 'E') && seen.digit) {
            if (std::exchange(seen.exponent, true)) return std::nullopt;
        } else if (seen.digit) {
            seen.end = true;
        } else {  // all that was a label
            first = i + 1;
            seen = {};
        }
    }
    if (!seen.digit) return std::nullopt;

    double value = 0.0;
    if (comma == field.npos) {
        TextScanner(field.substr(first)).Take(value);
    } else {
        TextScanner(std::string(field).replace(comma, 1, 1, '.').erase(0, first)).Take(value);
    }
    return value;
}

// ---- Layout

AsciiLayout AsciiLayout::Detect(const FilePath& path) {
    constexpr int SampleSize = 999;             // lines
    constexpr std::size_t MostToDoubt = 4'096;  // bytes, which show whether it is a text at all
    LineReader lines(path, nullptr);
    lines.RequireOpen();
    AsciiLayout layout;
    ColumnStatistics statistics;
    std::string_view line;
    std::size_t toDoubt = MostToDoubt;
    for (int examined = 0; examined < SampleSize && lines.Next(line);) {
        const std::string_view doubtful = line.substr(0, toDoubt);
        if (HasNullInside(doubtful)) return {};
        toDoubt -= doubtful.size();
        if (lines.GetLineNumber() == 1 && (IsLetter(FirstAfterBlanks(line)) || HasHash(line))) {
            StripeHeader header;
            header.Read(line);
            layout.HasHeaders = true;
            layout.HasDirections = header.HasDirection();
        }
        if (layout.IsHeader(line) || (layout.HasHeaders && HasHash(line))) continue;
        std::string copy;
        statistics.Add(std::string(WithDecimalPoints(line, copy)));
        ++examined;
    }
    layout.Format = statistics.GetFormat();
    return layout;
}

bool AsciiLayout::IsHeader(std::string_view line) const {
    if (!HasHeaders) return false;
    return HasDirections ? (!line.empty() && IsLetter(line[0])) || HasHash(line) : IsLetter(FirstAfterBlanks(line));
}

bool AsciiLayout::IsComment(std::string_view line) const { return HasHeaders && FirstAfterBlanks(line) == '#'; }

}  // namespace kyl::IO::Cloud
