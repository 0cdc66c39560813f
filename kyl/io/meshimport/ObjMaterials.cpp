/*
 * Finds the image of each material of an Obj file and adds it to a mesh as a texture once a
 * material asks for it. The constructor gets the library's name from the Obj file and reads the
 * library into a map from material to image path. FindTexture looks there and remembers the
 * texture number by path, so the remembered numbers belong to the mesh that was passed when they
 * were made.
 */
#include "kyl/io/meshimport/ObjMaterials.h"

#include <cstdio>
#include <cstring>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::IO::MeshImport {
namespace {

constexpr std::size_t LongestLine = 4096;

// Names in these files are taken relative to a folder, unless they are absolute.
FilePath PathOf(const std::string& name, const FilePath& folder) {
    const FilePath path = AnsiOrUtf8FileNameToFilePath(name, FilePath());
    return GetPathType(path) == 1 ? path : AnsiOrUtf8FileNameToFilePath(name, folder);
}

FilePath FindLibrary(const FilePath& objFile) {
    FileContainer file(objFile, EFileOpenMode::TextRead);
    if (!file.IsOpen()) throw Exception::EFileError::E_ImpossibleToOpenFile(objFile.ToUtf8());
    char line[LongestLine], keyword[8], name[257];
    // The first mtllib line with a name decides. The name may contain blanks.
    while (file.GetString(line, sizeof line))
        if (std::sscanf(line, "%7s %256[^\n\r\t]", keyword, name) == 2 && std::strcmp(keyword, "mtllib") == 0)
            return PathOf(name, objFile.GetParentPath());
    return {};
}

// What follows "map_Kd" and blanks.
std::string ImageName(const char* line) {
    constexpr std::size_t KeywordAndBlank = 7;
    // The caller has matched the keyword, so there is an m to find. "  map_Kd  a b.png\r\n"
    // becomes "a b.png"; blanks alone give an empty name.
    std::string name(std::strpbrk(line, "mM"));
    name.erase(0, KeywordAndBlank);
    name.erase(0, name.find_first_not_of(' '));
    return name.substr(0, name.find_last_not_of("\r\n") + 1);
}

}  // namespace

ObjMaterials::ObjMaterials(const FilePath& objFile) {
    const FilePath library = FindLibrary(objFile);
    FileContainer file;
    if (library.IsEmpty() || !file.Open(library, EFileOpenMode::TextRead)) return;
    std::string material;
    char line[LongestLine], keyword[8], name[257];
    while (file.GetString(line, sizeof line)) {
        if (std::sscanf(line, "%7s", keyword) != 1) continue;
        if (std::strcmp(keyword, "newmtl") == 0) {
            // A newmtl without a name clears the material, else the images below it would go to
            // the one before.
            material = std::sscanf(line, "%*s %256s", name) == 1 ? name : "";
        } else if (!material.empty() && (std::strcmp(keyword, "map_Ka") == 0 || std::strcmp(keyword, "map_Kd") == 0)) {
            const std::string image = ImageName(line);
            // The last image named for a material wins, be it map_Ka or map_Kd.
            if (!image.empty()) m_Images[material] = PathOf(image, library.GetParentPath());
        }
    }
}

std::uint16_t ObjMaterials::FindTexture(const std::string& material, Data::Surface::GPolyhedron& mesh) {
    constexpr std::uint16_t NoTexture = 0xFFFF;
    const auto image = m_Images.find(material);
    if (image == m_Images.end()) return NoTexture;
    // An image that doesn't exist is entered too, with NoTexture, so the disk is asked once for
    // each path.
    const auto [texture, isNew] = m_Textures.try_emplace(image->second, NoTexture);
    if (isNew && FileExists(image->second))
        texture->second = mesh.AddTexture(new Texture::KylTextureStatic(image->second));
    return texture->second;
}

}  // namespace kyl::IO::MeshImport
