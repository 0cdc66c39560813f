// The examples in the headers of algorithms, from analysis to extraction.
#include "docs/snippets/Samples.h"

#include "kyl/algo/analysis/CloudFloorFlatness.h"
#include "kyl/algo/analysis/CloudPointDensity.h"
#include "kyl/algo/analysis/CloudSlope.h"
#include "kyl/algo/analysis/GeodesicDistance.h"
#include "kyl/algo/analysis/MeshCubature.h"
#include "kyl/algo/analysis/MeshCurvature.h"
#include "kyl/algo/analysis/VolumeFromElevation.h"
#include "kyl/algo/approximation/PolynomialFit.h"
#include "kyl/algo/approximation/PolynomialFitCalculator1D.h"
#include "kyl/algo/approximation/PolynomialFitCalulator.h"
#include "kyl/algo/approximation/UVPlane.h"
#include "kyl/algo/boolean/MeshBoolean.h"
#include "kyl/algo/deformation/borders/KylSetBorders.h"
#include "kyl/algo/deformation/KylJoinContour.h"
#include "kyl/algo/deformation/MultilineContourOffset.h"
#include "kyl/algo/deformation/reduction/MeshQuickReduce.h"
#include "kyl/algo/deformation/reduction/ReduceDeviation.h"
#include "kyl/algo/deformation/reduction/ReduceMesh.h"
#include "kyl/algo/deformation/remesh/Remesh.h"
#include "kyl/algo/deformation/remesh/RemeshOperators.h"
#include "kyl/algo/extraction/border/ExtractCloudBorderAutomatic.h"
#include "kyl/algo/extraction/CloudExtractChainMultiline.h"
#include "kyl/algo/extraction/contour/ExtractMeshContourFromView.h"
#include "kyl/algo/extraction/contour/ExtractMultilineContour.h"
#include "kyl/algo/extraction/ConvexHull2D.h"
#include "kyl/algo/extraction/ConvexHull3D.h"
#include "kyl/algo/extraction/ExtractGridFromMeshes.h"
#include "kyl/algo/extraction/featureline/ExtractFeatureLinesFromMesh.h"
#include "kyl/algo/extraction/line/ExtractLineAutomatic.h"
#include "kyl/algo/extraction/line/ExtractLineFromCloud.h"
#include "kyl/algo/extraction/network/ExtractNetworkFromMultilines.h"
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullCloud.h"
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullMesh.h"
#include "kyl/algo/extraction/shape/ExtractCircleFromMesh.h"
#include "kyl/algo/extraction/shape/ExtractCircleFromMultiline.h"
#include "kyl/algo/extraction/shape/ExtractCornerFromCloud.h"
#include "kyl/algo/extraction/shape/ExtractCylinderFromCloud.h"
#include "kyl/algo/extraction/shape/ExtractCylinderFromMesh.h"
#include "kyl/algo/extraction/shape/ExtractPlaneFromCloud.h"
#include "kyl/algo/extraction/shape/ExtractPlaneFromMesh.h"
#include "kyl/algo/extraction/shape/ExtractSphereFromMesh.h"
#include "kyl/algo/extraction/shape/PlanarGroups.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/fit/ApproxPlaneFromRange.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/line/MultilineArea.h"

namespace kyl::Snippets {
namespace {

using namespace Data::Cloud;
using namespace Data::ExtraData;

// Each block sets up what a snippet works on, pastes the snippet in with an #include, and mostly
// checks what it leaves behind. The names of the variables tie the two together: renaming a cloud
// or a code on one side only breaks the build. The braces keep the variables of one snippet away
// from the next.
TEST(Snippets, Analysis) {
    using namespace Algo::Analysis;
    {
        // A cloud of its own and not const, so whatever a snippet does to it stays within the
        // block.
        PointCloud cloud = ScannedLand();
#include "snippets/kyl/algo/analysis/CloudFloorFlatness.h"
        ExpectSuccess(code);
    }
    {
        PointCloud cloud = ScannedLand();
#include "snippets/kyl/algo/analysis/CloudPointDensity.h"
        ExpectSuccess(code);
    }
    {
        PointCloud cloud = ScannedLand();
#include "snippets/kyl/algo/analysis/CloudSlope.h"
        ExpectSuccess(code);
    }
    {
        const Mesh mesh = Ball();
#include "snippets/kyl/algo/analysis/GeodesicDistance.h"
        ExpectSuccess(code);
    }
    {
        // The same land lifted by 1: all vertices keep their x and y, and the heights differ by 1
        // everywhere.
        const Mesh before = Land(), after(Shapes::Moved(before.Convert(), {0.0, 0.0, 1.0}));
#include "snippets/kyl/algo/analysis/MeshCubature.h"
        EXPECT_EQ(code, MeshCubature::ExitCode::PartialResult);  // as for any two surveys on one grid
    }
    {
        Mesh mesh = Ball();
#include "snippets/kyl/algo/analysis/MeshCurvature.h"
        // The snippets don't agree on a name for their result: it's exitCode here and code in the
        // blocks above.
        ExpectSuccess(exitCode);
    }
    {
        const Multiline outline = Polylines::Rectangle(2.0, 3.0);
#include "snippets/kyl/data/line/MultilineArea.h"
        // 2 times 3; the tolerance leaves room for rounding only.
        EXPECT_NEAR(enclosed, 6.0, 1e-9);
    }
    {
        // Hills stays between -1 and 1, so this terrain lies between 411 and 413.
        const Mesh terrain(Shapes::Moved(Land().Convert(), {0.0, 0.0, 412.0}));
#include "snippets/kyl/algo/analysis/VolumeFromElevation.h"
        ExpectSuccess(code);
        // Success alone would also let an empty volume pass.
        EXPECT_GT(below, 0.0);
    }
}

TEST(Snippets, Approximation) {
    using namespace Algo::Approximation;
    // The same places serve twice: as a cloud for the first fits and as plain points for the last
    // one.
    const std::vector<GPointDouble> places = Grid(10, 10);
    const PointCloud cloud = Clouds::From(places);
    // A frame for the fits with its normal along z and its first axis along x.
    const UVPlane plane({}, GVector3::ZDir, GVector3::XDir);
    {
        // Indexes into the cloud of 10 by 10 points, so both have to stay below 100.
        const int first = 0, last = 50;
#include "snippets/kyl/data/cloud/fit/ApproxPlaneFromRange.h"
        ExpectSuccess(exitCode);
    }
    {
#include "snippets/kyl/algo/approximation/PolynomialFit.h"
        ExpectSuccess(exitCode);
    }
    {
        using Math::Algebra::Point2D;
        // Four points of y = x * x, which a polynomial of degree 2 meets exactly.
        const std::vector<Point2D> points{{0.0, 0.0}, {1.0, 1.0}, {2.0, 4.0}, {3.0, 9.0}};
#include "snippets/kyl/algo/approximation/PolynomialFitCalculator1D.h"
    }
    {
        // Gives the places the name "points" for the snippet, without a copy.
        const std::vector<GPointDouble>& points = places;
#include "snippets/kyl/algo/approximation/PolynomialFitCalulator.h"
    }
}

TEST(Snippets, BooleansAndDeformation) {
    using namespace Algo;
    using namespace Algo::Deformation;
    {
        using namespace Algo::Boolean;
        const Mesh part = Ball(), drill = Drill();
#include "snippets/kyl/algo/boolean/MeshBoolean.h"
        ExpectSuccess(code);
    }
    {
        // The tubes have different radii, 5 and 4, and the second one is moved up by 8, which
        // leaves a gap between them for the band to close.
        const Mesh mesh0(Shapes::Tube(5.0, 4.0)), mesh1(Shapes::Moved(Shapes::Tube(4.0, 4.0), {0.0, 0.0, 8.0}));
        // The borders face each other across the gap, at z = 4 and z = 8, and both have 32 sides.
        const Multiline border0 = Polylines::Circle(5.0, 32, {0, 0, 4}),
                        border1 = Polylines::Circle(4.0, 32, {0, 0, 8});
#include "snippets/kyl/algo/deformation/KylJoinContour.h"
        EXPECT_FALSE(band.IsEmpty());
    }
    {
        const Multiline contour = Polylines::Circle(10.0);
        // Far outside the circle of radius 10; it tells the side on which the offset has to lie.
        const GPointDouble pointOutside(50.0, 0.0, 0.0);
#include "snippets/kyl/algo/deformation/MultilineContourOffset.h"
        ExpectSuccess(code);
        // 75.4 is 2 * pi * 12, a circle 2 further out. The same offset to the inside would give
        // 50.3 and fail; the tolerance allows for the corners of a polygon.
        EXPECT_NEAR(output.OffsetContour.GetLength(), 75.4, 0.5);
    }
    {
        // A flat square of 10 by 10 in cells of 0.1.
        Mesh mesh(Shapes::Patch(100, 100, [](double u, double v) { return GPointDouble(10.0 * u, 10.0 * v, 0.0); }));
        Thermometer* const progress = nullptr;
        // The odd positions keep the sides of the outline off the lines of the grid, which are
        // multiples of 0.1, so the borders cut through triangles instead of following their edges.
        const Multiline outline = Polylines::Rectangle(9.7, 9.7, {0.13, 0.14, 0.0}),
                        hole = Polylines::Circle(1.0, 64, {5.02, 5.01, 0.0});
#include "snippets/kyl/algo/deformation/borders/KylSetBorders.h"
        EXPECT_EQ(failures, 0);
        // The hole has 64 sides and so an area of about 3.1365 rather than pi. That makes 94.09 -
        // 3.1365 = 90.9535 against the expected 90.95, well within 0.01.
        EXPECT_NEAR(mesh.ComputeSurface(), 9.7 * 9.7 - 3.14, 0.01);
    }
    {
        Mesh mesh = Ball();
#include "snippets/kyl/algo/deformation/reduction/MeshQuickReduce.h"
        EXPECT_FALSE(mesh.IsEmpty());
    }
    {
        Mesh mesh = Ball();
#include "snippets/kyl/algo/deformation/reduction/ReduceDeviation.h"
        EXPECT_LT(mesh.GetTriangleCount(), 5120u);
    }
    {
        // Finer than Ball, which passes 4: a reduction can only arrive at 100,000 triangles from a
        // mesh that has more.
        const Mesh mesh(Shapes::Sphere(7));
#include "snippets/kyl/algo/deformation/reduction/ReduceMesh.h"
        ExpectSuccess(exitCode);
        // EXPECT_NEAR compares doubles, so a count just below 100,000 doesn't wrap around as a
        // difference of unsigned numbers would.
        EXPECT_NEAR(light.GetTriangleCount(), 100'000u, 100u);
    }
    {
        Mesh mesh = Ball();
#include "snippets/kyl/algo/deformation/remesh/Remesh.h"
        ExpectSuccess(code);
    }
    {
        using namespace Algo::Deformation::RemeshInternal;
        Mesh mesh = Ball();
#include "snippets/kyl/algo/deformation/remesh/RemeshOperators.h"
    }
}

TEST(Snippets, Extraction) {
    using namespace Algo;
    using namespace Algo::Extraction;
    using Math::Algebra::GVector3;
    const GPointDouble origin;
    {
        // Takes the bare points of a circle, about 0.21 apart, so that there's a line to be found
        // again in a cloud.
        const PointCloud section = Clouds::From(Polylines::Circle(10.0, 300).Convert().GetPoints());
#include "snippets/kyl/algo/extraction/CloudExtractChainMultiline.h"
        ExpectSuccess(code);
    }
    {
        const PointCloud cloud = ScannedBall();
#include "snippets/kyl/algo/extraction/ConvexHull2D.h"
        ExpectSuccess(code);
    }
    {
        PointCloud cloud = ScannedBall();
#include "snippets/kyl/algo/extraction/ConvexHull3D.h"
        ExpectSuccess(code);
    }
    {
        // A list with a single mesh, as the snippet works on several.
        const std::vector<Mesh> meshes{Land()};
#include "snippets/kyl/algo/extraction/ExtractGridFromMeshes.h"
        ExpectSuccess(code);
    }
    {
        PointCloud cloud = ScannedLand();
#include "snippets/kyl/algo/extraction/border/ExtractCloudBorderAutomatic.h"
        ExpectSuccess(code);
    }
    {
        const Mesh mesh = Ball();
#include "snippets/kyl/algo/extraction/contour/ExtractMeshContourFromView.h"
        ExpectSuccess(code);
    }
    {
        // The centres are 4 apart and the radii are 5, so the circles overlap and neither contains
        // the other.
        const std::vector<Multiline> sections{Polylines::Circle(5.0), Polylines::Circle(5.0, 64, {4, 0, 0})};
#include "snippets/kyl/algo/extraction/contour/ExtractMultilineContour.h"
        ExpectSuccess(code);
    }
    {
        // A cube, for its sharp edges; a ball has none to find.
        Mesh mesh(Shapes::GriddedCube(10, 10.0));
#include "snippets/kyl/algo/extraction/featureline/ExtractFeatureLinesFromMesh.h"
        ExpectSuccess(code);
    }
    {
        // The lines cross at (5, 0, 0), in the middle of both, where neither has a vertex.
        const std::vector<Multiline> lines{Multiline{{0, 0, 0}, {10, 0, 0}}, Multiline{{5, -5, 0}, {5, 5, 0}}};
#include "snippets/kyl/algo/extraction/network/ExtractNetworkFromMultilines.h"
        ExpectSuccess(code);
    }
    {
        // Radius 1 instead of 10: the 20,000 points are then a hundred times denser, about 1,600
        // for each unit of area, and lengths in the snippet have to suit that.
        const PointCloud cloud = ScannedBall(1.0);
#include "snippets/kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullCloud.h"
        ExpectSuccess(code);
    }
    {
        Mesh mesh = Ball();
#include "snippets/kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullMesh.h"
        ExpectSuccess(code);
    }
}

TEST(Snippets, ExtractedLines) {
    using namespace Algo::Extraction;
    // A sagging cable 20 long. Its points wind around the axis at a distance of 0.005, and since i
    // counts as radians, they spread over all sides. The axis is a parabola, lowest at x = 10 with
    // z = 10 and 1 higher at the ends.
    PointCloud cable;
    for (int i = 0; i < 4000; ++i)
        cable.AddPoint(
            {0.005 * i, 0.005 * std::cos(i), 10.0 + 0.005 * std::sin(i) + 0.01 * std::pow(0.005 * i - 10, 2)});
    // The lowest place of the axis: within the cable, but not itself a point of the cloud.
    const GPointDouble picked(10.0, 0.0, 10.0);
    {
        // A copy, because this cloud isn't const and the next block needs the cable as it was
        // made.
        PointCloud cloud = cable.Clone();
#include "snippets/kyl/algo/extraction/line/ExtractLineAutomatic.h"
        ExpectSuccess(code);
    }
    {
        // Only another name for the cable, the one that the snippet uses.
        const PointCloud& scan = cable;
#include "snippets/kyl/algo/extraction/line/ExtractLineFromCloud.h"
        ExpectSuccess(code);
    }
}

TEST(Snippets, ExtractedShapes) {
    using namespace Algo::Extraction;
    // Shared by the blocks below that set up no cloud or mesh of their own, so a change made by
    // one of them would reach the later ones.
    PointCloud room = ScannedCorner();
    {
        const Mesh mesh(Shapes::Tube(5.0, 10.0));
        // On the circle of radius 5 at the end of the tube.
        const GPointDouble picked(5.0, 0.0, 0.0);
#include "snippets/kyl/algo/extraction/shape/ExtractCircleFromMesh.h"
        ExpectSuccess(code);
    }
    {
        const Multiline section = Polylines::Circle(5.0);
        // Lies on the circle too, as its distance from the centre is 5.
        const GPointDouble picked(0.0, 5.0, 0.0);
#include "snippets/kyl/algo/extraction/shape/ExtractCircleFromMultiline.h"
        ExpectSuccess(code);
    }
    {
        // Right beside the corner where the floor and the walls meet.
        const GPointDouble picked(0.01, 0.01, 0.01);
#include "snippets/kyl/algo/extraction/shape/ExtractCornerFromCloud.h"
        ExpectSuccess(code);
    }
    {
        const PointCloud plant = Scans::Bench(1).Scan(Scans::Pipe(0.1, 2.0), 20'000, 0.0005);
        // Two points of the scan itself are sure to lie on what was scanned, wherever the pipe
        // stands.
        const std::vector<GPointDouble> picked{plant.GetPoint(0), plant.GetPoint(1)};
#include "snippets/kyl/algo/extraction/shape/ExtractCylinderFromCloud.h"
        ExpectSuccess(code);
    }
    {
        const Mesh part(Shapes::Tube(5.0, 10.0));
        // On the wall of the tube, halfway along its length of 10 and so far from both ends.
        const GPointDouble picked(5.0, 0.0, 5.0);
#include "snippets/kyl/algo/extraction/shape/ExtractCylinderFromMesh.h"
        ExpectSuccess(code);
    }
    {
        // The middle of the floor, half a metre from the walls, so the points around it belong to
        // one plane only.
        const GPointDouble picked(0.5, 0.5, 0.0);
#include "snippets/kyl/algo/extraction/shape/ExtractPlaneFromCloud.h"
        ExpectSuccess(code);
    }
    {
        const Mesh part(Shapes::GriddedCube(10, 10.0));
        // A point inside one face of the cube, away from the edges where a second plane would come
        // in.
        const GPointDouble picked(5.0, 5.0, 10.0);
#include "snippets/kyl/algo/extraction/shape/ExtractPlaneFromMesh.h"
        ExpectSuccess(code);
    }
    {
        const Mesh part = Ball();
        // On the ball, whose default radius is 10.
        const GPointDouble picked(10.0, 0.0, 0.0);
#include "snippets/kyl/algo/extraction/shape/ExtractSphereFromMesh.h"
        ExpectSuccess(code);
    }
    {
#include "snippets/kyl/algo/extraction/shape/PlanarGroups.h"
    }
}

}  // namespace
}  // namespace kyl::Snippets
