// A first segment is fitted at the seed. Beyond each end of the chain, cylinders are tried in a fan of directions; the
// fullest one that looks like a line seeds the next segment. The points of each segment leave the cloud and its octree
// until the chain is done, so that it never runs back along itself.
#include "kyl/algo/extraction/line/ExtractLineSection.h"

#include "kyl/algo/extraction/line/ExtractLineEngine.h"
#include "kyl/algo/extraction/line/ExtractLineHelper.h"
#include "kyl/algo/extraction/line/LineSection.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {
namespace {

using Input = ExtractLineSection::Input;
using Output = ExtractLineSection::Output;
using ExitCode = ExtractLineSection::ExitCode;
using FitCode = ExtractLineFromCloud::ExitCode;

// ---- Following

// A chain that grows at one end.
struct SetOfLineSegConstructor : LineSection {
    // The end by which a new segment joins it: with its End at the front, with its Start at the back.
    Side CurrentSide = Side::End;

    bool IsAtFront() const { return CurrentSide == Side::End; }
    const LineSegmentation& Outermost() const { return IsAtFront() ? Segments.front() : Segments.back(); }
    const GPointDouble& Tip() const { return IsAtFront() ? Outermost().Start : Outermost().End; }
    GVector3 Outwards() const { return IsAtFront() ? -Outermost().GetDirection() : Outermost().GetDirection(); }
    // The middle of its points from so far behind the tip on. Where a line bends, the tip lies beside them: on a chord.
    GPointDouble LastPoints(double behind) const {
        GBBox last;
        for (const GPointDouble& p : Outermost().Cloud)
            if (Dot(p - Tip(), Outwards()) > -behind) last.Update(p);
        return last.IsValid() ? last.GetCenter() : Tip();
    }
    void Add(LineSegmentation segment) {
        Segments.insert(IsAtFront() ? Segments.begin() : Segments.end(), std::move(segment));
    }
};

// Gives a cloud its points back, also after an exception. Its octree follows.
class PointsOnLoan {
public:
    explicit PointsOnLoan(GCloud& cloud) : m_Cloud(cloud), m_Before(cloud) {
        for (const auto* const subset : cloud.GetSubsets()) m_Bits.push_back(subset->GetBitTableConst());
    }
    PointsOnLoan(const PointsOnLoan&) = delete;
    ~PointsOnLoan() {
        for (unsigned s = 0; s < m_Bits.size(); ++s) GiveBack(s);
    }
    PointCloud Taken() const {
        GCloud taken(m_Before);
        taken -= m_Cloud;
        return taken;
    }

private:
    void GiveBack(unsigned subset) noexcept try {
        m_Cloud.ApplyBitTable(m_Bits[subset], subset);
    } catch (...) {  // there is no memory for another copy of the bits, and the octree is gone
        HandleException();
        m_Cloud.GetSubsets()[subset]->ApplyBitTable(std::move(m_Bits[subset]));
    }

    GCloud& m_Cloud;
    const GCloud m_Before;
    std::vector<Collection::LightTableOfBit> m_Bits;  // of its subsets
};

ExitCode AsSectionCode(FitCode code) {
    switch (code) {
        case FitCode::InvalidParameter:
            return ExitCode::InvalidParameter;
        case FitCode::NotALine:
            return ExitCode::NotALine;
        case FitCode::NotEnoughPointsNearSeed:
            return ExitCode::NotEnoughPointsNearSeed;
        default:
            return ExitCode::LineNotFound;
    }
}

class ExtractLineSection_internal {
public:
    ExtractLineSection_internal(const Input& input, PointCloud& cloud)
        : m_Cloud(cloud),
          m_Width(input.Width),
          m_Length(input.Length < 0.0 ? input.Width : input.Length),
          m_Step(input.Step < 0.0 ? 2.0 * input.Width : input.Step) {}

    // Fills the output's remaining points and those of the section.
    ExitCode FollowSections(const GPointDouble& seed, LineSection& section, Output& output, Thermometer* progress) {
        if (m_Cloud.IsEmpty() || !(m_Width > 0.0) || !(m_Step > 0.0)) return ExitCode::InvalidParameter;
        General::ThermProgress sides(progress, 2);
        auto [first, code] = FitSegment(seed, nullptr);
        if (code != FitCode::Success) return AsSectionCode(code);

        const PointsOnLoan loan(m_Cloud.Convert());
        Take(std::move(first));
        for (const Side side : {Side::End, Side::Start}) {
            m_Chain.CurrentSide = side;
            // Each segment takes points away, so this ends.
            while (std::optional<LineSegmentation> next = NextSegment()) Take(std::move(*next));
            sides.Progress(sides.GetStep(), ProgressMode::Increment);
        }
        section.Segments = std::move(m_Chain.Segments);
        output.RemainingPoints = m_Cloud.Clone();
        output.SectionPoints = loan.Taken();
        return ExitCode::Success;
    }

private:
    // Where a line bends, the fit's first and narrower cylinders leave some of its points. They aren't another line.
    void Take(LineSegmentation segment) {
        m_Cloud.Convert() -= segment.Cloud.Convert();
        m_Cloud.Convert() -=
            ExtractLineHelper::PointsAlong(m_Cloud, segment.Start, segment.End, segment.Width).Convert();
        m_Chain.Add(std::move(segment));
    }

    Result<LineSegmentation, FitCode> FitSegment(const GPointDouble& seed, const PickedPoints* preselection) const {
        const ExtractLineFromCloud::Input input{m_Cloud, seed, m_Width, m_Length};
        ExtractLineFromCloud::Output unused;
        ExtractLineFromCloud_internal extractor(input, unused, preselection);
        const FitCode code = extractor.ExtractLine(false);
        return {code == FitCode::Success ? extractor.GetSegment() : LineSegmentation(), code};
    }

    // The points of the fullest cylinder of the fan that lie along it; of equal ones the first.
    PickedPoints NextSectionSeed() const {
        constexpr double Degrees[] = {0, 90, -90, -45, 45, 135, -135, -22.5, 22.5, -67.5, 67.5, -112.5, 112.5};
        constexpr double Margin = 1.0 + 1e-9;  // for rounding
        const GPointDouble start = m_Chain.LastPoints(m_Length / 4.0);
        const PickedPoints around = PickInBall(m_Cloud, start, std::hypot(m_Step, m_Width / 2.0) * Margin);
        PickedPoints best;
        for (const double degrees : Degrees) {
            Matrix3x3 turn;
            turn.InitRotOz(degrees * Degree);
            const GVector3 direction = turn * m_Chain.Outwards();
            PickedPoints points = PickInCylinder(around, start, start + direction * m_Step, m_Width);
            if (points.size() > best.size() && ExtractLineHelper::IsLineShaped(points, m_Width, &direction)) {
                best = std::move(points);
            }
        }
        return best;
    }

    std::optional<LineSegmentation> NextSegment() const {
        constexpr double Shortest = 1.25, WidestGap = 2.5;  // times the length of the fit's steps
        constexpr double CosineOfTurningBack = -0.8;        // beyond the fan's 135 degrees

        const PickedPoints ahead = NextSectionSeed();
        if (ahead.size() < 3) return {};
        auto [segment, code] = FitSegment(CentreOfBox(ahead), &ahead);
        if (code != FitCode::Success || segment.GetLength() < Shortest * m_Length) return {};

        segment.ReorderExtremities(m_Chain.CurrentSide, m_Chain.Tip());
        const GPointDouble& joint = m_Chain.IsAtFront() ? segment.End : segment.Start;
        const GVector3 u = segment.GetDirection(), v = m_Chain.Outermost().GetDirection();
        if ((joint - m_Chain.Tip()).Length() > WidestGap * m_Length || u.x * v.x + u.y * v.y < CosineOfTurningBack)
            return {};
        return std::move(segment);
    }

    PointCloud& m_Cloud;
    const double m_Width, m_Length, m_Step;
    SetOfLineSegConstructor m_Chain;
};

// ---- Corners

// Moves the end of one and the start of the other to where their lines cross, if that is near to both: within so many
// parts of the shorter one.
bool EndsMeet(LineSegmentation& a, LineSegmentation& b, double parts) {
    GPointDouble crossing;
    if (Math::Intersection::IntLine3D(crossing, a.Start, a.End, b.Start, b.End, 0.0) == 0) return false;
    const double reach = std::min(a.GetLength(), b.GetLength()) / parts;
    if (!((a.End - crossing).Length() < reach && (b.Start - crossing).Length() < reach)) return false;
    a.End = b.Start = crossing;
    return true;
}

std::optional<GPointDouble> ProjectOnSegment(const GPointDouble& p, const LineSegmentation& segment) {
    GPointDouble foot;
    const double t =
        Math::Projection::ProjPtLine(foot, p, segment.Start, segment.End, Math::Projection::WriteFoot::Always);
    return t >= 0.0 && t <= 1.0 ? std::optional(foot) : std::nullopt;
}

// The segment from the end of one to the start of the other. Where the two run side by side, it steps across at the
// end of their overlap that has more points, and one of them is shortened to there.
LineSegmentation BridgeSegments(LineSegmentation& a, LineSegmentation& b, const PointCloud& cloud, double width) {
    const std::optional<GPointDouble> onB = ProjectOnSegment(a.End, b), onA = ProjectOnSegment(b.Start, a);
    if (onA && onB) {
        if (PickInCylinder(cloud, a.End, *onB, width).size() < PickInCylinder(cloud, b.Start, *onA, width).size()) {
            a.End = *onA;
        } else {
            b.Start = *onB;
        }
    }
    return {width, a.End, b.Start};
}

void CompleteCorners(std::vector<LineSegmentation>& segments, const PointCloud& cloud, double width) {
    if (segments.size() < 2) return;
    for (std::size_t i = 0; i + 1 < segments.size(); ++i) {
        if (EndsMeet(segments[i], segments[i + 1], 3.0)) continue;
        LineSegmentation bridge = BridgeSegments(segments[i], segments[i + 1], cloud, width);
        if (bridge.GetLength() > Math::Utility::s_AbsoluteAccuracy)
            segments.insert(segments.begin() + std::ptrdiff_t(++i), std::move(bridge));
    }
    EndsMeet(segments.back(), segments.front(), 4.0);  // closes a ring
    for (LineSegmentation& segment : segments) segment.UpdateInCloud(cloud);
}

// ---- The whole

Result<Output, ExitCode> Extract(const Input& iParam, const GPointDouble& seed, PointCloud& cloud) {
    Output output;
    LineSection section;
    const ExitCode code =
        ExtractLineSection_internal(iParam, cloud).FollowSections(seed, section, output, iParam.ProgressBar);
    if (code != ExitCode::Success) return {{}, code};
    if (iParam.CornerMode == ExtractLineSection::Corners::Completed || iParam.CornerMode == 2)
        CompleteCorners(section.Segments, cloud, iParam.Width);

    section.toMultiline(output.Polyline);
    for (const LineSegmentation& segment : section.Segments) {
        output.Lines.emplace_back(segment.Start, segment.End);
        output.SectionClouds.push_back(segment.Cloud);
    }
    return {std::move(output), ExitCode::Success};
}

void Translate(Output& output, const GVector3& shift) {
    for (PointCloud& cloud : output.SectionClouds) cloud.Translate(shift);
    for (Data::Feature::FLine& line : output.Lines) line += shift;
    output.RemainingPoints.Translate(shift);
    output.SectionPoints.Translate(shift);
    output.Polyline.Translate(shift);
}

Result<Output, ExitCode> Run(const Input& iParam, ExtractLineSection::InOut& ioParam) {
    if (!iParam.SeedPoint || !ioParam.Cloud) return {{}, ExitCode::InvalidParameter};
    if (!iParam.Recentre) return Extract(iParam, *iParam.SeedPoint, *ioParam.Cloud);

    PointCloud clone = ioParam.Cloud->Clone();
    const GPointDouble centroid = clone.ComputeCentroid();
    const GVector3 shift = centroid.IsValid() ? GVector3(centroid) : GVector3();
    clone.Translate(-shift);
    Result<Output, ExitCode> result = Extract(iParam, *iParam.SeedPoint - shift, clone);
    Translate(result.Output, shift);
    clone.Translate(shift);
    *ioParam.Cloud = clone;
    return result;
}

}  // namespace

Result<Output, ExitCode> ExtractLineSection::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Extraction
