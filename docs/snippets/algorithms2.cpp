// The examples in the headers of algorithms, from features to surveying.
#include "docs/snippets/Samples.h"

#include "kyl/algo/feature/RANSACBestCircle.h"
#include "kyl/algo/fieldremesher/IAlgorithm.h"
#include "kyl/algo/filter/CloudReduceNeighborhood.h"
#include "kyl/algo/filter/CloudVoxelize.h"
#include "kyl/algo/fusion/MergeMeshes.h"
#include "kyl/algo/fusion/stitch/StitchMeshes.h"
#include "kyl/algo/fusion/UJoinLine.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/algo/inspection/MultilineMultilineInspection.h"
#include "kyl/algo/intersection/IntersectionBetweenMeshes.h"
#include "kyl/algo/meshhealing/HealMesh.h"
#include "kyl/algo/meshhealing/TrianglesSplit.h"
#include "kyl/algo/meshrepair/ComputeMeshDefects.h"
#include "kyl/algo/meshrepair/CorefineMesh.h"
#include "kyl/algo/parametrization/LSCM.h"
#include "kyl/algo/parametrization/unroll/AlgoUnroll.h"
#include "kyl/algo/parametrization/UnwrapUV.h"
#include "kyl/algo/polish/cloud/CloudSmoothing.h"
#include "kyl/algo/polish/cloud/ImproveCloud.h"
#include "kyl/algo/polish/RemeshWithCloudInterpolated.h"
#include "kyl/algo/polish/RemoveSpikesFromMesh.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/algo/projection/InfoMultiLine.h"
#include "kyl/algo/projection/ProjectMultilineOnMesh.h"
#include "kyl/algo/projection/ProjectMultilineOnMeshAlongDirection.h"
#include "kyl/algo/reconstruction/cloud/BorderImprovement.h"
#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/algo/reconstruction/constraint/ConstrainMesh.h"
#include "kyl/algo/reconstruction/constraint/DirectionMeshContour.h"
#include "kyl/algo/reconstruction/constraint/InsertMultilineInMesh.h"
#include "kyl/algo/reconstruction/constraint/MeshWithConstraintLines.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/algo/reconstruction/FillContours.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/FillHoleVolumic.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/algo/reconstruction/hole/RemoveLargeTriangles.h"
#include "kyl/algo/reconstruction/MeshFromContours.h"
#include "kyl/algo/reconstruction/MeshFromMultilines.h"
#include "kyl/algo/reconstruction/MultilineExtrusionAlongPath.h"
#include "kyl/algo/reconstruction/parallel/ParallelMeshingAllPoints.h"
#include "kyl/algo/reconstruction/parallel/ResolveOverlap.h"
#include "kyl/algo/reconstruction/spherical/SphericalMesh.h"
#include "kyl/algo/registration/BestFit.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/algo/segmentation/cloud/CloudExplode.h"
#include "kyl/algo/segmentation/mesh/MeshSegmentation.h"
#include "kyl/algo/selection/SelectTrianglesWithPolygon.h"
#include "kyl/algo/surveying/ground/ExtractGroundFromCloud.h"
#include "kyl/algo/toolbox/mesh/SampleMesh.h"
#include "kyl/algo/toolbox/mesh/VerticesSelector.h"
#include "kyl/data/feature/DiscretizeToMesh.h"
#include "kyl/data/feature/DiscretizeToMultiline.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/GComp.h"
#include "kyl/data/line/MultilineArea.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/graphics/Camera.h"

namespace kyl::Snippets {
namespace {

using namespace Data::Cloud;

// The preprocessor pastes each snippet into its block as plain text. The locals above an include
// must therefore carry the names and types the snippet uses, and the name checked below it, such
// as code, has to be declared by the snippet. The braces let several snippets in one test declare
// that same name.
TEST(Snippets, Features) {
    using namespace Algo::Feature;
    using namespace Algo::FeatureToolbox;
    using namespace Data::Feature;
    {
        const FSphere sphere({}, 5.0);
#include "snippets/kyl/data/feature/DiscretizeToMesh.h"
        ExpectSuccess(code);
    }
    {
        const FCircle circle({}, GVector3::ZDir, 5.0);
#include "snippets/kyl/data/feature/DiscretizeToMultiline.h"
        ExpectSuccess(code);
    }
    {
        // The circle and its converted form are temporaries that live until the end of this
        // statement, so the points have to be turned into a cloud within the same expression.
        const PointCloud rim = Clouds::From(Polylines::Circle(5.0).Convert().GetPoints());
#include "snippets/kyl/algo/feature/RANSACBestCircle.h"
        ExpectSuccess(code);
    }
}

TEST(Snippets, FieldRemesher) {
    using namespace Algo::FieldRemesher;
    // Const, so the remeshed surface has to arrive in a separate object rather than replace this
    // one.
    const GPolyhedron mesh = Shapes::Sphere(4);
    // Starts out null and shares its scope with the snippet, which therefore cannot declare
    // another result. The check below passes only once the snippet has stored a mesh here.
    std::unique_ptr<GPolyhedron> result;
#include "snippets/kyl/algo/fieldremesher/IAlgorithm.h"
    EXPECT_TRUE(result);
}

TEST(Snippets, FilterAndPolishClouds) {
    using namespace Algo::Filter;
    using namespace Algo::Polish;
    // Declared outside the blocks so that the snippets below can all name it. A snippet that
    // declared its own spacing would hide this one inside its block.
    const double spacing = 0.2;
    {
        // The clouds are not const and are made anew in each block, so what one filter does to its
        // cloud is not the input of the next.
        PointCloud cloud = ScannedBall(1.0);
#include "snippets/kyl/algo/filter/CloudReduceNeighborhood.h"
        // This example is judged by the size of the cloud it leaves, not by a return code. The
        // limit is strict: 19,999 points pass, 20,000 fail.
        EXPECT_LT(cloud.Convert().GetNumber(), 20'000u);
    }
    {
        PointCloud cloud = ScannedBall(0.2);
#include "snippets/kyl/algo/filter/CloudVoxelize.h"
        ExpectSuccess(code);
    }
    {
        PointCloud cloud = ScannedLand();
#include "snippets/kyl/algo/polish/cloud/CloudSmoothing.h"
        ExpectSuccess(code);
    }
    {
        PointCloud cloud = ScannedLand();
#include "snippets/kyl/algo/polish/cloud/ImproveCloud.h"
        ExpectSuccess(code);
    }
}

TEST(Snippets, FusionAndInspection) {
    using namespace Algo::Fusion;
    using namespace Algo::Inspection;
    using namespace Data;
    using namespace Algo::Intersection;
    {
        // The second sheet is moved along x by 5, the same number that sizes the sheet, to place
        // the two side by side. The stitching sample below moves its sheet by less than its size
        // instead.
        const std::vector<Mesh> faces{Mesh(Shapes::Sheet(5, 5)), Mesh(Shapes::Moved(Shapes::Sheet(5, 5), {5, 0, 0}))};
#include "snippets/kyl/algo/fusion/MergeMeshes.h"
        ExpectSuccess(code);
    }
    {
        // The facing ends are (1, 0, 0) and (3, 1, 0), so a straight join would be sqrt(4 + 1),
        // about 2.24 long.
        const Multiline a{{0, 0, 0}, {1, 0, 0}}, b{{3, 1, 0}, {4, 1, 0}};
#include "snippets/kyl/algo/fusion/UJoinLine.h"
        // Twenty points make 19 intervals, so a straight join of 2.24 would need an average step
        // of about 0.118 or finer to pass.
        EXPECT_GE(gap.GetPointCount(), 20u);
    }
    {
        // A shift of 15.3 on a size of 20 leaves a strip about 4.7 wide in common. The odd
        // fractions in x and y and the 0.01 in height keep the two grids from coinciding there.
        Mesh base(Shapes::Sheet(20, 20)), overlapping(Shapes::Moved(Shapes::Sheet(20, 20), {15.3, 0.2, 0.01}));
#include "snippets/kyl/algo/fusion/stitch/StitchMeshes.h"
        EXPECT_FALSE(base.IsEmpty());
    }
    {
        // The part is given 10.0 and the scan 10.1, so the inspection has a real deviation to
        // measure instead of comparing equal shapes.
        GPolyhedron part = Shapes::Sphere(4, 10.0);
        PointCloud points = ScannedBall(10.1);
        // A non-const reference cannot bind to a temporary, so this names an object that outlives
        // the call and not a fresh copy. Keep points declared for as long as scan is in use.
        GCloud& scan = points.Convert();
        Thermometer* const progress = nullptr;
#include "snippets/kyl/algo/inspection/GCompHelper.h"
        EXPECT_TRUE(inspected);
    }
    {
        // The circles differ by 0.1 in size, so the compared lines do not coincide.
        const Multiline nominal = Polylines::Circle(10.0), section = Polylines::Circle(10.1);
#include "snippets/kyl/algo/inspection/MultilineMultilineInspection.h"
        ExpectSuccess(code);
    }
    {
        const Mesh part = Ball(), tool = Drill();
#include "snippets/kyl/algo/intersection/IntersectionBetweenMeshes.h"
        ExpectSuccess(code);
    }
}

TEST(Snippets, Repair) {
    using namespace Algo;
    using namespace Algo::MeshHealing;
    using namespace Algo::MeshHealing::Details;
    using namespace Algo::MeshRepair;
    // Two spheres in a single mesh, the second moved by about 1.02 in a direction off the axes,
    // which gives the repairs surfaces that cross. It stays const as the common starting point.
    const Mesh crossing(Shapes::Together(Shapes::Sphere(3), Shapes::Moved(Shapes::Sphere(3), {1.0, 0.1, 0.2})));
    {
        // Repairs work on a clone, so the later blocks still start from the unrepaired crossing.
        Mesh mesh = crossing.Clone();
#include "snippets/kyl/algo/meshhealing/HealMesh.h"
        ExpectSuccess(exitCode);
    }
    {
        Mesh mesh = crossing.Clone();
#include "snippets/kyl/algo/meshhealing/TrianglesSplit.h"
        // The checked name follows the snippet: exitCode, splitCode and code are what the examples
        // themselves call their results. Renaming one in a header example breaks the build here.
        ExpectSuccess(splitCode);
    }
    {
        Mesh mesh = crossing.Clone();
#include "snippets/kyl/algo/meshrepair/ComputeMeshDefects.h"
        ExpectSuccess(code);
    }
    {
        Mesh mesh = crossing.Clone();
#include "snippets/kyl/algo/meshrepair/CorefineMesh.h"
        ExpectSuccess(code);
    }
}

TEST(Snippets, Parametrization) {
    using namespace Algo::Parametrization;
    // One mesh serves both of the next two blocks, so the second snippet receives it in whatever
    // state the first left it.
    Mesh mesh = Land();
    {
#include "snippets/kyl/algo/parametrization/LSCM.h"
    } {
#include "snippets/kyl/algo/parametrization/UnwrapUV.h"
        EXPECT_FALSE(charts.empty());
    }
    {
        const PointCloud pipe = Clouds::From(SurfacePoints::Torus(5000));
        const GCloud& cloud = pipe.Convert();
        // Held by value, unlike cloud above: the polyline it is converted from is a temporary that
        // ends with this statement, while pipe lives to the end of the block.
        const GMultiLine axis = Polylines::Circle(10.0).Convert();
        const GVector3 down = -GVector3::ZDir;
#include "snippets/kyl/algo/parametrization/unroll/AlgoUnroll.h"
        EXPECT_TRUE(flat);
    }
}

// No result is checked after these snippets; the test shows that they compile and run to the end.
// The meshes are built anew in each block because they are handed over as modifiable.
TEST(Snippets, PolishMeshes) {
    using namespace Algo::Polish;
    {
        Mesh mesh = Land();
        const PointCloud scan = ScannedLand();
#include "snippets/kyl/algo/polish/RemeshWithCloudInterpolated.h"
    }
    {
        Mesh mesh = Land();
#include "snippets/kyl/algo/polish/RemoveSpikesFromMesh.h"
    }
    {
        Mesh mesh = Land();
#include "snippets/kyl/algo/polish/smoothing/MeshSmoothing.h"
    }
}

TEST(Snippets, Projection) {
    using namespace Algo::Projection;
    // Two names for one surface, and likewise for the line, because the examples call their inputs
    // differently. Copying the first avoids building the sample twice.
    const Mesh mesh = Land(), terrain = mesh;
    const Multiline line{{5, 5, 3}, {30, 20, 3}}, road = line;
    {
#include "snippets/kyl/algo/projection/ProjectMultilineOnMesh.h"
    } {
#include "snippets/kyl/algo/projection/ProjectMultilineOnMeshAlongDirection.h"
        ExpectSuccess(code);
    }
    {
        const GPointDouble p(10, 10, 5);
#include "snippets/kyl/data/surface/query/ProjectPointOnMesh.h"
        ExpectSuccess(code);
    }
    {
        using namespace Algo::Projection::Details;
        // The same end points as line above, given here as single points.
        const GPointDouble a(5, 5, 3), b(30, 20, 3);
        const GVector3 direction(0, 0, -1);
        // Binding the table once makes sure that begin and end below come from the same container.
        const auto& table = mesh.Convert().Triangles;
        // Copies the pointers, not the triangles. They still refer to the triangles of mesh, which
        // is const here and outlives the vector.
        const std::vector<Triangle*> triangles(table.begin(), table.end());
#include "snippets/kyl/algo/projection/InfoMultiLine.h"
        // At least 26 intervals are needed. The segment covers 25 in x and 15 in y, about 29.2 in
        // plan, so they average 1.12 or less.
        EXPECT_GT(nearest.GetIntervals().size(), 25u);
    }
}

// Cuts one surface into two overlapping tiles, lets the snippet settle the overlap, then compares
// the triangle count with that of the uncut surface.
TEST(Snippets, Overlaps) {
    using namespace Algo::Reconstruction;
    const GPolyhedron land = Shapes::Sheet(40, 40, Hills);
    // The boxes share the strip from x = 16 to x = 24 and reach past the sheet on the other sides,
    // so those outer limits cut nothing off.
    const GBBox boxOfWest({-9, -9, -9}, {24, 49, 9}), boxOfEast({16, -9, -9}, {49, 49, 9});
    // The predicate names what is dropped: west keeps x up to 24 and east keeps x from 16.
    // Something at x = 20 is thus in both, at x = 10 in west alone, at x = 30 in east alone. These
    // limits must agree with the boxes above.
    const Mesh west(Shapes::Without(land, [](const GPointDouble&p) { return p.x > 24; })),
        east(Shapes::Without(land, [](const GPointDouble&p) { return p.x < 16; }));
    // Half the 8-wide overlap: 16 + 4 and 24 - 4 both give x = 20.
    const double margin = 4.0;
    Thermometer* const progress = nullptr;
#include "snippets/kyl/algo/reconstruction/parallel/ResolveOverlap.h"
    // Before the overlap is settled, triangles in the strip count twice and the sum is too large.
    // If both tiles gave up the same triangle, it would be too small.
    EXPECT_EQ(west.GetTriangleCount() + east.GetTriangleCount(), land.Triangles.size());
}

TEST(Snippets, Reconstruction) {
    using namespace Algo::Reconstruction;
    // Shared by the blocks below, some of which declare no input of their own. The rings narrow
    // from 3.0 to 2.0 as they rise to z = 3.
    const Multiline circle = Polylines::Circle(1.0), lower = Polylines::Circle(3.0),
                    upper = Polylines::Circle(2.0, 64, {0, 0, 3});
    {
        const std::vector<GPointDouble> points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
        // A flat list with three zero-based indices per triangle, so each value must be below the
        // number of points, here 0 to 2. This order turns counterclockwise seen from +z.
        const std::vector<std::uint32_t> triangles{0, 1, 2};
#include "snippets/kyl/algo/reconstruction/CreateMesh.h"
        ExpectSuccess(exitCode);
    }
    {
        Mesh mesh(Shapes::Tube(5.0, 10.0));
        // The contours repeat the tube's own 5.0 and 10, so that they can match its two rims.
        const std::vector<Multiline> contours{Polylines::Circle(5.0, 32), Polylines::Circle(5.0, 32, {0, 0, 10})};
#include "snippets/kyl/algo/reconstruction/FillContours.h"
        ExpectSuccess(code);
    }
    {
#include "snippets/kyl/algo/reconstruction/MeshFromContours.h"
        ExpectSuccess(exitCode);
    }
    {
        const std::vector<Multiline> rings{lower, upper};
        // Continues the stack of rings: z = 0, then 3, then 6 on the common axis.
        const GPointDouble tip(0, 0, 6);
#include "snippets/kyl/algo/reconstruction/MeshFromMultilines.h"
        ExpectSuccess(exitCode);
    }
    {
        // The path runs straight up and then leans by atan(5 / 10), about 27 degrees, so the
        // extrusion also has to handle a bend.
        const Multiline axis{{0, 0, 0}, {0, 0, 10}, {5, 0, 20}};
#include "snippets/kyl/algo/reconstruction/MultilineExtrusionAlongPath.h"
        ExpectSuccess(exitCode);
    }
    {
        const PointCloud cloud = ScannedLand();
#include "snippets/kyl/algo/reconstruction/cloud/Mesh3D.h"
        ExpectSuccess(exitCode);
    }
    {
        PointCloud cloud = ScannedLand();
#include "snippets/kyl/algo/reconstruction/cloud/BorderImprovement.h"
        ExpectSuccess(exitCode);
    }
    {
        Mesh terrain = Land();
        // An open line of two points and a rectangle, so the example has two kinds of constraint.
        // Both are drawn at z = 0 and do not follow the height of the terrain.
        const Multiline kerb{{5, 5, 0}, {30, 6, 0}}, house = Polylines::Rectangle(5, 5, {15, 15, 0});
#include "snippets/kyl/algo/reconstruction/constraint/ConstrainMesh.h"
        ExpectSuccess(code);
    }
    {
        const Multiline outline = Polylines::Star(5, 10.0, 4.0);
#include "snippets/kyl/algo/reconstruction/constraint/DirectionMeshContour.h"
        EXPECT_FALSE(mesh.IsEmpty());
    }
    {
        Mesh mesh = Land();
        const Multiline line{{5, 5, 0}, {30, 20, 0}};
        using namespace Algo::Projection;
#include "snippets/kyl/algo/reconstruction/constraint/InsertMultilineInMesh.h"
        ExpectSuccess(code);
    }
    {
        const PointCloud cloud = ScannedLand();
        // Both ends take their height from Hills, so they lie on that surface instead of at a
        // fixed z. Naming Multiline inside the braces makes the list hold one line of two points.
        const std::vector<Multiline> edges{Multiline{{5, 5, Hills(5, 5)}, {6, 5, Hills(6, 5)}}};
#include "snippets/kyl/algo/reconstruction/constraint/MeshWithConstraintLines.h"
        ExpectSuccess(exitCode);
    }
    {
        Mesh mesh(Shapes::Tube(5.0, 10.0));
#include "snippets/kyl/algo/reconstruction/hole/FillHole.h"
        // Stricter than a return code: a single hole left open fails it.
        EXPECT_TRUE(mesh.IsClosed());
    }
    {
        Mesh mesh(Shapes::Tube(5.0, 10.0));
#include "snippets/kyl/algo/reconstruction/hole/MeshHole.h"
    }
    {
        Mesh mesh(Shapes::Tube(1.0, 10.0));
#include "snippets/kyl/algo/reconstruction/hole/FillHoleVolumic.h"
        ExpectSuccess(exitCode);
    }
    {
        Mesh mesh(Shapes::Sheet(10, 10));
#include "snippets/kyl/algo/reconstruction/hole/RemoveLargeTriangles.h"
    }
    {
        PointCloud cloud = ScannedLand();
        const double pointDistance = 0.2;
#include "snippets/kyl/algo/reconstruction/parallel/ParallelMeshingAllPoints.h"
        ExpectSuccess(exitCode);
    }
    {
        const PointCloud scan = ScannedBall(1.0);
        // Takes its position from the default constructor; a const object cannot be assigned one
        // later.
        const GPointDouble station;
#include "snippets/kyl/algo/reconstruction/spherical/SphericalMesh.h"
        ExpectSuccess(exitCode);
    }
}

TEST(Snippets, RegistrationAndSections) {
    using namespace Algo::Analysis;
    using namespace Algo::Registration;
    using namespace Algo::Section;
    {
        const Mesh model = Land();
        PointCloud scan = ScannedLand();
#include "snippets/kyl/algo/registration/BestFit.h"
        ExpectSuccess(code);
    }
    // Declared after the first block and shared by the next two. The examples use different names
    // for their input, hence the copy.
    Mesh mesh = Ball(), solid = mesh;
    const GPointDouble origin, place;
    const GVector3 normal = GVector3::ZDir;
    {
#include "snippets/kyl/algo/section/MeshPlaneSection.h"
        ExpectSuccess(code);
    }
    {
#include "snippets/kyl/algo/section/MeshPlaneSection.h.2"
        // A circle of radius 10 has the area 100 pi, about 314.16. A section made of straight
        // edges encloses slightly less, and the tolerance accepts 311 to 317. The example is the
        // second one taken from the same header, stored with the suffix .2.
        EXPECT_NEAR(area, 314.0, 3.0);
    }
}

TEST(Snippets, SegmentationAndSelection) {
    using namespace Algo::Segmentation;
    using namespace Algo::Selection;
    {
        const PointCloud cloud = ScannedBall(0.5);
#include "snippets/kyl/algo/segmentation/cloud/CloudExplode.h"
        ExpectSuccess(code);
    }
    {
        const Mesh mesh(Shapes::GriddedCube(10, 10.0));
#include "snippets/kyl/algo/segmentation/mesh/MeshSegmentation.h"
        ExpectSuccess(code);
    }
    {
        Mesh mesh = Ball();
        // Placed at z = 20, clear of a ball whose middle section has a radius of about 10, so the
        // outline does not touch the surface.
        const Multiline lasso = Polylines::Circle(5.0, 32, {0, 0, 20});
        Graphics::Camera camera;
        // The view has to be framed before the snippet runs, since the selection depends on the
        // camera it is given.
        camera.ZoomAll({}, 10.0);
#include "snippets/kyl/algo/selection/SelectTrianglesWithPolygon.h"
        ExpectSuccess(exitCode);
    }
}

TEST(Snippets, Surveying) {
    using namespace Algo::Surveying;
    {
        const PointCloud scan = ScannedLand(1.0);
#include "snippets/kyl/algo/surveying/ground/ExtractGroundFromCloud.h"
        ExpectSuccess(code);
    }
}

TEST(Snippets, MeshToolbox) {
    using namespace Algo::MeshToolbox;
    const Mesh mesh = Ball();
    // Refers to a vertex inside mesh, so it is valid only while mesh exists, and the ball must
    // have at least one vertex.
    const MeshVertex& v = mesh.GetVertex(0);
    {
#include "snippets/kyl/algo/toolbox/mesh/SampleMesh.h"
        ExpectSuccess(code);
    }
    {
#include "snippets/kyl/algo/toolbox/mesh/VerticesSelector.h"
    }
}

}  // namespace
}  // namespace kyl::Snippets
