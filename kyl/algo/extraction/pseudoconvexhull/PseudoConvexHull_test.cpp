/*
 * Runs both wrappers on shapes whose skins are known beforehand, and checks the outcome by
 * measures that don't come from the wrappers: Euler number, volume, distances, and whether the
 * input lies inside. The helpers at the top serve many of the tests; a mesh passes through
 * WithTree first, as the mesh wrapper refuses one without a search octree. Braced inputs list the
 * fields in the order of the Input structs, so a new field in the middle would shift their
 * meaning. The last two tests are about the helpers for clouds instead.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "kyl/algo/extraction/pseudoconvexhull/AlphaWrapper.h"
#include "kyl/algo/extraction/pseudoconvexhull/PCHCloudHelper.h"
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullCloud.h"
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullMesh.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/tetra/GTetrah.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using namespace Details::PCHCloudHelper;
using Points = std::vector<GPointDouble>;
using OfCloud = PseudoConvexHullCloud;
using OfMesh = PseudoConvexHullMesh;

// A positive distance means outside, so a point right on the skin still counts as held.
void ExpectHolds(const Mesh& skin, const Points& points) {
    Data::Primitive::TriangleSearchOctree octree(skin.Convert(), nullptr);
    EXPECT_EQ(std::ranges::count_if(points, [&](const auto& p) { return CompareInspectPointMesh(p, octree) > 0.0; }),
              0);
}

// Goes one way only, from the skin's vertices to the cloud: parts of the cloud without skin nearby
// don't show here. Squares are compared, and the root is taken once at the end. An empty skin
// gives 0.
double FarthestVertex(const Mesh& skin, const Points& points) {
    double farthest = 0.0;
    for (const GPointDouble& v : VerticesOf(skin)) {
        double nearest = INFINITY;
        for (const GPointDouble& p : points) nearest = std::min(nearest, (p - v).SquareLength());
        farthest = std::max(farthest, nearest);
    }
    return std::sqrt(farthest);
}

Mesh WithTree(Mesh mesh) {
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return mesh;
}

TEST(PseudoConvexHullCloud, WrapsCloudsInSolids) {
    Points twoBalls = SurfacePoints::Sphere(1000, 1.0), sheet;
    for (const GPointDouble& p : SurfacePoints::Sphere(1000, 1.0, 0.0, {5, 0, 0})) twoBalls.push_back(p);
    // A flat square of 30 by 30 points, 1/16 apart, which is well below the Alpha of 0.25 used for
    // it.
    for (int i = 0; i < 900; ++i) sheet.emplace_back(i % 30 / 16.0, i / 30 / 16.0, 0.0);
    // A closed surface has the Euler number 2 - 2 * handles, summed over its parts: 2 for a ball,
    // 0 for a torus, 2 + 2 = 4 for two balls that are 3 apart and so get a skin each.
    const struct {
        const char* name;
        Points points;
        int eulerNumber;
        double tolerance;
    } cases[] = {
        {"sphere", SurfacePoints::Sphere(2000, 1.0), 2, 0.5},
        {"torus", SurfacePoints::Torus(3000, 1.0, 0.3), 0, 1.0},
        {"two balls", twoBalls, 4, 0.5},
        {"flat grid", sheet, 2, 0.9},
        {"one point", {{1, 2, 3}}, 2, 0.0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const PointCloud cloud = Clouds::From(c.points);
        const Points before = Clouds::PointsOf(cloud);
        const auto [output, code] = OfCloud::Compute({cloud, 0.25, 0.05, c.tolerance, 0, true});
        EXPECT_EQ(code, OfCloud::ExitCode::Success);
        ExpectSolid(output.Mesh, c.eulerNumber);
        ExpectHolds(output.Mesh, c.points);
        EXPECT_LT(FarthestVertex(output.Mesh, c.points), 1.5 * 0.05);
        // Triangles may sag by the tolerance: 0.5 leaves 0.0245 of the offset, and 1.0 just asks
        // for more than 0. The factor is 0.049 and not 0.05 because a tolerance of 0 still lets
        // them sag by a thousandth.
        EXPECT_GT(std::ranges::min(DistancesTo(output.Mesh, {c.points[0], c.points.back()})),
                  0.049 * (1 - c.tolerance));
        EXPECT_EQ(Clouds::PointsOf(cloud), before);
    }
}

TEST(PseudoConvexHullCloud, FaceLimitLeavesNothingAtTheBox) {
    const Points points = SurfacePoints::Torus(2000, 1.0, 0.3);
    // The limit of 20 ends refinement early, with triangles still out at the starting box. Drawing
    // them in adds more, hence the bound of 300 below.
    const auto [output, code] = OfCloud::Compute({Clouds::From(points), 0.05, 0.05, 1.0, 20, true, true});
    EXPECT_EQ(code, OfCloud::ExitCode::Success);
    EXPECT_LT(output.Mesh.GetTriangleCount(), 300u);
    EXPECT_LT(FarthestVertex(output.Mesh, points), 0.1);
    ExpectHolds(output.Mesh, points);
}

// Scattered points, carved nearly one by one, touch each other in every way.
TEST(PseudoConvexHullCloud, RepairLeavesNoPinch) {
    const PointCloud cloud = Clouds::InCube(150, 1.0);
    // Without repair the same input has to come out pinched, or the two runs after it would prove
    // nothing.
    const auto [pinched, code] = OfCloud::Compute({cloud, 0.2, 0.1, 0.6});
    EXPECT_EQ(code, OfCloud::ExitCode::NonManifoldResult);
    const auto [repaired, repairedCode] = OfCloud::Compute({cloud, 0.2, 0.1, 0.6, 0, true});
    EXPECT_EQ(repairedCode, OfCloud::ExitCode::Success);
    const auto [trimmed, trimmedCode] = OfCloud::Compute({cloud, 0.2, 0.1, 0.6, 0, true, true});
    EXPECT_EQ(trimmedCode, OfCloud::ExitCode::Success);
    EXPECT_FALSE(pinched.Mesh.IsEmpty());
    // Taking off spikes must remove some volume, and yet leave every point inside.
    EXPECT_LT(trimmed.Mesh.ComputeVolume(), repaired.Mesh.ComputeVolume());
    ExpectHolds(trimmed.Mesh, Clouds::PointsOf(cloud));
}

TEST(PseudoConvexHullMesh, BridgesNarrowHolesAndEntersWideOnes) {
    // The hole has a radius of about 0.5.
    const Mesh bowl = WithTree(Shapes::Without(Shapes::Sphere(2), [](const GPointDouble& p) { return p.z > 0.87; }));
    // The hole's radius is √(1 - 0.87²) ≈ 0.49: a circle of 0.6 can't pass, one of 0.25 can. In
    // the third case it could pass too, but the inside of the bowl is the back of its triangles,
    // where nothing is refined.
    const struct {
        const char* name;
        double alpha;
        bool useOrientation, isHollow;
    } cases[] = {{"bridged", 0.6, false, false}, {"entered", 0.25, false, true}, {"front only", 0.25, true, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto [output, code] = OfMesh::Compute({bowl, c.alpha, 0.05, c.useOrientation, 0, true});
        EXPECT_EQ(code, OfMesh::ExitCode::Success);
        ExpectSolid(output.Mesh);
        ExpectHolds(output.Mesh, VerticesOf(bowl));
        // A filled ball has a volume of about 4.2. A shell that covers both sides at 0.05 has
        // about 4π * 0.1 ≈ 1.3, so 2.0 tells them apart.
        EXPECT_EQ(output.Mesh.ComputeVolume() < 2.0, c.isHollow);
        EXPECT_LT(FarthestFrom(bowl, VerticesOf(output.Mesh)), 0.05 + 1e-9);
    }
}

// After some questions, a crowded leaf of the octree answers them by boxes of its own.
TEST(PseudoConvexHullMesh, TetrahedraMeetTheSliversThatTheyHold) {
    const Mesh fan = WithTree(Shapes::Cylinder(5.0, 1.0, 300, 1));
    // No volume is needed, as nothing is carved: the wrapper is just asked. It is the same one for
    // all 300 questions, so answers from before and after the change to its own boxes are both
    // compared.
    const Details::AlphaWrapper wrapper(nullptr, 1.0, 0.1, false, 0, false, fan, PointCloud(), nullptr);
    Random random;
    int meeting = 0;
    for (int i = 0; i < 300; ++i) {
        const GPointDouble at{random.Number(), random.Number(), random.Number(0.97, 1.03)};
        const double size = random.Number(0.01, 0.1);
        const Data::Primitive::GTetrah t{at, at + size * random.Direction(), at + size * random.Direction(),
                                         at + size * random.Direction()};
        const bool meets = std::ranges::any_of(std::as_const(fan).GetTriangles(),
                                               [&](const Triangle* one) { return t.IsTriangleContained(*one); });
        ASSERT_EQ(wrapper.IsTetraIntersectMesh(&t), meets) << i;
        meeting += meets;
    }
    // Keeps the comparison from being one-sided: both answers have to turn up more than 50 times.
    EXPECT_GT(meeting, 50);
    EXPECT_LT(meeting, 250);
}

TEST(PseudoConvexHullMesh, WithoutOffsetTheSkinLiesOnTheMesh) {
    // Offsets below 1e-5 of the mesh's size are raised to that, so 0 and 1e-9 give a skin like
    // that of the last case. So thin a layer adds far less to the volume of 1/6 than the 1e-3
    // allowed.
    for (const double offset : {0.0, 1e-9, 1e-5}) {
        const auto [output, code] = OfMesh::Compute({WithTree(Shapes::Tetrahedron()), 0.1, offset, false, 0, true});
        EXPECT_EQ(code, OfMesh::ExitCode::Success);
        EXPECT_NEAR(output.Mesh.ComputeVolume(), 1.0 / 6.0, 1e-3) << offset;
    }
}

// A stray part that was deleted leaves its vertices in the mesh.
TEST(PseudoConvexHullMesh, VerticesWithoutTrianglesDontCount) {
    Mesh ball(Shapes::Sphere(2)), cleaned(Shapes::Together(ball.Convert(), Shapes::Cube(1.0, {1e6, 0, 0})));
    const std::uint32_t kept = ball.GetTriangleCount();
    std::vector<unsigned> stray(cleaned.GetTriangleCount() - kept);
    // The ball's triangles come first in the joined mesh, so the cube's have the indices from
    // "kept" on.
    std::iota(stray.begin(), stray.end(), kept);
    cleaned.DeleteTriangles(stray);
    const auto wrap = [](const Mesh& mesh) { return OfMesh::Compute({WithTree(mesh), 0.4, 0.05}).Output.Mesh; };
    // If the cube's vertices still counted, they would pull the centroid away and stretch the box
    // to a million units. The corners have to be equal to the last bit.
    EXPECT_EQ(CornersOf(wrap(cleaned)), CornersOf(wrap(ball)));
}

// Tetrahedra between points in front of a face and behind it have their circumcentres in the face itself.
TEST(PseudoConvexHullMesh, VerticesKeepTheOffsetAroundConvexBodies) {
    constexpr double Offset = 0.4;
    for (const int around : {8, 12, 16}) {
        const Mesh drum = WithTree(Shapes::Cylinder(5.0, 10.0, around, 2));
        // Alpha equals Offset here, the smallest value that is accepted.
        const auto [output, code] = OfMesh::Compute({drum, Offset, Offset, false, 0, true});
        EXPECT_EQ(code, OfMesh::ExitCode::Success);
        double nearest = INFINITY;
        for (const GPointDouble& p : VerticesOf(output.Mesh)) {
            const auto foot = Projection::ProjectPointOnMesh::Compute({.Mesh = drum, .PointToProject = p}).Output;
            nearest = std::min(nearest, (p - foot.ProjectedPoint).Length());
        }
        // The body is convex, so there are no hollow corners or gaps in which a vertex could come
        // nearer than the offset.
        EXPECT_NEAR(nearest, Offset, 1e-6) << around;
    }
}

TEST(PseudoConvexHull, SmallParts) {
    ExpectSameWhenSmall(Shapes::Torus(1.0, 0.4, 30, 16), [](const Mesh& torus, double unit) {
        // Alpha and Offset shrink along with the torus, so that the results can be compared.
        const auto [output, code] = OfMesh::Compute({WithTree(torus), 0.4 * unit, 0.05 * unit});
        EXPECT_EQ(code, OfMesh::ExitCode::Success);
        return CornersOf(output.Mesh);
    });
    // A power of two, so that scaling the points by it doesn't round them.
    constexpr double small = 1.0 / 4096.0;
    Points points = SurfacePoints::Torus(3000, 1.0, 0.3);
    for (GPointDouble& p : points) p *= small;
    const auto [output, code] = OfCloud::Compute({Clouds::From(points), 0.25 * small, 0.05 * small, 1.0, 0, true});
    EXPECT_EQ(code, OfCloud::ExitCode::Success);
    ExpectSolid(output.Mesh, 0);
    EXPECT_LT(FarthestVertex(output.Mesh, points), 1.5 * 0.05 * small);
}

TEST(PseudoConvexHull, RefusalsAndStop) {
    const PointCloud cloud = Clouds::InCube(10, 1.0);
    const Mesh cube = Shapes::Cube();
    // A negative Alpha, a negative Offset, an Offset above Alpha, and NaN. The cloud is empty and
    // the cube has no tree, so this also shows that the sizes are checked before the input.
    for (const auto& [alpha, offset] : {std::pair(-1.0, 0.0), {1.0, -0.1}, {1.0, 1.1}, {double(NAN), 0.1}}) {
        EXPECT_EQ(OfCloud::Compute({PointCloud(), alpha, offset}).ExitCode, OfCloud::ExitCode::InvalidParameters);
        EXPECT_EQ(OfMesh::Compute({cube, alpha, offset}).ExitCode, OfMesh::ExitCode::InvalidParameters);
    }
    EXPECT_EQ(OfCloud::Compute({cloud, 1.0, 1.0, 1.0001}).ExitCode, OfCloud::ExitCode::InvalidParameters);
    // Equal sizes are valid, so this call gets as far as the check for the tree.
    EXPECT_EQ(OfMesh::Compute({cube, 1.0, 1.0}).ExitCode, OfMesh::ExitCode::MissingSpaceTree);
    EXPECT_EQ(OfMesh::Compute({WithTree(cube), 0.0}).ExitCode, OfMesh::ExitCode::InvalidParameters);  // has no end

    const HandledExceptions handled;
    StoppingGauge gauge(0.1);
    const auto [output, code] = OfMesh::Compute({WithTree(cube), 0.1, 0.01, false, 0, true, &gauge});
    EXPECT_EQ(code, OfMesh::ExitCode::UnexpectedError);
    // A stop gives no half-carved skin.
    EXPECT_TRUE(output.Mesh.IsEmpty());
}

TEST(PseudoConvexHull, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto [output, code] = OfCloud::Compute({cloud, 0.5 * c.size, 0.1 * c.size, 0.8, 0, true});
        if (!c.Succeeds(code == OfCloud::ExitCode::Success, {"empty"})) return;
        c.ExpectSound(output.Mesh);
        EXPECT_TRUE(output.Mesh.IsClosed());
        // Points that aren't finite are left out of the skin, so they can't be asked for here.
        ExpectHolds(output.Mesh, FinitePointsOf(cloud.Convert()));
    });
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // Empty meshes go on without a tree, as Compute looks for triangles before it looks for
        // the tree.
        if (!mesh.IsEmpty() && !mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) return;
        const auto [output, code] = OfMesh::Compute({mesh, 0.3 * c.size, 0.05 * c.size, false, 0, true});
        if (!c.Succeeds(code == OfMesh::ExitCode::Success, {"empty"})) return;
        // Given its own Euler number, the skin may have any number of parts and handles.
        ExpectSolid(output.Mesh, EulerNumber(output.Mesh));
        ExpectHolds(output.Mesh, CornersOf(mesh));
    });
}

TEST(PCHCloudHelper, SoupTakesTheNearestTwoWithinTheRadius) {
    const Points points = {{0, 0, 0}, {1, 0, 0}, {0, 2, 0}, {9, 9, 9}};
    PointCloud cloud = Clouds::From(points);
    // The origin has its neighbours at 1 and 2. A radius of 2.0 leaves out the one at exactly 2,
    // while 2.1 takes both and gives one triangle. The other two are √5 ≈ 2.24 apart, so neither
    // of them gets a triangle of its own.
    EXPECT_TRUE(GenerateTriSoup(cloud, 2.0).IsEmpty());
    EXPECT_EQ(CornersOf(GenerateTriSoup(cloud, 2.1)), (Points{points[0], points[1], points[2]}));
    // 0 stands for no limit: four points give a triangle each, with 4 * 3 = 12 vertices that
    // aren't shared.
    EXPECT_EQ(GenerateTriSoup(cloud, 0.0).GetVertexCount(), 12u);
}

TEST(PCHCloudHelper, InspectionGivesSignedDistances) {
    // The first point is 3 and 4 away from the cube in x and y, which makes 5. The second is 1
    // above it, and the third lies inside, 0.25 from the bottom, so its distance is negative.
    const PointCloud inspected =
        CompareInspectCloudMesh(Clouds::From({{4, 5, 0.5}, {0.5, 0.5, 2}, {0.5, 0.5, 0.25}}), Shapes::Cube());
    std::vector<float> values;
    using Values = Data::Cloud::Component::ReadExtraData<Data::ExtraData::CloudInspectionExtraData>;
    for (const auto& value : Data::Cloud::CloudRange(inspected, Values())) values.push_back(value.GetValueFloat());
    EXPECT_EQ(values, (std::vector{5.0f, 1.0f, -0.25f}));
    float low = 0.0f, high = 0.0f;
    inspected.Convert().GetGradientRange(low, high);
    EXPECT_EQ(std::pair(low, high), std::pair(-0.25f, 5.0f));
}

}  // namespace
}  // namespace kyl::Algo::Extraction
