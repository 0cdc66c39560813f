// The record of a block of points in native streams: the points as one raw table, and the range attributes.
//
// Old versions also stored a header with the reference point, extra data, and a table of bits.
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataSetTable.h"
#include "kyl/data/GComp.h"
#include "kyl/foundation/Record.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Data::Cloud {

using Record::Read;
using Record::Versions;
using Record::Write;
using Record::WriteVersion;

namespace {

constexpr Versions BlockVersions[] = {{1, 0}, {2, 1}, {3, 2}, {4, 5}, {5, 10}, {6, 17}};
constexpr Versions OldHeaderVersions[] = {{1, -1}, {2, 0}};

constexpr std::size_t WorthShowing = 200'000;  // points; fewer are read and written without progress

// Where and with what the points were measured, once. Written without any content, and skipped.
void WriteOldMetadata(IO::ReadWrite& stream) {
    const auto writeEmptyTexts = [&](int count) {
        while (count-- > 0) Record::Expect(stream.WriteString(""));
    };
    writeEmptyTexts(1);
    Write(stream, std::uint64_t(0), std::uint32_t(0), std::uint32_t(0));
    writeEmptyTexts(6);
    for (int i = 0; i < 6; ++i) Write(stream, std::uint64_t(0));
    writeEmptyTexts(9);
}

void SkipOldMetadata(IO::ReadWrite& stream) {
    const auto skipTexts = [&](int count) {
        while (count-- > 0) Record::ReadText(stream);
    };
    skipTexts(1);
    Record::Skip(stream, 16);
    skipTexts(6);
    Record::Skip(stream, 48);
    skipTexts(9);
}

void WriteOldHeader(IO::ReadWrite& stream, const GCloudData& data) {
    WriteVersion(stream, OldHeaderVersions);
    Write(stream, data.GetReferencePoint(), data.GetLowerPoint(), data.GetUpperPoint(),
          std::uint8_t(data.HasReferencePoint()));
    WriteVersion(stream, OldHeaderVersions);
    WriteOldMetadata(stream);
}

int ReadOldHeader(IO::ReadWrite& stream, GCloudData& data) {
    const auto isKnown = [](std::uint32_t version) { return version == 1 || version == 2; };
    const auto version = Read<std::uint32_t>(stream);
    if (!isKnown(version)) return BinCode::Skipped;
    const auto reference = Read<GPointDouble>(stream);
    Record::Skip(stream, 2 * sizeof(GPointDouble));  // the corners
    data.SetReferencePoint(reference, Read<std::uint8_t>(stream) != 0);
    if (version == 1) Record::Skip(stream, 1);
    const auto secondVersion = Read<std::uint32_t>(stream);
    if (!isKnown(secondVersion)) return BinCode::Skipped;
    SkipOldMetadata(stream);
    if (secondVersion == 1) Record::Skip(stream, 8);
    return BinCode::Done;
}

int SkipOldBits(IO::ReadWrite& stream, std::uint32_t version) {
    if (Read<std::uint32_t>(stream) == 0) return BinCode::Done;
    if (version >= 3 && Read<std::uint32_t>(stream) > 1) return BinCode::Skipped;
    return Collection::QuickTableOfBit().LoadFromExternalFile(stream, nullptr, nullptr);
}

}  // namespace

int GCloudData::SaveInExternalFile(IO::ReadWrite& stream, Thermometer* progress, char* message) const {
    const auto count = std::uint32_t(m_Points.size());
    if (count != m_Points.size()) return BinCode::Failed;
    const std::uint32_t version = WriteVersion(stream, BlockVersions);
    if (version < 5) Write(stream, std::uint32_t(2), std::uint16_t(0));
    if (version < 6) WriteOldHeader(stream, *this);
    if (version < 2) Write(stream, std::uint32_t(0));
    Write(stream, count);
    Record::Expect(stream.SaveBin(m_Points, count < WorthShowing ? nullptr : progress));
    if (version < 4) Write(stream, std::uint32_t(0));  // no extra data
    if (const int result = m_Attributes.SaveInExternalFile(stream, nullptr, message); result != 0) return result;
    Write(stream, std::uint32_t(0));  // no bits
    return BinCode::Done;
}

int GCloudData::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer* progress, char* message,
                                     GCloudExtraDataSetTable& legacyTable) {
    const auto version = Read<std::uint32_t>(stream);
    if (version < 1 || version > 6) return BinCode::Skipped;
    if (version < 5) {
        if (Read<std::int32_t>(stream) > 2) return BinCode::Skipped;
        Record::Skip(stream, 2);
    }
    if (version < 6) {
        if (const int result = ReadOldHeader(stream, *this); result != 0) return result;
    }
    Empty();
    m_Attributes.Initialize();
    if (version < 2) Record::Skip(stream, 4);
    const auto count = Read<std::uint32_t>(stream);
    if (count == 0) return BinCode::Done;
    if (count < WorthShowing) progress = nullptr;
    {
        Thermometer part(0.9, progress);
        Record::Expect(stream.ExtendReadBin(count, m_Points, &part));
    }
    {
        Thermometer part(0.1, progress);
        ComputeBoundingBox(&part);
    }
    if (version < 4) {
        const int result = legacyTable.LoadFromExternalFileNoVersion(stream, nullptr, message, nullptr);
        if (result != 0) return result;
    }
    if (const int result = m_Attributes.LoadFromExternalFile(stream, nullptr, message); result != 0) return result;
    return SkipOldBits(stream, version);
}

}  // namespace kyl::Data::Cloud
