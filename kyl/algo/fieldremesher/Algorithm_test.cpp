// Up to the solved fields: the tests look at them directly.
#include "kyl/algo/fieldremesher/Algorithm.h"

#include <numbers>

#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/DebugTools.h"
#include "kyl/testing/FloatMeshes.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

// Solves the orientation and position fields for meshes and clouds and inspects them before
// anything is extracted. The derived remesher opens the inner state for this: the hierarchy with
// its fields, the centre that was subtracted from the input, the curve constraints and the
// extracted graph. Preprocess builds the hierarchy, curves may then be added, and Compute fills
// the fields; helpers here measure how well these follow a direction. Other tests check that
// failed or stopped calls leave earlier state usable.
struct OpenRemesher : Algorithm {
    explicit OpenRemesher(const Options& options = {}) : Algorithm(options) {}
    using Algorithm::m_Centre, Algorithm::m_CurveConstraints, Algorithm::m_CurveDistanceRatio;
    using Algorithm::m_ExtractedGraph, Algorithm::m_Hierarchy;

    bool Solve(const auto& input) { return Preprocess(input, nullptr) && Compute(nullptr); }
    // May be called only between Preprocess and Compute to have an effect. The curve and the table
    // are gone when Compute runs, so what it needs from them must be taken over before
    // SetCurveConstraints returns.
    bool Constrain(GMultiLine curve, double ratio = 0.0) {
        Collection::TableSimpleOf<GMultiLine> curves;
        curves.Add(&curve);
        return SetCurveConstraints(curves, ratio, nullptr);
    }
    // Level 0 is the finest, with one entry per vertex. There must have been a successful
    // Preprocess, or there is no hierarchy to read.
    const MatrixXf& Q() const { return m_Hierarchy->orientationField[0]; }
    const MatrixXf& O() const { return m_Hierarchy->positionField[0]; }
    bool IsFinite() const {
        return std::ranges::all_of(Q(), &Vector3f::isFinite) && std::ranges::all_of(O(), &Vector3f::isFinite);
    }
    // Of the vertices whose cross has an arm within so many degrees of the direction.
    double ShareAlong(const Vector3f& direction, double degrees) const {
        double count = 0;
        for (std::size_t v = 0; v < Q().size(); ++v) {
            // Only one arm of the cross is stored; the second is square to it in the tangent
            // plane. With the absolute values below, all four arms count alike: one at 85° to the
            // direction means another at 5°.
            const Vector3f t = cross(m_Hierarchy->normals[0][v], Q()[v]);
            const float cosine = std::max(std::abs(dot(Q()[v], direction)), std::abs(dot(t, direction)));
            count += cosine > std::cos(degrees * std::numbers::pi / 180);
        }
        // An empty field gives 0/0, a NaN, which fails the comparisons instead of passing.
        return count / double(Q().size());
    }
};

// The side stays 10 whatever the number of cells, so cells alone decides whether the input is
// finer or coarser than the scale.
GPolyhedron Square(int cells) {
    return Shapes::Patch(cells, cells, [](double u, double v) { return GPointDouble(10 * u, 10 * v, 0); });
}

PointCloud WithNormalTable(const std::vector<GPointDouble>& points, double size) {
    PointCloud cloud = Clouds::From(points);
    cloud.Convert().NormalTableCreate(size, nullptr, 0);
    return cloud;
}

TEST(FieldRemesher, DoesNothingWithoutInput) {
    // Uses the public interface only, as a caller would. Each step must refuse by returning false
    // when no input has been prepared.
    const std::unique_ptr<IAlgorithm> remesher(IAlgorithm::Builder().Build());
    EXPECT_FALSE(remesher->IsPreprocessed());
    EXPECT_FALSE(remesher->SetCurveConstraints({}, 0.0, nullptr));
    EXPECT_FALSE(remesher->Compute(nullptr));
}

TEST(FieldRemesher, FieldsFollowTheAxisOfATube) {
    OpenRemesher remesher({.Scale = 0.4});
    // Near 5e6 floats are 0.5 apart, more than the scale of 0.4, so the tube would lose its shape
    // if it were not centred first.
    ASSERT_TRUE(remesher.Solve(Shapes::Moved(Shapes::Tube(1.0, 3.0), {2e6, 5e6, 0})));
    EXPECT_GT(remesher.ShareAlong(Up, 10), 0.95);
}

TEST(FieldRemesher, FieldsFollowTheBoundary) {
    OpenRemesher remesher({.Scale = 1.0, .AlignToBoundaries = true});
    ASSERT_TRUE(remesher.Solve(Square(7)));
    EXPECT_EQ(remesher.ShareAlong({1, 0, 0}, 1), 1.0);
    // The fields are relative to the centre, here (5, 5). The borders at 0 and 10 become -5 and 5,
    // whole multiples of the scale, so each lattice position must be close to whole numbers.
    for (const Vector3f& o : remesher.O()) ASSERT_TRUE(IsNear(o, {std::round(o.x), std::round(o.y), 0}, 0.05f));
}

TEST(FieldRemesher, FieldsFollowACurve) {
    Random random;
    std::vector<GPointDouble> points;
    for (int i = 0; i < 1500; ++i) points.push_back(random.Point({0, 0, 0}, {10, 10, 0}));
    const auto check = [](const char* name, double scale, const auto& input) {
        SCOPED_TRACE(name);
        OpenRemesher remesher({.Scale = scale, .KnnPoints = 8});
        ASSERT_TRUE(remesher.Preprocess(input, nullptr));
        ASSERT_TRUE(remesher.Constrain(GMultiLine(std::vector<GPointDouble>{{1, 2, 0}, {9, 8, 0}}), 2.0));
        // The 2.0 passed in is above the limit and gets cut to 0.45 rather than refused.
        EXPECT_EQ(remesher.m_CurveDistanceRatio, 0.45);
        ASSERT_TRUE(remesher.Compute(nullptr));
        EXPECT_GT(remesher.ShareAlong({0.8f, 0.6f, 0}, 1), 0.99);
        // The curve is one of the lattice's lines.
        const Vector3f onCurve = ToFloat(GPointDouble(1, 2, 0) - remesher.m_Centre);
        // (-0.6, 0.8) is square to the curve, so the product is the distance to it. Divided by the
        // scale, only the rest to the nearest whole number counts: 2.01 cells leaves 0.01. The
        // scale is read from the hierarchy, as the first case doesn't set one.
        for (const Vector3f& o : remesher.O())
            ASSERT_NEAR(std::remainder(dot(o - onCurve, {-0.6f, 0.8f, 0}) / remesher.m_Hierarchy->scale, 1.0), 0.0,
                        0.02);
    };
    check("a mesh at the scale that it gets by itself", -1.0, Square(24));
    // Cells of 5 can't hold a lattice of 1.0, so the mesh has to be refined before the curve can
    // steer it.
    check("a mesh that is subdivided", 1.0, Square(2));
    check("a cloud", 1.0, WithNormalTable(points, 0.6).Convert());
}

TEST(FieldRemesher, ACloudBecomesOneSurfaceThatFacesOutwards) {
    OpenRemesher remesher({.KnnPoints = 8});
    ASSERT_TRUE(remesher.Preprocess(WithNormalTable(SurfacePoints::Sphere(3000, 1.0), 0.12).Convert(), nullptr));
    const MultiResolutionHierarchy& h = *remesher.m_Hierarchy;
    // A single vertex on the coarsest level shows that the points hang together; separate patches
    // would leave more than one.
    EXPECT_EQ(h.size(h.levels() - 1), 1u);
    // Where the neighbours of a point lie nearly in a row, its normal leans.
    for (std::uint32_t v = 0; v < h.size(); ++v) ASSERT_GT(dot(h.positions[0][v], h.normals[0][v]), 0.0f);
}

TEST(FieldRemesher, ACloudFacesOutwardsOnBothSidesOfAnAcuteEdge) {
    std::vector<GPointDouble> points;  // of two flat cones, rim on rim
    for (int i = 0; i < 8000; ++i) {
        // The square root spreads the points evenly over the disc. The height 0.3 · (1 - r) falls
        // to 0 at the rim, where the two cones meet at only about 33°, so neighbours there may
        // belong to the other side.
        const double r = std::sqrt((i + 0.5) / 8000), angle = 2.399963 * i;
        for (const double side : {1.0, -1.0})
            points.emplace_back(r * std::cos(angle), r * std::sin(angle), side * 0.3 * (1.0 - r));
    }
    OpenRemesher remesher;
    ASSERT_TRUE(remesher.Preprocess(WithNormalTable(points, 0.03).Convert(), nullptr));
    const MultiResolutionHierarchy& h = *remesher.m_Hierarchy;
    int inwards = 0;
    // A point above the middle plane whose normal points down, or the reverse, faces inwards.
    // Fewer than 300 of the 16000 may, under 2 percent.
    for (std::uint32_t v = 0; v < h.size(); ++v) inwards += h.positions[0][v].z * h.normals[0][v].z < 0.0f;
    EXPECT_LT(inwards, 300);  // at the rim
}

TEST(FieldRemesher, FieldsDontDependOnThreads) {
    const auto [one, eight] = OnOneAndEightThreads([] {
        OpenRemesher ofMesh({.Scale = 0.25}), ofCloud({.KnnPoints = 5});
        EXPECT_TRUE(ofMesh.Solve(Shapes::Torus()));
        EXPECT_TRUE(ofCloud.Solve(WithNormalTable(SurfacePoints::Sphere(6000, 1.0), 0.1).Convert()));
        return std::vector{ofMesh.Q(), ofMesh.O(), ofCloud.Q(), ofCloud.O()};
    });
    // Covers both fields of both kinds of input, since meshes and clouds are prepared in different
    // ways.
    EXPECT_TRUE(one == eight);
}

TEST(FieldRemesher, NewInputReplacesAllOrNothing) {
    const QuietLog quiet;
    OpenRemesher remesher;
    ASSERT_TRUE(remesher.Preprocess(Square(10), nullptr));
    ASSERT_TRUE(remesher.Constrain(GMultiLine(std::vector<GPointDouble>{{1, 2, 0}, {9, 8, 0}})));
    // An empty graph as a marker: it shows whether a call has kept or dropped the results of the
    // old input.
    remesher.m_ExtractedGraph = std::make_unique<NetworkGraph>();

    // Stops in the middle of the work, when parts of the new input may already be built. None of
    // them may reach the members.
    StoppingGauge impatient(0.4);
    EXPECT_FALSE(remesher.Preprocess(Shapes::Sphere(2), &impatient));
    EXPECT_FALSE(remesher.Preprocess(Shapes::Cube(), nullptr));                      // too few vertices to tell a scale
    EXPECT_FALSE(remesher.Preprocess(Clouds::InCube(100, 1.0).Convert(), nullptr));  // no normal table
    EXPECT_EQ(remesher.m_Centre, GPointDouble(5, 5, 0));
    // Compute has to succeed too: the old hierarchy must still be complete, not just present.
    EXPECT_TRUE(remesher.m_ExtractedGraph && remesher.m_CurveConstraints.size() == 1 && remesher.Compute(nullptr));

    EXPECT_TRUE(remesher.Preprocess(Shapes::Sphere(2), nullptr));
    // Graph and curves belong to the old geometry, so a successful Preprocess must drop both.
    EXPECT_TRUE(!remesher.m_ExtractedGraph && remesher.m_CurveConstraints.empty());
}

TEST(FieldRemesher, RefusesOptionsThatCantBeMet) {
    const QuietLog quiet;
    // Negative values are absent, because -1.0 asks for a scale chosen by the remesher. A NaN
    // fails every comparison, so it needs a test that doesn't let it through.
    for (const double scale : {0.0, 1e-7, 1e300, double(NAN)})
        EXPECT_FALSE(OpenRemesher({.Scale = scale}).Preprocess(Square(10), nullptr)) << scale;
    // Goes through Solve, so it doesn't matter which of the two steps refuses the symmetry.
    EXPECT_FALSE(OpenRemesher({.RotationalSymmetry = 3}).Solve(Square(10)));
    EXPECT_FALSE(OpenRemesher({.PositionalSymmetry = 6}).Solve(Square(10)));
}

TEST(FieldRemesher, ComputeReportsAndCanBeStopped) {
    const QuietLog quiet;
    const DebugToolsOn tools;
    OpenRemesher remesher({.Scale = 0.5});
    ASSERT_TRUE(remesher.Preprocess(Shapes::Sphere(3), nullptr));
    // Once at the very first report and once under way. The full run below uses the same remesher,
    // so a stopped Compute must leave it able to start again.
    for (const double fraction : {0.0, 0.2}) {
        StoppingGauge impatient(fraction);
        EXPECT_FALSE(remesher.Compute(&impatient));
    }
    Thermometer gauge;
    EXPECT_TRUE(remesher.Compute(&gauge));
    EXPECT_EQ(gauge.GetPosition(), 1.0);
    // On a sphere the indices of a field add up to 2, and a cross with four arms has singularities
    // of a quarter each, so 8 is the least possible.
    EXPECT_NE(tools.Log().find("Orientation field has 8 singularities."), std::string::npos) << tools.Log();
}

TEST(FieldRemesher, SolvesHardMeshes) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        OpenRemesher remesher({.Extrinsic = 0,
                               .Scale = c.size / 2,
                               .AlignToBoundaries = true,
                               .CreaseAngle = 30.0f,
                               .SmoothIterations = 1});
        // A mesh without faces has nothing to solve; the other hard cases must succeed and give
        // finite fields.
        if (!c.Succeeds(remesher.Solve(mesh.Convert()), {"empty"})) return;
        EXPECT_TRUE(remesher.IsFinite());
    });
}

TEST(FieldRemesher, SolvesHardClouds) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        cloud.Convert().NormalTableCreate(c.size / 4, nullptr, 0);
        OpenRemesher remesher({.Scale = c.size / 2, .KnnPoints = 6});
        // Points in one spot or on one line span no plane, so no normal can be told. These inputs
        // have to be refused and not solved with made-up directions.
        if (!c.Succeeds(remesher.Solve(cloud.Convert()),
                        {"empty", "one point", "all equal", "on a line", "not finite", "one at 1e13"}))
            return;
        EXPECT_TRUE(remesher.IsFinite());
    });
}

TEST(FieldRemesher, FollowsHardCurves) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        if (c.Is({"one at 1e13"})) return;  // see below
        OpenRemesher remesher({.Scale = c.size});
        // Maps the unit square to -2 to 2 in the case's own units, so the patch surrounds the line
        // wherever the case puts it and however large it is.
        const auto around = [&](double u, double v) { return c.At(4 * u - 2, 4 * v - 2, 0); };
        ASSERT_TRUE(remesher.Preprocess(Shapes::Patch(4, 4, around), nullptr));
        EXPECT_TRUE(remesher.Constrain(line.Convert()) && remesher.Compute(nullptr) && remesher.IsFinite());
    });

    const QuietLog quiet;
    OpenRemesher remesher;
    ASSERT_TRUE(remesher.Preprocess(Square(10), nullptr));
    EXPECT_FALSE(
        remesher.Constrain(GMultiLine(std::vector<GPointDouble>{{1, 2, 0}, {1e13, 8, 0}})));  // too many samples
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
