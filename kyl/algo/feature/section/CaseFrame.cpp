// What comes before and after each case of gap and flush. Both sections are smoothed, and their normals turned
// outwards, so that the edge of a panel is a stretch of positive curvature. A rough point on each tells which such
// stretch is meant. Its two ends, the radius end points (REP), are where the cases start from.
#include <algorithm>
#include <cmath>

#include "kyl/algo/designline/SectionPoints.h"
#include "kyl/algo/feature/section/CaseRun_internal.h"
#include "kyl/data/line/ExtractMultilineClosestVertex.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"

namespace kyl::Data::Feature::QZMM {

namespace {

constexpr char NoSpline[] = "Unable to compute smoothed section";
constexpr char NoReps[] = "Unable to compute RAP points";
constexpr unsigned FewestSamples = 3;  // a rough point is no end of its spline
constexpr double FlattestBend = 0.1;   // radians. What turns by less is a ripple, and no case may start from its ends.

Multiline SamplesOf(KylDLSectionResults& results) {
    return {&results.SmoothedSection, Conversion::DontTakeOwnership{}};
}

double NoiseAbout(const KylDLSectionResults& results, const Multiline& section) {
    const Partition::Segment::CapsuleTree spline(results.SmoothedSection.GetPoints());
    double squares = 0.0;
    for (const GPointDouble& p : section)
        if (const auto nearest = spline.FindNearest(p)) squares += nearest->SquareDistance;
    return std::sqrt(squares / section.GetPointCount());
}

Multiline Between(const Multiline& line, unsigned first, unsigned last) {
    std::vector<GPointDouble> points;
    for (unsigned i = first; i <= last; ++i) points.push_back(line[i]);
    return Multiline(points);
}

void DumpOrientation(const CaseRun& run, const std::string& name, const ContourPoint& at) {
    DumpOf(run.Params).Multiline(name, at.Point, at.Point + at.Vector);
}

void ChooseMaster(CaseRun& run) {
    run.Master = FindMasterSectionIndex(run.Feature.getContour());
    if (run.Master == NoSection) ThrowNoValue("Unable to find the master section");
    run.Gauge = 1 - run.Master;
}

// On the master: the sample at the master point. On the gauge: that nearest to the master's tangent there. Its normal
// may well be level, so the sample that lies highest tells where outside is.
ContourPointPair ComputeRoughMasterAndGaugePoints(const CaseRun& run, std::array<KylDLSectionResults, 2>& results) {
    const GVector3& up = run.Origin().SurfaceNormal;
    const Multiline masterSamples = SamplesOf(results[run.Master]);
    const unsigned closest = ClosestVertex(masterSamples, run.Origin().Point);
    ContourPoint master{masterSamples[closest], results[run.Master].Normals[closest]};
    if (Dot(master.Vector, up) <= 0.0) master.Vector = -master.Vector;
    const ReferenceLine tangent{master.Point, Cross(master.Vector, run.Origin().CrossSectionPlane).Normalized()};

    const Multiline samples = SamplesOf(results[run.Gauge]);
    const std::vector<GVector3>& normals = results[run.Gauge].Normals;
    unsigned nearest = 1, highest = 1;
    for (unsigned i = 2; i + 1 < samples.GetPointCount(); ++i) {
        if (tangent.Distance(samples[i]) < tangent.Distance(samples[nearest])) nearest = i;
        if (Dot(samples[i] - samples[highest], up) > 0.0) highest = i;
    }
    constexpr double LeastTellingCosine = 0.01;  // nearer to a right angle, rounding would choose the side
    const double cosine = Dot(normals[highest], up);
    const bool facesOut =
        std::abs(cosine) >= LeastTellingCosine ? cosine > 0.0 : Dot(normals[nearest], master.Vector) > 0.0;
    const ContourPoint gauge{samples[nearest], facesOut ? normals[nearest] : -normals[nearest]};

    DumpOrientation(run, "orientationAtRoughMasterPoint", master);
    DumpOrientation(run, "orientationAtMaxGaugePoint", {samples[highest], normals[highest]});
    DumpOrientation(run, "orientationAtRoughGaugePoint", gauge);
    ContourPointPair rough;
    rough[run.Master] = master, rough[run.Gauge] = gauge;
    return rough;
}

// Cuts off what comes back towards the point, such as the hidden side of a hem.
void ClipSectionAroundRoughPoint(Multiline& section, const GPointDouble& rough) {
    const unsigned closest = ClosestVertex(section, rough);
    if (const auto first = FindFarthestVertex(section, closest, 0))
        section = Between(section, *first,
                          FindFarthestVertex(section, closest, section.GetPointCount() - 1).value_or(closest));
}

// Gives the samples from one radius end point to the other.
Multiline DumpSmoothedSection(const CaseRun& run, KylDLSectionResults& results, int index) {
    DebugTool::DumpEmpty& dump = DumpOf(run.Params);
    const std::string number = std::to_string(index);
    dump.Multiline("SmoothedSplineSection_" + number, results.SmoothedSection);
    dump.Multiline("SmoothedSplineCurvature_" + number, results.CurvatureComb);

    constexpr double OnSampleSquare = 1e-8;  // a ten-thousandth of a millimetre, squared
    const Multiline samples = SamplesOf(results);
    const unsigned first = ClosestVertex(samples, results.LeftREP), last = ClosestVertex(samples, results.RightREP);
    if (!run.IsReporting || (samples[first] - results.LeftREP).SquareLength() > OnSampleSquare ||
        (samples[last] - results.RightREP).SquareLength() > OnSampleSquare)
        return {};
    const Multiline bend = Between(samples, first, last);
    dump.Multiline("PointsBetweenReps_" + number, bend);
    return bend;
}

// Noise dents the curvature of a wide bend, and a dent would pass for the end of that. So each sample takes the mean
// curvature around it, over the longest arc of the bend that noise could hide. Gives the sample where the bend is then
// sharpest.
int LevelBend(KylDLSectionResults& results, int middle, double noise) {
    const int count = int(results.Curvatures.size());
    std::vector<double> turns{0.0};  // up to each sample
    for (const double curvature : results.Curvatures) turns.push_back(turns.back() + curvature * results.SampleStep);
    const auto room = [&](int i) { return std::min(i, count - 1 - i); };
    const auto turnAround = [&](int i, int reach) { return turns[i + reach + 1] - turns[i - reach]; };
    const auto lengthOf = [&](int reach) { return (2 * reach + 1) * results.SampleStep; };

    int reach = 0;
    while (reach < room(middle) && !StandsOut(lengthOf(reach + 1), turnAround(middle, reach + 1), noise)) ++reach;
    for (int i = 0; i < count; ++i) {
        const int inside = std::min(reach, room(i));
        results.Curvatures[i] = turnAround(i, inside) / lengthOf(inside);
    }

    int sharpest = middle;
    for (const int way : {-1, 1})
        for (int i = middle; i >= 0 && i < count && results.Curvatures[i] > 0.0; i += way)
            if (results.Curvatures[i] > results.Curvatures[sharpest]) sharpest = i;
    return sharpest;
}

int ComputeRepPointsAndStoreInOutputData(CaseRun& run, int index, const GPointDouble& rough,
                                         const GVector3& planeNormal, KylDLSectionResults& results, Multiline& bend) {
    ContourSection& panel = run.Panel(index);
    const double noise = run.Noise[index];
    const GPointDouble middle = FindHighCurvatureMiddle(panel.Section, rough, panel.Curvatures, noise);
    const int sharpest = LevelBend(results, int(ClosestVertex(panel.Section, middle)), noise);
    if (const int code =
            Algo::DesignLine::ComputePoints(results, {.Point = panel.Section[sharpest], .Direction = planeNormal}))
        return code;

    ContourPointPair reps{{{results.LeftREP, results.LeftNormal}, {results.RightREP, results.RightNormal}}};
    const GVector3& up = run.Origin().SurfaceNormal;
    if (Dot(reps[1].Vector, up) > Dot(reps[0].Vector, up)) std::swap(reps[0], reps[1]);
    const double turn = std::acos(std::clamp(Dot(reps[0].Vector.Normalized(), reps[1].Vector.Normalized()), -1.0, 1.0));
    if (turn > FlattestBend && StandsOut((reps[1].Point - reps[0].Point).Length(), turn, noise)) run.Reps[index] = reps;
    panel.MaxCurvaturePoint = results.PeakPoint;
    run.Feature.SetOutputData(index == run.Master ? MASTER_REP_PT1 : GAUGE_REP_PT1, reps[0]);
    run.Feature.SetOutputData(index == run.Master ? MASTER_REP_PT2 : GAUGE_REP_PT2, reps[1]);
    bend = DumpSmoothedSection(run, results, index);
    return 0;
}

void DisplaySection(const CaseRun& run, int index, const Multiline& used) {
    ContourData* const display = run.Display();
    if (!display) return;
    (index == run.Master ? display->masterSection : display->gaugeSection) = run.Section(index).Clone();
    (index == run.Master ? display->usedMasterSection : display->usedGaugeSection) = used.Clone();
}

int FindBend(CaseRun& run, int index, const GPointDouble& rough, const GVector3& planeNormal,
             KylDLSectionResults& results, std::string_view logPrefix) {
    LogStep(run.Params, "{}ComputeRepPointsAndStoreInOutputData {} - begin:", logPrefix, index);
    Multiline bend;
    const int code = ComputeRepPointsAndStoreInOutputData(run, index, rough, planeNormal, results, bend);
    if (code != 0 && run.IsReporting)
        run.Report(NoReps);
    else
        DisplaySection(run, index, bend);
    LogStep(run.Params, "{}ComputeRepPointsAndStoreInOutputData {} - end", logPrefix, index);
    return code;
}

void Measure(const CaseRun& run, Case measure) {
    ContourPointPair gapPoints;
    const double value = measure(run, gapPoints);
    if (!std::isfinite(value)) ThrowNoValue("Unable to compute a finite value");
    run.Feature.setGap_Or_Flushness_Or_Radius(value);
    run.Feature.SetOutputData(MASTER_GAP_PT, gapPoints[run.Master]);
    run.Feature.SetOutputData(GAUGE_GAP_PT, gapPoints[run.Gauge]);
}

}  // namespace

void ThrowNoValue(const char* message) {
    throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE, message);
}

void ThrowCannot(const InputParameter& params, const std::string& what) {
    throw E_QZMM_Exception(
        QZ_EXIT_CODE__CRITICAL_ERROR,
        "processing '" + ProcessingSpecificities::GetProcessingName(params.GetProcessingName()) + "': cannot " + what);
}

bool StandsOut(double length, double turn, double noise) {
    constexpr double LeastHeight = 1.5;  // times the noise
    return length * turn / 8.0 >= LeastHeight * noise;
}

double MaxDeviationOf(const InputParameter& params) {
    constexpr auto id = QZ_COMPUTATION_STRATEGY__MAX_DEVIATION;
    return params.IsParameterDefined(id) ? params.GetDoubleValue(id) : 0.0;
}

unsigned ClosestVertex(const Multiline& line, const GPointDouble& point) {
    using Algo::Extraction::ExtractMultilineClosestVertex;
    const auto [closest, code] = ExtractMultilineClosestVertex::Compute({.Multiline = line, .BasePoint = point});
    if (code != ExtractMultilineClosestVertex::ExitCode::Success) ThrowNoValue("Unable to find a point on a section");
    return closest.VertexIndex;
}

const ContourPointPair& CaseRun::RepsOf(int index) const {
    if (!Reps[index]) ThrowNoValue(NoReps);
    return *Reps[index];
}

void CaseRun::Report(const char* message) const {
    if (IsReporting)
        ProcessingSpecificities::ManageException(Params, Output, QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE,
                                                 message);
}

int FindMasterSectionIndex(const FContour::Contour& contour) {
    using Algo::Projection::ProjectPointOnMultiline;
    int master = NoSection;
    double least = NoLimit;
    for (int index : {0, 1}) {
        const auto [foot, code] = ProjectPointOnMultiline::Compute(
            {.Point = contour.MasterPoint.Point, .Multiline = contour.Sections[index].Section});
        if (code == ProjectPointOnMultiline::ExitCode::Success && foot.SquaredDistance < least)
            least = foot.SquaredDistance, master = index;
    }
    return master;
}

std::optional<unsigned> FindFarthestVertex(const Multiline& line, unsigned start, unsigned end) {
    constexpr unsigned Patience = 5;  // steps without growth that noise may cause
    constexpr double Huddle = 0.1;    // the section of a cloud has many vertices so near each other: those are no steps
    std::optional<unsigned> farthest;
    double most = -1.0;
    for (unsigned i = start, idle = 0; i != end && idle <= Patience;) {
        i = end > start ? i + 1 : i - 1;
        const double square = (line[i] - line[start]).SquareLength();
        if (square > most)
            most = square, farthest = i, idle = 0;
        else if (!farthest || (line[i] - line[*farthest]).Length() > Huddle)
            ++idle;
    }
    return farthest;
}

GPointDouble FindHighCurvatureMiddle(const Multiline& line, const GPointDouble& point,
                                     const Collection::TableClusterBinOf<double>& curvatures, double noise) {
    constexpr double High = 0.2;  // edges of panels have radii below 5
    constexpr double Low = 0.1;   // ends a run, which the noise on a wide bend then doesn't cut into pieces
    // Noise is sharp too. But its ripples turn by less, in radians, and the hooks at the ends of a section are shorter.
    constexpr double LeastTurn = 0.3, LeastLength = 0.5;
    const double closest = ClosestVertex(line, point);
    std::optional<double> best;
    const auto distance = [&](double middle) { return std::abs(middle - closest); };
    bool isBestABend = false;
    for (unsigned i = 0; i < curvatures.size(); ++i) {
        if (!(curvatures[i] > High)) continue;
        const unsigned opening = i;
        double turn = 0.0, length = 0.0;
        for (; i + 1 < curvatures.size() && !(curvatures[i] < Low); ++i) {
            const double step = (line[i + 1] - line[i]).Length();
            turn += curvatures[i] * step, length += step;
        }
        if (!(curvatures[i] < Low)) break;  // still open at the end

        const double middle = 0.5 * (opening + i);
        const bool isBend = turn >= LeastTurn && length >= LeastLength && StandsOut(length, turn, noise);
        if (!best || (isBend == isBestABend ? distance(middle) < distance(*best) : isBend))
            best = middle, isBestABend = isBend;
    }
    return line[unsigned(best.value_or(0.5 * double(curvatures.size())))];
}

int ComputeContourCase(CaseRun& run, Case measure) {
    ChooseMaster(run);
    std::array<KylDLSectionResults, 2> results;
    GVector3 planeNormal;
    for (int index : {0, 1}) {
        LogStep(run.Params, "ComputeSmoothedSectionCore {} - begin:", index);
        if (ComputeSmoothedSectionCore(run, index, planeNormal, results[index]) != 0) {
            if (!run.IsReporting) ThrowNoValue(NoSpline);  // nobody would learn of it
            run.Report(NoSpline);
        }
        if (results[index].Normals.size() < FewestSamples) ThrowNoValue(NoSpline);
        run.Noise[index] = NoiseAbout(results[index], run.Section(index));
        LogStep(run.Params, "ComputeSmoothedSectionCore {} - end", index);
    }

    const ContourPointPair rough = ComputeRoughMasterAndGaugePoints(run, results);
    DumpOrientation(run, "RoughMasterPoint", rough[run.Master]);
    DumpOrientation(run, "RoughGaugePoint", rough[run.Gauge]);
    int code = 0;
    for (int index : {0, 1}) {
        StoreSmoothedSection(run, index, rough[index], results[index], planeNormal);
        if (const int failure = FindBend(run, index, rough[index].Point, planeNormal, results[index], ""))
            code = failure;
    }
    Measure(run, measure);
    return code;
}

int ComputeCaseAroundMasterPoint(CaseRun& run, Case measure) {
    ChooseMaster(run);
    const auto closestOn = [&](int index, const GPointDouble& p) {
        return run.Section(index)[ClosestVertex(run.Section(index), p)];
    };
    std::array<GPointDouble, 2> rough;
    rough[run.Gauge] = closestOn(run.Gauge, run.Origin().Point);
    rough[run.Master] = closestOn(run.Master, rough[run.Gauge]);

    int code = 0;
    for (int index : {0, 1}) {
        ClipSectionAroundRoughPoint(run.Panel(index).Section, rough[index]);
        LogStep(run.Params, "ComputeSmoothedSection {} - begin:", index);
        KylDLSectionResults results;
        GVector3 planeNormal;
        const Multiline measured = run.Section(index).Clone();  // the spline takes its place
        if (ComputeSmoothedSection(run, index, rough, planeNormal, results) != 0) {
            if (!run.IsReporting) ThrowNoValue(NoSpline);  // nobody would learn of it
            run.Report(NoSpline);
        }
        if (results.Normals.size() < FewestSamples) ThrowNoValue(NoSpline);
        run.Noise[index] = NoiseAbout(results, measured);
        LogStep(run.Params, "ComputeSmoothedSection {} - end", index);

        if (index == run.Master)
            DisplaySection(run, index, run.Section(index));
        else
            code = FindBend(run, index, rough[index], planeNormal, results, "MD Gauge Side: ");
    }
    Measure(run, measure);
    return code;
}

}  // namespace kyl::Data::Feature::QZMM
