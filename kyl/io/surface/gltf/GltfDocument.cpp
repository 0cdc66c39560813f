// The parser is tinygltf's. It trusts a file in some places, and these are guarded here: the length of the binary
// chunk, the depth of the JSON, the bytes of an image in a buffer, and the other files that a document names.
#include <tiny_gltf.h>

#include <charconv>
#include <cstring>
#include <limits>
#include <stdexcept>
#include <type_traits>

#include "kyl/io/surface/gltf/GltfAccessors_internal.h"
#include "kyl/io/surface/gltf/GltfDocument_internal.h"
#include "kyl/platform/LargePages.h"
#include "kyl/texture/ImageFiles_internal.h"

namespace kyl::IO::Details {

namespace {

using Bytes = std::span<const std::uint8_t>;

FilePath FolderOf(const FilePath& document) {
    return FilePath(std::filesystem::absolute(document.ToFileSystem()).parent_path());
}

// ---- Before the parser

// A binary file has a header of three words, the last of them its length. Then come chunks, the JSON first: each has a
// word for its length and one for its kind.
Bytes JsonOfBinary(Bytes file) {
    constexpr std::size_t HeaderSize = 12, LengthInHeader = 8, ChunkHeaderSize = 8;
    const auto wordAt = [](Bytes bytes, std::size_t offset) {
        std::uint32_t word = 0;
        RequireOfGltf(offset + sizeof word <= bytes.size());
        std::memcpy(&word, &bytes[offset], sizeof word);
        return std::size_t{word};
    };
    const std::size_t length = wordAt(file, LengthInHeader);
    RequireOfGltf(length >= HeaderSize && length <= file.size());
    Bytes rest = file.first(length).subspan(HeaderSize);
    const auto takeChunk = [&] {
        const std::size_t size = ChunkHeaderSize + wordAt(rest, 0);
        RequireOfGltf(size <= rest.size());
        return std::exchange(rest, rest.subspan(size)).first(size).subspan(ChunkHeaderSize);
    };
    const Bytes json = takeChunk();
    if (!rest.empty()) takeChunk();
    return json;
}

// Extras and extensions are converted by recursion. Real documents are some ten levels deep.
bool IsShallow(Bytes json) {
    constexpr std::ptrdiff_t MostLevels = 200;
    std::ptrdiff_t level = 0;
    bool isInString = false;
    for (std::size_t i = 0; i < json.size() && level <= MostLevels; ++i) {
        const std::uint8_t c = json[i];
        if (c == '"')
            isInString = !isInString;
        else if (isInString)
            i += c == '\\';
        else
            level += int(c == '[' || c == '{') - int(c == ']' || c == '}');
    }
    return level <= MostLevels;
}

// ---- What the parser calls

// Only the image of a data URI is kept here. One in a buffer stays there, for nobody has checked yet that it lies
// within it; one in a file stays in its file.
bool StoreGltfImageBytes(tinygltf::Image* image, int, std::string*, std::string*, int, int, const unsigned char* bytes,
                         int size, void*) {
    if (image->bufferView == -1 && image->uri.empty() && size > 0) image->image.assign(bytes, bytes + size);
    return true;
}

// The bytes of a buffer may end up in a saved mesh, so a document can't have just any file read as one. The parser also
// tries each name in the current folder: those are the relative paths.
bool IsBufferFile(const std::string& name, void* folder) {
    constexpr std::string_view Extensions[] = {".bin", ".glbin", ".glbuf"};
    const FilePath path(name);
    if (!path.ToFileSystem().is_absolute() || !Texture::IsPlainFile(path)) return false;
    if (Texture::HasExtension(path, Extensions)) return true;
    std::error_code error;
    return !Texture::IsImageFile(path) &&
           std::filesystem::equivalent(path.ToFileSystem().parent_path(),
                                       static_cast<const FilePath*>(folder)->ToFileSystem(), error);
}

bool ReadBufferFile(std::vector<unsigned char>* bytes, std::string*, const std::string& name, void*) {
    return General::Buffer::LoadFromFile(FilePath(name), *bytes) == 0;
}

// From its version 2.9 on, the parser refuses callbacks of which one isn't set, and would go on with its own: those
// read any file. It also asks for sizes then, to leave out files above 2 GB; here none is too large. As a template,
// this compiles with older versions too.
template <typename Callbacks>
void SetFileCallbacks(tinygltf::TinyGLTF& parser, Callbacks callbacks, FilePath& folder) {
    callbacks.FileExists = IsBufferFile;
    callbacks.ExpandFilePath = tinygltf::ExpandFilePath;
    callbacks.ReadWholeFile = ReadBufferFile;
    callbacks.WriteWholeFile = tinygltf::WriteWholeFile;
    callbacks.user_data = &folder;
    if constexpr (requires { callbacks.GetFileSizeInBytes; })
        callbacks.GetFileSizeInBytes = [](std::size_t* size, auto&&...) { return *size = 0, true; };
    if constexpr (std::is_void_v<decltype(parser.SetFsCallbacks(callbacks))>)
        parser.SetFsCallbacks(callbacks);
    else
        RequireOfGltf(parser.SetFsCallbacks(callbacks));
}

// ---- Images

// "a%20b.png" is "a b.png".
std::string WithoutEscapes(const std::string& uri) {
    std::string name;
    for (std::size_t i = 0; i < uri.size(); ++i) {
        std::uint8_t code = 0;
        const char* const digits = uri.data() + i + 1;
        const bool isEscape =
            uri[i] == '%' && i + 2 < uri.size() && std::from_chars(digits, digits + 2, code, 16).ptr == digits + 2;
        name += isEscape ? char(code) : uri[i];
        if (isEscape) i += 2;
    }
    return name;
}

FilePath FindImageFile(const std::string& uri, const FilePath& folder) {
    for (const std::string& name : {uri, WithoutEscapes(uri)}) {
        if (name.find('\0') != std::string::npos) continue;
        if (FilePath path = AnsiOrUtf8FileNameToFilePath(name, folder); Texture::IsImageFile(path)) return path;
    }
    return {};
}

Bytes EmbeddedBytes(const tinygltf::Model& model, const tinygltf::Image& image) {
    return image.image.empty() ? GetGltfViewBytes(model, image.bufferView) : Bytes(image.image);
}

FilePath WriteTemporaryImage(Bytes bytes, const std::string& mimeType) {
    const FilePath path = GetTempDir() / FilePath::FromKylString(General::KylStringUtils::GenerateUUID()) +
                          (mimeType == "image/png" ? ".png" : ".jpg");
    if (General::Buffer::SaveToFile(bytes, path) != 0) throw std::runtime_error(path.ToUtf8() + " can't be written");
    TempFileManager::GetInstance().AddTempFile(path);
    return path;
}

}  // namespace

void ParseGltf(const FilePath& path, bool isBinary, tinygltf::Model& model) {
    FileContainer stream(path, EFileOpenMode::BinaryRead);
    const std::int64_t length = stream.IsOpen() ? stream.GetFileSize() : -1;
    RequireOfGltf(length > 0 && length <= std::numeric_limits<unsigned>::max());
    std::vector<std::uint8_t> file = MakeLarge<std::uint8_t>(std::size_t(length));
    RequireOfGltf(stream.Read(file.data(), file.size(), 1) == file.size());
    RequireOfGltf(IsShallow(isBinary ? JsonOfBinary(file) : Bytes(file)));

    FilePath folder = FolderOf(path);
    tinygltf::TinyGLTF parser;
    parser.SetImageLoader(StoreGltfImageBytes, nullptr);
    SetFileCallbacks(parser, tinygltf::FsCallbacks{}, folder);
    std::string errors, warnings;  // some are written without asking whether there is a place for them
    const auto size = unsigned(file.size());
    try {
        RequireOfGltf(
            isBinary ? parser.LoadBinaryFromMemory(&model, &errors, &warnings, file.data(), size, folder.ToUtf8())
                     : parser.LoadASCIIFromString(&model, &errors, &warnings,
                                                  reinterpret_cast<const char*>(file.data()), size, folder.ToUtf8()));
    } catch (const std::out_of_range&) {  // for a buffer of no bytes
        throw InvalidGltf();
    }
    // A primitive whose attributes are damaged is left out, and only this message tells.
    RequireOfGltf(errors.find("'attributes'") == std::string::npos);
}

GltfImages::GltfImages(const tinygltf::Model& model, const FilePath& document)
    : m_Model(model), m_Folder(FolderOf(document)), m_Paths(model.images.size()) {
    for (const tinygltf::Image& image : model.images)
        if (image.uri.empty()) EmbeddedBytes(model, image);  // also one that nothing uses must be there
}

const FilePath& GltfImages::GetPath(int index) {
    const tinygltf::Image& image = GltfEntry(m_Model.images, index);
    std::optional<FilePath>& path = m_Paths[std::size_t(index)];
    if (!path) {
        path = image.uri.empty() ? WriteTemporaryImage(EmbeddedBytes(m_Model, image), image.mimeType)
                                 : FindImageFile(image.uri, m_Folder);
    }
    return *path;
}

}  // namespace kyl::IO::Details
