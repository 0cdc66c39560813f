// Files, paths and folders. Texts are UTF-8.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "kyl/platform/FileWindow.h"
#include "kyl/platform/Text.h"

namespace kyl::IO {

using General::KylString;

class FilePath {
public:
    FilePath() = default;
    FilePath(const KylString& path) : m_Path(path.ToUTF8()) {}
    FilePath(const std::string& path) : m_Path(path) {}
    FilePath(const char* path) : m_Path(path) {}
    explicit FilePath(std::filesystem::path path) : m_Path(std::move(path)) {}

    static FilePath FromUtf8(const std::string& path) { return FilePath(path); }
    static FilePath FromWide(const std::wstring& path) { return FilePath(KylString(path)); }
    static FilePath FromKylString(const KylString& path) { return FilePath(path); }
    std::string ToUtf8() const { return m_Path.string(); }
    std::wstring ToWide() const { return Utf8ToWideString(m_Path.string()); }
    const std::filesystem::path& ToFileSystem() const { return m_Path; }

    bool IsEmpty() const { return m_Path.empty(); }
    FilePath GetParentPath() const { return FilePath(m_Path.parent_path()); }

    // Joins. An empty side changes nothing, and an absolute right side is taken as a relative one.
    FilePath& operator/=(const FilePath& other);
    friend FilePath operator/(FilePath a, const FilePath& b) { return std::move(a /= b); }
    friend FilePath operator+(const FilePath& path, const KylString& text) {  // without a separator
        return FilePath(path.ToUtf8() + text.ToUTF8());
    }
    friend bool operator==(const FilePath& a, const FilePath& b) { return a.m_Path == b.m_Path; }

private:
    std::filesystem::path m_Path;
};

enum class EFileOpenMode : int {
    TextRead = 0,  // GetString turns CR LF into LF; positions are byte offsets all the same
    TextWrite = 1,
    TextWriteRead = 4,
    TextAppend = 5,
    BinaryRead = 6,
    BinaryWrite = 7,
    BinaryUpdate = 9,  // reads and writes in place
    BinaryWriteRead = 10,
    BinaryAppend = 11,  // starts at the end; what is there can be changed. Created when missing
};                      // the four Write modes create the file or empty it

// An open file, with its own buffer. Closed by destruction; a loss of written data that shows only then goes to
// HandleException, so whoever writes a file asks Close.
class FileContainer {
public:
    FileContainer();
    FileContainer(const FilePath& path, EFileOpenMode mode);
    FileContainer(FileContainer&& other) noexcept;
    FileContainer& operator=(FileContainer&& other) noexcept;
    ~FileContainer();

    bool Open(const FilePath& path, EFileOpenMode mode);  // closes what was open; a folder does not open
    bool IsOpen() const { return m_State.file >= 0; }
    bool Close();  // false when something written to the file was lost
    void Swap(FileContainer& other) noexcept;

    // Text, as C's fgets, fputs, fgetc, fputc, fprintf and fscanf.
    char* GetString(char* buffer, std::size_t size);
    int PutString(const char* text);
    int GetCharacter();
    int PutCharacter(int character);
    [[gnu::format(printf, 2, 3)]] int Print(const char* format, ...);
    [[gnu::format(scanf, 2, 3)]] int Scan(const char* format, ...);

    // Items of size bytes; the result is the number of whole items moved.
    std::size_t Read(void* buffer, std::size_t count, std::size_t size);
    std::size_t Write(const void* buffer, std::size_t count, std::size_t size);

    struct Origin {
        enum : int { Start = 0, Here = 1, End = 2 };
    };
    int SetPosition(int origin, std::int64_t offset);  // from an Origin; 0 on success
    std::int64_t GetPosition() const;                  // -1 when unknown
    std::int64_t GetFileSize() const;                  // with what is still buffered; -1 when unknown
    bool IsAtEOF() const { return m_State.atEnd; }     // a read met the end, and no SetPosition since
    bool HasErrors() const { return m_State.failed; }

private:
    friend class ReadWrite;
    struct Scanner;

    // The buffer holds the file's bytes from "base" on. While the file is read or written, the window's "next" is the
    // file's position; else the position is "base".
    struct State {
        FileWindow window;
        std::unique_ptr<std::byte[]> buffer;
        std::int64_t base = 0;
        std::size_t filled = 0;  // bytes to write, when the position was set back among them
        int file = -1;
        bool seekable = false, readable = false, writable = false, appending = false, text = false;
        bool atEnd = false;
        bool failed = false;  // some call has failed
        bool lost = false;    // something written didn't reach the file: it takes no more
        std::unique_ptr<Scanner> scanner;
        std::string path;
    };

    void CloseAndReport() noexcept;
    std::size_t ReadBytes(void* data, std::size_t size);
    std::size_t WriteBytes(const void* data, std::size_t size);
    bool Fill();   // false at the end of the file
    bool Flush();  // writes the buffer and leaves it, neither reading nor writing; false once data was lost
    std::int64_t Position() const;
    std::size_t BytesToWrite() const;
    std::size_t ReadFile(std::byte* data, std::size_t size);
    bool WriteFile(const std::byte* data, std::size_t size);

    State m_State;
};

// Writes beside a file and takes its place in one step, so that a failure leaves an older file whole, and no part of a
// new one. The older file goes when the new one is on the disk. A device is written directly.
// A program that is killed leaves a file "NAME.unfinished1" behind; the next replacement of NAME takes it away. On SMB
// shares, where files go without the lock that tells, such leftovers stay until somebody removes them.
//
//     IO::Replacement replacement(path);
//     IO::FileContainer file(replacement.Written(), IO::EFileOpenMode::BinaryWrite);
//     ...
//     return file.Close() && replacement.Finish();
class Replacement {
public:
    explicit Replacement(const FilePath& target);
    ~Replacement();  // removes what was written, unless it is finished
    Replacement(const Replacement&) = delete;
    Replacement& operator=(const Replacement&) = delete;

    FilePath Written() const { return FilePath(m_Written); }  // where to write
    bool Finish();                                            // after the file was closed; true when it is in its place

private:
    std::filesystem::path m_Target, m_Written;
    int m_Lock = -1;  // the written file, once more; none for a device, or when it couldn't be made
    bool m_HasOlder = false, m_Direct = false, m_Done = false;
};

FilePath GetTempDir();  // without a separator at its end
bool FileExists(const FilePath& path);
bool RemoveFile(const FilePath& path);  // true when a file was removed; folders stay
// True when "to" now holds the content of "from". A failed copy leaves an older "to" as it was.
bool FileCopy(const FilePath& from, const FilePath& to, bool failIfThere);
bool CreateDirectoryIfNotPresent(const FilePath& path);  // with its parents; true also when it was there

std::filesystem::path GetFileSystemPath(const FilePath& path);
FilePath GetFilePath(const std::filesystem::path& path);
FilePath GetFilePath(const KylString& path);
std::string FilePathToAnsiOrUtf8String(const FilePath& path);

// A name that stands in a file: "\" separates folders too, and bytes that are not UTF-8 are Latin-1. Taken relative to
// base, unless it is absolute or base is empty.
FilePath AnsiOrUtf8FileNameToFilePath(const std::string& name, const FilePath& base);
int GetPathType(const FilePath& path);  // 1: absolute, also by a drive letter; 0: relative

KylString GetDirectory(const KylString& path);
KylString GetFileExtension(const KylString& path);  // without its dot
KylString CombinePath(const KylString& folder, const KylString& name);
void SanitizeFilePath(KylString& path);  // every separator becomes "/"

// Files that are removed when the process ends. Safe from any thread.
class TempFileManager {
public:
    static TempFileManager& GetInstance();
    bool AddTempFile(const FilePath& path);  // false for an empty path

private:
    TempFileManager();
    ~TempFileManager();
    struct Files;
    std::unique_ptr<Files> m_Files;
};

}  // namespace kyl::IO

template <>
struct std::hash<kyl::IO::FilePath> {
    std::size_t operator()(const kyl::IO::FilePath& path) const noexcept {
        return std::filesystem::hash_value(path.ToFileSystem());
    }
};

namespace kyl::General::Buffer {

// 0 when the whole file was moved. A failed save leaves an older file as it was.
unsigned SaveToFile(std::span<const std::uint8_t> bytes, const IO::FilePath& path);
unsigned LoadFromFile(const IO::FilePath& path, std::vector<std::uint8_t>& bytes);

}  // namespace kyl::General::Buffer
