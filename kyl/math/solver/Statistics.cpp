// Sums are taken of differences from a point among the others, so that they stay exact far from the origin.
#include "kyl/math/solver/Statistics.h"

#include <vector>

#include "kyl/foundation/TBBHelper.h"

namespace kyl::Math::Utility::Statistics {

namespace {

// The sum of value(element) over all elements, always in the same order.
template <class Element, class Value>
auto Sum(std::span<const Element> elements, const Value& value) {
    using Result = std::invoke_result_t<const Value&, const Element&>;
    // Rounding depends on the order of additions, hence the deterministic reduce. Chunks may run
    // at the same time, so value must only read what it shares.
    const auto add = [&](const auto& chunk, Result sum) {
        for (const std::size_t i : chunk) sum += value(elements[i]);
        return sum;
    };
    const auto join = [](Result a, const Result& b) { return a += b; };
    return Multithread::TBBHelper::ParallelDeterministicReduce(Multithread::Indices(elements), Result{}, add, join);
}

// Carries both sums of a weighted mean through one pass.
struct WeightedVector {
    GVector3 vector;
    double weight = 0.0;
    WeightedVector& operator+=(const WeightedVector& w) {
        vector += w.vector;
        weight += w.weight;
        return *this;
    }
};

// Needs at least one point; ComputeMedianWeiszfeld returns early without any. The strict
// comparison keeps the first of equally near points.
GPointDouble Nearest(Points points, const GPointDouble& to) {
    const GPointDouble* nearest = &points.front();
    for (const GPointDouble& p : points) {
        if ((p - to).SquareLength() < (*nearest - to).SquareLength()) nearest = &p;
    }
    return *nearest;
}

}  // namespace

std::optional<GPointDouble> MeanValue(Points points) {
    if (points.empty()) return std::nullopt;
    const GPointDouble first = points.front();
    return first + Sum(points, [&](const GPointDouble& p) { return p - first; }) / double(points.size());
}

std::optional<double> MeanValue(std::span<const double> values) {
    if (values.empty()) return std::nullopt;
    // For 1, 2, 6 the differences 0, 1, 5 add up to 6; a third of that, added to 1, gives 3.
    const double first = values.front();
    return first + Sum(values, [&](double value) { return value - first; }) / double(values.size());
}

GPointDouble ComputeGeometricMedianWeiszfeld(Points points, int maxIterations, double tolerance) {
    // Without points this is the origin, and the first round then finds no weight and ends.
    GPointDouble centre = MeanValue(points).value_or(GPointDouble());
    // An infinite tolerance would otherwise still allow one step, and NaN would never pass the
    // test that ends the loop.
    if (!std::isfinite(tolerance)) return centre;
    for (int i = 0; i < maxIterations; ++i) {
        const WeightedVector pull = Sum(points, [&](const GPointDouble& p) {
            const GVector3 d = p - centre;
            const double square = d.SquareLength();
            // A point at the centre would divide by zero, so it gets no weight.
            return square < ZERO_DBLE ? WeightedVector() : WeightedVector{d / square, 1.0 / square};
        });
        if (pull.weight == 0.0) break;  // all points lie here
        // The shift to the weighted mean. For x values 0, 0, 9 the centre starts at 3: the pull is
        // -0.5 and the weight 0.25, so the step of -2 leads to 1.
        const GVector3 step = pull.vector / pull.weight;
        centre += step;
        if (step.SquareLength() < tolerance) break;
    }
    return centre;
}

GPointDouble ComputeMedianWeiszfeld(Points points, int maxIterations, double tolerance) {
    if (points.empty()) return {};
    return Nearest(points, ComputeGeometricMedianWeiszfeld(points, maxIterations, tolerance));
}

GPointDouble ComputeMedianBruteForce(Points points) {
    if (points.empty()) return {};
    std::vector<double> sums(points.size());
    const auto sumAt = [&](std::size_t i) {
        // Each index writes its own sum alone, so the parallel calls need no lock.
        for (const GPointDouble& p : points) sums[i] += (p - points[i]).SquareLength();
    };
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, points.size(), 16), sumAt);
    return points[std::size_t(std::min_element(sums.begin(), sums.end()) - sums.begin())];
}

GPointDouble ElementWiseMaximum(Points points) {
    // Both corners start at the origin and the box only grows, so (-1, 2, -3) alone gives the
    // maximum (0, 2, 0).
    GPointDouble low, high;
    for (const GPointDouble& p : points) p.BoundingBox_Update(low, high);
    return high;
}

GPointDouble ElementWiseMinimum(Points points) {
    GPointDouble low, high;
    for (const GPointDouble& p : points) p.BoundingBox_Update(low, high);
    return low;
}

}  // namespace kyl::Math::Utility::Statistics
