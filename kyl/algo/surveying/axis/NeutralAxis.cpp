// The profile is fitted to sections across the help line, and the centres are joined in their order. Where the help
// line runs askew so do the sections, and they come out too large; so it is done once more, across that first axis.
#include "kyl/algo/surveying/axis/NeutralAxis.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "kyl/algo/section/SectionsAlongCurve.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Surveying::NeutralAxis {
namespace {

using namespace Data::Feature;
using ExitCode = NeutralAxis::ExitCode;
using Section::SectionStart;

// Sections may lie closer together than their centres scatter.
constexpr double WidestGap = 5.0;       // in steps between sections, or half a radius if that is more
constexpr double LeastGuideStep = 0.5;  // in radii

struct FittedSection {  // all 0 when the fit failed
    double Size = 0.0;  // the radius, or half the diagonal
    GPointDouble Centre;
    double Length = 0.0, Width = 0.0;  // of a slot
};

FittedSection Fit(const MF_Circle& profile, const PointCloud& points, bool isSizeFixed) {
    FCircle circle = *profile.getNominal();
    if (circle.InitBest(points, profile.CreateMethod, 0, isSizeFixed ? unsigned(FCircle::FixRadius) : 0u) != 0)
        return {};
    return {circle.Radius, circle.Center};
}

FittedSection Fit(const MF_SquareSlot& profile, const PointCloud& points, bool isSizeFixed) {
    FSquareSlot slot = *profile.getNominal();
    const unsigned fixed = isSizeFixed ? unsigned(FSquareSlot::FixLength | FSquareSlot::FixWidth) : 0u;
    if (slot.InitBest(points, profile.CreateMethod, /*rejectCount=*/0, /*rejected=*/nullptr, /*used=*/nullptr, fixed,
                      /*progress=*/nullptr) != 0)
        return {};
    return {std::hypot(slot.Length, slot.Width) / 2.0, slot.Center, slot.Length, slot.Width};
}

double Mean(std::span<const FittedSection> sections, double FittedSection::*field) {
    double sum = 0.0;
    for (const FittedSection& section : sections) sum += section.*field;
    return sum / double(sections.size());
}

void TakeMeanSize(MF_Circle& profile, const std::vector<FittedSection>& sections) {
    profile.SetRadius(MF_NOMINAL, Mean(sections, &FittedSection::Size));
}

void TakeMeanSize(MF_SquareSlot& profile, const std::vector<FittedSection>& sections) {
    profile.SetWidth(MF_NOMINAL, Mean(sections, &FittedSection::Width));
    profile.SetLength(MF_NOMINAL, Mean(sections, &FittedSection::Length));
}

// The usual size is the median, or of five sections and more the mean of the three or four in the middle.
void KeepUsualSizes(std::vector<FittedSection>& sections) {
    std::vector<FittedSection> sorted = sections;
    std::ranges::stable_sort(sorted, std::greater(), &FittedSection::Size);
    const std::size_t n = sorted.size(), taken = n <= 4 ? 1 : n % 2 == 1 ? 3 : 4;
    const double usual = Mean(std::span(sorted).subspan(n / 2 - taken / 2, taken), &FittedSection::Size);
    std::erase_if(sections, [&](const FittedSection& s) { return s.Size <= usual / 2.0 || s.Size >= 2.0 * usual; });
}

// The longest piece without a gap; empty without two sections in it.
std::vector<GPointDouble> JoinCenters(const std::vector<FittedSection>& sections, double step) {
    if (sections.empty()) return {};
    const double widest = std::max(WidestGap * step, 0.5 * Mean(sections, &FittedSection::Size));
    std::vector<GPointDouble> piece, longest;
    for (const FittedSection& section : sections) {
        if (!piece.empty() && (section.Centre - piece.back()).Length() > widest) piece.clear();
        piece.push_back(section.Centre);
        if (piece.size() > longest.size()) longest = piece;
    }
    return longest.size() > 1 ? longest : std::vector<GPointDouble>();
}

// Sections across an axis that zigzags would stand askew. So vertices that lie close together give way to their means.
Multiline GuideAlong(const std::vector<GPointDouble>& axis, double leastStep) {
    std::vector<GPointDouble> guide{axis.front()};
    GVector3 sum;
    double count = 0.0;
    for (const GPointDouble& p : std::span(axis).subspan(1)) {
        const GVector3 offset = p - guide.back();
        sum += offset, ++count;
        if (offset.Length() < leastStep) continue;
        guide.push_back(guide.back() + sum / count);
        sum = {}, count = 0.0;
    }
    if (guide.back() != axis.back()) guide.push_back(axis.back());
    return Multiline(guide);
}

class AxisSearch {
public:
    AxisSearch(const NeutralAxis::Input& input, const SectionProfile& profile)
        : m_Input(input), m_Profile(profile), m_Geometry(input.Geometry), m_Diameter(ExpectedDiameter(profile)) {
        m_Count = input.NumberOfSections > 0 ? int(input.NumberOfSections) : input.HighPrecision ? 200 : 20;
        if (const PointCloud* const cloud = std::get_if<PointCloud>(&m_Geometry))
            m_Thickness = input.SectionThickness != 0.0 ? input.SectionThickness
                                                        : 2.0 * CloudToolbox::ComputeMeanDistance(*cloud);
    }

    double StepAlong(const Multiline& guide) const { return guide.GetLength() / m_Count; }

    // Those of a usual size, in order.
    std::vector<FittedSection> FitSections(const Multiline& guide, short startMode, Thermometer* gauge) {
        ProgressStages stages(gauge, {0.7, 0.3});
        Data::GComp* const component = std::visit([](auto& g) -> Data::GComp* { return &CoreOf(g); }, m_Geometry);
        const auto lines = Section::ComputeSection(component, guide.Convert(), m_Count, m_Thickness,
                                                   m_Input.StartDistance, m_Diameter > 0.0 ? &m_Diameter : nullptr,
                                                   startMode, stages.Next(), m_Input.HighPrecision);
        ThrowIfStopped(gauge);
        if (!lines || lines->size() == 0) return {};

        General::ThermProgress progress(stages.Next(), lines->size());
        std::vector<FittedSection> sections;
        for (GMultiLine* const line : *lines) {
            progress.Progress(1, ProgressMode::Increment);
            PointCloud points;
            points.Convert() += Multiline(line, Data::Conversion::DontTakeOwnership{});
            const FittedSection section =
                std::visit([&](const auto& shape) { return Fit(shape, points, m_Input.FixedProfileSize); }, m_Profile);
            sections.push_back(std::isfinite(section.Size) ? section : FittedSection());
        }
        KeepUsualSizes(sections);
        return sections;
    }

private:
    const NeutralAxis::Input& m_Input;
    const SectionProfile& m_Profile;
    ScannedGeometry m_Geometry;  // another handle: sections may build the octree
    double m_Diameter;
    double m_Thickness = 0.0;
    int m_Count = 0;
};

Result<NeutralAxis::Output, ExitCode> Run(const NeutralAxis::Input& iParam, SectionProfile& profile) {
    if (IsEmpty(iParam.Geometry)) return {{}, ExitCode::EmptyGeometry};
    if (!HasNominal(profile)) return {{}, ExitCode::NoNominalProfile};

    AxisSearch search(iParam, profile);
    ProgressStages passes(iParam.ProgressBar, {1, 1});
    std::vector<FittedSection> sections = search.FitSections(iParam.HelpLine, SectionStart::AtDistance, passes.Next());
    const std::vector<GPointDouble> first = JoinCenters(sections, search.StepAlong(iParam.HelpLine));
    if (first.empty()) return {{}, ExitCode::FirstAxisNotFound};

    const Multiline guide = GuideAlong(first, LeastGuideStep * Mean(sections, &FittedSection::Size));
    sections = search.FitSections(guide, SectionStart::AtCurveStart, passes.Next());
    if (!iParam.FixedProfileSize && !sections.empty())
        std::visit([&](auto& shape) { TakeMeanSize(shape, sections); }, profile);
    const std::vector<GPointDouble> axis = JoinCenters(sections, search.StepAlong(guide));
    if (axis.empty()) return {{}, ExitCode::NeutralAxisNotFound};
    return {{Multiline(axis)}, ExitCode::Success};
}

}  // namespace

Result<NeutralAxis::Output, ExitCode> NeutralAxis::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Profile);
}

}  // namespace kyl::Algo::Surveying::NeutralAxis
