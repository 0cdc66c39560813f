/*
 * Fits cosines to samples made from known parameters and checks that the same curve comes back,
 * with the frequency searched for or given. Further tests cover times far from zero, a disturbance
 * of known size, and input that is flat, too short or inconsistent.
 */
#include "kyl/math/solver/BestCosine.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "kyl/testing/Random.h"

namespace kyl::Math::Trigo {
namespace {

// Runs the fit on construction. The sevens are marks: a result that still holds one after a
// failure was not written.
struct Fit {
    double omega = 7, offset = 7, amplitude = 7, phase = 7, r2 = 7, rms = 7;
    short Result;

    // A givenOmega of 0 means that the frequency is to be found. An empty x passes a count of 0,
    // which selects the abscissae 0, 1, 2 and so on.
    Fit(const std::vector<double>& y, const std::vector<double>& x = {}, double givenOmega = 0.0) {
        if (givenOmega != 0.0) omega = givenOmega;
        Result = BestCosine(y.data(), int(y.size()), omega, offset, amplitude, phase, r2, rms, givenOmega != 0.0,
                            int(x.size()), x.data());
    }
    double At(double x) const { return offset + amplitude * std::cos(omega * x + phase); }
};

TEST(BestCosine, FindsTheCosineAgain) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> uniform;
    for (int trial = 0; trial < 50; ++trial) {
        SCOPED_TRACE(trial);
        const double omega = 0.2 + 2.0 * uniform(random), phase = 6.0 * uniform(random);
        std::vector<double> x(100), y(100);
        for (int i = 0; i < 100; ++i) {
            // Odd trials are unevenly spaced. The shift stays below 0.3, so the abscissae still
            // ascend.
            x[i] = i + (trial % 2 ? 0.3 * uniform(random) : 0.0);
            y[i] = 3.0 + 2.0 * std::cos(omega * x[i] + phase);
        }
        for (const Fit& fit : {Fit(y, x), Fit(y, x, omega)}) {
            ASSERT_EQ(fit.Result, 0);
            EXPECT_NEAR(fit.omega, omega, 1e-10);
            EXPECT_NEAR(fit.offset, 3.0, 1e-10);
            // A negative amplitude with the phase moved by pi is the same curve, so only the size
            // is compared, and the curve itself at a place between samples.
            EXPECT_NEAR(std::abs(fit.amplitude), 2.0, 1e-10);
            EXPECT_NEAR(fit.At(10.5), 3.0 + 2.0 * std::cos(omega * 10.5 + phase), 1e-9);
            EXPECT_NEAR(fit.r2, 1.0, 1e-12);
            EXPECT_NEAR(fit.rms, 0.0, 1e-10);
        }
    }
}

TEST(BestCosine, TimesOfAClock) {
    constexpr double start = 1.7e9;
    std::vector<double> x(100), y(100);
    for (int i = 0; i < 100; ++i) {
        x[i] = start + i;
        y[i] = 3.0 + 2.0 * std::cos(0.7 * i + 1.0);
    }
    for (const Fit& fit : {Fit(y, x), Fit(y, x, 0.7)}) {
        EXPECT_EQ(fit.Result, 0);
        EXPECT_NEAR(fit.omega, 0.7, 1e-10);
        EXPECT_NEAR(fit.rms, 0.0, 1e-10);
        // omega * x is about 1.2e9 here, where neighbouring doubles lie 2.4e-7 apart, so the curve
        // can't be met as closely as near zero.
        EXPECT_NEAR(fit.At(x[50]), y[50], 1e-5);
    }
}

TEST(BestCosine, QualityOfANoisyFit) {
    std::vector<double> y(200);
    for (int i = 0; i < 200; ++i) y[i] = std::cos(0.5 * i) + (i % 2 ? 0.1 : -0.1);
    const Fit fit(y);
    EXPECT_EQ(fit.Result, 0);
    EXPECT_NEAR(fit.omega, 0.5, 1e-3);
    EXPECT_NEAR(fit.rms, 0.1, 1e-3);
    // The cosine has a variance of about 0.5 and the disturbance adds 0.1 squared, so 0.01 of 0.51
    // stays unexplained.
    EXPECT_NEAR(fit.r2, 1.0 - 0.01 / 0.51, 1e-3);
}

TEST(BestCosine, DegenerateSamples) {
    const Fit flat({5, 5, 5, 5, 5, 5});
    EXPECT_EQ(flat.Result, 0);
    EXPECT_EQ(flat.r2, -1.0);
    EXPECT_NEAR(flat.At(2.0), 5.0, 1e-9);

    // Two values are enough once the frequency is given; without it they fail below.
    EXPECT_EQ(Fit({1, 2}, {}, 0.5).Result, 0);
    for (const Fit& bad : {Fit({}), Fit({1, 2}), Fit({1, 2, 3}, {0, 1}), Fit({1, 2, 3}, {1, 1, 1}), Fit({1, NAN, 3})}) {
        EXPECT_EQ(bad.Result, 1);
        EXPECT_EQ(bad.offset, 7.0);
    }
}

}  // namespace
}  // namespace kyl::Math::Trigo
