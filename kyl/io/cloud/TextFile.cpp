// Reading and writing of text files line by line, with a progress that follows the place in the file. Long files are
// written in chunks, whose text is made on all cores. A failure leaves an older file as it was, also one to which lines
// were being appended.
#include "kyl/io/cloud/TextFile_internal.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/RecordWriter_internal.h"

namespace kyl::IO::Cloud {

using namespace Exception::EFileError;

// ---- Reading

TextProgress::TextProgress(std::int64_t fileSize, General::Thermometer* gauge)
    : m_Size(double(fileSize)),
      m_GaugeForEnd(fileSize < 1'000'000 ? gauge : nullptr),
      m_Steps(m_GaugeForEnd ? nullptr : gauge, m_Size) {}

// m_Progress takes its size from m_File, so m_File must stay declared before it. A failed opening
// shows only when the caller asks.
LineReader::LineReader(const FilePath& path, General::Thermometer* progress)
    : m_Path(path), m_File(path), m_Progress(m_File.GetFileSize(), progress) {}

void LineReader::RequireOpen() const {
    if (!IsOpen()) throw E_ImpossibleToOpenFile(m_Path.ToUtf8());
}

bool LineReader::Next(std::string_view& line) {
    constexpr std::uint32_t LinesPerReport = 256;
    const bool isRead = m_File.TakeLine(line);
    // Asked before the result is used, so that a failing device isn't taken for the end of the
    // file.
    if (m_File.HasErrors()) throw E_FileError(m_Path.ToUtf8());
    if (isRead) ++m_LineNumber;
    // The end is reported too, or a file of fewer than 256 lines would never move the gauge.
    if (!isRead || m_LineNumber % LinesPerReport == 0) m_Progress.MoveTo(double(m_File.GetPosition()));
    return isRead;
}

std::string_view WithDecimalPoints(std::string_view line, std::string& copy) {
    constexpr int FewestNumbers = 3;  // "1,5 2" may as well be three columns
    const auto isDigit = [&](std::size_t i) { return i < line.size() && line[i] >= '0' && line[i] <= '9'; };
    if (line.find(',') == line.npos || line.find('.') != line.npos) return line;
    int numbers = 0;
    bool isInNumber = false, hadComma = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
        if (isDigit(i)) {
            // Counts a number at its first digit only. A comma leaves isInNumber set, so "1,5" is
            // one number.
            numbers += !std::exchange(isInNumber, true);
        } else if (line[i] != ',') {
            isInNumber = hadComma = false;
        } else if (!isInNumber || !isDigit(i + 1) || std::exchange(hadComma, true)) {
            // A comma without a digit on both sides, or a second one in the same number as in
            // "1,2,3", shows that commas are separators here.
            return line;
        }
    }
    if (numbers < FewestNumbers) return line;
    copy = line;
    std::ranges::replace(copy, ',', '.');
    return copy;
}

std::size_t ScanLineNumbers(std::string_view line, std::span<double> values) {
    std::size_t count = 0;
    // The room is checked first, so a line with more numbers than fit returns the size of values.
    // Those past the count keep what they had.
    for (LooseNumbers numbers(line); count < values.size() && numbers.Find();) values[count++] = numbers.Take();
    return count;
}

std::size_t ScanSoundNumbers(std::string_view line, std::span<double> values) {
    std::size_t count = 0;
    for (double number = 0.0; count < values.size(); values[count++] = number) {
        General::TextScanner text({std::ranges::find_if(line, LooseNumbers::BeginsNumber), line.end()});
        // Leaves before the loop stores the number, so an infinite one never reaches values.
        if (!text.Take(number) || !std::isfinite(number)) break;
        line = text.GetRest();
    }
    return count;
}

// NaN fails the comparison and gives 0. The cap is needed because converting a double beyond the
// integer's range is undefined.
std::uint64_t ToCount(double number) { return number >= 1.0 ? std::uint64_t(std::min(number, 0x1p63)) : 0; }

// By way of a 64-bit integer, which wraps where a direct conversion would be undefined: -5 gives
// 251 and 300 gives 44.
std::uint8_t LowByte(double number) { return std::abs(number) < 0x1p63 ? std::uint8_t(std::int64_t(number)) : 0; }

// ---- Writing

void LineWriter::EndLine() {
    // Replaces the blank that each number leaves behind it.
    m_Text.back() = '\n';
    if (!m_File) return;
    m_File->Write(m_Text.data(), 1, m_Text.size());
    m_Text.clear();
}

// In a file this goes past m_Text, so between a number and its EndLine it would land before that
// number.
void LineWriter::Put(std::string_view text) {
    if (m_File)
        m_File->Write(text.data(), 1, text.size());
    else
        m_Text += text;
}

// Only for a writer on a file. Each chunk gets its own LineWriter and text, so the threads share
// nothing but what write itself reaches.
void LineWriter::PutRows(std::size_t count, const WriteRows& write, General::ThermProgress& steps) {
    constexpr std::size_t UsualLength = 50;  // bytes of a row
    const auto append = [&](std::size_t first, std::size_t end, std::string& text) {
        LineWriter lines(text);
        write(first, end, lines);
    };
    WriteChunks(*m_File, count, UsualLength, append, &steps);
}

std::string OnOneLine(std::string text) {
    std::ranges::replace(text, '\n', ' ');
    std::ranges::replace(text, '\r', ' ');
    return text;
}

namespace {

// As a Replacement, for a file that is appended to: unless it is finished, what was added is cut off again.
class Appendix {
public:
    explicit Appendix(const FilePath& path) : m_Path(path) {
        // Asked before the file is opened for appending, which may create it. With symlink_status
        // a link counts as there even if its target is missing, so the link isn't removed.
        std::error_code error;
        m_WasThere = std::filesystem::exists(std::filesystem::symlink_status(path.ToFileSystem(), error));
        const std::uintmax_t size = std::filesystem::file_size(path.ToFileSystem(), error);
        if (!error) m_OlderSize = size;
    }
    ~Appendix() {
        std::error_code error;
        if (m_IsFinished) return;
        if (!m_WasThere) RemoveFile(m_Path);
        if (m_OlderSize) std::filesystem::resize_file(m_Path.ToFileSystem(), *m_OlderSize, error);
    }
    Appendix(const Appendix&) = delete;
    Appendix& operator=(const Appendix&) = delete;

    const FilePath& Written() const { return m_Path; }
    bool Finish() { return m_IsFinished = true; }

private:
    FilePath m_Path;
    std::optional<std::uintmax_t> m_OlderSize;  // none for a device
    bool m_WasThere = false, m_IsFinished = false;
};

// The file is a local and target a parameter, so the file is closed first, also when write throws,
// and only then does an unfinished target undo its work. Close comes before Finish because the
// last bytes may fail only there.
template <class Target>
int WriteLines(Target target, EFileOpenMode mode, const std::function<void(LineWriter&)>& write) {
    FileContainer file(target.Written(), mode);
    if (!file.IsOpen()) return GCloud::SaveResult::NotOpened;
    LineWriter writer(file);
    write(writer);
    return file.Close() && target.Finish() ? GCloud::SaveResult::Done : GCloud::SaveResult::Failure;
}

}  // namespace

// When an exception reaches the handler, the target is already gone and its clearing up done.
int WriteTextFile(const FilePath& path, bool append, const std::function<void(LineWriter&)>& write) try {
    return append ? WriteLines(Appendix(path), EFileOpenMode::TextAppend, write)
                  : WriteLines(Replacement(path), EFileOpenMode::TextWrite, write);
} catch (...) {
    HandleException();
    return GCloud::SaveResult::Failure;
}

}  // namespace kyl::IO::Cloud
