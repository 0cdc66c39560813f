// An image whose place on the mesh lies in the texture coordinates of the triangles.
#pragma once

#include "kyl/platform/Memory.h"
#include "kyl/texture/KylTexture.h"

namespace kyl::Texture {

class KylTextureStatic : public KylTexture, public AllocatedObject {
public:
    // Of old meshes: their coordinates run from the middle of the image, in units of these factors.
    bool IsCentred = false;
    float HorizontalFactor = 1.0f;
    float VerticalFactor = 1.0f;

    KylTextureStatic() = default;
    explicit KylTextureStatic(const IO::FilePath& path, bool isCentred = false)
        : KylTexture(path), IsCentred(isCentred) {}
    explicit KylTextureStatic(const KylTexture& other) : KylTexture(other) {}  // paths and size only
    KylTextureStatic(const KylTextureStatic&) = default;
    KylTextureStatic& operator=(const KylTextureStatic&) = default;

    KylTextureStatic* GetCopy() const override { return new (std::nothrow) KylTextureStatic(*this); }
    bool operator==(const KylTexture& other) const override;
    TextureType GetTextureType() const override { return TextureType::Static; }

    int BinSave(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const override;
    int BinRead(IO::ReadWrite& stream, General::Thermometer* progress, char* message) override;
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message,
                           short withVersion) const override;
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) override;
};

}  // namespace kyl::Texture
