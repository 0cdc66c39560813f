// A run of gap and flush. The nominal contour gets the sections that the caller gave, and the actual one those that are
// cut from the scan. All are turned to start on the top of their panel, and each contour then measures itself.
#include <algorithm>
#include <numbers>

#include "kyl/algo/feature/section/CaseRun_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/measured/MF_Contour.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Feature {

using namespace QZMM;
using Steps = ProcessingSpecificities;

namespace {

// In millimetres. The nominal contour is given this value in each run, the actual one only when
// its sections come from a mesh or the caller's deviation is not above zero.
constexpr double DefaultSmoothingDeviation = 0.005;  // mm

// One row for each processing code that this file can run. RunContourProcessing calls Compute
// through the member pointer, so a new code needs a row here and no new branch.
struct ContourCode {
    ProcessingName Code;
    std::string_view Name;
    int (FContour::*Compute)(OutputInformation&, const InputParameter*);
    // Also picks the wording of the log: Role::Title if set, Role::Name if not.
    bool LogsMasterPoint;
};
constexpr ContourCode ContourCodes[] = {
    {QZ_PROCESSING_MA, "MA", &FContour::Compute_MA, true},  {QZ_PROCESSING_MB, "MB", &FContour::Compute_MB, false},
    {QZ_PROCESSING_MC, "MC", &FContour::Compute_MC, false}, {QZ_PROCESSING_MD, "MD", &FContour::Compute_MD, false},
    {QZ_PROCESSING_NA, "NA", &FContour::Compute_NA, true},
};

// Lets the same functions serve both contours. Element is a pointer to a member and is resolved
// anew at each call, so it also finds an element that ExecuteCommonSteps has just created.
struct Role {
    std::unique_ptr<GFeature> MFeature::*Element;
    ContourInputTypeId Key;
    std::string Name, Title;

    // Null both when the feature has no such element and when the element is not an FContour, so
    // callers test the result. Ownership stays with the feature.
    FContour* Of(const MF_Contour& feature) const { return dynamic_cast<FContour*>((feature.*Element).get()); }
};
const Role Nominal{&MFeature::NominalFeature, NOMINAL_MASTER_PT, "nominal", "Nominal"};
const Role Actual{&MFeature::ActualFeature, ACTUAL_MASTER_PT, "actual", "Actual"};

const MasterPoint& MasterPointOf(const MF_Contour& feature, const Role& role) {
    const MasterPoint* const point = feature.GetInputData(role.Key);
    if (!point)
        throw E_QZMM_Exception(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER,
                               "missing " + role.Name + " master point");
    return *point;
}

void LogMasterPoint(const InputParameter& params, const std::string& title, const MasterPoint& master) {
    // The names bind by position and therefore depend on the order in which MasterPoint declares
    // its members.
    const auto& [p, n, plane] = master;
    LogStep(params, "{} Master Point Data: Point: {}, {}, {}", title, p.x, p.y, p.z);
    LogStep(params, "{} Master Point Data: Surface Normal: {}, {}, {}", title, n.x, n.y, n.z);
    LogStep(params, "{} Master Point Data: Cross Section Plane: {}, {}, {}", title, plane.x, plane.y, plane.z);
}

// Copies of the feature share its polylines, and keep them.
FContour::Contour& Emptied(FContour& element) {
    // A new polyline is assigned, because clearing the old one in place would empty it for the
    // copies as well.
    for (ContourSection& section : element.getContour().Sections) section.Section = Multiline();
    element.InitNull();
    return element.getContour();
}

// Copies the polylines of the group into the contour, and gives its last cloud or mesh, or null.
GComp* ConvertContourInputData(const InputParameter& params, OutputInformation& output, const GGroup* group,
                               FContour::Contour& nominal) {
    const auto report = [&](const char* message) {
        Steps::ManageException(params, output, QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER, message);
    };
    // A null group counts as empty, and so is reported as a wrong number of inputs and never
    // dereferenced.
    const std::size_t count = group ? group->Members.size() : 0;
    if (count < 1 || count > 3) report("wrong number of input parameters for MB feature");

    GComp* scan = nullptr;
    for (std::size_t i = 0; i < count; ++i) {
        GComp* const member = group->Members.begin()[i];
        // The place in the group picks the section, so polylines have to come before the scan.
        // With scan, line, the line lands in section 1, section 0 stays empty, and
        // RunContourProcessing then skips the nominal side.
        if (const auto* const line = dynamic_cast<const GMultiLine*>(member); line && i < nominal.Sections.size())
            nominal.Sections[i].Section = GMultiLine(*line);
        else if (dynamic_cast<GCloud*>(member) || dynamic_cast<GPolyhedron*>(member))
            scan = member;
        else
            report("incorrect type of input data for MB feature");
    }
    return scan;
}

void CutActualSections(MF_Contour& feature, const InputParameter& params, OutputInformation& output, GComp* scan,
                       FContour::Contour& actual) {
    // The polylines are written straight into the first two sections of the contour.
    if (feature.EvaluateActualFlushAndGap(params, output, scan, actual.Sections[0].Section,
                                          actual.Sections[1].Section) != 0)
        Steps::ManageException(params, output, QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE,
                               "Unable to compute actual cross-section");

    // On the way through a mesh, the deviation of the parameters has gone into that.
    const bool isFromMesh = params.GetBooleanValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH);
    // With 0.02 from the parameters and no mesh, the contour gets 0.02; with 0 it falls back to
    // 0.005; with a mesh it is 0.005 whatever the parameters say.
    const double deviation = isFromMesh ? DefaultSmoothingDeviation : MaxDeviationOf(params);
    LogDetail(params, "Max deviation for actual smoothed spline : {}", deviation);
    actual.SmoothingDeviation = deviation > 0.0 ? deviation : DefaultSmoothingDeviation;
    // Has to follow EvaluateActualFlushAndGap, which stores the plane it found in this input when
    // the caller gave none. Read earlier, the contour would keep the null plane.
    actual.MasterPoint = MasterPointOf(feature, Actual);
}

void ExecuteCommonSteps(MF_Contour& feature, const InputParameter& params, OutputInformation& output) {
    LogStep(params, "Common steps execution - begin:");
    // Takes the sections when there is no nominal contour, so that the group is still checked and
    // its scan still found. What it holds is dropped at the end of the function.
    FContour scratch;
    FContour::Contour& nominal = Emptied(Nominal.Of(feature) ? *Nominal.Of(feature) : scratch);
    // A missing point is accepted here. RunContourProcessing throws for it later, but only if the
    // nominal contour has a first section.
    if (const MasterPoint* const point = feature.GetInputData(NOMINAL_MASTER_PT)) nominal.MasterPoint = *point;
    GComp* const scan = ConvertContourInputData(params, output, feature.MeasuredOnTable.get(), nominal);
    nominal.SmoothingDeviation = DefaultSmoothingDeviation;

    if (!Actual.Of(feature)) feature.ActualFeature = std::make_unique<FContour>();
    FContour::Contour& actual = Emptied(*Actual.Of(feature));
    // Without a scan the actual contour stays empty, and RunContourProcessing passes over it.
    if (scan) CutActualSections(feature, params, output, scan, actual);
    LogStep(params, "Common steps execution - end");
}

// Sections that bend by a right angle or less start at the ends that are farthest apart, and others at their higher
// end.
void OrientContourLines(FContour::Contour& contour, const MasterPoint& master) {
    const std::array<Multiline*, 2> lines{&contour.Sections[0].Section, &contour.Sections[1].Section};
    const auto chord = [](const Multiline* line) { return line->GetLastPoint() - line->GetFirstPoint(); };
    // One closed or too short section is enough to leave both as they are, since the choice below
    // compares the ends of the two.
    if (std::ranges::any_of(lines, [](Multiline* line) { return line->GetPointCount() < 2 || line->IsClosed(); }))
        return;

    std::array<bool, 2> toReverse{};
    // Compares the chord with the length. A quarter circle of radius r has chord 1.41r and length
    // 1.57r, and 2r > 1.57r passes. A half circle has 2r and 3.14r, and 2.83r fails. Both sections
    // must pass, or both are turned by height.
    if (std::ranges::all_of(
            lines, [&](Multiline* line) { return chord(line).Length() * std::numbers::sqrt2 > line->GetLength(); })) {
        const auto end = [&](int i, bool last) { return last ? lines[i]->GetLastPoint() : lines[i]->GetFirstPoint(); };
        double most = -1.0;
        // Tries the four pairs of ends, where true stands for the last point, which becomes the
        // start once the line is reversed. With sections from 0 to -10 and from 2 to 12 on one
        // axis, the distances are 2, 12, 12 and 22, so both are reversed and start at -10 and 12.
        // On a tie the earlier pair stays, beginning with no reversal.
        for (const bool first : {false, true}) {
            for (const bool second : {false, true}) {
                const double distance = (end(0, first) - end(1, second)).Length();
                if (distance > most) most = distance, toReverse = {first, second};
            }
        }
    } else {
        // A positive product means that the last point lies higher along the surface normal. With
        // normal (0, 0, 1), a line from z = 0 to z = 5 gives 5 and is reversed; one that ends
        // level gives 0 and stays.
        for (int i : {0, 1}) toReverse[i] = Dot(chord(lines[i]), master.SurfaceNormal) > 0.0;
    }
    for (int i : {0, 1})
        if (toReverse[i]) lines[i]->Reverse();
}

void RunContourProcessing(MF_Contour& feature, const Role& role, const ContourCode& code, const InputParameter& params,
                          OutputInformation& output) {
    FContour* const element = role.Of(feature);
    // Comes before the master point is fetched, so a side without sections needs none and is
    // skipped without an error.
    if (!element || element->getContour().Sections[0].Section.IsEmpty()) return;
    const MasterPoint& master = MasterPointOf(feature, role);
    // Compute works on the contour as it stands, so the sections must be turned before that call.
    OrientContourLines(element->getContour(), master);

    const std::string& title = code.LogsMasterPoint ? role.Title : role.Name;
    LogStep(params, "{} computation - begin:", title);
    if (code.LogsMasterPoint) LogMasterPoint(params, title, master);
    if (code.Code == QZ_PROCESSING_MA) {
        DumpPoint(params, title + "_point_master", master.Point, master.SurfaceNormal);
        DumpPoint(params, title + "_cross_section_master", master.Point, master.CrossSectionPlane);
    }
    if ((element->*code.Compute)(output, &params) != 0)
        Steps::ManageException(params, output, QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE,
                               "Unable to compute " + role.Name + " feature " + std::string(code.Name));
    LogStep(params, "{} computation - end", title);
}

}  // namespace

int MF_Contour::LauchQMProcessing(InputParameter& params, OutputInformation& output) {
    const ContourCode* const code = std::ranges::find(ContourCodes, params.GetProcessingName(), &ContourCode::Code);
    // Must precede any use of code, which points past the table when the name is not found.
    if (code == std::end(ContourCodes)) ThrowUnsupported(params.GetProcessingName());
    LogStep(params, "{} Computation - begin:", code->Name);
    // Fills both contours, and creates the actual one if needed, so it has to run before either is
    // processed.
    ExecuteCommonSteps(*this, params, output);
    RunContourProcessing(*this, Nominal, *code, params, output);
    RunContourProcessing(*this, Actual, *code, params, output);
    LogStep(params, "{} Computation - end", code->Name);
    return 0;
}

int MF_Contour::EvaluateActualFlushAndGap(const InputParameter& params, OutputInformation& output, GComp* inputData,
                                          Multiline& masterSection, Multiline& gaugeSection) {
    // A copy, because the search below may write a plane into it. The stored input changes only
    // through SetInputData.
    MasterPoint master = MasterPointOf(*this, Actual);
    GVector3& plane = master.CrossSectionPlane;
    LogMasterPoint(params, "EvaluateActualFlushAndGap : Actual", master);
    DumpPoint(params, "Master_point", master.Point, master.SurfaceNormal);
    DumpPoint(params, "Master_point__cross_section_plane", master.Point, plane);

    // Has to be noted before the search, after which a found plane could not be told from a given
    // one.
    const bool isPlaneGiven = plane.nequals(GVector3::NullVector);
    GPointDouble middleOfJoint;
    PointCloud masterCloud, gaugeCloud;
    FindFlushAndGapSectionPlane(params, output, inputData, &master.Point, middleOfJoint, plane, masterCloud,
                                gaugeCloud);
    if (!isPlaneGiven) {
        // The reference plane points into master, so the found direction is stored along with the
        // point and normal.
        SetInputData(ACTUAL_MASTER_PT, master);
        LogStep(params, "EvaluateActualFlushAndGap : Actual Master Point Data: Optimal Cross Section Plane: {}, {}, {}",
                plane.x, plane.y, plane.z);
        DumpPoint(params, "Master_point__optimal_cross_section_plane", master.Point, plane);
    }

    // The result needs no check: failure goes through ThrowCannot, and otherwise it is 0.
    SectionMasterAndGaugeClouds(params, masterCloud, gaugeCloud, master.Point, plane, masterSection, gaugeSection);
    // Both sections need two points. If one falls short, both are cleared, so that the caller is
    // not left with half a joint.
    if (masterSection.GetPointCount() >= 2 && gaugeSection.GetPointCount() >= 2) return 0;
    masterSection.Clear();
    gaugeSection.Clear();
    return QZ_EXIT_CODE__CRITICAL_ERROR;
}

}  // namespace kyl::Data::Feature
