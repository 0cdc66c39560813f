// Takes vertices out of a polyline, always the one nearest to the segment that joins its neighbours.
//
// An open polyline keeps its ends, and a closed one three vertices, however few are asked for. What remains are
// positions, each with the value -1.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Deformation {

struct ReduceMultiline {
    struct Input {
        // No vertex goes that lies farther from that segment. Those that went before aren't measured again, so along
        // a curve the result may stray somewhat farther from the input.
        double Deviation = 0.0;
        std::uint32_t NbPoint = 0;  // at which to stop, with the repeated one of a closed polyline; 0: no such number
        // Fits a line to the input between each two vertices that remain, and moves those to where the lines meet, if
        // that is nearer than the deviation. The ends of an open polyline go to the ends of their lines, however far;
        // the start of a closed one may go as far as half of its shorter segment.
        bool OptimizePointPosition = false;
        Thermometer* Thermo = nullptr;
    };
    struct InOut {
        Data::Line::Multiline& Multiline;  // after a failure as before
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,   // fewer than three, without the repeated one
        InvalidDeviation = 2,  // not above 0
        InvalidNbPoint = 3,    // more than there are
        RemovalFailed = 4,     // reserved: every vertex that may go has two neighbours
        UnexpectedError = 5,
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
