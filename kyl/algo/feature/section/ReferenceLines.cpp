// The lines that gap and flush are measured from. Each is a least-squares line through a straight stretch of the master
// section: the stretch is walked until it is long enough, and then on for as long as the section stays straight.
#include <algorithm>
#include <cmath>

#include "kyl/algo/feature/section/CaseRun_internal.h"
#include "kyl/data/cloud/fit/FitLineToCloud.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/PointAlong_internal.h"

namespace kyl::Data::Feature::QZMM {

namespace {

constexpr double StraightCurvature = 0.02;  // at most: a radius of 50
constexpr int Forward = 1, Backward = -1;

bool HasVertex(const Multiline& line, int i) { return i >= 0 && i < int(line.GetPointCount()); }

// Whether a bend begins there, on the way along the section. Ripples of noise are none: a line that ended at the first
// one would be so short that it points anywhere.
bool IsBent(const CaseRun& run, int i, int step, double noise) {
    const ContourSection& panel = run.Panel(run.Master);
    const double side = panel.Curvatures[i] < 0.0 ? -1.0 : 1.0;
    double turn = 0.0, length = 0.0;
    if (!(side * panel.Curvatures[i] > StraightCurvature)) return false;
    for (; HasVertex(panel.Section, i + step) && side * panel.Curvatures[i] > StraightCurvature; i += step) {
        const double way = (panel.Section[i + step] - panel.Section[i]).Length();
        turn += side * panel.Curvatures[i] * way, length += way;
    }
    return StandsOut(length, turn, noise);
}

struct Stretch {
    int Last = 0;         // the vertex at which it ends
    double Length = 0.0;  // with the step that would have left it
};

// Along the master, from a vertex that it has up to, but without, the bent one that stops it; three vertices at least.
Stretch WalkStraight(const CaseRun& run, int first, int step, double leastLength, double noise) {
    const Multiline& line = run.Section(run.Master);
    Stretch stretch{first};
    for (int i = first + step; HasVertex(line, i); i += step) {
        stretch.Length += (line[i] - line[i - step]).Length();
        if (stretch.Length > leastLength && std::abs(i - first) > 2 && IsBent(run, i, step, noise)) break;
        stretch.Last = i;
    }
    return stretch;
}

// The vertex nearest to the point, but not one of the ends: it has one on either side.
int InnerVertex(const Multiline& line, const GPointDouble& point) {
    return std::min(std::max(int(ClosestVertex(line, point)), 2), int(line.GetPointCount()) - 2);
}

PointCloud VerticesBetween(const Multiline& line, int a, int b) {
    PointCloud points;
    for (int i = std::min(a, b); i <= std::max(a, b); ++i) points.AddPoint(line[i]);
    return points;
}

ReferenceLine FitLine(const PointCloud& points, double length) {
    using Algo::Approximation::FitLineToCloud;
    const auto [fit, code] = FitLineToCloud::Compute({.Cloud = &points, .ComputeExtremities = true});
    if (code != FitLineToCloud::ExitCode::Success) ThrowNoValue("Unable to fit a line on the master section");
    const GPointDouble &a = fit.Extremities.GetFirstPoint(), &b = fit.Extremities.GetLastPoint();
    return {b + (a - b) * 0.5, (a - b).Normalized(), length};
}

// The way that leads from REP1 away from the sharpest point of the bend.
int DirectionFromBend(const CaseRun& run, unsigned rep1) {
    constexpr unsigned Window = 10, SmallestWindow = 5;  // vertices
    const Multiline& line = run.Section(run.Master);
    const unsigned low = rep1 - std::min(rep1, Window), high = std::min(rep1 + Window, line.GetPointCount() - 1);
    if (rep1 - low < SmallestWindow && !run.IsRefined()) return Forward;
    if (high - rep1 < SmallestWindow) return Backward;

    const GVector3 toBend = (run.Panel(run.Master).MaxCurvaturePoint - line[rep1]).Normalized();
    const auto leadsAway = [&](unsigned i) { return Dot(line[i] - line[rep1], toBend) < 0.0; };
    if (leadsAway(low) != leadsAway(high)) return leadsAway(low) ? Backward : Forward;
    run.Report("Unable to orient reference segment due to REP1 position");
    return Forward;
}

// Splines end straight, so a section that stops within the bend seems to have its REP2 among its last vertices.
void CheckFlangeFollows(const CaseRun& run, int verticesAfterRep2) {
    constexpr int Fewest = 8;  // a millimetre of a flange gives more
    constexpr char NoFlange[] = "MA - The section ends in the bend of the master panel";
    if (verticesAfterRep2 >= Fewest) return;
    if (!run.IsReporting) ThrowNoValue(NoFlange);  // nobody would learn of it
    run.Report(NoFlange);
}

bool LiesBetween(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b) {
    constexpr double Collinear = 0.001;  // mm²: twice the area of the triangle between the three
    return Dot(a - p, p - b) > 0.0 && Cross(p - b, a - p).Length() < Collinear;
}

void CheckPointNearSection(const CaseRun& run, int index, const GPointDouble& point, const char* message,
                           double tolerance) {
    const Multiline& line = run.Section(index);
    const double distance = (line[ClosestVertex(line, point)] - point).Length();
    if (distance <= tolerance) return;
    LogError(run.Params, "distance at closest point very far compared to tolerance {}>{}", distance, tolerance);
    DumpOf(run.Params).Multiline("DistanceToMLIInError", line);
    DumpOf(run.Params).Point("PointInError", point);
    run.Report(message);
}

}  // namespace

LinearSegment FindLinearSegmentFromRep1(const CaseRun& run) {
    const Multiline& line = run.Section(run.Master);
    LinearSegment segment{.Rep1 = ClosestVertex(line, run.Rep1(run.Master).Point)};
    const int step = DirectionFromBend(run, segment.Rep1);
    double length = 0.0;
    for (int i = int(segment.Rep1) + step; HasVertex(line, i); i += step) {
        length += (line[i] - line[i - step]).Length();
        segment.End = i;
        if (length > ReferenceLength && IsBent(run, i, step, run.Noise[run.Master])) break;
    }
    if (length < ReferenceLength) LogWarning(run.Params, "Linear Segment Length from REP1 less than 3 mm");
    return segment;
}

ReferenceLine FitReferenceLine(const CaseRun& run, const LinearSegment& segment) {
    const Multiline& section = run.Section(run.Master);
    const PointCloud points = VerticesBetween(section, segment.End, segment.Rep1);
    DumpOf(run.Params).Cloud("portionofLineToFit", points);
    ReferenceLine line = FitLine(points, 0.0);
    if (Dot(section[segment.Rep1] - section[segment.End], line.Direction) < 0.0) line.Direction = -line.Direction;
    return line;
}

ReferenceLine FitMasterLineFromRep2(const CaseRun& run) {
    const Multiline& section = run.Section(run.Master);
    const int rep2 = InnerVertex(section, run.Rep2(run.Master).Point);
    const int step = int(ClosestVertex(section, run.Rep1(run.Master).Point)) > rep2 ? Backward : Forward;
    CheckFlangeFollows(run, step == Forward ? int(section.GetPointCount()) - 1 - rep2 : rep2);
    const Stretch flange = WalkStraight(run, rep2 + step, step, ReferenceLength, run.Noise[run.Master]);
    return FitLine(VerticesBetween(section, rep2 + step, flange.Last), flange.Length);
}

ReferenceLine FitMasterLineAroundMasterPoint(const CaseRun& run) {
    const ContourSection& panel = run.Panel(run.Master);
    const int middle = InnerVertex(panel.Section, run.Origin().Point);
    // The master's bend lies on one of these ways, and heavy noise could hide it: so anything bent ends them.
    const Stretch ahead = WalkStraight(run, middle + 1, Forward, ReferenceLength / 2, 0.0);
    const Stretch behind = WalkStraight(run, middle, Backward, ReferenceLength / 2, 0.0);
    run.Feature.SetOutputData(MASTER_REP_PT1, {panel.Section[ahead.Last], panel.Normals[ahead.Last]});
    run.Feature.SetOutputData(MASTER_REP_PT2, {panel.Section[behind.Last], panel.Normals[behind.Last]});
    ReferenceLine line = FitLine(VerticesBetween(panel.Section, behind.Last, ahead.Last), behind.Length + ahead.Length);
    line.Direction = -line.Direction;
    return line;
}

GPointDouble ComputeOffsetPointOnGaugeSection(const CaseRun& run, const GPointDouble& gaugePoint, double offset) {
    const Multiline& section = run.Section(run.Gauge);
    const int closest = int(ClosestVertex(section, gaugePoint));
    const auto liesTowards = [&](int step) {
        return HasVertex(section, closest + step) && LiesBetween(gaugePoint, section[closest], section[closest + step]);
    };
    if (gaugePoint != section[closest] && !liesTowards(Forward) && !liesTowards(Backward))
        LogWarning(run.Params,
                   "Gauge point is neither before nor after the selected nearest segment of the gauge curve !");

    const int step = offset > 0.0 ? Backward : Forward;
    std::vector<GPointDouble> way{gaugePoint};
    for (int i = liesTowards(-step) ? closest : closest + step; HasVertex(section, i); i += step)
        way.push_back(section[i]);

    GPointDouble point = way.back();
    if (Algo::MultilineToolbox::PointAlong(Multiline(way), std::abs(offset), point) != 0)
        LogWarning(run.Params, "NA or MA Case C Offset value too big (used furthest point): {}", offset);
    return point;
}

void CheckGapPointsNearSections(const CaseRun& run, const GPointDouble& master, const GPointDouble& gauge) {
    const double tolerance = run.Params.GetDoubleValue(QZ_COMPUTATION_STRATEGY_FG_GAP_TO_CONTOUR_MAX_DISTANCE);
    CheckPointNearSection(run, run.Master, master, "MA - Gap point on Master side too far from contour", tolerance);
    CheckPointNearSection(run, run.Gauge, gauge, "MA - Gap point on Gauge side too far from contour", tolerance);
}

GVector3 GetSectionNormalAtPoint(const CaseRun& run, const GPointDouble& point, int index) {
    return run.Panel(index).Normals[ClosestVertex(run.Section(index), point)];
}

std::pair<unsigned, unsigned> FindRepVertexIndices(const CaseRun& run, int index) {
    const Multiline& section = run.Section(index);
    return std::minmax({ClosestVertex(section, run.Rep1(index).Point), ClosestVertex(section, run.Rep2(index).Point)});
}

}  // namespace kyl::Data::Feature::QZMM
