/*
 * Builds shapes with known faces, segments them, and compares the number, kind and size of the
 * segments with what the shape must give. Most tests go through SegmentsOf, which also checks that
 * each triangle is in exactly one segment and puts the largest first, so index 0 is the main face.
 * Recognised adds a tight fitting tolerance to that. Tests that drop regions or pass bad input
 * call Compute directly, as SegmentsOf would fail there, and one drives growth and merging without
 * Compute to look at the regions in between.
 */
#include "kyl/algo/segmentation/mesh/MeshSegmentation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/algo/segmentation/mesh/RegionMerging_internal.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using namespace Details;
using namespace Data::Feature;
using ExitCode = MeshSegmentation::ExitCode;
using Segments = std::vector<MeshSegmentation::Segment>;
using Kind = FeatureExtraction;

constexpr double TenDegrees = std::numbers::pi / 18.0;
constexpr Kind AllKinds = Kind::Plane | Kind::Sphere | Kind::Cylinder | Kind::Cone;

// Tests that build a Mesh without this do so on purpose: Compute then has to add the normals in
// its own copy.
Mesh WithNormals(GPolyhedron shape) {
    Mesh mesh(std::move(shape));
    mesh.UpdateNormals();
    return mesh;
}

// The largest first. Expects each triangle in one of them.
Segments SegmentsOf(const MeshSegmentation::Input& input) {
    auto [output, code] = MeshSegmentation::Compute(input);
    EXPECT_EQ(code, ExitCode::Success);
    // One count for each triangle, all of which must end at 1: a 0 is a lost triangle, a 2 one
    // that two segments share. The at() below throws on an index outside the mesh.
    std::vector<int> uses(input.Mesh.GetTriangleCount());
    for (const auto& segment : output.Segments) {
        EXPECT_EQ(segment.Feature == nullptr, segment.Type == FeatureType::None);
        for (const unsigned t : segment.Triangles) ++uses.at(t);
    }
    EXPECT_EQ(uses, std::vector<int>(uses.size(), 1));
    // Segments of equal size keep the order in which Compute gave them, so a comparison of whole
    // lists still notices a change in that order.
    std::ranges::stable_sort(output.Segments, std::greater(), [](const auto& s) { return s.Triangles.size(); });
    // The move has to be spelled out, since a member of a structured binding isn't moved on return
    // by itself, and segments hold a unique_ptr and can't be copied.
    return std::move(output.Segments);
}

Segments Recognised(const Mesh& mesh, Kind kinds = AllKinds, double angle = TenDegrees) {
    return SegmentsOf({.Mesh = mesh, .FeaturesToExtract = kinds, .AngleThreshold = angle, .FittingTolerance = 1e-3});
}

// The limit allows about 0.8 degrees. The dot product keeps its sign, so a plane that faces the
// other way doesn't count. Type is tested first because Feature may be null.
bool HasPlane(const Segments& segments, const GVector3& normal) {
    return std::ranges::any_of(segments, [&](const auto& segment) {
        return segment.Type == FeatureType::Plane && Dot(segment.Feature->Normal, normal) > 0.9999;
    });
}

// Heights are multiples of 3e-4 below 0.3. The fixed seed gives the same sheet on each call, so
// results from separate runs can be compared.
Mesh RoughSheet(int cells) {
    Random random(1);
    return WithNormals(Shapes::Sheet(cells, cells, [&](double, double) { return double(random() % 1000) * 3e-4; }));
}

TEST(MeshSegmentation, ABoxIsSixPlanesThatFaceOutwards) {
    for (const GPointDouble& lowest : {GPointDouble(), HardInput::MapOrigin}) {
        const Segments segments = Recognised(WithNormals(Shapes::Box({4, 2, 1}, 4, lowest)));
        ASSERT_EQ(segments.size(), 6u);
        double area = 0.0;
        for (const auto& segment : segments) {
            ASSERT_EQ(segment.Type, FeatureType::Plane);
            const auto& plane = dynamic_cast<const FPlane&>(*segment.Feature);
            // From the middle of the box to the middle of a face is the way outwards: for the face
            // at x = 4, (4, 1, 0.5) - (2, 1, 0.5) gives the x direction. So this checks the
            // plane's centre together with its normal.
            ExpectNear(plane.Normal, (plane.Center - lowest - GVector3(2, 1, 0.5)).Normalized(), 1e-3);
            area += plane.Length * plane.Width;
        }
        // Twice 4 x 2 + 4 x 1 + 2 x 1, so the planes have the extents of the faces.
        EXPECT_NEAR(area, 28.0, 0.1);
    }
}

TEST(MeshSegmentation, TheWallOfAShortBoreIsNoSphereThoughItsVerticesLieOnOne) {
    // Both rims are 2 from the axis and 0.5 from the middle, hence on a sphere of radius 2.06. Its
    // normals at the rims lean 14 degrees from those of the wall, so only the triangles can tell
    // the two apart.
    for (const auto& segment : Recognised(WithNormals(Shapes::Cylinder(2.0, 1.0, 72, 1)), Kind::Sphere))
        EXPECT_EQ(segment.Type, FeatureType::None);
}

TEST(MeshSegmentation, StripsMergeIntoACylinder) {
    // Neighbouring facets differ by 3.75 degrees, so growth within ten degrees yields strips, and
    // only the cylinder pass can make one wall of them.
    const Mesh bare(Shapes::Cylinder(1.0, 3.0, 96, 10));
    const Segments segments = Recognised(bare);
    ASSERT_EQ(segments.size(), 3u);
    // The input still has no normals: Compute put them in a copy.
    EXPECT_EQ(bare.GetVertex(0).GetCompressedNormalType(), -1);
    EXPECT_EQ(segments[0].Triangles.size(), 96u * 10 * 2);
    ASSERT_EQ(segments[0].Type, FeatureType::Cylinder);
    const auto& cylinder = dynamic_cast<const FCylinder&>(*segments[0].Feature);
    EXPECT_NEAR(cylinder.Radius, 1.0, 1e-4);
    EXPECT_NEAR(cylinder.Length, 3.0, 1e-4);
    EXPECT_EQ(segments[1].Type, FeatureType::Plane);
    EXPECT_EQ(segments[2].Type, FeatureType::Plane);
}

// The faces at both ends of the journal face up, and so do the mean normals of the vertices on its rims.
TEST(MeshSegmentation, AJournalIsOneCylinderHoweverItLies) {
    // The profile, row by row: a ring from radius 2 to 1 at the bottom, the wall up to height 3,
    // and a ring from 1 to 0.2 on top. That makes three segments.
    constexpr double Radii[] = {2.0, 1.0, 1.0, 0.2}, Heights[] = {0.0, 0.0, 3.0, 3.0};
    for (unsigned seed = 1; seed <= 10; ++seed) {
        // A turn and a shift change nothing about the shape, so each seed must give the same
        // count.
        const Matrix3x4 pose = Random(seed).Motion(10.0);
        const Mesh part = WithNormals(Shapes::Patch(96, 3, [&](double u, double v) {
            const double angle = -2.0 * std::numbers::pi * u;
            const auto row = std::lround(3.0 * v);
            return pose * GPointDouble(Radii[row] * std::cos(angle), Radii[row] * std::sin(angle), Heights[row]);
        }));
        EXPECT_EQ(Recognised(part, Kind::Plane | Kind::Cylinder).size(), 3u) << seed;
    }
}

// Regions may merge over twice its width there.
TEST(MeshSegmentation, ASmallPinOfALargePartIsOneCylinder) {
    // The box is 30 long, so the default merging distance is at least 1.5, while the pin is 0.68
    // wide. Nearness of axes hardly restrains merging here, yet the pin must keep its wall and two
    // ends apart, beside six faces of the box.
    const Mesh part =
        WithNormals(Shapes::Together(Shapes::Cylinder(0.34, 0.9, 16, 1), Shapes::Box({30, 20, 1}, 1, {1, 1, 0})));
    EXPECT_EQ(Recognised(part, Kind::Plane | Kind::Cylinder).size(), 9u);
}

TEST(MeshSegmentation, APinWithChamfersIsOneCylinder) {
    // The four rings of the tube go to radius 8 at z = 0, 10 at z = 2, 10 at z = 18 and 8 at z =
    // 20: a wall with a chamfer of 45 degrees at each end.
    const Mesh pin = WithNormals(Shapes::Mapped(Shapes::Tube(1.0, 3.0, 48, 3), [](const GPointDouble& p) {
        const bool isEnd = p.z < 0.5 || p.z > 2.5;
        const double radius = isEnd ? 8.0 : 10.0;
        return GPointDouble(radius * p.x, radius * p.y, 10.0 + (isEnd ? 10.0 : 8.0) * (p.z < 1.5 ? -1.0 : 1.0));
    }));
    // The wall has 48 facets of two triangles. Each chamfer has 96 triangles as well, so the count
    // alone wouldn't do.
    const auto isWhole = [](const auto& s) { return s.Type == FeatureType::Cylinder && s.Triangles.size() == 96; };
    EXPECT_TRUE(std::ranges::any_of(Recognised(pin), isWhole));
}

TEST(MeshSegmentation, CapsMergeIntoASphereOnlyWhenOneIsSought) {
    const Mesh ball = WithNormals(Shapes::Sphere(3, 2.0));
    const Segments segments = Recognised(ball);
    EXPECT_GT(segments.at(0).Triangles.size(), 0.9 * ball.GetTriangleCount());
    ASSERT_EQ(segments[0].Type, FeatureType::Sphere);
    EXPECT_NEAR(dynamic_cast<const FSphere&>(*segments[0].Feature).Radius, 2.0, 1e-4);
    // Without spheres among the wanted kinds their pass is skipped, and the ball stays in the
    // patches that the normals allow.
    EXPECT_GT(Recognised(ball, Kind::Plane).size(), 20u);
}

TEST(MeshSegmentation, ABallStaysOneWhereHolesMeetInAVertex) {
    const auto isGone = [](const GPointDouble& p) { return p.z > 1.5 && std::sin(25.0 * p.x + 14.0 * p.y) > 0.8; };
    EXPECT_EQ(Recognised(WithNormals(Shapes::Without(Shapes::Sphere(2, 2.0), isGone))).size(), 1u);
}

TEST(MeshSegmentation, RoundedEdgesOfALongPartStayApartThoughTheirAxesAreNear) {
    // Two quarter circles in section, of radius 2 about (0, 2) and radius 6 about (8, 2), which
    // meet at (2, 2) with the same tangent. The axes are 8 apart and the default distance is 5 %
    // of 200, so 10. Only the test of points against the other's shape can keep them apart.
    const Mesh moulding = WithNormals(Shapes::Patch(48, 10, [](double u, double v) {
        const double angle = std::numbers::pi * (u < 0.5 ? u : u - 0.5);
        return u < 0.5 ? GPointDouble(2.0 * std::sin(angle), 200.0 * v, 2.0 - 2.0 * std::cos(angle))
                       : GPointDouble(8.0 - 6.0 * std::cos(angle), 200.0 * v, 2.0 + 6.0 * std::sin(angle));
    }));
    std::vector<double> radii;
    for (const auto& segment : SegmentsOf({.Mesh = moulding,
                               .FeaturesToExtract = Kind::Cylinder,
                               .AngleThreshold = TenDegrees,
                               .FittingTolerance = 0.05})) {
        // A segment without a cylinder enters as 0, which fails the checks below instead of going
        // unnoticed.
        const auto* const cylinder = dynamic_cast<const FCylinder*>(segment.Feature.get());
        radii.push_back(cylinder ? cylinder->Radius : 0.0);
    }
    std::ranges::sort(radii);
    ASSERT_EQ(radii.size(), 2u);
    EXPECT_NEAR(radii[0], 2.0, 0.2);
    EXPECT_NEAR(radii[1], 6.0, 0.2);
}

TEST(MeshSegmentation, WavesStayApartThoughAFarPartHasLeftItsVertices) {
    GPolyhedron waves = Shapes::Sheet(40, 20, [](double x, double) { return 2.0 * std::sin(x / 3.0); });
    const std::size_t count = Recognised(WithNormals(waves)).size();
    // No triangle uses this vertex. If it counted in the size of the mesh, the default distance
    // would be 50000 and waves could merge.
    waves.Vertices.RecordNewElm(new MeshVertex(1e6, 0.0, 0.0));
    EXPECT_GT(count, 4u);
    EXPECT_EQ(Recognised(WithNormals(waves)).size(), count);
}

TEST(MeshSegmentation, AConeStandsOnItsWideEnd) {
    const Mesh mesh = WithNormals(Shapes::Patch(12, 6, [](double u, double v) {
        return GPointDouble((1.0 + v) * std::cos(1.5 * u), (1.0 + v) * std::sin(1.5 * u), 2.0 * v);
    }));
    // At 1.5 radians the whole piece can grow as one region, as its normals turn by less than
    // that. So this tests the fit rather than the merging.
    const Segments segments = Recognised(mesh, AllKinds, 1.5);
    ASSERT_EQ(segments.size(), 1u);
    ASSERT_EQ(segments[0].Type, FeatureType::Cone);
    const auto& cone = dynamic_cast<const FCone&>(*segments[0].Feature);
    EXPECT_NEAR(cone.BaseRadius, 2.0, 1e-3);
    EXPECT_NEAR(cone.TopRadius, 1.0, 1e-3);
    // The wide end is the upper one here, at z = 2, so a centre that simply took the lowest end
    // would fail.
    ExpectNear(cone.Center, {0, 0, 2}, 1e-3);
}

TEST(MeshSegmentation, ACountersinkIsAConeThoughItsTwoRingsLieOnASphere) {
    // The rows give a flat ring, a cone of 45 degrees from radius 6.6 to 3.3, and a bore. The
    // cone's two rings lie on a sphere of radius 7.38 about z = 3.3, and spheres are tried before
    // cones, so that fit has to be turned down by its triangles.
    constexpr double Radii[] = {15.0, 6.6, 3.3, 3.3}, Heights[] = {0.0, 0.0, -3.3, -10.0};
    const Segments segments = Recognised(WithNormals(Shapes::Patch(72, 3, [&](double u, double v) {
        const double angle = 2.0 * std::numbers::pi * u;
        const auto row = std::lround(3.0 * v);
        return GPointDouble(Radii[row] * std::cos(angle), Radii[row] * std::sin(angle), Heights[row]);
    })));
    ASSERT_EQ(segments.size(), 3u);
    EXPECT_EQ(std::ranges::count(segments, FeatureType::Cone, &MeshSegmentation::Segment::Type), 1);
}

TEST(MeshSegmentation, FlatWallsBetweenFilletsArePlanes) {
    // Each corner has 17 columns: 16 facets of a fillet, then one that spans the wall. Column 16
    // is at (27, 15), the end of the first fillet, and column 17 at (-27, 15), the start of the
    // second.
    constexpr int Facets = 16, Columns = 4 * (Facets + 1);  // of each fillet, and around the block
    const Mesh block = WithNormals(Shapes::Patch(Columns, 1, [&](double u, double v) {
        // The remainder takes u = 1 back to column 0, so the last points equal the first exactly.
        const int column = int(std::lround(u * Columns)) % Columns, corner = column / (Facets + 1);
        const double angle = std::numbers::pi / 2 * (corner + double(column % (Facets + 1)) / Facets);
        return GPointDouble((corner % 3 ? -27.0 : 27.0) + 3.0 * std::cos(angle),
                            (corner < 2 ? 12.0 : -12.0) + 3.0 * std::sin(angle), 20.0 * v);
    }));
    const Segments segments =
        SegmentsOf({.Mesh = block, .FeaturesToExtract = AllKinds, .AngleThreshold = 0.2, .FittingTolerance = 0.01});
    for (const GVector3& side : {GVector3::XDir, -GVector3::XDir, GVector3::YDir, -GVector3::YDir})
        EXPECT_TRUE(HasPlane(segments, side));
}

// There the strips that a wall takes in meet in corners, and have nearly all triangles.
TEST(MeshSegmentation, WallsOfARoundedBoxArePlanes) {
    const Mesh box = WithNormals(Shapes::Mapped(Shapes::GriddedCube(9, 2.0, {-1, -1, -1}), [](const GPointDouble& p) {
        // Each point goes to the corner of its own octant and then 3 outwards. Triangles that
        // reach from one octant into another are stretched into the flat walls, while the rest
        // form the fillets and round corners.
        const GPointDouble corner(std::copysign(27.0, p.x), std::copysign(17.0, p.y), std::copysign(7.0, p.z));
        return corner + 3.0 * (p - GPointDouble()).Normalized();
    }));
    const Segments segments =
        SegmentsOf({.Mesh = box, .FeaturesToExtract = AllKinds, .AngleThreshold = 0.2, .FittingTolerance = 0.01});
    for (const GVector3& side : {GVector3::XDir, GVector3::YDir, GVector3::ZDir}) {
        EXPECT_TRUE(HasPlane(segments, side));
        EXPECT_TRUE(HasPlane(segments, -side));
    }
}

TEST(MeshSegmentation, StripsMergeIntoAConeThatStaysApartFromItsBore) {
    // The noise moves each vertex by 2e-4, a fifth of the fitting tolerance, so the same two
    // features must still be found.
    for (const double noise : {0.0, 2e-4}) {
        SCOPED_TRACE(noise);
        Random random(1);
        const Mesh countersunk = WithNormals(Shapes::Patch(90, 12, [&](double u, double v) {
            // Up to v = 0.5 the radius is 1, a bore of height 1; from there it grows as fast as z,
            // a cone from 1 to 2. Of the 12 rows, the border falls on row 6.
            const double angle = 2.0 * std::numbers::pi * u, radius = std::max(2.0 * v, 1.0);
            return GPointDouble(radius * std::cos(angle), radius * std::sin(angle), 2.0 * v) +
                   noise * random.Direction();
        }));
        const Segments segments = Recognised(countersunk);
        ASSERT_EQ(segments.size(), 2u);
        for (const auto& segment : segments) {
            // Both parts have 90 x 6 x 2 = 1080 triangles, so the sorted order doesn't tell which
            // is which.
            if (const auto* const bore = dynamic_cast<const FCylinder*>(segment.Feature.get())) {
                EXPECT_NEAR(bore->Radius, 1.0, 1e-3);
                continue;
            }
            ASSERT_EQ(segment.Type, FeatureType::Cone);
            const auto& cone = dynamic_cast<const FCone&>(*segment.Feature);
            EXPECT_NEAR(cone.BaseRadius, 2.0, 1e-3);
            EXPECT_NEAR(cone.TopRadius, 1.0, 1e-3);
        }
    }
}

TEST(MeshSegmentation, AFailedFitNeitherClassifiesNorMerges) {
    const Mesh box = WithNormals(Shapes::GriddedCube(3, 100.0));
    // The distance is ten times the side of the cube and the tolerance is wide, so neither keeps
    // the faces from merging into a round shape. Planes aren't asked for, which leaves None as the
    // right type.
    const Segments segments = SegmentsOf({.Mesh = box,
                                          .FeaturesToExtract = Kind::Sphere | Kind::Cylinder | Kind::Cone,
                                          .AngleThreshold = TenDegrees,
                                          .MergeMaxDistance = 1000.0,
                                          .FittingTolerance = 5.0});
    EXPECT_EQ(segments.size(), 6u);
    for (const auto& segment : segments) EXPECT_EQ(segment.Type, FeatureType::None);
}

TEST(MeshSegmentation, LeavesOutRegionsUpToTheMinimumArea) {
    const Mesh box(Shapes::Box({4, 2, 1}));
    // The faces have areas 8, 4 and 2, two of each. A region that just equals the limit goes as
    // well: 1.9 keeps all six, 2.0 drops two, and 8.0 leaves an empty output.
    for (const auto& [area, count] : {std::pair(1.9, 6u), {2.0, 4u}, {4.0, 2u}, {8.0, 0u}}) {
        const auto result = MeshSegmentation::Compute({.Mesh = box, .AngleThreshold = 0.1, .MinRegionArea = area});
        EXPECT_EQ(result.Output.Segments.size(), count) << area;
    }
}

TEST(MeshSegmentation, ASmallRegionGoesToItsLargestNeighbour) {
    // Along x: a floor of 3 cells, a ramp of 1, a floor of 2.
    const Mesh step(Shapes::Sheet(6, 1, [](double x, double) { return x > 3.5 ? 1.0 : 0.0; }));
    // The regions have 6, 2 and 4 triangles, so a limit of 1 leaves the ramp alone. With 2 it
    // joins the floor of 6 rather than that of 4, which makes 8.
    EXPECT_EQ(SegmentsOf({.Mesh = step, .AngleThreshold = 0.1, .SmallRegionTriangleCount = 1}).size(), 3u);
    const Segments segments = SegmentsOf({.Mesh = step, .AngleThreshold = 0.1, .SmallRegionTriangleCount = 2});
    ASSERT_EQ(segments.size(), 2u);
    EXPECT_EQ(segments[0].Triangles.size(), 8u);
}

TEST(MeshSegmentation, APassLeavesNoCompatiblePairAroundACrowdedRegion) {
    // With normals all alike, a boundary that was pieced together has the normal of one that is built anew.
    Mesh mesh = RoughSheet(60);
    for (MeshVertex* const v : mesh.GetVertices())
        v->SetCompressedNormal(GVector3::ZDir, MeshVertex::NormalKind::Exact);
    RegionGrowing growing(mesh);
    GrowRegions(growing, nullptr, std::cos(TenDegrees));
    const std::size_t before = growing.Regions.size();
    const double cosine = std::cos(1.2 * TenDegrees);
    MergeCompatibleRegions<BoundaryNormalVoting>(growing, nullptr, 0, cosine);
    // Makes sure that the pass had much to merge; otherwise the last check would say little.
    EXPECT_LT(growing.Regions.size(), before / 2);

    // Evaluators built afresh from the merged regions must find no pair left to merge. If some
    // score had gone stale during the pass, a pair could turn up here.
    auto evaluators = BuildMergeEvaluators(growing.Regions, BoundaryNormalVoting(growing, cosine), nullptr);
    EXPECT_EQ(ComputeAllMergeScores(growing.Regions, evaluators).GetCount(), 0u);
}

TEST(MeshSegmentation, IsTheSameOnAnyNumberOfThreads) {
    const Mesh mesh = RoughSheet(60);
    const auto [one, eight] = OnOneAndEightThreads([&] {
        // The lists keep the order of triangles within a segment, so this compares the order of
        // growth and merging, not just which triangles belong together.
        std::vector<std::vector<unsigned>> lists;
        for (const auto& segment : SegmentsOf({.Mesh = mesh, .AngleThreshold = 0.1}))
            lists.push_back(segment.Triangles);
        return lists;
    });
    EXPECT_EQ(one, eight);
}

TEST(MeshSegmentation, ChecksItsInput) {
    const Mesh cube(Shapes::Cube());
    // The first case has two bad values and expects the code of the angle, which is checked first.
    // The last shows that 0 is allowed for the distance and the tolerance, unlike for the area.
    // Each Input refers to cube, which has to outlive them.
    const std::pair<MeshSegmentation::Input, ExitCode> cases[] = {
        {{.Mesh = cube, .AngleThreshold = -0.1, .MergeMaxDistance = -1.0}, ExitCode::InvalidAngleThreshold},
        {{.Mesh = cube, .MergeMaxDistance = -1.0}, ExitCode::InvalidMergeMaxDistance},
        {{.Mesh = cube, .MinRegionArea = 0.0}, ExitCode::InvalidMinRegionArea},
        {{.Mesh = cube, .FittingTolerance = -1.0}, ExitCode::InvalidFittingTolerance},
        {{.Mesh = cube, .MergeMaxDistance = 0.0, .FittingTolerance = 0.0}, ExitCode::Success},
    };
    for (const auto& [input, code] : cases) EXPECT_EQ(MeshSegmentation::Compute(input).ExitCode, code);
}

TEST(HardMeshes, MeshSegmentation) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // Other hard cases must succeed with each triangle in one segment, as SegmentsOf checks. A
        // feature may be absent, but one that is there must be finite and initialized.
        if (c.Is({"empty"})) {
            EXPECT_EQ(MeshSegmentation::Compute({mesh}).ExitCode, ExitCode::EmptyMesh);
            return;
        }
        mesh.UpdateNormals();
        const Segments segments = SegmentsOf({.Mesh = mesh,
                                              .FeaturesToExtract = AllKinds,
                                              .AngleThreshold = 0.5,
                                              .MergeMaxDistance = c.size,
                                              .FittingTolerance = 1e-3});
        for (const auto& segment : segments) {
            if (!segment.Feature) continue;
            EXPECT_TRUE(IsFinite(segment.Feature->Center) && segment.Feature->IsInitialized());
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
