// All reading and writing goes through four functions: read, write, tell and seek. Files bring a window of buffered
// bytes besides, from which most values are copied without a call. Blocks, strings and tables are built on these.
#include "kyl/platform/Stream.h"

#include <algorithm>
#include <bit>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/Text.h"

namespace kyl::IO {

static_assert(std::endian::native == std::endian::little, "values are stored as they lie in memory");

FileWindow ReadWrite::s_NoWindow;

ReadWrite::ReadWrite(void* context, ReadFunc read, WriteFunc write, GetPosFunc getPosition, SetPosFunc setPosition)
    : m_Context(context), m_Read(read), m_Write(write), m_GetPosition(getPosition), m_SetPosition(setPosition) {}

ReadWrite::ReadWrite(FileContainer& file, ReadFunc read, WriteFunc write, GetPosFunc getPosition,
                     SetPosFunc setPosition)
    : ReadWrite(static_cast<void*>(&file), read, write, getPosition, setPosition) {
    m_File = &file;
    if (read == ExampleOfReadFunc && write == ExampleOfWriteFunc) m_Window = &file.m_State.window;
}

bool ReadWrite::InitReadFrom(FileContainer& file) {
    if (!file.IsOpen()) return false;
    m_Context = m_File = &file;
    m_Window = &file.m_State.window;
    m_Read = ExampleOfReadFunc;
    m_Write = ExampleOfWriteFunc;
    m_GetPosition = ExampleOfGetPosFunc;
    m_SetPosition = ExampleOfSetPosFunc;
    return true;
}

bool ReadWrite::InitWriteTo(FileContainer& file) { return InitReadFrom(file); }

// The four functions of a file. On another source they call its own function; one that was given them without a file
// has none.

std::size_t ReadWrite::ExampleOfReadFunc(ReadWrite& stream, void* data, std::size_t size) {
    if (stream.m_File) return stream.m_File->ReadBytes(data, size);
    return stream.m_Read == ExampleOfReadFunc ? 0 : stream.Read(data, size);
}

std::size_t ReadWrite::ExampleOfWriteFunc(ReadWrite& stream, const void* data, std::size_t size) {
    if (stream.m_File) return stream.m_File->WriteBytes(data, size);
    return stream.m_Write == ExampleOfWriteFunc ? 0 : stream.Write(data, size);
}

int ReadWrite::ExampleOfGetPosFunc(ReadWrite& stream, std::int64_t& position) {
    if (!stream.m_File) return stream.m_GetPosition == ExampleOfGetPosFunc ? 1 : stream.GetPosition(position);
    const std::int64_t found = stream.m_File->GetPosition();
    if (found < 0) return 1;
    position = found;
    return 0;
}

int ReadWrite::ExampleOfSetPosFunc(ReadWrite& stream, std::int64_t position) {
    if (stream.m_File) return stream.m_File->SetPosition(FileContainer::Origin::Start, position) == 0 ? 0 : 1;
    return stream.m_SetPosition == ExampleOfSetPosFunc ? 1 : stream.SetPosition(position);
}

std::size_t ReadWrite::Read(void* data, std::size_t size) { return size > 0 && m_Read ? m_Read(*this, data, size) : 0; }
std::size_t ReadWrite::Write(const void* data, std::size_t size) {
    return size > 0 && m_Write ? m_Write(*this, data, size) : 0;
}

bool ReadWrite::HasPosition() const {
    return m_GetPosition && m_SetPosition && (!m_File || m_File->GetPosition() >= 0);
}
int ReadWrite::GetPosition(std::int64_t& position) { return m_GetPosition ? m_GetPosition(*this, position) : 1; }
int ReadWrite::SetPosition(std::int64_t position) { return m_SetPosition ? m_SetPosition(*this, position) : 1; }

bool ReadWrite::MayHold(std::uint64_t count, std::uint64_t size) {
    std::uint64_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) return false;
    if (!m_File || bytes <= std::uint64_t(m_Window->readEnd - m_Window->readNext)) return true;
    const std::int64_t end = m_File->GetFileSize();
    return end < 0 || bytes <= std::uint64_t(std::max<std::int64_t>(end - m_File->GetPosition(), 0));
}

// Strings

int ReadWrite::WriteString(const std::string& text) {
    const std::uint32_t size = static_cast<std::uint32_t>(text.size());
    if (size != text.size()) return 1;
    return WriteNext(&size, sizeof size) || WriteNext(text.data(), size) ? 1 : 0;
}
int ReadWrite::WriteString(const General::KylString& text) { return WriteString(text.ToUTF8()); }
int ReadWrite::WriteString(const char* text) { return WriteString(General::KylString(text)); }
int ReadWrite::WriteString(const wchar_t* text) { return WriteString(General::KylString(text)); }

int ReadWrite::ReadString(std::string& text) {
    std::uint32_t size = 0;
    if (ReadNext(&size, sizeof size) || !MayHold(size, 1)) return 1;
    try {
        // In growing pieces: the length of some sources isn't known, and the count may be damaged.
        std::string read;
        while (read.size() < size) {
            const std::size_t done = read.size();
            const std::size_t piece = std::min(size - done, std::max<std::size_t>(done, 1 << 16));
            read.resize(done + piece);
            if (ReadNext(read.data() + done, piece)) return 1;
        }
        text = std::move(read);
    } catch (const std::bad_alloc&) {
        throw Exception::E_NotEnoughMemory();
    }
    return 0;
}

int ReadWrite::ReadString(General::KylString& text) {
    std::string read;
    if (ReadString(read)) return 1;
    text = read;
    return 0;
}

// Tables, moved in pieces of elements that follow each other in memory. Reading appends as many elements as the next
// piece needs and no more, so that a damaged count can't take memory where the length of the source isn't known.

namespace {

constexpr std::size_t PieceSize = 1 << 18;  // bytes; small enough to be filled while it is still in the cache

// Calls move(address, bytes) for the elements from first on, up to last, until it gives something else than 0.
template <class Table, class Move>
int MoveElements(Table& table, std::size_t first, std::size_t last, Move move) {
    const std::size_t cluster = table.GetClusterSize();
    while (first < last) {
        const std::size_t count = std::min(last - first, cluster - first % cluster);
        if (move(table.GetElm(first), count * table.GetElementSize()) != 0) return 1;
        first += count;
    }
    return 0;
}

}  // namespace

int ReadWrite::SaveBin(const Collection::TableCluster& table, General::Thermometer* gauge) {
    const std::size_t piece = std::max<std::size_t>(PieceSize / table.GetElementSize(), 1);
    General::ThermProgress progress(gauge, double(table.size()));
    for (std::size_t first = 0; first < table.size(); first += piece) {
        const std::size_t last = std::min(table.size(), first + piece);
        if (MoveElements(table, first, last, [&](const void* data, std::size_t size) { return WriteNext(data, size); }))
            return 1;
        progress.Progress(double(last), ProgressMode::Position);
    }
    return 0;
}

int ReadWrite::ExtendReadBin(std::uint64_t count, Collection::TableCluster& table, General::Thermometer* gauge) {
    if (!MayHold(count, table.GetElementSize())) return 1;
    const std::size_t before = table.size();
    const std::size_t piece = std::max<std::size_t>(PieceSize / table.GetElementSize(), 1);
    General::ThermProgress progress(gauge, double(count));
    try {
        for (std::uint64_t done = 0; done < count;) {
            const std::size_t first = table.size();
            const std::size_t last = first + std::size_t(std::min<std::uint64_t>(count - done, piece));
            table.Extend(last);
            if (MoveElements(table, first, last, [&](void* data, std::size_t size) { return ReadNext(data, size); })) {
                table.Resize(before);
                return 1;
            }
            done += last - first;
            progress.Progress(double(done), ProgressMode::Position);
        }
    } catch (...) {
        table.Resize(before);
        throw;
    }
    return 0;
}

// Versions and policies

std::int32_t ReadWrite::GetLocalVersion(const GlobalVersionStruct* table, unsigned count) const {
    while (count > 1 && table[count - 1].FirstGlobalVersion > m_GlobalVersion) --count;
    return count > 0 ? table[count - 1].LocalVersion : 0;
}

std::unique_ptr<ReadWritePolicy>& ReadWrite::PolicyOf(const std::type_info& type) {
    for (auto& [known, policy] : m_Policies)
        if (*known == type) return policy;
    return m_Policies.emplace_back(&type, nullptr).second;
}

// Blocks. The header is a 16-bit type and the 64-bit length of the content. Until a block is completed its length is
// -1, which no reader takes for a block.

namespace {

struct BlockHeader {
    std::int16_t type = FileBlocWrite::EndMarker;
    std::int64_t length = -1;

    bool Write(ReadWrite& stream) const {
        return stream.WriteNext(&type, sizeof type) == 0 && stream.WriteNext(&length, sizeof length) == 0;
    }
    bool Read(ReadWrite& stream) {
        return stream.ReadNext(&type, sizeof type) == 0 && stream.ReadNext(&length, sizeof length) == 0 && length >= 0;
    }
};

}  // namespace

void FileBlocWrite::WriteBloc(std::int16_t type) {
    if (Complete() != 0 || !m_Stream.HasPosition()) throw Exception::EFileError::E_PosFile();
    const bool marker = type == EndMarker;
    if (!BlockHeader{type, marker ? 0 : -1}.Write(m_Stream)) throw Exception::EFileError::E_PrematureEOF();
    if (!marker && m_Stream.GetPosition(m_Start) != 0) throw Exception::EFileError::E_PosFile();
}

int FileBlocWrite::Complete() {
    if (m_Start < 0) return 0;
    const std::int64_t start = std::exchange(m_Start, -1);
    std::int64_t end = 0;
    if (m_Stream.GetPosition(end) != 0) return 1;
    const std::int64_t length = end - start;
    if (m_Stream.SetPosition(start - std::int64_t(sizeof length)) != 0) return 1;
    const int written = m_Stream.WriteNext(&length, sizeof length);
    return m_Stream.SetPosition(end) != 0 || written != 0 ? 1 : 0;
}

FileBlocWrite::~FileBlocWrite() {
    try {
        if (Complete() != 0) throw Exception::EFileError::E_PosFile();
    } catch (...) {
        HandleException();
    }
}

FileBlocRead::FileBlocRead(ReadWrite& stream) : m_Stream(stream) {
    BlockHeader header;
    if (!header.Read(stream)) return;
    m_Type = header.type;
    std::int64_t start = 0;
    if (!stream.HasPosition() || stream.GetPosition(start) != 0) return;
    if (__builtin_add_overflow(start, header.length, &m_End)) m_End = INT64_MAX;
}

void FileBlocRead::JumpOver() {
    if (m_Type == FileBlocWrite::EndMarker) return;
    if (m_End < 0 || m_Stream.SetPosition(m_End) != 0) throw Exception::EFileError::E_PosFile();
}

}  // namespace kyl::IO
