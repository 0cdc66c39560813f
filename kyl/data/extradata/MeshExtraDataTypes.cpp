#include "kyl/data/extradata/MeshExtraDataTypes.h"

#include "kyl/platform/Stream.h"

namespace kyl::Data::ExtraData {

using ExitCodeRead = ISerializeBase::ExitCodeRead;
using ExitCodeWrite = ISerializeBase::ExitCodeWrite;

ExitCodeWrite MeshClassificationProbabilityExtraData::BinaryWrite(IO::ReadWrite& stream) const {
    const auto count = std::uint32_t(Entries.size());
    ExitCodeWrite result = WriteFields(stream, {count});
    for (std::size_t i = 0; i < count && result == ExitCodeWrite::Success; ++i) {
        result = WriteFields(stream, {Entries[i].Class, Entries[i].Probability});
    }
    return result;
}

// The list grows as entries come in: a damaged count must not decide how much memory is taken.
ExitCodeRead MeshClassificationProbabilityExtraData::BinaryRead(IO::ReadWrite& stream) {
    std::uint32_t count = 0;
    ExitCodeRead result = ReadFields(stream, {count});
    if (result != ExitCodeRead::Success) return result;
    Entries.clear();
    for (Entry entry; count > 0; --count) {
        result = ReadFields(stream, {entry.Class, entry.Probability});
        if (result != ExitCodeRead::Success) return result;
        Entries.push_back(entry);
    }
    return result;
}

}  // namespace kyl::Data::ExtraData
