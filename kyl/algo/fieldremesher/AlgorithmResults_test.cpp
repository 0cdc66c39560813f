// The remesher from end to end.
#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/fieldremesher/Algorithm_internal.h"
#include "kyl/algo/fieldremesher/ExtractEdges.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using Lines = IAlgorithm::Lines;
using Points = std::vector<GPointDouble>;
using std::numbers::pi;

// Remeshes shapes and point clouds and compares the extracted triangles and lines with what
// geometry predicts: counts from area and edge length, distances to the input, closedness and
// volume. Input goes through Solve, which prepares it and then computes the fields; the extraction
// calls come after that and read the state it leaves in the remesher. One of them, the extraction
// of edges, also changes that state when it is given the input mesh, so the order of calls matters
// there. Line results pass through Owned, then are reduced to points, lengths or directions that
// can be compared.
struct Remesher : Algorithm {
    explicit Remesher(const Options& options = {}) : Algorithm(options) {}
    using Algorithm::Convert;
    // Compute runs only if Preprocess succeeded, so false can come from either step. The null is
    // the progress gauge, which both do without.
    bool Solve(const auto& input) { return Preprocess(input, nullptr) && Compute(nullptr); }
};

// Takes over the raw pointer that an extraction returns. A null becomes an exception, so a failed
// extraction ends the test there instead of being dereferenced. The lines are moved out before the
// emptied container is deleted.
Lines Owned(Lines* lines) {
    if (!lines) throw std::runtime_error("no lines");
    return std::move(*std::unique_ptr<Lines>(lines));
}

// The ends and the middles of all segments.
Points PointsOf(const Lines& lines) {
    Points points;
    for (const GMultiLine* line : lines) {
        for (unsigned i = 0; i < line->GetPointCount(); ++i) {
            // The last point pushed is the previous end of the same line, because each middle goes
            // in before its end. A line of 3 points thus gives 5. The middles matter for distance
            // checks: a segment can leave a surface while both its ends lie on it.
            if (i > 0) points.push_back(points.back() + (line->GetPoint(i) - points.back()) * 0.5);
            points.push_back(line->GetPoint(i));
        }
    }
    return points;
}

double LengthOf(const Lines& lines) {
    double length = 0.0;
    for (const GMultiLine* line : lines) length += line->GetLength();
    return length;
}

// Of the lines whose chord is within 5 degrees of running along the unit axis, or square to it.
double ShareAlongOrAcross(const Lines& lines, const GVector3& axis) {
    const auto isAligned = [&](const GMultiLine* line) {
        // Only the first and last point count, so a bent line is judged by its chord. The absolute
        // value makes the line's direction irrelevant.
        const double cosine = std::abs(Dot((line->GetPoints().back() - line->GetPoint(0)).Normalized(), axis));
        // cos 5° is 0.996 and sin 5° is 0.087, so a chord at 3° or at 87° counts and one at 45°
        // doesn't. The axis must have unit length for these limits to hold.
        return cosine > std::cos(pi / 36) || cosine < std::sin(pi / 36);
    };
    // Without lines this is 0/0, a NaN, and each comparison with it fails, so an empty result
    // can't pass as aligned.
    return double(std::ranges::count_if(lines, isAligned)) / lines.size();
}

PointCloud BallOfPoints() {
    PointCloud cloud = Clouds::From(SurfacePoints::Sphere(4000, 1.0));
    // Preprocess refuses a cloud that has no normal table, so the table has to be made before the
    // cloud is handed over.
    cloud.Convert().NormalTableCreate(0.12, nullptr, 0);
    return cloud;
}

// Six directions with a lattice of three make triangles; with the default options ExtractMesh
// returns null. Scale is the wanted edge length in units of the input.
constexpr IAlgorithm::Options Triangles{.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = 0.3, .KnnPoints = 8};

TEST(RemeshedResults, NeedAnInput) {
    Remesher remesher(Triangles);
    // All extractions are joined by "or", so a single one that returns something without a solved
    // input fails the test.
    EXPECT_FALSE(remesher.ExtractNetworkGraph(nullptr) || remesher.ExtractMesh(nullptr) ||
                 remesher.ExtractEdges(nullptr, nullptr, nullptr, nullptr) || remesher.ExtractIsolines(0, nullptr) ||
                 remesher.ExtractConsensusEdges(nullptr) || remesher.ComputeUVParameterization(nullptr));
}

TEST(RemeshedResults, ASphereGetsEvenTriangles) {
    // Generic in the input, since meshes and clouds take different overloads of Preprocess but
    // must meet the same limits.
    const auto check = [](const auto& input, const GPointDouble& centre, int smoothing, double tolerance) {
        IAlgorithm::Options options = Triangles;
        options.SmoothIterations = smoothing;
        Remesher remesher(options);
        ASSERT_TRUE(remesher.Solve(input));
        const Mesh mesh(remesher.ExtractMesh(nullptr));
        ExpectSolid(mesh);
        // The area of the unit sphere divided by that of an equilateral triangle with edge 0.3:
        // 12.57 / 0.039 is about 322. The margin of 48 is some 15 percent.
        EXPECT_NEAR(mesh.GetTriangleCount(), 4 * pi / (0.3 * 0.3 * std::sqrt(3.0) / 4), 48);
        for (const GPointDouble& p : VerticesOf(mesh)) ASSERT_NEAR((p - centre).Length(), 1.0, tolerance);
    };
    // Near 5e6 neighbouring floats are 0.5 apart, more than a whole edge. The tolerance of 0.03
    // can be met only if the coordinates are taken relative to a nearby centre before they become
    // floats, and are moved back in double.
    const GPointDouble far(2e6, 5e6, 0);
    check(Shapes::Moved(Shapes::Sphere(3), GVector3(far)), far, 0, 0.03);
    check(Shapes::Sphere(3), {}, 2, 0.005);  // back on the input
    check(BallOfPoints().Convert(), {}, 0, 0.03);
}

TEST(RemeshedResults, WallsThinnerThanAnEdgeStayClosedAndApart) {
    for (const GPolyhedron& solid : {Shapes::Box({10, 10, 0.5}), Shapes::Cylinder(5.0, 0.3)}) {
        // The edge length of 1.0 is at least twice the wall, so points on one side are nearer to
        // those opposite than to their own neighbours.
        Remesher remesher({.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = 1.0});
        ASSERT_TRUE(remesher.Solve(solid));
        const Mesh mesh(remesher.ExtractMesh(nullptr));
        ExpectSolid(mesh);
        EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
        // The box of volume 50 may end between 40 and 60. If the two walls were drawn together,
        // the volume would drop far below that even with a closed surface.
        EXPECT_NEAR(mesh.Convert().GetVolume() / solid.GetVolume(), 1.0, 0.2);
    }
}

TEST(RemeshedResults, KeepWhatIsThinnerThanAnEdge) {
    const GPolyhedron ball = Shapes::Moved(Shapes::Sphere(3, 0.2), {5.0, 5.0, 2.25});
    for (const GPolyhedron& mesh : {Shapes::Box({20, 0.4, 0.4}), Shapes::Torus(5.0, 0.2), Shapes::Cylinder(0.05, 20),
                                    Shapes::Cylinder(0.23, 10), Shapes::Together(Shapes::Box({10, 10, 2}, 8), ball)}) {
        Remesher remesher({.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = 1.0});
        ASSERT_TRUE(remesher.Solve(mesh));
        const Mesh remeshed(remesher.ExtractMesh(nullptr));
        // The expected Euler number is taken from each input, because it differs: a torus has 0,
        // two separate closed shapes have 4. A handle that closes or a small part that vanishes
        // shows up here.
        ExpectSolid(remeshed, EulerNumber(mesh));
        EXPECT_FALSE(remeshed.Convert().HasSelfIntersection(nullptr, nullptr));
        EXPECT_NEAR(remeshed.ComputeSurface() / mesh.GetSurface(), 1.0, 0.25);
        EXPECT_LT(DistanceBetween(remeshed, mesh), 0.6);
        EXPECT_LT(remeshed.GetTriangleCount(), 1500u);                                     // long ones
        EXPECT_EQ(remeshed.Convert().CountSelectedVertices(), remeshed.GetVertexCount());  // or smoothing skips some
    }
}

TEST(RemeshedResults, NoTriangleFacesInwards) {
    Remesher remesher({.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = 0.1});
    ASSERT_TRUE(remesher.Solve(Shapes::Sphere(2)));
    const Mesh mesh(remesher.ExtractMesh(nullptr));
    // The sphere lies around the origin, so the vector from there to a corner points outwards, and
    // a positive product means that the normal does too.
    for (const Triangle* t : mesh.GetTriangles()) EXPECT_GT(Dot(t->GetNormal(0), t->Corner(0) - GPointDouble()), 0.0);
}

TEST(RemeshedResults, AModelThatIsStoredTwiceGetsAsManyTrianglesForEachCopy) {
    const GPolyhedron ball = Shapes::Sphere(2);
    const auto countFor = [](const GPolyhedron& input) {
        Remesher remesher(Triangles);
        // EXPECT rather than ASSERT, because ASSERT returns without a value and can't be used in a
        // lambda that returns the count.
        EXPECT_TRUE(remesher.Solve(input));
        const Mesh mesh(remesher.ExtractMesh(nullptr));
        ExpectSound(mesh);
        return mesh.GetTriangleCount();
    };
    // The copies coincide in every vertex. If they were merged, or influenced each other, the
    // count would not be exactly double.
    EXPECT_EQ(countFor(Shapes::Together(ball, ball)), 2 * countFor(ball));
}

TEST(RemeshedResults, NoEdgeIsFarTooLong) {
    constexpr double Scale = 0.06186;  // at which flips would make edges of three times that
    Remesher remesher({.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = Scale});
    ASSERT_TRUE(remesher.Solve(Shapes::Tetrahedron()));
    const Mesh mesh(remesher.ExtractMesh(nullptr));
    // The limit is 0.155, below the 0.186 that three times the scale would give. Each edge is
    // measured from corner k to the next, with corner 2 wrapping round to 0.
    for (const Triangle* t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) EXPECT_LT((t->Corner((k + 1) % 3) - t->Corner(k)).Length(), 2.5 * Scale);
}

TEST(RemeshedResults, AHoleOfOneTriangleIsFilledIfWanted) {
    // The predicate says which triangles go. Its first call finds false in isGone and answers
    // true; each later call finds true and answers false, so just one triangle is removed.
    const GPolyhedron pierced = Shapes::Without(
        Shapes::Sphere(2), [isGone = false](const GPointDouble&) mutable { return !std::exchange(isGone, true); });
    for (const bool fill : {true, false}) {
        Remesher remesher({.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = 0.2, .FillHoles = fill});
        ASSERT_TRUE(remesher.Solve(pierced));
        // With filling there must be no free edge left, and without it there must be some: a hole
        // that closes by itself fails the test as well.
        EXPECT_EQ(CountFreeEdges(Mesh(remesher.ExtractMesh(nullptr))) == 0, fill);
    }
}

TEST(RemeshedResults, SmoothingLeavesFreeBordersWhereTheyAre) {
    const auto areaAfter = [](int smoothing) {
        IAlgorithm::Options options{.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = 1.0};
        options.SmoothIterations = smoothing;
        Remesher remesher(options);
        EXPECT_TRUE(remesher.Solve(Shapes::Sheet(20, 20)));
        return Mesh(remesher.ExtractMesh(nullptr)).ComputeSurface();
    };
    // Both areas come from the same remeshing, so only what ten rounds of smoothing add or take
    // away is measured. A border that is pulled inwards would cost area along all four sides.
    EXPECT_NEAR(areaAfter(10), areaAfter(0), 1.0);
}

TEST(RemeshedResults, ACloudKeepsASixteenthOfItsPointsAndClosesOverEdges) {
    PointCloud box = Clouds::From(SurfacePoints::Box(12000));
    box.Convert().NormalTableCreate(0.5, nullptr, 0);
    // No scale is given, so the remesher picks one from the cloud. The vertex count below, 750
    // give or take 100, is what checks that choice.
    Remesher remesher({.RotationalSymmetry = 6, .PositionalSymmetry = 3});
    ASSERT_TRUE(remesher.Solve(box.Convert()));
    const Mesh mesh(remesher.ExtractMesh(nullptr));
    ExpectSolid(mesh);
    EXPECT_NEAR(VerticesOf(mesh).size(), 12000 / 16, 100);
}

TEST(RemeshedResults, DontDependOnThreads) {
    // The whole lambda runs once for each thread count and builds its inputs anew, so the two
    // results share nothing but the code.
    const auto [one, eight] = OnOneAndEightThreads([] {
        const GPolyhedron tube = Shapes::Tube(1.0, 2.0);
        Remesher ofMesh({.Scale = 0.3, .SmoothIterations = 1}), ofRing(Triangles), ofCloud(Triangles);
        EXPECT_TRUE(ofMesh.Solve(tube) && ofRing.Solve(Shapes::Torus(1.0, 0.05)) &&
                    ofCloud.Solve(BallOfPoints().Convert()));
        Lines border;
        // The elements of a braced list are evaluated from left to right. ExtractEdges has
        // therefore filled border before PointsOf reads it; as arguments of an ordinary function
        // call the order would be open.
        return std::vector{PointsOf(Owned(ofMesh.ExtractEdges(&tube, &border, nullptr, nullptr))), PointsOf(border),
                           CornersOf(Mesh(ofRing.ExtractMesh(nullptr))), CornersOf(Mesh(ofCloud.ExtractMesh(nullptr)))};
    });
    const auto isSame = [](const GPointDouble& a, const GPointDouble& b) { return (a - b).equals({}); };
    // Compares lengths and order too: the same points in another sequence count as a difference.
    for (std::size_t i = 0; i < one.size(); ++i) EXPECT_TRUE(std::ranges::equal(one[i], eight[i], isSame));
}

TEST(RemeshedResults, LinesRunAlongAndAroundATube) {
    const GPolyhedron tube = Shapes::Moved(Shapes::Tube(1.0, 3.0), {10, 20, 30});
    constexpr double Scale = 0.36;
    Remesher remesher({.Scale = Scale});
    ASSERT_TRUE(remesher.Solve(tube));
    EXPECT_EQ(remesher.ExtractMesh(nullptr), nullptr);  // of quadrilaterals

    const Lines consensus = Owned(remesher.ExtractConsensusEdges(nullptr));
    EXPECT_GT(ShareAlongOrAcross(consensus, GVector3::ZDir), 0.9);
    // A square lattice has one vertex per Scale² of area and two edges per vertex. The tube's area
    // is 2π · 1 · 3 = 6π, so about 291 edges are due.
    EXPECT_NEAR(consensus.size(), 2 * 6 * pi / (Scale * Scale), 30);
    EXPECT_LT(FarthestFrom(tube, PointsOf(consensus)), 0.3);

    const Lines segments = Owned(remesher.ExtractIsolines(-1.0, nullptr));
    const Lines joined = Owned(remesher.ExtractIsolines(0.02, nullptr));
    EXPECT_GT(ShareAlongOrAcross(segments, GVector3::ZDir), 0.85);
    // Far stricter than the 0.3 for the consensus edges: isolines have to lie on the input's
    // surface, middles of segments included.
    EXPECT_LT(FarthestFrom(tube, PointsOf(segments)), 1e-5);
    // Each of the two families of lines is area / Scale long, together about 105.
    EXPECT_NEAR(LengthOf(segments), 2 * 6 * pi / Scale, 8);
    EXPECT_NEAR(LengthOf(joined), LengthOf(segments), 3);
    // The argument -1.0 leaves separate segments, while 0.02 joins them into long lines. Joining
    // must cut their number to less than a tenth but keep the total length, checked above.
    EXPECT_LT(joined.size() * 10, segments.size());
}

TEST(RemeshedResults, EdgesAreSortedAtTheBorders) {
    // Large, so that single precision would miss it; and at the scale that it gets by itself.
    const GPolyhedron wavy = Shapes::Patch(
        36, 36, [](double u, double v) { return GPointDouble(1e4 * u, 1e4 * v, 500 * std::sin(5 * u + 3 * v)); });
    // The hole gives the sheet a second border loop, which the checks on closed lines below count
    // on.
    const GPolyhedron sheet =
        Shapes::Without(wavy, [](const GPointDouble& p) { return std::hypot(p.x - 5e3, p.y - 5e3) < 2e3; });
    Remesher remesher;
    ASSERT_TRUE(remesher.Solve(sheet));
    Lines border, outer;
    // A leftover line, to see that ExtractEdges empties its output lists even when there is no
    // mesh to clip at.
    border.Add(new GMultiLine);
    // Has to come before the first call with the sheet. That call extends the stored graph, and
    // the count at the end needs this one from before.
    const Lines straight = Owned(remesher.ExtractEdges(nullptr, &border, &outer, nullptr));
    EXPECT_TRUE(border.empty() && outer.empty());
    EXPECT_NEAR(LengthOf(Owned(remesher.ExtractEdges(&sheet, nullptr, nullptr, nullptr))) / LengthOf(straight), 1.0,
                0.15);

    const Lines interior = Owned(remesher.ExtractEdges(&sheet, &border, &outer, nullptr));
    // Must stop the test, as the next line indexes the first three. The rim and the hole come
    // first as closed lines, the others are open.
    ASSERT_GT(border.size(), 20u);
    EXPECT_TRUE(border[0]->IsClosed() && border[1]->IsClosed() && !border[2]->IsClosed());
    // Floats near 1e4 are 0.001 apart, a hundred times this limit, so the points must be placed on
    // the surface in double.
    EXPECT_LT(FarthestFrom(sheet, PointsOf(interior)), 1e-5);
    EXPECT_LT(FarthestFrom(sheet, PointsOf(border)), 1e-5);
    // The outer pieces have to leave the sheet, by 400 at least, but by no more than 2000.
    EXPECT_NEAR(FarthestFrom(sheet, PointsOf(outer)), 1200, 800);
    EXPECT_GT(interior.size(), straight.size() / 2);

    // The graph now includes the extension made by the calls with the sheet. Calling with the
    // sheet again must neither change the results nor lengthen the graph a second time.
    const std::uint32_t extendedOnce = Owned(remesher.ExtractEdges(nullptr, nullptr, nullptr, nullptr)).size();
    Lines again;
    EXPECT_EQ(Owned(remesher.ExtractEdges(&sheet, nullptr, &again, nullptr)).size(), interior.size());
    EXPECT_EQ(again.size(), outer.size());
    EXPECT_EQ(Owned(remesher.ExtractEdges(nullptr, nullptr, nullptr, nullptr)).size(), extendedOnce);
    EXPECT_GT(extendedOnce, straight.size());
}

TEST(RemeshedResults, OneCallFollowsBordersOrACurve) {
    const GPolyhedron sheet = Shapes::Sheet(8, 8);
    const auto extract = [&](const Collection::TableSimpleOf<GMultiLine>& curves, double scale, Thermometer* gauge) {
        // One flag is set only where no curve is given: the borders steer the first call, the
        // curve the second.
        return ExtractEdges(sheet, curves, scale, 0.3, -1.0, 0, true, false, curves.empty(), false, true, true, nullptr,
                            nullptr, gauge);
    };
    Thermometer gauge;
    EXPECT_EQ(ShareAlongOrAcross(Owned(extract({}, 1.0, &gauge)), GVector3::XDir), 1.0);
    EXPECT_NEAR(gauge.GetPosition(), 1.0, 1e-9);

    // The ends run along (8, 6) / 10 = (0.8, 0.6). The middle point lies 0.14 beside that straight
    // line, so the curve has a real corner, which must come back unchanged as a point of some
    // line.
    GMultiLine curve(Points{{0, 1, 0}, {4.1, 3.9, 0}, {8, 7, 0}});
    Collection::TableSimpleOf<GMultiLine> curves;
    curves.Add(&curve);
    const Lines lines = Owned(extract(curves, 1.0, nullptr));
    EXPECT_GT(ShareAlongOrAcross(lines, {0.8, 0.6, 0}), 0.9);
    EXPECT_GE(std::ranges::count(PointsOf(lines), curve.GetPoint(1)), 1);

    const QuietLog quiet;
    EXPECT_EQ(extract({}, 0.0, nullptr), nullptr);
    // Stops late, when most of the work is done: even then the result is null and not a partial
    // set of lines.
    StoppingGauge impatient(0.85);
    EXPECT_EQ(extract({}, 1.0, &impatient), nullptr);
}

TEST(RemeshedResults, ValuesTellTheOffsetFromTheLattice) {
    Remesher remesher({.Scale = 4.0, .AlignToBoundaries = true});
    ASSERT_TRUE(remesher.Solve(Shapes::Sheet(12, 12)));
    const Mesh mesh(remesher.ComputeUVParameterization(nullptr));
    ExpectSound(mesh);
    // Four sides of 12 edges: the result keeps the borders of the input instead of those of the
    // lattice of 4.0.
    EXPECT_EQ(CountFreeEdges(mesh), 48u);
    EXPECT_EQ(mesh.Convert().GetType(), GPolyhedron::FloatValue);
    for (const MeshVertex* v : mesh.Convert().Vertices) {
        // The signed distance to the nearest lattice line in cells, from -0.5 to 0.5. For x = 3 it
        // is 0.75 - 1 = -0.25, and with y = 4, which gives 0, the expected value is 0.25.
        const double u = std::remainder(v->Position.x / 4, 1.0), w = std::remainder(v->Position.y / 4, 1.0);
        ASSERT_NEAR(v->Colour.GetValueFloat(), std::max(std::abs(u), std::abs(w)), 0.02);
    }
}

TEST(RemeshedResults, ConvertTakesAllFacesOrSome) {
    const MatrixXu F(3, {0, 1, 2, 2, 1, 3, 2, 3, 4});
    const MatrixXf V{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0, 2, 0}};
    // Entry 3f + k belongs to the edge from corner k of face f to the next. Entry 1 is 1→2 of the
    // first face and entry 3 is 2→1 of the second, so they name each other. The five INVALID ones
    // are the border.
    const VectorXu opposites{INVALID, 3, INVALID, 1, INVALID, 6, 5, INVALID, INVALID};
    const VertexSet some{1, 2};
    // Once with the neighbours given and once with null, where Convert has to find them itself;
    // both must agree.
    for (const VectorXu* const known : {&opposites, static_cast<const VectorXu*>(nullptr)}) {
        const Mesh all(Remesher::Convert(F, V, {}, known, nullptr)),
            part(Remesher::Convert(F, V, {0, 0, 7}, known, &some));
        ExpectSound(all);
        ExpectSound(part);
        EXPECT_EQ(CountFreeEdges(all), 5u);
        // Without the first face, the given neighbour of entry 3 no longer exists and that edge
        // must become free: 6 edges less the 2 that are shared make 4.
        EXPECT_EQ(CountFreeEdges(part), 4u);
        // Vertices are numbered by first use, 2, 1, 3, 4 here; vertex 0 is in no chosen face and
        // drops out. The offset of 7 is added to each.
        EXPECT_EQ(VerticesOf(part), (Points{{0, 1, 7}, {1, 0, 7}, {1, 1, 7}, {0, 2, 7}}));
    }
}

TEST(RemeshedResults, OfHardMeshes) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        Remesher quads({.Scale = c.size / 3, .Deterministic = false, .SmoothIterations = 1, .PureQuad = true});
        Remesher triangles(
            {.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = c.size / 3, .RemoveNonManifold = true});
        // The list names the inputs that are expected to fail. Without a solution Owned would
        // throw, hence the return.
        if (!c.Succeeds(quads.Solve(mesh.Convert()) && triangles.Solve(mesh.Convert()), {"empty"})) return;
        Lines border, outer;
        const Lines interior = Owned(quads.ExtractEdges(&mesh.Convert(), &border, &outer, nullptr));
        const Lines isolines = Owned(quads.ExtractIsolines(-1.0, nullptr));
        for (const Lines* lines : std::initializer_list<const Lines*>{&interior, &border, &outer, &isolines})
            for (const GMultiLine* line : *lines) ASSERT_TRUE(IsFinite(*line));
        c.ExpectSound(Mesh(triangles.ExtractMesh(nullptr)));
        EXPECT_FALSE(Mesh(quads.ComputeUVParameterization(nullptr)).IsEmpty());
    });
}

TEST(RemeshedResults, OfHardClouds) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        cloud.Convert().NormalTableCreate(c.size / 4, nullptr, 0);
        Remesher quads({.Scale = c.size / 3, .KnnPoints = 6, .SmoothIterations = 1, .PureQuad = true});
        Remesher triangles({.RotationalSymmetry = 6,
                            .PositionalSymmetry = 3,
                            .Scale = c.size / 3,
                            .KnnPoints = 6,
                            .RemoveNonManifold = true});
        if (!c.Succeeds(quads.Solve(cloud.Convert()) && triangles.Solve(cloud.Convert()),
                        {"empty", "one point", "all equal", "on a line", "not finite", "one at 1e13"}))
            return;
        const Mesh mesh(triangles.ExtractMesh(nullptr));
        c.ExpectSound(mesh);
        // Covers all results at once: a single stray point farther than four sizes from the case's
        // origin fails.
        for (const Points& points : {VerticesOf(mesh), PointsOf(Owned(quads.ExtractConsensusEdges(nullptr))),
                                     PointsOf(Owned(quads.ExtractEdges(nullptr, nullptr, nullptr, nullptr)))})
            for (const GPointDouble& p : points) ASSERT_LT((p - c.origin).Length(), 4 * c.size);
        EXPECT_FALSE(mesh.IsEmpty());
        // A cloud has no triangles to cut, so the list is empty but not null, as Owned would throw
        // on null.
        EXPECT_TRUE(Owned(quads.ExtractIsolines(-1.0, nullptr)).empty());
        // Without faces the values are still given at each point, so none may be merged or
        // dropped.
        EXPECT_EQ(VerticesOf(Mesh(quads.ComputeUVParameterization(nullptr))).size(), cloud.Convert().GetNumber());
    });
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
