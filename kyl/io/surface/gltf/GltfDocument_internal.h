// A glTF file in memory, and the files of its images. What is damaged throws InvalidGltf.
#pragma once

#include <optional>
#include <vector>

#include "kyl/platform/File.h"

namespace tinygltf {
class Model;
}

namespace kyl::IO::Details {

// Reads the buffers too. Images aren't decoded.
void ParseGltf(const FilePath& path, bool isBinary, tinygltf::Model& model);

class GltfImages {
public:
    GltfImages(const tinygltf::Model& model, const FilePath& document);  // the model outlives this

    // Empty for a file that is missing or no image. An embedded image is written when it is first asked for.
    const FilePath& GetPath(int image);

private:
    const tinygltf::Model& m_Model;
    FilePath m_Folder;
    std::vector<std::optional<FilePath>> m_Paths;
};

}  // namespace kyl::IO::Details
