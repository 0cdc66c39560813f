// Range attributes in native streams. A block of points stores one record for each kind of attribute, in the order
// stripes, patches, tiles.
#include "kyl/data/cloud/attribute/GCloudAttributeSet.h"
#include "kyl/data/cloud/attribute/GCloudAttributeSetTable.h"
#include "kyl/data/GComp.h"
#include "kyl/foundation/Record.h"
#include "kyl/math/GPointSimple.h"

namespace kyl::Data::Cloud {

using Record::Read;
using Record::Versions;
using Record::Write;
using Record::WriteVersion;

// ---- One attribute

namespace Attribute {
namespace {

constexpr Versions BaseVersions[] = {{1, -1}, {2, -1}, {3, 0}};
constexpr Versions PatchVersions[] = {{1, 0}, {2, 12}};
constexpr Versions StripeVersions[] = {{1, 0}};
constexpr Versions TileVersions[] = {{1, 0}};

// Old files have 32-bit positions. Their two highest ones stand for "unset" and "open".
std::uint64_t ReadOldPosition(IO::ReadWrite& stream) {
    const auto position = Read<std::uint32_t>(stream);
    // Sign extension carries the two marks over to the highest 64-bit values: 0xFFFFFFFE is -2 as
    // a signed number and becomes 0xFFFFFFFFFFFFFFFE. 0xFFFFFFFD is still an ordinary position and
    // keeps its value.
    return position >= 0xFFFFFFFE ? std::uint64_t(std::int64_t(std::int32_t(position))) : position;
}

}  // namespace

int RangeAttribute::SaveBase(IO::ReadWrite& stream) const {
    // The fields below are in the layout of version 3, with 64-bit positions. LoadBase still reads
    // the two older layouts.
    WriteVersion(stream, BaseVersions);
    Write(stream, First, Last, Position, Orientation);
    return BinCode::Done;
}

int RangeAttribute::LoadBase(IO::ReadWrite& stream) {
    const auto version = Read<std::int32_t>(stream);
    // Nothing after the number of an unknown version is read. The stream then stands inside the
    // record, so callers pass the result on and stop.
    if (version > 3) return BinCode::Skipped;
    if (version == 3) {
        Read(stream, First, Last);
    } else {
        // Two statements, so that First is surely read before Last.
        First = ReadOldPosition(stream);
        Last = ReadOldPosition(stream);
    }
    Position = version == 1 ? GPointDouble(Read<Math::Algebra::GPointSimple>(stream)) : Read<GPointDouble>(stream);
    Orientation = Read<GVector3>(stream).Normalized();
    return BinCode::Done;
}

int CloudPatch::SaveInExternalFile(IO::ReadWrite& stream) const {
    const std::uint32_t version = WriteVersion(stream, PatchVersions);
    SaveBase(stream);
    Write(stream, Id);
    // Version 1 ends with the Id, so a stream that gets it loses the name of the patch.
    if (version >= 2) Record::Expect(stream.WriteString(Name));
    return BinCode::Done;
}

int CloudPatch::LoadFromExternalFile(IO::ReadWrite& stream) {
    const auto version = Read<std::uint32_t>(stream);
    if (version != 1 && version != 2) return BinCode::Skipped;
    if (const int result = LoadBase(stream); result != 0) return result;
    Read(stream, Id);
    if (version >= 2) Name = Record::ReadText(stream);
    return BinCode::Done;
}

int CloudStripe::SaveInExternalFile(IO::ReadWrite& stream) const {
    WriteVersion(stream, StripeVersions);
    SaveBase(stream);
    Record::Expect(stream.WriteString(Name));
    return BinCode::Done;
}

int CloudStripe::LoadFromExternalFile(IO::ReadWrite& stream) {
    if (Read<std::uint32_t>(stream) != 1) return BinCode::Skipped;
    if (const int result = LoadBase(stream); result != 0) return result;
    Name = Record::ReadText(stream);
    return BinCode::Done;
}

int CloudTile::SaveInExternalFile(IO::ReadWrite& stream) const {
    WriteVersion(stream, TileVersions);
    SaveBase(stream);
    Write(stream, Id, Columns, Rows);
    return BinCode::Done;
}

int CloudTile::LoadFromExternalFile(IO::ReadWrite& stream) {
    if (Read<std::uint32_t>(stream) != 1) return BinCode::Skipped;
    if (const int result = LoadBase(stream); result != 0) return result;
    Read(stream, Id, Columns, Rows);
    return BinCode::Done;
}

}  // namespace Attribute

// ---- The attributes of a kind

template <class T>
int GCloudAttributeSet<T>::SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer*, char*) const {
    constexpr Versions SetVersions[] = {{1, 0}};
    WriteVersion(stream, SetVersions);
    Write(stream, GetNumber());
    for (const T& attribute : m_Table) {
        if (const int result = attribute.SaveInExternalFile(stream); result != 0) return result;
    }
    return BinCode::Done;
}

template <class T>
int GCloudAttributeSet<T>::LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer*, char*) {
    if (Read<std::uint32_t>(stream) != 1) return BinCode::Skipped;
    int result = 0;
    // Stops at the first attribute that fails, but those read before it stay in the set.
    for (auto left = Read<std::uint32_t>(stream); left > 0 && result == 0; --left) {
        // A new one each time, so that a field its record lacks, such as the name in version 1 of
        // a patch, doesn't keep the value of the one before.
        T attribute;
        result = attribute.LoadFromExternalFile(stream);
        // An attribute with an invalid range is left out only after it was read whole, so the next
        // one starts at the right place.
        if (result == 0 && attribute.IsRangeValid()) Add(attribute);
    }
    // Whatever end was stored, the last one is opened again to cover points appended later. This
    // happens after a failure too.
    if (T* const last = GetLast()) last->Last = RangeAttribute::Open;
    return result;
}

// GCloudAttributeSet.cpp instantiates the class but doesn't see these two bodies, so they need
// instantiations of their own.
#define KYL_INSTANTIATE(T)                                                                                      \
    template int GCloudAttributeSet<T>::SaveInExternalFile(IO::ReadWrite&, General::Thermometer*, char*) const; \
    template int GCloudAttributeSet<T>::LoadFromExternalFile(IO::ReadWrite&, General::Thermometer*, char*);
KYL_INSTANTIATE(Attribute::CloudPatch)
KYL_INSTANTIATE(Attribute::CloudStripe)
KYL_INSTANTIATE(Attribute::CloudTile)
#undef KYL_INSTANTIATE

// ---- All attributes of a block

namespace {

// A list that old versions store between patches and tiles. Nothing in it is of use any more.
void WriteOldList(IO::ReadWrite& stream) { Write(stream, std::uint32_t(1), std::uint32_t(0)); }

int SkipOldList(IO::ReadWrite& stream) {
    if (Read<std::uint32_t>(stream) != 1) return BinCode::Skipped;
    // Entries have no length field, so each has to be parsed: a version, a kind, 4 bytes for kind
    // 1 or else 8, and a text. The length for a kind above 2 is not known, so reading ends there.
    for (auto left = Read<std::uint32_t>(stream); left > 0; --left) {
        if (Read<std::uint32_t>(stream) != 1) return BinCode::Skipped;
        const auto kind = Read<std::int32_t>(stream);
        if (kind > 2) return BinCode::Skipped;
        Record::Skip(stream, kind == 1 ? 4 : 8);
        Record::ReadText(stream);
    }
    return BinCode::Done;
}

}  // namespace

int GCloudAttributeSetTable::SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress,
                                                char* message) const {
    // Version 1 holds stripes, patches and the old list, version 2 has the tiles as well, and
    // version 3 drops the list. The number that WriteVersion returns decides what is written
    // below, and loading uses the same limits.
    constexpr Versions TableVersions[] = {{1, 0}, {2, 11}, {3, 13}};
    const std::uint32_t version = WriteVersion(stream, TableVersions);
    Write(stream, GetNumber());
    const auto save = [&](const GCloudAttributeSetBase& set) {
        return set.SaveInExternalFile(stream, progress, message) == 0;
    };
    if (!save(GetAttributeSet<Attribute::CloudStripe>()) || !save(GetAttributeSet<Attribute::CloudPatch>()))
        return BinCode::Failed;
    if (version < 3) WriteOldList(stream);
    // The condition is the whole of version < 2 || save(...), so version 1 gives 0 without trying
    // the tiles.
    return version < 2 || save(GetAttributeSet<Attribute::CloudTile>()) ? 0 : 1;
}

int GCloudAttributeSetTable::LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress,
                                                  char* message) {
    // Loading a set appends, so this starts from three empty ones. What the table held before is
    // gone even if the load fails.
    Initialize();
    const auto version = Read<std::uint32_t>(stream);
    if (version > 3) return BinCode::Skipped;
    if (Read<std::uint32_t>(stream) < 3) return BinCode::Done;  // a table that had lost its sets was stored without any
    // Each result but 0 counts as a failure, even Skipped: the stream then stands inside the
    // record of this set, and the start of the next can't be found.
    const auto load = [&](GCloudAttributeSetBase& set) {
        return set.LoadFromExternalFile(stream, progress, message) == 0;
    };
    if (!load(GetAttributeSet<Attribute::CloudStripe>()) || !load(GetAttributeSet<Attribute::CloudPatch>()))
        return BinCode::Failed;
    if (version < 3) {
        if (const int result = SkipOldList(stream); result != 0) return result;
    }
    return version < 2 || load(GetAttributeSet<Attribute::CloudTile>()) ? 0 : 1;
}

}  // namespace kyl::Data::Cloud
