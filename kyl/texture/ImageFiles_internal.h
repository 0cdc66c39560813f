// Which of the files that a mesh file names may be used, and where the image of a texture is to be read.
#pragma once

#include <span>
#include <string_view>

#include "kyl/platform/File.h"

namespace kyl::Texture {

class KylTexture;

// Not a device or a pipe, whose reading may never end.
bool IsPlainFile(const IO::FilePath& path);

// The extensions have their dot, and small letters; those of the path may be capitals.
bool HasExtension(const IO::FilePath& path, std::span<const std::string_view> extensions);

// A plain file that is named as an image. When a mesh is saved its images are copied beside it, or into its file: a
// document must not have that done to just any file that it names.
bool IsImageFile(const IO::FilePath& path);

// A native file keeps only the image's name for the current path, which is then one in the folder for temporary files,
// and all photographs called "texture.png" seem to be there. Their first places tell them apart.
const IO::FilePath& ImageFileOf(const KylTexture& texture);

}  // namespace kyl::Texture
