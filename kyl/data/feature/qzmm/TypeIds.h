// The ids of the automotive processing: what is run, how it ends, its parameters, and the roles of the points and lines
// that it takes and gives. They stand in files.
#pragma once

#include <cstdint>

namespace kyl::Data::Feature::QZMM {

enum ProcessingName : std::uint32_t {
    QZ_PROCESSING_NONE = 0,
    // MF_SurfacePoint
    QZ_PROCESSING_AA = 1,
    // MF_ExtendedSurfacePoint; BB, BC, BG and BO are refused
    QZ_PROCESSING_AC = 2,
    QZ_PROCESSING_BA = 3,
    QZ_PROCESSING_BB = 4,
    QZ_PROCESSING_BC = 5,
    QZ_PROCESSING_BD = 6,
    QZ_PROCESSING_BF = 7,
    QZ_PROCESSING_BG = 8,
    QZ_PROCESSING_BH = 9,
    QZ_PROCESSING_BM = 10,
    QZ_PROCESSING_BN = 11,
    QZ_PROCESSING_BO = 12,
    QZ_PROCESSING_BP = 13,
    QZ_PROCESSING_BK = 14,
    // MF_Circle. From here to 50: "m" measures on the wall of the feature, "nm" where no wall was scanned
    QZ_PROCESSING_CAnm = 15,
    QZ_PROCESSING_CAm = 16,
    QZ_PROCESSING_CBnm = 17,
    QZ_PROCESSING_CBm = 18,
    QZ_PROCESSING_CDnm = 19,
    QZ_PROCESSING_CDm = 20,
    // MF_RoundSlot
    QZ_PROCESSING_DGnm = 21,
    QZ_PROCESSING_DGm = 22,
    QZ_PROCESSING_DHnm = 23,
    QZ_PROCESSING_DHm = 24,
    QZ_PROCESSING_DInm = 25,
    QZ_PROCESSING_DIm = 26,
    // MF_SquareSlot
    QZ_PROCESSING_EGnm = 27,
    QZ_PROCESSING_EGm = 28,
    QZ_PROCESSING_EHnm = 29,
    QZ_PROCESSING_EHm = 30,
    QZ_PROCESSING_EInm = 31,
    QZ_PROCESSING_EIm = 32,
    // MF_RegularPolygon
    QZ_PROCESSING_GAnm = 33,
    QZ_PROCESSING_GAm = 34,
    QZ_PROCESSING_GBnm = 35,
    QZ_PROCESSING_GBm = 36,
    QZ_PROCESSING_GDnm = 37,
    QZ_PROCESSING_GDm = 38,
    // MF_Circle
    QZ_PROCESSING_HAnm = 39,
    QZ_PROCESSING_HAm = 40,
    QZ_PROCESSING_HBnm = 41,
    QZ_PROCESSING_HBm = 42,
    QZ_PROCESSING_HDnm = 43,
    QZ_PROCESSING_HDm = 44,
    // MF_RoundSlot
    QZ_PROCESSING_IGnm = 45,
    QZ_PROCESSING_IGm = 46,
    QZ_PROCESSING_IHnm = 47,
    QZ_PROCESSING_IHm = 48,
    QZ_PROCESSING_IInm = 49,
    QZ_PROCESSING_IIm = 50,
    // MF_Cone (LA, LF), MF_Sphere (LC) and MF_Cylinder
    QZ_PROCESSING_LA = 51,
    QZ_PROCESSING_LB = 52,
    QZ_PROCESSING_LC = 53,
    QZ_PROCESSING_LD = 54,
    QZ_PROCESSING_LE = 55,
    QZ_PROCESSING_LF = 56,
    QZ_PROCESSING_LG = 57,
    QZ_PROCESSING_LH = 58,
    QZ_PROCESSING_LEH = 59,
    // MF_Contour: NA is the flush, the others are gaps
    QZ_PROCESSING_MA = 60,
    QZ_PROCESSING_MB = 61,
    QZ_PROCESSING_MC = 62,
    QZ_PROCESSING_NA = 63,
    QZ_PROCESSING_MD = 66,
};

enum ExitCode : std::uint32_t {
    QZ_EXIT_CODE__OK = 0,
    QZ_EXIT_CODE__OK_WITH_WARNING = 1,  // there was an error, and the run was forced to go on
    QZ_EXIT_CODE__UNKNOWN_ERROR = 2,
    QZ_EXIT_CODE__CRITICAL_ERROR = 3,
    QZ_EXIT_CODE__IMPOSSIBLE_TO_READ_FILE = 5,
    QZ_EXIT_CODE__IMPOSSIBLE_TO_WRITE_IN_OUTPUT_DIRECTORY = 6,
    QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_PARAMETER = 7,
    QZ_EXIT_CODE__MISSING_MANDATORY_INPUT_DATA = 8,
    QZ_EXIT_CODE__MISSING_SETTING = 9,
    QZ_EXIT_CODE__BAD_INPUT_PARAMETER = 10,
    QZ_EXIT_CODE__BAD_INPUT_DATA = 11,
    QZ_EXIT_CODE__POINT_CLOUD_EXTRACTION = 12,
    QZ_EXIT_CODE__NO_POINTS_TO_PROCESS = 13,
    QZ_EXIT_CODE__NOT_ENOUGH_POINTS_TO_PROCESS = 14,
    QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA = 15,
    QZ_EXIT_CODE__MESH_CREATION = 16,
    QZ_EXIT_CODE__NO_VERTICES_OR_TRIANGLES = 17,
    QZ_EXIT_CODE__IMPOSSIBLE_TO_PROJECT = 18,
    QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_POINTS = 19,
    QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_PLANE = 20,
    QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS = 21,
    QZ_EXIT_CODE__CANNOT_EVALUATE_INNER_WALL_CYLINDER = 22,
    QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE = 23,
};

// Above each parameter stand its type, its default if it has one, and its meaning. Lengths are in the unit of the data;
// the defaults are meant for millimetres.
enum InputParameterId : std::uint32_t {
    // bool = false: work on the whole cloud, not on a sphere around the nominal point
    QZ_CLOUD_EXTRACTION_STRATEGY__USE_COMPLETE_CLOUD = 0,
    // double = 1.0: the radius of that sphere
    QZ_CLOUD_EXTRACTION_STRATEGY__SPHERE_SIZE = 1,
    // int = 10: the fewest points to work on
    QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE = 2,
    // double = 0.3: the largest mean spacing of the points
    QZ_COMPUTATION_STRATEGY__MAX_AVERAGE_DISTANCE = 3,
    // double = 0.8: the share of the outline that must have points, where no wall is scanned
    QZ_COMPUTATION_STRATEGY__MIN_PERCENTAGE_OF_POINT_REPARTITION = 4,
    // double = 1.0: the largest distance between neighbours
    QZ_COMPUTATION_STRATEGY__MAX_DISTANCE_PT_PT = 5,
    // vector: moves the data for the run; the result is moved back
    QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT = 6,
    // double: unused
    QZ_COMPUTATION_STRATEGY__REDUCE_POINT_CLOUD = 7,
    // double: of smoothed meshes and sections from the points
    QZ_COMPUTATION_STRATEGY__MAX_DEVIATION = 8,
    // double: the ring band begins so far from the nominal outline
    QZ_COMPUTATION_STRATEGY__R1 = 9,
    // double: and ends so far from it
    QZ_COMPUTATION_STRATEGY__R2 = 10,
    // double: the same for the top plane of a stud
    QZ_COMPUTATION_STRATEGY__R3 = 11,
    // double: and for what holds the stud
    QZ_COMPUTATION_STRATEGY__R4 = 12,
    // double: the wall is measured from this depth
    QZ_COMPUTATION_STRATEGY__H1 = 13,
    // double: to this one
    QZ_COMPUTATION_STRATEGY__H2 = 14,
    // double: the same from the top plane
    QZ_COMPUTATION_STRATEGY__H3 = 15,
    // double
    QZ_COMPUTATION_STRATEGY__H4 = 16,
    // double: of a thread
    QZ_COMPUTATION_STRATEGY__FEATURE_ELEVATION = 17,
    // bool = false: points are computed each by itself, not on the section plane
    QZ_COMPUTATION_STRATEGY__IS_A_FLIPPED_CONTOUR = 18,
    // int = 5: unused
    QZ_COMPUTATION_STRATEGY__MAX_NUMBER_OF_ITERATION = 19,
    // double = 2.0: a result farther from the nominal is computed again
    QZ_COMPUTATION_STRATEGY__MAX_DEVIATION_BETWEEN_NOMINAL_AND_COMPUTED_FEATURES = 20,
    // any: unused
    QZ_COMPUTATION_STRATEGY__INITIAL_TARGET_TRANSLATION = 21,
    // double = 0.3: moves the cut points of BK
    QZ_COMPUTATION_STRATEGY__OFFSET_PROBING_POINT = 22,
    // vector: of the sheet, where the feature is not at right angles to it
    QZ_COMPUTATION_STRATEGY__NOMINAL_PLANE_NORMAL = 23,
    // double = 0.9: for removing noise
    QZ_COMPUTATION_STRATEGY__SAFETY_RATIO = 24,
    // double = 0.9: of perimeters, for shapes to count as alike
    QZ_COMPUTATION_STRATEGY__MIN_SHAPE_COMPATIBILITY_RATIO = 25,
    // double = 5.0: points so near to the additional data are removed
    QZ_COMPUTATION_STRATEGY__CLEANING_DISTANCE = 26,
    // bool: false: exact data; if absent, true unless there are only meshes
    QZ_COMPUTATION_STRATEGY__NOISY_DATA = 27,
    // bool: a hole, not a stud
    QZ_COMPUTATION_STRATEGY__IS_INNER_FEATURE = 28,
    // bool = false: a wall keeps dust, the far skin of the sheet, and points that face away. The code LH sets it
    QZ_COMPUTATION_STRATEGY__DO_NOT_FILTER_CLOUD = 29,
    // bool = false: the fit takes the normal of the best plane
    QZ_COMPUTATION_STRATEGY__NEED_TO_FORCE_BEST_FIT_NORMAL = 30,
    // bool = true: the section is cut from a mesh, not drawn through points
    QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH = 31,
    // double = 2.0: of the slab of points
    QZ_COMPUTATION_STRATEGY_FG_TOTAL_THICKNESS_FOR_ACTUAL_SECTION = 32,
    // int = 0
    QZ_COMPUTATION_STRATEGY_FG_NA_CASE = 33,
    // double = 0.0
    QZ_COMPUTATION_STRATEGY_FG_NA_OFFSET = 34,
    // int = 0
    QZ_COMPUTATION_STRATEGY_FG_MA_CASE = 35,
    // double = 0.0
    QZ_COMPUTATION_STRATEGY_FG_MA_OFFSET = 36,
    // double = 0.1
    QZ_COMPUTATION_STRATEGY_FG_GAP_TO_CONTOUR_MAX_DISTANCE = 37,
    // ProcessingName = 0: see SetProcessingName
    QZ_GLOBAL_STRATEGY__PROCESSING_NAME = 38,
    // bool = false
    QZ_GLOBAL_STRATEGY__ALWAYS_DUMP_INITIAL_DATA = 39,
    // bool = false
    QZ_GLOBAL_STRATEGY__ALWAYS_DUMP_INTERMEDIATE_DATA = 40,
    // bool = false
    QZ_GLOBAL_STRATEGY__ALWAYS_DUMP_RESULTS = 41,
    // bool = false
    QZ_GLOBAL_STRATEGY__KEEP_DATA_IN_CASE_OF_ERROR = 42,
    // bool = false
    QZ_GLOBAL_STRATEGY__KEEP_PROCESSED_INPUT = 43,
    // Verbosity = 0: see SetLogLevel
    QZ_GLOBAL_STRATEGY__LOG_LEVEL = 44,
    // bool = true
    QZ_GLOBAL_STRATEGY__LOG_IN_FILE = 45,
    // bool = true
    QZ_GLOBAL_STRATEGY__LOG_ON_CONSOLE = 46,
    // bool = false: logs and dumps everything, and saves the input as a .qzi file
    QZ_GLOBAL_STRATEGY__DEBUG_MODE = 47,
    // path = "QZMM" in the temporary folder
    QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY = 48,
    // bool = true: one for each run
    QZ_GLOBAL_STRATEGY__CREATE_SPECIFIC_SUBFOLDER = 49,
    // bool = false: go on after errors where that is possible
    QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION = 50,
    // bool = true: allow the second computation
    QZ_GLOBAL_STRATEGY__ACCURATE_CALCULATION = 51,
    // bool = false
    QZ_COMPUTATION_STRATEGY__CHECK_BEST_PLANE_STABILITY = 1001,
    // bool = false
    QZ_COMPUTATION_STRATEGY__FILTER_CLOUD_WITH_DISTANCE = 1002,
    // double = 0.5: points farther apart belong to two parts
    QZ_COMPUTATION_STRATEGY_FG_GAP_TO_CONTOUR_MAX_DISTANCE_EXPLODE = 1003,
    // bool = false: inverts the direction of the elevation
    QZ_COMPUTATION_STRATEGY_INVDIRECTION_OFFSET = 1004,
    // bool = false: keep only what lies around the feature
    QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA = 1005,
    // double = 0.1: the share that may be dropped
    QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA_PC_WORST_POINTS_TO_SUPPRESS = 1006,
    // double = 1e-05: points farther from the nominal feature may be
    QZ_COMPUTATION_STRATEGY__FILTER_ADDITIONAL_DATA_TOLERANCE = 1007,
    // bool = false: already in the first computation
    QZ_COMPUTATION_STRATEGY__FORCE_MIN_PERCENTAGE_OF_POINT_REPARTITION = 1008,
    // bool = false
    QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ON_REFINED_SPLINE = 1009,
    // bool = false
    QZ_COMPUTATION_STRATEGY__FORCE_SECTOR_NUMBER = 1010,
    // int = 360
    QZ_COMPUTATION_STRATEGY__SECTOR_NUMBER = 1011,
    // int = 36
    QZ_COMPUTATION_STRATEGY__SECTOR_EXTRACTION_NUMBER = 1012,
    // int = -1: -1: not forced
    QZ_COMPUTATION_STRATEGY__FORCE_METHOD_IN_SECTOR = 1013,
    // int = -1: -1: not forced
    QZ_COMPUTATION_STRATEGY__BESTFIT_METHOD = 1014,
    // int = 0: the innermost points around the centre, but for long slots those by distance from the nominal outline;
    // 1: always by distance; others: always around the centre
    QZ_COMPUTATION_STRATEGY__FORCE_FEATURE_POINT_EXTRACTION_METHOD = 1015,
    // int = 2
    QZ_COMPUTATION_STRATEGY__FORCE_NUMBER_OF_SEGMENTS_ALONG_X = 1016,
    // int = 5
    QZ_COMPUTATION_STRATEGY__FORCE_NUMBER_OF_SEGMENTS_ALONG_Y = 1017,
    // double = 90.0
    QZ_COMPUTATION_STRATEGY__ANGLE_IN_DEGREES_TO_FILTER_HOLE_WALL_NORMALS = 1018,
    // double = 90.0
    QZ_COMPUTATION_STRATEGY__ANGLE_IN_DEGREES_TO_FILTER_RING_BAND_NORMALS = 1019,
};

// An int without a name or a default, whose bits switch diagnostics on.
inline constexpr InputParameterId DiagnosticsParameter{1000};

enum ContourInputTypeId : std::uint32_t { NOMINAL_MASTER_PT = 0, ACTUAL_MASTER_PT = 1 };

enum ContourOutputTypeId : std::uint32_t {
    MASTER_REP_PT1 = 0,
    MASTER_REP_PT2 = 1,
    MASTER_GAP_PT = 2,
    GAUGE_REP_PT1 = 3,
    GAUGE_REP_PT2 = 4,
    GAUGE_GAP_PT = 5,
};

enum SurfacePointTypeId : std::uint32_t {
    REFERENCE_PT = 0,
    PRE_PROBING_PT1 = 1,
    PRE_PROBING_PT2 = 2,
    PRE_PROBING_FORM_PT1 = 3,
    PRE_PROBING_FORM_PT2 = 4,
    PRE_PROBING_MID_PT = 5,
    PRE_PROBING_TNG_PT = 6,
    PRE_PROBING_CUT_PT = 7,
    FORM_PT1 = 8,
    FORM_PT2 = 9,
    CORNER_PT = 10,
    CORNER_PLN = 11,
    CORNER_TNG_PT = 12,
    MID_PT = 13,
    EDGE_MID_PT = 14,
    TNG_PT = 15,
    MID_TNG_PT = 16,
    CUT_PT = 17,
    ON_SECTION_PT = 18,
    SECTION_PLN = 19,
};

enum LineForSplineComputationTypeId : std::uint32_t { LINE_FOR_RIGHT_ANGLE_COMPUTATION = 4 };  // 0 to 3 have no names

}  // namespace kyl::Data::Feature::QZMM
