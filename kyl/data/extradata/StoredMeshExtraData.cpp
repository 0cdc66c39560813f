#include "kyl/data/extradata/StoredMeshExtraData.h"

#include <cstring>

#include "kyl/platform/Stream.h"

namespace kyl::Data::ExtraData {

ISerializeBase::ExitCodeWrite WriteFields(IO::ReadWrite& stream,
                                          std::initializer_list<StoredField<const std::byte>> fields) {
    for (const auto& field : fields) {
        if (stream.WriteNext(field.Bytes, field.Size) != 0) return ISerializeBase::ExitCodeWrite::Failure;
    }
    return ISerializeBase::ExitCodeWrite::Success;
}

ISerializeBase::ExitCodeRead ReadFields(IO::ReadWrite& stream, std::initializer_list<StoredField<std::byte>> fields) {
    for (const auto& field : fields) {
        std::byte value[StoredField<std::byte>::MaxSize];
        if (stream.ReadNext(value, field.Size) != 0) return ISerializeBase::ExitCodeRead::PrematureEOF;
        std::memcpy(field.Bytes, value, field.Size);
    }
    return ISerializeBase::ExitCodeRead::Success;
}

}  // namespace kyl::Data::ExtraData
