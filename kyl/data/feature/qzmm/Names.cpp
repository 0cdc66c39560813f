// The names of the ids. They show in logs, messages and the names of files and folders, and are those of the code.
#include <span>

#include "kyl/data/feature/qzmm/ProcessingSpecificities.h"

namespace kyl::Data::Feature::QZMM {

namespace {

// One row of a lookup table. The number is held as a plain integer, not as its enumeration, so
// rows of all id types look alike and one search serves them. It must stay an aggregate: the
// tables are constexpr and filled with braces.
struct Named {
    // Braces accept an enumerator here only as a constant that fits; a negative one would stop the
    // build.
    std::uint32_t Id;
    // Points to a string literal, which lives as long as the program, so nobody frees it.
    const char* Name;
};

// Takes number and text from one token, so they can't drift apart. The # operator spells the
// argument as written: NAMED(QZ_PROCESSING_AA) becomes Named { QZ_PROCESSING_AA,
// "QZ_PROCESSING_AA" }. Renaming an enumerator therefore changes the text wherever it is shown,
// and a qualified argument would carry its qualifier into the text.
#define NAMED(id) \
    Named { id, #id }

// The rows aren't in alphabetical order (BK follows BP, MD comes last), and needn't be: the order
// has no effect as long as the numbers differ. QZ_PROCESSING_NONE, with which an OutputInformation
// starts, has no row, so unless a row shares its number it gives the fallback text. The nm and m
// forms are separate ids, and each needs its own row.
constexpr Named Processings[] = {
    NAMED(QZ_PROCESSING_AA),   NAMED(QZ_PROCESSING_AC),  NAMED(QZ_PROCESSING_BA),   NAMED(QZ_PROCESSING_BB),
    NAMED(QZ_PROCESSING_BC),   NAMED(QZ_PROCESSING_BD),  NAMED(QZ_PROCESSING_BF),   NAMED(QZ_PROCESSING_BG),
    NAMED(QZ_PROCESSING_BH),   NAMED(QZ_PROCESSING_BM),  NAMED(QZ_PROCESSING_BN),   NAMED(QZ_PROCESSING_BO),
    NAMED(QZ_PROCESSING_BP),   NAMED(QZ_PROCESSING_BK),  NAMED(QZ_PROCESSING_CAnm), NAMED(QZ_PROCESSING_CAm),
    NAMED(QZ_PROCESSING_CBnm), NAMED(QZ_PROCESSING_CBm), NAMED(QZ_PROCESSING_CDnm), NAMED(QZ_PROCESSING_CDm),
    NAMED(QZ_PROCESSING_DGnm), NAMED(QZ_PROCESSING_DGm), NAMED(QZ_PROCESSING_DHnm), NAMED(QZ_PROCESSING_DHm),
    NAMED(QZ_PROCESSING_DInm), NAMED(QZ_PROCESSING_DIm), NAMED(QZ_PROCESSING_EGnm), NAMED(QZ_PROCESSING_EGm),
    NAMED(QZ_PROCESSING_EHnm), NAMED(QZ_PROCESSING_EHm), NAMED(QZ_PROCESSING_EInm), NAMED(QZ_PROCESSING_EIm),
    NAMED(QZ_PROCESSING_GAnm), NAMED(QZ_PROCESSING_GAm), NAMED(QZ_PROCESSING_GBnm), NAMED(QZ_PROCESSING_GBm),
    NAMED(QZ_PROCESSING_GDnm), NAMED(QZ_PROCESSING_GDm), NAMED(QZ_PROCESSING_HAnm), NAMED(QZ_PROCESSING_HAm),
    NAMED(QZ_PROCESSING_HBnm), NAMED(QZ_PROCESSING_HBm), NAMED(QZ_PROCESSING_HDnm), NAMED(QZ_PROCESSING_HDm),
    NAMED(QZ_PROCESSING_IGnm), NAMED(QZ_PROCESSING_IGm), NAMED(QZ_PROCESSING_IHnm), NAMED(QZ_PROCESSING_IHm),
    NAMED(QZ_PROCESSING_IInm), NAMED(QZ_PROCESSING_IIm), NAMED(QZ_PROCESSING_LA),   NAMED(QZ_PROCESSING_LB),
    NAMED(QZ_PROCESSING_LC),   NAMED(QZ_PROCESSING_LD),  NAMED(QZ_PROCESSING_LE),   NAMED(QZ_PROCESSING_LF),
    NAMED(QZ_PROCESSING_LG),   NAMED(QZ_PROCESSING_LH),  NAMED(QZ_PROCESSING_LEH),  NAMED(QZ_PROCESSING_MA),
    NAMED(QZ_PROCESSING_MB),   NAMED(QZ_PROCESSING_MC),  NAMED(QZ_PROCESSING_NA),   NAMED(QZ_PROCESSING_MD)};

// Success and warning have rows too, so a run that went well can be named by the same call as one
// that failed. For example, QZ_EXIT_CODE__MISSING_SETTING is the ninth row: the search passes
// eight others, then returns that spelling. A new exit code needs a row here; without one the
// program still builds, and the code is shown as unknown.
constexpr Named ExitCodes[] = {NAMED(QZ_EXIT_CODE__OK),
                               NAMED(QZ_EXIT_CODE__OK_WITH_WARNING),
                               NAMED(QZ_EXIT_CODE__UNKNOWN_ERROR),
                               NAMED(QZ_EXIT_CODE__CRITICAL_ERROR),
                               NAMED(QZ_EXIT_CODE__IMPOSSIBLE_TO_READ_FILE),
                               NAMED(QZ_EXIT_CODE__IMPOSSIBLE_TO_WRITE_IN_OUTPUT_DIRECTORY),
                               NAMED(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER),
                               NAMED(QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_DATA),
                               NAMED(QZ_EXIT_CODE__MISSING_SETTING),
                               NAMED(QZ_EXIT_CODE__BAD_INPUT_PARAMETER),
                               NAMED(QZ_EXIT_CODE__BAD_INPUT_DATA),
                               NAMED(QZ_EXIT_CODE__POINT_CLOUD_EXTRACTION),
                               NAMED(QZ_EXIT_CODE__NO_POINTS_TO_PROCESS),
                               NAMED(QZ_EXIT_CODE__NOT_ENOUGH_POINTS_TO_PROCESS),
                               NAMED(QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA),
                               NAMED(QZ_EXIT_CODE__MESH_CREATION),
                               NAMED(QZ_EXIT_CODE__NO_VERTICES_OR_TRIANGLES),
                               NAMED(QZ_EXIT_CODE__IMPOSSIBLE_TO_PROJECT),
                               NAMED(QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_POINTS),
                               NAMED(QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_PLANE),
                               NAMED(QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS),
                               NAMED(QZ_EXIT_CODE__CANNOT_EVALUATE_INNER_WALL_CYLINDER),
                               NAMED(QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE)};

// The extraction, computation and global parameters share one table because they are looked up by
// the same id type. A group needn't stay together: more computation rows follow the global ones.
// Some names have two underscores after STRATEGY, others, such as the FG ones, have one. The text
// keeps that difference, so a search through logs needs the exact spelling.
constexpr Named Parameters[] = {NAMED(QZ_CLOUD_EXTRACTION_STRATEGY__USE_COMPLETE_CLOUD),
                                NAMED(QZ_CLOUD_EXTRACTION_STRATEGY__SPHERE_SIZE),
                                NAMED(QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE),
                                NAMED(QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE),
                                NAMED(QZ_COMPUTATION_STRATEGY__MIN_PERCENTAGE_OF_POINT_REPARTITION),
                                NAMED(QZ_COMPUTATION_STRATEGY__MAX_DISTANCE_PT_PT),
                                NAMED(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT),
                                NAMED(QZ_COMPUTATION_STRATEGY__REDUCE_POINT_CLOUD),
                                NAMED(QZ_COMPUTATION_STRATEGY__MAX_DEVIATION),
                                NAMED(QZ_COMPUTATION_STRATEGY__R1),
                                NAMED(QZ_COMPUTATION_STRATEGY__R2),
                                NAMED(QZ_COMPUTATION_STRATEGY__R3),
                                NAMED(QZ_COMPUTATION_STRATEGY__R4),
                                NAMED(QZ_COMPUTATION_STRATEGY__H1),
                                NAMED(QZ_COMPUTATION_STRATEGY__H2),
                                NAMED(QZ_COMPUTATION_STRATEGY__H3),
                                NAMED(QZ_COMPUTATION_STRATEGY__H4),
                                NAMED(QZ_COMPUTATION_STRATEGY__FEATURE_ELEVATION),
                                NAMED(QZ_COMPUTATION_STRATEGY__IS_A_FLIPPED_CONTOUR),
                                NAMED(QZ_COMPUTATION_STRATEGY__MAX_NUMBER_OF_ITERATION),
                                NAMED(QZ_COMPUTATION_STRATEGY__MAX_DEVIATION_BETWEEN_NOMINAL_AND_COMPUTED_FEATURES),
                                NAMED(QZ_COMPUTATION_STRATEGY__INITIAL_TARGET_TRANSLATION),
                                NAMED(QZ_COMPUTATION_STRATEGY__OFFSET_PROBING_POINT),
                                NAMED(QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL),
                                NAMED(QZ_COMPUTATION_STRATEGY__SAFETY_RATIO),
                                NAMED(QZ_COMPUTATION_STRATEGY__MIN_SHAPE_COMPATIBILITY_RATIO),
                                NAMED(QZ_COMPUTATION_STRATEGY__CLEANING_DISTANCE),
                                NAMED(QZ_COMPUTATION_STRATEGY__NOISY_DATA),
                                NAMED(QZ_COMPUTATION_STRATEGY__IS_INNER_FEATURE),
                                NAMED(QZ_COMPUTATION_STRATEGY__DO_NOT_FILTER_CLOUD),
                                NAMED(QZ_COMPUTATION_STRATEGY__NEED_TO_FORCE_BEST_FIT_NORMAL),
                                NAMED(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH),
                                NAMED(QZ_COMPUTATION_STRATEGY_FG_TOTAL_THICKNESS_FOR_ACTUAL_SECTION),
                                NAMED(QZ_COMPUTATION_STRATEGY_FG_NA_CASE),
                                NAMED(QZ_COMPUTATION_STRATEGY_FG_NA_OFFSET),
                                NAMED(QZ_COMPUTATION_STRATEGY_FG_MA_CASE),
                                NAMED(QZ_COMPUTATION_STRATEGY_FG_MA_OFFSET),
                                NAMED(QZ_COMPUTATION_STRATEGY_FG_GAP_TO_CONTOUR_MAX_DISTANCE),
                                NAMED(QZ_GLOBAL_STRATEGY__PROCESSING_NAME),
                                NAMED(QZ_GLOBAL_STRATEGY__ALWAYS_DUMP_INITIAL_DATA),
                                NAMED(QZ_GLOBAL_STRATEGY__ALWAYS_DUMP_INTERMEDIATE_DATA),
                                NAMED(QZ_GLOBAL_STRATEGY__ALWAYS_DUMP_RESULTS),
                                NAMED(QZ_GLOBAL_STRATEGY__KEEP_DATA_IN_CASE_OF_ERROR),
                                NAMED(QZ_GLOBAL_STRATEGY__KEEP_PROCESSED_INPUT),
                                NAMED(QZ_GLOBAL_STRATEGY__LOG_LEVEL),
                                NAMED(QZ_GLOBAL_STRATEGY__LOG_IN_FILE),
                                NAMED(QZ_GLOBAL_STRATEGY__LOG_ON_CONSOLE),
                                NAMED(QZ_GLOBAL_STRATEGY__DEBUG_MODE),
                                NAMED(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY),
                                NAMED(QZ_GLOBAL_STRATEGY__CREATE_SPECIFIC_SUBFOLDER),
                                NAMED(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION),
                                NAMED(QZ_GLOBAL_STRATEGY__ACCURATE_CALCULATION),
                                NAMED(QZ_COMPUTATION_STRATEGY__CHECK_BEST_PLANE_STABILITY),
                                NAMED(QZ_COMPUTATION_STRATEGY__FILTER_CLOUD_WITH_DISTANCE),
                                NAMED(QZ_COMPUTATION_STRATEGY_FG_GAP_TO_CONTOUR_MAX_DISTANCE_EXPLODE),
                                NAMED(QZ_COMPUTATION_STRATEGY_INVDIRECTION_OFFSET),
                                NAMED(QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA),
                                NAMED(QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA_PC_WORST_POINTS_TO_SUPPRESS),
                                NAMED(QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA_TOLERANCE),
                                NAMED(QZ_COMPUTATION_STRATEGY__FORCE_MIN_PERCENTAGE_OF_POINT_REPARTITION),
                                NAMED(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ON_REFINED_SPLINE),
                                NAMED(QZ_COMPUTATION_STRATEGY__FORCE_SECTOR_NUMBER),
                                NAMED(QZ_COMPUTATION_STRATEGY__SECTOR_NUMBER),
                                NAMED(QZ_COMPUTATION_STRATEGY__SECTOR_EXTRACTION_NUMBER),
                                NAMED(QZ_COMPUTATION_STRATEGY__FORCE_METHOD_IN_SECTOR),
                                NAMED(QZ_COMPUTATION_STRATEGY__BESTFIT_METHOD),
                                NAMED(QZ_COMPUTATION_STRATEGY__FORCE_FEATURE_POINT_EXTRACTION_METHOD),
                                NAMED(QZ_COMPUTATION_STRATEGY__FORCE_NUMBER_OF_SEGMENTS_ALONG_X),
                                NAMED(QZ_COMPUTATION_STRATEGY__FORCE_NUMBER_OF_SEGMENTS_ALONG_Y),
                                NAMED(QZ_COMPUTATION_STRATEGY__ANGLE_IN_DEGREES_TO_FILTER_HOLE_WALL_NORMALS),
                                NAMED(QZ_COMPUTATION_STRATEGY__ANGLE_IN_DEGREES_TO_FILTER_RING_BAND_NORMALS)};

// Kept apart from the surface points because the search sees only numbers: if MASTER_REP_PT1 and
// REFERENCE_PT had the same one, a joint table would name both after whichever row came first.
constexpr Named ContourPoints[] = {NAMED(MASTER_REP_PT1), NAMED(MASTER_REP_PT2), NAMED(MASTER_GAP_PT),
                                   NAMED(GAUGE_REP_PT1),  NAMED(GAUGE_REP_PT2),  NAMED(GAUGE_GAP_PT)};

// The planes CORNER_PLN and SECTION_PLN stand among the points because their getter takes both
// kinds as SurfacePointTypeId.
constexpr Named SurfacePoints[] = {NAMED(REFERENCE_PT),
                                   NAMED(PRE_PROBING_PT1),
                                   NAMED(PRE_PROBING_PT2),
                                   NAMED(PRE_PROBING_FORM_PT1),
                                   NAMED(PRE_PROBING_FORM_PT2),
                                   NAMED(PRE_PROBING_MID_PT),
                                   NAMED(PRE_PROBING_TNG_PT),
                                   NAMED(PRE_PROBING_CUT_PT),
                                   NAMED(FORM_PT1),
                                   NAMED(FORM_PT2),
                                   NAMED(CORNER_PT),
                                   NAMED(CORNER_PLN),
                                   NAMED(CORNER_TNG_PT),
                                   NAMED(MID_PT),
                                   NAMED(EDGE_MID_PT),
                                   NAMED(TNG_PT),
                                   NAMED(MID_TNG_PT),
                                   NAMED(CUT_PT),
                                   NAMED(ON_SECTION_PT),
                                   NAMED(SECTION_PLN)};

// A single row is still an array, so that it goes through the same search. Another line type only
// needs a further row in the braces.
constexpr Named Lines[] = {NAMED(LINE_FOR_RIGHT_ANGLE_COMPUTATION)};

#undef NAMED

// Gives the text of the first row with this number, or else the fallback. The span takes its
// length from the array at the call, so there is no count to update when a table grows. The
// fallback must not be null, because the getters build a std::string from the result.
const char* NameOf(std::uint32_t id, std::span<const Named> names, const char* unknown) {
    // A walk from the front needs neither sorted rows nor numbers without gaps. If two rows had
    // the same number, the earlier would win.
    for (const Named& entry : names)
        if (entry.Id == id) return entry.Name;
    // Reached when no row matched, or for an empty span. The number isn't part of the answer, so a
    // caller who wants it in the log must add it.
    return unknown;
}

}  // namespace

// Copies the literal into a string that the caller owns. An unknown id isn't an error here, which
// suits ThrowUnsupported: it can name any refused code while it builds its own exception.
std::string ProcessingSpecificities::GetProcessingName(ProcessingName id) {
    // The id turns into its number without a cast, so the compiler doesn't check that table and id
    // type belong together. Keep the pairing right by hand when adding a getter.
    return NameOf(id, Processings, "unknown_processing");
}

std::string ProcessingSpecificities::GetExitCodeName(ExitCode id) { return NameOf(id, ExitCodes, "unknown_exit_code"); }

std::string ProcessingSpecificities::GetInputParameterName(InputParameterId id) {
    return NameOf(id, Parameters, "unknown_input_parameter");
}

// The fallback speaks of a contour type, after the id type, although the rows are points.
std::string ProcessingSpecificities::GetContourTypeName(ContourOutputTypeId id) {
    return NameOf(id, ContourPoints, "unknown_contour_type");
}

// Each getter has its own fallback, so an unknown id in a log still shows its kind:
// "unknown_surface_point" here, "unknown_line_type" for the next.
std::string ProcessingSpecificities::GetSurfacePointTypeName(SurfacePointTypeId id) {
    return NameOf(id, SurfacePoints, "unknown_surface_point");
}

// With one row in the table, any number but that of LINE_FOR_RIGHT_ANGLE_COMPUTATION gives the
// fallback.
std::string ProcessingSpecificities::GetInputLineDataTypeName(LineForSplineComputationTypeId id) {
    return NameOf(id, Lines, "unknown_line_type");
}

}  // namespace kyl::Data::Feature::QZMM
