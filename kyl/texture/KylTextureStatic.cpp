#include "kyl/texture/KylTextureStatic.h"

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Stream.h"

namespace kyl::Texture {
namespace {

constexpr std::int16_t BlockType = 58;

}  // namespace

bool KylTextureStatic::operator==(const KylTexture& other) const {
    if (!KylTexture::operator==(other)) return false;
    const auto& same = static_cast<const KylTextureStatic&>(other);
    return IsCentred == same.IsCentred && HorizontalFactor == same.HorizontalFactor &&
           VerticalFactor == same.VerticalFactor;
}

int KylTextureStatic::BinSave(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const {
    IO::FileBlocWrite block(stream, BlockType);
    const int result = SaveInExternalFile(stream, progress, message, 1);
    if (block.Complete() != 0) throw Exception::PrematureEOF();
    return result;
}

int KylTextureStatic::BinRead(IO::ReadWrite& stream, General::Thermometer* progress, char* message) {
    if (IO::FileBlocRead(stream).GetType() != BlockType) throw Exception::VersionError();
    return LoadFromExternalFile(stream, progress, message);
}

int KylTextureStatic::SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer*, char*, short) const {
    const std::uint8_t version = RecordVersion(stream), isCentred = IsCentred;
    if (stream.WriteNext(&version, 1) != 0) throw Exception::PrematureEOF();
    WriteTextureRecord(stream);
    if (version >= 2 && (stream.WriteNext(&isCentred, 1) != 0 || stream.WriteNext(&HorizontalFactor, 4) != 0 ||
                         stream.WriteNext(&VerticalFactor, 4) != 0))
        throw Exception::PrematureEOF();
    return 0;
}

int KylTextureStatic::LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer*, char*) {
    std::uint8_t version = 0, isCentred = 0;
    if (stream.ReadNext(&version, 1) != 0) throw Exception::PrematureEOF();
    if (version != 1 && version != 2) throw Exception::VersionError();
    ReadTextureRecord(stream, version == 2);
    if (version == 2 && (stream.ReadNext(&isCentred, 1) != 0 || stream.ReadNext(&HorizontalFactor, 4) != 0 ||
                         stream.ReadNext(&VerticalFactor, 4) != 0))
        throw Exception::PrematureEOF();
    IsCentred = isCentred != 0;
    return 0;
}

}  // namespace kyl::Texture
