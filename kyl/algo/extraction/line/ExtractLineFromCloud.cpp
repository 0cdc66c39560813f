// The points around the seed give a direction by principal component analysis. From there cylinders are walked to both
// sides until the points thin out. The ends are then narrowed down by bisection: the last cylinder of each end is taken
// back, and the walk goes on with cylinders half as long, and as wide as the line has proved to be.
#include "kyl/algo/extraction/line/ExtractLineFromCloud.h"

#include "kyl/algo/extraction/line/ExtractLineEngine.h"
#include "kyl/algo/extraction/line/ExtractLineHelper.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Extraction {
namespace {

using Math::Utility::s_AbsoluteAccuracy;
using ExitCode = ExtractLineFromCloud::ExitCode;

constexpr int AtEnd = 0, AtStart = 1;  // the walkers
// The passes are numbered 0 to 3, so a Length of 0.4 is walked with cylinders 0.4, 0.2, 0.1 and
// 0.05 long.
constexpr int AllPasses = 4;           // the last one with an eighth of the length

bool HasSizes(const ExtractLineFromCloud::Input& input) { return input.Width > 0.0 && input.Length > 0.0; }

// Returns how many cylinders went in.
int Walk(const PointCloud& cloud, LineSegmentationConstructor& segment, CylinderSelectionWalker& walker, bool atStart) {
    // Each has a point, and a point lies in two at most.
    const std::size_t most = 2 * cloud.GetPointCount();
    std::size_t count = 0;
    for (; count < most; ++count) {
        LineSegmentationConstructor::ComputeNextCylinderSelection(cloud, segment, walker, segment.Length, atStart);
        // The first cylinder that isn't accepted ends the walk; it enters neither the segment nor
        // the count.
        if (walker.Status != CylinderSelectionStatus::Accepted) break;
        segment.InsertCylinderSelection(walker, atStart);
    }
    return int(count);
}

Result<ExtractLineFromCloud::Output, ExitCode> Run(const ExtractLineFromCloud::Input& iParam) {
    ExtractLineFromCloud::Output output;
    ExtractLineFromCloud_internal engine(iParam, output, nullptr);
    const ExitCode code = engine.ExtractLine(false);
    // The clouds are cut along m_Segment, which is set just on success. After a failure they stay
    // as constructed, and the code tells why.
    if (code == ExitCode::Success) engine.DivideCloud();
    DebugTool::Dump().Multiline("multi", output.Line.GetStart(), output.Line.GetEnd());
    return {std::move(output), code};
}

}  // namespace

ExtractLineFromCloud_internal::ExtractLineFromCloud_internal(const ExtractLineFromCloud::Input& input,
                                                             ExtractLineFromCloud::Output& output,
                                                             const PickedPoints* preselection)
    : m_Input(input), m_Output(output) {
    // With a bad size or an invalid seed nothing is picked and the neighbourhood stays empty.
    // StartLine turns that into an exit code, so the constructor needs none.
    if (preselection && !preselection->empty()) {
        m_Neighbourhood = *preselection;
    } else if (HasSizes(input) && input.SeedPoint.IsValid()) {
        m_Neighbourhood = PickInBall(input.Cloud, input.SeedPoint, input.Length / 2.0);
    }
}

// The neighbourhood serves for the direction alone. The points are then picked anew from the
// cloud, in a cylinder that reaches half a length beyond both ends: with a length of 0.4, by 0.2.
// Both early returns leave Points empty, and StartLine tells them apart by whether the direction
// is valid.
LineSegmentationConstructor ExtractLineFromCloud_internal::InitializeLine() {
    const auto& [cloud, seed, width, length, extractionWidth, fixedCenter, fixedDirection] = m_Input;
    LineSegmentationConstructor segment(seed, length, width, length, fixedCenter, fixedDirection, GVector3(seed));
    segment.Statistics.AddPoints(m_Neighbourhood);
    segment.UpdateDirection();
    if (!segment.Direction.IsValid()) return segment;

    const GVector3 half = segment.Direction * (length / 2.0);
    PickedPoints first = PickInCylinder(cloud, segment.Start - half, segment.End + half, width);
    if (first.size() == 1 && first[0].Place == seed) return segment;
    segment.Start -= half;
    segment.End += half;
    // Points of the neighbourhood that lie in the cylinder too would otherwise weigh twice. The
    // list is moved into the segment last, because the statistics still read it.
    segment.Statistics.Reset();
    segment.Statistics.AddPoints(first);
    segment.Points = std::move(first);
    return segment;
}

Result<std::optional<LineSegmentationConstructor>, ExitCode> ExtractLineFromCloud_internal::StartLine() {
    // The order decides which code wins: an empty cloud with a width of 0 gives InvalidParameter,
    // not EmptyCloud.
    if (!HasSizes(m_Input)) return {{}, ExitCode::InvalidParameter};
    if (m_Input.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    const auto isInFirstPlace = [&](const PickedPoint& p) { return p.Place == m_Neighbourhood[0].Place; };
    // This also holds for an empty neighbourhood, where the test is never called and so element 0
    // is never read. Copies of a single point have no direction either.
    if (std::ranges::all_of(m_Neighbourhood, isInFirstPlace)) return {{}, ExitCode::NotEnoughPointsNearSeed};

    LineSegmentationConstructor segment = InitializeLine();
    // This must come before the test for points, because a segment without a direction has none as
    // well.
    if (!segment.Direction.IsValid()) return {{}, ExitCode::NotALine};
    if (segment.Points.empty()) return {{}, ExitCode::LineNotFound};
    if (!ExtractLineHelper::IsLineShaped(segment.Points, m_Input.Width, nullptr)) return {{}, ExitCode::NotALine};
    return {std::move(segment), ExitCode::Success};
}

// Works from coarse to fine. A pass walks both ways; then the outermost cylinders are taken back,
// and direction and width are fitted again for the next pass, which has half the length. The
// segment, the walkers and the count carry over from pass to pass.
ExitCode ExtractLineFromCloud_internal::ExtractLine(bool singlePass) {
    auto [start, code] = StartLine();
    if (code != ExitCode::Success) return code;
    LineSegmentationConstructor& segment = *start;

    Walkers walkers;
    // Both walks set out from the first cylinder, so its points stand for the step before on
    // either side.
    for (CylinderSelectionWalker& walker : walkers) walker.PreviousPoints = segment.Points;
    int count = 0;
    for (int pass = 0;; ++pass) {
        UpdateLinesParam(std::ldexp(m_Input.Length, -pass), segment, walkers);
        ExtractSetOfLinesFromCloud(m_Input.Cloud, segment, walkers, count);
        // The loop is left before the ends are taken back, so what the last pass added stays in
        // the line.
        if (singlePass || pass + 1 == AllPasses) break;
        // Without a counted cylinder there is nothing to take back, but one of half the length may
        // still fit.
        if (count == 0) continue;
        if (segment.GetLength() < m_Input.Length) break;
        segment.RemoveExtremities(walkers, AtEnd, AtStart, count);
        segment.UpdateDirection();
        // GetWidth is two standard deviations, so the new width is six: 0.01 gives 0.03. Points
        // that lie exactly on a line would give a cylinder without thickness, so then the old
        // width stays.
        const double width = segment.StatisticsOf(segment.Points).GetWidth();
        if (width > s_AbsoluteAccuracy) segment.Width = 3.0 * width;
    }
    segment.UpdateDirection();
    // A point that lies in two neighbouring cylinders is listed twice. Once these are united, the
    // size tells how many different points there are.
    SortAndUnite(segment.Points);
    if (segment.Points.size() <= 1) return ExitCode::LineNotFound;
    return RefineLineExtremities(walkers, segment);
}

void ExtractLineFromCloud_internal::UpdateLinesParam(double length, LineSegmentationConstructor& segment,
                                                     Walkers& walkers) {
    segment.Length = length;
    // Assigning through the base resets just the CylinderSelection part. What the walker type adds
    // to it lasts into the next pass.
    static_cast<CylinderSelection&>(walkers[AtEnd]) = CylinderSelection();
    static_cast<CylinderSelection&>(walkers[AtStart]) = CylinderSelection();
    walkers[AtEnd].Center = segment.End;
    walkers[AtStart].Center = segment.Start;
}

// The end whose next cylinder lengthens the line more goes first, and steadies the direction for the other one.
void ExtractLineFromCloud_internal::ExtractSetOfLinesFromCloud(const PointCloud& cloud,
                                                               LineSegmentationConstructor& segment, Walkers& walkers,
                                                               int& count) {
    // Tries the next cylinder with a walker and statistics of its own, so that neither the segment
    // nor the real walkers change.
    const auto spreadWithNext = [&](int side) {
        CylinderSelectionWalker probe;
        LineSegmentationConstructor::ComputeNextCylinderSelection(cloud, segment, probe, segment.Length,
                                                                  side == AtStart);
        CylinderSelectionStatistics together = segment.Statistics;
        together += probe.Statistics;
        return ComputeSymmetricEigenValues(together.Scatter())[0];
    };
    // Equal spreads swap too. The ends and the walkers must change places together, or AtEnd would
    // no longer stand for the segment's End. The line may thus turn round between passes;
    // RefineLineExtremities settles its final sense by the seed.
    if (!(spreadWithNext(AtEnd) > spreadWithNext(AtStart))) {
        segment.SwapExtremities();
        std::swap(walkers[AtEnd], walkers[AtStart]);
    }
    count += Walk(cloud, segment, walkers[AtEnd], false);
    count += Walk(cloud, segment, walkers[AtStart], true);
}

// Each end goes to the middle of the points of its last cylinder.
ExitCode ExtractLineFromCloud_internal::RefineLineExtremities(Walkers& walkers, LineSegmentationConstructor& segment) {
    for (CylinderSelectionWalker& walker : walkers) {
        if (!walker.PreviousPoints.empty()) walker.Center = CentreOfBox(walker.PreviousPoints);
        // The middle of a box of points lies beside the axis, and the ends have to be on it.
        walker.Center = segment.ProjectOnAxis(walker.Center);
    }
    segment.ReorderExtremities(m_Input.SeedPoint, walkers[AtEnd], walkers[AtStart]);
    // A line no longer than a single step is refused, and so is a length that isn't a number.
    if (!(segment.GetLength() > m_Input.Length + s_AbsoluteAccuracy)) return ExitCode::LineNotFound;

    // The output and m_Segment are set here alone, after the last test, so a failure leaves both
    // untouched. The line has to be read before the segment is moved away.
    m_Output.Line.Init(segment.Start, segment.End);
    m_Segment = std::move(segment);
    return ExitCode::Success;
}

LineSegmentation ExtractLineFromCloud_internal::GetSegment() const {
    LineSegmentation segment = *m_Segment;
    segment.Cloud = CloneWith(m_Input.Cloud, m_Segment->Points);
    return segment;
}

void ExtractLineFromCloud_internal::DivideCloud() {
    // Without a diameter from the caller, the width that the passes have narrowed down applies; it
    // is still the width of the search if none of them changed it.
    const double diameter = m_Input.ExtractionWidth > 0.0 ? m_Input.ExtractionWidth : m_Segment->Width;
    // The points are picked anew between the final ends, so they can differ from those that the
    // walk took.
    m_Output.ExtractedCloud = ExtractLineHelper::PointsAlong(m_Input.Cloud, m_Segment->Start, m_Segment->End, diameter);
    m_Output.RemainingCloud = m_Input.Cloud.Clone();
    m_Output.RemainingCloud.Convert() -= m_Output.ExtractedCloud.Convert();
}

Result<ExtractLineFromCloud::Output, ExitCode> ExtractLineFromCloud::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
