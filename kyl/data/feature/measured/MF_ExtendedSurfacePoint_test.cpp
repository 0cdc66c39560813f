/*
 * Checks the three tables of an extended surface point: how they merge on assigning, how they move
 * with the feature, and that it gathers points without fitting anything. The fixture puts one
 * entry into each table, at x = 1, 2 and 3, so that a mix-up would show.
 */
#include "kyl/data/feature/measured/MF_ExtendedSurfacePoint.h"

#include <gtest/gtest.h>

#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Clouds.h"

namespace kyl::Data::Feature {
namespace {

using namespace QZMM;

class ExtendedPoint : public testing::Test {
protected:
    ExtendedPoint() {
        MF_SurfacePoint point;
        point.SetNominal(FSurfacePoint({1, 0, 0}, GVector3::ZDir, 0.0));
        point.FilterByNormal = false;
        m_Feature.SetInputData(FORM_PT1, point);
        m_Feature.SetInputData(LINE_FOR_RIGHT_ANGLE_COMPUTATION, m_Line);
        m_Feature.OutputData[CORNER_PT].Init({3, 0, 0}, GVector3::ZDir, 0.0);
    }

    // Constant, yet it moves with the feature, which shares its points.
    const Line::Multiline m_Line{{2, 0, 0}, {2, 1, 0}};
    MF_ExtendedSurfacePoint m_Feature;
};

TEST_F(ExtendedPoint, AssigningAddsToTheTables) {
    MF_ExtendedSurfacePoint other;
    other.SetInputData(MID_PT, MF_SurfacePoint());
    other = m_Feature;
    other.Reset(true);
    std::vector<SurfacePointTypeId> types = {CUT_PT};
    other.GetListOfInputDataType(types);
    other.GetListOfOutputDataType(types);
    // CUT_PT was there before and stays in front. The input roles follow in ascending order, with
    // MID_PT that only the target had, and then the output role.
    EXPECT_EQ(types, std::vector({CUT_PT, FORM_PT1, MID_PT, CORNER_PT}));
    // The fixture set this to false, but assigning a point into a table doesn't carry it along.
    EXPECT_TRUE(other.GetInputData(FORM_PT1)->FilterByNormal);
    EXPECT_EQ(other.GetInputLineData(LINE_FOR_RIGHT_ANGLE_COMPUTATION), m_Line);
    EXPECT_FALSE(other.GetInputLineData(LINE_FOR_RIGHT_ANGLE_COMPUTATION).IsShallowCopy(m_Line));

    other.UnSetInputData(FORM_PT1);
    other.UnSetInputData(LINE_FOR_RIGHT_ANGLE_COMPUTATION);
    EXPECT_EQ(other.GetInputData(FORM_PT1), nullptr);
    EXPECT_TRUE(other.GetInputLineData(LINE_FOR_RIGHT_ANGLE_COMPUTATION).IsEmpty());
}

TEST_F(ExtendedPoint, TheTablesMoveWithIt) {
    m_Feature += GVector3(0, 0, 1);  // which moves no nominal element
    EXPECT_TRUE(m_Feature *= Matrix3x4({}, GVector3(0, 0, 10)));
    m_Feature.UndoAlignOnOutputData({0, 0, 100});
    m_Feature.MeasuredCloud.AddPoint({});
    // Had any of this matrix been applied, its shift by 5 would show in the places below.
    EXPECT_FALSE(m_Feature *= Matrix3x4({1, 1, 0, 0, 1, 0, 0, 0, 1}, GVector3(5, 5, 5)));  // clouds aren't sheared

    // The nominal point has only the 10 of the matrix. The line has 1 + 10 = 11, and the computed
    // point 1 + 10 + 100 = 111, as the last shift is for computed points alone.
    EXPECT_EQ(m_Feature.GetInputData(FORM_PT1)->GetCenter(MF_NOMINAL), GPointDouble(1, 0, 10));
    EXPECT_EQ(m_Line[0], GPointDouble(2, 0, 11));
    EXPECT_EQ(m_Feature.GetOutputData(CORNER_PT)->Center, GPointDouble(3, 0, 111));
}

TEST_F(ExtendedPoint, GathersPointsButFitsNothing) {
    EXPECT_EQ(m_Feature.ExtractCloud(), 2);
    Cloud::PointCloud scan = Testing::Clouds::InCube(2, 1.0);
    ASSERT_EQ(m_Feature.SetMeasuredOn(&scan.Convert()), 0);
    // Two points are enough here, as no minimum applies.
    EXPECT_EQ(m_Feature.ExtractCloud(), 0);
    EXPECT_EQ(m_Feature.MeasuredCloud.GetPointCount(), 2u);
    EXPECT_EQ(m_Feature.UpdateMeasuredFeature(nullptr, nullptr), 1);
    EXPECT_EQ(m_Feature.SetNominal(FSurfacePoint()), 1);
}

}  // namespace
}  // namespace kyl::Data::Feature
