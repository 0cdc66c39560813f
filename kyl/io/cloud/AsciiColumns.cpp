// What the columns of a text file mean is told by a line of titles above them, or else guessed from its first thousand
// lines: by the commonest count of numbers, and by whether the last three are unit vectors, whole numbers or fractions.
// Black is both, so where these lines have no other colour, more are read. Numbers may have decimal commas, and labels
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
bool IsOfWord(char c) { return IsLetter(c) || IsDigit(c) || c == '_' || (c & 0x80); }  // also in other languages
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

// A line such as "//X Y Z R G B Intensity" or "x;y;z;class", and whether the numbers below it fit.
class ColumnTitles {
public:
    bool Read(std::string_view line) {  // false when it is none
        line.remove_prefix(std::min(line.find_first_not_of("#/% "), line.size()));
        const std::size_t mark = line.find_first_of(",;\t");
        Fields titles(line, mark == line.npos ? " \r" : ",;\t\r");
        std::vector<std::string> names;
        if (mark == 0) names.emplace_back();  // an index without a title
        bool hasValues = true;
        for (std::string_view title; titles.Next(title);) {
            names.push_back(NameOf(title));
            hasValues = hasValues && std::ranges::any_of(title, IsDigit);
        }

        std::string letters(names.size(), Ignored);
        for (const Meaning& meaning : Meanings) Assign(meaning, names, letters);
        for (const char place : {'X', 'Y', 'Z'})
            if (letters.find(place) == letters.npos) return false;
        m_Letters = letters;
        m_HaveValues = hasValues;
        return true;
    }

    void Compare(std::string_view numbers) {
        if (m_Letters.empty()) return;
        std::string copy;
        std::size_t count = 0;
        double brightest = 0.0;
        for (LooseNumbers found(WithDecimalPoints(numbers, copy), true); found.Find(); ++count) {
            const double number = found.Take();
            if (count < m_Letters.size() && IsColour(m_Letters[count])) brightest = std::max(brightest, number);
        }
        m_Balance += count == m_Letters.size() ? 1 : -1;
        if (count >= 3 && count < m_Letters.size()) ++m_ShortLines;
        if (count == m_Letters.size()) m_Brightest = std::max(m_Brightest, brightest);
    }

    // Whether they fit most lines, and are no point themselves, as "x=1 y=2 z=3" is.
    bool AreTitlesAlone() const { return m_Balance > 0 && !m_HaveValues; }

    // As guessed, when most lines have more numbers than titles, or fewer.
    std::string GetFormat(const std::string& guessed) const {
        if (m_Balance <= 0) return guessed;
        const std::string letters = CompletedBy(guessed);
        // Where values are missing, it can't be told which: only the places are sure.
        const bool hasGaps = m_ShortLines > MostShort * m_Balance;
        std::string format =
            letters.substr(0, hasGaps ? letters.find_last_of("XYZ") + 1 : letters.find_last_not_of(Ignored) + 1);
        if (m_Brightest > 0.0 && m_Brightest <= 1.0)  // many files begin with black points, and mostly have bytes
            for (char& letter : format)
                if (IsColour(letter)) letter = char(letter - 'A' + 'a');
        return format;
    }

private:
    static constexpr char Ignored = '?';
    static constexpr double MostShort = 0.1;  // a share of the lines
    struct Meaning {
        std::string_view Letters;
        std::array<std::string_view, 3> Names;  // one for each letter
    };
    // The first one counts, where several have the same letters. A lone "r" is no red.
    static constexpr Meaning Meanings[] = {
        {"X", {"x"}},
        {"Y", {"y"}},
        {"Z", {"z"}},
        {"X", {"easting"}},
        {"Y", {"northing"}},
        {"Z", {"elevation"}},
        {"Z", {"height"}},
        {"RGB", {"red", "green", "blue"}},
        {"RGB", {"r", "g", "b"}},
        {"UVW", {"nx", "ny", "nz"}},
        {"UVW", {"i", "j", "k"}},
        {"UVW", {"u", "v", "w"}},
        {"I", {"intensity"}},
        {"I", {"i"}},
    };

    static void Assign(const Meaning& meaning, const std::vector<std::string>& names, std::string& letters) {
        if (letters.find_first_of(meaning.Letters) != letters.npos) return;
        std::string assigned = letters;
        for (std::size_t i = 0; i < meaning.Letters.size(); ++i) {
            const auto column = std::size_t(std::ranges::find(names, meaning.Names[i]) - names.begin());
            if (column == names.size() || letters[column] != Ignored) return;
            assigned[column] = meaning.Letters[i];
        }
        letters = assigned;
    }

    // What is guessed stands for titles that say nothing, if it agrees with the others.
    std::string CompletedBy(const std::string& guessed) const {
        const auto agree = [](char told, char guess) { return told == Ignored || told == (guess & ~0x20); };
        if (!std::ranges::equal(m_Letters, guessed, agree)) return m_Letters;
        std::string letters = m_Letters;
        for (std::size_t i = 0; i < letters.size(); ++i)
            if (letters[i] == Ignored) letters[i] = guessed[i];
        return letters;
    }

    static bool IsColour(char letter) { return letter == 'R' || letter == 'G' || letter == 'B'; }
    static std::string NameOf(std::string_view title) {  // in small letters, without a unit as in "X [m]"
        std::string name;
        for (const char c : title.substr(0, title.find_first_of("([")))
            if (IsLetter(c)) name += char(c | 0x20);
        return name;
    }

    std::string m_Letters;
    bool m_HaveValues = false;
    int m_Balance = 0;     // of the lines that fit
    int m_ShortLines = 0;  // that have a place, but fewer numbers than titles
    double m_Brightest = 0.0;
};

// How many numbers the lines have, and what the last three are like where these may be a colour or a direction.
class ColumnStatistics {
public:
    void Add(std::string line) {
        // By itself, a "_" stands for a missing number.
        const auto isInWord = [&](std::size_t i) { return i < line.size() && IsOfWord(line[i]); };
        for (std::size_t i = 0; i < line.size(); ++i)
            if (line[i] == LooseNumbers::Gap && !isInWord(i - 1) && !isInWord(i + 1)) line[i] = '0';
        General::Utilities::FilterString(line.data());
        TextScanner text(line);
        float numbers[MostColumns];
        std::size_t count = 0;
        while (count < MostColumns && text.Take(numbers[count])) ++count;
        ++m_Lines[count];
        if (count == 6 || count == 7) AddTriple({numbers[count - 3], numbers[count - 2], numbers[count - 1]}, count);
    }

    const char* GetFormat() const {
        const auto commonest = GetCommonest();
        if (*commonest == 0) return "";
        switch (commonest - m_Lines.begin()) {
            case 2:
                return "XY";
            case 4:
                return "XYZI";
            case 6:
                if (m_UnitVectors > 0.6 * *commonest) return "XYZUVW";
                if (m_AreWhole && m_Highest > 1.0) return "XYZRGB";
                return m_HasNegative ? "XYZUVW" : "XYZrgb";
            case 7:
                if (m_HasNegative) return "XYZIUVW";
                return m_AreWhole && m_Highest > 1.0 ? "XYZIRGB" : "XYZIrgb";
            default:
                return "XYZ";
        }
    }

    // Whether the colours so far, all 0 or 1, may be bytes as well as fractions.
    bool AreColoursOpen() const {
        const auto columns = GetCommonest() - m_Lines.begin();
        return (columns == 6 || columns == 7) && !m_HasNegative && m_AreWhole && m_Highest <= 1.0;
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
            m_AreWhole = m_AreWhole && v.x == std::floor(v.x) && v.y == std::floor(v.y) && v.z == std::floor(v.z);
            m_Highest = std::max(m_Highest, v.MaxAbs());
        }
    }
    std::array<int, MostColumns + 1>::const_iterator GetCommonest() const {
        return std::max_element(m_Lines.begin() + 2, m_Lines.end());
    }

    std::array<int, MostColumns + 1> m_Lines{};  // by their count of numbers
    int m_UnitVectors = 0;
    bool m_HasNegative = false;
    // Of the triples without a negative number.
    bool m_AreWhole = true;
    double m_Highest = 0.0;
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

AsciiLayout AsciiLayout::Detect(const FilePath& path, Thermometer* onlyForStop) {
    constexpr int SampleSize = 999;             // lines
    constexpr std::size_t MostToDoubt = 4'096;  // bytes, which show whether it is a text at all
    LineReader lines(path, onlyForStop);
    lines.RequireOpen();
    AsciiLayout layout;
    ColumnTitles titles;
    ColumnStatistics statistics;
    std::string_view line;
    std::size_t toDoubt = MostToDoubt;
    bool isAbove = true;  // the titles and the points
    for (int examined = 0; (examined < SampleSize || statistics.AreColoursOpen()) && lines.Next(line);) {
        const std::string_view doubtful = line.substr(0, toDoubt);
        if (HasNullInside(doubtful)) return {};
        toDoubt -= doubtful.size();
        if (lines.GetLineNumber() == 1 && (IsLetter(FirstAfterBlanks(line)) || HasHash(line))) {
            StripeHeader header;
            header.Read(line);
            layout.HasHeaders = true;
            layout.HasDirections = header.HasDirection();
        }
        const bool isTitle = isAbove && titles.Read(line);
        isAbove = isAbove && !isTitle && !LooseNumbers::BeginsNumber(FirstAfterBlanks(line));
        if (layout.IsHeader(line) || (layout.HasHeaders && HasHash(line))) continue;
        if (isTitle) {
            layout.Titles = line;
        } else {
            titles.Compare(line);
        }
        std::string copy;
        statistics.Add(std::string(WithDecimalPoints(line, copy)));
        ++examined;
    }
    layout.Format = titles.GetFormat(statistics.GetFormat());
    if (!titles.AreTitlesAlone()) layout.Titles.clear();
    return layout;
}

bool AsciiLayout::IsHeader(std::string_view line) const {
    if (!HasHeaders) return false;
    return HasDirections ? (!line.empty() && IsLetter(line[0])) || HasHash(line) : IsLetter(FirstAfterBlanks(line));
}

bool AsciiLayout::IsComment(std::string_view line) const {
    return (HasHeaders && FirstAfterBlanks(line) == '#') || (!Titles.empty() && line == Titles);
}

}  // namespace kyl::IO::Cloud
