/*
 * Checks B-splines, their least-squares fits and Bezier curves, mostly on random points from fixed
 * seeds. The weights from Basis are summed by hand and compared with Position. The fits are tested
 * in two ways: samples taken from a known curve must lead back to its poles, and for arbitrary
 * samples no shifted pole may lessen the residual. Bezier curves are compared with repeated
 * interpolation and with a difference quotient.
 */
#include "kyl/math/geometry/Curves.h"

#include <gtest/gtest.h>

#include <numeric>

#include "kyl/testing/Random.h"

namespace kyl::Math::Details {
namespace {

std::vector<GPointDouble> RandomPoints(int count, unsigned seed) {
    Testing::Random generator(seed);
    const auto number = [&generator] { return double(generator()) / double(generator.max()); };
    std::vector<GPointDouble> points;
    for (int i = 0; i < count; ++i) {
        // Drawn before the call, since the order in which function arguments are evaluated is
        // unspecified and would decide which number becomes which coordinate.
        const double x = number(), y = number();
        points.emplace_back(x, y, number());
    }
    return points;
}

TEST(Curves, BSplineWeights) {
    // Degree 9 needs more weights than the fixed buffer in Position holds, so it covers the
    // allocated one too.
    for (const int degree : {1, 2, 3, 9}) {
        for (const bool loop : {false, true}) {
            for (const bool open : {false, true}) {
                SCOPED_TRACE(::testing::Message() << degree << loop << open);
                const auto poles = RandomPoints(11, 1);
                const BSplineCurve3 curve(poles, degree, loop, open);
                for (int k = 0; k <= 200; ++k) {
                    const double t = k / 200.0;
                    std::vector<double> weights(std::size_t(degree) + 1u);
                    const int first = curve.Basis(t, weights.data());
                    GPointDouble sum;
                    for (int i = 0; i <= degree; ++i) {
                        EXPECT_GE(weights[std::size_t(i)], 0.0);
                        // Only a loop goes past pole 10 and needs the remainder: otherwise first
                        // is at most 10 - degree.
                        sum += weights[std::size_t(i)] * poles[std::size_t((first + i) % 11)];
                    }
                    EXPECT_NEAR(std::accumulate(weights.begin(), weights.end(), 0.0), 1.0, 1e-12);
                    EXPECT_TRUE(curve.Position(t).IsEqual(sum, 1e-12));
                    // No jump: the curve is as long as its polygon at most.
                    if (k > 0) {
                        EXPECT_LT((curve.Position(t) - curve.Position(t - 0.005)).Length(), 0.15);
                    }
                }
                if (loop) {
                    EXPECT_TRUE(curve.Position(0.0).IsEqual(curve.Position(1.0), 1e-12));
                } else if (open) {
                    EXPECT_TRUE(curve.Position(0.0).IsEqual(poles.front(), 1e-12));
                    EXPECT_TRUE(curve.Position(1.0).IsEqual(poles.back(), 1e-12));
                }
            }
        }
    }
}

TEST(Curves, BSplineWithKnownPoints) {
    const std::vector<GPointDouble> square = {{1, 1, 0}, {-1, 1, 0}, {-1, -1, 0}, {1, -1, 0}};
    BSplineCurve3 loop(square, 2, true, false);  // touches the middles of the sides
    // Where two spans meet, a quadratic curve weighs two neighbouring poles by 1/2 each: t = 0
    // gives the middle of (1, 1, 0) and (-1, 1, 0).
    EXPECT_TRUE(loop.Position(0.0).IsEqual({0, 1, 0}, 1e-12));
    EXPECT_TRUE(loop.Position(0.25).IsEqual({-1, 0, 0}, 1e-12));
    EXPECT_TRUE(loop.Position(0.75).IsEqual({1, 0, 0}, 1e-12));
    loop.SetPole(0, {3, 3, 0});  // counts at the start and at the end
    EXPECT_TRUE(loop.Position(0.0).IsEqual({1, 2, 0}, 1e-12));
    // t = 1 still belongs to the last span, whose poles are 3, 0 and 1 with weights 0, 1/2 and
    // 1/2. That is the middle of (3, 3, 0) and (-1, 1, 0), the same as at t = 0.
    EXPECT_TRUE(loop.Position(1.0).IsEqual({1, 2, 0}, 1e-12));
    // With one span it is a Bezier curve.
    const auto poles = RandomPoints(4, 2);
    EXPECT_TRUE(BSplineCurve3(poles, 3, false, true).Position(0.3).IsEqual(BezierCurve3{poles}.Position(0.3), 1e-12));
}

TEST(Curves, FitFindsTheCurveAgain) {
    for (const int count : {6, 60}) {
        const auto poles = RandomPoints(count, 3);
        const BSplineCurve3 curve(poles, 3, false, true);
        for (const int samples : {count, 2 * count, 5 * count}) {
            SCOPED_TRACE(::testing::Message() << count << " poles, " << samples << " samples");
            std::vector<GPointDouble> points;
            for (int i = 0; i < samples; ++i) points.push_back(curve.Position(i / (samples - 1.0)));
            const BSplineCurve3 fitted(FitBSpline(points, 3, count), 3, false, true);
            for (int i = 0; i < samples; ++i)
                EXPECT_LT((fitted.Position(i / (samples - 1.0)) - points[std::size_t(i)]).Length(), 1e-6);
            // With as many samples as poles only the curve is compared: the samples may fix some
            // poles so weakly that the solver's shift moves them, while the curve hardly changes.
            for (int i = 0; i < count && samples > count; ++i)
                EXPECT_LT((fitted.GetPole(i) - poles[std::size_t(i)]).Length(), 1e-8);
        }
        const BSplineCurve3 loop(poles, 3, true, false);
        std::vector<GPointDouble> around;
        // Stops one step before t = 1, which is the start again. FitBSplineLoop spaces its samples
        // by 1 / size to match, where FitBSpline uses 1 / (size - 1).
        for (int i = 0; i < 2 * count; ++i) around.push_back(loop.Position(i / (2.0 * count)));
        const auto found = FitBSplineLoop(around, 3, count);
        for (int i = 0; i < count; ++i) EXPECT_LT((found[std::size_t(i)] - poles[std::size_t(i)]).Length(), 1e-8);
    }
}

// No small change of a pole brings the curve closer to the samples.
TEST(Curves, FitIsTheBest) {
    const auto samples = RandomPoints(40, 4);
    const auto residual = [&samples](const BSplineCurve3& curve) {
        double sum = 0.0;
        for (int i = 0; i < 40; ++i) sum += (curve.Position(i / 39.0) - samples[std::size_t(i)]).SquareLength();
        return sum;
    };
    BSplineCurve3 curve(FitBSpline(samples, 2, 9), 2, false, true);
    const double least = residual(curve);
    // Poles 0 and 8 are left out: the fit pins them to the first and the last sample, so they need
    // not be the best ones for the sum.
    for (int i = 1; i < 8; ++i) {
        const GPointDouble pole = curve.GetPole(i);
        for (const GVector3& step : {GVector3(0.01, 0, 0), GVector3(0, -0.01, 0), GVector3(0, 0, 0.01)}) {
            curve.SetPole(i, pole + step);
            EXPECT_GT(residual(curve), least);
            curve.SetPole(i, pole - step);
            EXPECT_GT(residual(curve), least);
        }
        curve.SetPole(i, pole);
    }
    EXPECT_TRUE(curve.Position(0.0).IsEqual(samples.front(), 1e-12));
    EXPECT_TRUE(curve.Position(1.0).IsEqual(samples.back(), 1e-12));
}

TEST(Curves, Bezier) {
    const auto controls = RandomPoints(5, 5);
    const BezierCurve3 curve{controls};
    // Steps of 1/8 are exact in binary, so the loop does reach t = 1.
    for (double t = 0.0; t <= 1.0; t += 0.125) {
        auto points = controls;  // halved again and again, until one is left
        for (std::size_t n = points.size(); n > 1; --n)
            for (std::size_t i = 0; i + 1 < n; ++i) points[i] = (1.0 - t) * points[i] + t * points[i + 1];
        EXPECT_TRUE(curve.Position(t).IsEqual(points[0], 1e-14));
        // At t = 0 and t = 1 this reaches beyond the ends, which works because a Bezier curve
        // doesn't clamp its parameter as the B-spline does.
        const GVector3 slope = (curve.Position(t + 1e-5) - curve.Position(t - 1e-5)) / 2e-5;
        EXPECT_LT((curve.Derivative(t) - slope).Length(), 1e-8);
    }
    // A single control leaves degree 0, where there are no differences to sum and the derivative
    // is the null vector.
    EXPECT_TRUE(BezierCurve3{std::span(controls).first(1)}.Derivative(0.5).equals({}));
}

}  // namespace
}  // namespace kyl::Math::Details
