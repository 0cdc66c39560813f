#include "kyl/data/surface/MeshExt.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Surface {

// Moves it into a new object of its class; 65535 for other classes.
unsigned MeshExt::AddTexture(KylTexture&&) { NotBuiltYet("moving a texture into a mesh"); }

}  // namespace kyl::Data::Surface
