// The four ways to measure a gap, and the one to measure a flush. Each takes a reference on the master section and a
// point on the gauge section, and draws lines that show an inspector what was measured.
#include <algorithm>
#include <cmath>

#include "kyl/algo/feature/section/CaseRun_internal.h"
#include "kyl/data/primitive/GBBox.h"

namespace kyl::Data::Feature {

using namespace QZMM;

namespace {

using GaugePoint = FContour::GaugePoint;

// Only the drawing depends on this length. With a direction of length 1, a drawn line is 20 long,
// and no gap or flush is computed from it.
constexpr double DisplayReach = 10.0;  // of the lines that are drawn, to either side of their point

Multiline LineAround(const GPointDouble& p, const GVector3& direction) {
    return {p - direction * DisplayReach, p + direction * DisplayReach};
}
// Unlike LineAround, this keeps p as a vertex in the middle, so the measured point can be found
// again in the drawn line.
Multiline LineThrough(const GPointDouble& p, const GVector3& direction) {
    return {p - direction * DisplayReach, p, p + direction * DisplayReach};
}

// The dump is written whether or not there is a display. A second call for the same section
// replaces the line that the display got from the first.
void StoreReferenceLine(const CaseRun& run, int index, const Multiline& line) {
    DumpOf(run.Params).Multiline(index == run.Master ? "masterLine" : "gaugeLine", line);
    if (ContourData* const display = run.Display())
        (index == run.Master ? display->masterLine : display->gaugeLine) = line;
}

void StoreDistanceLine(const CaseRun& run, const GPointDouble& from, const GPointDouble& to) {
    if (ContourData* const display = run.Display()) display->distLine = Multiline{from, to};
}

// The direction of what v has at right angles to the unit axis; null if that is nothing.
GVector3 Across(const GVector3& v, const GVector3& axis) {
    // The inner product stands at right angles to both vectors, and the outer one turns it back
    // into their plane. With axis (1,0,0) and v (3,4,0), the inner one is (0,0,-4), normalized
    // (0,0,-1), and the result is (0,1,0): the 3 along the axis is gone.
    return Cross(axis, Cross(v, axis).Normalized()).Normalized();
}

// The first of the vertices from first to last that score highest.
unsigned BestVertex(const Multiline& line, unsigned first, unsigned last, const auto& score) {
    unsigned best = first;
    // The first vertex is scored before the loop, so the range must hold at least one valid index.
    // The last one is included, so callers pass the count less 1, not the count.
    double most = score(line[first]);
    for (unsigned i = first + 1; i <= last; ++i)
        if (const double value = score(line[i]); value > most) most = value, best = i;
    return best;
}

// BestVertex looks for the highest score, so the distance is negated. The answer is a vertex, even
// where the line comes nearer to the section between two of them, and the lower index wins a tie.
unsigned NearestVertex(const Multiline& section, unsigned first, unsigned last, const ReferenceLine& line) {
    return BestVertex(section, first, last, [&](const GPointDouble& p) { return -line.Distance(p); });
}

struct GaugeChoice {
    int Kind = GaugePoint::Extreme;
    double Offset = 0.0;
};

// The offset is read only for the kind that needs it, so the other two work without that
// parameter. An unknown kind throws, which ends a forced run as well.
GaugeChoice ReadGaugeChoice(const InputParameter& params, InputParameterId kindId, InputParameterId offsetId) {
    const int kind = params.GetIntValue(kindId);
    if (kind == GaugePoint::Extreme || kind == GaugePoint::Rep1) return {kind};
    if (kind != GaugePoint::Offset) ThrowNoValue("Unknown case of the gauge point");
    const double offset = params.GetDoubleValue(offsetId);
    // This has to come before the comparison with 0: a NaN is equal to nothing, so it would pass
    // as a true offset and spoil the point computed from it.
    if (std::isnan(offset)) ThrowNoValue("The offset of the gauge point is no number");
    // An offset of 0 is REP1 itself. Turning it into that kind here spares the callers a walk
    // along the section, and the log of NA then names the kind that was really used.
    return {offset == 0.0 ? GaugePoint::Rep1 : GaugePoint::Offset, offset};
}

// The format of the gauge vector is handed in because MA writes that line without a blank after
// the colon and MD writes it with one.
void LogGap(const CaseRun& run, const ContourPointPair& gapPoints, std::string_view gaugeVectorFormat, double value) {
    run.LogPoint("Master Gap Point: {}", gapPoints[run.Master].Point);
    run.LogVector("Master Gap Vector: {}", gapPoints[run.Master].Vector);
    run.LogPoint("Gauge Gap Point: {}", gapPoints[run.Gauge].Point);
    run.LogVector(gaugeVectorFormat, gapPoints[run.Gauge].Vector);
    LogStep(run.Params, "Gap Value: {}", value);
}

// ---- MA

GPointDouble FindGaugePointOfMA(const CaseRun& run, const ReferenceLine& line) {
    const GaugeChoice choice =
        ReadGaugeChoice(run.Params, QZ_COMPUTATION_STRATEGY_FG_MA_CASE, QZ_COMPUTATION_STRATEGY_FG_MA_OFFSET);
    // This branch searches the whole gauge section and needs no bend on it. The other two ask for
    // the gauge's REP1, which throws if this run found none.
    if (choice.Kind == GaugePoint::Extreme) {
        constexpr double SmallestGap = 0.1;  // with less, the line is taken to cross the gauge section
        const Multiline& section = run.Section(run.Gauge);
        const GPointDouble& nearest = section[NearestVertex(section, 0, section.GetPointCount() - 1, line)];
        // The distance has no sign, so a section that crosses the line shows only by a vertex that
        // almost touches it. A forced run gets over the report and goes on with this vertex.
        // Without parameters nothing is reported, and the small gap is the result.
        if (line.Distance(nearest) < SmallestGap)
            run.Report("MA - Gap value too small - Master Point located on the wrong side?");
        return nearest;
    }
    const GPointDouble& rep1 = run.Rep1(run.Gauge).Point;
    if (choice.Kind == GaugePoint::Rep1) return rep1;

    const GPointDouble point = ComputeOffsetPointOnGaugeSection(run, rep1, choice.Offset);
    run.LogPoint("Gauge REP1 Point: {}", rep1);
    run.LogPoint("Offset Point on gauge section: {}", point);
    DumpPoint(run.Params, "Gauge_point", rep1, {});
    DumpPoint(run.Params, "Offset_point_on_gauge_section", point, {});
    return point;
}

double ComputeGapMA(const CaseRun& run, ContourPointPair& gapPoints) {
    // Although this is just for the log, Rep1 throws when no bend was found on the master, so the
    // case then ends here.
    run.LogPoint("Master point: {}", run.Rep1(run.Master).Point);
    const ReferenceLine line = FitMasterLineFromRep2(run);
    run.LogPoint("Master REP2 point: {}", run.Rep2(run.Master).Point);
    run.LogPointAndVector("Master Line Point and Direction: {}, {}", line.Point, line.Direction);
    DumpPoint(run.Params, "Master_rep2", run.Rep2(run.Master).Point, {});
    DumpPoint(run.Params, "Master_line_point_and_dir", line.Point, line.Direction);
    LogStep(run.Params, "MA case: {}", run.Params.GetIntValue(QZ_COMPUTATION_STRATEGY_FG_MA_CASE));
    // A short stretch gives a less reliable direction, but the run goes on with it. The warning is
    // the only trace of that.
    if (line.Length < ReferenceLength) LogWarning(run.Params, "MA - Linear Segment Length from REP2 less than 3 mm");
    StoreReferenceLine(run, run.Master, LineThrough(line.Point, line.Direction));

    const GPointDouble gauge = FindGaugePointOfMA(run, line);
    StoreReferenceLine(run, run.Gauge, LineThrough(gauge, line.Direction));
    CheckGapPointsNearSections(run, line.Point, gauge);
    // The master's gap point is the middle of the fitted stretch, not the foot of the gauge point,
    // so the two stored points may lie farther apart than the gap. With the line through (0,0)
    // along (0,1) and the gauge at (3,4), the foot is (0,4) and the gap 3, but the points are 5
    // apart. The distance line below starts at the foot and has the length of the gap.
    gapPoints[run.Master] = {line.Point, GetSectionNormalAtPoint(run, line.Point, run.Master)};
    gapPoints[run.Gauge] = {gauge, GetSectionNormalAtPoint(run, gauge, run.Gauge)};
    StoreDistanceLine(run, line.Foot(gauge), gauge);

    const double gap = line.Distance(gauge);
    LogGap(run, gapPoints, "Gauge Gap Vector:{}", gap);
    DumpPoint(run.Params, "Master_gap", line.Point, gapPoints[run.Master].Vector);
    DumpPoint(run.Params, "Gauge_gap", gauge, gapPoints[run.Gauge].Vector);
    LogStep(run.Params, "Resulting MA Gap = {}", gap);
    return gap;
}

// ---- MB

// The first of the closest pairs, one of each section. Along a section the distance changes by no more than the way
// there, so the search leaps over all that can't be nearer.
std::array<unsigned, 2> FindClosestVertexPair(const Multiline& first, const Multiline& second) {
    const unsigned count = second.GetPointCount();
    double longestSegment = 0.0;
    // One step along the second section changes the distance to a fixed point by at most this
    // much. The leaps below rest on that bound.
    for (unsigned j = 1; j < count; ++j)
        longestSegment = std::max(longestSegment, (second[j] - second[j - 1]).Length());

    std::array<unsigned, 2> closest{};
    double least = (second[0] - first[0]).Length();
    for (unsigned i = 0; i < first.GetPointCount(); ++i) {
        for (unsigned j = 0; j < count;) {
            const double distance = (second[j] - first[i]).Length(), excess = distance - least;
            if (excess < 0.0) least = distance, closest = {i, j};
            // With a least distance of 2, a distance of 12 and a longest segment of 3, the excess
            // is 10 and the leap 3 vertices: the two passed over are at least 9 and 6 away. The
            // cap at count - j ends the loop in time and also covers a longest segment of 0, where
            // the quotient is infinite.
            j += excess > longestSegment ? unsigned(std::min(excess / longestSegment, double(count - j))) : 1;
        }
    }
    return closest;
}

// A foot beyond either end counts as none. From (0,0) to (4,0), the point (1,3) gives t = 4/16 =
// 0.25 and the foot (1,0), while (5,3) gives t = 1.25 and no foot.
std::optional<GPointDouble> FootOnSegment(const GPointDouble& p, const GPointDouble& from, const GPointDouble& to) {
    constexpr double ShortSquare = 1e-8;  // a ten-thousandth of a millimetre
    const GVector3 along = to - from;
    // This avoids a division by almost 0. It happens regularly: where the closest vertex is an end
    // of its section, ComputeGapMB passes that vertex twice.
    if (along.SquareLength() < ShortSquare) return from;
    const double t = Dot(p - from, along) / along.SquareLength();
    if (t < 0.0 || t > 1.0) return std::nullopt;
    return from + along * t;
}

double ComputeGapMB(const CaseRun& run, ContourPointPair& gapPoints) {
    // The check keeps a missing bend from ending the case, as Rep1 would throw. The measurement
    // itself doesn't use the radius end points.
    if (run.Reps[run.Master]) run.LogPoint("Master REP1 point: {}", run.Rep1(run.Master).Point);
    const std::array<unsigned, 2> closest = FindClosestVertexPair(run.Section(0), run.Section(1));
    std::array<std::array<GPointDouble, 3>, 2> corners;  // these with their neighbours
    for (int s : {0, 1}) {
        const Multiline& section = run.Section(s);
        // At an end of the section the index is clamped, so the vertex stands in for its missing
        // neighbour: for index 0, max(0, 1) - 1 is 0 again.
        corners[s] = {section[std::max(closest[s], 1u) - 1], section[closest[s]],
                      section[std::min(closest[s] + 1, section.GetPointCount() - 1)]};
    }

    // The search starts from the closest vertices and accepts only what is shorter, so the gap
    // can't exceed their distance.
    std::array<GPointDouble, 2> ends{corners[0][1], corners[1][1]};
    double gap = (ends[1] - ends[0]).Length();
    int closestSegment = 0;
    for (int s : {0, 1}) {
        for (int segment : {0, 1}) {
            // Where two segments in a plane don't meet, their shortest distance touches an end of
            // one of them. So it is enough to hold the corners of each section against the
            // segments of the other, both ways.
            for (const GPointDouble& other : corners[1 - s]) {
                const auto foot = FootOnSegment(other, corners[s][segment], corners[s][segment + 1]);
                if (!foot || !((*foot - other).Length() < gap)) continue;
                gap = (*foot - other).Length();
                ends[s] = *foot, ends[1 - s] = other;
                closestSegment = segment;
            }
        }
    }

    const GVector3 direction = (ends[1] - ends[0]).Normalized();
    // The ends go by section index, as the gap points do, so nothing is swapped when the master is
    // section 1. Each vector points to the other section.
    gapPoints = {{{ends[0], direction}, {ends[1], -direction}}};
    const GVector3 tangent =
        (corners[run.Master][closestSegment + 1] - corners[run.Master][closestSegment]).Normalized();
    // Across removes from the tangent what lies along the gap, so both drawn lines stand at right
    // angles to it and are parallel.
    for (int s : {run.Master, run.Gauge}) StoreReferenceLine(run, s, LineAround(ends[s], Across(tangent, direction)));
    StoreDistanceLine(run, ends[0], ends[1]);
    CheckGapPointsNearSections(run, ends[run.Master], ends[run.Gauge]);
    LogStep(run.Params, "Resulting MB Gap = {}", gap);
    return gap;
}

// ---- MC

ContourPoint FurthestPointOfBend(const CaseRun& run, int index, const GVector3& direction) {
    const Multiline& section = run.Section(index);
    const auto [first, last] = FindRepVertexIndices(run, index);
    // Measuring from the first vertex shifts all scores alike and so doesn't change which one
    // wins. It keeps the numbers small where the coordinates are large.
    const auto reach = [&, from = section[first]](const GPointDouble& p) { return Dot(p - from, direction); };
    return {section[BestVertex(section, first, last, reach)], direction};
}

double ComputeGapMC(const CaseRun& run, ContourPointPair& gapPoints) {
    const ReferenceLine line = FitReferenceLine(run, FindLinearSegmentFromRep1(run));
    const GPointDouble& rep1 = run.Rep1(run.Master).Point;
    if (ContourData* const display = run.Display()) display->referenceLine = LineAround(rep1, line.Direction);
    run.LogPoint("Master REP1 point: {}", rep1);
    run.LogPointAndVector("Master Line Point and Direction: {}, {}", line.Point, line.Direction);

    // The line points to the master's bend, so the master's edge is what lies furthest along it,
    // and the gauge's edge what lies furthest against it. The search stays between the radius end
    // points, and the stored vector is the search direction, not the normal of the section.
    gapPoints[run.Master] = FurthestPointOfBend(run, run.Master, line.Direction);
    gapPoints[run.Gauge] = FurthestPointOfBend(run, run.Gauge, -line.Direction);
    const GPointDouble &master = gapPoints[run.Master].Point, &gauge = gapPoints[run.Gauge].Point;
    const GVector3 across = Across((master - gauge).Normalized(), line.Direction);
    StoreReferenceLine(run, run.Master, LineThrough(master, -across));
    StoreReferenceLine(run, run.Gauge, LineThrough(gauge, -across));
    // The gauge point is shifted to the level of the master, so that the drawn line runs along the
    // reference direction. With direction (1,0), master (2,0) and gauge (7,3), across is (0,-1)
    // and the shift 3, which gives a line from (2,0) to (7,0).
    StoreDistanceLine(run, master, gauge + across * Dot(master - gauge, across));
    CheckGapPointsNearSections(run, master, gauge);

    // Only the part along the reference line counts, not a difference in height: the points (2,0)
    // and (7,3) give 5, though they are about 5.83 apart.
    const double gap = std::abs(Dot(gauge - master, line.Direction));
    LogStep(run.Params, "Resulting MC Gap = {}", gap);
    return gap;
}

// ---- MD

// The master's gap point isn't held against its section: beside a higher gauge panel it rightly lies in the air.
double ComputeGapMD(const CaseRun& run, ContourPointPair& gapPoints) {
    run.LogPoint("Master Point coordinates: {}", run.Origin().Point);
    // The frame of this case looks for no bend on the master, whose radius end points would
    // therefore throw. That is why the line is fitted around the master point, and only the gauge
    // is asked for its ends below.
    const ReferenceLine line = FitMasterLineAroundMasterPoint(run);
    if (line.Length < ReferenceLength)
        LogWarning(run.Params, "Linear Segment Length around Master Point less than 3 mm");
    run.LogPoint("Gauge REP1 point: {}", run.Rep1(run.Gauge).Point);
    run.LogPoint("Gauge REP2 point: {}", run.Rep2(run.Gauge).Point);

    const Multiline& section = run.Section(run.Gauge);
    const auto [first, last] = FindRepVertexIndices(run, run.Gauge);
    // The range reaches one vertex past each radius end point, clamped to the section, so the edge
    // may also lie just outside the bend.
    const unsigned nearest =
        NearestVertex(section, std::max(first, 1u) - 1, std::min(last + 1, section.GetPointCount() - 1), line);
    // Here the master's gap point is the foot itself, so the two gap points lie exactly as far
    // apart as the gap.
    const GPointDouble gauge = section[nearest], master = line.Foot(gauge);
    gapPoints[run.Master] = {master, (gauge - master).Normalized()};
    // The same index serves the section and its normals, so both must belong to the same smoothed
    // samples.
    gapPoints[run.Gauge] = {gauge, run.Panel(run.Gauge).Normals[nearest]};
    StoreDistanceLine(run, gauge, master);
    for (int s : {run.Master, run.Gauge}) StoreReferenceLine(run, s, LineAround(gapPoints[s].Point, line.Direction));

    const double gap = line.Distance(gauge);
    LogGap(run, gapPoints, "Gauge Gap Vector: {}", gap);
    LogStep(run.Params, "Resulting MD Gap = {}", gap);
    return gap;
}

// ---- NA

ContourPoint FindGaugePointOfNA(const CaseRun& run, const ReferenceLine& line, const GaugeChoice& choice) {
    if (choice.Kind == GaugePoint::Rep1) return run.Rep1(run.Gauge);
    if (choice.Kind == GaugePoint::Offset) {
        const GPointDouble point = ComputeOffsetPointOnGaugeSection(run, run.Rep1(run.Gauge).Point, choice.Offset);
        return {point, GetSectionNormalAtPoint(run, point, run.Gauge)};
    }
    const Multiline& section = run.Section(run.Gauge);
    const unsigned last = section.GetPointCount() - 1;
    // The score is the height over the line, negative on the side away from the surface normal.
    // Without the sign, a vertex 2 below the line would beat one 1 above it.
    const unsigned highest = BestVertex(section, 0, last, [&](const GPointDouble& p) {
        const GVector3 offset = p - line.Foot(p);
        return Dot(offset, run.Origin().SurfaceNormal) < 0.0 ? -offset.Length() : offset.Length();
    });
    // The tangent spans both neighbours of the vertex. At an end of the section the clamped index
    // leaves just the one segment there.
    const GVector3 tangent = section[std::min(highest + 1, last)] - section[std::max(highest, 1u) - 1];
    return {section[highest], Cross(tangent, run.Origin().CrossSectionPlane).Normalized()};
}

void StoreLinesOfFlush(const CaseRun& run, const ReferenceLine& line, const GPointDouble& gauge) {
    const GPointDouble foot = line.Foot(gauge);
    // Both lines get a twentieth of their length more at each end: from 0 to a foot at 20, they
    // are drawn from -1 to 21.
    const GVector3 margin = (foot - line.Point) * 0.05;
    StoreReferenceLine(run, run.Master, {line.Point - margin, foot + margin});
    // This is the master's stretch, shifted by the way from the foot to the gauge point, so the
    // two lines are parallel and the flush apart.
    StoreReferenceLine(run, run.Gauge, {line.Point + (gauge - foot) - margin, gauge + margin});
    StoreDistanceLine(run, gauge, foot);

    ContourData* const display = run.Display();
    if (!display) return;
    const GBBox box = run.Section(0).GetBoundingBox() + run.Section(1).GetBoundingBox();
    // Two points of a box are at most one diagonal apart, so from a point within it 1.5 diagonals
    // lead past both sections on either side.
    const GVector3 reach = line.Direction * (1.5 * box.GetDiagonalLength());
    display->referenceLine = Multiline{line.Point - reach, line.Point + reach};
}

double ComputeFlushNAOnSegment(const CaseRun& run, const LinearSegment& segment, ContourPointPair& gapPoints) {
    const GaugeChoice choice =
        ReadGaugeChoice(run.Params, QZ_COMPUTATION_STRATEGY_FG_NA_CASE, QZ_COMPUTATION_STRATEGY_FG_NA_OFFSET);
    const ReferenceLine line = FitReferenceLine(run, segment);
    // The direction of up comes from the fitted line, so it stands at right angles to that even if
    // the surface normal leans. The latter only chooses the side.
    GVector3 up = Cross(run.Origin().CrossSectionPlane, line.Direction);
    if (Dot(up, run.Origin().SurfaceNormal) < 0.0) up = -up;
    run.LogPoint("Master REP1 point: {}", run.Rep1(run.Master).Point);
    LogStep(run.Params, "Master Line Point and Direction and normal: {}, {}, {}", ToText(line.Point),
            ToText(line.Direction), ToText(up));
    // ReadGaugeChoice lets three kinds through, and the letters rely on their values being 0, 1
    // and 2.
    LogStep(run.Params, "NA case: {}", std::string(1, "ABC"[choice.Kind]));
    if (choice.Kind == GaugePoint::Offset) LogStep(run.Params, "with offset value : {}", choice.Offset);

    const ContourPoint gauge = FindGaugePointOfNA(run, line, choice);
    gapPoints[run.Master] = {line.Point, up};
    gapPoints[run.Gauge] = gauge;
    run.LogPointAndVector("Gauge point and normal : {}, {} ", gauge.Point, gauge.Vector);
    StoreLinesOfFlush(run, line, gauge.Point);

    const double distance = line.Distance(gauge.Point);
    // Distance has no sign, so the side is taken from up: a gauge point 0.4 above the master's
    // line gives -0.4, one as far below it 0.4.
    const double flush = Dot(gauge.Point - line.Point, up) > 0.0 ? -distance : distance;
    LogStep(run.Params, "Resulting NA Flush value: {}", flush);
    return flush;
}

double ComputeFlushNA(const CaseRun& run, ContourPointPair& gapPoints) {
    return ComputeFlushNAOnSegment(run, FindLinearSegmentFromRep1(run), gapPoints);
}

int Run(FContour& contour, OutputInformation& output, const InputParameter* params, int (*frame)(CaseRun&, Case),
        Case measure) {
    // With parameters, exceptions go on to the caller. Without them, those of type
    // E_QZMM_Exception become the returned exit code, and others still pass.
    if (params) {
        CaseRun run{contour, *params, output};
        return frame(run, measure);
    }
    try {
        // The run keeps a reference to the parameters, so these must be declared before it and
        // outlive it.
        const InputParameter defaults;
        // With reporting off, the frames throw when the smoothing fails instead of reporting it,
        // and the catch below turns that into the returned code.
        CaseRun run{.Feature = contour, .Params = defaults, .Output = output, .IsReporting = false};
        return frame(run, measure);
    } catch (const E_QZMM_Exception& exception) {
        return int(exception.GetExitCode());
    }
}

}  // namespace

// The value isn't returned: the frame stores it in the contour once the case has given a finite
// number. The returned code can differ from 0 even then, if the search for a bend failed.
int FContour::Compute_MA(OutputInformation& output, const InputParameter* params) {
    return Run(*this, output, params, ComputeContourCase, ComputeGapMA);
}

int FContour::Compute_MB(OutputInformation& output, const InputParameter* params) {
    return Run(*this, output, params, ComputeContourCase, ComputeGapMB);
}

int FContour::Compute_MC(OutputInformation& output, const InputParameter* params) {
    return Run(*this, output, params, ComputeContourCase, ComputeGapMC);
}

// This case needs the other frame, which clips both sections around their rough points and seeks a
// bend on the gauge alone.
int FContour::Compute_MD(OutputInformation& output, const InputParameter* params) {
    return Run(*this, output, params, ComputeCaseAroundMasterPoint, ComputeGapMD);
}

int FContour::Compute_NA(OutputInformation& output, const InputParameter* params) {
    return Run(*this, output, params, ComputeContourCase, ComputeFlushNA);
}

}  // namespace kyl::Data::Feature
