/*
 * SaveToFile goes straight to NotBuiltYet: the faces aren't visited and no file is created at the
 * path.
 */
#include "kyl/data/surface/FindSurface_internal.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Surface::FindSurface_internal {

void SaveToFile(const std::vector<Primitive::GTetFace*>&, const IO::FilePath&) {
    NotBuiltYet("file of the faces of tetrahedra");
}

}  // namespace kyl::Data::Surface::FindSurface_internal
