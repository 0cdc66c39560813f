// How a class of features is stored. GFeature and MFeature write and read the block, the versions and their own fields,
// and deal with failures; the class adds three lines, and registers with the component factory:
//
//     StoredForm FCylinder::GetStoredForm() const { return {.Type = StoredType::Cylinder}; }
//     void FCylinder::WriteFields(FieldStream& fields) const { fields.Write(Radius, Length); }
//     void FCylinder::ReadFields(FieldStream& fields) { fields.Read(Radius, Length); }
#pragma once

#include <cstdint>
#include <map>

#include "kyl/data/GComp.h"
#include "kyl/data/GCompFactory.h"
#include "kyl/foundation/Record.h"

namespace kyl::Data::Feature {

using Record::Throw;

struct StoredForm {
    std::int16_t Type = 0;        // a StoredType
    std::uint8_t Version = 1;     // of the class's fields: the one that is written. All from 1 up to it are read.
    bool PassesErrorsOn = false;  // exceptions are reported; then thrown on, or else answered with BinCode::Failed

    // Callers catch these by type, and the classes don't agree on them.
    Record::Thrower OnShortWrite = Throw<Exception::EFileError::E_PrematureEOF>;
    Record::Thrower OnShortRead = Throw<Exception::EFileError::E_PrematureEOF>;
    Record::Thrower OnWrongMarker = Throw<Exception::EFileError::E_VersionFormat>;

    // The other usual form: with exceptions that have no message, and reach the caller.
    static StoredForm PassingErrorsOn(std::int16_t type) {
        using Exception::PrematureEOF;
        return {type, 1, true, Throw<PrematureEOF>, Throw<PrematureEOF>, Throw<Exception::VersionError>};
    }
};

// The records of Record.h, with what the fields of a feature need besides: their version, maps, and parts.
class FieldStream {
public:
    FieldStream(IO::ReadWrite& stream, std::uint8_t version, Record::Thrower onShort,
                General::Thermometer* progress = nullptr)
        : m_Stream(stream, onShort), m_Version(version), m_Progress(progress) {}

    std::uint8_t GetVersion() const { return m_Version; }  // of the fields in the stream

    void Write(const auto&... values) { Record::Write(m_Stream, values...); }
    void Read(auto&... values) { Record::Read(m_Stream, values...); }
    template <class T>
    T Next() {
        return Record::Read<T>(m_Stream);
    }

    // The number of entries, then each key and what the function makes of its value. Reading keeps other entries.
    template <class Key, class Value>
    void WriteMap(const std::map<Key, Value>& map, const auto& writeValue) {
        Write(std::uint32_t(map.size()));
        for (const auto& [key, value] : map) Write(key), writeValue(value);
    }
    template <class Key, class Value>
    void ReadMap(std::map<Key, Value>& map, const auto& readValue) {
        for (auto left = Next<std::uint32_t>(); left > 0; --left) readValue(map[Next<Key>()]);
    }

    // Parts that store themselves, and answer 0 when they did.
    void Save(const auto& part) { Check(part.SaveInExternalFile(m_Stream, m_Progress, nullptr)); }
    void Load(auto& part) { Check(part.LoadFromExternalFile(m_Stream, m_Progress, nullptr)); }
    IO::ReadWrite& GetStream() const { return m_Stream; }
    General::Thermometer* GetProgress() const { return m_Progress; }
    void Check(int result) const { m_Stream.Expect(result); }

private:
    Record::Stream m_Stream;
    std::uint8_t m_Version;
    General::Thermometer* m_Progress;
};

// ---- The frame that fitted and measured features share. All answer a BinCode.
namespace Details {

constexpr std::uint8_t FeatureBlockVersion = 1;

// Done for a version from 1 up to the newest.
inline int ReadVersion(IO::ReadWrite& stream, std::uint8_t newest, std::uint8_t& version) {
    if (stream.ReadNext(&version, sizeof version) != 0) return BinCode::Ended;
    return version >= 1 && version <= newest ? BinCode::Done : BinCode::Skipped;
}

int ReportingErrors(const StoredForm& form, const auto& work) {
    try {
        return work();
    } catch (...) {
        HandleException();
        if (form.PassesErrorsOn) throw;
        return BinCode::Failed;
    }
}

int SaveBlock(const auto& feature, const StoredForm& form, IO::ReadWrite& stream, General::Thermometer* progress,
              char* message) {
    return ReportingErrors(form, [&] {
        IO::FileBlocWrite block(stream, form.Type);
        feature.GComp::BinSave(stream, progress, message);
        FieldStream(stream, FeatureBlockVersion, form.OnShortWrite).Write(FeatureBlockVersion);
        const int result = feature.SaveInExternalFile(stream, progress, message);
        if (block.Complete() != 0) form.OnShortWrite();
        return result;
    });
}

int ReadBlock(auto& feature, const StoredForm& form, IO::ReadWrite& stream, General::Thermometer* progress,
              char* message) {
    return ReportingErrors(form, [&] {
        if (feature.GComp::BinRead(stream, progress, message) != BinCode::Done) form.OnWrongMarker();
        std::uint8_t version = 0;
        const int result = ReadVersion(stream, FeatureBlockVersion, version);
        return result == BinCode::Done ? feature.LoadFromExternalFile(stream, progress, message) : result;
    });
}

}  // namespace Details
}  // namespace kyl::Data::Feature
