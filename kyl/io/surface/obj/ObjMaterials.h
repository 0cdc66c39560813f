// A material library, of which the images count: colours and all else are passed over.
#pragma once

#include <map>
#include <string>

#include "kyl/platform/File.h"

namespace kyl::IO::MeshImport {

class ObjMaterials {
public:
    // The name is as an OBJ file in the folder gives it. A library that is missing has no materials.
    ObjMaterials(const std::string& name, const FilePath& folder);

    const FilePath* FindImage(
        const std::string& material) const;  // null for none, and for a file that is missing or no image

private:
    std::map<std::string, FilePath> m_Images;  // by material
};

}  // namespace kyl::IO::MeshImport
