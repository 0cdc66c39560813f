/*
 * Ends the making, storing, projecting and moving of texture maps in NotBuiltYet. Neither
 * constructor completes, so the other members have no finished object to work on.
 */
#include "kyl/texture/KylTextureMap.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Texture {

using General::Thermometer;

KylTextureMap::KylTextureMap() { NotBuiltYet("texture maps"); }
// Names KylTexture(other) because a copy constructor that leaves out its base would
// default-construct it. The base is copied before NotBuiltYet is called.
KylTextureMap::KylTextureMap(const KylTextureMap& other) : KylTexture(other) { NotBuiltYet("texture maps"); }
int KylTextureMap::BinSave(IO::ReadWrite&, Thermometer*, char*) const { NotBuiltYet("stored texture maps"); }
int KylTextureMap::BinRead(IO::ReadWrite&, Thermometer*, char*) { NotBuiltYet("stored texture maps"); }
int KylTextureMap::SaveInExternalFile(IO::ReadWrite&, Thermometer*, char*, short) const {
    NotBuiltYet("stored texture maps");
}
int KylTextureMap::LoadFromExternalFile(IO::ReadWrite&, Thermometer*, char*) { NotBuiltYet("stored texture maps"); }

// The three pairs of coordinates stay unwritten, so a caller must not read them after this call.
bool KylTextureMap::ProjectTriToImage(const Data::Primitive::Triangle*, std::array<std::array<double, 2>, 3>&) const {
    NotBuiltYet("triangles in the image of a texture map");
}

KylTextureMap& KylTextureMap::operator+=(const Math::Algebra::GVector3&) { NotBuiltYet("moving a texture map"); }
KylTextureMap& KylTextureMap::operator*=(const Math::Algebra::Matrix3x4&) { NotBuiltYet("moving a texture map"); }

}  // namespace kyl::Texture
