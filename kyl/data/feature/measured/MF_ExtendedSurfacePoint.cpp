// A surface point with maps of further points and lines, by their types, from which others are computed. All of them
// move with it.
#include "kyl/data/feature/measured/MF_ExtendedSurfacePoint.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/KeyedData_internal.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Feature {

using Details::AppendKeys;
using Details::FindOrNull;

namespace {

// GetStoredForm names the same StoredType; the two belong together.
const RegisterComponent<MF_ExtendedSurfacePoint> Registration(StoredType::MeasuredExtendedSurfacePoint);

}  // namespace

MF_ExtendedSurfacePoint& MF_ExtendedSurfacePoint::operator=(const MF_ExtendedSurfacePoint& other) {
    // Without this, assigning a feature to itself would put a clone in place of each line, which
    // would then no longer be shared with the caller who set it.
    if (this == &other) return *this;
    MFeatureOf::operator=(other);
    // Entries are written one by one instead of assigning the maps, which would drop the roles
    // that only this feature has. If it holds MID_PT and the other FORM_PT1, it ends up with both.
    for (const auto& [type, point] : other.InputData) InputData[type] = point;
    for (const auto& [type, line] : other.InputLineData) InputLineData[type] = line.Clone();
    for (const auto& [type, point] : other.OutputData) OutputData[type] = point;
    return *this;
}

int MF_ExtendedSurfacePoint::ExtractCloud() {
    if (!MeasuredOnTable) return MeasureResult::TooFewPoints;
    // The points are gathered apart, so when that fails MeasuredCloud keeps what it had. On
    // success they replace its content and aren't added to it.
    PointCloud points;
    if (MeasuredOnTable->insertPointInCloud(points, 0) != 0) return 1;
    MeasuredCloud = points;
    return 0;
}

// ---- Tables

const MF_SurfacePoint* MF_ExtendedSurfacePoint::GetInputData(PointType type) const {
    // The pointer leads into the map: it stays valid while other roles are set or removed, but not
    // once its own entry is erased.
    return FindOrNull(InputData, type);
}

Multiline MF_ExtendedSurfacePoint::GetInputLineData(LineType type) const {
    const Multiline* const line = FindOrNull(InputLineData, type);
    // An empty result doesn't tell whether the role is missing or was set to an empty line.
    return line ? *line : Multiline();
}

const FSurfacePoint* MF_ExtendedSurfacePoint::GetOutputData(PointType type) const {
    return FindOrNull(OutputData, type);
}

void MF_ExtendedSurfacePoint::GetListOfInputDataType(std::vector<PointType>& types) const {
    // The vector isn't cleared, so one can collect the roles of several tables. A role that is in
    // two of them then appears twice.
    AppendKeys(InputData, types);
}

void MF_ExtendedSurfacePoint::GetListOfInputLineDataType(std::vector<LineType>& types) const {
    AppendKeys(InputLineData, types);
}

void MF_ExtendedSurfacePoint::GetListOfOutputDataType(std::vector<PointType>& types) const {
    AppendKeys(OutputData, types);
}

// ---- Place

void MF_ExtendedSurfacePoint::operator+=(const GVector3& translation) {
    MFeature::operator+=(translation);
    for (auto& entry : InputData) entry.second += translation;
    // This moves the shared polyline itself, so the caller sees its own line move as well.
    for (auto& entry : InputLineData) entry.second.Translate(translation);
    UndoAlignOnOutputData(translation);
}

bool MF_ExtendedSurfacePoint::operator*=(const Matrix3x4& matrix) {
    // The base goes first because it may refuse the matrix; nothing in the tables has changed by
    // then.
    if (!MFeature::operator*=(matrix)) return false;
    bool allMoved = true;
    // The matrix is applied first, then its success is joined in. Unlike &&, &= goes on after a
    // failure, so the remaining entries still move. False can thus mean that nothing has moved, or
    // that only some entries haven't.
    for (auto& entry : InputData) allMoved &= entry.second *= matrix;
    for (auto& entry : InputLineData) allMoved &= entry.second.Transform(matrix);
    for (auto& entry : OutputData) allMoved &= entry.second *= matrix;
    return allMoved;
}

void MF_ExtendedSurfacePoint::UndoAlignOnOutputData(const GVector3& translation) {
    for (auto& entry : OutputData) entry.second += translation;
}

// ---- Files

unsigned MF_ExtendedSurfacePoint::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, PointMeasuredOn, NominalPoint);
}

StoredForm MF_ExtendedSurfacePoint::GetStoredForm() const { return {.Type = StoredType::MeasuredExtendedSurfacePoint}; }

void MF_ExtendedSurfacePoint::WriteFields(FieldStream& fields) const {
    // The three maps follow one another in the stream, and ReadFields must take them in this same
    // order.
    fields.WriteMap(InputData, [&](const MF_SurfacePoint& point) { fields.Save(point); });
    fields.WriteMap(InputLineData, [&](const Multiline& line) { fields.Save(line.Convert()); });
    fields.WriteMap(OutputData, [&](const FSurfacePoint& point) { fields.Save(point); });
}

void MF_ExtendedSurfacePoint::ReadFields(FieldStream& fields) {
    fields.ReadMap(InputData, [&](MF_SurfacePoint& point) { fields.Load(point); });
    fields.ReadMap(InputLineData, [&](Multiline& line) {
        // Lines are read by their own loader, whose return code goes to Check.
        fields.Check(line.Convert().LoadFromExternalFile2(fields.GetStream(), fields.GetProgress(), nullptr));
    });
    fields.ReadMap(OutputData, [&](FSurfacePoint& point) { fields.Load(point); });
}

}  // namespace kyl::Data::Feature
