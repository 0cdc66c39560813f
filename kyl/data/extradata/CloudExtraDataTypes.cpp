#include "kyl/data/extradata/CloudExtraDataTypes.h"

#include "kyl/data/extradata/StoredMeshExtraData.h"
#include "kyl/platform/Stream.h"

namespace kyl::Data::ExtraData {

using ExitCodeRead = ISerializeBase::ExitCodeRead;
using ExitCodeWrite = ISerializeBase::ExitCodeWrite;

ExitCodeWrite LocalStructureExtraData::BinaryWrite(IO::ReadWrite& stream) const {
    return WriteFields(stream, {Content});
}
ExitCodeRead LocalStructureExtraData::BinaryRead(IO::ReadWrite& stream) { return ReadFields(stream, {Content}); }

ExitCodeWrite P3DVQualityExtraData::BinaryWrite(IO::ReadWrite& stream) const { return WriteFields(stream, {Content}); }
ExitCodeRead P3DVQualityExtraData::BinaryRead(IO::ReadWrite& stream) { return ReadFields(stream, {Content}); }

ExitCodeWrite NameExtraData::BinaryWrite(const General::KylString& name, IO::ReadWrite& stream) {
    return stream.WriteString(name) == 0 ? ExitCodeWrite::Success : ExitCodeWrite::Failure;
}
ExitCodeRead NameExtraData::BinaryRead(General::KylString& name, IO::ReadWrite& stream) {
    return stream.ReadString(name) == 0 ? ExitCodeRead::Success : ExitCodeRead::PrematureEOF;
}

}  // namespace kyl::Data::ExtraData
