// A texture that is projected on a mesh through the model of a camera.
#pragma once

#include "kyl/texture/KylTexture.h"

namespace kyl::Math::Algebra {
struct GVector3;
struct Matrix3x4;
}  // namespace kyl::Math::Algebra

namespace kyl::Texture {

class KylTextureMap : public KylTexture {
public:
    // Move the camera and its reference points with the mesh.
    KylTextureMap& operator+=(const Math::Algebra::GVector3& translation);
    KylTextureMap& operator*=(const Math::Algebra::Matrix3x4& matrix);
};

}  // namespace kyl::Texture
