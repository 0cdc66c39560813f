#include "kyl/io/surface/obj/ObjMaterials.h"

#include <algorithm>
#include <filesystem>

#include "kyl/io/FileBytes_internal.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::IO::MeshImport {

namespace {

// Not a device or a pipe, whose reading may never end.
bool IsPlainFile(const FilePath& path) {
    std::error_code error;
    return std::filesystem::is_regular_file(path.ToFileSystem(), error);
}

// Images are copied beside a mesh when it is saved. A library must not have that done to just any file that it names.
bool IsNamedAsImage(const FilePath& path) {
    constexpr std::string_view Extensions[] = {
        ".bmp", ".dds", ".dib", ".exr", ".gif", ".hdr", ".jp2", ".jpe", ".jpeg", ".jpg", ".ktx",  ".ktx2", ".pbm",
        ".pcx", ".pgm", ".png", ".pnm", ".ppm", ".psd", ".rgb", ".sgi", ".tga",  ".tif", ".tiff", ".webp"};
    std::string extension = path.ToFileSystem().extension().string();
    for (char& c : extension)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return std::ranges::count(Extensions, extension) != 0;
}

}  // namespace

ObjMaterials::ObjMaterials(const std::string& name, const FilePath& folder) {
    const FilePath library = AnsiOrUtf8FileNameToFilePath(name, folder);
    if (!IsPlainFile(library)) return;
    FileBytes file(library);
    std::string material;
    for (std::string_view text; file.TakeLine(text);) {
        General::TextScanner line(text);
        const std::string_view keyword = line.TakeWord();
        if (keyword == "newmtl") material = line.TakeWord();
        if (material.empty() || (keyword != "map_Ka" && keyword != "map_Kd")) continue;
        const std::string image(line.TakeRest());
        if (!image.empty()) m_Images[material] = AnsiOrUtf8FileNameToFilePath(image, library.GetParentPath());
    }
    std::erase_if(m_Images,
                  [](const auto& entry) { return !IsNamedAsImage(entry.second) || !IsPlainFile(entry.second); });
}

const FilePath* ObjMaterials::FindImage(const std::string& material) const {
    const auto found = m_Images.find(material);
    return found == m_Images.end() ? nullptr : &found->second;
}

}  // namespace kyl::IO::MeshImport
