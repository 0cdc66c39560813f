// The steps of a pass, but for the ring band and the fits.
#include <algorithm>
#include <cmath>
#include <utility>

#include "kyl/algo/approximation/PolynomialFit.h"
#include "kyl/algo/experimental/BoundaryCloudFeatureFilter.h"
#include "kyl/algo/feature/qzmm/DataAround_internal.h"
#include "kyl/algo/feature/qzmm/hole/Processing_internal.h"
#include "kyl/algo/feature/qzmm/NormalFilter_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/measured/MFeature.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;

namespace {

// The shortest turn that takes one direction to the other. The arc tangent stays sound where they are all but equal.
Matrix3x3 Turn(const GVector3& from, const GVector3& to) {
    // The cross product's length and the dot product both carry the lengths of the two directions,
    // so their quotient is the tangent of the angle whatever those are. A nominal plane normal of
    // length 3 turns no differently from one of length 1.
    const GVector3 axis = Cross(from, to);
    Matrix3x3 turn;
    // Parallel directions give no axis to normalize, so the matrix stays as constructed. That also
    // holds for exactly opposite ones, which don't get a half turn. A caller that may meet these
    // has to flip one of the two first, as EstimateFeatureNormal does with the nominal plane
    // normal.
    if (axis.Length() > Math::Utility::ZERO_DBLE)
        turn.InitRot(axis.Normalized(), std::atan2(axis.Length(), Dot(from, to)), 0);
    return turn;
}

// A cone stays on its surface.
void SetLength(GFeature& feature, double length) {
    // Only a cylinder or a cone has a length to set. Any other type ends in the critical error
    // below, so the callers must not come here with a flat shape or a sphere.
    if (auto* const cylinder = dynamic_cast<FCylinder*>(&feature)) {
        cylinder->Length = length;
    } else if (auto* const cone = dynamic_cast<FCone*>(&feature)) {
        // Must be taken before the length is overwritten, as it is the slope of the old sizes.
        // Radii of 5 and 4.76 over a length of 1.2 give a slope of 0.2; at a length of 3, the top
        // radius on the same surface is 4.4.
        const double angle = std::atan2(cone->BaseRadius - cone->TopRadius, cone->Length);
        cone->Length = length;
        cone->SetAngle(angle, UpdateConeAccordingToAngle::KeepBaseRadius);
    } else {
        ThrowUnknownType();
    }
}

// From the axis: as far as the shapes around the feature, and as much again, for the normals at their rims.
double ReachAround(const GFeature& nominal, const InputParameter& params) {
    GPointDouble low, high;
    nominal.GetBoundingBox(low, high);
    // Starting from zero, a radius that is negative or not given can't make the reach smaller than
    // the shape itself.
    double margin = 0.0;
    for (const InputParameterId id : {QZ_COMPUTATION_STRATEGY__R2, QZ_COMPUTATION_STRATEGY__R4})
        if (params.IsParameterDefined(id)) margin = std::max(margin, params.GetDoubleValue(id));
    // For a circle of radius 5.2 square to the z axis, the box has a diagonal of 14.7. With R2 = 3
    // and no R4 the reach is 2 * (7.35 + 3), or about 20.7.
    return 2.0 * ((high - low).Length() / 2.0 + margin);
}

// All when there is none. The normals of a whole part would take far longer than the measurement.
PointCloud PointsWithin(double reach, const GFeature& nominal, const InputParameter& params, const PointCloud& cloud) {
    PointCloud near;
    Steps::ExtractSubCloudInShape(params, cloud, FCircle(nominal.Center, nominal.Normal, reach), &near, nullptr);
    return near.IsEmpty() ? cloud : near;
}

// Between two planes would then also lie parts of the sheet itself.
bool IsCurved(const PointCloud& sheet, const FPlane& plane) {
    constexpr double ClearlyBetter = 2.0;  // the plane's deviation over that of a cubic surface
    constexpr double Rounding = 1e-6;      // of the sheet's size
    // The surface is fitted as a height over the coordinates within the given plane, so that both
    // deviations below are taken from the same points.
    const auto fit =
        Algo::Approximation::PolynomialFit<PointCloud>::Compute<3, 1>({Algo::Approximation::UVPlane(plane), sheet});
    // Without a surface to compare with, the sheet counts as flat, and the wall is then taken
    // between two planes.
    if (!fit.Output.Surface) return false;
    double fromPlane = 0.0, fromSurface = 0.0;  // sums of squares
    for (const GPointDouble& p : sheet) {
        const double height = Dot(p - plane.Center, plane.Normal);
        const double distance = fit.Output.Surface->GetSignedDistanceToSurface(p);
        fromPlane += height * height, fromSurface += distance * distance;
    }
    const double rms = std::sqrt(fromPlane / double(sheet.GetPointCount()));
    // The first condition is for a perfectly flat sheet, where both sums are mere rounding and
    // their ratio means nothing. The factor is squared because the sums are of squares: deviations
    // of 0.05 from the plane and 0.02 from the surface count as curved (0.0025 > 4 * 0.0004), but
    // 0.05 and 0.03 don't.
    return rms > Rounding * sheet.Convert().GetMaxDimension() &&
           fromPlane > ClearlyBetter * ClearlyBetter * fromSurface;
}

}  // namespace

std::optional<GPointDouble> Meet(const GPointDouble& point, const GVector3& direction, const GFeature& plane) {
    GPointDouble met;
    // Every code but zero is taken for "no meeting point", and the callers have to test for that
    // before they use the result.
    if (Math::Projection::ProjPtPlane(met, plane.Center, plane.Normal, point, direction) != 0) return {};
    return met;
}

Processing::Processing(const InputParameter& parameters, OutputInformation& output, const ProcessParameters& options)
    : Parameters(parameters),
      Output(output),
      Options(options),
      NominalFeature(options.MeasuredFeature->GetElm(MF_NOMINAL)) {
    LogStep(Parameters, "start feature extraction process: {}",
            Steps::GetProcessingName(Parameters.GetProcessingName()));
    LogStep(Parameters, "-> is inner? {}", Options.IsInner);
    LogStep(Parameters, "-> is twisted? {}", Options.IsTwisted);
    LogStep(Parameters, "-> is using normal filtering if possible? {}", Options.UseNormalFilteringIfPossible);
    LogStep(Parameters, "-> is a measurable feature? {}", Options.IsMeasurable);
    LogStep(Parameters, "-> is computing best plane on ring band? {}", Options.ComputeBestPlaneOnRingBand);
    // Has to precede the dumps below, which are the first to dereference the nominal feature. The
    // pass isn't counted yet when this throws.
    if (!NominalFeature) throw E_QZMM_Exception(QZ_EXIT_CODE__CRITICAL_ERROR, "no nominal feature defined");

    const auto begin = [&](const char* message, const char* step) {
        LogStep(Parameters, message);
        Output.SetCurrentItermediateStep(step);
    };
    // The output outlives the pass, so the count tells a second pass, which starts from an
    // estimated feature, from the first one. The name of the step changes with it.
    if (++Output.ExtractionCount == 1)
        begin("compute best feature using nominal feature data", "01_Best_fit_using_nominal_feature");
    else if (Output.ExtractionCount == 2)
        begin("compute best feature using estimated feature data", "02_Best_fit_using_estimated_feature");
    else
        begin("compute best fit", "xx_Best_fit_misc");
    DumpPoint(Parameters, "initialCenter", NominalFeature->Center, NominalFeature->Normal);
    DumpOf(Parameters).Feature("initialFeature", *NominalFeature);

    if (Options.IsTwisted && Parameters.IsParameterDefined(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL)) {
        const GVector3 normal = Parameters.GetVectorValue(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL);
        // A zero vector counts as not given, since no direction could be turned to or from it.
        // EstimateFeatureNormal then takes its branch with the warning.
        if (normal.nequals({})) NominalPlaneNormal = normal;
    }
}

Processing& Processing::ExtractInputPointCloud() {
    // The table may hold no data at all, which is an error here and not an empty cloud.
    const GGroup* const data = Options.MeasuredFeature->MeasuredOnTable.get();
    if (!data) throw E_QZMM_Exception(QZ_EXIT_CODE__CRITICAL_ERROR, "no input data to work on");
    LogStep(Parameters, "extract point cloud to use");
    const double reach = ReachAround(*NominalFeature, Parameters);
    // The group is handed on by its address, so this object has to live until the input cloud has
    // been made from it.
    const DataAround near(data, NominalFeature->Center, NominalFeature->Normal, reach);
    InputCloud = Steps::GetInputDataAsCloud(Parameters, Output, &near.Group());
    DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(
        Log::Verbosity::Progress, "number of point in the cloud: {}", InputCloud.GetPointCount());
    DumpProcessedInput(Parameters, "PointCloudUsedByTheProcessing", InputCloud);

    const bool hasDirections = InputCloud.IsScanningDirectionDefinedOnAllPoints(), hasNormals = HasNormals(InputCloud);
    LogDetail(Parameters, "input point cloud: nb points: {}, scandir: {}, normal: {}", InputCloud.GetPointCount(),
              hasDirections, hasNormals);
    // Normals that came with the data are kept. Where even one point lacks its scanning direction
    // none are estimated, and the later steps have to do without them.
    if (hasDirections && !hasNormals && Options.UseNormalFilteringIfPossible) {
        LogStep(Parameters, "compute point normal in input cloud using the scanning direction");
        // This cuts down the member itself, so that all later steps see the smaller cloud. They
        // lose nothing by it, because the reach already includes R2 and R4, by which they select.
        InputCloud = PointsWithin(reach, *NominalFeature, Parameters, InputCloud);
        EstimateNormals(InputCloud, {});
    }
    DumpOf(Parameters).Cloud("InputCloudWithEstimatedNormals", InputCloud);
    return *this;
}

Processing& Processing::EstimateFeatureNormal() {
    GVector3 normal = NominalFeature->Normal, xDir = NominalFeature->XDir;
    if (!Options.IsTwisted) {
        LogStep(Parameters, "estimated normal feature: use best plane one");
        // Must come before the normal is replaced, as the turn starts from the nominal one. The x
        // axis takes part in it and so stays square to the normal.
        xDir = Turn(normal, RingBandPlane.Normal) * xDir;
        normal = RingBandPlane.Normal;
    } else if (NominalPlaneNormal) {
        // The plane that was found faces the way of the nominal feature, whichever way the nominal plane does.
        const Matrix3x3 twist =
            Turn(Dot(*NominalPlaneNormal, normal) < 0.0 ? -*NominalPlaneNormal : *NominalPlaneNormal, normal);
        // The twist takes the nominal plane to the nominal feature, and is applied here to the
        // plane that was found. If the feature leans by 0.25 against its nominal plane, it is
        // expected to lean by 0.25 against the real sheet too, however that lies. The product is
        // normalized again because of rounding.
        normal = (twist * RingBandPlane.Normal).Normalized();
        xDir = twist * xDir;
        LogStep(Parameters, "estimated normal feature: ({}, {}, {})", normal.x, normal.y, normal.z);
    } else {
        // The normal and the x axis keep the nominal values they were given at the start, and the
        // plane that was found doesn't enter into them.
        LogWarning(Parameters,
                   "feature is using a twisted normal but no nominal plane normal had been given: impose the best "
                   "plane normal as being nominal");
        LogStep(Parameters, "estimated normal feature: use nominal one");
    }
    // Copying the whole plane keeps its centre on the sheet; only the directions are replaced.
    EstimatedFeaturePlane = RingBandPlane;
    // A result other than zero is taken as a refusal of the pair of axes. The normal alone is set
    // then, since the later steps can't do without it.
    if (EstimatedFeaturePlane.SetNormals(normal, xDir) != 0) EstimatedFeaturePlane.SetNormalDir(normal);
    return *this;
}

// ---- Additional data

Processing& Processing::CheckAndFilterAdditionalData() {
    const bool isNoisy = Parameters.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA);
    const bool filters = Parameters.GetBooleanValue(QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA);
    const PointCloud accurate = Parameters.GetAdditionalData();
    // Noisy data without the filter skip the check as well, so points outside of the bigger shape
    // go unreported there. Accurate data are checked in any case, and filtered only on request.
    if (accurate.IsEmpty() || (isNoisy && !filters)) return *this;

    GCloud outside;
    // Needs the bigger shape of the ring band, so ComputeBiggerRingBandFeature has to run before.
    SplitByShape(accurate.Convert(), *BiggerRingBandFeature, {.Outside = &outside});
    if (outside.GetNumber() > 0) {
        LogStep(Parameters, "some accurate points{}/{} are outside the biggest shape.", outside.GetNumber(),
                accurate.GetPointCount());
        // Otherwise points outside are merely logged. The check sees the data as they were given,
        // before the filter could remove such points.
        if (IntOr(Parameters, DiagnosticsParameter, 0) == StrictAdditionalData) {
            Steps::ManageException(Parameters, Output, QZ_EXIT_CODE__BAD_INPUT_DATA,
                                   "bad input data: some accurate points are outside of the biggest shape");
        }
    }
    if (filters) FilterAdditionalData();
    return *this;
}

void Processing::FilterAdditionalData() {
    using Filter = Algo::Experimental::Filter::BoundaryCloudFeatureFilter;
    const PointCloud accurate = Parameters.GetAdditionalData();
    // The mean distance comes from the ring band, which therefore has to be extracted by now. It
    // gives the filter the scale of the scan, not that of the additional points.
    const auto [filtered, code] = Filter::Compute(
        {.Feature = NominalFeature,
         .Cloud = &accurate,
         .MeanPointDistance = Algo::CloudToolbox::ComputeMeanDistance(RingBandPoints),
         .WorstPointsRatio =
             Parameters.GetDoubleValue(QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA_PC_WORST_POINTS_TO_SUPPRESS),
         .Tolerance = Parameters.GetDoubleValue(QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA_TOLERANCE),
         .OutputFarPoints = true,
         .OutputNoisyPoints = true});
    // Leaves the filtered data unset, so that ProjectAdditionalDataOnBestPlane falls back on the
    // unfiltered ones. A failed filter thus doesn't end the pass.
    if (code != Filter::ExitCode::Success) return LogStep(Parameters, "Could not filter the additional data");
    FilteredAdditionalData = filtered.Cloud;
    DumpOf(Parameters).Cloud("FilteredAdditionalData", filtered.Cloud);
    DumpOf(Parameters).Cloud("AdditionalDataFarFromTheFeature", filtered.FarPoints.value_or(PointCloud()));
    DumpOf(Parameters).Cloud("NoisyPoints", filtered.NoisyPoints.value_or(PointCloud()));
}

PointCloud Processing::ProjectAdditionalDataOnBestPlane() {
    LogStep(Parameters, "use additional data projected on the computed best plane");
    // Drops a warning from the steps before. SetComputedFeature may still raise it, when the
    // centre has moved too far.
    Warning = false;
    const PointCloud accurate = FilteredAdditionalData.value_or(Parameters.GetAdditionalData());
    PointCloud projected;
    // The plane passes through the centre of the ring band's, but has the normal expected of the
    // feature. For a twisted feature that isn't the plane of the sheet.
    accurate.Convert().ProjectOnPlane(RingBandPlane.Center, EstimatedFeaturePlane.Normal, projected.Convert(), nullptr);
    LogDetail(Parameters, "points projected on the best plane: {} points", projected.GetPointCount());
    DumpOf(Parameters).Cloud("ProjectedPoints_additional_data", projected);
    // Reached when the filter has left nothing, as its result is used even if it is empty.
    if (projected.IsEmpty()) throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS, "no projected points");
    return projected;
}

// ---- Contour points

PointCloud Processing::GetMeasurableContourPoints(const PointCloud& cloud, const GFeature& feature,
                                                  const GVector3& normal, const FPlane& plane, bool betweenPlanes,
                                                  InputParameterId firstLevel, InputParameterId secondLevel,
                                                  InputParameterId inversion) {
    if (!Parameters.GetAdditionalData().IsEmpty())
        LogWarning(Parameters, "additional data present but not used for measurable feature computation");
    return Steps::GetFeatureContourPointsOnMeasurableData(betweenPlanes, Parameters, Output, cloud, RingBandPoints,
                                                          feature, Options.IsInner, normal, plane, firstLevel,
                                                          secondLevel, inversion, Warning);
}

Processing& Processing::ExtractFeatureContourPoints() {
    // This copy is what FillOutputInformation hands over. The way by the top plane makes none, so
    // the inside points of its output stay empty.
    InsidePointsCopy = InsidePoints.Clone();
    const GVector3& normal = EstimatedFeaturePlane.Normal;
    if (Options.IsMeasurable) {
        // The curvature is tested only when the first condition doesn't decide already, and only
        // for a plane on the ring band; the top of a stud counts as flat. When this is true the
        // levels follow the sheet instead of lying between two planes.
        const bool followsSheet =
            Options.ProjectOnTDP || (Options.ComputeBestPlaneOnRingBand && IsCurved(RingBandPoints, RingBandPlane));
        ContourPoints = GetMeasurableContourPoints(
            InsidePoints, *BiggerRingBandFeature, normal, RingBandPlane, !followsSheet, QZ_COMPUTATION_STRATEGY__H1,
            QZ_COMPUTATION_STRATEGY__H2, QZ_COMPUTATION_STRATEGY_INVDIRECTION_OFFSET);
    } else if (!Parameters.GetAdditionalData().IsEmpty()) {
        // Additional data come before the innermost points of the scan, which are used only when
        // there are none.
        ContourPoints = ProjectAdditionalDataOnBestPlane();
    } else {
        // Works from the smaller shape of the ring band, and besides the contour also yields the
        // projected inside points for the output.
        ContourPoints = Steps::GetFeatureContourPointsOnUnMeasurableData(Parameters, Output, InsidePoints,
                                                                         EstimatedFeaturePlane, *SmallerRingBandFeature,
                                                                         normal, Warning, &ProjectedInsidePoints);
    }
    DumpOf(Parameters).Cloud("computed_feature_points", ContourPoints);
    return *this;
}

Processing& Processing::EnsureFeatureContourPoints() {
    if (ContourPoints.IsEmpty())
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS, "can't extract feature points (canceled)");
    return *this;
}

Processing& Processing::ExtractFeatureContourPointsWithTopPlane() {
    constexpr InputParameterId NoInversion = DiagnosticsParameter;  // any other id
    const GVector3& normal = EstimatedFeaturePlane.Normal;
    // The first of two uses of the wall extraction: here H1 and H2 count from the sheet and
    // enclose the top of the stud.
    const PointCloud aroundTop = GetMeasurableContourPoints(
        InsidePoints, *BiggerRingBandFeature, normal, RingBandPlane, true, QZ_COMPUTATION_STRATEGY__H1,
        QZ_COMPUTATION_STRATEGY__H2, QZ_COMPUTATION_STRATEGY_INVDIRECTION_OFFSET);
    const auto topShape = ComputeRingBandFeature(QZ_COMPUTATION_STRATEGY__R3, "top_plane_cylinder");
    LogStep(Parameters, ExtractingOnTop);
    const PointCloud top =
        Steps::ExtractSubCloudInShapeAndSurrounding(Parameters, aroundTop, *topShape, *topShape, true, nullptr);
    LogStep(Parameters, "check ring band point cloud density");
    Steps::CheckDensityWithKdTree(Parameters, Output, top, true);
    // The nominal normal gives the new plane its side. H3 and H4 are counted along it, so the
    // opposite side would place them above the stud.
    const std::unique_ptr<FPlane> topPlane(Steps::ComputeBestPlane(Parameters, Output, top, NominalFeature->Normal));

    const auto studShape = ComputeRingBandFeature(QZ_COMPUTATION_STRATEGY__R4, "large_selection_cylinder");
    LogDetail(Parameters, "extract points containing the feature to extract");
    PointCloud stud;
    // Taken from the whole input again and not from the inside points, because those were selected
    // by other radii than R4.
    Steps::ExtractSubCloudInShape(Parameters, InputCloud, *studShape, &stud, nullptr);
    // Counted from the top: for a stud 3 high, H3 = -2 and H4 = -0.5 take its wall between the
    // heights 1 and 2.5.
    ContourPoints = GetMeasurableContourPoints(stud, *studShape, normal, *topPlane, true, QZ_COMPUTATION_STRATEGY__H3,
                                               QZ_COMPUTATION_STRATEGY__H4, NoInversion);
    DumpOf(Parameters).Cloud("computed_feature_points", ContourPoints);
    return *this;
}

// ---- The result

Processing& Processing::IntersectWithRingBand() {
    GFeature& feature = *ComputedFeature;
    const auto dump = [&](const char* name, const GPointDouble& point) { DumpOf(Parameters).Cloud(name, {&point, 1}); };
    // The axis of the fitted shape is followed to the plane, so a centre that the fit left above
    // or below the sheet does no harm.
    const auto onPlane = Meet(feature.Center, feature.Normal, RingBandPlane);
    if (!onPlane) {
        LogStep(Parameters, "cannot find intersection between computed feature and ring band plane");
    } else if (!Options.ComputeBestPlaneOnRingBand) {  // the plane is the top of a stud
        DumpPoint(Parameters, "topFeature", *onPlane, feature.Normal);
        // The centre stays, and the length becomes its distance from the top: 3 when it lies 3
        // below. The lower bound keeps the length from becoming zero when the centre is on the
        // plane already.
        SetLength(feature, std::max((*onPlane - feature.Center).Length(), Math::Utility::s_AbsoluteAccuracySquare));
    } else {
        dump("intersectionPointWithRingBand", *onPlane);
        if (!Options.ProjectOnTDP) {
            // Moves the centre along the feature's own axis, so the shape stays on its contour
            // points.
            feature.Center = *onPlane;
        } else if (const auto onNominal = Meet(*onPlane, NominalFeature->Normal, *NominalFeature)) {
            dump("intersectionPointWithTDP", *onNominal);
            feature.Center = *onNominal;
        } else {
            LogStep(Parameters, "cannot find intersection between computed feature and ring TDP");
        }
    }
    DumpOf(Parameters).Feature("computed_feature", feature);
    return *this;
}

Processing& Processing::SetComputedFeature() {
    // Compares the final position, so it has to follow IntersectWithRingBand; before that, the
    // centre may still lie anywhere along its axis. The warning doesn't undo the result, which is
    // handed over all the same.
    if ((ComputedFeature->Center - NominalFeature->Center).Length() >
        Parameters.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MAX_DEVIATION_BETWEEN_NOMINAL_AND_COMPUTED_FEATURES))
        Warning = true;
    // Must come before the move below, after which there is no computed feature to take distances
    // from.
    FillOutputInformation(ComputedFeature.get());
    Options.MeasuredFeature->ActualFeature = std::move(ComputedFeature);
    return *this;
}

void Processing::FillOutputInformation(const GFeature* feature) {
    if (feature) {
        // Must come before the clouds are handed over, as that empties the contour points. Without
        // a feature they go out without distances.
        WriteInspectionDistances(*feature, ContourPoints,
                                 Parameters.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE));
    }
    // Each exchange leaves an empty cloud behind, so a second call would overwrite the output with
    // empty ones.
    Output.HoleOutputs = HoleData{.BestFitRms = BestFitRms,
                                  .BestFitMaxDeviation = BestFitMaxDeviation,
                                  .BestFitPoints = std::exchange(ContourPoints, {}),
                                  .InsidePoints = std::exchange(InsidePointsCopy, {}),
                                  .ProjectedInsidePoints = std::exchange(ProjectedInsidePoints, {}),
                                  .RingBandPoints = std::exchange(RingBandPoints, {})};
    // The output owns this copy. When nothing was filtered the null pointer also removes what an
    // earlier pass may have left there.
    Output.FilteredAdditionalData.reset(FilteredAdditionalData ? FilteredAdditionalData->Convert().GetCopy() : nullptr);
    FilteredAdditionalData.reset();
}

}  // namespace kyl::Data::Feature::QZMM
