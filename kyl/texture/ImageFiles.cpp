#include "kyl/texture/ImageFiles_internal.h"

#include <algorithm>
#include <filesystem>
#include <string>

#include "kyl/texture/KylTexture.h"

namespace kyl::Texture {

using IO::FilePath;

namespace {

constexpr std::string_view Extensions[] = {".bmp", ".dds", ".dib",  ".exr", ".gif", ".hdr",  ".jp2", ".jpe", ".jpeg",
                                           ".jpg", ".ktx", ".ktx2", ".pbm", ".pcx", ".pgm",  ".png", ".pnm", ".ppm",
                                           ".psd", ".rgb", ".sgi",  ".tga", ".tif", ".tiff", ".webp"};

}  // namespace

bool IsPlainFile(const FilePath& path) {
    // The system would end the name at a null character, and open another file than the one that was judged.
    if (path.ToUtf8().find('\0') != std::string::npos) return false;
    std::error_code error;
    return std::filesystem::is_regular_file(path.ToFileSystem(), error);
}

bool HasExtension(const FilePath& path, std::span<const std::string_view> extensions) {
    std::string extension = path.ToFileSystem().extension().string();
    for (char& c : extension)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return std::ranges::count(extensions, extension) != 0;
}

bool IsImageFile(const FilePath& path) { return HasExtension(path, Extensions) && IsPlainFile(path); }

const FilePath& ImageFileOf(const KylTexture& texture) {
    // The source may be any file that a document names, so it counts only if it is named as an image.
    const bool isAtSource = !IO::FileExists(texture.CurrentPath) && HasExtension(texture.SourcePath, Extensions);
    return isAtSource ? texture.SourcePath : texture.CurrentPath;
}

}  // namespace kyl::Texture
