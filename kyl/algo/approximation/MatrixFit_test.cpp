/*
 * Moves a fixed set of points by a known motion and has MatrixFit find that motion again from the
 * pairs. Turn builds the motion, Moved applies it, Align runs the fit and checks its return value,
 * and ExpectSame compares two motions by where they take points. The tests pass from
 * well-determined fits to points that leave the motion open, then to fits with freedoms withheld,
 * and end with the functions that only turn or only move.
 */
#include "kyl/algo/approximation/MatrixFit.h"

#include <gtest/gtest.h>

#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Math::Algebra;
using Points = std::vector<GPointDouble>;

// They don't lie in one plane, so they determine a linear map fully. Their centroid is (0.6, 1.2,
// 1.6).
const Points Sources{{0, 0, 0}, {4, 0, 1}, {1, 3, 0}, {0, 1, 5}, {-2, 2, 2}};

Points Moved(Points points, const Matrix3x4& motion) {
    for (GPointDouble& p : points) p *= motion;
    return points;
}
Matrix3x4 Turn(const GPointDouble& centre, const GVector3& axis, double angle, const GVector3& move = {}) {
    Matrix3x4 motion(centre, centre + axis, angle, 0);
    motion.t += move;
    return motion;
}
Matrix3x4 Align(const Points& targets, const Points& sources, int mode, unsigned freedoms = 63,
                const GPointDouble* centre = nullptr, const GVector3* axis = nullptr) {
    Matrix3x4 motion;
    EXPECT_EQ(MatrixFit::InitBestAlign(motion, targets, sources, mode, freedoms, centre, axis), 0);
    return motion;
}
void ExpectSame(const Matrix3x4& a, const Matrix3x4& b, const Points& points = Sources) {
    // At offsets near 5e6 neighbouring doubles lie about 1e-9 apart, so 1e-8 leaves room for only
    // a few roundings.
    for (const GPointDouble& p : points) EXPECT_LT((a * p - b * p).Length(), 1e-8);
}

TEST(MatrixFit, FindsTheMotionAgain) {
    for (const double angle : {0.0, 0.3, 2.0, 3.141592653589793}) {
        const Matrix3x4 motion = Turn({1, 1, 1}, {1, -2, 0.5}, angle, {6e5, 5e6, 30});
        for (const int mode : {0, 1, 2}) ExpectSame(Align(Moved(Sources, motion), Sources, mode), motion);
    }
    Matrix3x4 half;
    half.InitScale({1, 2, 3}, 0.5);
    ExpectSame(Align(Moved(Sources, half), Sources, MatrixFit::Similar), half);
    EXPECT_TRUE(Align(Moved(Sources, half), Sources, MatrixFit::Rigid).IsOrthonormal(true));
}

TEST(MatrixFit, PointsThatTellLittle) {
    Matrix3x4 motion = Turn({}, {0, 0, 1}, 1.0);
    EXPECT_EQ(MatrixFit::InitBestAlign(motion, Points(), Points(), 0, 63, nullptr, nullptr), 1);
    EXPECT_EQ(motion, Matrix3x4());
    EXPECT_EQ(MatrixFit::InitBestAlign(motion, Sources, Points(2), 0, 63, nullptr, nullptr), 1);

    ExpectSame(Align({{1, 2, 3}}, {{0, 0, 1}}, 0), Matrix3x4({}, {1, 2, 2}));
    // All targets coincide, so the ratio of the spreads is 0; a mere translation is expected, not
    // a scale of 0.
    EXPECT_EQ(Align(Points(5), Sources, 1).Linear(), Matrix3x3());
    const Points pair{{-1, 0, 0}, {1, 0, 0}}, flat{{0, 0, 0}, {1, 0, 0}, {0, 2, 0}, {3, 3, 0}};
    // Compared on Sources, which reach off the pair's line: the quarter turn must come without a
    // twist about that line.
    ExpectSame(Align({{0, -1, 0}, {0, 1, 0}}, pair, 0), Turn({}, {0, 0, 1}, std::acos(0.0)));
    const Points row{{0, 0, 0}, {0, 0, 0}, {1, 0, 0}, {3, 0, 0}};  // its first two tell no direction
    motion = Turn({}, {0, 0, 1}, std::acos(0.0));
    ExpectSame(Align(Moved(row, motion), row, 0), motion, row);
    // A half turn about any axis square to the pair will do, so only the landing point is checked.
    EXPECT_LT((Align({pair[1], pair[0]}, pair, 0) * pair[0] - pair[1]).Length(), 1e-12);
    motion = Turn({}, {1, 1, 1}, 0.7);
    ExpectSame(Align(Moved(flat, motion), flat, MatrixFit::Linear), motion);
}

TEST(MatrixFit, KeepsToItsFreedoms) {
    const GPointDouble centre(1, 2, 0);
    const GVector3 z(0, 0, 1), slant(2, 2, 0);
    const Points targets = Moved(Sources, Turn(centre, z, 0.4, {1, 3, 5}));
    ExpectSame(Align(targets, Sources, 0, 32 + 7, &centre), Turn(centre, z, 0.4, {1, 3, 5}));
    // The angle must stay 0.4 although the shifts of 1 along x and 5 along z can't be followed.
    ExpectSame(Align(targets, Sources, 0, 32 + 2, &centre), Turn(centre, z, 0.4, {0, 3, 0}));
    ExpectSame(Align(targets, Sources, 0, 56, &centre), Turn(centre, z, 0.4));
    // The move (1, 3, 5) projected onto slant is (1 * 2 + 3 * 2) / 8 = 1 times slant, so (2, 2,
    // 0).
    ExpectSame(Align(targets, Sources, 0, 56, &centre, &slant), Turn(centre, z, 0.4, {2, 2, 0}));
    ExpectSame(Align(targets, Sources, 0, 8, &centre), Matrix3x4());
    ExpectSame(Align(targets, Sources, 0, 4, &centre), Matrix3x4({}, {0, 0, 5}));
    ExpectSame(Align(targets, Sources, 0, 32 + 4), Matrix3x4({}, {0, 0, 5}));  // no centre to turn about
}

TEST(MatrixFit, OnlyTurnsOrOnlyMoves) {
    const GPointDouble centre(-3, 1, 2);
    const auto fit = [&](const Matrix3x4& motion, bool turns) {
        Points sources = Sources, targets = Moved(Sources, motion);
        MatrixFit::PointTable from, to;
        for (std::size_t i = 0; i < sources.size(); ++i) from.Add(&sources[i]), to.Add(&targets[i]);
        Matrix3x4 found;
        EXPECT_EQ(
            turns ? MatrixFit::InitBestRotate(found, to, from, centre) : MatrixFit::InitBestTranslate(found, to, from),
            0);
        ExpectSame(found, motion);
    };
    for (const double angle : {0.5, -2.0, 3.141592653589793}) {
        fit(Turn(centre, {1, 2, -1}, angle), true);
        // The centroid stays where it is, so the angle can come only from the twist of the pairs.
        fit(Turn(centre, GPointDouble(0.6, 1.2, 1.6) - centre, angle), true);  // through the centroid
    }
    fit(Matrix3x4({}, {1, 2, 3}), false);
}

}  // namespace
}  // namespace kyl::Algo::Approximation
