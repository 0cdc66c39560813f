/*
 * Compares and stores textures that need no camera, only a flag and two factors besides what the
 * base class holds. BinSave and BinRead wrap the plain record in a block with a type, while the
 * other pair writes and reads the record alone, starting with its version.
 */
#include "kyl/texture/KylTextureStatic.h"

#include "kyl/foundation/Record.h"

namespace kyl::Texture {
namespace {

constexpr std::int16_t BlockType = 58;

}  // namespace

bool KylTextureStatic::operator==(const KylTexture& other) const {
    if (!KylTexture::operator==(other)) return false;
    // The cast relies on the base class having refused textures of another type.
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

int KylTextureStatic::SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer*, char*, short) const try {
    const std::uint8_t version = RecordVersion(stream);
    Record::Write(stream, version);
    WriteTextureRecord(stream);
    // Version 1 ends with the texture record, so the flag and the factors are lost there.
    if (version >= 2) Record::Write(stream, IsCentred, HorizontalFactor, VerticalFactor);
    return 0;
} catch (...) {
    HandleException();
    throw;
}

int KylTextureStatic::LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char*) try {
    const auto version = Record::Read<std::uint8_t>(stream);
    if (version != 1 && version != 2) throw Exception::VersionError();
    ReadTextureRecord(stream, progress, version == 2);
    // Read as a number, since a byte other than 0 or 1 is no valid bool. For version 1 the flag
    // becomes false and the factors keep their values.
    std::uint8_t isCentred = 0;
    if (version == 2) Record::Read(stream, isCentred, HorizontalFactor, VerticalFactor);
    IsCentred = isCentred != 0;
    return 0;
} catch (...) {
    HandleException();
    throw;
}

}  // namespace kyl::Texture
