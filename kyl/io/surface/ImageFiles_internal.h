// Which of the files that a mesh file names may be used.
#pragma once

#include <span>
#include <string_view>

#include "kyl/platform/File.h"

namespace kyl::IO::MeshImport {

// Not a device or a pipe, whose reading may never end.
bool IsPlainFile(const FilePath& path);

// The extensions have their dot, and small letters; those of the path may be capitals.
bool HasExtension(const FilePath& path, std::span<const std::string_view> extensions);

// A plain file that is named as an image. When a mesh is saved its images are copied beside it, or into its file: a
// document must not have that done to just any file that it names.
bool IsImageFile(const FilePath& path);

}  // namespace kyl::IO::MeshImport
