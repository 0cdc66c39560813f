// What the stages of the stripe filter share: its settings, and the working memory of one thread.
//
// Runs are fitted in a local frame: the stripe's first point is the origin, y the line of sight, and x leads towards
// the last point. So a stripe is a profile in x and y, and its coordinates are small.
#pragma once

#include <cstdint>
#include <random>
#include <span>
#include <vector>

#include "kyl/math/Matrix3x4.h"
#include "kyl/scanner/filter/HermiteSpline_internal.h"
#include "kyl/scanner/filter/StripeLineSegment_internal.h"

namespace kyl::Scanner {

class SensorData;

struct StripeFilterSettings {
    static constexpr int TableSize = 200;  // also about the most points of a line or of a piece of a spline

    double SquareGap = 0.0;
    bool ImposeHoleSize = true;
    int MinPointCount = 0;
    int WindowLength = 1;
    double TurnThreshold = 0.0;       // cos * |cos|; below -1: no test
    double IncidenceThreshold = 0.0;  // cos^2; 0: no test
    double SmoothingLength = 0.0;
    double Deviation = 0.0;
    double DecimationLength = 0.0;
    double FitTolerance = 0.0;
    double ModeParameter = 0.0;
    unsigned Mode = 0;
    bool ExtendEnds = false, GradualSteps = false, FineEnds = false, RandomSteps = false;
    PrecalculatedAlgo Tables{TableSize};

    double SquareDeviation() const { return Deviation * Deviation; }
    bool FitsRuns() const { return Deviation > 0.0 || DecimationLength > 0.0; }
};

struct StripeRun {
    std::size_t First = 0, Count = 0;  // among the kept points
    bool HasCleanStart = false, HasCleanEnd = false;
};

struct StripeFilterWork {
    using Points = std::span<const GPointDouble>;

    explicit StripeFilterWork(const StripeFilterSettings& settings) : Settings(settings) {}
    void Begin(std::size_t pointCount);  // empties the results, and sees to it that no array has to grow
    double Draw();                       // evenly from 0 up to, not including, 1

    const StripeFilterSettings& Settings;
    std::size_t Capacity = 0;
    std::mt19937 Engine;

    // Splitting. By input point:
    std::vector<double> SquareGaps, Turns, Incidences;
    std::vector<std::uint8_t> IsKept;
    std::vector<double> Window;
    std::vector<int> Cuts;
    // Its result:
    std::vector<StripeRun> Runs;
    std::vector<GPointDouble> Kept;  // run after run; in the local frame while they are fitted
    std::vector<unsigned> Sources;   // their input indices

    // For one run at a time
    std::vector<GPointDouble> ForwardSums, BackwardSums, Smoothed, Vertices;
    std::vector<double> Powers, Places;
    std::vector<int> HalfWidths, Selection;
    std::vector<StripeLineSegment> Segments;
    std::vector<PolynomialFitAccumulator> Pieces;
    HermiteSpline Spline;

    // The result
    std::vector<GPointDouble> Output, EdgePoints;
    std::vector<int> RunTable;
    std::vector<unsigned> OutputSources;  // only for stripes with extra values
};

// Fills Runs, Kept and Sources. False when two points coincide and turns can't be measured.
bool SplitIntoRuns(StripeFilterWork& work, StripeFilterWork::Points points, const SensorData& scanner);

// The stages for a run of two points or more. Those without a result append to Output.
StripeFilterWork::Points SmoothRun(StripeFilterWork& work, StripeFilterWork::Points run);
void DecimateRun(StripeFilterWork& work, StripeFilterWork::Points smoothed, StripeFilterWork::Points measured,
                 const StripeRun& run);
void FitPolyline(StripeFilterWork& work, StripeFilterWork::Points run);
void FitLines(StripeFilterWork& work, StripeFilterWork::Points run);
void FitSpline(StripeFilterWork& work, StripeFilterWork::Points run);
void FitSplineByCurvature(StripeFilterWork& work, StripeFilterWork::Points run);
void FitSplineBySegments(StripeFilterWork& work, StripeFilterWork::Points run);

// Fill Segments, of which a run of two points has none, and from these Vertices: one more.
void FindSegments(StripeFilterWork& work, StripeFilterWork::Points run);
void JoinSegments(StripeFilterWork& work, StripeFilterWork::Points run);

// How well a fit with so many degrees of freedom does: its residual's excess over the lower 5 % quantile of chi-square,
// for each of them. The lower, the better.
double ChiSquareCriterion(double residual, int degreesOfFreedom, double variance);

// 1 + Ratio + ... + Ratio^Count is within 1 % of the sum, for the least Count that a Ratio of at most 2 allows.
struct GeometricSeries {
    int Count;
    double Ratio;
};
GeometricSeries GeometricSeriesRatio(double sum);

}  // namespace kyl::Scanner
