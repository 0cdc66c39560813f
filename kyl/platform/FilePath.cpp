// Paths, folders and whole files.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <mutex>

#include "kyl/platform/File.h"

namespace fs = std::filesystem;

namespace kyl::IO {
namespace {

bool StartsWithDrive(const std::string& path) {
    return path.size() > 1 && path[1] == ':' && ((path[0] | 32) >= 'a' && (path[0] | 32) <= 'z');
}

// Also where the last link leads to a file that isn't there yet.
fs::path BehindLinks(fs::path path) {
    constexpr int MostLinks = 40;  // as the system allows; they may run in a circle
    std::error_code error;
    for (int i = 0; i < MostLinks && fs::is_symlink(path, error); ++i)
        path = path.parent_path() / fs::read_symlink(path, error);
    return path;
}

// As far as the process and the file system can. What the older file's group may do isn't granted to another group.
void PassOnRights(const fs::path& from, const fs::path& to) {
    struct stat older;
    if (stat(from.c_str(), &older) != 0) return;
    const bool hasGroup =
        chown(to.c_str(), older.st_uid, older.st_gid) == 0 || chown(to.c_str(), uid_t(-1), older.st_gid) == 0;
    chmod(to.c_str(), older.st_mode & (S_IRWXU | (hasGroup ? S_IRWXG : 0) | S_IRWXO));
}

// Whoever writes a file beside another one holds a lock on it, which ends with the process.

bool IsAt(int file, const fs::path& path) {
    struct stat opened, named;
    return fstat(file, &opened) == 0 && lstat(path.c_str(), &named) == 0 && opened.st_dev == named.st_dev &&
           opened.st_ino == named.st_ino;
}

// On SMB shares a lock binds: even its owner can't write through another descriptor. Files there go without.
bool CanLock(int file) {
    struct statfs system;
    if (fstatfs(file, &system) != 0) return false;
    const auto type = std::uint32_t(system.f_type);
    return type != 0x517B && type != 0xFF534D42 && type != 0xFE534D42;  // SMB, CIFS, SMB 2 and later
}

void RemoveIfLeft(const fs::path& path) {
    const int file = open(path.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return;
    if (CanLock(file) && flock(file, LOCK_EX | LOCK_NB) == 0 && IsAt(file, path)) unlink(path.c_str());
    close(file);
}

// -1 and an errno when it can't be made: EEXIST when another one has the name, or was about to take the new file away.
int CreateLocked(const fs::path& path, mode_t rights) {
    const int file = open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, rights);
    if (file < 0) return -1;
    const bool isTaken = CanLock(file) && flock(file, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (!isTaken && IsAt(file, path)) return file;
    close(file);
    errno = EEXIST;
    return -1;
}

}  // namespace

Replacement::Replacement(const FilePath& target) : m_Target(target.ToFileSystem()), m_Written(m_Target) {
    struct stat older;
    m_HasOlder = stat(m_Target.c_str(), &older) == 0;
    m_Direct = m_HasOlder && !S_ISREG(older.st_mode);
    if (m_Direct) return;

    // The file that is written while an older one stands is private until it is finished, and then gets the rights of
    // the older one. It is writable only if that is: so a protected file refuses to open, as without a replacement.
    const mode_t rights = m_HasOlder ? older.st_mode & (S_IRUSR | S_IWUSR) : 0666;
    m_Target = BehindLinks(m_Target);
    int number = 0;
    do {
        m_Written = m_Target;
        m_Written += ".unfinished" + std::to_string(++number);
        RemoveIfLeft(m_Written);
        m_Lock = CreateLocked(m_Written, rights);
    } while (m_Lock < 0 && errno == EEXIST);
}

Replacement::~Replacement() {
    std::error_code error;
    if (!m_Direct && !m_Done) fs::remove(m_Written, error);
    if (m_Lock >= 0) close(m_Lock);
}

bool Replacement::Finish() {
    std::error_code error;
    if (m_Direct) return m_Done = true;
    // Else a power cut could leave neither of the two. Some file systems know no such order, and answer EINVAL.
    if (m_HasOlder && m_Lock >= 0 && fsync(m_Lock) != 0 && errno != EINVAL) return false;
    PassOnRights(m_Target, m_Written);
    fs::rename(m_Written, m_Target, error);
    return m_Done = !error;
}

FilePath& FilePath::operator/=(const FilePath& other) {
    if (m_Path.empty())
        m_Path = other.m_Path;
    else if (!other.m_Path.empty())
        m_Path /= other.m_Path.relative_path();
    return *this;
}

FilePath GetTempDir() {
    std::error_code error;
    fs::path folder = fs::temp_directory_path(error);
    if (error) folder = "/tmp";
    return FilePath(folder.has_filename() ? folder : folder.parent_path());
}

bool FileExists(const FilePath& path) {
    std::error_code error;
    const fs::file_status status = fs::status(path.ToFileSystem(), error);
    return fs::exists(status) && !fs::is_directory(status);
}

bool RemoveFile(const FilePath& path) {
    std::error_code error;
    if (fs::is_directory(fs::symlink_status(path.ToFileSystem(), error))) return false;
    return fs::remove(path.ToFileSystem(), error);
}

bool FileCopy(const FilePath& from, const FilePath& to, bool failIfThere) {
    std::error_code error;
    if (!FileExists(from) || (failIfThere && fs::exists(fs::symlink_status(to.ToFileSystem(), error)))) return false;
    if (fs::equivalent(from.ToFileSystem(), to.ToFileSystem(), error)) return true;
    Replacement copy(to);
    return fs::copy_file(from.ToFileSystem(), copy.Written().ToFileSystem(), fs::copy_options::overwrite_existing,
                         error) &&
           copy.Finish();
}

bool CreateDirectoryIfNotPresent(const FilePath& path) {
    std::error_code error;
    fs::create_directories(path.ToFileSystem(), error);
    return fs::is_directory(path.ToFileSystem(), error);
}

fs::path GetFileSystemPath(const FilePath& path) { return path.ToFileSystem(); }
FilePath GetFilePath(const fs::path& path) { return FilePath(path); }
FilePath GetFilePath(const KylString& path) { return FilePath(path); }
std::string FilePathToAnsiOrUtf8String(const FilePath& path) { return path.ToUtf8(); }

FilePath AnsiOrUtf8FileNameToFilePath(const std::string& name, const FilePath& base) {
    KylString text(name);
    SanitizeFilePath(text);
    const FilePath path(text);
    return GetPathType(path) == 1 ? path : base / path;
}

int GetPathType(const FilePath& path) {
    const std::string text = path.ToUtf8();
    return text.starts_with('/') || text.starts_with('\\') || StartsWithDrive(text) ? 1 : 0;
}

KylString GetDirectory(const KylString& path) { return fs::path(path.ToUTF8()).parent_path().string(); }

KylString GetFileExtension(const KylString& path) {
    const std::string extension = fs::path(path.ToUTF8()).extension().string();
    return extension.empty() ? extension : extension.substr(1);
}

KylString CombinePath(const KylString& folder, const KylString& name) {
    return (FilePath(folder) / FilePath(name)).ToUtf8();
}

void SanitizeFilePath(KylString& path) { path.Replace("\\", "/"); }

struct TempFileManager::Files {
    std::mutex mutex;
    std::vector<fs::path> paths;
    pid_t owner = getpid();
};

TempFileManager& TempFileManager::GetInstance() {
    static TempFileManager manager;
    return manager;
}

TempFileManager::TempFileManager() : m_Files(std::make_unique<Files>()) {}

TempFileManager::~TempFileManager() {
    if (getpid() != m_Files->owner) return;  // a forked child ends: the files are still the parent's
    for (const fs::path& path : m_Files->paths) RemoveFile(FilePath(path));
}

bool TempFileManager::AddTempFile(const FilePath& path) {
    std::error_code error;
    const fs::path whole = fs::absolute(path.ToFileSystem(), error);  // the working folder may change
    if (path.IsEmpty() || error) return false;
    std::lock_guard lock(m_Files->mutex);
    m_Files->paths.push_back(whole);
    return true;
}

}  // namespace kyl::IO

namespace kyl::General::Buffer {

unsigned SaveToFile(std::span<const std::uint8_t> bytes, const IO::FilePath& path) {
    if (path.IsEmpty()) return 1;
    IO::Replacement replacement(path);
    IO::FileContainer file(replacement.Written(), IO::EFileOpenMode::BinaryWrite);
    const bool written = file.IsOpen() && file.Write(bytes.data(), bytes.size(), 1) == bytes.size();
    return file.Close() && written && replacement.Finish() ? 0 : 1;
}

unsigned LoadFromFile(const IO::FilePath& path, std::vector<std::uint8_t>& bytes) {
    bytes.clear();
    IO::FileContainer file(path, IO::EFileOpenMode::BinaryRead);
    if (!file.IsOpen()) return 1;
    // One byte more than the file should hold, so that the first read meets the end.
    std::size_t size = 0, room = std::size_t(std::max<std::int64_t>(file.GetFileSize(), 4095)) + 1;
    while (!file.IsAtEOF() && !file.HasErrors()) {
        bytes.resize(size + room);
        size += file.Read(bytes.data() + size, room, 1);
        room = std::max(room, size);
    }
    bytes.resize(size);
    return file.HasErrors() ? 1 : 0;
}

}  // namespace kyl::General::Buffer
