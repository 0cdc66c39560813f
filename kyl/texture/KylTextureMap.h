// A texture that is projected on a mesh through the model of a camera.
#pragma once

#include <array>

#include "kyl/platform/Memory.h"
#include "kyl/texture/KylTexture.h"

namespace kyl::Data::Primitive {
class Triangle;
}
namespace kyl::Math::Algebra {
struct GVector3;
struct Matrix3x4;
}  // namespace kyl::Math::Algebra

namespace kyl::Texture {

class KylTextureMap : public KylTexture, public AllocatedObject {
public:
    KylTextureMap();
    KylTextureMap(const KylTextureMap& other);

    KylTextureMap* GetCopy() const override { return new (std::nothrow) KylTextureMap(*this); }
    TextureType GetTextureType() const override { return TextureType::Map; }
    int BinSave(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const override;
    int BinRead(IO::ReadWrite& stream, General::Thermometer* progress, char* message) override;
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message,
                           short withVersion) const override;
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) override;

    // Whether all corners are seen in the image, and where.
    bool ProjectTriToImage(const Data::Primitive::Triangle* t, std::array<std::array<double, 2>, 3>& uv) const;

    // Move the camera and its reference points with the mesh.
    KylTextureMap& operator+=(const Math::Algebra::GVector3& translation);
    KylTextureMap& operator*=(const Math::Algebra::Matrix3x4& matrix);
};

}  // namespace kyl::Texture
