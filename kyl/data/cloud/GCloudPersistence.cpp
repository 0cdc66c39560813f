// Clouds in native streams: a header of fixed size, the number of subsets, and a record for each. See the sources that
// end in "Stream" for these.
//
// Nothing that is read is trusted. A stream that is damaged leaves an empty cloud behind, and an answer that says so.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>

#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/cloud/storage/GCloudReadWritePolicy.h"
#include "kyl/data/GCompFactory.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/foundation/Record.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud {

using Record::FileStream;
using Record::Read;
using Record::Versions;
using Record::Write;
using namespace Exception::EFileError;

namespace {

constexpr std::uint8_t BlockVersion = 1;

std::unique_ptr<IO::FileContainer> OpenForReading(const General::KylString& path) {
    auto file = std::make_unique<IO::FileContainer>(path, IO::EFileOpenMode::BinaryRead);
    if (!file->IsOpen()) throw E_ImpossibleToOpenFile(path);
    return file;
}

}  // namespace

// ---- Header

int GCloud::WriteCloudFileHeader(IO::ReadWrite& stream) const {
    GCloudHeader header = m_Header;
    header.Magic = GCloudHeader::FileMagic;
    header.Version = GCloudHeader::FileVersion;
    header.PointCount = std::uint32_t(std::min<std::size_t>(GetNumber(), UINT32_MAX));  // only weighs the progress
    char record[GCloudHeader::RecordSize] = {};
    std::memcpy(record, &header, sizeof header);
    return stream.WriteNext(record, sizeof record) == 0 ? 0 : 1;
}

int GCloud::OpenAndReadCloudFileHeader(IO::ReadWrite* stream) const {
    if (!stream) {
        const bool wasOpen = m_CloudFile != nullptr;
        if (!wasOpen) m_CloudFile = OpenForReading(m_CloudFilePath);
        m_CloudFile->SetPosition(IO::FileContainer::Origin::Start, 0);
        IO::ReadWrite file;
        const int result = file.InitReadFrom(*m_CloudFile) ? OpenAndReadCloudFileHeader(&file) : 1;
        if (!wasOpen) CloseCloudFile();
        return result;
    }

    GCloudHeader header;
    std::size_t size = sizeof header - sizeof header.Frame;
    if (stream->ReadNext(&header, size) != 0) return 1;
    if (header.Version >= 7) {
        if (stream->ReadNext(&header.Frame, sizeof header.Frame) != 0) return 1;
        size += sizeof header.Frame;
    } else {
        header.Frame.t = Math::Algebra::GVector3(header.Reserved[2]);
    }
    char rest[GCloudHeader::RecordSize];
    if (header.Magic != GCloudHeader::FileMagic || stream->ReadNext(rest, sizeof rest - size) != 0) return 1;
    header.Magic = 0;
    std::fill(std::begin(header.Reserved), std::end(header.Reserved), GPointDouble());
    m_Header = header;
    return 0;
}

void GCloud::OpenCloudFile() const {
    if (m_CloudFile) {
        m_CloudFile->SetPosition(IO::FileContainer::Origin::Start, 0);
        return;
    }
    m_CloudFile = OpenForReading(m_CloudFilePath);
    if (OpenAndReadCloudFileHeader(nullptr) != 0) {
        CloseCloudFile();
        throw E_SyntaxError(m_CloudFilePath, 0);
    }
}

// ---- Writing

int GCloud::SaveInExternalFile(IO::ReadWrite& target, Thermometer* progress, char* message, int*) const {
    const FileStream stream(target);
    constexpr Versions CloudVersions[] = {{1, 0}, {2, 1}};
    try {
        const std::size_t count = GetNumber();
        stream.Expect(WriteCloudFileHeader(stream));
        const std::uint32_t version = Record::WriteVersion(stream, CloudVersions);
        Write(stream, std::uint16_t(m_Type));
        if (version >= 2) Write(stream, m_NormalTableSize);
        Write(stream, std::uint32_t(m_Subsets.size()));
        for (const GCloudSubset* const subset : m_Subsets) {
            if (const int result = subset->SaveInExternalFile(stream, progress, message, count); result != 0) {
                return result;
            }
        }
        return 0;
    } catch (...) {
        HandleException();
        throw;
    }
}

int GCloud::BinSave(IO::ReadWrite& stream, Thermometer* progress, char* message) const {
    try {
        IO::FileBlocWrite block(stream, StoredType::Cloud);
        if (const int result = GComp::BinSave(stream, nullptr, nullptr); result != BinCode::Done) return result;
        Write(FileStream(stream), BlockVersion);
        const int result = SaveInExternalFile(stream, progress, message, nullptr);
        if (block.Complete() != 0) throw E_PosFile();
        return result;
    } catch (...) {
        HandleException();
        throw;
    }
}

// ---- Reading

int GCloud::BinRead(IO::ReadWrite& stream, Thermometer* progress, char* message) {
    try {
        if (const int result = GComp::BinRead(stream, progress, message); result != BinCode::Done) return result;
        std::uint8_t version = 0;
        if (stream.ReadNext(&version, 1) != 0) return BinCode::Ended;
        if (version != BlockVersion) return BinCode::Skipped;
        return LoadCloud(*this, stream, progress) == 0 ? BinCode::Done : BinCode::Failed;
    } catch (...) {
        HandleException();
        throw;
    }
}

short GCloud::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer* progress, char*, bool, bool headerAlreadyRead) {
    try {
        return short(LoadOrThrow(stream, progress, headerAlreadyRead));
    } catch (...) {
        HandleException();
        return BinCode::Failed;
    }
}

int GCloud::LoadOrThrow(IO::ReadWrite& stream, Thermometer* progress, bool headerAlreadyRead) {
    const ScopeOctreeRegen scope(*this);
    int result = BinCode::Done;
    try {
        Empty();
        if (!headerAlreadyRead && OpenAndReadCloudFileHeader(&stream) != 0) throw E_SyntaxError();
        if (m_Header.Version < 2) throw E_UnknownFormat();
        if (m_Header.Version <= 5) {
            ReadOldPoints(stream, progress, UINT32_MAX, false);
        } else {
            result = m_Header.Version <= GCloudHeader::FileVersion ? ReadSubsets(stream, progress) : BinCode::Skipped;
        }
    } catch (...) {
        Empty();
        throw;
    }
    if (result != BinCode::Done) Empty();
    return result;
}

namespace {

void ReplaceValuesOfWrongLength(GCloudSubset& subset, GCloudReadWritePolicy& policy) {
    for (GCloudExtraDataContainer* const values : subset.GetExtraDataSetTable().GetContainerPointers()) {
        if (values->GetNumber() == subset.GetTotalNumber()) continue;
        subset.ReplaceExtraData(values, policy.GetDefaultValues(subset.GetData(), values->GetPID()));
    }
}

// All subsets need the colours or values of the cloud, if it has any, and the types that go to all when one has them.
void AddMissingValues(std::span<GCloudSubset* const> subsets, int colorType, GCloudReadWritePolicy& policy) {
    std::set<int> types;
    if (colorType != -1) types.insert(colorType);
    for (const GCloudSubset* const subset : subsets) {
        for (const auto& values : subset->GetExtraDataSetTable().GetContainers()) {
            if (values->ShouldExtendExtraData()) types.insert(values->GetPID());
        }
    }
    for (GCloudSubset* const subset : subsets) {
        for (const int type : types) {
            if (subset->IsExtraDataDefined(type)) continue;
            const auto values = policy.GetDefaultValues(subset->GetData(), type);
            subset->GetExtraDataSetTable().AddExtraData(values);
            values->ReferenceSubset(*subset);
        }
    }
}

}  // namespace

int GCloud::ReadSubsets(IO::ReadWrite& source, Thermometer* progress) {
    const FileStream stream(source);
    Clear();
    const auto version = Read<std::uint32_t>(stream);
    if (version != 1 && version != 2) return BinCode::Skipped;
    const auto type = Read<std::uint16_t>(stream);
    if (type > Intensity) return 1;
    if (version == 2) {
        const auto size = Read<double>(stream);
        if (!std::isfinite(size) || size < 0.0) return 1;  // the cloud would get neither normal table nor octree
        m_NormalTableSize = size;
    }
    auto* const policy = IO::ReadWrite::GetOrCreatePolicy<GCloudReadWritePolicy>(stream);
    if (!policy) return 1;
    for (auto left = Read<std::uint32_t>(stream); left > 0; --left) {
        auto subset = std::make_unique<GCloudSubset>();
        const int result = subset->LoadFromExternalFile(stream, progress, nullptr, m_Header.PointCount);
        if (result != 0) return result;
        if (m_Header.Version == 6) subset->SetMatrix(m_Header.Frame, false);
        ReplaceValuesOfWrongLength(*subset, *policy);
        const bool isEmpty = subset->GetNumber() == 0;
        const bool hasOwnBlock = subset->GetTotalNumber() > 0 && !subset->IsSharingGCData();
        TakeSubset(subset.release());
        if (isEmpty) RemoveSubsetOld(m_Subsets.size() - 1, hasOwnBlock ? &source : nullptr);
    }
    AddMissingValues(GetSubsets(), GetColorPIDOfType(type), *policy);
    m_Type = type;
    return 0;
}

namespace {

// Before version 5, colours were stored with red and blue exchanged.
Math::Algebra::GPointSimpleCol ReadOldPoint(FileStream stream, std::int16_t version) {
    auto point = Read<Math::Algebra::GPointSimpleCol>(stream);
    Primitive::ColorValue colour(point.colour);
    std::uint8_t r = 0, g = 0, b = 0;
    if (version < 5 && colour.GetRGB(r, g, b) == 0) {
        colour.SetRGB(b, g, r);
        point.colour = colour.Word;
    }
    return point;
}

}  // namespace

// Before version 6 a cloud was a plain list of points, with a value or colour each or none. In files, version 4 leaves
// out the range when there are no values.
float GCloud::ReadOldPoints(IO::ReadWrite& source, Thermometer* progress, std::uint32_t wanted, bool isFile) {
    const FileStream stream(source);
    constexpr std::uint32_t WorthShowing = 200'000;  // points: fewer are read before a bar would be seen
    const std::int16_t version = m_Header.Version;
    const float normalTableSize = version >= 3 ? Read<float>(stream) : 0.0f;
    const std::uint16_t type = version >= 4 ? Read<std::uint16_t>(stream) : std::uint16_t(NoValue);
    float min = 0.0f, max = 0.0f;
    if (version >= 5 || (version == 4 && !(isFile && type == NoValue))) Read(stream, min, max);
    SetValueType(*this, type);
    SetRange(min, max);

    const std::uint32_t count = m_Header.PointCount;
    General::ThermProgress steps(count < WorthShowing ? nullptr : progress, count);
    const bool hasValues = m_Type != NoValue;
    std::uint64_t taken = 0;  // of those wanted, spread evenly over the list
    for (std::uint32_t i = 0; i < count; ++i, steps.Progress(1.0, ProgressMode::Increment)) {
        const bool isWanted = wanted >= count || i == 0 || std::uint64_t(i) * wanted / count != taken;
        if (isWanted && wanted < count) taken = std::uint64_t(i) * wanted / count;
        if (hasValues) {
            const auto point = ReadOldPoint(stream, version);
            if (isWanted) AddPointSimpleInMemory(point, 0);
        } else {
            const auto point = Read<GPointSimple>(stream);
            if (isWanted) m_Subsets[0]->AddPointInMemory(point, false);
        }
    }
    SetValueType(*this, type);
    return normalTableSize;
}

// ---- Description

std::string GCloud::GetProperty() const {
    using General::KylStringUtils::FormatBraces;
    std::string text =
        FormatBraces("Type of cloud = {}\r\nSubset Count = {}\r\n\r\n", m_Type, std::size_t(m_Subsets.size()));
    for (std::size_t i = 0; i < m_Subsets.size(); ++i) {
        text += FormatBraces("Subset {} :\r\n", i) + m_Subsets[i]->GetProperty() + "\r\n\r\n";
    }
    return text + "\r\n";
}

}  // namespace kyl::Data::Cloud
