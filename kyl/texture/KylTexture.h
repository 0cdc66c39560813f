// An image file that colours a mesh. The image itself is never read here: a texture knows where its file is.
#pragma once

#include <concepts>
#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/platform/File.h"

namespace kyl::Texture {

enum class TextureType {
    Static = 0,  // the mesh holds fixed texture coordinates
    Map = 1,     // projected on the mesh through the model of a camera
};

class KylTexture {
public:
    IO::FilePath CurrentPath;  // often in the folder for temporary files
    IO::FilePath SourcePath;   // the first place that the texture was given
    std::uint32_t Width = 0;   // in pixels
    std::uint32_t Height = 0;

    virtual ~KylTexture() = default;
    virtual KylTexture* GetCopy() const = 0;                 // new, and the caller's
    virtual bool operator==(const KylTexture& other) const;  // the same kind, paths and size
    // Two of one class: b == a, which C++20 tries too, would be as good a match as a == b.
    template <std::derived_from<KylTexture> T>
    friend bool operator==(const T& a, const T& b) {
        return a.operator==(b);
    }
    virtual TextureType GetTextureType() const = 0;

    // As blocks of a native file, and without the block around them. 0 when all went well; exceptions otherwise. No
    // message is written.
    virtual int BinSave(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const = 0;
    virtual int BinRead(IO::ReadWrite& stream, General::Thermometer* progress, char* message) = 0;
    virtual int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message,
                                   short withVersion) const = 0;
    virtual int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) = 0;

    // Moves the texture to another file. A name without a folder lies in the folder for temporary files.
    void SetFilePath(const IO::FilePath& path);

protected:
    // Paths and size, as both kinds store them. An image that an old file carries within it becomes a file in the
    // folder for temporary ones. Failures throw PrematureEOF, and a stream without positions FileError.
    void WriteTextureRecord(IO::ReadWrite& stream) const;
    void ReadTextureRecord(IO::ReadWrite& stream, General::Thermometer* progress, bool readVersion);
    static std::uint8_t RecordVersion(const IO::ReadWrite& stream);  // the one that the stream wants: 1 or 2

    KylTexture() = default;
    explicit KylTexture(const IO::FilePath& path) { SetFilePath(path); }
    KylTexture(const KylTexture&) = default;
    KylTexture& operator=(const KylTexture&) = default;
};

}  // namespace kyl::Texture
