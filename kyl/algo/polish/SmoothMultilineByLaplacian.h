// Smooths a polyline in place, by steps of each point towards the middle of its neighbours. Open ends stay.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Polish {

struct SmoothMultilineByLaplacian {
    enum class Type : std::uint32_t {
        FirstOrder = 0,   // evens out the points; bends shrink
        SecondOrder = 1,  // evens out the curvature; a circle keeps its size
    };
    struct Input {
        double Displacement = 1.0;    // the part of each step that is made, from 0 to 1
        std::uint32_t Intensity = 1;  // the number of steps
        SmoothMultilineByLaplacian::Type Type = Type::FirstOrder;
        double MaxDeviation = 0.0;  // of a point from where it was; 0: any
    };
    struct InOut {
        Data::Line::Multiline& Multiline;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMultiline = 1,
        InvalidDisplacement = 2,
        InvalidIntensity = 3,  // 0, or a negative number that became unsigned
        InvalidMaxDeviation = 4,
        ExceptionCaught = 5,
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Polish
