#include "kyl/texture/KylTexture.h"

namespace kyl::Texture {

bool KylTexture::operator==(const KylTexture& other) const {
    return GetTextureType() == other.GetTextureType() && CurrentPath == other.CurrentPath &&
           SourcePath == other.SourcePath && Width == other.Width && Height == other.Height;
}

void KylTexture::SetFilePath(const IO::FilePath& path) {
    const bool hasFolder = path.ToUtf8().find_first_of("/\\") != std::string::npos;
    if (SourcePath.IsEmpty()) SourcePath = CurrentPath.IsEmpty() ? path : CurrentPath;
    CurrentPath = hasFolder ? path : IO::GetTempDir() / path;
}

}  // namespace kyl::Texture
