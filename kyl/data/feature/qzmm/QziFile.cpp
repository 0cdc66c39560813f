// A .qzi file holds, in this order: "QZID", its version, the processing code, the nominal feature, the group of the
// data, and the parameters. In place of the nominal feature an extended surface point has the number of its input
// points, and then the role and the nominal feature of each.
#include "kyl/data/feature/measured/MF_ExtendedSurfacePoint.h"
#include "kyl/data/feature/qzmm/QziFile_internal.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/data/GCompFactory.h"
#include "kyl/foundation/Record.h"

namespace kyl::Data::Feature::QZMM {

namespace {

// SaveInputDataInQZI writes this text first, and LoadInputData refuses a file that doesn't begin
// with it.
const std::string Magic = "QZID";
// Change this number whenever the layout changes. The loader wants exactly this value, so a file
// with a lower or a higher one is refused.
constexpr std::int32_t Version = 1;

void ExpectWritten(bool isDone, const std::string& message) {
    if (!isDone) throw E_QZMM_Exception(QZ_EXIT_CODE__IMPOSSIBLE_TO_WRITE_IN_OUTPUT_DIRECTORY, message);
}

void ExpectRead(bool isDone, const std::string& message) {
    if (!isDone) throw E_QZMM_Exception(QZ_EXIT_CODE__IMPOSSIBLE_TO_READ_FILE, message);
}

// A null part fails just like a BinSave that returns non-zero, so a missing nominal or missing
// measured data throws and doesn't leave a gap that the loader would misread.
void Save(IO::ReadWrite& stream, const auto* part, const std::string& what) {
    ExpectWritten(part && part->BinSave(stream, nullptr, nullptr) == 0, "error during " + what + " saving");
}

template <class T>
std::unique_ptr<T> Load(IO::ReadWrite& stream, const std::string& what, const std::string& className) {
    std::unique_ptr<GComp> component = ReadOwnedComponent(stream);
    const std::string message = "error during " + what + " loading";
    ExpectRead(component != nullptr, message);
    // The type is tested while the unique_ptr still owns the component, so a wrong one is freed by
    // the throw. The static_cast below relies on this test.
    ExpectRead(dynamic_cast<T*>(component.get()) != nullptr, message + " (not a " + className + " object)");
    return std::unique_ptr<T>(static_cast<T*>(component.release()));
}

}  // namespace

std::unique_ptr<GComp> ReadOwnedComponent(IO::ReadWrite& stream) {
    int type = 0;
    GComp* component = nullptr;
    const int result = IGCompFactory::GetInstance()->ReadComponent(stream, type, component, nullptr);
    // Takes ownership before the result is looked at, so that whatever a failed read leaves behind
    // is freed too.
    std::unique_ptr<GComp> owner(component);
    // Has to come before the reset below: a group that was only partly read then deletes the
    // members it already has.
    if (auto* const group = dynamic_cast<GGroup*>(component)) group->setRecursiveM_Del(GGroup::Deletes::All);
    if (result != BinCode::Done) owner.reset();
    return owner;
}

int ProcessingSpecificities::SaveInputDataInQZI(const MFeature& feature, const General::KylString& path,
                                                const InputParameter& params) {
    IO::Replacement replacement(path);
    IO::FileContainer file(replacement.Written(), IO::EFileOpenMode::BinaryWrite);
    IO::ReadWrite bytes;
    ExpectWritten(bytes.InitWriteTo(file), "impossible to open output file");
    const Record::FileStream stream(bytes);

    const ProcessingName code = params.GetProcessingName();
    Record::Write(stream, Magic, Version, code);
    if (IsOfExtendedSurfacePoint(code)) {
        const auto* const points = dynamic_cast<const MF_ExtendedSurfacePoint*>(&feature);
        ExpectWritten(points != nullptr, "error during nominal feature saving");
        // The loader reads the count and each role back as 32-bit integers, so both sides must
        // keep the same widths and order.
        Record::Write(stream, std::int32_t(points->InputData.size()));
        for (const auto& [role, point] : points->InputData) {
            Record::Write(stream, role);
            Save(bytes, point.getNominal(), "nominal feature");
        }
    } else {
        Save(bytes, feature.GetElm(MF_NOMINAL), "nominal feature");
    }
    Save(bytes, feature.MeasuredOnTable.get(), "input data");
    Save(bytes, &params, "input parameter");
    // Close comes first, and a failed Close skips Finish, so a file that may lack its last bytes
    // isn't put forward as the replacement.
    ExpectWritten(file.Close() && replacement.Finish(), "error during input parameter saving");
    return 0;
}

int ProcessingSpecificities::LoadInputData(const General::KylString& path, InputParameter& params, GFeature*& nominal,
                                           std::map<unsigned, std::unique_ptr<FSurfacePoint>>& nominalPoints,
                                           GGroup*& inputData) {
    IO::FileContainer file(path, IO::EFileOpenMode::BinaryRead);
    IO::ReadWrite bytes;
    ExpectRead(bytes.InitReadFrom(file), "impossible to open input file");
    const Record::FileStream stream(bytes);

    ExpectRead(Record::ReadText(stream) == Magic, "not a valid file (incorrect magic key)");
    ExpectRead(Record::Read<std::int32_t>(stream) == Version, "not a valid file (unsupported version)");
    if (IsOfExtendedSurfacePoint(Record::Read<ProcessingName>(stream))) {
        // A count of zero or less reads no points and goes straight on to the group.
        for (auto left = Record::Read<std::int32_t>(stream); left > 0; --left) {
            const auto role = Record::Read<std::uint32_t>(stream);
            // The right side runs first, so a failed load leaves no empty entry in the map. A role
            // that occurs twice keeps the later point.
            nominalPoints[role] = Load<FSurfacePoint>(bytes, "nominal feature", "GFeature");
        }
    } else {
        // The caller owns this pointer as soon as it is set, even if one of the reads below
        // throws. For an extended surface point it is left untouched.
        nominal = Load<GFeature>(bytes, "nominal feature", "GFeature").release();
    }
    inputData = Load<GGroup>(bytes, "input data", "GGroup").release();
    ExpectRead(params.BinRead(bytes, nullptr, nullptr) == 0, "error during input parameter loading");
    return 0;
}

}  // namespace kyl::Data::Feature::QZMM
