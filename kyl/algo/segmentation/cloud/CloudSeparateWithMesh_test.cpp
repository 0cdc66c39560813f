/*
 * Checks the split by signed distance against distances and sides worked out from plain geometry.
 * FromCube gives the exact distance for the cube that several tests share, and Inside shortens the
 * calls that need only one side. Other meshes probe where a sign is hard to get right: sharp
 * edges, the space between two sheets and curved surfaces. The rest covers feet on borders, hidden
 * points, refused input and the entry on GCloud.
 */
#include "kyl/algo/segmentation/cloud/CloudSeparateWithMesh.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing::Clouds;
namespace Shapes = Testing::Shapes;
using ExitCode = CloudSeparateWithMesh::ExitCode;

// From the cube that reaches 2 from the origin.
double FromCube(const GPointDouble& p) {
    // Each component tells how far p lies past the pair of faces on that axis. If all are
    // negative, the largest belongs to the nearest face: (1.5, 0, 0) gives -0.5. Otherwise only
    // the positive ones count, which also covers edges and corners: (3, 3, 0) gives the square
    // root of 2.
    const GVector3 beyond(std::abs(p.x) - 2.0, std::abs(p.y) - 2.0, std::abs(p.z) - 2.0);
    const double most = std::max({beyond.x, beyond.y, beyond.z});
    return most < 0.0 ? most : std::hypot(std::max(beyond.x, 0.0), std::max(beyond.y, 0.0), std::max(beyond.z, 0.0));
}

// Leaves the exit code unread, so a failed run looks like one that selected nothing.
Points Inside(const PointCloud& cloud, const Mesh& mesh, double from, double to) {
    return PointsOf(CloudSeparateWithMesh::Compute({cloud, mesh, from, to, true, false}).Output.InsideCloud);
}

TEST(CloudSeparateWithMesh, BandsAroundACube) {
    const PointCloud cloud = InCube(30000, 4.0);
    const Mesh cube(Shapes::Cube(4.0, {-2, -2, -2}));
    // The third band has its bounds the wrong way round and must act like 0.5 to 1.5, hence the
    // min and max below. The last two are open on one side for all practical purposes.
    for (const auto& [from, to] : {std::pair(-0.5, 0.5), {0.0, 1.0}, {1.5, 0.5}, {-1e30, 0.0}, {-1.0, 1e30}}) {
        SCOPED_TRACE(testing::Message() << from << " to " << to);
        const auto isInBand = [low = std::min(from, to), high = std::max(from, to)](const GPointDouble& p) {
            return FromCube(p) >= low && FromCube(p) <= high;
        };
        const auto [parts, exitCode] = CloudSeparateWithMesh::Compute({cloud, cube, from, to, true, true});
        ASSERT_EQ(exitCode, ExitCode::Success);
        EXPECT_TRUE(PointsOf(parts.InsideCloud) == PointsOf(cloud, isInBand));
        EXPECT_TRUE(PointsOf(parts.OutsideCloud) == PointsOf(cloud, std::not_fn(isInBand)));
    }
    const PointCloud few = From({{0, 0, 3}, {0, 0, 3.000005}, {0, 0, 3.001}});
    // A band without width still has a small tolerance: the distance 1.000005 is taken along with
    // 1, but 1.001 isn't. The wider band below takes 1 and leaves 1.000005 out.
    EXPECT_EQ(Inside(few, cube, 1.0, 1.0).size(), 2u);
    EXPECT_EQ(Inside(few, cube, 0.0, 1.0).size(), 1u);
}

TEST(CloudSeparateWithMesh, TheSideIsRightAtSharpEdgesAndTips) {
    // A blade, with faces of very unequal areas.
    const Points corners{{0, 0, 0}, {1, 0, 0}, {0.2, 9, 0}, {0.5, 0.3, 0.1}};
    const Mesh blade(Shapes::FromArrays(corners, {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {2, 0, 3}}));
    // Being behind the planes of all faces means being inside only because this solid is convex.
    // Near its thin edges the foot is often shared by several faces, and the normal of just one of
    // them could give the wrong side.
    const auto isWithin = [&](const GPointDouble& p) {
        return std::ranges::all_of(blade.Convert().Triangles,
                                   [&](const auto* t) { return Dot(p - t->Corner(0), t->GetNormal(0)) <= 0.0; });
    };
    const PointCloud cloud = InCube(20000, 1.5);
    EXPECT_TRUE(Inside(cloud, blade, -1e17, 0.0) == PointsOf(cloud, isWithin));
}

TEST(CloudSeparateWithMesh, TheSideChangesBetweenTwoFloors) {
    const Mesh floors(Shapes::FromArrays(
        {{-9, -9, -2}, {20, -9, -2}, {-9, 20, -2}, {-9, -9, 3}, {20, -9, 3}, {-9, 20, 3}}, {{0, 1, 2}, {3, 4, 5}}));
    const PointCloud cloud = InCube(20000, 4.0);
    // Both floors face up, and halfway between them, at z = 0.5, the nearest one changes. Below
    // that height a point is above the lower floor and so outside; past it, it is below the upper
    // floor and so inside.
    const auto isBelow = [](const GPointDouble& p) { return p.z < -2.0 || (p.z > 0.5 && p.z < 3.0); };
    EXPECT_TRUE(Inside(cloud, floors, -1e17, 0.0) == PointsOf(cloud, isBelow));
}

TEST(CloudSeparateWithMesh, ExactNormalsMakeTheMeshRound) {
    Mesh ball(Shapes::Sphere(2));
    // Points within 0.002 of the sphere are left out, as the rounded mesh only comes close to the
    // true surface there.
    const PointCloud cloud = From(PointsOf(
        InCube(40000, 1.1), [](const GPointDouble& p) { return std::abs(GVector3(p).Length() - 1.0) > 0.002; }));
    const Points inBall = PointsOf(cloud, [](const GPointDouble& p) { return GVector3(p).Length() < 1.0; });
    // Flat faces cut below the sphere, so points between them and the sphere are missing at first.
    EXPECT_LT(Inside(cloud, ball, -1e17, 0.0).size(), inBall.size() - 100);
    // On a unit sphere around the origin, the position of a vertex is also its normal.
    for (auto* const v : ball.Convert().Vertices) v->SetCompressedNormal(GVector3(v->Position), 0);
    EXPECT_TRUE(Inside(cloud, ball, -1e17, 0.0) == inBall);
}

TEST(CloudSeparateWithMesh, FeetOnFreeEdgesAndVerticesMayBeLeftOut) {
    const Mesh peak(Shapes::Sheet(2, 2, [](double x, double y) { return x == 1.0 && y == 1.0 ? 1.0 : 0.0; }));
    // The first of the others has its foot on the border x = 0, the second on the raised vertex at
    // (1, 1, 1), and the third is too far away. Without the filter the band therefore holds three
    // points, and with it one.
    const Points overFace{{0.5, 0.25, 0.5}}, others{{-0.5, 0.5, -0.25}, {1, 1, 1.5}, {0.5, 0.5, 9}};
    const PointCloud cloud = From(overFace, others);
    EXPECT_EQ(Inside(cloud, peak, -1.0, 1.0).size(), 3u);
    for (const bool fillsInside : {true, false}) {
        const auto parts = CloudSeparateWithMesh::Compute({cloud, peak, -1.0, 1.0, fillsInside, true, true}).Output;
        // Not filling the inside must leave it empty without changing what goes outside.
        EXPECT_EQ(PointsOf(parts.InsideCloud), fillsInside ? overFace : Points());
        EXPECT_EQ(PointsOf(parts.OutsideCloud), others);
    }
}

TEST(CloudSeparateWithMesh, HiddenPointsAreWhereTheyLieAndStayHidden) {
    PointCloud cloud = InCube(4000, 4.0);
    const Mesh cube(Shapes::Cube(4.0, {-2, -2, -2}));
    const auto isHidden = [](const GPointDouble& p) { return p.x > 0.3; };
    const auto isInside = [&](const GPointDouble& p) { return FromCube(p) <= 0.0; };
    const unsigned short part = HideBeyond(0.3, cloud);

    const auto parts = CloudSeparateWithMesh::Compute({cloud, cube, -1e17, 0.0, true, true}).Output;
    EXPECT_EQ(PointsOf(parts.InsideCloud), PointsOf(cloud, isInside));
    EXPECT_EQ(PointsOf(parts.OutsideCloud), PointsOf(cloud, std::not_fn(isInside)));
    // The part keeps its number in the result, and its size there must match the points past the
    // hiding limit.
    EXPECT_EQ(parts.OutsideCloud.Convert().GetSplitEDataEltsNumber(part),
              PointsOf(parts.OutsideCloud, isHidden).size());
}

TEST(CloudSeparateWithMesh, ChecksItsInput) {
    const PointCloud cloud = InCube(10, 1.0);
    const Mesh cube(Shapes::Cube());
    EXPECT_EQ(CloudSeparateWithMesh::Compute({{}, cube, 0.0, 1.0, true, true}).ExitCode, ExitCode::InvalidInput);
    EXPECT_EQ(CloudSeparateWithMesh::Compute({cloud, Mesh(), 0.0, 1.0, true, true}).ExitCode, ExitCode::InvalidInput);
    EXPECT_EQ(CloudSeparateWithMesh::Compute({cloud, cube, 0.0, 1.0, false, false, true}).ExitCode,
              ExitCode::InvalidInput);
}

TEST(CloudSeparateWithMesh, ServesTheCloudsOwnSeparation) {
    // The inside starts with 3 points of its own; the sum of 5000 below shows that they are
    // replaced.
    PointCloud cloud = InCube(5000, 4.0), inside = InCube(3, 1.0), outside;
    const Mesh cube(Shapes::Cube(4.0, {-2, -2, -2}));
    EXPECT_EQ(cloud.Convert().SeparatePointWithMesh(cube, 0.0, &inside.Convert(), &outside.Convert(), nullptr), 1);
    EXPECT_TRUE(PointsOf(inside) == PointsOf(cloud, [](const auto& p) { return FromCube(p) <= 0.0; }));
    EXPECT_EQ(inside.GetPointCount() + outside.GetPointCount(), 5000u);
    // A positive distance takes points on both sides of the surface, so those left outside are
    // more than 0.3 away either way. The target that isn't wanted may be null.
    EXPECT_EQ(cloud.Convert().SeparatePointWithMesh(cube, 0.3, nullptr, &outside.Convert(), nullptr), 1);
    EXPECT_TRUE(PointsOf(outside) == PointsOf(cloud, [](const auto& p) { return std::abs(FromCube(p)) > 0.3; }));
    EXPECT_EQ(cloud.Convert().SeparatePointWithMesh(Mesh(), 0.3, &inside.Convert(), nullptr, nullptr), 0);
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
