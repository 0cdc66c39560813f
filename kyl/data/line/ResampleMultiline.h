// Two ways to give a polyline other points. It keeps positions only, and stays closed if it was. After a failure it is
// as before.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Deformation {

// Points at equal distances along the polyline; corners between them are cut. The ends of an open polyline stay. A
// closed one begins at the new point nearest to its old start.
struct ResampleMultilineByNumberOfPoints {
    struct Input {
        std::uint32_t NumberOfPoints = 0;  // with the repeated one of a closed polyline; fewer where they fall together
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Line::Multiline& Multiline;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidMultiline = 1,  // without length
        // Below 2, also if a negative one became unsigned; or below 3 for a closed one, of which a point would be left.
        InvalidNumberOfPoints = 2,
        UnexpectedError = 3,
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

// All vertices stay, and segments that are too long are cut into equal pieces.
struct ResampleMultilineBySegmentLength {
    struct Input {
        double MaxSegmentLength = 0.0;  // the length of the whole polyline, or more, leaves it untouched
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Line::Multiline& Multiline;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidMultiline = 1,      // without length
        InvalidSegmentLength = 2,  // below the absolute accuracy
        UnexpectedError = 3,
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
