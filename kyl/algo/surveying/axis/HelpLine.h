// A first, rough axis of a tunnel or a pipe whose section is about round, and its diameter. NeutralAxis refines it.
//
//     double diameter = 0.0;  // unknown
//     HelpLine::InOut inOut{diameter};
//     const auto [output, code] = HelpLine::Compute({.Geometry = scan}, inOut);
//
// The line has a vertex every diameter or so, and may run either way. It ends up to a diameter short of the structure,
// and within two diameters of an end it is less exact. A straight piece of less than four diameters gets ten vertices
// from end to end. Of a mesh only the vertices count; at most a million points are looked at.
#pragma once

#include <cstdint>

#include "kyl/algo/surveying/axis/Structure.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Surveying::NeutralAxis {

struct HelpLine {
    struct Input {
        const ScannedGeometry& Geometry;     // only read
        bool SmoothHelpLine = false;         // and give it three times the vertices
        bool HighPrecision = false;          // tries one point in a hundred, and at least 1000, instead of 500
        Thermometer* ProgressBar = nullptr;  // may be null
    };

    struct InOut {
        double& Diameter;  // above 0 it is imposed; else it gets the estimate, if any circle was found
    };

    struct Output {
        Multiline HelpLine;  // empty on failure
    };

    enum class ExitCode : std::uint8_t {
        Success = 0,
        EmptyGeometry = 1,
        HelpLineNotFound = 2,  // fewer than two centres
        UnexpectedError = 3,   // or a requested stop
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Surveying::NeutralAxis
