// The centre line of a tunnel, a gallery or a pipe, and the size of its section, from a line that runs roughly along
// it.
//
//     SectionProfile profile = MF_Circle();
//     std::get<MF_Circle>(profile).SetNominal(FCircle({}, GVector3::ZDir, 1.8));
//     NeutralAxis::InOut inOut{profile};
//     const auto [output, code] = NeutralAxis::Compute({.Geometry = scan, .HelpLine = rough}, inOut);
//
// The axis has a vertex for each section to which the profile could be fitted with more than half and less than twice
// the usual size, and runs the way of the help line. Where five sections in a row give none, over half a radius or
// more, it breaks, and only the longest piece is returned. What stands inside is fitted along with the wall, and draws
// the axis towards it: for an exact one, run this again on the lining that TunnelExtractor gives.
#pragma once

#include <cstdint>

#include "kyl/algo/surveying/axis/Structure.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Surveying::NeutralAxis {

struct NeutralAxis {
    struct Input {
        const ScannedGeometry& Geometry;  // only read
        const Multiline& HelpLine;
        // More sections, and of a profile with a size only the points from 0.25 to 0.75 diameters off the line, instead
        // of all within 2.5.
        bool HighPrecision = false;
        bool FixedProfileSize = false;       // only its place is fitted
        double SectionThickness = 0.0;       // in a cloud; 0: twice the spacing of its points
        std::uint32_t NumberOfSections = 0;  // 0: 20, or with high precision 200
        double StartDistance = 0.0;          // along the help line, of the first section
        Thermometer* ProgressBar = nullptr;  // may be null
    };

    struct InOut {
        SectionProfile& Profile;  // unless its size is fixed, the nominal feature gets the mean size of the sections
    };

    struct Output {
        Multiline NeutralAxis;  // empty on failure
    };

    enum class ExitCode : std::uint8_t {
        Success = 0,
        EmptyGeometry = 1,
        NoNominalProfile = 2,
        FirstAxisNotFound = 3,    // from the sections across the help line
        NeutralAxisNotFound = 4,  // from those across the first axis; the profile may have changed
        UnexpectedError = 5,      // or a requested stop
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Surveying::NeutralAxis
