// Gap and flush are measured on smoothing splines of the sections: raw ones have no usable curvature, and the ends of a
// bend are found by it. The spline is as stiff as the contour's deviation allows. When that is less than the noise, it
// would follow every point, and so the weight of the points is capped. Where the noise still ripples the spline, it is
// made stiffer until it doesn't: a ripple would pass for the end of a bend.
#include <algorithm>
#include <cmath>

#include "kyl/algo/deformation/MultilineRemoveSmallSegment.h"
#include "kyl/algo/designline/SectionResults.h"
#include "kyl/algo/feature/section/CaseRun_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/line/ResampleMultiline.h"

namespace kyl::Data::Feature::QZMM {

namespace {

constexpr double LongestSegment = 0.5;  // the spline has a knot at each vertex, and needs them on flat stretches too
constexpr double SmallSegment = 0.001;  // near vertices spoil the equations of the spline
constexpr double SampleStep = 0.02;     // mm
constexpr double LargestWeight = 0.9;   // beyond, the spline hardly follows the section
constexpr double LongestSection = 1e6 * SampleStep;  // 20 metres: only a stray vertex makes a longer one

void Resample(Multiline& section) {
    using namespace Algo::Deformation;
    ResampleMultilineBySegmentLength::InOut toResample{section};
    if (ResampleMultilineBySegmentLength::Compute({.MaxSegmentLength = LongestSegment}, toResample) !=
        ResampleMultilineBySegmentLength::ExitCode::Success)
        return;
    MultilineRemoveSmallSegment::InOut toClean{section};
    MultilineRemoveSmallSegment::Compute({.MaxDeviation = SmallSegment, .MinLength = SmallSegment}, toClean);
}

// Appends the samples, with their distances from the section as values.
void AddSplineErrors(const Multiline& section, const KylDLSectionResults& results, PointCloud& errors) {
    using Algo::Projection::ProjectPointOnMultiline;
    using Error = ExtraData::CloudInspectionExtraData;
    const auto giveValues = [](PointCloud& cloud) { SetValueType(cloud.Convert(), GCloud::FloatValue, {.Max = 1.0f}); };
    if (errors.IsEmpty()) giveValues(errors);
    if (results.Normals.size() != results.SmoothedSection.GetPointCount()) return;

    PointCloud samples;
    for (const GPointDouble& p : results.SmoothedSection.GetPoints()) samples.AddPoint(p);
    giveValues(samples);
    for (auto&& [p, error] :
         Cloud::CloudRange(samples, Cloud::Component::Coordinate(), Cloud::Component::WriteExtraData<Error>())) {
        const auto [foot, code] = ProjectPointOnMultiline::Compute({.Point = p, .Multiline = section});
        error.SetValueFloat(code == ProjectPointOnMultiline::ExitCode::Success ? float(std::sqrt(foot.SquaredDistance))
                                                                               : 0.0f);
    }
    errors.AddCloud(samples);
    errors.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    errors.Convert().UpdateGradientRange();
}

// Without a weight, the one is found that meets the deviation. After a failure the results are as before.
int Smooth(const CaseRun& run, const Multiline& section, const double* weight, const GVector3& planeNormal,
           KylDLSectionResults& results) {
    KylDLSectionResults spline;
    const auto fit = [&](const GMultiLine& line) {
        return Algo::DesignLine::ComputeSmoothingSplineSamples(spline, line, nullptr, nullptr,
                                                               run.Feature.getContour().SmoothingDeviation, weight,
                                                               SampleStep, planeNormal);
    };
    int code = fit(section.Convert());
    if (code == 0 && run.IsRefined()) code = fit(GMultiLine(std::move(spline.SmoothedSection)));
    if (code != 0) return code;

    if (ContourData* const display = run.Display()) AddSplineErrors(section, spline, display->splineErrors);
    results = std::move(spline);
    return 0;
}

// The curvature swings from side to side more often than that of any pressed sheet.
bool IsRippled(const KylDLSectionResults& results) {
    constexpr double Swing = 0.06;        // to either side of straight
    constexpr double ShortestWave = 1.5;  // a real bend that is followed by its opposite is longer
    constexpr int MostSwings = 3;         // a step in the sheet makes up to so many, with the spline's overshoot
    int swings = 0, side = 0;
    std::size_t last = 0;
    for (std::size_t i = 0; i < results.Curvatures.size(); ++i) {
        const int now = (results.Curvatures[i] > Swing) - (results.Curvatures[i] < -Swing);
        if (now == 0 || now == side) continue;
        if (side != 0 && double(i - last) * SampleStep < ShortestWave) ++swings;
        side = now, last = i;
    }
    return swings > MostSwings;
}

// It turns back more sharply than a sheet can be folded: the section ran over itself, and the normals change sides. At
// the very ends noise makes such hooks, too; those are harmless.
bool HasCusp(const KylDLSectionResults& results) {
    constexpr std::size_t Window = 15;       // samples
    constexpr double ReversedCosine = -0.5;  // 120 degrees between normals that lie a window apart
    for (std::size_t i = 2 * Window; i + Window < results.Normals.size(); ++i)
        if (Dot(results.Normals[i - Window], results.Normals[i]) < ReversedCosine) return true;
    return false;
}

int SmoothRipplesAway(const CaseRun& run, const Multiline& section, const GVector3& planeNormal,
                      KylDLSectionResults& results) {
    constexpr int MostRounds = 5;       // each smoothes more stiffly
    constexpr double Stiffening = 4.0;  // the odds of the weight are divided by this each time
    double weight = std::min(results.SmoothingParameter, LargestWeight);
    for (int round = 0; IsRippled(results); ++round) {
        if (round == MostRounds) return SmoothingCode::Unusable;
        weight /= weight + Stiffening * (1.0 - weight);
        if (const int code = Smooth(run, section, &weight, planeNormal, results)) return code;
    }
    return HasCusp(results) ? SmoothingCode::Unusable : 0;
}

int TrimEnds(KylDLSectionResults& results) {
    if (results.Normals.size() < 4) return SmoothingCode::TooFewSamples;
    for (GMultiLine* const line : {&results.SmoothedSection, &results.CurvatureComb}) {
        line->RemoveFirst();
        line->RemoveLast();
    }
    results.Normals.erase(results.Normals.begin());
    results.Normals.pop_back();
    for (std::size_t i = 0; i < results.Normals.size(); ++i) results.Curvatures[i] = results.Curvatures[i + 1];
    results.Curvatures.Resize(results.Normals.size());
    return 0;
}

void OrientSmoothedSection(const GVector3& normal, const GVector3& direction, KylDLSectionResults& results,
                           GVector3& planeNormal) {
    if (!(Dot(normal, direction) < 0.0)) return;
    for (GVector3& n : results.Normals) n = -n;
    for (double& curvature : results.Curvatures) curvature = -curvature;
    planeNormal = -planeNormal;
}

unsigned ClosestSample(KylDLSectionResults& results, const GPointDouble& point) {
    return ClosestVertex(Multiline(&results.SmoothedSection, Conversion::DontTakeOwnership{}), point);
}

void OrientSmoothedSectionTowardOtherPoint(int index, const std::array<GPointDouble, 2>& references,
                                           KylDLSectionResults& results, GVector3& planeNormal) {
    const GPointDouble& other = references[1 - index];
    OrientSmoothedSection(results.Normals[ClosestSample(results, other)], (other - references[index]).Normalized(),
                          results, planeNormal);
}

void Store(const KylDLSectionResults& results, ContourSection& panel) {
    panel.Section = GMultiLine(results.SmoothedSection);
    panel.Curvatures = results.Curvatures;
    panel.Normals = results.Normals;
}

// Curvatures would be scaled by the length of the normal.
GVector3 PlaneNormalOf(const CaseRun& run) { return run.Origin().CrossSectionPlane.Normalized(); }

}  // namespace

int ComputeSmoothedSectionCore(const CaseRun& run, int index, GVector3& planeNormal, KylDLSectionResults& results) {
    planeNormal = PlaneNormalOf(run);
    Multiline& section = run.Panel(index).Section;
    if (section.GetPointCount() < 2 || !(section.GetLength() <= LongestSection)) return SmoothingCode::Unusable;
    Resample(section);

    const int first = Smooth(run, section, nullptr, planeNormal, results);
    if (first != 0 || results.SmoothingParameter > LargestWeight) {
        const int second = Smooth(run, section, &LargestWeight, planeNormal, results);
        if (second != 0) return first != 0 ? first : second;
    }
    if (const int code = SmoothRipplesAway(run, section, planeNormal, results)) return code;
    return run.IsRefined() ? TrimEnds(results) : 0;
}

void StoreSmoothedSection(const CaseRun& run, int index, const ContourPoint& rough, KylDLSectionResults& results,
                          GVector3& planeNormal) {
    planeNormal = PlaneNormalOf(run);
    std::size_t sample = ClosestSample(results, rough.Point);
    if (results.Curvatures.size() > 2) sample = std::clamp<std::size_t>(sample, 1, results.Curvatures.size() - 2);
    OrientSmoothedSection(results.Normals[sample], rough.Vector, results, planeNormal);
    Store(results, run.Panel(index));
}

int ComputeSmoothedSection(const CaseRun& run, int index, const std::array<GPointDouble, 2>& references,
                           GVector3& planeNormal, KylDLSectionResults& results) {
    const int code = ComputeSmoothedSectionCore(run, index, planeNormal, results);
    if (results.Normals.empty()) return code;
    OrientSmoothedSectionTowardOtherPoint(index, references, results, planeNormal);
    Store(results, run.Panel(index));
    return code;
}

}  // namespace kyl::Data::Feature::QZMM
