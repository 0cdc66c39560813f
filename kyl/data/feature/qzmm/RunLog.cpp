// What a run tells a developer. It has debug tools of its own, which its parameters hold, so that runs on several
// threads don't share a log or a folder.
#include <array>
#include <cmath>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/measured/MF_Contour.h"
#include "kyl/data/feature/measured/MF_ExtendedSurfacePoint.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Configuration.h"

namespace kyl::Data::Feature::QZMM {

using General::KylStringUtils::FormatBraces;
using Log::Verbosity;
using Option = DebugTool::ConfigOptionsBase;

// Prints five decimals for each component, so (1, 0.5, 0) becomes "{1.00000, 0.50000, 0.00000}"
// and vectors that differ by less than that can look equal in the log.
std::string ToText(const GVector3& v) { return InputParameter::LogFormat("{%.5f, %.5f, %.5f}", v.x, v.y, v.z); }

// ---- The parameters

namespace {

// How the log lists the parameters, by their ids.
constexpr std::array Labels = {
    "are we processing directly the input cloud or a sub-part of it (as it should be)?",
    "radius of the sphere (centered in the nominal point) to use to extract a sub-cloud of the initial point cloud",
    "minimum number of points in the extracted point cloud",
    "maximum allowed average distance in point cloud",
    "minimum percentage of point repartition for non-measurable feature (around the nominal center)",
    "maximum allowed distance between two points",
    "vector of offset alignment",
    "percentage of points to keep in the cloud (between 0 and 1) -> not used for now",
    "maximum allowed deviation between the smoothed mesh and the initial point cloud (only used for AA computation)",
    "first radius to use during the computation (inner ring band radius)",
    "second radius to use during the computation (outer ring band radius)",
    "third radius to use during the computation (top plane radius)",
    "fourth radius to use during the computation (radius containing the shape to extract)",
    "first elevation to use during the computation",
    "second elevation to use during the computation",
    "third elevation to use during the computation",
    "fourth elevation to use during the computation",
    "elevation of the feature to extract (only useful for fastener thread)",
    "indicates if a contour is flipped (if yes, do not compute on section plane but independentely)",
    "maximum number of loop used in iterative processing",
    "maximum allowed deviation between nominal and computed features (in case deviation is higher than this threshold "
    "a second computation is done using the first result)",
    "initial target translation to apply on the nominal point to start from a better location",
    "distance along PPP1 normal to move cut points if aligned with PPP1 and FORM1 (only useful for BK)",
    "nominal normal of the plane around the feature to extract (useful for features having different normal than the "
    "plan one)",
    "safety ratio to use to remove noise",
    "percentage (0->1) to reach to define two shapes as similar (based on perimeter)",
    "distance from the given additional data to remove the point in the given cloud",
    "indicates if input data are supposed noisy (=true) or very accurate (as the improved STL) (=false)",
    "indicates if the feature to fit is an inner one (if set to false, that means it's an outer one)",
    "in CA/E/G..., do we want to disable point cloud filtering (using normals)?",
    "indicates if the best fit on feature contour points needs to use best plane normal or if the normal has to be "
    "computed",
    "Computation on mesh or on point cloud",
    "Global thickness to compute the actual cross section",
    "Flush NA Case",
    "Flush NA NC case offset value",
    "Gap MA Case",
    "Gap MA offset value",
    "Maximum allowed distance between the gap point and the related contour",
    "name of the processing",
    "do we need to dump the initial data before launching any computation?",
    "do we need to dump all intermediate data generated during the processing?",
    "do we need to dump results we generated?",
    "in case of error during the processing, do we need to keep the data we used?",
    "do we need to keep the processed input (meaning sub-cloud and mesh used for computation)?",
    "level of the log to trace",
    "are the logs going into a file?",
    "are the logs displayed on the console?",
    "are we in debug mode (automatically change log level and dump all intermediate data)? => very verbose and time "
    "consuming",
    "folder where to store data (dump, log...). ",
    "do we need to create a specific sub folder inside the output directory?",
    "force computation in case of error",
    "try to compute an accurate result allowing two computations if necessary (otherwise, exit as soon as the first "
    "computation is done)",
};

// Takes the held types that have no overload of their own below. For an exact match the compiler
// prefers the plain functions to this template, so codes, paths and vectors don't end up here.
std::string TextOf(const auto& number) { return FormatBraces("{}", number); }
std::string TextOf(const ProcessingName& code) { return ProcessingSpecificities::GetProcessingName(code); }
std::string TextOf(const IO::FilePath& path) { return path.ToUtf8(); }
std::string TextOf(const GVector3& v) { return ToText(v); }

}  // namespace

// Lists the parameters in one of two ways. By default each id gets its text from Labels; when the
// diagnostics parameter has the ListByName bits set, each gets its parameter name and a mark if it
// differs from the default.
void InputParameter::LogParameters() const {
    const auto diagnostics = m_Values.find(DiagnosticsParameter);
    // Stays null when the parameter is absent or doesn't hold an int, and the list then uses the
    // labels.
    const int* const bits = diagnostics == m_Values.end() ? nullptr : std::get_if<int>(&diagnostics->second);
    std::optional<InputParameter> defaults;
    // All the bits of ListByName must be set, not just one of them. The default parameters are
    // built in this mode alone, and whether they exist is what selects the mode in the loop.
    if (bits && (*bits & ListByName) == ListByName) defaults.emplace();

    LogDetail(*this, "list of input parameter:");
    for (const auto& [id, value] : m_Values) {
        // Stops at the first id from DiagnosticsParameter on, which leaves out that parameter and
        // those after it. This counts on m_Values being sorted by id.
        if (id >= DiagnosticsParameter) break;
        // The id is the index into Labels: id 2 gives "minimum number of points in the extracted
        // point cloud". A new id therefore needs its label at the same position, and at() throws
        // for an id past the last label.
        const std::string label = defaults ? ProcessingSpecificities::GetInputParameterName(id) : Labels.at(id);
        // The tests are in this order so that the default is looked up only when there is one. A
        // parameter without a default is never marked.
        const bool isChanged = defaults && defaults->IsParameterDefined(id) && defaults->Find(id) != value;
        LogDetail(*this, "   {}{}: {}", label, isChanged ? " (*) " : "",
                  std::visit([](const auto& held) { return TextOf(held); }, value));
    }
    // The additional data isn't one of the values in m_Values, so it gets a line of its own, with
    // the number of points instead of the points.
    if (m_AdditionalData) {
        LogDetail(
            *this,
            "   accurate data to use instead of the input data during a part of the computation: (cloud) nb pts: {}",
            GetAdditionalData().GetPointCount());
    }
}

// ---- The tools

void ProcessingSpecificities::InitDebugTools(const std::string& name, InputParameter& params) {
    // Debug mode overrides the requested log level with Detail and turns the dumps on, but it
    // doesn't choose a console or a file for the log.
    const bool debug = params.GetBooleanValue(QZ_GLOBAL_STRATEGY__DEBUG_MODE);
    const Verbosity level = debug ? Verbosity::Detail : params.GetLogLevel();
    const bool console = params.GetBooleanValue(QZ_GLOBAL_STRATEGY__LOG_ON_CONSOLE);
    const bool file = params.GetBooleanValue(QZ_GLOBAL_STRATEGY__LOG_IN_FILE);
    // A log needs both a destination and a level other than Nothing. With debug mode on but
    // console and file off, logging is false while enabled is true: the run dumps data and writes
    // no log.
    const bool logging = (console || file) && level != Verbosity::Nothing;
    const bool enabled = logging || debug;

    // Runs before the output directory is read for the configuration below, so that the tools get
    // the updated value.
    params.UpdateOutputDirectory(name);
    // The tools must exist before GetLogger is used to configure them. Assigning here also
    // destroys the tools of an earlier call, so no reference to those may be kept across it.
    params.m_Tools =
        std::make_unique<DebugTool::DebugToolsManager>(enabled ? "Automotive Feature" : "Disabled tool", enabled);
    // Both destinations are combined with logging, so that a level of Nothing switches them off
    // even when console or file was asked for.
    params.GetLogger().Config().Set({
        {Option::Dump_Activate, debug},
        {Option::Log_Activate, logging},
        {Option::Folder_OutputBaseDirectory, params.GetStringValue(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY)},
        {Option::Folder_CreateSpecificSubfolder, false},
        {Option::Log_FileName, params.GetProcessName()},
        {Option::Log_Level, level},
        {Option::Log_InConsole, logging && console},
        {Option::Log_InFile, logging && file},
    });
    // The first messages come after the configuration, since they depend on the level, the file
    // name and the destinations set above.
    LogStep(params, "log initialization");
    params.LogParameters();
}

void ProcessingSpecificities::LogProcessingStarting(const InputParameter& params, const std::string& text,
                                                    bool forced) {
    LogStep(params, "QZ processing");
    LogStep(params, "Feature type: {}", text);
    if (forced) LogStep(params, "force to use processing: {}", text);
}

// Builds the folder from the output directory parameter and not from the current dump folder, so
// calls don't nest: "A" and then "B" gives the folder B beside A, not B inside A. The setting
// stays until it is changed again.
void SetDumpFolder(const InputParameter& params, const std::string& name) {
    params.GetLogger().Config().Set(Option::Folder_OutputBaseDirectory,
                                    params.GetStringValue(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY) / name);
}

void DumpProcessedInput(const InputParameter& params, const std::string& name, const PointCloud& cloud) {
    // Held in a named local so that it lives until the cloud has been dumped. An unnamed result
    // would be destroyed before the next line runs.
    const auto folder = params.GetLogger().SetTemporaryFolderToDump(
        params.GetStringValue(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY) / "ProcessedInputData");
    DumpOf(params).Cloud(name, cloud);
}

void DumpPoint(const InputParameter& params, const std::string& name, const GPointDouble& point,
               const GVector3& direction) {
    // Tests for an active dump first, so that no surface point is built for nothing. The direction
    // may be any vector worth showing at the point: DumpMasterPoint passes a surface normal and
    // then a cross-section direction.
    if (DumpOf(params).IsActivated()) DumpOf(params).SurfacePoint(name, FSurfacePoint(point, direction, 0.0));
}

// ---- Input and results

namespace {

// Relies on the order of the enumeration: each code from MA to NA counts, both ends included. A
// code added between them gets the master point treatment in the checks and dumps below.
bool HasMasterPoints(ProcessingName code) { return code >= QZ_PROCESSING_MA && code <= QZ_PROCESSING_NA; }

// Checks the sector numbers only when the caller forces them. The order matters: both must be
// present before their ranges are compared.
void CheckSectors(const InputParameter& params) {
    constexpr auto isForced = QZ_COMPUTATION_STRATEGY__FORCE_SECTOR_NUMBER;
    // Asks whether the parameter is missing before reading it, so an absent flag means the same as
    // false.
    if (params.IsParameterMissing(isForced) || !params.GetBooleanValue(isForced)) return;
    const auto count = [&](InputParameterId id, const char* missing) {
        if (params.IsParameterMissing(id))
            throw E_QZMM_Exception(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER, missing);
        return params.GetIntValue(id);
    };
    const int sectors = count(QZ_COMPUTATION_STRATEGY__SECTOR_NUMBER, "missing sector number");
    const int extracted = count(QZ_COMPUTATION_STRATEGY__SECTOR_EXTRACTION_NUMBER, "missing sector extraction number");
    // With at least 3 sectors the limit below is at least 1; with 2 it would be 2 / 3 = 0 in
    // integer division.
    if (sectors < 3) throw E_QZMM_Exception(QZ_EXIT_CODE__BAD_INPUT_PARAMETER, "Number of sectors to use is too low.");
    // The division drops the remainder and the limit itself is accepted. With 8 sectors the limit
    // is 8 / 3 = 2, so 2 passes and 3 throws; with 12 sectors 4 passes and 5 throws. Zero is
    // accepted too.
    if (extracted < 0 || extracted > sectors / 3) {
        throw E_QZMM_Exception(QZ_EXIT_CODE__BAD_INPUT_PARAMETER,
                               "Number of sector extraction defines a division of the number of sectors. It should be "
                               "smaller than 1/3 the number of sectors.");
    }
}

// Dumps the same position twice under two names, once with the surface normal and once with the
// cross-section direction. A contour without this master point passes null and gets no dump.
void DumpMasterPoint(const InputParameter& params, const MasterPoint* point, const char* name, const char* planeName) {
    if (!point) return;
    DumpPoint(params, name, point->Point, point->SurfaceNormal);
    DumpPoint(params, planeName, point->Point, point->CrossSectionPlane);
}

void DumpContourPoints(const InputParameter& params, const GFeature* element, const std::string& prefix) {
    // Gives null both for a missing element and for a feature that isn't a contour, so callers can
    // pass GetElm's result without a test.
    const auto* const contour = dynamic_cast<const FContour*>(element);
    if (!contour) return;
    std::vector<ContourOutputTypeId> roles;
    contour->GetListOfOutputDataType(roles);
    for (const ContourOutputTypeId role : roles) {
        // The result is dereferenced without a test, so the contour has to hold data for each role
        // that it put in the list.
        const ContourPoint& point = *contour->GetOutputData(role);
        DumpPoint(params, prefix + ProcessingSpecificities::GetContourTypeName(role), point.Point, point.Vector);
    }
}

}  // namespace

// Splits the codes into three kinds. Extended surface points need the matching feature class,
// codes with master points may lack a nominal feature, and the others need a nominal and valid
// sector numbers. Each kind is checked before its data is dumped, so bad input throws before a
// file is written for it.
void ProcessingSpecificities::CheckAndDumpInputDataAccordingToProcessingType(const MFeature& feature,
                                                                             const InputParameter& params) {
    const ProcessingName code = params.GetProcessingName();
    DebugTool::DumpEmpty& dump = DumpOf(params);
    if (IsOfExtendedSurfacePoint(code)) {
        const auto* const points = dynamic_cast<const MF_ExtendedSurfacePoint*>(&feature);
        if (!points) {
            throw E_QZMM_Exception(QZ_EXIT_CODE__BAD_INPUT_DATA,
                                   "wrong input data type (should be a MF_ExtendedSurfacePoint object)");
        }
        // Does nothing outside debug mode, whereas the dumps below go through the dump tool of the
        // run.
        DumpMFeature(params, feature);
        const std::string prefix = "New_NominalFeature_";
        for (const auto& [role, point] : points->InputData)
            if (point.getNominal()) dump.SurfacePoint(prefix + GetSurfacePointTypeName(role), *point.getNominal());
        for (const auto& [role, line] : points->InputLineData)
            dump.Multiline(prefix + GetInputLineDataTypeName(role), line);
        return;
    }

    const GFeature* const nominal = feature.GetElm(MF_NOMINAL);
    // Contours with master points skip both checks, because they can be described by those points
    // instead of a nominal feature.
    if (!HasMasterPoints(code)) {
        if (!nominal)
            throw E_QZMM_Exception(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER, "missing nominal feature");
        CheckSectors(params);
    }
    if (nominal) {  // a contour may come without one; the file can't
        DumpMFeature(params, feature);
        dump.Feature("NominalFeature", *nominal);
    }
    // The class is tested as well as the code, so a feature of another class with such a code is
    // passed over without an error.
    if (const auto* const contour = dynamic_cast<const MF_Contour*>(&feature); contour && HasMasterPoints(code)) {
        DumpMasterPoint(params, contour->GetInputData(NOMINAL_MASTER_PT), "nominal_master_point",
                        "nominal_master_cross_section");
        DumpMasterPoint(params, contour->GetInputData(ACTUAL_MASTER_PT), "actuel_master_point",
                        "actual_master_cross_section");
    }
}

// Follows the same three kinds of code as the input dump but doesn't validate: a feature of the
// wrong class or a result that is absent is left out without an exception, so a failed computation
// can still be passed in.
void ProcessingSpecificities::CheckAndDumpOutputDataAccordingToProcessingType(const MFeature& feature,
                                                                              const InputParameter& params) {
    const ProcessingName code = params.GetProcessingName();
    DebugTool::DumpEmpty& dump = DumpOf(params);
    if (IsOfExtendedSurfacePoint(code)) {
        if (const auto* const points = dynamic_cast<const MF_ExtendedSurfacePoint*>(&feature)) {
            for (const auto& [role, point] : points->OutputData)
                dump.SurfacePoint("ComputedFeature_" + GetSurfacePointTypeName(role), point);
        }
    } else if (HasMasterPoints(code)) {
        // For these codes the nominal element can hold computed points as well, so both elements
        // are dumped and the prefix tells them apart.
        DumpContourPoints(params, feature.GetElm(MF_NOMINAL), "ComputedNominalFeature_");
        DumpContourPoints(params, feature.GetElm(MF_ACTUAL), "ComputedActualFeature_");
    } else if (const GFeature* const result = feature.GetElm(MF_ACTUAL)) {
        dump.Feature("ComputedFeature", *result);
        if (!DebugTool::Dump().IsActivated()) return;
        Multiline outline;
        DrawFeature(*result, {.Line = &outline});
        dump.Multiline("res", outline);
    }
}

// Tries the types one after the other and takes the first that fits, so a derived type must be
// tested before its base, or it would be dumped as the base.
void ProcessingSpecificities::DumpGGroup(const InputParameter& params, const GGroup& group, const std::string& name) {
    DebugTool::DumpEmpty& dump = DumpOf(params);
    int index = 0;
    for (const GComp* const member : group.Members) {
        // The number is the member's position in the group, whatever its type: three members of
        // "part" become part_0, part_1 and part_2.
        const std::string numbered = name + "_" + std::to_string(index++);
        if (const auto* const point = dynamic_cast<const FSurfacePoint*>(member))
            dump.SurfacePoint(numbered, *point);
        else if (const auto* const feature = dynamic_cast<const GFeature*>(member))
            dump.Feature(numbered, *feature);
        else if (const auto* const line = dynamic_cast<const GMultiLine*>(member))
            dump.Multiline(numbered, *line);
        else if (const auto* const mesh = dynamic_cast<const GPolyhedron*>(member))
            dump.Mesh(numbered, *mesh);
        else if (const auto* const cloud = dynamic_cast<const GCloud*>(member))
            dump.Cloud(numbered, *cloud);
        else
            throw E_QZMM_Exception(QZ_EXIT_CODE__IMPOSSIBLE_TO_WRITE_IN_OUTPUT_DIRECTORY, "unknown data type");
    }
}

// Saves the feature with its data and parameters, so that LoadInputData can read the whole input
// back. It is tied to debug mode, and an exception from the saving passes through to the caller.
void ProcessingSpecificities::DumpMFeature(const InputParameter& params, const MFeature& feature) {
    if (!params.GetBooleanValue(QZ_GLOBAL_STRATEGY__DEBUG_MODE)) return;
    // The folder has to exist before the file is opened in it. The file name is fixed, so a later
    // save into the same folder takes the place of the earlier one.
    const IO::FilePath folder = params.GetLogger().Config().CreateOutputDirIfNecessary();
    SaveInputDataInQZI(feature, (folder / "AllNominalData.qzi").ToUtf8(), params);
}

// ---- The optional records

namespace {

// Dumps what isn't empty, as "optional_" and its name.
struct OptionalDump {
    // Only refers to the tool of the run, so it must not outlive the parameters that hold that
    // tool.
    DebugTool::DumpEmpty& Tool;

    void operator()(const std::string& name, const PointCloud& cloud) const {
        if (!cloud.IsEmpty()) Tool.Cloud("optional_" + name, cloud);
    }
    void operator()(const std::string& name, const Multiline& line) const {
        if (!line.IsEmpty()) Tool.Multiline("optional_" + name, line);
    }
    void operator()(const std::string& name, const Mesh& mesh) const {
        if (!mesh.IsEmpty()) Tool.Mesh("optional_" + name, mesh);
    }
};

// The names must stand in the order of the enumeration's values: with {"M", "N"}, 1 gives "N" and
// 2 gives "Unknown". A negative value becomes a huge size_t and gives "Unknown" as well.
std::string NameOf(auto kind, std::initializer_list<const char*> names) {
    return std::size_t(kind) < names.size() ? names.begin()[std::size_t(kind)] : "Unknown";
}

void DumpRecord(const OptionalDump& dump, const ContourPointsData& record) {
    // The plane goes straight to the tool, without a test for emptiness, which is why the prefix
    // is written out here.
    dump.Tool.Feature("optional_SectionPlane", record.SectionPlane);
    if (record.SectionProfile) dump("SectionProfile", *record.SectionProfile);
    for (const SubprocessingData& entry : record.Surfaces) {
        const std::string name =
            "Surface_" + NameOf(entry.Kind, {"PPP1", "PPP2", "M", "N", "O", "P", "OasTangent", "PasTangent"});
        // The three calls share one name and pick their overload by type, so an entry that has
        // only a line gives only a line. For kind 2 the name is "optional_Surface_M".
        dump(name, entry.Surface);
        dump(name, entry.Line);
        dump(name, entry.Cloud);
    }
    for (const SectionData& entry : record.Sections) {
        const std::string name = "Section_" + NameOf(entry.Kind, {"M", "N"});
        dump(name, entry.SectionLine);
        dump(name, entry.Line);
    }
    for (const EdgePointData& entry : record.EdgePoints) {
        const std::string name = "EdgePoint_" + NameOf(entry.Kind, {"EdgePointPlaneNPlaneM", "EdgePointPlane2Plane3",
                                                                    "EdgePointPlane5Plane6"});
        // The two lines of an edge point need different suffixes, since both are multilines and
        // would otherwise get the same name.
        dump(name + "_Plane1", entry.firstLine);
        dump(name + "_Plane2", entry.secondLine);
    }
}

}  // namespace

// Dumps one record at most: the first that is set, in the order hole, contour, section, surface,
// points on contour. If both the hole and the contour record are set, the contour is not dumped. A
// new kind of record needs its own branch before the last else.
void DumpOptionalOutputs(const InputParameter& params, const OutputInformation& output) {
    LogStep(params, "Dump optional outputs ?");
    LogStep(params, "------------------------");
    const OptionalDump dump{DumpOf(params)};
    if (const auto& hole = output.HoleOutputs) {
        LogStep(params, "Hole feature with optional outputs.");
        LogStep(params, "- bfit max deviation = {}", hole->BestFitMaxDeviation);
        LogStep(params, "- bfit rms           = {}", hole->BestFitRms);
        // The spacing comes from the output itself and not from the hole record, but it is logged
        // for holes only.
        LogStep(params, "- computed adjacent point spacing = {}", output.AdjacentPointSpacing);
        dump("outputBFitPointCloud", hole->BestFitPoints);
        dump("outputRingBandPointCloud", hole->RingBandPoints);
        dump("outputProjectedInsidePointCloud", hole->ProjectedInsidePoints);
        dump("outputInsidePointCloud", hole->InsidePoints);
    } else if (const auto& contour = output.ContourOutputs) {
        LogStep(params, "Flush or gap computation with optional outputs.");
        dump("splineErrors", contour->splineErrors);
        dump("gaugeSection", contour->gaugeSection);
        dump("masterSection", contour->masterSection);
        dump("usedGaugeSection", contour->usedGaugeSection);
        dump("usedMasterSection", contour->usedMasterSection);
        dump("masterLine", contour->masterLine);
        dump("gaugeLine", contour->gaugeLine);
        dump("distLine", contour->distLine);
    } else if (output.SectionOutputs) {
        LogStep(params, "Point on section computation with optional outputs.");
        // The overloads of OptionalDump skip empty data, so the log can announce optional outputs
        // although no file follows.
        dump("sectionLine", output.SectionOutputs->SectionLine);
    } else if (output.SurfaceOutputs) {
        LogStep(params, "Point on surface computation with optional outputs.");
        dump("deviationToSurface", output.SurfaceOutputs->Cloud);
        dump("surface", output.SurfaceOutputs->Surface);
    } else if (output.ContourPointOutputs) {
        LogStep(params, "Points on contour computation with optional outputs.");
        DumpRecord(dump, *output.ContourPointOutputs);
    } else {
        LogStep(params, "No additional output to dump.");
    }
}

}  // namespace kyl::Data::Feature::QZMM
