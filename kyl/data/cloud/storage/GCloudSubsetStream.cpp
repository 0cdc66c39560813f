// The record of a subset in native streams: its frame, its block of points, the bits that select its own ones, and its
// extra data. What it shares with subsets written before is only named.
#include <algorithm>

#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudReadWritePolicy.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/GComp.h"
#include "kyl/foundation/Record.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud {

using Record::Read;
using Record::Versions;
using Record::Write;
using Record::WriteVersion;

namespace {

constexpr Versions SubsetVersions[] = {{1, -1}, {2, -1}, {3, -1}, {4, 0}, {5, 1}, {6, 2}, {7, 5}, {8, 10}};

// Half of what a subset adds to the progress of its cloud: its points and its extra data take one half each.
double HalfOfShare(std::size_t count, std::uint64_t cloudPointCount) {
    return count == 0 ? 0.0 : 0.5 * double(count) / double(std::max<std::uint64_t>(count, cloudPointCount));
}

int ReadBits(IO::ReadWrite& stream, std::uint32_t version, Collection::LightTableOfBit& bits) {
    if (version >= 6 && Read<std::uint32_t>(stream) > 1)
        return BinCode::Skipped;  // both kinds of table are stored alike
    return bits.LoadFromExternalFile(stream, nullptr, nullptr);
}

}  // namespace

int GCloudSubset::SaveInExternalFile(IO::ReadWrite& stream, Thermometer* progress, char* message,
                                     std::uint64_t cloudPointCount) const {
    auto* const policy = IO::ReadWrite::GetOrCreatePolicy<GCloudReadWritePolicy>(stream);
    const auto stored = std::uint32_t(m_Bits.size());
    if (!policy || stored != m_Bits.size()) return BinCode::Failed;
    const std::uint32_t version = WriteVersion(stream, SubsetVersions);
    Write(stream, m_Matrix);
    if (version < 5) Write(stream, GPointDouble(), GPointDouble());
    Write(stream, GetLowerPoint(), GetUpperPoint(), m_AuxiliaryVector);

    const bool isNew = !policy->IsCloudDataAlreadySaved(m_Data);
    Write(stream, std::uint32_t(isNew), policy->GetId(m_Data.get()), stored);
    const double half = HalfOfShare(stored, cloudPointCount);
    if (isNew) {
        if (version <= 7) Write(stream, std::uint32_t(0));
        if (stored > 0) {
            Thermometer part(half, progress);
            if (const int result = m_Data->SaveInExternalFile(stream, &part, message); result != 0) return result;
            policy->SetCloudDataAsSaved(m_Data);
        }
    }

    const auto selected = std::uint32_t(m_Bits.GetNumberOnBits());
    Write(stream, selected);
    if (selected > 0) {
        if (version >= 6) Write(stream, std::uint32_t(1));
        Record::Expect(m_Bits.SaveInExternalFile(stream, nullptr, message));
    }
    Thermometer part(half, progress);
    return version <= 6 ? m_ExtraData.SaveInExternalFileNoVersion(stream, &part, message)
                        : m_ExtraData.SaveInExternalFile(stream, &part, message);
}

// The subset changes only when its points and bits were read and fit together. The stored box isn't used: it is made
// anew when someone asks for it, and always holds all points.
int GCloudSubset::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer* progress, char* message,
                                       std::uint64_t cloudPointCount) {
    auto* const policy = IO::ReadWrite::GetOrCreatePolicy<GCloudReadWritePolicy>(stream);
    if (!policy) return BinCode::Failed;
    const auto version = Read<std::uint32_t>(stream);
    if (version < 1 || version > 8) return BinCode::Skipped;
    Matrix3x4 matrix = m_Matrix;
    GVector3 auxiliaryVector = m_AuxiliaryVector;
    if (version >= 2) {
        Read(stream, matrix);
        Record::Skip(stream, (version < 5 ? 4 : 2) * sizeof(GPointDouble));
        Read(stream, auxiliaryVector);
        if (version == 2) Record::Skip(stream, 8);
    }

    const auto isNew = Read<std::uint32_t>(stream);
    const auto id = Read<std::uint64_t>(stream);
    const auto stored = Read<std::uint32_t>(stream);
    const double half = HalfOfShare(stored, cloudPointCount);
    std::shared_ptr<GCloudData> data;
    if (isNew == 0) {
        data = policy->GetFromMap(id);
        if (!data) return BinCode::Failed;
    } else {
        if (isNew > 1 || (version < 8 && Read<std::uint32_t>(stream) > 1)) return BinCode::Failed;
        data = std::make_shared<GCloudData>(0, true);
    }
    if (isNew == 1 && stored > 0) {
        auto legacyTable = std::make_unique<GCloudExtraDataSetTable>();
        Thermometer part(half, progress);
        const int result = data->LoadFromExternalFile(stream, &part, message, *legacyTable);
        if (result != 0) return result;
        policy->AddToMap(id, data);
        if (!legacyTable->IsEmpty()) policy->AddToExtraDataMap(id, std::move(legacyTable));
    }

    LightTableOfBit bits;
    const auto selected = Read<std::uint32_t>(stream);
    if (selected > 0) {
        if (const int result = ReadBits(stream, version, bits); result != 0) return result;
        // Too few bits would take memory that the stream hasn't paid for, once in each subset of the block.
        if (bits.size() != policy->GetLengthAsRead(id)) return BinCode::Failed;
    }
    // The block may have grown since another cloud brought it.
    if (bits.size() > data->GetTotalNumber() || bits.GetNumberOnBits() != selected) return BinCode::Failed;
    bits.Resize(data->GetTotalNumber());

    Release();
    SetMatrix(matrix, false);
    m_AuxiliaryVector = auxiliaryVector;
    m_Bits = std::move(bits);
    View(std::move(data));
    if (version >= 4) {
        Thermometer part(half, progress);
        const int result = version <= 6 ? m_ExtraData.LoadFromExternalFileNoVersion(stream, &part, message, this)
                                        : m_ExtraData.LoadFromExternalFile(stream, &part, message, this);
        if (result != 0) return result;
    }
    if (version < 7) {
        if (const auto* const old = policy->GetFromExtraDataMap(id)) m_ExtraData.OldVersion_AddExtradata(*old, this);
    }
    UpdateClosed();
    InvalidateCache();
    return BinCode::Done;
}

}  // namespace kyl::Data::Cloud
