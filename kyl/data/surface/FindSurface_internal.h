// What the steps of surface extraction share.
#pragma once

#include <vector>

namespace kyl::Data::Primitive {
struct GTetFace;
}
namespace kyl::IO {
class FilePath;
}

namespace kyl::Data::Surface::FindSurface_internal {

void SaveToFile(const std::vector<Primitive::GTetFace*>& faces, const IO::FilePath& path);  // as a mesh, for debugging

}  // namespace kyl::Data::Surface::FindSurface_internal
