#include "kyl/texture/KylTextureMap.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Texture {

KylTextureMap& KylTextureMap::operator+=(const Math::Algebra::GVector3&) { NotBuiltYet("moving a texture map"); }
KylTextureMap& KylTextureMap::operator*=(const Math::Algebra::Matrix3x4&) { NotBuiltYet("moving a texture map"); }

}  // namespace kyl::Texture
