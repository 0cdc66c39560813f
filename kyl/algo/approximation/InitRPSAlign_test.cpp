#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Testing;
using Code = MatrixFit::RPSResult;
using Math::Algebra::XYZ_Constraint;

// A block of 100 by 60 by 40 rests on three points, leans on two, and stops at one.
class InitRPSAlign : public testing::Test {
protected:
    int Align(const MatrixFit::ComponentTable* clouds = nullptr, double reach = 0.0) {
        MatrixFit::PointTable nominalTable, measuredTable;
        Collection::TableSimpleOf<XYZ_Constraint> constraintTable;
        for (GPointDouble& p : nominal) nominalTable.Add(&p);
        for (GPointDouble& p : measured) measuredTable.Add(&p);
        for (XYZ_Constraint& c : constraints) constraintTable.Add(&c);
        return MatrixFit::InitRPSAlign(matrix, nominalTable, measuredTable, constraintTable, clouds, reach);
    }
    void ExpectConstraintsMet() const {
        for (std::size_t i = 0; i < 6; ++i) {
            const std::size_t axis = i < 3 ? 2 : i < 5 ? 1 : 0;
            EXPECT_NEAR((matrix * measured[i])[axis], nominal[i][axis], 1e-6 * nominal[1].x) << i;
        }
    }

    std::vector<GPointDouble> nominal{{10, 10, 0}, {90, 10, 0}, {50, 50, 0}, {10, 0, 20}, {90, 0, 20}, {0, 30, 20}};
    std::vector<GPointDouble> measured = nominal;
    std::vector<XYZ_Constraint> constraints{{.Z = true}, {.Z = true}, {.Z = true},
                                            {.Y = true}, {.Y = true}, {.X = true}};
    Matrix3x4 matrix;
};

TEST_F(InitRPSAlign, MeetsTheConstrainedCoordinates) {
    for (unsigned seed = 1; seed <= 20; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        const Matrix3x4 off = random.Motion(500.0);
        for (std::size_t i = 0; i < 6; ++i) measured[i] = off * (nominal[i] + random.Vector(-2.0, 2.0));
        ASSERT_EQ(Align(), Code::Aligned);
        ExpectConstraintsMet();
    }
}

TEST_F(InitRPSAlign, IsAsExactInMetresAsInMillimetres) {
    for (GPointDouble& p : nominal) p *= 1e-3;
    Random random(1);
    const Matrix3x4 off = random.Motion(0.5);
    for (std::size_t i = 0; i < 6; ++i) measured[i] = off * (nominal[i] + random.Vector(-2e-3, 2e-3));
    ASSERT_EQ(Align(), Code::Aligned);
    ExpectConstraintsMet();
}

TEST_F(InitRPSAlign, MeasuresAgainInTheCloud) {
    Clouds::Points floor;
    for (int x = 0; x <= 20; ++x)
        for (int y = 0; y <= 20; ++y) floor.push_back({double(x), double(y), 0.0});
    PointCloud cloud = Clouds::From(floor);
    MatrixFit::ComponentTable clouds;
    clouds.Resize(6);
    clouds[0] = &cloud.Convert();

    measured[0] = {13, 10, 0};
    EXPECT_EQ(Align(&clouds, 0.0), Code::Aligned);
    EXPECT_EQ(Align(&clouds, -2.1), Code::Remeasured);
    ExpectNear(measured[0], {11, 10, 0});  // as near as the search reaches
    ExpectConstraintsMet();

    measured[0] = {10.002, 10, 0};  // two millimetres, if these are metres
    EXPECT_EQ(Align(&clouds, 0.5), Code::Remeasured);
    ExpectNear(measured[0], {10, 10, 0});
}

TEST_F(InitRPSAlign, RefusesTablesThatDontMatch) {
    const MatrixFit::ComponentTable noClouds;
    EXPECT_EQ(Align(&noClouds, 1.0), Code::InvalidInput);
    measured[2].y = std::nan("");
    EXPECT_EQ(Align(), Code::InvalidInput);
    measured.resize(2);
    EXPECT_EQ(Align(), Code::InvalidInput);
    EXPECT_EQ(matrix, Matrix3x4());
}

}  // namespace
}  // namespace kyl::Algo::Approximation
