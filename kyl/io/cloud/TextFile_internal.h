// What the text formats of clouds share: lines, the numbers in them, and writing.
//
//     LineReader lines(path, progress);
//     double xyz[3];
//     for (std::string_view line; lines.Next(line);)
//         if (ScanLineNumbers(line, xyz) == 3) ...
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kyl/io/FileBytes_internal.h"
#include "kyl/io/FilePieces_internal.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::IO::Cloud {

// ---- Reading

// The place in a file, as a gauge shows it. Of a small one, that is only the end, and no stop is heeded.
class TextProgress {
public:
    TextProgress(std::int64_t fileSize, General::Thermometer* gauge);
    void MoveTo(double position) {  // throws E_Escape
        m_Steps.Progress(position, ProgressMode::Position);
        if (m_GaugeForEnd && position >= m_Size) m_GaugeForEnd->ProgressUntilMaxi();
    }

private:
    double m_Size;
    General::Thermometer* m_GaugeForEnd;  // null for large files
    General::ThermProgress m_Steps;
};

class LineReader {
public:
    LineReader(const FilePath& path, General::Thermometer* progress);
    bool IsOpen() const { return m_File.IsOpen(); }
    void RequireOpen() const;  // throws E_ImpossibleToOpenFile

    // A line of any length, without its end; it is good until the next call. False at the end of the file. Throws
    // E_Escape, and E_FileError when the device fails.
    bool Next(std::string_view& line);
    std::uint32_t GetLineNumber() const { return m_LineNumber; }  // of the last one, from 1

private:
    FilePath m_Path;
    FileBytes m_File;
    TextProgress m_Progress;
    std::uint32_t m_LineNumber = 0;
};

// The lines of a large file with what was parsed in them, which is done on all cores:
//
//     ParsedLines<Numbers> lines(path, progress, [](std::string_view line, Numbers& numbers) { ... });
//     while (const Numbers* numbers = lines.Next()) ...
//
// The objects serve again: parsing sets all that is asked for later.
template <class Parsed>
class ParsedLines {
public:
    using Parse = std::function<void(std::string_view line, Parsed& parsed)>;

    ParsedLines(const FilePath& path, General::Thermometer* progress, Parse parse)
        : m_File(path), m_Progress(m_File.GetFileSize(), progress), m_Parse(std::move(parse)) {}
    bool IsOpen() const { return m_File.IsOpen(); }
    std::string_view LookAtFirstLine() { return m_File.LookAtFirstLine(); }  // before anything is parsed

    // Null at the end of the file. It is good until the next call, and so is the text of the line. Throws E_Escape, and
    // E_FileError when the device fails.
    const Parsed* Next() {
        while (m_Line == m_Counts[m_Piece]) {
            m_Line = 0;
            if (!m_Rests[m_Piece].empty()) {
                ParseLines(m_Piece);
            } else if (++m_Piece >= m_File.GetCount() && !NextPieces()) {
                return nullptr;
            }
        }
        constexpr std::size_t LinesPerReport = 256;
        if (m_Line % LinesPerReport == 0) Report();
        return &m_Parsed[m_Piece][m_Line++];
    }

private:
    void Report() {
        const std::string_view piece = m_File.Get(m_Piece), last = m_File.Get(m_File.GetCount() - 1);
        const double inPiece = double(piece.size()) * double(m_Line) / double(m_Counts[m_Piece]);
        m_Progress.MoveTo(double(m_File.GetPosition() - (last.end() - piece.begin())) + inPiece);
    }
    bool NextPieces() {
        m_Piece = m_Line = 0;
        m_Counts = {};
        m_Progress.MoveTo(double(m_File.GetPosition()));
        if (!m_File.NextLines()) return false;
        m_File.ForEach([this](std::size_t piece, std::string_view text) {
            m_Rests[piece] = text;
            ParseLines(piece);
        });
        return true;
    }
    // Mostly all that the piece has. But empty lines would take a hundred times the memory of their text.
    void ParseLines(std::size_t piece) {
        constexpr std::size_t MostLines = 1 << 15;
        std::vector<Parsed>& all = m_Parsed[piece];
        std::size_t count = 0;
        for (std::string_view line; count < MostLines && m_File.TakeLine(m_Rests[piece], line); ++count) {
            if (count == all.size()) all.resize(std::max<std::size_t>(64, 2 * count));
            m_Parse(line, all[count]);
        }
        m_Counts[piece] = count;
    }

    FilePieces m_File;
    TextProgress m_Progress;
    Parse m_Parse;
    std::array<std::vector<Parsed>, FilePieces::MostAtOnce> m_Parsed;
    std::array<std::size_t, FilePieces::MostAtOnce> m_Counts{};    // of lines
    std::array<std::string_view, FilePieces::MostAtOnce> m_Rests;  // of the pieces: what is yet to be parsed
    std::size_t m_Piece = 0, m_Line = 0;                           // the next one
};

// The fields of a line between any of some characters. Empty ones don't count.
class Fields {
public:
    Fields(std::string_view line, std::string_view separators) : m_Rest(line), m_Separators(separators) {}

    bool Next(std::string_view& field) {  // false after the last one
        const auto separates = [&](char c) { return std::ranges::find(m_Separators, c) != m_Separators.end(); };
        const auto first = std::ranges::find_if_not(m_Rest, separates);
        field = {first, std::find_if(first, m_Rest.end(), separates)};
        m_Rest = {field.end(), m_Rest.end()};
        return !field.empty();
    }

private:
    std::string_view m_Rest, m_Separators;
};

// A line such as "1,5;2;-3,25" with points for commas: where another character parts three numbers or more, and no
// point is there, a single comma between digits is a decimal mark. Any other line comes back as it is. The copy serves
// for the result.
std::string_view WithDecimalPoints(std::string_view line, std::string& copy);

// The numbers of a line, whatever stands between them. One begins at a sign, a point or a digit, and goes on as long as
// these and exponent letters do: "1-2" is the single number 1.
class LooseNumbers {
public:
    static constexpr char Gap = '_';  // stands for a number that is missing

    explicit LooseNumbers(std::string_view line, bool withGaps = false)
        : m_Next(line.data()), m_End(line.data() + line.size()), m_WithGaps(withGaps) {}

    bool Find() {  // goes to the next number; false when there is none
        while (m_Next != m_End && !BeginsNumber(*m_Next) && !(m_WithGaps && IsGap())) ++m_Next;
        return m_Next != m_End;
    }
    bool IsGap() const { return *m_Next == Gap; }
    // The number that was found, or 0 when it makes no sense. The character behind it goes with it.
    template <class Number = double>
    Number Take() {
        General::TextScanner text({m_Next, std::size_t(m_End - m_Next)});
        Number value = 0;
        m_Next = text.Take(value) ? text.GetRest().data() : m_Next + 1;
        while (m_Next != m_End && (BeginsNumber(*m_Next) || *m_Next == 'e' || *m_Next == 'E')) ++m_Next;
        if (m_Next != m_End) ++m_Next;
        return value;
    }
    static bool BeginsNumber(char c) { return (c >= '0' && c <= '9') || c == '-' || c == '.' || c == '+'; }

private:
    const char *m_Next, *m_End;
    bool m_WithGaps;
};

// The loose numbers of a line, as many as fit; 0 behind them.
template <std::size_t Most>
struct LineNumbers {
    std::array<double, Most> Values;
    std::uint32_t Count;
    bool IsBlank;  // white space at most

    void Scan(std::string_view line);
};

// As many of the loose numbers as fit; returns how many there were.
std::size_t ScanLineNumbers(std::string_view line, std::span<double> values);
template <std::size_t Most>
void LineNumbers<Most>::Scan(std::string_view line) {
    Count = std::uint32_t(ScanLineNumbers(line, Values));
    std::fill(Values.begin() + Count, Values.end(), 0.0);
    IsBlank = Count == 0 && General::TextScanner(line).TakeWord().empty();
}
// The same for formats that tell lines apart by their numbers: the count ends before a sign or a point that begins no
// finite number, and "1-2" are two.
std::size_t ScanSoundNumbers(std::string_view line, std::span<double> values);

std::uint64_t ToCount(double number);  // truncated; 0 for what is below 1
std::uint8_t LowByte(double number);   // of the truncated number

// ---- Writing

// Lines of numbers with blanks between them. Real ones get six decimals.
class LineWriter {
public:
    explicit LineWriter(FileContainer& file) : m_File(&file), m_Text(m_Line) {}
    explicit LineWriter(std::string& text) : m_Text(text) {}  // appends to it
    LineWriter(const LineWriter&) = delete;
    LineWriter& operator=(const LineWriter&) = delete;

    LineWriter& operator<<(double number) {
        General::AppendFixed(m_Text, number, 6);
        m_Text += ' ';
        return *this;
    }
    LineWriter& operator<<(const Math::Algebra::GPointDouble& point) { return *this << point.x << point.y << point.z; }
    template <std::integral Integer>
    LineWriter& operator<<(Integer number) {
        General::AppendInteger(m_Text, number);
        m_Text += ' ';
        return *this;
    }
    void EndLine();  // after one number at least

    // For lines of other kinds, between those above.
    void Put(std::string_view text);
    // For long rows of lines in a file, which are made on all cores: write(first, end, lines) makes some of them.
    using WriteRows = std::function<void(std::size_t first, std::size_t end, LineWriter& lines)>;
    void PutRows(std::size_t count, const WriteRows& write, General::ThermProgress& steps);
    FileContainer& GetFile() { return *m_File; }

private:
    FileContainer* m_File = nullptr;
    std::string m_Line;
    std::string& m_Text;
};

// With blanks for its line ends, so that a name or a label can't pass for data.
std::string OnOneLine(std::string text);

// 0; 1 when the file can't be opened, 4 when something is lost or an exception was handled: then an older file stays
// as it was, also one that was appended to.
int WriteTextFile(const FilePath& path, bool append, const std::function<void(LineWriter&)>& write);

}  // namespace kyl::IO::Cloud
