// Extra data in native streams: the record of a container of values, and the list of containers of a subset.
//
// A type is known by its label. The values of one that isn't registered in this program are skipped; the rest of the
// stream is read all the same.
#include <optional>

#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/cloud/storage/GCloudExtraDataSetTable.h"
#include "kyl/data/cloud/storage/GCloudReadWritePolicy.h"
#include "kyl/data/cloud/storage/OldExtraDataType.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/GComp.h"
#include "kyl/foundation/Record.h"
#include "kyl/platform/Log.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud {

using Old::ExtraDataDataType;
using Record::Read;
using Record::Versions;
using Record::Write;
using Record::WriteVersion;

namespace {

constexpr std::int16_t ContainerBlock = 107;  // the type of the block around a container's record
constexpr int Unregistered = 4;               // the record was skipped

// ---- Old records, which name the form of their values by a code

template <class T>
bool IsLabelOf(const std::string& label) {
    return label == T::GetStaticType();
}

// None for a type that old files can't hold.
ExtraDataDataType GetOldType(const std::string& label) {
    using namespace ExtraData;
    constexpr struct {
        bool (*IsMeant)(const std::string& label);
        ExtraDataDataType Type;
    } Types[] = {
        {IsLabelOf<CloudClassificationExtraData>, ExtraDataDataType::Byte},
        {IsLabelOf<CloudSplitColorExtraData>, ExtraDataDataType::Short},
        {IsLabelOf<CloudGridPositionIndexExtraData>, ExtraDataDataType::Index},
        {IsLabelOf<CloudScanIDExtraData>, ExtraDataDataType::Index},
        {IsLabelOf<CloudScoreExtraData>, ExtraDataDataType::Double},
        {IsLabelOf<CloudTimestampExtraData>, ExtraDataDataType::Double},
        {IsLabelOf<CloudColorExtraData>, ExtraDataDataType::Color},
        {IsLabelOf<CloudIntensityExtraData>, ExtraDataDataType::Intensity},
        {IsLabelOf<CloudInspectionExtraData>, ExtraDataDataType::Inspection},
        {IsLabelOf<CloudScanDirExtraData>, ExtraDataDataType::Direction},
        {IsLabelOf<CloudProjDirExtraData>, ExtraDataDataType::Triple},
        {IsLabelOf<CloudProjPointExtraData>, ExtraDataDataType::Triple},
        {IsLabelOf<CloudNameExtraData>, ExtraDataDataType::Name},
        {IsLabelOf<CloudNormalExtraData>, ExtraDataDataType::Normal},
    };
    for (const auto& [isMeant, type] : Types) {
        if (isMeant(label)) return type;
    }
    return ExtraDataDataType::None;
}

// The oldest files have other labels for the colours.
void ReplaceOldLabel(std::string& label) {
    if (label == "RGBF_38057df6-550e-4d19-8f89-f54768188d41") {
        label = ExtraData::CloudInspectionExtraData::GetStaticType();
    } else if (label == "RGB_619ce241-293c-4064-8308-47c47db57fa5") {
        label = ExtraData::CloudColorExtraData::GetStaticType();
    } else if (label == "RGBI_23d33f8b-9c39-481e-87cd-6a1d2ecdc493") {
        label = ExtraData::CloudIntensityExtraData::GetStaticType();
    }
}

}  // namespace

std::uint16_t Old::GetSizeObject(ExtraDataDataType type) {
    constexpr std::uint8_t sizes[] = {0, 1, 1, 1, 2, 2, 4, 4, 0, 0, 8, 8, 4, 8, 4, 4, 4, 24, 24, 12, 16, 4};
    return std::size_t(type) < std::size(sizes) ? sizes[std::size_t(type)] : 0;
}

// ---- One container

int GCloudExtraDataContainer::SaveInExternalFile(IO::ReadWrite& stream, Thermometer* progress, char*) const {
    constexpr Versions ContainerVersions[] = {{1, -1}, {2, -1}, {3, 0}, {4, 14}};
    const auto count = std::uint32_t(m_Policy ? GetNumber() : 0);
    if (m_Policy && count != GetNumber()) return BinCode::Failed;
    const std::uint32_t version = WriteVersion(stream, ContainerVersions);
    std::optional<IO::FileBlocWrite> block;
    if (version >= 4) block.emplace(stream, ContainerBlock);
    Write(stream, count);
    if (count > 0) {
        if (version < 4) {
            const ExtraDataDataType type = GetOldType(m_Name);
            if (type == ExtraDataDataType::None) return BinCode::Failed;
            Write(stream, type);
        }
        Record::Expect(stream.WriteString(m_Name));
        Write(stream, m_Minimum, m_Maximum);
        if (m_Policy->IsSerializedByValue()) {
            for (Iterator value = GetIterator(0); value.GetElm(); ++value) {
                Record::Expect(int(m_Policy->BinaryWrite(value.GetElm(), stream)));
            }
        } else {
            Record::Expect(stream.SaveBin(m_Elements, progress));
        }
    }
    if (block) Record::Expect(block->Complete());
    return BinCode::Done;
}

int GCloudExtraDataContainer::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer* progress, char*) {
    const auto version = Read<std::uint32_t>(stream);
    if (version < 1 || version > 4) return BinCode::Skipped;
    std::optional<IO::FileBlocRead> block;
    if (version >= 4 && block.emplace(stream).GetType() != ContainerBlock) return BinCode::Skipped;
    const auto count = Read<std::uint32_t>(stream);
    if (count == 0) return BinCode::Done;
    const auto oldType = version < 4 ? Read<ExtraDataDataType>(stream) : ExtraDataDataType::None;
    if (version < 4 && (oldType == ExtraDataDataType::None || oldType > ExtraDataDataType::Last))
        return BinCode::Failed;
    std::string label = Record::ReadText(stream);
    if (version < 3) ReplaceOldLabel(label);
    float minimum = 0.0f, maximum = 0.0f;
    if (version >= 2) Read(stream, minimum, maximum);

    const int typeId = General::IFactory::GetInstance().GetTypeId(label);
    if (typeId == -1) {
        if (block) {
            block->JumpOver();
        } else {
            Record::Skip(stream, std::uint64_t(count) * Old::GetSizeObject(oldType));
        }
        Log::Warn("Values of the unknown type \"{}\" are left out of a cloud", label.substr(0, 100));
        return Unregistered;
    }
    if (!ExtraData::Details::GetCloudExtraDataPolicy(typeId)) return BinCode::Failed;
    SetTypePID(typeId);
    m_Minimum = minimum;
    m_Maximum = maximum;
    if (!m_Policy->IsSerializedByValue()) {
        Record::Expect(stream.ExtendReadBin(count, m_Elements, progress));
        return BinCode::Done;
    }
    for (std::uint32_t i = 0; i < count; ++i) {
        Record::Expect(int(m_Policy->BinaryRead(m_Policy->NewElement(m_Elements), stream)));
    }
    return BinCode::Done;
}

// ---- The containers of a subset

namespace {

using Container = GCloudExtraDataSetTable::Container;

// Containers without a type hold nothing: they were empty, or skipped.
void Take(GCloudExtraDataSetTable& table, const Container& container, GCloudSubset* subset) {
    if (container->GetPID() == -1 || table.IsExtraDataDefined(container->GetPID())) return;
    table.AddExtraData(container);
    if (subset) container->ReferenceSubset(*subset);
}

}  // namespace

int GCloudExtraDataSetTable::SaveInExternalFile(IO::ReadWrite& stream, Thermometer* progress, char* message) const {
    constexpr Versions TableVersions[] = {{1, -1}, {2, 5}};
    auto* const policy = IO::ReadWrite::GetOrCreatePolicy<GCloudReadWritePolicy>(stream);
    if (!policy) return BinCode::Failed;
    WriteVersion(stream, TableVersions);
    Write(stream, std::uint32_t(m_Containers.size()));
    for (const Container& container : m_Containers) {
        const bool isNew = !policy->IsCloudDataContainerAlreadySaved(container);
        Write(stream, std::uint32_t(isNew), policy->GetId(container.get()));
        if (!isNew) continue;
        Thermometer part(1.0 / double(m_Containers.size()), progress);
        if (const int result = container->SaveInExternalFile(stream, &part, message); result != 0) return result;
        if (container->GetNumber() > 0) policy->SetCloudDataContainerAsSaved(container);
    }
    return BinCode::Done;
}

int GCloudExtraDataSetTable::SaveInExternalFileNoVersion(IO::ReadWrite& stream, Thermometer* progress,
                                                         char* message) const {
    Write(stream, std::uint32_t(m_Containers.size()));
    for (const Container& container : m_Containers) {
        Thermometer part(1.0 / double(m_Containers.size()), progress);
        if (const int result = container->SaveInExternalFile(stream, &part, message); result != 0) return result;
    }
    return BinCode::Done;
}

namespace {

// Some old files end in front of an empty list.
std::uint32_t ReadCount(IO::ReadWrite& stream) {
    std::uint32_t count = 0;
    const std::size_t size = stream.Read(&count, sizeof count);
    if (size != 0 && size != sizeof count) throw Exception::PrematureEOF();
    return count;
}

}  // namespace

int GCloudExtraDataSetTable::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer* progress, char* message,
                                                  GCloudSubset* subset) {
    auto* const policy = IO::ReadWrite::GetOrCreatePolicy<GCloudReadWritePolicy>(stream);
    if (!policy) return BinCode::Failed;
    const auto version = Read<std::uint32_t>(stream);
    if (version != 1 && version != 2) return BinCode::Skipped;
    const std::uint32_t count = ReadCount(stream);
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto isNew = Read<std::uint32_t>(stream);
        const auto id = Read<std::uint64_t>(stream);
        if (isNew > 1) return BinCode::Failed;
        Container container;
        if (isNew) {
            container = std::make_shared<GCloudExtraDataContainer>();
            Thermometer part(1.0 / count, progress);
            const int result = container->LoadFromExternalFile(stream, &part, message);
            if (result != 0 && result != Unregistered) return result;
            policy->AddToContainerMap(id, container);  // also a skipped one: other subsets may name it
        } else {
            container = policy->GetFromContainerMap(id);
            if (!container) return BinCode::Failed;
        }
        Take(*this, container, subset);
    }
    return BinCode::Done;
}

int GCloudExtraDataSetTable::LoadFromExternalFileNoVersion(IO::ReadWrite& stream, Thermometer* progress, char* message,
                                                           GCloudSubset* subset) {
    const std::uint32_t count = ReadCount(stream);
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto container = std::make_shared<GCloudExtraDataContainer>();
        Thermometer part(1.0 / count, progress);
        const int result = container->LoadFromExternalFile(stream, &part, message);
        if (result != 0 && result != Unregistered) return result;
        Take(*this, container, subset);
    }
    return BinCode::Done;
}

void GCloudExtraDataSetTable::OldVersion_AddExtradata(const GCloudExtraDataSetTable& legacy, GCloudSubset* subset) {
    for (const Container& container : legacy.m_Containers) Take(*this, container, subset);
}

}  // namespace kyl::Data::Cloud
