// Where the image of a texture is to be read. A native file keeps only the image's name for the current path, which is
// then one in the folder for temporary files, and all photographs called "texture.png" seem to be there. Their first
// places tell them apart.
#pragma once

#include "kyl/platform/File.h"
#include "kyl/texture/KylTexture.h"

namespace kyl::Texture {

inline const IO::FilePath& ImageFileOf(const KylTexture& texture) {
    const bool isMoved = texture.SourcePath.IsEmpty() || IO::FileExists(texture.CurrentPath);
    return isMoved ? texture.CurrentPath : texture.SourcePath;
}

}  // namespace kyl::Texture
