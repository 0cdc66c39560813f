/*
 * Tests the solver in two ways, both through Compute alone. Tiny overlaps, whose answers can be
 * worked out by hand, cover the constraint types and the exit codes. Noisy overlaps without a
 * known answer are then judged by the property that defines a minimum: a step away from it costs
 * more.
 */
#include "kyl/math/solver/MinimizeSquareDistances.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/testing/Random.h"

namespace kyl::Math::LinearOptimization {
namespace {

using Algorithm = MinimizeSquareDistances;
using Type = Algorithm::ConstraintType;
using Code = Algorithm::ExitCode;

TEST(MinimizeSquareDistances, KnownCorrections) {
    // With element 0 held, element 1 needs 0.5 b - 0.5, which turns 1, 3, 5 into 0, 1, 2. Pulling
    // both leaves a compromise: at a = 0 the corrected values are 4/9 and 5/9.
    const Interaction line{0, 1, {0, 1, 2}, {1, 3, 5}};  // b = 2 a + 1
    const Interaction gap{0, 2, {0, 1, 2}, {1, 3, 5}};   // element 1 has no values
    // Any s and t with 4 s + t = 1 fit equally well, such as 0 and 1 or 1 and -3, so the system is
    // singular.
    const Interaction flat{0, 1, {0, 1, 2}, {4, 4, 4}};  // one value tells no scale
    const Interaction reversed{3, 1, {1}, {1}}, cut{0, 1, {1, 2}, {1}};
    const Interaction same{0, 1, {0, 1, 2}, {0, 1, 2}}, next{1, 2, {0, 1, 2}, {1, 3, 5}};
    const struct {
        const char* Name;
        std::vector<Interaction> Interactions;
        std::set<std::uint32_t> Constrained;
        Type ConstraintType;
        Code ExitCode;
        // Empty for the failing codes, so the size check also demands that a failure returns no
        // solution.
        std::vector<double> Solution;
    } cases[] = {
        {"first fixed", {line}, {0}, Type::Fixed, Code::Success, {1, 0, 0.5, -0.5}},
        {"second fixed", {line}, {1}, Type::Fixed, Code::Success, {2, 1, 1, 0}},
        {"both fixed, though they disagree", {line}, {0, 1}, Type::Fixed, Code::Success, {1, 0, 1, 0}},
        {"fixed neighbours", {same, next}, {0, 1, 9}, Type::Fixed, Code::Success, {1, 0, 1, 0, 0.5, -0.5}},
        {"first pulled", {line}, {0}, Type::Soft, Code::Success, {1, 0, 0.5, -0.5}},
        {"all pulled", {line}, {}, Type::SoftAll, Code::Success, {13 / 9.0, 4 / 9.0, 7 / 9.0, -2 / 9.0}},
        {"pulled beside an unknown one", {gap}, {0}, Type::Soft, Code::Success, {1, 0, 1, 0, 0.5, -0.5}},
        {"no values at all", {{0, 1, {}, {}}}, {0}, Type::Soft, Code::Success, {1, 0, 1, 0}},
        {"fixed beside an unknown one", {gap}, {0}, Type::Fixed, Code::SingularSystem, {}},
        {"a single value", {flat}, {0}, Type::Fixed, Code::SingularSystem, {}},
        {"none that interacts is fixed", {line}, {7}, Type::Fixed, Code::SingularSystem, {}},
        {"indices in the wrong order", {line, reversed}, {0}, Type::Soft, Code::InvalidInteraction, {}},
        {"an index like -1", {{0, ~0u, {1}, {1}}}, {0}, Type::Soft, Code::InvalidInteraction, {}},
        {"values without a partner", {cut}, {0}, Type::Soft, Code::InvalidInteraction, {}},
        {"no interaction", {}, {0}, Type::Soft, Code::NoInteraction, {}},
        {"nothing to hold on to", {}, {}, Type::Fixed, Code::NoConstrainedElement, {}},
        {"unknown constraint", {line}, {0}, Type(7), Code::UnknownConstraintType, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        const auto result = Algorithm::Compute({c.Interactions, c.Constrained, c.ConstraintType, 1.0});
        EXPECT_EQ(result.ExitCode, c.ExitCode);
        // Asserted, since the loop below indexes the result; a wrong size ends the whole test,
        // later cases included.
        ASSERT_EQ(result.Output.Solution.size(), c.Solution.size());
        for (std::size_t i = 0; i < c.Solution.size(); ++i)
            EXPECT_NEAR(result.Output.Solution[i], c.Solution[i], 1e-12);
    }
}

// Any small step away from the solution makes the distances larger.
TEST(MinimizeSquareDistances, NothingNearbyIsBetter) {
    Testing::Random random(1);
    std::normal_distribution<double> normal;
    std::vector<Interaction> overlaps;
    // Elements 0 to 3 form a ring, around which errors must be balanced; 2 also overlaps itself,
    // where its t cancels out.
    for (const auto& [i, j] : {std::pair(0u, 1u), {1u, 2u}, {0u, 3u}, {2u, 3u}, {2u, 2u}}) {
        Interaction overlap{i, j, {}, {}};
        for (int k = 0; k < 20; ++k) {
            const double value = normal(random);
            // Element 1 sees 2 v + 1, so s = 0.5 and t = -0.5 would restore v; the noise keeps the
            // least sum above 0.
            overlap.FirstValues.push_back(value * (1 + i) + i + 0.1 * normal(random));
            overlap.SecondValues.push_back(value * (1 + j) + j + 0.1 * normal(random));
        }
        overlaps.push_back(overlap);
    }
    const auto distances = [&](const std::vector<double>& x) {
        double sum = 0.0;
        for (const Interaction& o : overlaps) {
            for (std::size_t k = 0; k < o.FirstValues.size(); ++k) {
                const double d = x[2 * o.FirstIndex] * o.FirstValues[k] + x[2 * o.FirstIndex + 1] -
                                 x[2 * o.SecondIndex] * o.SecondValues[k] - x[2 * o.SecondIndex + 1];
                sum += d * d;
            }
        }
        return sum;
    };
    const auto result = Algorithm::Compute({overlaps, {0}, Type::Fixed, 0.0});
    ASSERT_EQ(result.ExitCode, Code::Success);
    std::vector<double> x = result.Output.Solution;
    const double best = distances(x);
    // Starts at 2 because x[0] and x[1] belong to the fixed element 0 and needn't be at a minimum.
    for (std::size_t i = 2; i < x.size(); ++i) {
        for (const double step : {1e-3, -1e-3}) {
            x[i] += step;
            // At the minimum, a step in a t adds 1e-6 for each of its 40 values, 4e-5 in all and
            // well above rounding.
            EXPECT_GT(distances(x), best);
            x[i] -= step;
        }
    }
}

}  // namespace
}  // namespace kyl::Math::LinearOptimization
