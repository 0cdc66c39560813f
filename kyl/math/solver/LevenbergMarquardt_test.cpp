#include "kyl/math/solver/LevenbergMarquardt.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>

namespace kyl::Math::LevenbergMarquardt {
namespace {

void BentValley(std::span<const double> x, std::span<double> residuals) {
    residuals[0] = 10.0 * (x[1] - x[0] * x[0]);
    residuals[1] = 1.0 - x[0];
}

TEST(LevenbergMarquardt, FollowsABentValley) {
    std::array x = {-1.2, 1.0};
    Minimize(x, 2, BentValley);
    EXPECT_NEAR(x[0], 1.0, 1e-9);
    EXPECT_NEAR(x[1], 1.0, 1e-9);
}

TEST(LevenbergMarquardt, LeavesWhatItCannotSolve) {
    std::array tooMany = {2.0, 3.0, 4.0};
    Minimize(tooMany, 2, BentValley);
    EXPECT_EQ(tooMany, (std::array{2.0, 3.0, 4.0}));
    std::array huge = {1e200, 3.0};
    Minimize(huge, 2, BentValley);
    EXPECT_EQ(huge, (std::array{1e200, 3.0}));
}

}  // namespace
}  // namespace kyl::Math::LevenbergMarquardt
