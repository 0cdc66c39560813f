#include "kyl/io/surface/obj/ObjMaterials.h"

#include "kyl/io/FileBytes_internal.h"
#include "kyl/platform/TextNumbers.h"
#include "kyl/texture/ImageFiles_internal.h"

namespace kyl::IO::MeshImport {

ObjMaterials::ObjMaterials(const std::string& name, const FilePath& folder) {
    const FilePath library = AnsiOrUtf8FileNameToFilePath(name, folder);
    if (!Texture::IsPlainFile(library)) return;
    FileBytes file(library);
    std::string material;
    for (std::string_view text; file.TakeLine(text);) {
        General::TextScanner line(text);
        const std::string_view keyword = line.TakeWord();
        if (keyword == "newmtl") material = line.TakeRest();
        if (material.empty() || (keyword != "map_Ka" && keyword != "map_Kd")) continue;
        const std::string image(line.TakeRest());
        if (!image.empty()) m_Images[material] = AnsiOrUtf8FileNameToFilePath(image, library.GetParentPath());
    }
    std::erase_if(m_Images, [](const auto& entry) { return !Texture::IsImageFile(entry.second); });
}

const FilePath* ObjMaterials::FindImage(const std::string& material) const {
    const auto found = m_Images.find(material);
    return found == m_Images.end() ? nullptr : &found->second;
}

}  // namespace kyl::IO::MeshImport
