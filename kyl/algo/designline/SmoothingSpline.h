// The cubic smoothing spline of a polyline, with the chord lengths as its parameter.
//
//     SmoothingAlgorithm smoothing(0.1, line);
//     if (smoothing.Solve(0.01, 100) == Code::Success) use(smoothing.SplineSamples);
#pragma once

#include <array>
#include <vector>

#include "kyl/algo/designline/DesignLine.h"

namespace kyl::Algo::DesignLine {

class CubicSpline : public AllocatedObject {
public:
    std::vector<double> Knots;
    std::array<std::vector<GPointDouble>, 4> Coefficients;  // [k][i] is that of (t - Knots[i])^k on segment i

    CubicSpline() = default;
    CubicSpline(const GMultiLine& line, std::vector<double>* segmentLengths);  // the polyline itself; may be null
    CubicSpline(const CubicSpline&) = default;
    CubicSpline& operator=(const CubicSpline&) = default;
    virtual ~CubicSpline() = default;

    void ResizeCoefficients();  // to the knots

    // The point with its derivatives; the first is null at the last knot. "segment", which may be null, tells where to
    // start looking, and follows. Failed for a parameter before that segment or beyond the knots.
    int GetPoint(double t, GPointDouble& point, GVector3& first, GVector3& second, unsigned* segment) const;
    int GetPoint(double t, GPointDouble& point, GVector3& first, unsigned* segment) const;
    int GetPoints(const std::vector<double>& ascending, std::vector<GPointDouble>& points) const;
};

// A polyline, and its points at the multiples of a step.
struct MultilineParameters {
    const GMultiLine* Multiline;  // borrowed
    std::vector<double> Knots, SegmentLengths;
    std::vector<double> SampleAbscissae;
    std::vector<GPointDouble> SamplePoints;

    MultilineParameters(const GMultiLine& line, double step);    // without samples unless CanSample
    static bool CanSample(const GMultiLine& line, double step);  // it has a point, and the step leads to its end
};

// The polyline must outlive it, and have no segment without length.
class SmoothingAlgorithm {
public:
    double SmoothingParameter = -1.0;         // of the last smoothing
    CubicSpline Spline;                       // its ends are those of the polyline
    std::vector<GPointDouble> SplineSamples;  // as of the last ComputeDeviation
    MultilineParameters Parameters;

    SmoothingAlgorithm(double step, const GMultiLine& line) : SmoothingAlgorithm(MultilineParameters(line, step)) {}
    explicit SmoothingAlgorithm(MultilineParameters parameters);

    // From p = 0, the straight line of least squares, to 1, through all vertices; else InvalidParameter. The pointers,
    // which may be null, receive what ComputeDeviation gives. Linear in the vertices.
    int Smooth(double p, double* squareDeviation, GVector3* squareDeviationByAxis);
    // The greatest square of the distance between samples of the spline and of the polyline; also for each coordinate.
    double ComputeDeviation(GVector3* byAxis);
    // Smooths as much as keeps each coordinate within the tolerance; the distance may be up to sqrt(3) times that.
    // Failed: the tolerance isn't above the absolute accuracy. Stalled: it can't be met, the spline is the nearest that
    // was found. TooManyTrials: for one axis; the spline is the last one tried.
    int Solve(double tolerance, unsigned maxTrials);

private:
    void SolveBands(double p);
    int SearchParameter(int axis, double square, double tolerance, unsigned maxTrials, double& p);

    std::vector<std::array<double, 3>> m_Bands;  // of Q^T Q: the diagonal, and the two above it
    std::vector<GVector3> m_QtY, m_Solution;
};

}  // namespace kyl::Algo::DesignLine
