// There are two buffers. One holds the present pieces; what is left behind them begins the other one, and more of the
// file is read there while the pieces are parsed.
#include "kyl/io/FilePieces_internal.h"

#include <algorithm>
#include <utility>

#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::IO {

namespace {

constexpr std::size_t PieceSize = 128 << 10, BatchSize = FilePieces::MostAtOnce * PieceSize;

// At most one byte more than the file has: 100 bytes get room for 101, so that the first read
// comes back short and the end is known at once.
std::size_t BufferSize(const FileContainer& file, std::uint64_t needed) {
    constexpr std::uint64_t Least = 16 << 10;  // shows how the lines of a text end
    const std::int64_t size = file.GetFileSize();
    const std::uint64_t most = size < 0 ? BatchSize : std::uint64_t(size) + 1;  // pipes have no size
    return std::size_t(std::min(most, std::clamp<std::uint64_t>(needed, Least, BatchSize)));
}

}  // namespace

FilePieces::FilePieces(const FilePath& path, std::int64_t start, std::uint64_t needed)
    : m_Path(path), m_File(path, EFileOpenMode::BinaryRead), m_Next(BufferSize(m_File, needed)), m_Position(start) {
    if (m_File.IsOpen() && start != 0) m_File.SetPosition(FileContainer::Origin::Start, start);
    Read();
}

void FilePieces::Read() {
    if (m_IsAtEnd) return;
    // Full, and no cut was found. Without more room, 0 bytes read into 0 would not count as short,
    // and the loop in Next would never end.
    if (m_Held == m_Next.size()) {
        LargeArray<char> larger(2 * m_Held);
        std::ranges::copy(m_Next, larger.begin());
        m_Next = std::move(larger);
    }
    const std::size_t room = m_Next.size() - m_Held, read = m_File.Read(m_Next.data() + m_Held, room, 1);
    m_Held += read;
    m_IsAtEnd = read < room;
}

bool FilePieces::Next(const FindCut& findCut) {
    m_Pieces.clear();
    std::size_t end = 0;
    while (!m_IsAtEnd && (end = findCut({m_Next.data(), m_Held})) == 0) Read();
    // A read that fails may come short, too, and must not pass for the end of the file.
    if (m_File.HasErrors()) throw Exception::EFileError::E_FileError(m_Path.ToUtf8());
    if (m_IsAtEnd) end = m_Held;
    if (end == 0) return false;

    std::swap(m_Present, m_Next);
    const std::string_view all(m_Present.data(), m_Held);
    m_Held -= end;
    // The rest must fit here and leave room for Read. At the end there is no rest, and the buffer
    // can stay small.
    if (!m_IsAtEnd && m_Next.size() < m_Present.size()) m_Next = LargeArray<char>(m_Present.size());
    std::ranges::copy(all.substr(end), m_Next.begin());
    m_Position += std::int64_t(end);

    // A batch of 16 MiB gives 512 KiB and one byte. Cuts may fall short of this size, so the 32nd
    // piece takes all that remains.
    const std::size_t size = std::max(PieceSize, end / MostAtOnce + 1);
    for (std::string_view rest = all.substr(0, end); !rest.empty();) {
        std::size_t cut = 0;
        // If a line of 300 KiB comes first, 128 and 256 KiB give no cut, and 512 KiB are tried.
        for (std::size_t tried = size; cut == 0; tried *= 2)
            cut =
                tried < rest.size() && m_Pieces.size() + 1 < MostAtOnce ? findCut(rest.substr(0, tried)) : rest.size();
        m_Pieces.push_back(rest.substr(0, cut));
        rest.remove_prefix(cut);
    }
    return true;
}

bool FilePieces::NextLines() {
    const bool isStart = m_LineEnd == 0;
    if (isStart) m_LineEnd = TextStart({m_Next.data(), m_Held}).LineEnd;
    if (!Next([this](std::string_view text) { return text.rfind(m_LineEnd) + 1; })) return false;
    if (isStart) m_Pieces[0].remove_prefix(TextStart(m_Pieces[0]).MarkSize);
    return true;
}

// Takes nothing, and a line longer than the first read comes cut off. m_LineEnd goes back to 0, or
// NextLines would leave the byte order mark in.
std::string_view FilePieces::LookAtFirstLine() {
    std::string_view text(m_Next.data(), m_Held), line;
    const TextStart start(text);
    text.remove_prefix(start.MarkSize);
    m_LineEnd = start.LineEnd;
    TakeLine(text, line);
    m_LineEnd = 0;
    return line;
}

// Index 0 reads into m_Next while the others parse what lies in m_Present. An error in that read
// is thrown by the following Next.
void FilePieces::ForEach(const std::function<void(std::size_t, std::string_view)>& parse) {
    if (m_IsAtEnd && m_Pieces.size() == 1) return parse(0, m_Pieces[0]);
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, m_Pieces.size() + 1, 1),
                                            [&](std::size_t i) { i == 0 ? Read() : parse(i - 1, m_Pieces[i - 1]); });
}

}  // namespace kyl::IO
