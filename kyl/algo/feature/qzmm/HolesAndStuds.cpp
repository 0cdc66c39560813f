// The automotive processing of holes and studs. Their codes differ only in the flags of the table below; all but one
// run the same steps.
#include <algorithm>

#include "kyl/algo/feature/qzmm/hole/Processing.h"
#include "kyl/data/feature/measured/MF_Circle.h"
#include "kyl/data/feature/measured/MF_Cone.h"
#include "kyl/data/feature/measured/MF_Cylinder.h"
#include "kyl/data/feature/measured/MF_RegularPolygon.h"
#include "kyl/data/feature/measured/MF_RoundSlot.h"
#include "kyl/data/feature/measured/MF_Sphere.h"
#include "kyl/data/feature/measured/MF_SquareSlot.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"

namespace kyl::Data::Feature {

using namespace QZMM;

namespace {

// The values are bits to be joined with |, so a new flag needs the next free power of two. Hole |
// Twisted | OnNominalPlane is 1 + 4 + 8 = 13.
enum Flag : unsigned {
    Hole = 1,            // unless the parameters say otherwise; without it a stud
    AlwaysStud = 2,      // whatever they say
    Twisted = 4,         // its axis may be askew to the sheet
    OnNominalPlane = 8,  // its position ends there
    PlaneOnTop = 16,     // the reference is the top of the stud, not the sheet
    WallBelowTop = 32,   // the heights of the wall count from the top, which is found first; no normal filter
};

// The type and either of the two codes select a row. Both codes share its flags; which one was
// asked for decides nothing but SetMeasurable.
struct Recipe {
    GFeatureType Type;
    ProcessingName OnWall;
    ProcessingName WithoutWall;
    unsigned Flags;
};

using enum GFeatureType;
// Searched from the top, and the first match wins, so a code listed twice for one type would never
// reach its second row. QZ_PROCESSING_NONE in the third column marks a row with a single code.
constexpr Recipe Recipes[] = {
    {Circle, QZ_PROCESSING_CAm, QZ_PROCESSING_CAnm, Hole},
    {Circle, QZ_PROCESSING_CBm, QZ_PROCESSING_CBnm, Hole | Twisted},
    {Circle, QZ_PROCESSING_CDm, QZ_PROCESSING_CDnm, Hole | Twisted | OnNominalPlane},
    {Circle, QZ_PROCESSING_HAm, QZ_PROCESSING_HAnm, 0},
    {Circle, QZ_PROCESSING_HBm, QZ_PROCESSING_HBnm, Twisted},
    {Circle, QZ_PROCESSING_HDm, QZ_PROCESSING_HDnm, Twisted | OnNominalPlane},
    {RoundSlot, QZ_PROCESSING_DGm, QZ_PROCESSING_DGnm, Hole},
    {RoundSlot, QZ_PROCESSING_DHm, QZ_PROCESSING_DHnm, Hole | Twisted},
    {RoundSlot, QZ_PROCESSING_DIm, QZ_PROCESSING_DInm, Hole | Twisted | OnNominalPlane},
    {RoundSlot, QZ_PROCESSING_IGm, QZ_PROCESSING_IGnm, 0},
    {RoundSlot, QZ_PROCESSING_IHm, QZ_PROCESSING_IHnm, Twisted},
    {RoundSlot, QZ_PROCESSING_IIm, QZ_PROCESSING_IInm, Twisted | OnNominalPlane},
    {SquareSlot, QZ_PROCESSING_EGm, QZ_PROCESSING_EGnm, Hole},
    {SquareSlot, QZ_PROCESSING_EHm, QZ_PROCESSING_EHnm, Hole | Twisted},
    {SquareSlot, QZ_PROCESSING_EIm, QZ_PROCESSING_EInm, Hole | Twisted | OnNominalPlane},
    {RegularPolygon, QZ_PROCESSING_GAm, QZ_PROCESSING_GAnm, Hole},
    {RegularPolygon, QZ_PROCESSING_GBm, QZ_PROCESSING_GBnm, Hole | Twisted},
    {RegularPolygon, QZ_PROCESSING_GDm, QZ_PROCESSING_GDnm, Hole | Twisted | OnNominalPlane},
    {Cone, QZ_PROCESSING_LA, QZ_PROCESSING_NONE, AlwaysStud},
    {Cone, QZ_PROCESSING_LF, QZ_PROCESSING_NONE, AlwaysStud | PlaneOnTop},
    {Sphere, QZ_PROCESSING_LC, QZ_PROCESSING_NONE, AlwaysStud},
    {Cylinder, QZ_PROCESSING_LB, QZ_PROCESSING_NONE, 0},
    {Cylinder, QZ_PROCESSING_LD, QZ_PROCESSING_NONE, 0},
    {Cylinder, QZ_PROCESSING_LE, QZ_PROCESSING_NONE, Hole},
    {Cylinder, QZ_PROCESSING_LG, QZ_PROCESSING_NONE, PlaneOnTop},
    {Cylinder, QZ_PROCESSING_LH, QZ_PROCESSING_NONE, WallBelowTop},
    {Cylinder, QZ_PROCESSING_LEH, QZ_PROCESSING_NONE, Hole | OnNominalPlane},
};

// The common start of both extractions. The steps share the state of the pass, so their order
// matters: the two bands come before their points, and the points before the density check and the
// plane. The caller gets its own object back, not a copy.
Processing& FindReferencePlane(Processing& pass) {
    return pass.ExtractInputPointCloud()
        .ComputeSmallerRingBandFeature()
        .ComputeBiggerRingBandFeature()
        .ExtractRingBandPoints()
        .CheckRingBandDensity()
        .ComputeRingBandPlaneAndFilterInsidePoints()
        .EstimateFeatureNormal();
}

// True means doubtful, not successful: RunExtractionWithRetry takes the warning as its reason for
// a second extraction.
bool FitAndHandOver(Processing& pass) {
    return pass.ComputeBestFeature().IntersectWithRingBand().SetComputedFeature().HasWarning();
}

bool RunExtractionBelowTop(const InputParameter& params, OutputInformation& output, const ProcessParameters& options) {
    Processing pass(params, output, options);
    return FitAndHandOver(FindReferencePlane(pass).ExtractFeatureContourPointsWithTopPlane());
}

int RunRecipe(MFeature& feature, GFeatureType type, ProcessingName code, InputParameter& params,
              OutputInformation& output) {
    constexpr auto isInner = QZ_COMPUTATION_STRATEGY__IS_INNER_FEATURE;
    constexpr auto isUnfiltered = QZ_COMPUTATION_STRATEGY__DO_NOT_FILTER_CLOUD;

    // A circle with QZ_PROCESSING_CBnm matches the second row by its WithoutWall code: its flags
    // are Hole | Twisted, and SetMeasurable gets false.
    const Recipe* const recipe = std::ranges::find_if(
        Recipes, [&](const Recipe& r) { return r.Type == type && (r.OnWall == code || r.WithoutWall == code); });
    // QZ_PROCESSING_NONE needs a test of its own, because the search can find it: for a cone it
    // matches the WithoutWall column of the QZ_PROCESSING_LA row. The recipe is dereferenced from
    // here on, so ThrowUnsupported must not return.
    if (recipe == std::end(Recipes) || code == QZ_PROCESSING_NONE) ThrowUnsupported(code);
    const auto has = [&](Flag flag) { return (recipe->Flags & flag) != 0; };

    // The table gives a default here, and a value already in the parameters wins: QZ_PROCESSING_LE
    // can be measured as a stud. AlwaysStud comes second because it has to replace such a value.
    params.SetValueIfMissing(isInner, has(Hole));
    if (has(AlwaysStud)) params.SetValue(isInner, false);
    // Replaces even a value the caller gave. It must be set before the options are built, since
    // SetUsingNormalFiltering reads it back.
    if (has(WallBelowTop)) params.SetValue(isUnfiltered, true);
    ProcessParameters options(&feature);
    options.SetMeasurable(code == recipe->OnWall)
        .SetInner(params.GetBooleanValue(isInner))
        .SetUsingNormalFiltering(!params.GetBooleanValue(isUnfiltered))
        .SetTwisted(has(Twisted))
        .SetProjectOnTDP(has(OnNominalPlane));
    if (has(PlaneOnTop)) options.DisableBestPlaneOnRingBand();
    // A doubtful first result may lead to a second extraction, which uses the first result as its
    // nominal. Both use the function chosen here, so the two candidates must keep the same
    // signature. The returned doubt is dropped; what the caller learns is in the output.
    MFeature::RunExtractionWithRetry(
        params, output, has(WallBelowTop) ? RunExtractionBelowTop : MFeature::RunStandardExtraction, options);
    // Says nothing about success: the exit code of a run comes from the output or from an
    // exception.
    return 0;
}

int RunRecipe(MFeature& feature, GFeatureType type, InputParameter& params, OutputInformation& output) {
    return RunRecipe(feature, type, params.GetProcessingName(), params, output);
}

}  // namespace

bool MFeature::RunStandardExtraction(const InputParameter& params, OutputInformation& output,
                                     const ProcessParameters& options) {
    Processing pass(params, output, options);
    try {
        FindReferencePlane(pass).CheckAndFilterAdditionalData().ExtractFeatureContourPoints();
        return FitAndHandOver(pass.EnsureFeatureContourPoints());
    } catch (...) {
        pass.FillOutputInformation(nullptr);  // the clouds so far show what went wrong
        // Rethrown as it came, so that RunAutomotiveProcessing can still tell an E_QZMM_Exception,
        // with its own exit code, from an unknown error.
        throw;
    }
}

int MF_Circle::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    return RunRecipe(*this, Circle, params, output);
}
int MF_RoundSlot::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    return RunRecipe(*this, RoundSlot, params, output);
}
int MF_SquareSlot::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    return RunRecipe(*this, SquareSlot, params, output);
}
int MF_RegularPolygon::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    return RunRecipe(*this, RegularPolygon, params, output);
}
int MF_Sphere::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    return RunRecipe(*this, Sphere, params, output);
}
int MF_Cylinder::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    return RunRecipe(*this, Cylinder, params, output);
}
// Ignores the code in the parameters, unlike LauchQMProcessing, and so runs the one recipe that
// has WallBelowTop.
int MF_Cylinder::Compute_LH(InputParameter& params, OutputInformation& output) {
    return RunRecipe(*this, Cylinder, QZ_PROCESSING_LH, params, output);
}
int MF_Cone::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    return RunRecipe(*this, Cone, params, output);
}

void MF_SquareSlot::ExtractCloud_EG(const InputParameter& params, OutputInformation& output) {
    PointCloud points;
    if (!MeasuredOnTable || MeasuredOnTable->insertPointInCloud(points, false) != 0)
        throw E_QZMM_Exception(QZ_EXIT_CODE__POINT_CLOUD_EXTRACTION, "error during global point cloud creation");
    if (!params.GetBooleanValue(QZ_CLOUD_EXTRACTION_STRATEGY__USE_COMPLETE_CLOUD))
        throw E_QZMM_Exception(QZ_EXIT_CODE__POINT_CLOUD_EXTRACTION, "error during local point cloud creation");
    MeasuredCloud = points;
    LogStep(params, "number of points in the sub point cloud: {}", points.GetPointCount());
    // Tested before the minimum size, so that an empty cloud gets its own exit code and throws
    // directly, whatever minimum is set. A cloud that is merely too small goes through
    // ManageException instead.
    if (points.IsEmpty()) {
        throw E_QZMM_Exception(QZ_EXIT_CODE__NO_POINTS_TO_PROCESS,
                               "point cloud does not contain any points from the cloud");
    }
    // std::cmp_less compares the true values even when one side is signed and the other is not.
    // With a plain <, a minimum of -1 could turn into a huge unsigned number and make each cloud
    // too small. A count equal to the minimum is enough.
    if (std::cmp_less(points.GetPointCount(), params.GetIntValue(QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE))) {
        ProcessingSpecificities::ManageException(params, output, QZ_EXIT_CODE__NOT_ENOUGH_POINTS_TO_PROCESS,
                                                 "point cloud does not contain enough points from the cloud");
    }
    DumpProcessedInput(params, "PointCloudUsedByTheProcessing", points);
}

}  // namespace kyl::Data::Feature
