/*
 * Checks how loose triangles, each with three points of its own, are sewn into polyhedra, and how
 * the readers cope with files that are odd, cut short or damaged. Many tests put points into a
 * list, where three in a row make a triangle, and pass it to the reader in memory; others write a
 * file into a temporary folder and read it back. The pieces that come out are judged by their
 * number, by whether they are closed, and by area or volume. Volume carries a sign, so a solid
 * that faces inwards counts as negative. Several tests shuffle the triangles, because the outcome
 * must not hang on their order. Where the error number starts at -1, a later 0 proves that the
 * reader has set it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <sstream>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/import/ExplodePoly_internal.h"
#include "kyl/io/surface/import/MemorySources.h"
#include "kyl/io/surface/import/MeshLineParser.h"
#include "kyl/platform/Text.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;
using Points = Collection::TableClusterOf<GPointDouble>;

// Format 101 goes with the points in memory, so the path stays empty. The caller keeps the list
// and has to let it live until the call returns. Accuracy is the distance within which corners may
// be joined; with 0.0 the tests rely on equal coordinates.
std::unique_ptr<GPolyhedron::MeshTable> Read(Points& soup, double accuracy, int& err, const std::string& log = {}) {
    return GPolyhedron2::ReadExplodedPoly({}, log, &soup, err, nullptr, 101, accuracy, true);
}

// Every corner lies a little elsewhere in each triangle, and triangles face both ways.
TEST(ReadExplodedPoly, SewsUpWhatLiesWithinTheAccuracy) {
    for (const auto& [name, mesh] : Shapes::ClosedMeshes()) {
        SCOPED_TRACE(name);
        Testing::Random random(5);
        // For a draw of 32 bits, the divisor 2^32 brings it into 0 to 1, so a shift lies between
        // -0.00005 and 0.00005. Two copies of one corner are then at most 0.0001 apart on each
        // axis, or about 0.00017 in space, well within the accuracy of 0.001 used below.
        const auto shift = [&] { return 1e-4 * (double(random()) / 4294967296.0 - 0.5); };
        Points soup;
        for (const Triangle* const t : mesh.Triangles) {
            // Drawn once for each triangle, before its shifts. About one in three has its second
            // and third corner swapped, which turns its face to the other side but leaves its
            // place as it was.
            const bool isTurned = random() % 3 == 0;
            for (const int k : {0, isTurned ? 2 : 1, isTurned ? 1 : 2})
                soup.New(t->Corner(k) + Math::Algebra::GVector3{shift(), shift(), shift()});
        }
        int err = -1;
        const auto pieces = Read(soup, 1e-3, err);
        EXPECT_EQ(err, 0);
        ASSERT_TRUE(pieces);
        double volume = 0.0;
        std::size_t triangles = 0;
        for (const GPolyhedron* const piece : *pieces) {
            EXPECT_EQ(piece->GetBrokenInvariant(), "");
            EXPECT_TRUE(piece->IsClosed());
            EXPECT_EQ(piece->CountSelectedTriangles(), piece->Triangles.size());
            // Taken without sign, since this test leaves open which way a piece faces.
            volume += std::abs(piece->GetVolume());
            triangles += piece->Triangles.size();
        }
        EXPECT_EQ(triangles, mesh.Triangles.size());
        // With several pieces the sum can't be compared: a hollow inside a solid would be added
        // here, whereas the volume of the whole mesh subtracts it.
        if (pieces->size() == 1) {
            // The 1.0 keeps the tolerance from shrinking to nothing for small meshes, as the
            // shifted corners change the volume a little.
            EXPECT_NEAR(volume, std::abs(mesh.GetVolume()), 1e-3 * (1.0 + volume));
        }
    }
}

TEST(ReadExplodedPoly, LeavesOutTrianglesWithoutArea) {
    const Testing::TempFolder folder;
    Points soup;
    // The first and the last triangle lie in the planes z = 0 and z = 1 and share no corner, so
    // they have to come as two pieces once the middle one is gone.
    for (const GPointDouble& p : {GPointDouble(0, 0, 0), GPointDouble(1, 0, 0), GPointDouble(0, 1, 0),  //
                                  GPointDouble(5, 0, 0), GPointDouble(6, 0, 0), GPointDouble(7, 0, 0),  // on a line
                                  GPointDouble(0, 0, 1), GPointDouble(1, 0, 1), GPointDouble(0, 1, 1)})
        soup.New(p);
    int err = 0;
    const auto pieces = Read(soup, 0.0, err, folder / "log.txt");
    ASSERT_TRUE(pieces);
    EXPECT_EQ(pieces->size(), 2u);
    // One triangle was left out, and the error number tells of it although the read itself
    // succeeded.
    EXPECT_EQ(err, 1);
    EXPECT_EQ(
        Testing::ReadText(folder / "log.txt"),
        "This triangle has 3 vertice aligned\n5,0,0\n6,0,0\n7,0,0\nIt has been suppressed from the polyhedron\n\n");
}

// On the edge from a to b, one face has a vertex m, and the other one hasn't.
TEST(ReadExplodedPoly, KeepsAFlatTriangleThatClosesASolid) {
    const GPointDouble a(0, 0, 0), b(2, 0, 0), c(0, 2, 0), d(0, 0, 2), m(1, 0, 0);
    Points soup;
    // The last triangle, a m b, has no area, but its edges are needed. The face a b d has the
    // whole edge from a to b, while a c m and m c b have its two halves. The flat one pairs with
    // all three of them; without it the solid would have a slit there.
    for (const GPointDouble& p : {a, b, d, a, d, c, b, c, d, a, c, m, m, c, b, a, m, b}) soup.New(p);
    int err = -1;
    const auto pieces = Read(soup, 0.0, err);
    // Unlike a flat triangle that stands alone, this one is kept, so nothing is reported and all
    // six triangles remain.
    EXPECT_EQ(err, 0);
    ASSERT_EQ(pieces->size(), 1u);
    EXPECT_EQ((*pieces)[0]->Triangles.size(), 6u);
    EXPECT_TRUE((*pieces)[0]->IsClosed());
}

TEST(ReadExplodedPoly, ArraysOfAllKinds) {
    const float floats[] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0};
    const double doubles[] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0};
    // These indices count from 1, as the call with true says. The third triangle asks for vertex 9
    // of 4 and is dropped, while the other two still form the square.
    const std::uint16_t narrow[] = {1, 2, 3, 1, 3, 4, 1, 2, 9};
    const std::uint32_t wide[] = {0, 1, 2, 0, 2, 3};
    int err = 0;
    // The expected area follows from the number of vertices: four make the whole unit square,
    // three only the half of it below the diagonal.
    const auto expectSquare = [&](const std::unique_ptr<GPolyhedron::MeshTable>& pieces, unsigned vertices) {
        ASSERT_TRUE(pieces && pieces->size() == 1);
        EXPECT_EQ((*pieces)[0]->Vertices.size(), vertices);
        EXPECT_DOUBLE_EQ((*pieces)[0]->GetSurface(), vertices == 4 ? 1.0 : 0.5);
    };
    expectSquare(GPolyhedron::ReadGlPoly(floats, 0, 4, narrow, 0, 3, true, "", err, nullptr, 0.0), 4);
    EXPECT_EQ(err, 1);  // there is no vertex 9
    expectSquare(GPolyhedron::ReadGlPoly(doubles, 1, 4, wide, 1, 2, false, "", err, nullptr, 0.0), 4);
    // Without indices the points are taken in their order, so one triangle uses the first three.
    // The fourth point must not be left in the mesh as a vertex without a triangle.
    expectSquare(GPolyhedron::ReadGlPoly(doubles, 1, 4, nullptr, 0, 1, false, "", err, nullptr, 0.0), 3);

    // Texture coordinates, here the places themselves, go along when a triangle is turned.
    using ExtraData::TriangleUVCoords;
    const float coordinates[] = {0, 0, 1, 0, 1, 1, 0, 1};
    // The second triangle runs 0, 3, 2, that is (0,0), (0,1), (1,1), and so faces down while the
    // first faces up. The reader has to turn it to make them agree.
    const std::uint32_t turned[] = {0, 1, 2, 0, 3, 2};
    const auto pieces =
        GPolyhedron::ReadGlPoly(doubles, 1, 4, turned, 1, 2, coordinates, 0, false, "", err, nullptr, 0.0);
    expectSquare(pieces, 4);
    for (const Triangle* const t : (*pieces)[0]->Triangles) {
        // Both must face up now. As each coordinate pair equals the x and y of its corner, a swap
        // of corners without their coordinates would show at once, with (0,1) standing at the
        // point (1,1).
        EXPECT_GT(t->GetNormal(1).z, 0.99);
        const auto* const uv = static_cast<const TriangleUVCoords*>(
            t->ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleUVCoords>()));
        for (unsigned short k = 0; k < 3; ++k)
            EXPECT_EQ(GPointDouble(uv->GetCoords(k).x, uv->GetCoords(k).y, 0), t->Corner(k));
    }
}

TEST(ReadExplodedPoly, SurfacesThatLieOnEachOtherStayWhole) {
    // The second mesh is taken by value, so it can be inverted here without a change to the one
    // the caller holds.
    const auto with = [](const GPolyhedron& a, GPolyhedron b, bool isTurned) {
        if (isTurned) b.Invert(0);
        return Shapes::Together(a, b);
    };
    // A case has either closed pieces or open ones but not both, since the check below asks the
    // same of every piece. The cavity counts as a piece of its own, which gives three in the last
    // case: the outer ball, the cavity's wall and the core.
    const struct {
        const char* What;
        GPolyhedron Mesh;
        std::size_t Closed, Open;  // pieces
        unsigned Orders;           // in which the triangles may come; solids in each other come one by one
    } cases[] = {
        {"two sides of a sheet", with(Shapes::Sheet(6, 6), Shapes::Sheet(6, 6), true), 0, 2, 8},
        {"cubes with a common face", with(Shapes::GriddedCube(3), Shapes::GriddedCube(3, 1.0, {1, 0, 0}), false), 2, 0,
         8},
        {"blocks of two heights with one base", with(Shapes::Box({1, 1, 1}, 1), Shapes::Box({1, 1, 2}, 1), false), 2, 0,
         1},
        {"a cavity and the core that fills it",
         with(with(Shapes::Sphere(3, 2.0), Shapes::Sphere(2), true), Shapes::Sphere(2), false), 3, 0, 8},
    };
    for (const auto& [what, mesh, closed, open, orders] : cases) {
        // Only pointers are shuffled later on. The mesh keeps its own order and goes on owning the
        // triangles.
        std::vector<const Triangle*> triangles(mesh.Triangles.begin(), mesh.Triangles.end());
        for (unsigned seed = 0; seed < orders; ++seed) {
            SCOPED_TRACE(what + std::to_string(seed));
            Points soup;
            for (const Triangle* const t : triangles)
                for (int k = 0; k < 3; ++k) soup.New(t->Corner(k));
            int err = -1;
            const auto pieces = Read(soup, 0.0, err);
            EXPECT_EQ(err, 0);
            std::size_t count = 0;
            for (const GPolyhedron* const piece : *pieces) {
                EXPECT_EQ(piece->GetBrokenInvariant(), "");
                // Pieces sewn together across the surfaces they share would differ in number, or
                // be open where a solid is expected.
                EXPECT_EQ(piece->IsClosed(), closed > 0);
                count += piece->Triangles.size();
            }
            // Triangles that cover each other belong to different surfaces here, so none may be
            // thrown away as a repeat.
            EXPECT_EQ(count, triangles.size());
            EXPECT_EQ(pieces->size(), closed + open);
            if (closed > 0) {  // as one mesh, each solid has vertices of its own
                Cloud::GCloud cloud;
                // A deviation of -1 must not reduce anything: the vertex count has to match that
                // of the mesh exactly. Corners at the same place count once for each solid, both
                // in the mesh and in the cloud that is filled along with it.
                const auto whole = GPolyhedron2::ReadExplodedPolyAndReduce({}, {}, &soup, err, nullptr, 101, 0.0, -1.0,
                                                                           0, &cloud, nullptr, nullptr, nullptr);
                EXPECT_EQ((*whole)[0]->Vertices.size(), mesh.Vertices.size());
                EXPECT_EQ(cloud.GetNumber(), mesh.Vertices.size());
            }
            // Shuffled at the end of a round, so the first round sees the triangles in the order
            // of the mesh, where neighbours tend to follow each other.
            std::ranges::shuffle(triangles, Testing::Random(seed));
        }
    }
}

// Some programs write facets twice, or a back for each.
TEST(ReadExplodedPoly, SolidsWithRepeatedTrianglesComeOnce) {
    const Testing::TempFolder folder;
    // Copies and Backs are added to the triangle itself. With 2 and 3, a chosen triangle comes six
    // times: three facing as in the solid and three facing the other way.
    const struct {
        const char* What;
        std::size_t Copies, Backs;  // of every n-th triangle
        unsigned Every;
    } cases[] = {
        {"all twice", 1, 0, 1},
        {"some twice", 1, 0, 30},
        {"all with backs", 0, 1, 1},
        {"some with backs", 0, 1, 30},
        {"several of both", 2, 3, 7},
        {"some with a copy and a back", 1, 1, 30},
        {"all with a copy and a back", 1, 1, 1},
    };
    for (const auto& [what, copies, backs, every] : cases) {
        for (const GPolyhedron& solid : {Shapes::Sphere(3), Shapes::Torus(), Shapes::Cube()}) {
            std::vector<std::array<GPointDouble, 3>> triangles;
            for (const Triangle* const t : solid.Triangles) {
                const GPointDouble &a = t->Corner(0), &b = t->Corner(1), &c = t->Corner(2);
                triangles.push_back({a, b, c});
                // Triangle 0 passes whatever the step, so even a mesh with fewer than 30 triangles
                // gets at least one repeat.
                if (t->TableIndex % every != 0) continue;
                // The copy starts at another corner but runs the same way round, so comparing
                // corners one by one doesn't find it. The back, with two corners swapped, runs the
                // other way.
                triangles.insert(triangles.end(), copies, {b, c, a});
                triangles.insert(triangles.end(), backs, {b, a, c});
            }
            for (unsigned seed = 0; seed < 4; ++seed) {
                SCOPED_TRACE(what + std::to_string(seed));
                // Each triangle gets three points of its own, so the file is built from corners
                // that nothing ties together.
                std::vector<GPointDouble> points;
                std::vector<Shapes::Corners> corners;
                for (const auto& [a, b, c] : triangles) {
                    const auto first = unsigned(points.size());
                    points.insert(points.end(), {a, b, c});
                    corners.push_back({first, first + 1, first + 2});
                }
                ASSERT_EQ(Shapes::FromArrays(points, corners).SaveStlBin(folder / "solid.stl", nullptr), 0);
                // Once as it is and once with a reduction so slight that the shape can't change
                // noticeably. Both ways have to get rid of the repeats.
                for (const double deviation : {-1.0, 1e-9}) {
                    int err = -1;
                    const auto pieces = GPolyhedron::ReadExplodedPolyAndReduce(folder / "solid.stl", {}, err, nullptr,
                                                                               4, 0.0, deviation, 1, nullptr, nullptr);
                    EXPECT_EQ(err, 0);
                    ASSERT_EQ(pieces->size(), 1u);
                    EXPECT_TRUE((*pieces)[0]->IsClosed());
                    // The sign matters: the solid must face outwards even where backs are as many
                    // as fronts. The tolerance leaves room for the single precision of a binary
                    // STL.
                    EXPECT_NEAR((*pieces)[0]->GetVolume(), solid.GetVolume(), 1e-5);
                }
                std::ranges::shuffle(triangles, Testing::Random(seed));
            }
        }
    }
}

// One stands against another where that holds the third: there each has a face of its own.
TEST(ReadExplodedPoly, ThreeSolidsThatMeetStayClosed) {
    const GPolyhedron solids[] = {Shapes::GriddedCube(2, 2.0), Shapes::Cube(1.0, {1, 0, 0}),
                                  Shapes::Cube(1.0, {2, 0, 0})};
    // It has to start in ascending order: next_permutation reports false when it wraps round to
    // that order, so the loop runs through all six orders and then stops.
    std::array order{0, 1, 2};
    do {
        SCOPED_TRACE(testing::Message() << order[0] << order[1] << order[2]);
        Points soup;
        for (const int i : order)
            for (const Triangle* const t : solids[i].Triangles)
                for (int k = 0; k < 3; ++k) soup.New(t->Corner(k));
        int err = -1;
        const auto pieces = Read(soup, 0.0, err);
        ASSERT_EQ(pieces->size(), 3u);
        for (const GPolyhedron* const piece : *pieces) EXPECT_TRUE(piece->IsClosed());
    } while (std::ranges::next_permutation(order).found);
}

// In their common wall, it lies on the other one's face as a copy does.
TEST(ReadExplodedPoly, SolidsWallToWallStayClosedThoughATriangleIsTurned) {
    const GPolyhedron both = Shapes::Together(Shapes::Cube(), Shapes::Cube(1.0, {1, 0, 0}));
    // One run for each triangle of the two cubes, in the common wall as well as elsewhere, always
    // with that one alone turned.
    for (std::uint32_t turned = 0; turned < both.Triangles.size(); ++turned) {
        SCOPED_TRACE(turned);
        Points soup;
        // The turned triangle gives its corners as 2, 1, 0. It keeps its place and faces the other
        // way.
        for (const Triangle* const t : both.Triangles)
            for (int k = 0; k < 3; ++k) soup.New(t->Corner(t->TableIndex == turned ? 2 - k : k));
        int err = -1;
        const auto pieces = Read(soup, 0.0, err);
        double volume = 0.0;
        for (const GPolyhedron* const piece : *pieces) volume += piece->GetVolume();
        // Each cube has a volume of 1. A cube that faced inwards would take 1 away, and a triangle
        // lost or left turned would shift the sum as well.
        EXPECT_NEAR(volume, 2.0, 1e-9);
    }
}

TEST(ReadExplodedPoly, SheetsThatMeetInAnEdgeComeOnce) {
    Points soup;
    // Three triangles share the edge from (0,0,0) to (1,0,0), and each is written twice, so six
    // meet there. The tips lie in different directions, so only the copies are repeats.
    for (int copy = 0; copy < 2; ++copy)
        for (const GPointDouble& tip : {GPointDouble(0, 1, 0), GPointDouble(0, -1, 1), GPointDouble(0, -1, -1)})
            for (const GPointDouble& p : {GPointDouble(0, 0, 0), GPointDouble(1, 0, 0), tip}) soup.New(p);
    int err = -1;
    const auto pieces = Read(soup, 0.0, err);
    std::size_t triangles = 0;
    for (const GPolyhedron* const piece : *pieces) triangles += piece->Triangles.size();
    // How the three are divided into pieces is left open; only their number is fixed.
    EXPECT_EQ(triangles, 3u);
}

TEST(ReadExplodedPoly, AHollowSolidWithBacksStaysHollow) {
    // The inner ball faces inwards, so that its volume is subtracted from that of the outer one.
    GPolyhedron cavity = Shapes::Sphere(2);
    cavity.Invert(0);
    const GPolyhedron solid = Shapes::Together(Shapes::Sphere(2, 2.0), cavity);
    GPolyhedron back(solid);
    back.Invert(0);
    // With the backs first, the first triangle at each place is the wrong one, so simply keeping
    // what comes first would turn the solid inside out.
    const GPolyhedron frontsFirst = Shapes::Together(solid, back), backsFirst = Shapes::Together(back, solid);
    // In the last case two such solids stand side by side: with a radius of 2, one reaches from -2
    // to 2 and the other from 3 to 7. One has its fronts first and the other its backs.
    const std::pair<GPolyhedron, int> cases[] = {
        {frontsFirst, 1}, {backsFirst, 1}, {Shapes::Together(frontsFirst, Shapes::Moved(backsFirst, {5, 0, 0})), 2}};
    for (const auto& [both, count] : cases) {
        Points soup;
        for (const Triangle* const t : both.Triangles)
            for (int k = 0; k < 3; ++k) soup.New(t->Corner(k));
        int err = -1;
        double volume = 0.0;
        const auto pieces = Read(soup, 0.0, err);
        for (const GPolyhedron* const piece : *pieces) volume += piece->GetVolume();
        // Twice the radius gives eight times the volume, and the cavity takes one away, which
        // leaves 7 for each solid. If the cavity faced the wrong way, it would be 8 + 1 = 9.
        EXPECT_NEAR(volume, 7.0 * count * Shapes::Sphere(2).GetVolume(), 1e-9);
    }
}

TEST(ReadExplodedPoly, SolidsWallToWallWithBacksStayClosed) {
    for (const bool backsFirst : {false, true}) {
        Points soup;
        // The cubes stand in a row, so at x = 1 and x = 2 every triangle of the wall is there four
        // times: a front and a back from each of the two neighbours.
        for (const double x : {0.0, 1.0, 2.0}) {
            const GPolyhedron cube = Shapes::Cube(1.0, {x, 0, 0});
            GPolyhedron back(cube);
            back.Invert(0);
            for (const GPolyhedron* const side : {backsFirst ? &back : &cube, backsFirst ? &cube : &back})
                for (const Triangle* const t : side->Triangles)
                    for (int k = 0; k < 3; ++k) soup.New(t->Corner(k));
        }
        int err = -1;
        const auto pieces = Read(soup, 0.0, err);
        ASSERT_EQ(pieces->size(), 3u);
        for (const GPolyhedron* const piece : *pieces) {
            EXPECT_TRUE(piece->IsClosed());
            // The volume is 1 and not -1 in both orders, so it doesn't matter whether a cube's
            // fronts or its backs were read first.
            EXPECT_NEAR(piece->GetVolume(), 1.0, 1e-9);
        }
    }
}

// Four facets meet at each edge of the hole.
TEST(ReadExplodedPoly, SolidsWithBacksRoundAHoleStayApart) {
    Points soup;
    // A grid of three by three cubes, column i % 3 and row i / 3. Number 4, at (1, 1), is left
    // out, so that eight cubes surround a hole.
    for (int i = 0; i < 9; ++i) {
        if (i == 4) continue;
        const GPolyhedron cube = Shapes::Cube(1.0, {double(i % 3), double(i / 3), 0});
        // Each triangle is followed at once by its back, with corners 1 and 2 swapped.
        for (const Triangle* const t : cube.Triangles)
            for (const int k : {0, 1, 2, 0, 2, 1}) soup.New(t->Corner(k));
    }
    int err = -1;
    const auto pieces = Read(soup, 0.0, err);
    // Neighbours may not be joined through the walls they share or across the edges of the hole,
    // so each cube comes back as its own closed piece.
    ASSERT_EQ(pieces->size(), 8u);
    for (const GPolyhedron* const piece : *pieces) EXPECT_TRUE(piece->IsClosed());
}

// As pipes do under a terrain.
TEST(ReadExplodedPoly, ASolidWithBacksUnderOrOverASheetComesOnce) {
    const GPolyhedron cube = Shapes::Cube();
    GPolyhedron back(cube);
    back.Invert(0);
    // The sheet covers x and y from -2 to 2, so it reaches past the cube on all sides, once above
    // it and once below. Together with both ways of facing, this gives four cases.
    for (const double height : {5.0, -5.0}) {
        for (const bool isTurned : {false, true}) {
            GPolyhedron sheet = Shapes::Moved(Shapes::Sheet(4, 4), {-2, -2, height});
            if (isTurned) sheet.Invert(0);
            const GPolyhedron all = Shapes::Together(Shapes::Together(cube, back), sheet);
            Points soup;
            for (const Triangle* const t : all.Triangles)
                for (int k = 0; k < 3; ++k) soup.New(t->Corner(k));
            int err = -1;
            std::size_t count = 0;
            const auto pieces = Read(soup, 0.0, err);
            for (const GPolyhedron* const piece : *pieces) count += piece->Triangles.size();
            // The backs of the cube are gone, while the open sheet, which has no backs, keeps all
            // its triangles.
            EXPECT_EQ(count, cube.Triangles.size() + sheet.Triangles.size()) << height << isTurned;
        }
    }
}

// The mesh of a room faces inwards, and that of a pillar in it outwards. Only the file knows. But of a block, the two
// largest faces are turned over, and so is most of a hollow ball. Another one is inside out but for a single triangle,
// and stays so.
TEST(ReadExplodedPoly, SolidsFaceOutwardsIfManyOfTheirTrianglesDisagree) {
    const Testing::TempFolder folder;
    GPolyhedron block = Shapes::GriddedCube(6), hollow = Shapes::Sphere(2, 0.3);
    // On the cube this turns only top and bottom, a third of the triangles. After the stretch
    // below, they make up 162 of 165.6 units of area, so the faces that are wrong are few by
    // number but nearly everything by area.
    for (Triangle* const t : block.Triangles)
        if (std::abs(t->GetNormal(1).z) > 0.5) t->Invert(0);
    block = Shapes::Mapped(block, [](const GPointDouble& p) { return GPointDouble(9 * p.x + 5, 9 * p.y, 0.1 * p.z); });
    hollow.Invert(0);
    const GPolyhedron ball = Shapes::Together(Shapes::Sphere(2), hollow);
    GPolyhedron mixed = Shapes::Moved(ball, {0, 0, 5});
    // Three of four triangles are turned, in the outer surface and in the cavity alike, so the
    // majority is wrong but still in disagreement with the rest.
    for (Triangle* const t : mixed.Triangles)
        if (t->TableIndex % 4 != 0) t->Invert(0);
    GPolyhedron inverted = Shapes::Moved(ball, {0, 0, 9});
    // All triangles face the wrong way, and then the first is turned back. A single dissenter
    // isn't enough to have the solid turned, so it is expected to keep its negative volume.
    inverted.Invert(0);
    inverted.Triangles[0]->Invert(0);
    // The cavity has a radius of 0.3, and 0.3 cubed is 0.027 of the ball around it.
    const double volume = Shapes::Sphere(2).GetVolume() * (1 - 0.027);
    for (const bool isInsideOut : {false, true}) {
        GPolyhedron room = ball;
        if (isInsideOut) room.Invert(0);
        const GPolyhedron all = Shapes::Together(Shapes::Together(room, block), Shapes::Together(mixed, inverted));
        ASSERT_EQ(all.SaveStlBin(folder / "solids.stl", nullptr), 0);
        int err = -1;
        const auto pieces = GPolyhedron::ReadExplodedPoly(folder / "solids.stl", {}, err, nullptr, 4, 0.0, true);
        // The room, the mixed ball and the inverted ball have an outer surface and a cavity each,
        // which makes six, and the block is the seventh.
        ASSERT_EQ(pieces->size(), 7u);
        double sum = 0.0;
        for (const GPolyhedron* const piece : *pieces) sum += piece->GetVolume();
        // The mixed ball is put right and adds its volume, the inverted one subtracts the same, so
        // they cancel. There remain the block with 9 * 9 * 0.1 = 8.1 and the room, whose sign is
        // that of the file.
        EXPECT_NEAR(sum, (isInsideOut ? -1.0 : 1.0) * volume + 8.1, 1e-4);
    }
}

// One face with the corners (0,0,0), (1,0,0) and (1,1,0), and no end after it. Tests append a
// fourth corner, closing words or nothing at all.
const std::string Dxf =
    "0\nSECTION\n0\n3DFACE\n8\nlayer\n10\n0\n20\n0\n30\n0\n11\n1\n21\n0\n31\n0\n12\n1\n22\n1\n32\n0\n";
// The fourth corner, (0,1,0), completes the unit square. The OFF header promises four vertices and
// one face but is followed by the vertices only, so that each test can add faces of its own.
const std::string Fourth = "13\n0\n23\n1\n33\n0\n", Off = "OFF\n4 1 0\n0 0 0\n1 0 0\n1 1 0\n0 1 0\n";

TEST(ReadExplodedPoly, TextFormats) {
    const Testing::TempFolder folder;
    const std::string path = folder / "mesh";
    // In the case of bad faces, only the last survives: the others name a vertex that isn't there,
    // lack a corner or have just two. That case and the coloured one list more faces than their
    // header promises, and these are read all the same. The five corners make a square with a roof
    // on top, 1 + 0.25 in area.
    const struct {
        const char* What;
        unsigned Format;
        std::string Text;
        double Area;  // 0: no mesh
    } cases[] = {
        {"DXF, four corners", 1, Dxf + Fourth + "0\nEOF\n", 1.0},
        {"DXF, three corners", 1, Dxf + "0\nEOF\n", 0.5},
        {"DXF breaks off", 1, Dxf, 0.0},
        {"OFF, four corners", 8, Off + "4 0 1 2 3\n", 1.0},
        {"OFF, three corners", 8, Off + "3 0 1 2\n", 0.5},
        {"OFF, bad faces", 8, Off + "3 0 1 9\n3 0 1\n2 0 1\n3 0 2 3\n", 0.5},
        {"OFF, coloured faces", 8, Off + "3 0 1 2 255 0 0\n3 0 2 3 7\n", 1.0},
        {"OFF, remarks", 8, "OFF 5 1 0 # a house\n\n0 0 0\n1 0 0\n# roof\n1 1 0\n0.5 1.5 0\n0 1 0\n\n5 0 1 2 3 4",
         1.25},
        {"not OFF", 8, "on\n" + Off, 0.0},
        {"STL, a damaged facet", 4,
         "solid\nfacet\nouter loop\nvertex 0 0\nvertex 1 0 0\nvertex 0 1 0\nendloop\nendfacet\nfacet\nouter loop\n"
         "vertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\nendloop\nendfacet\nendsolid\n",
         0.5},
        {"STL, a byte order mark before a vertex", 4, "\xEF\xBB\xBFvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\n", 0.5},
        {"text, but no STL", 4, "And when he had opened the seventh seal, " + std::string(400, '.'), 0.0},
        {"PLY, five corners", 9,
         "ply\nelement vertex 5\nproperty float x\nproperty float y\nproperty float z\nelement face 1\nproperty list "
         "uchar int vertex_index\nend_header\n0 0 0\n1 0 0\n1 1 0\n0.5 1.5 0\n0 1 0\n5 0 1 2 3 4\n",
         1.25},
        {"PLY without faces", 9,
         "ply\nelement vertex 1\nproperty float x\nproperty float y\nproperty float z\nend_header\n0 0 0\n", 0.0},
    };
    for (const auto& [what, format, text, area] : cases) {
        SCOPED_TRACE(what);
        Testing::WriteText(path, text);
        int err = 0;
        const auto pieces = GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, format, 0.0, true);
        // A text without a usable face gives no table at all rather than an empty one, and it
        // doesn't throw.
        ASSERT_EQ(pieces != nullptr, area != 0.0);
        if (pieces) {
            EXPECT_DOUBLE_EQ((*pieces)[0]->GetSurface(), area);
        }
    }
    int err = 0;
    for (const unsigned format : {1u, 2u, 3u, 4u, 5u, 6u, 8u, 9u})
        EXPECT_THROW(GPolyhedron::ReadExplodedPoly(folder / "missing", "", err, nullptr, format, 0.0, true),
                     Exception::EFileError::E_ImpossibleToOpenFile);
    // The first 20 characters end after "1 0 ", so the second vertex becomes "1 0 x", with a
    // letter in place of its last number.
    Testing::WriteText(path, Off.substr(0, 20) + "x\n");
    EXPECT_THROW(GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, 8, 0.0, true),
                 Exception::EFileError::E_SyntaxError);
    // The file exists, so it is the format number 7 that is refused here.
    EXPECT_THROW(GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, 7, 0.0, true),
                 Exception::EFileError::E_UnknownFormat);

    ASSERT_EQ(Shapes::Sphere(2).SaveStlBin(path, nullptr), 0);
    const std::string whole = Testing::ReadText(path);
    // The beginning with the number of triangles is kept, but half of the bytes are missing, so
    // the file promises more than it holds.
    Testing::WriteText(path, whole.substr(0, whole.size() / 2));
    EXPECT_THROW(GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, 4, 0.0, true),
                 Exception::EFileError::E_PrematureEOF);
    // The faces come as strips, which has to raise an error instead of passing for a mesh without
    // faces.
    Testing::WriteText(path,
                       "ply\nformat ascii 1.0\nelement vertex 3\nproperty float x\nproperty float y\nproperty float "
                       "z\nelement tristrips 1\nproperty list int int vertex_indices\nend_header\n0 0 0\n1 0 0\n0 1 "
                       "0\n3 0 1 2\n");
    EXPECT_THROW(GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, 9, 0.0, true),
                 Exception::EFileError::E_FileError);
}

// But not of closing words that some writers leave out.
TEST(ReadExplodedPoly, TellsOfFacesThatATextLacks) {
    const Testing::TempFolder folder;
    ASSERT_EQ(Shapes::Sheet(3, 3).SaveStl(folder / "stl", nullptr), 0);
    ASSERT_EQ(Shapes::Sheet(3, 3).SaveMsh(folder / "msh", 0, nullptr), 0);
    ASSERT_EQ(Shapes::Sheet(3, 3).SaveMsh(folder / "msh", 1, nullptr), 0);
    const std::string stl = Testing::ReadText(folder / "stl"), msh = Testing::ReadText(folder / "msh");
    const std::string off = "OFF\n4 2 0\n0 0 0\n1 0 0\n1 1 0\n0 1 0\n3 0 1 2\n3 0 2 3\n";
    const std::string dxf = Dxf + Fourth + Dxf + Fourth + "0\nENDSEC\n0\nEOF\n";
    const struct {
        unsigned Format;
        std::string Text, End;  // which is cut off
        // Whether the error number has to stay 0. A text that isn't whole still gives a mesh of
        // the faces before the cut, with the loss reported. For DXF the last 0 before ENDSEC
        // decides: while it is there, the face before it counts as finished.
        bool IsWhole;
    } cases[] = {{4, stl, "", true},
                 {4, stl, "endsolid", true},
                 {4, stl.substr(0, stl.rfind("endsolid")) + "end solid", "", true},
                 {4, stl, "acet\nendsolid", false},
                 {4, stl, "endfacet", false},
                 {4, stl, "\n    endloop", false},
                 {4, stl, "ter loop", false},
                 {4, stl, "normal", false},
                 {6, msh, "", true},
                 {6, msh, "\n", false},
                 {6, msh, "Face_Count", false},
                 {8, off, "", true},
                 {8, off, "3 0 2 3", false},
                 {1, dxf, "", true},
                 {1, dxf, "ENDSEC", true},
                 {1, dxf, "0\nENDSEC", false}};
    for (const auto& [format, text, end, isWhole] : cases) {
        // Cuts at the last place where the end is found. The search begins two characters before
        // the end of the text, so for "\n" it passes over a final line break and takes away the
        // whole last line: "a\nb\n" becomes "a".
        Testing::WriteText(folder / "mesh", end.empty() ? text : text.substr(0, text.rfind(end, text.size() - 2)));
        int err = 0;
        EXPECT_TRUE(GPolyhedron::ReadExplodedPoly(folder / "mesh", "", err, nullptr, format, 0.0, true));
        EXPECT_EQ(err == 0, isWhole) << format << ' ' << end;
    }
}

TEST(ReadExplodedPoly, SurvivesDamagedFiles) {
    const Testing::TempFolder folder;
    const Testing::QuietLog quiet;
    std::string binary = "OFF BINARY\n";
    // Appends the bytes as they lie in memory, so the type of the loop variable decides the size.
    // The loops below name 32-bit types for that reason, although their lists hold plain int
    // constants.
    const auto add = [&](auto value) { binary.append(reinterpret_cast<const char*>(&value), sizeof value); };
    for (const std::uint32_t count : {4, 2, 0}) add(count);
    for (const float c : {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0}) add(c);
    // Each face is the number of its corners followed by their indices, here two triangles that
    // make the unit square.
    for (const std::uint32_t i : {3, 0, 1, 2, 3, 0, 2, 3}) add(i);
    const GPolyhedron square = Shapes::Sheet(1, 1);
    // All formats are saved under the same name, so the text has to be read back before the next
    // one overwrites it.
    const auto saved = [&](auto save) {
        (square.*save)(folder / "mesh", nullptr);
        return Testing::ReadText(folder / "mesh");
    };
    const struct {
        unsigned Format;
        std::string Text;
    } files[] = {{4, saved(&GPolyhedron::SaveStl)},
                 {4, saved(&GPolyhedron::SaveStlBin)},
                 {9, saved(&GPolyhedron::SaveAsciiPly)},
                 {9, saved(&GPolyhedron::SaveBinaryPly)},
                 {1, Dxf + Fourth + "0\nEOF\n"},
                 {8, Off + "4 0 1 2 3\n"},
                 {8, binary}};
    for (const auto& [format, text] : files) {
        const auto read = [&, f = format](const std::string& path) -> std::unique_ptr<GPolyhedron::MeshTable> {
            int err = 0;
            // For a damaged file, an exception of the file error family is a fair answer and
            // counts as no mesh. Anything else that is thrown passes on and isn't hidden.
            try {
                return GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, f, 0.0, true);
            } catch (const Exception::EFileError::E_FileError&) {
                return nullptr;
            }
        };
        Testing::WriteText(folder / "mesh", text);
        const auto whole = read(folder / "mesh");
        // The undamaged file must read well first. Otherwise the damaged ones could all be turned
        // away at the start and prove nothing.
        ASSERT_TRUE(whole);
        EXPECT_DOUBLE_EQ((*whole)[0]->GetSurface(), 1.0);
        Testing::ForEachDamage(folder / "mesh", read);
    }
}

TEST(ExplodePoly, PiecesComeLargestFirst) {
    // A triangle that touches a sheet in one vertex.
    GPolyhedron mesh =
        Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {-1, 0, 0}, {-1, -1, 0}, {9, 9, 9}},
                           {{0, 4, 5}, {0, 1, 2}, {0, 2, 3}});
    // The small piece is listed first in the mesh, so the order of the result can't just be that
    // of the triangles.
    const auto pieces = Details::ExplodePoly(mesh);
    // The pieces take over the contents, and the mesh is left empty. That is why a second call at
    // the end has nothing to give and returns null.
    EXPECT_TRUE(mesh.Triangles.empty() && mesh.Vertices.empty());
    ASSERT_TRUE(pieces && pieces->size() == 2);
    EXPECT_EQ((*pieces)[0]->Triangles.size(), 2u);
    // The two pieces have 4 + 3 = 7 vertices. The one they touched in is there twice, and the
    // unused point (9,9,9) is in neither.
    EXPECT_EQ((*pieces)[0]->Vertices.size(), 4u);
    EXPECT_EQ((*pieces)[1]->Vertices.size(), 3u);
    for (const GPolyhedron* const piece : *pieces) EXPECT_EQ(piece->GetBrokenInvariant(), "");
    EXPECT_FALSE(Details::ExplodePoly(mesh));
}

TEST(ReadExplodedPoly, ReducesWhileItReads) {
    const Testing::TempFolder folder;
    const GPolyhedron sphere = Shapes::Sphere(5, 100.0), sheet = Shapes::Sheet(20, 20);
    ASSERT_EQ(sphere.SaveStlBin(folder / "sphere.stl", nullptr) + sheet.SaveStlBin(folder / "sheet.stl", nullptr), 0);
    const auto read = [&](const char* name, double deviation, int flags) {
        int err = -1;
        auto pieces = GPolyhedron::ReadExplodedPolyAndReduce(folder / name, {}, err, nullptr, 4, 0.0, deviation, flags,
                                                             nullptr, nullptr);
        // EXPECT and not ASSERT, because ASSERT returns without a value and so can't stand in a
        // function that returns a mesh.
        EXPECT_EQ(pieces->size(), 1u);
        EXPECT_EQ((*pieces)[0]->GetBrokenInvariant(), "");
        EXPECT_EQ((*pieces)[0]->CountSelectedTriangles(), (*pieces)[0]->Triangles.size());
        // Moved out of the table, which is destroyed on return.
        return GPolyhedron(std::move(*(*pieces)[0]));
    };
    for (const auto& [asked, flags] : {std::pair(1.0, 1), {1.0, 6}, {0.0, 16}}) {
        const GPolyhedron mesh = read("sphere.stl", asked, flags);
        // The box round the sphere has sides of 200 and so a diagonal of about 346.4. When 0 is
        // asked for, a deviation of about 0.346 is expected.
        const double deviation = asked > 0.0 ? asked : 0.2 * std::sqrt(3.0);  // a thousandth of the box
        double depth = 0.0;
        // The middle of a triangle lies below the sphere, and its distance from the centre is a
        // third of the length of the sum of its corners. The deepest triangle shows how much
        // deviation was really used.
        for (const Triangle* const t : mesh.Triangles)
            depth = std::max(depth,
                             100.0 - Math::Algebra::GVector3(t->Corner(0) + t->Corner(1) + t->Corner(2)).Length() / 3);
        // Checked from both sides: the reduction may not go much beyond what was asked, nor leave
        // much of it unused.
        EXPECT_NEAR(depth, deviation, 0.2 * deviation);
        EXPECT_TRUE(mesh.IsClosed());
    }
    const GPolyhedron flat = read("sheet.stl", 0.1, 0);
    // A flat sheet can lose triangles without any change of shape, so the area has to stay exact
    // while the number falls.
    EXPECT_NEAR(flat.GetSurface(), 400.0, 1e-9);
    EXPECT_LT(flat.Triangles.size(), 300u);
}

TEST(ReadExplodedPoly, ReducesMeshesWithValuesInTheEnd) {
    const Testing::TempFolder folder;
    GPolyhedron sphere = Shapes::Sphere(5, 100.0);
    sphere.SetType(GPolyhedron::FloatValue);
    // Every vertex has the same value, so whatever vertices the reduction keeps or makes anew must
    // have it too. A value that was lost or reset would stand out.
    for (MeshVertex* const v : sphere.Vertices) v->Colour.SetValueFloat(7.0f);
    ASSERT_EQ(sphere.SaveMsh(folder / "sphere.msh", 0, nullptr), 0);
    int err = -1;
    const auto pieces = GPolyhedron::ReadExplodedPolyAndReduce(folder / "sphere.msh", {}, err, nullptr, 6, 0.0, 1.0, 1,
                                                               nullptr, nullptr);
    ASSERT_EQ(pieces->size(), 1u);
    EXPECT_LT((*pieces)[0]->Triangles.size(), sphere.Triangles.size() / 10);
    EXPECT_TRUE((*pieces)[0]->IsClosed());
    for (const MeshVertex* const v : (*pieces)[0]->Vertices) ASSERT_EQ(v->Colour.GetValueFloat(), 7.0f);
}

TEST(ReadExplodedPoly, ReducesTrianglesThatFaceBothWaysAsWell) {
    const GPolyhedron sphere = Shapes::Sphere(5, 100.0);
    const auto countLeft = [&](bool isMixed) {
        Testing::Random random(5);
        Points soup;
        for (const Triangle* const t : sphere.Triangles) {
            // Random numbers are drawn only for the mixed case. The other one passes on the sphere
            // as it is and gives the count to compare with.
            const bool isTurned = isMixed && random() % 3 == 0;
            for (const int k : {0, isTurned ? 2 : 1, isTurned ? 1 : 2}) soup.New(t->Corner(k));
        }
        int err = -1;
        const auto pieces = GPolyhedron2::ReadExplodedPolyAndReduce({}, {}, &soup, err, nullptr, 101, 0.0, 1.0, 1,
                                                                    nullptr, nullptr, nullptr, nullptr);
        EXPECT_EQ((*pieces)[0]->GetBrokenInvariant(), "");
        EXPECT_TRUE((*pieces)[0]->IsClosed());
        // Positive, so the triangles have been made to agree and face outwards, not merely to
        // agree with each other.
        EXPECT_GT((*pieces)[0]->GetVolume(), 0.0);
        return (*pieces)[0]->Triangles.size();
    };
    // Turned triangles that were reduced before they were sewn properly would leave far more
    // behind. A fifth more than for the tidy sphere is allowed.
    EXPECT_LT(countLeft(true), 1.2 * countLeft(false));
}

TEST(ReadExplodedPoly, SolidsThatTouchAlongEdgesKeepTheirVolume) {
    std::vector<std::array<GPointDouble, 3>> triangles;
    // No two of the cubes share a face. The first and the last stand apart, and each other pair
    // meets in one edge, such as x = 1, y = 1 for the first two. Four triangles or more then meet
    // at an edge, which could be joined in a wrong way.
    for (const GPointDouble& lowest : {GPointDouble(0, 0, 0), {1, 1, 0}, {1, 0, 1}, {2, 0, 0}}) {
        const GPolyhedron cube = Shapes::Cube(1.0, lowest);
        for (const Triangle* const t : cube.Triangles) triangles.push_back({t->Corner(0), t->Corner(1), t->Corner(2)});
    }
    for (unsigned seed = 0; seed < 20; ++seed) {
        SCOPED_TRACE(seed);
        // The shuffle comes first here, so even the first round has the triangles of the cubes
        // mixed up, and each round starts from the order of the one before.
        std::ranges::shuffle(triangles, Testing::Random(seed));
        Points soup;
        for (const auto& corners : triangles)
            for (const GPointDouble& p : corners) soup.New(p);
        int err = -1;
        // Odd seeds reduce and even ones don't, and seed % 4 / 2 gives the flags 0, 0, 1, 1. Four
        // seeds in a row cover all pairings, so 20 seeds try each of them five times.
        const auto pieces =
            GPolyhedron2::ReadExplodedPolyAndReduce({}, {}, &soup, err, nullptr, 101, 0.0, seed % 2 ? 1e-3 : -1.0,
                                                    seed % 4 / 2, nullptr, nullptr, nullptr, nullptr);
        ASSERT_TRUE(pieces);
        double volume = 0.0;
        for (const GPolyhedron* const piece : *pieces) {
            EXPECT_EQ(piece->GetBrokenInvariant(), "");
            EXPECT_TRUE(piece->IsClosed());
            // Each triangle forms a tetrahedron with the origin, and its signed volume is a sixth
            // of this product. The sum doesn't depend on how many pieces the cubes are divided
            // into, and it comes to 4 only if all of them face outwards.
            for (const Triangle* const t : piece->Triangles) volume += Dot(GVector3(t->Corner(0)), t->GetNormal(0)) / 6;
        }
        EXPECT_NEAR(volume, 4.0, 1e-9);
    }
}

// They are read in pieces, on all cores.
TEST(ReadExplodedPoly, LargeFilesComeWhole) {
    const Testing::TempFolder folder;
    const std::string path = folder / "mesh";
    const GPolyhedron sphere = Shapes::Sphere(5, 100.0);
    // Formats 4 and 9 are there twice, as text and as binary, since the reader has to tell the two
    // apart from the contents.
    const std::pair<unsigned, std::function<int()>> formats[] = {
        {4, [&] { return sphere.SaveStl(path, nullptr); }},
        {4, [&] { return sphere.SaveStlBin(path, nullptr); }},
        {9, [&] { return sphere.SaveAsciiPly(path, nullptr); }},
        {9, [&] { return sphere.SaveBinaryPly(path, nullptr); }},
        {5, [&] { return sphere.SaveObj(path, nullptr, true, "sphere", nullptr, true); }},
    };
    for (std::size_t i = 0; i < std::size(formats); ++i) {
        SCOPED_TRACE(i);
        // Saving has to come right before reading, because all formats use the same path.
        ASSERT_EQ(formats[i].second(), 0);
        int err = -1;
        const auto pieces = GPolyhedron::ReadExplodedPoly(path, {}, err, nullptr, formats[i].first, 0.0, true);
        ASSERT_TRUE(pieces && pieces->size() == 1);
        const GPolyhedron& mesh = *(*pieces)[0];
        EXPECT_EQ(err, 0);
        EXPECT_TRUE(mesh.IsClosed());
        ASSERT_EQ(mesh.Triangles.size(), sphere.Triangles.size());
        // The parts must be put together in the order of the file: triangle i of the sphere is
        // compared with triangle i of the result, and corner by corner. The tolerance allows for
        // rounding in the files.
        for (const Triangle* const t : sphere.Triangles)
            for (int k = 0; k < 3; ++k)
                ASSERT_LT((mesh.Triangles[t->TableIndex]->Corner(k) - t->Corner(k)).Length(), 1e-4);
    }
}

TEST(ReadExplodedPoly, ConcaveFacesKeepTheirArea) {
    using Face = std::vector<std::array<double, 2>>;
    // A bar of 40 by 1 with 20 teeth, each 1 wide and 5 high, which gives 40 + 100 = 140. It goes
    // round from the right, at x = 39, 37 and so on down to 1, and has 2 + 80 + 1 = 83 corners.
    Face comb{{40, -1}, {40, 0}};
    for (double x = 39; x > 0; x -= 2) comb.insert(comb.end(), {{x, 0}, {x, 5}, {x - 1, 5}, {x - 1, 0}});
    comb.push_back({0, -1});
    const struct {
        const char* what;
        Face corners;
        double area;
    } cases[] = {
        {"U", {{0, 0}, {3, 0}, {3, 3}, {2, 3}, {2, 1}, {1, 1}, {1, 3}, {0, 3}}, 7.0},
        {"arrow, whose shorter diagonal lies outside", {{0, 0}, {5, 1}, {0, 2}, {1, 1}}, 4.0},
        {"with a corner on a side", {{0, 0}, {1, 0}, {2, 0}, {2, 2}, {0, 2}}, 4.0},
        {"comb", comb, 140.0},
    };
    const Testing::TempFolder folder;
    for (const auto& [what, corners, area] : cases) {
        SCOPED_TRACE(what);
        const std::string count = std::to_string(corners.size());
        // Both formats list the corners and then the face in the same way, so they share this text
        // and differ only in the header.
        std::ostringstream body;
        for (const auto& [x, y] : corners) body << x << " " << y << " 0\n";
        body << count;
        for (std::size_t i = 0; i < corners.size(); ++i) body << " " << i;
        const auto check = [&](IO::MeshImport::MeshImportFormat format, const std::string& header) {
            Testing::WriteText(folder / "face", header + body.str() + "\n");
            int err = -1;
            const auto pieces =
                GPolyhedron::ReadExplodedPoly(folder / "face", {}, err, nullptr, unsigned(format), 0.0, false);
            ASSERT_TRUE(pieces);
            EXPECT_EQ(err, 0);
            // A face with n corners falls into n - 2 triangles, 81 for the comb. This holds for
            // the corner on a straight side too, which may not be dropped.
            EXPECT_EQ((*pieces)[0]->Triangles.size(), corners.size() - 2);
            // Areas add up without sign, so a triangle that covers a notch, as a plain fan from
            // one corner would for the U, makes the sum too large.
            EXPECT_NEAR((*pieces)[0]->GetSurface(), area, 1e-9);
        };
        check(IO::MeshImport::MeshImportFormat::Ply,
              "ply\nformat ascii 1.0\nelement vertex " + count +
                  "\nproperty float x\nproperty float y\nproperty float z\nelement face 1\n"
                  "property list uchar int vertex_indices\nend_header\n");
        check(IO::MeshImport::MeshImportFormat::Off, "OFF\n" + count + " 1 0\n");
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
