// The centre line and the size of a scanned tunnel or pipe in one call: HelpLine, and then NeutralAxis along it. See
// these two for the options and the limits. The axis is what TunnelExtractor takes. It ends up to a diameter short of
// the structure: AlgoUnroll::ExtendAxis leads it on to both ends.
//
//     SectionProfile profile = MF_Circle();
//     std::get<MF_Circle>(profile).SetNominal(FCircle());  // of unknown size
//     NeutralAxisAndHelpLine::InOut inOut{profile};
//     const auto [output, code] = NeutralAxisAndHelpLine::Compute({.Geometry = scan}, inOut);
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/algo/surveying/axis/Structure.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Surveying::NeutralAxis {

struct NeutralAxisAndHelpLine {
    struct Input {
        ScannedGeometry Geometry;  // only read
        Multiline HelpLine = {};
        bool UseGivenHelpLine = false;  // else one is computed
        std::uint32_t NumberOfSections = 0;
        double SectionThickness = 0.0;
        double StartDistance = 0.0;
        bool HelpLineOnly = false;
        bool SmoothHelpLine = false;
        bool HighPrecision = false;
        bool FixedProfileSize = false;
        Thermometer* ProgressBar = nullptr;  // may be null
    };

    struct InOut {
        // A size that it has is imposed on the help line. Unless it is fixed, an unknown one becomes the estimate of
        // the help line, and in the end any becomes the mean of the sections. A later failure doesn't undo that.
        SectionProfile& Profile;
    };

    struct Output {                            // neither on failure
        std::optional<Multiline> HelpLine;     // a given one only with HelpLineOnly
        std::optional<Multiline> NeutralAxis;  // unless HelpLineOnly
    };

    enum class ExitCode : std::uint8_t {
        Success = 0,
        EmptyGeometry = 1,
        NoNominalProfile = 2,
        EmptyGivenHelpLine = 3,
        HelpLineFailed = 4,  // there is none, or the sections across it give no axis
        NeutralAxisFailed = 5,
        UnexpectedError = 7,  // or a requested stop
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Surveying::NeutralAxis
