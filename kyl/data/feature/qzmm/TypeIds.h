// The roles of the points and lines that the automotive processing takes and gives. They stand in files.
#pragma once

#include <cstdint>

namespace kyl::Data::Feature::QZMM {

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
