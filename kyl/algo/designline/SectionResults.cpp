// A spline can't follow the jump of curvature where a true arc meets its flanks. So a nominal arc is sampled on its
// circle, and the flanks are smoothed apart. The samples of all three parts lie on one grid of steps along the section.
#include "kyl/algo/designline/SectionResults.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/algo/designline/SectionClipping.h"
#include "kyl/algo/designline/SectionPoints.h"
#include "kyl/algo/designline/SmoothingSpline.h"
#include "kyl/algo/toolbox/multiline/SplitMultiline.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/PointAlong_internal.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::DesignLine {

using MultilineToolbox::SplitMultiline;

namespace {

// Solve grants this number to each axis it has to search, so one call may run some three times as
// many smoothings.
constexpr unsigned MostTrials = 100;      // ends searches for a smoothness that can't be had
constexpr double LargestArcError = 0.01;  // of the length, for one full turn
constexpr double RefuseNothing = -1.0;    // points of a comb may coincide, and yet each sample needs its own

// Start is where the section is cut, and From and To are the curvilinear coordinates that bound
// the arc. Its end needs no point here, as the second flank resumes on the grid of steps and not
// at To.
struct Arc {
    GPointDouble Centre, Start;
    double Radius = 0.0;
    double From = 0.0, To = 0.0;  // along the section
};

// Without a Parameter, each part searches its own to meet the Tolerance. With one, the Tolerance
// has no influence on the smoothing.
struct Smoothing {
    double Tolerance;
    const double* Parameter;
    double Step;
    GVector3 View;
};

// The curvature is (r' x r'') . view / |r'|^3. The cube of the speed is needed because the spline
// runs over the lengths of the polyline's segments, so its speed needn't be 1. The result is
// positive where the line turns anticlockwise around the view. The normal, r' x view, lies to the
// right of the way: going along +x with the view along +z it is -y, while the centre of a left
// turn lies towards +y.
void ComputeSignedCurvatures(const CubicSpline& spline, const std::vector<double>& abscissae, const GVector3& view,
                             std::vector<double>& curvatures, std::vector<GVector3>& normals) {
    curvatures.clear();
    normals.clear();
    // Carried from one abscissa to the next, so that GetPoint goes on from the last segment. This
    // asks for ascending abscissae, as GetPoint refuses one that lies before the segment it is
    // given.
    unsigned segment = 0;
    for (const double t : abscissae) {
        GPointDouble point;
        GVector3 first, second;
        spline.GetPoint(t, point, first, second, &segment);
        const double speed = first.Length();
        curvatures.push_back(speed > 0.0 ? Dot(Cross(first, second), view) / (speed * speed * speed) : 0.0);
        normals.push_back(Cross(first, view).Normalized());
    }
}

// Adds one entry to each of the four lists, so that an index means the same sample in all of them.
// The number of normals serves as the count of samples in this file, and with it as the place on
// the grid.
void AppendSample(KylDLSectionResults& results, const GPointDouble& point, double curvature, const GVector3& normal) {
    results.SmoothedSection.InsertLast(point, RefuseNothing);
    results.CurvatureComb.InsertLast(point + curvature * normal, RefuseNothing);
    results.Curvatures.New(curvature);
    results.Normals.push_back(normal);
}

// Smooths one part into lists of its own and appends them only after success, so a part that fails
// adds no samples.
int AppendSmoothed(KylDLSectionResults& results, const GMultiLine& line, const Smoothing& smoothing) {
    GMultiLine samples, comb;
    std::vector<double> curvatures;
    std::vector<GVector3> normals;
    double deviation = smoothing.Tolerance, parameter = smoothing.Parameter ? *smoothing.Parameter : 0.0;
    if (const int code =
            ComputeSmoothingSplineSamplesOnMultiline(samples, comb, curvatures, normals, line, deviation, parameter,
                                                     !smoothing.Parameter, smoothing.Step, smoothing.View))
        return code;
    // Must be read before the samples are appended. The first part overwrites the deviation, which
    // was preset to the tolerance: a maximum with that would hide a smaller one.
    const bool isFirstPart = results.Normals.empty();
    results.MaxDeviation = isFirstPart ? deviation : std::max(results.MaxDeviation, deviation);
    results.SmoothingParameter = isFirstPart ? parameter : std::max(results.SmoothingParameter, parameter);
    for (std::size_t i = 0; i < curvatures.size(); ++i)
        AppendSample(results, samples.GetPoint(i), curvatures[i], normals[i]);
    return Code::Success;
}

// Goes on along the grid where the first flank stopped. With a step of 0.5 and an arc from 3.2 to
// 6.2, the flank has 7 samples, at 0 to 3.0, and the arc gets those at 3.5 to 6.0.
int SampleArc(KylDLSectionResults& results, const Multiline& section, const Arc& arc, const Smoothing& smoothing) {
    std::vector<double> coordinates;
    MultilineToolbox::Details::ComputeCurvilinearCoordinatesAtVertices(section, coordinates);
    const auto next = [&] { return double(results.Normals.size()) * smoothing.Step; };
    // The loop advances through AppendSample, as next() counts the normals.
    while (next() < arc.To) {
        const GPointDouble raw = MultilineToolbox::Details::GetCurvilinearPoint(section, next(), coordinates);
        GPointDouble point;
        if (Math::Projection::ProjPtCircle(point, arc.Centre, smoothing.View, arc.Radius, raw) != 0)
            return Code::Failed;
        // On a true circle curvature and normal are known exactly, so nothing is derived from the
        // raw points but their direction from the centre.
        AppendSample(results, point, 1.0 / arc.Radius, (point - arc.Centre).Normalized());
        results.MaxDeviation = std::max(results.MaxDeviation, (point - raw).Length());
    }
    return Code::Success;
}

// The parts must be done in the order of the section, since each finds its place by the number of
// samples before it.
int SampleArcAndFlanks(KylDLSectionResults& results, const Multiline& section, const Arc& arc,
                       const Smoothing& smoothing) {
    const auto [atStart, startCode] = SplitMultiline::Compute({section, arc.Start});
    if (startCode != SplitMultiline::ExitCode::Success) return Code::CuttingFailed;
    if (const int code = AppendSmoothed(results, atStart.FirstMultiline.Convert(), smoothing)) return code;

    // Both marks are sample indices: the first sample on the arc, and the first one after it. In
    // the example of SampleArc they are 7 and 13.
    results.LeftREP.x = double(results.Normals.size());
    if (const int code = SampleArc(results, section, arc, smoothing)) return code;
    results.RightREP.x = double(results.Normals.size());

    // The second flank starts at the next grid point and not at the arc's end, because its own
    // abscissae begin at 0 again. In the example that is 13 * 0.5 = 6.5, and the stretch from 6.2
    // to 6.5 belongs to no part.
    GPointDouble resumption;
    if (MultilineToolbox::PointAlong(section, results.RightREP.x * smoothing.Step, resumption))
        return Code::CuttingFailed;
    const auto [atEnd, endCode] = SplitMultiline::Compute({section, resumption});
    if (endCode != SplitMultiline::ExitCode::Success) return Code::CuttingFailed;
    return AppendSmoothed(results, atEnd.SecondMultiline.Convert(), smoothing);
}

}  // namespace

int ComputeSmoothingSplineSamplesOnMultiline(GMultiLine& samples, GMultiLine& comb, std::vector<double>& curvatures,
                                             std::vector<GVector3>& normals, const GMultiLine& line, double& deviation,
                                             double& parameter, bool solve, double step, const GVector3& view) {
    if (!MultilineParameters::CanSample(line, step)) return Code::Failed;
    // The spline divides by the segments' lengths, so none may be 0. The line is declared before
    // the algorithm because MultilineParameters keeps a pointer to it.
    const GMultiLine withoutRepetitions(line.GetPoints());
    SmoothingAlgorithm smoothing(step, withoutRepetitions);
    const int code = solve ? smoothing.Solve(deviation, MostTrials) : smoothing.Smooth(parameter, nullptr, nullptr);
    // A stalled search still leaves a usable spline, only with a deviation above the tolerance.
    // The caller learns of it through "deviation".
    if (code != Code::Success && code != Code::Stalled) return code;
    parameter = smoothing.SmoothingParameter;
    // Also fills SplineSamples, which are read below, so it can't be left out even when the
    // deviation isn't wanted. The tolerance holds for each coordinate but this is a distance: 0.01
    // on all three axes gives 0.0173.
    deviation = std::sqrt(smoothing.ComputeDeviation(nullptr));
    // ComputeDeviation turns a value that isn't a number into infinity, so this one test catches
    // both.
    if (!std::isfinite(deviation)) return Code::Failed;

    ComputeSignedCurvatures(smoothing.Spline, smoothing.Parameters.SampleAbscissae, view, curvatures, normals);
    samples.Clear();
    comb.Clear();
    for (std::size_t i = 0; i < curvatures.size(); ++i) {
        samples.InsertLast(smoothing.SplineSamples[i], RefuseNothing);
        comb.InsertLast(smoothing.SplineSamples[i] + curvatures[i] * normals[i], RefuseNothing);
    }
    return Code::Success;
}

// Cuts the section at both ends, and fits a circle to the vertices of the piece between. The
// normal is taken by value because it is normalized here, and it is held during the fit.
int ComputeArcBestFit(const GMultiLine& section, const GPointDouble& a, const GPointDouble& b, GVector3 normal,
                      bool& isArc, GPointDouble& centre, double& radius, GPointDouble* first, GPointDouble* second,
                      double* firstCoordinate, double* secondCoordinate) {
    double length = 0.0;
    GPointDouble start, end;
    if (const int code = ComputeArcInterval(section, a, b, length, &start, &end, firstCoordinate, secondCoordinate))
        return code;
    // Written before the fit, so they hold the interval's ends even if no circle is found.
    if (first) *first = start;
    if (second) *second = end;

    const auto [atStart, startCode] = SplitMultiline::Compute({HandleOf(section), start});
    const auto [atEnd, endCode] = SplitMultiline::Compute({atStart.SecondMultiline, end});
    if (startCode != SplitMultiline::ExitCode::Success || endCode != SplitMultiline::ExitCode::Success)
        return Code::NotOnSection;
    GCloud points;
    for (const GPointDouble& p : atEnd.FirstMultiline) points.AddPointInMemory(p);

    normal.Normalize();
    double deviation = 0.0;
    if (BestCircleOf(points, centre, normal, radius,
                     {.Flags = GCloud::CircleFit::KeepNormal, .RmsDeviation = &deviation}) != GCloud::FitResult::Done)
        return Code::Failed;
    // Scales the deviation from the piece's length to a full turn, which makes short pieces harder
    // to accept. With a radius of 5 and a length of 10, a deviation of 0.002 gives 0.0063, an arc,
    // and 0.004 gives 0.0126, none.
    isArc = deviation * 2.0 * std::numbers::pi * radius / length < LargestArcError;
    return Code::Success;
}

// Chooses between one smoothing of the whole section and the three parts. With only one of the two
// points, no arc is looked for.
int ComputeSmoothingSplineSamples(KylDLSectionResults& results, const GMultiLine& section, const GPointDouble* a,
                                  const GPointDouble* b, double tolerance, const double* parameter, double step,
                                  const GVector3& view) {
    results.SmoothedSection.Clear();
    results.CurvatureComb.Clear();
    results.Curvatures.Clear();
    results.Normals.clear();
    results.IsArc = false;
    results.MaxDeviation = tolerance;
    results.SampleStep = step;
    if (parameter) results.SmoothingParameter = *parameter;

    Arc arc;
    if (a && b) {
        bool isArc = false;
        if (const int code = ComputeArcBestFit(section, *a, *b, view, isArc, arc.Centre, arc.Radius, &arc.Start,
                                               nullptr, &arc.From, &arc.To))
            return code;
        // Over two steps at least one sample falls inside the arc. A shorter one is smoothed along
        // with the rest.
        results.IsArc = isArc && arc.To - arc.From >= 2.0 * step;
    }
    // Tested before SampleArc can run, whose loop would not end with a step of 0.
    if (!MultilineParameters::CanSample(section, step)) return Code::Failed;
    const Smoothing smoothing{tolerance, parameter, step, view};
    return results.IsArc ? SampleArcAndFlanks(results, HandleOf(section), arc, smoothing)
                         : AppendSmoothed(results, section, smoothing);
}

int ComputeSectionResults(KylDLSectionResults& results, const GMultiLine& section, const KylDLSectionPosition& position,
                          const GPointDouble* a, const GPointDouble* b, double tolerance, const double* parameter,
                          double step, bool twice) try {
    const auto sample = [&](KylDLSectionResults& into, const GMultiLine& line) {
        return ComputeSmoothingSplineSamples(into, line, a, b, tolerance, parameter, step, position.Direction);
    };
    if (const int code = sample(results, section)) return code;

    // The second pass has results of its own, so that its failure leaves those of the first
    // intact. After the swap, MaxDeviation is measured from the first samples and not from the
    // section.
    KylDLSectionResults other;
    const bool isSmoothedTwice = twice && sample(other, results.SmoothedSection) == Code::Success;
    if (isSmoothedTwice) std::swap(results, other);
    const int code = ComputePointsAndDLM(results, position, isSmoothedTwice ? other.SmoothedSection : section);
    return code == Code::Success ? Code::Success : Code::Failed;
} catch (...) {
    HandleException();
    return Code::Exception;
}

int ComputeNominalSectionResults(KylDLSectionResults& results, const GMultiLine& section,
                                 const KylDLSectionPosition& position, const GPointDouble& a, const GPointDouble& b,
                                 double tolerance, const double* parameter, double step, bool twice) {
    return ComputeSectionResults(results, section, position, &a, &b, tolerance, parameter, step, twice);
}

// Without points IsArc stays false, and the section is smoothed in one piece.
int ComputeMeasuredSectionResults(KylDLSectionResults& results, const GMultiLine& section,
                                  const KylDLSectionPosition& position, double tolerance, const double* parameter,
                                  double step, bool twice) {
    return ComputeSectionResults(results, section, position, nullptr, nullptr, tolerance, parameter, step, twice);
}

}  // namespace kyl::Algo::DesignLine
