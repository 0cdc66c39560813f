// Measured features in streams, in three layers: the component's block holds the stream of its class, which begins with
// the part of MFeature. And BFC files, which are a short header and a list of such blocks.
#include <ctime>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/MFeature.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/System.h"

namespace kyl::Data::Feature {

using Details::ReadVersion;
using Details::ReportingErrors;
using General::KylString;

namespace {

const StoredForm BaseForm = StoredForm::PassingErrorsOn(0);
enum ContentFlag : std::uint16_t { HasCloud = 1, HasNominalTable = 2, HasMeasuredOnTable = 4 };
enum ElementFlag : std::uint16_t { HasActual = 1, HasNominal = 2 };

constexpr const char* FileSignature = "BFC";
constexpr std::uint32_t FileVersion = 2;  // the earlier ones have no dates

// In the order of the stream.
void VisitValues(auto& v, const auto& visit) {
    visit(v.StdDeviation, v.KeepMeasuredCloud, v.UserWord, v.ZoneType, v.ZoneEnabled, v.UserInteger1, v.ZoneMargin,
          v.ZoneHalfThickness, v.UserReal1, v.UserInteger2, v.UserReal2, v.UserReal3, v.RejectedPointCount,
          v.UserIntegers, v.ProcessingMethod, v.FeatureType);
}

// ---- Values of settings and strategies: a letter for the kind, then the value

template <class T>
constexpr const char* Tag = std::is_same_v<T, double>               ? "D"
                            : std::is_same_v<T, KylString>          ? "S"
                            : std::is_same_v<T, MFeature::GVector3> ? "V"
                                                                    : "T";

void VisitParts(auto& value, const auto& visit) {
    if constexpr (std::is_same_v<std::decay_t<decltype(value)>, MFeature::Tolerance>) {
        std::apply(visit, value);
    } else {
        visit(value);
    }
}

template <class... Kinds>
void WriteTagged(FieldStream& fields, const std::variant<Kinds...>& tagged) {
    const auto write = [&]<class T>(const T& value) {
        fields.Write(std::string(Tag<T>));
        VisitParts(value, [&](const auto&... parts) { fields.Write(parts...); });
    };
    std::visit(write, tagged);
}

template <class... Kinds>
void ReadTagged(FieldStream& fields, std::variant<Kinds...>& tagged) {
    const auto tag = fields.Next<std::string>();
    const auto readAs = [&]<class T>(T value) {
        if (tag != Tag<T>) return false;
        VisitParts(value, [&](auto&... parts) { fields.Read(parts...); });
        tagged = std::move(value);
        return true;
    };
    if (!(readAs(Kinds()) || ...)) throw Exception::PrematureEOF();
}

// ---- Tables

bool OwnsMembers(const std::unique_ptr<GGroup>& table) { return table && table->m_Del == 1; }

void ReadTable(FieldStream& fields, std::unique_ptr<GGroup>& table) {
    table = std::make_unique<GGroup>(GGroup::Deletes::All);
    const IO::FileBlocRead header(fields.GetStream());
    const int result = table->BinRead(fields.GetStream(), fields.GetProgress(), nullptr);
    table->setRecursiveM_Del(GGroup::Deletes::All);  // whatever the stream says: nobody else knows the members
    fields.Check(result);
}

}  // namespace

// ---- The part of MFeature

int MFeature::SaveInExternalFile(IO::ReadWrite& stream, Thermometer* progress, char*) const {
    return ReportingErrors(BaseForm, [&]() -> int {
        const auto content =
            std::uint16_t(HasCloud * !MeasuredCloud.IsEmpty() | HasNominalTable * OwnsMembers(NominalTable) |
                          HasMeasuredOnTable * OwnsMembers(MeasuredOnTable));
        FieldStream fields(stream, BaseForm.Version, BaseForm.OnShortWrite);
        fields.Write(BaseForm.Version, content);
        if (content & HasCloud) {
            fields.Check(MeasuredCloud.Convert().SaveInExternalFile(stream, progress, nullptr, nullptr));
        }
        if (content & HasNominalTable) fields.Check(NominalTable->BinSave(stream, progress, nullptr));
        if (content & HasMeasuredOnTable) fields.Check(MeasuredOnTable->BinSave(stream, progress, nullptr));
        VisitValues(*this, [&](const auto&... values) { fields.Write(values...); });
        WriteNotes(fields);
        return BinCode::Done;
    });
}

int MFeature::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer* progress, char*) {
    return ReportingErrors(BaseForm, [&]() -> int {
        Reset(true);
        std::uint8_t version = 0;
        if (const int result = ReadVersion(stream, BaseForm.Version, version); result != BinCode::Done) return result;
        FieldStream fields(stream, version, BaseForm.OnShortRead, progress);
        const auto content = fields.Next<std::uint16_t>();
        if (content & HasCloud) fields.Check(LoadCloud(MeasuredCloud.Convert(), stream, progress));
        if (content & HasNominalTable) ReadTable(fields, NominalTable);
        if (content & HasMeasuredOnTable) ReadTable(fields, MeasuredOnTable);
        VisitValues(*this, [&](auto&... values) { fields.Read(values...); });
        ReadNotes(fields);
        return BinCode::Done;
    });
}

void MFeature::WriteNotes(FieldStream& fields) const {
    fields.Write(m_Notes.Name, std::uint32_t(m_Notes.Comments.size()));
    for (const KylString& comment : m_Notes.Comments) fields.Write(comment);
    const auto write = [&](const auto& value) { WriteTagged(fields, value); };
    fields.WriteMap(m_Notes.Settings, write);
    fields.WriteMap(m_Notes.Strategies, write);
}

void MFeature::ReadNotes(FieldStream& fields) {
    SetName(fields.Next<KylString>().ToUTF8());
    for (auto left = fields.Next<std::uint32_t>(); left > 0; --left) AddComments(fields.Next<KylString>());
    const auto read = [&](auto& value) { ReadTagged(fields, value); };
    fields.ReadMap(m_Notes.Settings, read);
    fields.ReadMap(m_Notes.Strategies, read);
}

// ---- The stream of a class, and its block

int MFeature::SaveWhole(IO::ReadWrite& stream, Thermometer* progress) const {
    const StoredForm form = GetStoredForm();
    return ReportingErrors(form, [&]() -> int {
        FieldStream fields(stream, form.Version, form.OnShortWrite, progress);
        fields.Write(form.Version);
        MFeature::SaveInExternalFile(stream, progress, nullptr);
        fields.Write(std::uint16_t(HasActual * bool(ActualFeature) | HasNominal * bool(NominalFeature)));
        if (ActualFeature) fields.Save(*ActualFeature);
        if (NominalFeature) fields.Save(*NominalFeature);
        WriteFields(fields);
        return BinCode::Done;
    });
}

int MFeature::LoadWhole(IO::ReadWrite& stream, Thermometer* progress) {
    const StoredForm form = GetStoredForm();
    return ReportingErrors(form, [&]() -> int {
        Reset(true);
        std::uint8_t version = 0;
        if (const int result = ReadVersion(stream, form.Version, version); result != BinCode::Done) return result;
        // Behind a part of a later version, nobody knows where the rest begins.
        if (MFeature::LoadFromExternalFile(stream, progress, nullptr) == BinCode::Skipped) return BinCode::Skipped;
        FieldStream fields(stream, version, form.OnShortRead, progress);
        const auto elements = fields.Next<std::uint16_t>();
        if (elements & HasActual) fields.Load(*(ActualFeature = NewElement()));
        if (elements & HasNominal) fields.Load(*(NominalFeature = NewElement()));
        ReadFields(fields);
        return BinCode::Done;
    });
}

int MFeature::BinSave(IO::ReadWrite& stream, Thermometer* progress, char* message) const {
    return Details::SaveBlock(*this, GetStoredForm(), stream, progress, message);
}

int MFeature::BinRead(IO::ReadWrite& stream, Thermometer* progress, char* message) {
    return Details::ReadBlock(*this, GetStoredForm(), stream, progress, message);
}

// ---- BFC files

int MFeature::SaveBFC(const KylString& path, const Collection::TableSimpleOf<MFeature>& features, Thermometer* progress,
                      char*) {
    IO::Replacement replacement(path);
    IO::FileContainer file(replacement.Written(), IO::EFileOpenMode::BinaryWrite);
    IO::ReadWrite stream;
    if (!stream.InitWriteTo(file)) return FileResult::NotCreated;

    FieldStream fields(stream, FileVersion, BaseForm.OnShortWrite);
    fields.Write(std::string(FileSignature), FileVersion, General::Utilities::GetBuildDate(),
                 std::int64_t(std::time(nullptr)), std::uint32_t(features.size()));
    for (const MFeature* const feature : features) {
        if (const int result = feature->BinSave(stream, progress, nullptr); result != BinCode::Done) return result;
    }
    if (!file.Close() || !replacement.Finish()) throw Exception::PrematureEOF();
    return 0;
}

int MFeature::LoadBFC(const KylString& path, Collection::TableSimpleOf<MFeature>& features, Thermometer* progress,
                      char*) {
    IO::FileContainer file(path, IO::EFileOpenMode::BinaryRead);
    IO::ReadWrite stream;
    if (!stream.InitReadFrom(file)) return FileResult::NotOpened;

    FieldStream fields(stream, FileVersion, BaseForm.OnShortRead);
    if (fields.Next<std::string>() != FileSignature) return 1;
    const auto version = fields.Next<std::uint32_t>();
    if (version > FileVersion) return 1;
    if (version == FileVersion) fields.Next<std::array<std::int16_t, 3>>(), fields.Next<std::int64_t>();

    const auto count = fields.Next<std::uint32_t>();
    for (std::uint32_t i = 0; i < count; ++i) {
        Thermometer share(1.0 / count, progress);
        int type = 0;
        GComp* component = nullptr;
        const int result = IGCompFactory::GetInstance()->ReadComponent(stream, type, component, &share);
        std::unique_ptr<GComp> owner(component);
        if (auto* const group = dynamic_cast<GGroup*>(component)) group->setRecursiveM_Del(GGroup::Deletes::All);
        if (result != BinCode::Done) return result;
        auto* const feature = dynamic_cast<MFeature*>(component);
        if (!feature) return 1;
        features.Add(feature);
        (void)owner.release();
    }
    return 0;
}

}  // namespace kyl::Data::Feature
