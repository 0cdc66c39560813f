/*
 * Feeds the calculator with points of known surfaces and compares the coefficients, then checks
 * what a surface answers about distance, offset, projection and meshes. The plane is tilted and
 * away from the origin, so a mistake in changing coordinates would show.
 */
#include "kyl/algo/approximation/PolynomialFitCalulator.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Approximation {
namespace {

const UVPlane Slanted({100, 20, 3}, GVector3(1, 2, 3).Normalized(), {0, 0, 1});

// Points of a known polynomial give back its coefficients.
template <int Degree, int HasConstant>
void ExpectExactFit() {
    constexpr int count = MonomialCount<Degree, HasConstant>;
    std::array<double, count> coefficients;
    // Runs through 1 to 5 again and again: no coefficient is 0, and neighbours differ, so swapped
    // terms are noticed.
    for (int k = 0; k < count; ++k) coefficients[std::size_t(k)] = 1.0 + k % 5;
    const PolynomialSurface<Degree, HasConstant> surface(Slanted, coefficients);
    PolynomialFitCalulator<Degree, HasConstant> fit(Slanted);
    EXPECT_FALSE(fit.GetSurface().m_IsValid);
    // GetSurface has worked on the stored matrix, so the sums must be cleared before the real fit.
    fit.Reset();
    // Steps of an eighth are exact in binary, so the loops do reach 1.0: 17 * 17 = 289 points,
    // against 36 coefficients for degree 7.
    for (double u = -1.0; u <= 1.0; u += 0.125)
        for (double v = -1.0; v <= 1.0; v += 0.125)
            fit.AddPoint(Slanted.ToWorldCS({u, v, surface.Evaluate(u, v)}), 1.0 + u * u);
    const auto found = fit.GetSurface();
    ASSERT_TRUE(found.m_IsValid);
    for (std::size_t k = 0; k < coefficients.size(); ++k)
        EXPECT_NEAR(found.GetCoeffs()[k], coefficients[k], 1e-6) << Degree << ", " << k;
}

TEST(PolynomialFitCalulator, KnownPolynomials) {
    ExpectExactFit<1, 1>();
    ExpectExactFit<2, 1>();
    ExpectExactFit<2, 0>();
    ExpectExactFit<3, 1>();
    ExpectExactFit<5, 1>();
    ExpectExactFit<7, 1>();
}

TEST(PolynomialSurface, Questions) {
    const PolynomialSurface<2, 1> bowl(Slanted, {0, 0, 0, 1, 0, 1});  // v² + u²
    const GPointDouble p = Slanted.ToWorldCS({0.5, -1.0, 3.0});
    // Below p the bowl has the height 0.25 + 1 = 1.25, which leaves 3 - 1.25 = 1.75. Raised by 2
    // it passes above p: 3 - 3.25 = -0.25.
    EXPECT_NEAR(bowl.GetSignedDistanceToSurface(p), 1.75, 1e-12);
    EXPECT_NEAR(bowl.ComputeOffset(2.0).GetSignedDistanceToSurface(p), -0.25, 1e-12);
    EXPECT_NEAR(bowl.GetCurvatureToSurface(p), 4.0, 1e-12);
    EXPECT_NEAR(bowl.GetDistanceToSurface(bowl.ProjectOnSurface(p)), 0.0, 1e-12);

    // This surface has no constant term that an offset could change, and still has to move by 2.
    const PolynomialSurface<2, 0> saddle(Slanted, {0, 0, 1, 0, -1});
    EXPECT_NEAR(saddle.ComputeOffset(2.0).GetSignedDistanceToSurface(p), saddle.GetSignedDistanceToSurface(p) - 2.0,
                1e-12);

    const Data::Surface::Mesh mesh = bowl.GenerateRegularMesh(30, 20, 2.0, 1.0);
    EXPECT_EQ(mesh.GetVertexCount(), 600u);
    // Between 30 by 20 vertices lie 29 * 19 cells of two triangles. A single row of vertices has
    // no cells, so the mesh below is empty.
    EXPECT_EQ(mesh.GetTriangleCount(), 1102u);
    for (const auto* v : mesh.GetVertices()) EXPECT_NEAR(bowl.GetDistanceToSurface(v->Position), 0.0, 1e-9);
    EXPECT_TRUE(bowl.GenerateRegularMesh(1, 20, 2.0, 1.0).IsEmpty());
}

}  // namespace
}  // namespace kyl::Algo::Approximation
