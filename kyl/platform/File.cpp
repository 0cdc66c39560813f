// A FileContainer keeps one buffer and knows the file offset of its first byte. The system is asked only to move whole
// buffers at given offsets, so seeking costs nothing by itself, and a seek inside the buffer, such as the one that
// patches the length of a small block, doesn't even end it.
//
// After a failed write the file takes no more: later writes fail at once, and Close tells.
#include "kyl/platform/File.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>

#include "kyl/foundation/Exceptions.h"

namespace kyl::IO {
namespace {

constexpr std::size_t BufferSize = 1 << 16;        // larger blocks go past the buffer
constexpr std::size_t LargestTransfer = 1u << 30;  // the system moves less than 2 GB at a time

int FlagsOf(EFileOpenMode mode) {
    switch (mode) {
        case EFileOpenMode::TextRead:
        case EFileOpenMode::BinaryRead:
            return O_RDONLY;
        case EFileOpenMode::TextWrite:
            return O_WRONLY | O_CREAT | O_TRUNC;
        case EFileOpenMode::TextWriteRead:
        case EFileOpenMode::BinaryWrite:
        case EFileOpenMode::BinaryWriteRead:
            return O_RDWR | O_CREAT | O_TRUNC;
        case EFileOpenMode::TextAppend:
            return O_WRONLY | O_CREAT | O_APPEND;
        case EFileOpenMode::BinaryUpdate:
            return O_RDWR;
        case EFileOpenMode::BinaryAppend:
            // No O_APPEND here: with it, Linux writes at the end whatever offset pwrite is given,
            // and what is there couldn't be changed. Open sets the position to the end instead.
            return O_RDWR | O_CREAT;
    }
    // A value outside the enum; Open then refuses.
    return -1;
}

}  // namespace

// A C stream for fscanf that takes its characters from the container one by one. What fscanf puts back is found by
// reading on after the source was cut off, and given back to the container.
struct FileContainer::Scanner {
    std::FILE* stream = nullptr;
    FileContainer* source = nullptr;  // null: cut off

    Scanner() {
        cookie_io_functions_t functions{};
        functions.read = [](void* cookie, char* buffer, std::size_t size) -> ssize_t {
            FileContainer* file = static_cast<Scanner*>(cookie)->source;
            // 0 means the end of the file to the stream. That is how Scan gets only the characters
            // that were put back, once the source is cut off.
            return file ? ssize_t(file->ReadBytes(buffer, size)) : 0;
        };
        stream = fopencookie(this, "r", functions);
        // With a buffer of its own the stream would read far ahead, perhaps past a Fill, and a
        // pipe can't be set back to before that.
        if (stream) std::setvbuf(stream, nullptr, _IONBF, 0);
    }
    ~Scanner() {
        if (stream) std::fclose(stream);
    }

    int Scan(FileContainer& file, const char* format, std::va_list values) {
        if (!stream) return EOF;
        // Set for one call only, as the container may be moved between two calls. The stream's
        // cookie is the Scanner itself, which stays where it is on the heap.
        source = &file;
        const int found = std::vfscanf(stream, format, values);
        source = nullptr;
        int unread = 0;
        while (std::fgetc(stream) != EOF) ++unread;
        // The loop above has run into the cut-off end; the mark it left must go, or the next Scan
        // could meet that end again.
        std::clearerr(stream);
        // For "%d" and the text "12 x", fscanf reads "1", "2" and the space, and puts the space
        // back: unread is 1, and the next read starts at the space.
        if (unread > 0) file.SetPosition(FileContainer::Origin::Here, -unread);
        return found;
    }
};

FileContainer::FileContainer() = default;
FileContainer::FileContainer(const FilePath& path, EFileOpenMode mode) : FileContainer() { Open(path, mode); }
FileContainer::FileContainer(FileContainer&& other) noexcept : FileContainer() { Swap(other); }
FileContainer& FileContainer::operator=(FileContainer&& other) noexcept {
    // The old file ends up in "taken" and is closed, with a report, when that goes out of scope.
    // Moving an object to itself leaves it as it was.
    FileContainer taken(std::move(other));
    Swap(taken);
    return *this;
}
FileContainer::~FileContainer() { CloseAndReport(); }

void FileContainer::Swap(FileContainer& other) noexcept { std::swap(m_State, other.m_State); }

bool FileContainer::Open(const FilePath& path, EFileOpenMode mode) {
    // What was open is closed even when the new file then fails to open.
    CloseAndReport();
    const int flags = FlagsOf(mode);
    if (flags < 0 || path.IsEmpty()) return false;
    int file;
    do file = open(path.ToFileSystem().c_str(), flags | O_CLOEXEC, 0666);
    while (file < 0 && errno == EINTR);
    if (file < 0) return false;

    struct stat status {};
    // The system opens a folder for reading without complaint, so the kind is checked here.
    if (fstat(file, &status) != 0 || S_ISDIR(status.st_mode)) {
        close(file);
        return false;
    }
    m_State.file = file;
    m_State.path = path.ToUtf8();
    m_State.buffer = std::make_unique_for_overwrite<std::byte[]>(BufferSize);
    // False for pipes and the like, which are then read and written in sequence, without offsets.
    m_State.seekable = lseek(file, 0, SEEK_CUR) >= 0;
    m_State.readable = (flags & O_ACCMODE) != O_WRONLY;
    m_State.writable = (flags & O_ACCMODE) != O_RDONLY;
    m_State.appending = flags & O_APPEND;
    m_State.text = mode == EFileOpenMode::TextRead;
    if (mode == EFileOpenMode::TextAppend || mode == EFileOpenMode::BinaryAppend) m_State.base = status.st_size;
    return true;
}

bool FileContainer::Close() {
    if (!IsOpen()) return true;
    // Also false when an earlier write was lost, even if nothing is left in the buffer.
    bool whole = Flush();
    // Some file systems tell of a full disk only here. An interrupted close has closed the file all the same.
    if (close(m_State.file) != 0 && errno != EINTR && m_State.writable) whole = false;
    m_State = State();
    return whole;
}

void FileContainer::CloseAndReport() noexcept {
    try {
        // Copied first, because Close clears the state and the path with it.
        const KylString path = m_State.path;
        // Thrown only to be caught below, so that HandleException runs with a current exception
        // while nothing leaves the destructor.
        if (!Close()) throw Exception::EFileError::E_FileError(path);
    } catch (...) {
        HandleException();
    }
}

// Moving the buffer

std::int64_t FileContainer::Position() const {
    // At most one of the two pointers is set, since Fill and WriteBytes both flush before they
    // start a window. With base 65536 and 10 bytes taken from the buffer, the position is 65546.
    const FileWindow& window = m_State.window;
    const std::byte* next = window.writeNext ? window.writeNext : window.readNext;
    return next ? m_State.base + (next - m_State.buffer.get()) : m_State.base;
}

std::size_t FileContainer::BytesToWrite() const {
    if (!m_State.window.writeNext) return 0;
    // After 100 bytes are written, the position is set back to 4 and 4 more are written, "next"
    // stands at 8, but all 100 must still go out.
    return std::max(m_State.filled, std::size_t(m_State.window.writeNext - m_State.buffer.get()));
}

bool FileContainer::Flush() {
    // Taken before the window is cleared. "base" must stay until WriteFile has used it: with 100
    // bytes buffered from 0 on and the position set back to 4, the 100 go to offset 0, and only
    // then does base become 4. After reading there is nothing to write, and the unread rest is
    // dropped.
    const std::int64_t position = Position();
    const std::size_t size = BytesToWrite();
    m_State.window = {};
    m_State.filled = 0;
    if (size > 0) WriteFile(m_State.buffer.get(), size);
    m_State.base = position;
    return !m_State.lost;
}

bool FileContainer::Fill() {
    Flush();
    // "base" isn't moved, as it is the offset of the buffer's first byte.
    const std::size_t size = ReadFile(m_State.buffer.get(), BufferSize);
    m_State.window.readNext = m_State.buffer.get();
    m_State.window.readEnd = m_State.buffer.get() + size;
    return size > 0;
}

// Reads at "base"; 0 at the end of the file and after an error.
std::size_t FileContainer::ReadFile(std::byte* data, std::size_t size) {
    if (!m_State.readable) {
        // Using a closed container gives 0 bytes but isn't recorded as an error.
        m_State.failed |= IsOpen();
        return 0;
    }
    size = std::min(size, LargestTransfer);
    ssize_t done;
    do done = m_State.seekable ? pread(m_State.file, data, size, m_State.base) : read(m_State.file, data, size);
    while (done < 0 && errno == EINTR);
    // Fewer bytes than asked for are no sign of the end. After exactly the 10 bytes of a 10-byte
    // file are read, IsAtEOF is still false; the next read sets it.
    if (done == 0) m_State.atEnd = true;
    if (done < 0) m_State.failed = true;
    return done > 0 ? std::size_t(done) : 0;
}

bool FileContainer::WriteFile(const std::byte* data, std::size_t size) {
    // A running offset of its own: "base" is left for the callers to move.
    std::int64_t offset = m_State.base;
    while (size > 0 && !m_State.lost) {
        const std::size_t part = std::min(size, LargestTransfer);
        // At the end of an appended file, whatever the offset.
        const ssize_t done = m_State.seekable && !m_State.appending ? pwrite(m_State.file, data, part, offset)
                                                                    : write(m_State.file, data, part);
        if (done < 0 && errno == EINTR) continue;
        // Writing 0 bytes counts as a failure too, else the loop might never end.
        if (done <= 0) {
            m_State.failed = m_State.lost = true;
            break;
        }
        // The system may take only a part; the loop goes on with the rest.
        data += done;
        size -= std::size_t(done);
        offset += done;
    }
    return !m_State.lost;
}

std::size_t FileContainer::ReadBytes(void* data, std::size_t size) {
    std::byte* next = static_cast<std::byte*>(data);
    std::size_t left = size;
    while (left > 0) {
        // Whatever the buffer still holds comes first. While writing, this is 0, and the Flush
        // below puts the written bytes into the file before anything is read.
        const std::size_t part = std::min(left, std::size_t(m_State.window.readEnd - m_State.window.readNext));
        if (part > 0) {
            m_State.window.Take(next, part);
            next += part;
            left -= part;
        } else if (left < BufferSize) {
            if (!Fill()) break;
        } else {
            // Large rests go straight to the caller's memory. Flush moves base to the position,
            // where ReadFile reads. Of 200,000 bytes with 1,000 in the buffer, 199,000 are asked
            // for here; if 150,000 come, the remaining 49,000 are less than a buffer and go
            // through Fill.
            Flush();
            const std::size_t done = ReadFile(next, left);
            if (done == 0) break;
            m_State.base += std::int64_t(done);
            next += done;
            left -= done;
        }
    }
    return size - left;
}

std::size_t FileContainer::WriteBytes(const void* data, std::size_t size) {
    // The usual case: the block fits into the window. The mode is checked only when it doesn't, as
    // a window for writing is opened nowhere but below.
    if (size == 0 || m_State.window.Put(data, size)) return size;
    if (!m_State.writable) {
        m_State.failed |= IsOpen();
        return 0;
    }
    // Makes room, and after reading also moves base to the reading position, so that the new bytes
    // go there.
    if (!Flush()) return 0;
    if (size >= BufferSize) {
        if (!WriteFile(static_cast<const std::byte*>(data), size)) return 0;
        m_State.base += std::int64_t(size);
        return size;
    }
    m_State.window.writeNext = m_State.buffer.get();
    m_State.window.writeEnd = m_State.buffer.get() + BufferSize;
    // Can't fail: the buffer is empty and the block is smaller than it.
    m_State.window.Put(data, size);
    return size;
}

// Positions

int FileContainer::SetPosition(int origin, std::int64_t offset) {
    if (!IsOpen() || origin < 0 || origin > 2) return -1;
    // From the end this needs a regular file: GetFileSize gives -1 for others, and the call fails.
    const std::int64_t start = origin == 0 ? 0 : origin == 1 ? Position() : GetFileSize();
    std::int64_t target;
    if (start < 0 || __builtin_add_overflow(start, offset, &target) || target < 0) return -1;

    FileWindow& window = m_State.window;
    std::byte* buffer = m_State.buffer.get();
    const std::int64_t inBuffer = target - m_State.base;
    // An appended file is left out because its bytes go to the end of the file, wherever the
    // position is. The upper bound is included: it is the place just behind the last byte.
    if (window.writeNext && !m_State.appending && inBuffer >= 0 && inBuffer <= std::int64_t(BytesToWrite())) {
        // Keeps the length before "next" goes back, else Flush would drop the bytes behind it.
        m_State.filled = BytesToWrite();
        window.writeNext = buffer + inBuffer;
    } else if (window.readNext && inBuffer >= 0 && inBuffer <= window.readEnd - buffer) {
        window.readNext = buffer + inBuffer;
    } else {
        // A pipe can be set back only within the buffer, which the branch above has handled.
        if (!m_State.seekable || !Flush()) return -1;
        m_State.base = target;
    }
    m_State.atEnd = false;
    return 0;
}

std::int64_t FileContainer::GetPosition() const { return IsOpen() && m_State.seekable ? Position() : -1; }

std::int64_t FileContainer::GetFileSize() const {
    struct stat status {};
    if (!IsOpen() || fstat(m_State.file, &status) != 0 || !S_ISREG(status.st_mode)) return -1;
    const std::int64_t size = status.st_size;
    const std::int64_t buffered = std::int64_t(BytesToWrite());
    if (buffered == 0) return size;
    // Bytes in the buffer may overwrite old ones or lengthen the file. With 100 bytes on the disk
    // and 20 buffered, the size is 110 for base 90, but still 100 for base 10.
    return m_State.appending ? size + buffered : std::max(size, m_State.base + buffered);
}

// Items and text

std::size_t FileContainer::Read(void* buffer, std::size_t count, std::size_t size) {
    std::size_t bytes;
    if (size == 0 || __builtin_mul_overflow(count, size, &bytes)) return 0;
    // A broken item at the end isn't counted, though its bytes are taken: 10 bytes read as items
    // of 4 give 2, and the position moves by 10.
    return ReadBytes(buffer, bytes) / size;
}

std::size_t FileContainer::Write(const void* buffer, std::size_t count, std::size_t size) {
    std::size_t bytes;
    if (size == 0 || __builtin_mul_overflow(count, size, &bytes)) return 0;
    // WriteBytes takes a block whole or returns 0, so the result is count or 0.
    return WriteBytes(buffer, bytes) / size;
}

char* FileContainer::GetString(char* buffer, std::size_t size) {
    if (!buffer || size == 0) return nullptr;
    FileWindow& window = m_State.window;
    std::size_t length = 0;
    bool whole = false;
    while (!whole && length + 1 < size) {
        if (window.readNext == window.readEnd && !Fill()) break;
        // Leaves room for the closing zero.
        const std::size_t part = std::min(std::size_t(window.readEnd - window.readNext), size - 1 - length);
        const void* lineFeed = std::memchr(window.readNext, '\n', part);
        const std::size_t taken = lineFeed ? std::size_t((const std::byte*)lineFeed - window.readNext) + 1 : part;
        window.Take(buffer + length, taken);
        length += taken;
        whole = lineFeed;
    }
    // Nothing was read: the end or an error. A buffer of size 1 has no room for a character and
    // gets an empty text instead.
    if (length == 0 && size > 1) return nullptr;

    // CR LF counts as one character, also where the buffer ends between the two.
    if (m_State.text && length > 0) {
        if (whole && length > 1 && buffer[length - 2] == '\r') {
            // "ab", CR, LF has length 4; the LF moves onto the CR, and the length becomes 3.
            buffer[--length - 1] = '\n';
        } else if (!whole && buffer[length - 1] == '\r' && (window.readNext != window.readEnd || Fill()) &&
                   *window.readNext == std::byte('\n')) {
            // The buffer was full after the CR. The LF is taken from the file as well, else the
            // next call would return it as an empty line.
            ++window.readNext;
            buffer[length - 1] = '\n';
        }
    }
    buffer[length] = '\0';
    return buffer;
}

int FileContainer::PutString(const char* text) {
    const std::size_t size = std::strlen(text);
    return WriteBytes(text, size) == size ? 0 : EOF;
}

int FileContainer::GetCharacter() {
    // Unsigned, so that the byte 0xFF comes back as 255 and not as EOF.
    unsigned char character;
    return ReadBytes(&character, 1) == 1 ? character : EOF;
}

int FileContainer::PutCharacter(int character) {
    const unsigned char byte = static_cast<unsigned char>(character);
    return WriteBytes(&byte, 1) == 1 ? byte : EOF;
}

int FileContainer::Print(const char* format, ...) {
    char line[512];
    std::va_list values, again;
    va_start(values, format);
    // The first vsnprintf uses up "values"; a text of 512 bytes or more is formatted a second time
    // and needs its own copy.
    va_copy(again, values);
    int length = std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    if (length >= 0 && std::size_t(length) < sizeof line) {
        if (WriteBytes(line, std::size_t(length)) != std::size_t(length)) length = -1;
    } else if (length >= 0) {
        std::string text(std::size_t(length), '\0');
        // The extra byte is the closing zero, which falls on the string's own.
        std::vsnprintf(text.data(), text.size() + 1, format, again);
        if (WriteBytes(text.data(), text.size()) != text.size()) length = -1;
    }
    va_end(again);
    return length;
}

int FileContainer::Scan(const char* format, ...) {
    if (!IsOpen()) return EOF;
    // Made at the first Scan and kept until the file is closed.
    if (!m_State.scanner) m_State.scanner = std::make_unique<Scanner>();
    std::va_list values;
    va_start(values, format);
    const int found = m_State.scanner->Scan(*this, format, values);
    va_end(values);
    return found;
}

}  // namespace kyl::IO
