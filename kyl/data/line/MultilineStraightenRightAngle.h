// Makes the corners of a polyline that are nearly right angles exactly so, and leaves its segments about where they
// were. The ends of an open one stay.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::Deformation {

class MultilineStraightenRightAngle {
public:
    struct Input {
        double Threshold = 0.0;  // how far from a right angle a corner may be, in radians; above 0, at most pi / 4
    };
    struct InOut {
        Data::Line::Multiline& MultilineToStaighten;
    };
    enum class ExitCode {
        Success = 0,
        TooFewPoints = 1,  // three are needed, besides the one that closes
        InvalidThreshold = 2,
        Failure = 3,  // a point isn't finite, or not all corners can be right; the moves made so far stay
    };

    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
