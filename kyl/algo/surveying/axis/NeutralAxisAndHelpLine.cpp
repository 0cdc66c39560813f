/*
 * Chains the two searches: a help line is taken from the caller or computed, and the axis is then
 * fitted along it. One profile goes by reference through both, so the size that the first
 * estimates is the nominal size from which the second starts. The geometry and the profile are
 * checked before either search, and the exit codes of both are mapped onto one set.
 */
#include "kyl/algo/surveying/axis/NeutralAxisAndHelpLine.h"

#include "kyl/algo/surveying/axis/HelpLine.h"
#include "kyl/algo/surveying/axis/NeutralAxis.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Surveying::NeutralAxis {
namespace {

using namespace Data::Feature;
using Both = NeutralAxisAndHelpLine;
using ExitCode = Both::ExitCode;

// A slot becomes a square, so that ExpectedDiameter, which takes the mean of the sides, gives the
// same value back: 4 makes it 4 by 4, and a circle gets the radius 2.
void SetDiameter(SectionProfile& profile, double diameter) {
    if (auto* const circle = std::get_if<MF_Circle>(&profile)) return circle->SetRadius(MF_NOMINAL, diameter / 2.0);
    std::get<MF_SquareSlot>(profile).SetWidth(MF_NOMINAL, diameter);
    std::get<MF_SquareSlot>(profile).SetLength(MF_NOMINAL, diameter);
}

Result<Multiline, ExitCode> FindHelpLine(const Both::Input& iParam, SectionProfile& profile, Thermometer* gauge) {
    if (iParam.UseGivenHelpLine)
        return {iParam.HelpLine.Clone(), iParam.HelpLine.IsEmpty() ? ExitCode::EmptyGivenHelpLine : ExitCode::Success};

    // An unknown size comes as -1 and is overwritten with the estimate, so whether it was known
    // has to be noted before the call.
    double diameter = ExpectedDiameter(profile);
    const bool isKnown = diameter > 0.0;
    HelpLine::InOut inOut{diameter};
    const auto [found, code] =
        HelpLine::Compute({iParam.Geometry, iParam.SmoothHelpLine, iParam.HighPrecision, gauge}, inOut);
    if (code != HelpLine::ExitCode::Success)
        return {{},
                code == HelpLine::ExitCode::HelpLineNotFound ? ExitCode::HelpLineFailed : ExitCode::UnexpectedError};
    // A fixed profile keeps even an unknown size; a known one needs no writing back.
    if (!isKnown && !iParam.FixedProfileSize) SetDiameter(profile, diameter);
    return {found.HelpLine, ExitCode::Success};
}

Result<Both::Output, ExitCode> Run(const Both::Input& iParam, SectionProfile& profile) {
    if (IsEmpty(iParam.Geometry)) return {{}, ExitCode::EmptyGeometry};
    if (!HasNominal(profile)) return {{}, ExitCode::NoNominalProfile};

    // The shares of the two stages: 1 to 4 gives the help line a fifth of the bar, and a stage
    // that is left out gets 0. FindHelpLine takes its gauge even for a given line, so that the
    // next one belongs to the axis.
    ProgressStages progress(iParam.ProgressBar, {iParam.UseGivenHelpLine ? 0.0 : 1.0, iParam.HelpLineOnly ? 0.0 : 4.0});
    const auto [helpLine, helpCode] = FindHelpLine(iParam, profile, progress.Next());
    if (helpCode != ExitCode::Success) return {{}, helpCode};
    if (iParam.HelpLineOnly) return {{helpLine, std::nullopt}, ExitCode::Success};

    NeutralAxis::InOut inOut{profile};
    const auto [found, code] =
        NeutralAxis::Compute({iParam.Geometry, helpLine, iParam.HighPrecision, iParam.FixedProfileSize,
                              iParam.SectionThickness, iParam.NumberOfSections, iParam.StartDistance, progress.Next()},
                             inOut);
    // FirstAxisNotFound counts against the help line, as the sections across it gave nothing. The
    // default also takes the codes for missing input, which the checks above have already ruled
    // out.
    switch (code) {
        case NeutralAxis::ExitCode::Success:
            return {{iParam.UseGivenHelpLine ? std::nullopt : std::optional(helpLine), found.NeutralAxis},
                    ExitCode::Success};
        case NeutralAxis::ExitCode::FirstAxisNotFound:
            return {{}, ExitCode::HelpLineFailed};
        case NeutralAxis::ExitCode::NeutralAxisNotFound:
            return {{}, ExitCode::NeutralAxisFailed};
        default:
            return {{}, ExitCode::UnexpectedError};
    }
}

}  // namespace

Result<Both::Output, ExitCode> NeutralAxisAndHelpLine::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Profile);
}

}  // namespace kyl::Algo::Surveying::NeutralAxis
