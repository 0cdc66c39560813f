// What every run does with its input before it measures, and undoes afterwards.
#include <algorithm>
#include <limits>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/feature/qzmm/hole/Processing_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/measured/MF_Contour.h"
#include "kyl/data/feature/measured/MF_ExtendedSurfacePoint.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"

namespace kyl::Data::Feature::QZMM {

namespace {

// Being noreturn, it lets callers use a pointer right after the check that calls it.
[[noreturn]] void ThrowMissing(const char* message) {
    throw E_QZMM_Exception(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER, message);
}

template <class T>
bool Holds(const GGroup& group) {
    return std::any_of(group.Members.begin(), group.Members.end(),
                       [](const GComp* member) { return dynamic_cast<const T*>(member) != nullptr; });
}

// The mean of the distances, not the distance of the mean point: points 3 and 5 away give 4. An
// empty border gives 0.0 / 0.0, which is NaN and loses each comparison with the least distance so
// far.
double MeanDistance(const PointCloud& border, const GPointDouble& center) {
    double sum = 0.0;
    for (const GPointDouble& p : border) sum += (p - center).Length();
    return sum / double(border.GetPointCount());
}

// Of a solid, or where the hole is missing, the nearest border is that of something else, such as the whole sheet.
bool MayBeOutlineOf(const GFeature& nominal, double margin, const PointCloud& border) {
    const GBBox box = border.ComputeBoundingBox();
    // The nominal center must lie within the sphere around the box. A flat box of 6 by 8 has a
    // diagonal of 10, so a center 5 away passes and one 6 away doesn't.
    if ((box.GetCenter() - nominal.Center).Length() > box.GetDiagonalLength() / 2.0) return false;
    GCloud beyond;
    // A single point outside the enlarged nominal is enough to reject the border, so just the
    // outside part is collected.
    SplitByShape(border.Convert(), *Enlarged(nominal, margin), {.Outside = &beyond});
    return beyond.GetNumber() == 0;
}

}  // namespace

// Makes the feature and the parameters agree on a code. Parameters without one take the feature's,
// and a feature without one takes theirs. If both have one, the parameters win for this run and
// the feature keeps its own. True means that the parameters named another code than the feature
// had on entry, which includes a feature that had none.
bool ProcessingSpecificities::ChangeProcessingTypeIfNecessary(unsigned& code, InputParameter& params) {
    const ProcessingName own{code}, asked = params.GetProcessingName();
    if (own == QZ_PROCESSING_NONE) code = asked;
    if (asked != QZ_PROCESSING_NONE) return asked != own;
    params.SetProcessingName(own);
    return false;
}

// The order counts: the noise flag must be settled before the mesh is searched for additional
// data. Additional data from the caller are kept, and the mesh is then not searched.
void ProcessingSpecificities::CommonPreProcessing(MFeature& feature, InputParameter& params) {
    if (!params.AreMandatoryParametersAvailable()) ThrowMissing("missing parameter");
    SetNoisyDataIfNeeded(feature, params);
    AddNominalPlaneFromSettingsIfAny(feature, params);
    // Still needed after SetNoisyDataIfNeeded, which doesn't look at the data when the caller has
    // given the flag.
    if (!feature.MeasuredOnTable) ThrowMissing("missing data to work on (point cloud or mesh)");
    if (params.GetAdditionalData().IsEmpty()) SetAdditionalDataFromInputMesh(feature, params);

    CheckAndDumpInputDataAccordingToProcessingType(feature, params);
    DumpGGroup(params, *feature.MeasuredOnTable, "MeasuredOnData");
    if (const PointCloud additional = params.GetAdditionalData(); !additional.IsEmpty())
        DumpOf(params).Cloud("AdditionalData", additional);
}

void ProcessingSpecificities::SetNoisyDataIfNeeded(const MFeature& feature, InputParameter& params) {
    constexpr auto isNoisy = QZ_COMPUTATION_STRATEGY__NOISY_DATA;
    const bool isGiven = params.IsParameterDefined(isNoisy);
    if (!isGiven) {
        const GGroup* const data = feature.MeasuredOnTable.get();
        if (!data || data->Members.size() == 0) ThrowMissing("missing input data (no cloud and no mesh)");
        // One cloud makes the whole group noisy, even beside a mesh. Accurate means at least one
        // mesh and no cloud; a group with neither counts as noisy.
        params.SetValue(isNoisy, Holds<GCloud>(*data) || !Holds<GPolyhedron>(*data));
    }
    LogDetail(
        params,
        isGiven ? "input data are flagged through input param as being: {}" : "input data are considered as being: {}",
        params.GetBooleanValue(isNoisy) ? "noisy" : "accurate");
}

void ProcessingSpecificities::AddNominalPlaneFromSettingsIfAny(const MFeature& feature, InputParameter& params) {
    if (!feature.IsSettingExist(SettingKey::NominalPlaneNormal)) return;
    const GVector3 normal = feature.GetVectorSetting(SettingKey::NominalPlaneNormal);
    params.SetValue(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL, normal);
    LogStep(params, "define nominal plane normal as: {}, {}, {}", normal.x, normal.y, normal.z);
}

void ProcessingSpecificities::SetAdditionalDataFromInputMesh(const MFeature& feature, InputParameter& params) {
    if (params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA)) return;
    const GGroup* const data = feature.MeasuredOnTable.get();
    // With several members, or one that isn't a mesh, there is no additional data from here, and
    // that is no error.
    auto* const polyhedron =
        data && data->Members.size() == 1 ? dynamic_cast<GPolyhedron*>(*data->Members.begin()) : nullptr;
    if (!polyhedron) return;

    LogDetail(
        params,
        "input mesh is accurate: extract internal contour and use it as additional data for further computations");
    const Mesh mesh(polyhedron, Conversion::DontTakeOwnership{});
    const auto borders = Algo::Extraction::ExtractMeshAllFreeContour::Compute({.Mesh = mesh});

    // The mesh is yet to be aligned, and the additional data won't move with it.
    constexpr auto alignment = QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT;
    const GVector3 offset = params.IsParameterDefined(alignment) ? params.GetVectorValue(alignment) : GVector3();
    const GFeature* const nominal = feature.GetElm(MF_NOMINAL);
    // Compares codes by their numeric order, so a code inserted between these two gets the outline
    // test as well. For others, the nearest border is taken untested.
    const bool isOutline =
        nominal && params.GetProcessingName() >= QZ_PROCESSING_CAnm && params.GetProcessingName() <= QZ_PROCESSING_IIm;
    PointCloud nearest;
    double least = std::numeric_limits<double>::max();
    for (const Multiline& contour : borders.Output.Contours) {
        PointCloud border;
        for (const GPointDouble& p : contour) border.AddPoint(p + offset);
        if (isOutline && !MayBeOutlineOf(*nominal, params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__R2), border))
            continue;
        const double distance = MeanDistance(border, feature.GetCenter(MF_NOMINAL));
        // Strictly less, so the first of two equally near borders stays. If none qualifies, the
        // additional data remain empty.
        if (distance < least) least = distance, nearest = border;
    }
    if (!nearest.IsEmpty()) params.SetAdditionalData(nearest);
}

void ProcessingSpecificities::AlignInputDataIfNecessary(MFeature& feature, const InputParameter& params) {
    if (params.IsParameterMissing(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT)) return;
    LogStep(params, "align input data");
    if (feature.MeasuredOnTable)
        *feature.MeasuredOnTable += params.GetVectorValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT);
}

void ProcessingSpecificities::UndoAlignInputDataIfNecessary(MFeature& feature, const InputParameter& params) {
    if (params.IsParameterMissing(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT)) return;
    LogStep(params, "revert alignment");
    // With an offset of 5 along z, a center measured at z = 12 goes back to 7.
    const GVector3 back = -params.GetVectorValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT);
    MoveResults(feature, back);
    if (feature.MeasuredOnTable) *feature.MeasuredOnTable += back;
}

// Called with the offset before a run and with its opposite afterwards, so results that the run
// didn't replace end where they were. Extended surface points move their own output and stop
// there; a contour moves its own output and then the actual feature too.
void ProcessingSpecificities::MoveResults(MFeature& feature, const GVector3& translation) {
    if (auto* const points = dynamic_cast<MF_ExtendedSurfacePoint*>(&feature))
        return points->UndoAlignOnOutputData(translation);
    if (auto* const joint = dynamic_cast<MF_Contour*>(&feature)) joint->UndoAlignOnOutputData(translation);
    if (feature.ActualFeature) *feature.ActualFeature += translation;
}

PointCloud ProcessingSpecificities::GetInputDataAsCloud(const InputParameter& params, OutputInformation& output,
                                                        const GGroup* group) {
    const double step = params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA)
                            ? 0.0
                            : params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE);
    PointCloud points;
    if (group) {
        for (GComp* const member : group->Members) {
            if (auto* const cloud = dynamic_cast<GCloud*>(member))
                points.AddCloud(PointCloud(cloud, Conversion::DontTakeOwnership{}));
            else if (auto* const mesh = dynamic_cast<GPolyhedron*>(member))
                AddSamples(*mesh, step, points.Convert(), {.Options = Surface::GPolyhedron::SampleWithNormals});
        }
    }
    // Also reached with a null group. Should ManageException return, the caller gets the empty
    // cloud.
    if (points.IsEmpty()) {
        ManageException(params, output, QZ_EXIT_CODE__POINT_CLOUD_EXTRACTION,
                        "no point cloud found (either not as input or after mesh extraction)");
    }
    return points;
}

// Takes the vertices alone, without samples between them or normals: a large flat triangle gives
// just its three corners. GetInputDataAsCloud samples the surface instead.
PointCloud ProcessingSpecificities::ConvertMeshToCloud(const Mesh& mesh) {
    PointCloud points;
    for (const MeshVertex* const vertex : mesh.Convert().Vertices) points.AddPoint(vertex->Position);
    return points;
}

}  // namespace kyl::Data::Feature::QZMM
