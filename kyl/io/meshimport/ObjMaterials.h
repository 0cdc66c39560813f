// The images that the materials of an Obj file put on a mesh.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <unordered_map>

#include "kyl/platform/File.h"

namespace kyl::Data::Surface {
class GPolyhedron;
}

namespace kyl::IO::MeshImport {

class ObjMaterials {
public:
    // Reads the material library that the file names. No library, or no image in it: no texture, and no error. Throws
    // E_ImpossibleToOpenFile for the Obj file itself.
    explicit ObjMaterials(const FilePath& objFile);

    // The number of the material's texture in the mesh, which gets it if the image is there; 65535 for none. Materials
    // with the same image share a texture.
    std::uint16_t FindTexture(const std::string& material, Data::Surface::GPolyhedron& mesh);

private:
    std::map<std::string, FilePath> m_Images;  // by material
    std::unordered_map<FilePath, std::uint16_t> m_Textures;
};

}  // namespace kyl::IO::MeshImport
