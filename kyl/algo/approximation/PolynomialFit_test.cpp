/*
 * Exercises Compute with both containers: a cubic from a cloud, the same bits as points added one
 * at a time, and each exit code except that for exceptions. The vertex tests own their vertices in
 * one deque and pass a second one of pointers to them.
 */
#include "kyl/algo/approximation/PolynomialFit.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/approximation/PolynomialFitCalulator.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/MeshVertex.h"

namespace kyl::Algo::Approximation {
namespace {

TEST(PolynomialFit, CubicThroughACloudOverATiltedPlane) {
    using Fit = PolynomialFit<PointCloud>;
    const UVPlane plane({10, 20, 30}, GVector3(1, 2, 2) / 3.0, GVector3::XDir);
    const auto height = [](double u, double v) { return 0.5 - u * v + 0.25 * u * u * u; };
    PointCloud cloud;
    for (int row = 0; row < 5; ++row) {
        // The cloud has 0 and then 5 points here, fewer than the 10 coefficients of a cubic. It
        // ends with 25.
        if (row < 2) {
            EXPECT_EQ((Fit::Compute<3, 1>({plane, cloud}).ExitCode), Fit::ExitCode::NotEnoughPoints);
        }
        for (double u : {-1.0, -0.5, 0.0, 0.5, 1.0}) {
            const double v = 0.5 * row - 1.0;
            cloud.AddPoint(plane.ToWorldCS({u, v, height(u, v)}));
        }
    }
    const auto [output, code] = Fit::Compute<3, 1>({plane, cloud});
    ASSERT_EQ(code, Fit::ExitCode::Success);
    // The height is itself a cubic, so the fit must also hit it between the samples, as at this
    // place.
    EXPECT_NEAR(output.Surface->Evaluate(0.3, -0.7), height(0.3, -0.7), 1e-5);
}

TEST(PolynomialFit, AgreesToTheBitWithPointsThatAreAddedOneByOne) {
    const UVPlane plane({1, 2, 3}, GVector3(1, 2, 2) / 3.0, GVector3::XDir);
    PolynomialFitCalulator<2, 0> single(plane);
    std::deque<MeshVertex> vertices;
    std::deque<const MeshVertex*> ring;
    for (int i = 0; i < 150; ++i) {
        // Growth at the end of a deque leaves its elements where they are, so the pointers taken
        // earlier stay good; a vector could move them.
        ring.push_back(&vertices.emplace_back(GPointDouble(std::sin(1.3 * i), std::sin(2.1 * i), std::sin(0.7 * i))));
        single.AddPoint(ring.back()->Position, 1.0);
    }
    // 150 points cover two full blocks of 64 and a rest of 22. Equality to the bit relies on both
    // ways adding the same products in the same order.
    const auto output = PolynomialFit<std::deque<const MeshVertex*>>::Compute<2, 0>({plane, ring}).Output;
    ASSERT_TRUE(output.Surface);
    EXPECT_EQ(output.Surface->GetCoeffs(), single.GetSurface().GetCoeffs());
}

TEST(PolynomialFit, QuadricThroughTheOriginFromFiveVertices) {
    using Fit = PolynomialFit<std::deque<const MeshVertex*>>;
    std::deque<MeshVertex> vertices;
    std::deque<const MeshVertex*> ring;
    // Five points for five unknowns, on z = x² + 2y²: at (1, 1) that is 3. A constant would be the
    // sixth unknown, so the same ring is then too small.
    for (const GPointDouble& p : {GPointDouble(1, 0, 1), {-1, 0, 1}, {0, 1, 2}, {0, -1, 2}, {1, 1, 3}})
        ring.push_back(&vertices.emplace_back(p));

    const auto [output, code] = Fit::Compute<2, 0>({UVPlane(), ring});
    ASSERT_EQ(code, Fit::ExitCode::Success);
    const double expected[] = {0, 0, 2, 0, 1};  // v, u, v², uv, u²
    for (std::size_t i = 0; i < 5; ++i) EXPECT_NEAR(output.Surface->GetCoeffs()[i], expected[i], 1e-12);
    EXPECT_EQ((Fit::Compute<2, 1>({UVPlane(), ring}).ExitCode), Fit::ExitCode::NotEnoughPoints);

    // The ring points to these vertices, so it sees the change. A NaN is not counted out
    // beforehand, but ends as a failed solve.
    vertices[0].Position.z = NAN;
    EXPECT_EQ((Fit::Compute<1, 1>({UVPlane(), ring}).ExitCode), Fit::ExitCode::SolveFailed);
    // This also removes the NaN. With y = 0 everywhere the points lie on one line, which leaves
    // the tilt of the plane around it open.
    for (MeshVertex& v : vertices) v.Position = {v.Position.x, 0, 1};
    const auto [none, failure] = Fit::Compute<1, 1>({UVPlane(), ring});
    EXPECT_EQ(failure, Fit::ExitCode::SolveFailed);
    EXPECT_FALSE(none.Surface);
}

}  // namespace
}  // namespace kyl::Algo::Approximation
