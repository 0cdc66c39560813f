// A texture knows the file of its image, and not the image. Older streams hold the image itself: it is then written to
// the temporary folder, under its digest.
#include "kyl/texture/KylTexture.h"

#include <mbedtls/md.h>

#include <algorithm>
#include <array>
#include <vector>

#include "kyl/foundation/Record.h"
#include "kyl/platform/Progress.h"

namespace kyl::Texture {

using IO::FilePath;
using Record::Read;
using Record::ReadText;
using Record::Write;

namespace {

std::vector<std::uint8_t> ReadBytes(std::int64_t stored, IO::ReadWrite& stream, General::Thermometer* progress) {
    // The stored count comes from the file and is checked against the stream before anything
    // relies on it.
    const std::size_t count = Record::CheckedCount(stream, stored, 1);
    constexpr std::size_t Piece = 1 << 20;  // the count may be damaged: no more memory than there are bytes
    General::ThermProgress steps(count >= 20480 ? progress : nullptr, double(count));
    std::vector<std::uint8_t> bytes;
    for (std::size_t done = 0; done < count; done = bytes.size()) {
        // Grows by one piece and then fills just that piece: 2.5 MiB are read as 1, 1 and 0.5 MiB.
        // The address is taken anew each time, since resizing may move the bytes.
        bytes.resize(std::min(count, done + Piece));
        Record::Expect(stream.ReadNext(bytes.data() + done, bytes.size() - done));
        steps.Progress(double(bytes.size()), ProgressMode::Position);
    }
    return bytes;
}

// Equal images share one file, for its name is their digest.
FilePath ExtractImage(const std::vector<std::uint8_t>& image) {
    std::array<unsigned char, 16> digest;
    const mbedtls_md_info_t* const md5 = mbedtls_md_info_from_type(MBEDTLS_MD_MD5);
    if (mbedtls_md(md5, image.data(), image.size(), digest.data()) != 0) throw Exception::FileError();
    std::string name;
    // The high half of each byte comes first, so 0x3F becomes "3F" and the 16 bytes make a name of
    // 32 characters, without an extension.
    for (const unsigned char byte : digest)
        for (const int half : {byte >> 4, byte & 15}) name += "0123456789ABCDEF"[half];

    const FilePath path = IO::GetTempDir() / FilePath(name);
    if (!IO::FileExists(path)) {
        if (General::Buffer::SaveToFile(image, path) != 0) throw Exception::FileError();
        // Registered only by the call that wrote the file; a later one that finds it there just
        // returns the path.
        IO::TempFileManager::GetInstance().AddTempFile(path);
    }
    return path;
}

}  // namespace

// The kind is compared too, and KylTextureMap relies on that: it casts the other texture to a map
// once this has returned true.
bool KylTexture::operator==(const KylTexture& other) const {
    return GetTextureType() == other.GetTextureType() && CurrentPath == other.CurrentPath &&
           SourcePath == other.SourcePath && Width == other.Width && Height == other.Height;
}

void KylTexture::SetFilePath(const FilePath& path) {
    const bool hasFolder = path.ToUtf8().find_first_of("/\\") != std::string::npos;
    // Has to happen before CurrentPath is replaced, as the old path may be the first place. Once
    // set, SourcePath stays through later calls. A first call with "a.png" leaves "a.png" as the
    // source, and the current path in the temporary folder.
    if (SourcePath.IsEmpty()) SourcePath = CurrentPath.IsEmpty() ? path : CurrentPath;
    CurrentPath = hasFolder ? path : IO::GetTempDir() / path;
}

std::uint8_t KylTexture::RecordVersion(const IO::ReadWrite& stream) {
    constexpr IO::ReadWrite::GlobalVersionStruct versions[] = {{1, -1}, {2, 4}};
    return std::uint8_t(stream.GetLocalVersion(versions, std::size(versions)));
}

void KylTexture::WriteTextureRecord(IO::ReadWrite& stream) const {
    // The position itself isn't needed. Asking for it refuses a stream without positions before
    // anything is written, as reading would refuse it later.
    if (std::int64_t position = 0; stream.GetPosition(position) != 0) throw Exception::FileError();
    const std::uint8_t version = RecordVersion(stream);
    // A record of version 1 has no version byte, so its reader has to pass false for readVersion.
    if (version >= 2) Write(stream, version);
    std::string path = CurrentPath.ToUtf8();
    // The slash keeps folders apart that merely begin alike: with "/tmp" as the temporary folder,
    // "/tmp/a.png" is stored as "a.png", but "/tmp2/a.png" in full.
    const std::string temporary = IO::GetTempDir().ToUtf8() + "/";
    if (path.starts_with(temporary)) path.erase(0, temporary.size());
    Write(stream, path);
    Write(stream, Width);
    Write(stream, Height);
    if (version >= 2) {
        Write(stream, SourcePath.ToUtf8());
        return;
    }
    // These four fields end a record of version 1, in the order in which ReadTextureRecord takes
    // them. The flag and the last position, both 0, make it stop there without looking for an
    // image.
    Write(stream, std::uint8_t(0));  // no image within
    Write(stream, std::int64_t(0));
    Write(stream, std::string());
    Write(stream, std::int64_t(0));
}

void KylTexture::ReadTextureRecord(IO::ReadWrite& stream, General::Thermometer* progress, bool readVersion) {
    const std::uint8_t version = readVersion ? Read<std::uint8_t>(stream) : 1;
    if (version != 1 && version != 2) throw Exception::VersionError();
    if (!stream.HasPosition()) throw Exception::FileError();
    // Of the path in the file only the name counts: the image lies with the temporary ones.
    const auto inTempDir = [](const FilePath& path) {
        // A path that ends in a slash has no name, and gives an empty path instead of the folder
        // itself.
        const std::filesystem::path name = path.ToFileSystem().filename();
        return name.empty() ? FilePath() : IO::GetTempDir() / FilePath(name);
    };
    // SetFilePath fills SourcePath only when it is empty, so a texture that is read into again
    // would otherwise keep its former source.
    SourcePath = CurrentPath = FilePath();
    SetFilePath(FilePath(ReadText(stream)));
    Width = Read<std::uint32_t>(stream);
    Height = Read<std::uint32_t>(stream);
    // Version 1 stores no source, so the path as it was stored stands in for it. This must come
    // before the next line, which strips the folder from CurrentPath.
    SourcePath = version == 1 ? CurrentPath : FilePath(ReadText(stream));
    CurrentPath = inTempDir(CurrentPath);
    if (version != 1) return;

    const bool isEmbedded = Read<std::uint8_t>(stream) != 0;
    Read<std::int64_t>(stream);
    ReadText(stream);
    const auto elsewhere = Read<std::int64_t>(stream);  // where the image stands, if not here
    std::int64_t end = 0;
    if (elsewhere != 0) {
        // Remembers the end of the record, because the caller goes on reading from there after the
        // image has been fetched from elsewhere.
        if (stream.GetPosition(end) != 0 || stream.SetPosition(elsewhere) != 0) throw Exception::FileError();
    } else if (!isEmbedded) {
        return;
    }
    try {
        if (elsewhere != 0) {
            std::string ignored;
            // At the other place three fields stand before the length of the image. They are read
            // only to get past them.
            Read<std::int64_t>(stream);
            if (stream.ReadString(ignored) != 0) throw Exception::VersionError();
            Read<std::int64_t>(stream);
        }
        const std::vector<std::uint8_t> image = ReadBytes(Read<std::int64_t>(stream), stream, progress);
        // The source keeps the image's own name, in the temporary folder, before CurrentPath
        // changes to the name made from the digest.
        SourcePath = CurrentPath;
        CurrentPath = ExtractImage(image);
    } catch (...) {
        // The stream is put back even after a failure. Whether that succeeds is not asked, for the
        // first exception is the one to pass on.
        if (elsewhere != 0) stream.SetPosition(end);
        throw;
    }
    if (elsewhere != 0 && stream.SetPosition(end) != 0) throw Exception::FileError();
}

}  // namespace kyl::Texture
