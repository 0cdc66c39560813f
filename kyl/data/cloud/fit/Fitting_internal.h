// What the fits of shapes to clouds share. For their sources only.
//
// Those of circles and outlines pair each point with its foot, and move the shape as the feet would best move onto the
// points. That is slow, but finds its way from a poor start. It runs on a Sample that grows as the shape settles, and
// an Extrapolation lengthens its steps. Minimise then takes the last ones on all points.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <optional>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud::Fit {

using General::ThermProgress;
using Math::Utility::s_AbsoluteAccuracy;
using Points = std::vector<GPointDouble>;

constexpr double Unmeasured = 1e100;  // an error that any measured one beats
// A point whose square distance from a centre or an axis is below this share of the square radius has no clear foot,
// and doesn't count.
constexpr double NearCenter = 0.001;
constexpr std::size_t FewPoints = 64;  // as many as are probed by hand. They leave room for wrong minima.

// ---- Points

Points PointsOf(const GCloud& cloud);

// The sum of what add(sum, point) adds for each point; the same on any number of threads.
template <class Sum, class Add>
Sum SumOver(const Points& points, const Add& add) {
    constexpr std::size_t Grain = 4096;
    const auto fold = [&](const auto& chunk, Sum sum) {
        for (const GPointDouble& p : chunk) add(sum, p);
        return sum;
    };
    namespace TBBHelper = Multithread::TBBHelper;
    return TBBHelper::ParallelDeterministicReduce(TBBHelper::MakeBlockedRange(points, Grain), Sum(), fold,
                                                  std::plus<>());
}

// The first of the points with the highest score. There is at least one point.
template <class Score>
const GPointDouble& Highest(const Points& points, const Score& scoreOf) {
    const GPointDouble* best = &points[0];
    double highest = scoreOf(*best);
    for (const GPointDouble& p : points) {
        if (const double score = scoreOf(p); score > highest) highest = score, best = &p;
    }
    return *best;
}
const GPointDouble& Nearest(const Points& points, const GPointDouble& place);
// The points nearest to two corners of their box, and the one farthest from both.
std::array<GPointDouble, 3> ThreeFarApart(const Points& points, const GPointDouble& low, const GPointDouble& high);

Points Flattened(Points points, const GPointDouble& onPlane, const GVector3& unitNormal);

// ---- Deviations

// Of signed distances from a shape. All answers are 0 without any.
struct Deviations {
    double Count = 0.0, Sum = 0.0, Squares = 0.0;
    double Lowest = Unmeasured, Highest = -Unmeasured;

    void Add(double d) {
        ++Count, Sum += d, Squares += d * d;
        Lowest = std::min(Lowest, d), Highest = std::max(Highest, d);
    }
    friend Deviations operator+(const Deviations& a, const Deviations& b) {
        return {a.Count + b.Count, a.Sum + b.Sum, a.Squares + b.Squares, std::min(a.Lowest, b.Lowest),
                std::max(a.Highest, b.Highest)};
    }
    double Mean() const { return Count > 0.0 ? Sum / Count : 0.0; }
    double Largest() const { return std::max({0.0, -Lowest, Highest}); }
    double Rms() const { return Count > 0.0 ? std::sqrt(Squares / Count) : 0.0; }
    double SquaresAboutMean() const { return std::max(Squares - Sum * Mean(), 0.0); }
};

// Of the points' heights along a direction of length 1.
Deviations HeightsOf(const Points& points, const GPointDouble& origin, const GVector3& direction);

// ---- Iterating

// Points from all over the list, always the same ones: as many as the budget, or up to twice that.
class Sample {
public:
    explicit Sample(const Points& all, std::size_t budget = 200);

    const Points& Get() const { return m_Chosen.empty() ? *m_All : m_Chosen; }
    bool IsWhole() const { return m_Budget >= m_All->size(); }
    void Grow();  // doubles the budget

private:
    void Choose();

    const Points* m_All;
    std::size_t m_Budget;
    Points m_Chosen;  // empty when all are
};

// Points with their feet on a shape.
struct Pairs {
    Points Targets, Feet;

    void Clear() { Targets.clear(), Feet.clear(); }
    void Add(const GPointDouble& point, const GPointDouble& foot) { Targets.push_back(point), Feet.push_back(foot); }
    Matrix3x4 Align(bool mayScale) const;  // the feet onto the points; the identity without any
};

// Steps that keep their direction and shrink by a steady ratio add up to a known multiple of the first. So every third
// step is tried at that length.
class Extrapolation {
public:
    // A step is made of two vectors. accept(factor) takes so many times the step if that is an improvement, and tells
    // whether it was. It is asked with halved factors, down to 1. False when it refuses them all.
    bool Take(const GVector3& first, const GVector3& second, const std::function<bool(double)>& accept);
    bool IsLeapNext() const { return m_Phase == Phase::Leap; }
    void Restart() { m_Phase = Phase::Plain; }

private:
    enum class Phase { Plain, Remember, Leap };
    double FactorFor(const std::array<GVector3, 2>& step) const;  // 0 when the steps don't shrink that way

    Phase m_Phase = Phase::Plain;
    std::array<GVector3, 2> m_Remembered;
};

// What a fit carries from one iteration to the next.
struct Descent {
    explicit Descent(const Points& all, std::size_t budget = 200) : Sampled(all, budget) {}

    // Goes on with more points, if there are any.
    bool Refine() {
        if (Sampled.IsWhole()) return false;
        Sampled.Grow(), Steps.Restart(), Error = Unmeasured;
        return true;
    }
    // Whether a sample has told what it can: the steps are lost in its noise, or it has had its share of iterations.
    static bool IsSampleSpent(int iteration, double motion, double rms) {
        return motion < rms / 5.0 || rms < s_AbsoluteAccuracy || (iteration + 1) % 30 == 0;
    }

    Sample Sampled;
    Pairs Paired;
    Extrapolation Steps;
    double Error = Unmeasured;  // the sum of squares over the sample
};

// Candidates race each other by their member Rms.
template <class Candidate>
const Candidate& Leader(const std::vector<Candidate>& candidates) {
    return *std::min_element(candidates.begin(), candidates.end(),
                             [](const Candidate& a, const Candidate& b) { return a.Rms < b.Rms; });
}
// Drops those far behind the leader, and those close behind that have found its direction (of length 1).
template <class Candidate, class Direction>
void DropLosers(std::vector<Candidate>& candidates, const Direction& directionOf) {
    if (const auto best = std::size_t(&Leader(candidates) - candidates.data()))
        std::swap(candidates[0], candidates[best]);
    const Candidate& leader = candidates[0];
    const auto loses = [&](const Candidate& other) {
        const double ratio = leader.Rms > Math::Utility::s_AbsoluteAccuracySquare ? other.Rms / leader.Rms : 0.0;
        return ratio > 5.0 || (ratio < 1.5 && std::abs(Dot(directionOf(other), directionOf(leader))) > 0.95);
    };
    candidates.erase(std::remove_if(candidates.begin() + 1, candidates.end(), loses), candidates.end());
}

// Alignments see no more than a sample of this size, and leave the rest to Minimise.
constexpr std::size_t AlignedPoints = 3200;

// Brings a shape that is near the least squares right there, by a few steps of Gauss and Newton. Alignments would take
// hundreds where a size and a place can trade with each other at little cost, as on a short arc. linearise(shape) gives
// its NormalEquations, and move(shape, step) the next shape, if there is one. Returns the sum of squares.
template <class Shape, class Linearise, class Move>
double Minimise(Shape& shape, unsigned frozen, const Linearise& linearise, const Move& move) {
    constexpr int MostSteps = 50, MostHalvings = 10;  // end fits that creep on, and steps that help no more
    constexpr double Negligible = 1e-12;              // a gain, against the sum of squares
    auto equations = linearise(shape);
    bool isBetter = true;
    for (int i = 0; isBetter && i < MostSteps; ++i) {
        auto step = equations.Solve(frozen);
        if (!(equations.GainOf(step) > Negligible * equations.GetSumOfSquares())) break;
        isBetter = false;
        for (int halvings = 0; !isBetter && halvings < MostHalvings; ++halvings) {
            if (const std::optional<Shape> next = move(shape, step)) {
                const auto there = linearise(*next);
                isBetter = there.GetSumOfSquares() < equations.GetSumOfSquares();
                if (isBetter) shape = *next, equations = there;
            }
            for (double& part : step) part /= 2.0;
        }
    }
    return equations.GetSumOfSquares();
}

// ---- Round shapes

struct Round {
    GPointDouble Centre;  // of a cylinder: any point of the axis
    GVector3 Axis;        // of length 1
    double Radius = 0.0;
};
enum class RoundKind { Sphere, Cylinder, Circle };  // a circle fitted in its plane is a cylinder
enum Kept : unsigned { KeptCenter = 0b111, KeptAxis = 0b11000, KeptRadius = 0b100000 };
// Minimise for a round shape, among points of such an extent. False when centre and radius are free, and the points lie
// as well on a plane or a line: any huge radius would do then. A stop throws Exception::E_Escape.
bool Settle(Round& shape, RoundKind kind, unsigned kept, const Points& points, double extent,
            const Thermometer* onlyForStop = nullptr);
// Whether points lie closer to a curved shape than to a straight one, by more than their noise would bring about. Both
// are sums of square deviations. What lies within the accuracy of the straight one is straight.
bool ShowsBend(double toCurved, double toStraight, std::size_t pointCount, double accuracy);

// Appends the first point, and 180 more up to a full turn about the axis.
void DrawTurn(Line::Multiline& drawing, const GPointDouble& first, const GPointDouble& centre, const GVector3& axis);
void DrawCircle(Line::Multiline& drawing, const Round& circle);
Matrix3x3 FrameAlong(const GVector3& z);

inline void Advance(Thermometer* progress, double share) { const Thermometer stage(share, progress); }

}  // namespace kyl::Data::Cloud::Fit
