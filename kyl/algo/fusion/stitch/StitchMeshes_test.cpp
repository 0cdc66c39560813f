/*
 * Cuts known shapes into overlapping, touching or noisy parts, stitches these together, and checks
 * that the shape comes back. Nearly all tests go through Stitched, which demands Success and sound
 * meshes, or through Stitch where the exit code itself is the point. What comes back is then
 * measured: a sheet must be one disc of a known area, a body must be closed and have its old
 * volume or surface. Options turns a number into the four switches, so that tests can loop over
 * combinations. Noise comes from generators with fixed seeds, which makes the order in which
 * random numbers are drawn part of each case.
 */
#include "kyl/algo/fusion/stitch/StitchMeshes.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>
#include <limits>
#include <map>
#include <numbers>
#include <random>
#include <set>
#include <utility>
#include <vector>

#include "kyl/algo/boolean/MeshBoolean.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/segmentation/mesh/MeshSeparateWithBoundingBox.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/CrossingPairs_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Threads.h"
#include "kyl/testing/Units.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Algo::Fusion {
namespace {

using namespace Testing;
using ExitCode = StitchMeshes::ExitCode;

// Works on the caller's handles through references, so afterwards the first one has the result and
// the second one what the cut left behind. With OneMeshEmpty they may have been exchanged.
ExitCode Stitch(Mesh& base, Mesh& overlapping, const StitchMeshes::Input& input) {
    StitchMeshes::InOut meshes{base, overlapping};
    return StitchMeshes::Compute(input, meshes);
}

// Demands Success, and checks what is left of the second mesh as well as the result. The inputs
// are used up: where a test needs a mesh again, it hands in a Clone() or builds it anew.
Mesh Stitched(Mesh base, Mesh overlapping, const StitchMeshes::Input& input) {
    EXPECT_EQ(Stitch(base, overlapping, input), ExitCode::Success);
    ExpectSound(base);
    ExpectSound(overlapping);
    return base;
}

// All sixteen combinations, by their bits.
StitchMeshes::Input Options(int bits, double tolerance) {
    // The values follow the order of the fields in Input: 1 is ModifySewingZone, 2
    // ReorganizeSewingZone, 4 MeanOverlappingSurface and 8 KeepTriangleOrientation. So 11 = 1 + 2
    // + 8 reshapes the seam both ways and keeps the orientation. A new field among these would
    // shift the meaning of every number below. ProgressBar stays null.
    return {tolerance, bool(bits & 1), bool(bits & 2), bool(bits & 4), bool(bits & 8)};
}

// A level square about its centre, turned in its plane by the angle in radians. Each cell makes
// two triangles, so 20 cells a side give 800; some tests count on that.
GPolyhedron Square(double side, int cells, const GPointDouble& centre, double angle = 0.0) {
    return Shapes::Patch(cells, cells, [=](double u, double v) {
        const double x = (u - 0.5) * side, y = (v - 0.5) * side;
        return centre +
               GVector3(x * std::cos(angle) - y * std::sin(angle), x * std::sin(angle) + y * std::cos(angle), 0.0);
    });
}

// The normal is as long as twice the triangle's area, hence the half. With the absolute value, a
// triangle that is folded back adds to the sum instead of cancelling what it covers, so both folds
// and doubled surface show as too much area.
double AreaFromAbove(const Mesh& mesh) {
    double area = 0.0;
    for (const Triangle* t : mesh.GetTriangles()) area += std::abs(t->GetNormal(0).z) / 2.0;
    return area;
}

// An edge without a neighbour belongs to one triangle alone, so the sum has each free edge once.
// Two borders that lie in the same place but aren't linked count twice, which makes an open seam
// visible.
double BorderLength(const Mesh& mesh) {
    double length = 0.0;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k]) length += (t->Corner((k + 1) % 3) - t->Corner(k)).Length();
    return length;
}

// An Euler number of 1 in a single piece means one outline and no holes; a closed ball would have
// 2. The area from above must fit to 0.2 percent, since the seam may not gain or lose ground. The
// true surface has 1 percent, because the seam may slope between sheets at different heights.
void ExpectDisc(const Mesh& mesh, double area) {
    EXPECT_EQ(mesh.CountPieces(true), 1u);
    EXPECT_EQ(EulerNumber(mesh), 1);
    EXPECT_EQ(CountPinchedVertices(mesh), 0u);
    EXPECT_EQ(CountFlatTriangles(mesh), 0u);
    EXPECT_NEAR(AreaFromAbove(mesh), area, 0.002 * area);
    EXPECT_NEAR(mesh.ComputeSurface(), area, 0.01 * area);
}

// The second square reaches five cells over the side of the first, on average.
constexpr double Turn = 0.3;
Mesh FirstSquare() { return Square(20, 20, {}); }
Mesh TurnedSquare() { return Square(14, 17, {12, 0, 0.1}, Turn); }
const double AreaOfBothSquares = 400.0 + 196.0 - (98.0 - 2.0 * 14.0 / std::cos(Turn));

TEST(StitchMeshes, NoiseBeyondTheToleranceLeavesNoScrap) {
    // The vertices lie at x = 0.3, 1.3, ... and y = -9.8, -8.8, ..., so the condition picks x =
    // 4.3 and 5.3 with y = 0.2 and 1.2. These rise to 0.2, twice the tolerance, in the midst of an
    // overlap that otherwise lies 0.05 above the base. By distance alone, that cell isn't on the
    // base and would survive the cut as an island.
    const GPolyhedron noisy = Shapes::Mapped(Square(20, 20, {10.3, 0.2, 0.05}), [](const GPointDouble& p) {
        const bool isLifted = std::abs(p.x - 4.8) < 1.0 && std::abs(p.y - 0.7) < 1.0;  // the corners of one cell
        return GPointDouble(p.x, p.y, isLifted ? 0.2 : p.z);
    });
    // The two share x from 0.3 to 10 and y from -9.8 to 10, which is 9.7 by 19.8, and this area
    // may only count once.
    ExpectDisc(Stitched(FirstSquare(), Shapes::Moved(noisy, {}), Options(0, 0.1)), 800.0 - 9.7 * 19.8);
}

TEST(StitchMeshes, ABorderIsNotBentTowardsASurfaceThatFacesAway) {
    // Rises by 0.6 while x goes from -10.1 to -9.9, across the base's side at x = -10. Its foot at
    // a height of 0.1 is well within the tolerance of 0.5, but its normal leans 72 degrees from
    // the base's.
    const GPolyhedron wall =
        Shapes::Patch(4, 4, [](double u, double v) { return GPointDouble(-10.1 + 0.2 * u, 4.0 * v, 0.1 + 0.6 * u); });
    const Mesh mesh = Stitched(FirstSquare(), Shapes::Moved(wall, {}), Options(0, 0.5));
    // Every vertex of the untouched square must still lie on the result, so the border can't have
    // moved towards the wall.
    EXPECT_LT(FarthestFrom(mesh, VerticesOf(FirstSquare())), 1e-9);
}

TEST(StitchMeshes, BothKeepTheirTextureAlongTheSeam) {
    Mesh base = FirstSquare(), other = Square(14, 31, {12, 0, 0}, Turn);
    DrapeTexture(base);
    DrapeTexture(other);
    base = Stitched(base, other, Options(0, 0.3));
    EXPECT_LT(FarthestTextureShift(base), 0.02);

    // Two strips with cells of 0.5 by 5, shifted by 1.9 of their width of 2, share a band of only
    // 0.1. The long triangles make any wrong texture coordinate at a moved or flipped edge show
    // clearly.
    const GPolyhedron strip = Shapes::Patch(4, 4, [](double u, double v) { return GPointDouble(2 * u, 20 * v, 0); });
    for (const int bits : {1, 2, 3}) {  // which move and flip at the seam
        base = Shapes::Moved(strip, {}), other = Shapes::Moved(strip, {1.9, 0, 0});
        for (Mesh* const mesh : {&base, &other}) {
            DrapeTexture(*mesh);
            // Each mesh gets a texture object of its own for the same file, so the result has to
            // recognize them as equal, and end with one.
            mesh->Convert().AddTexture(new Texture::KylTextureStatic(IO::FilePath("both.png")));
            mesh->Convert().TextureNumberSet(0, /*all=*/true);
        }
        base = Stitched(base, other, Options(bits, 0.02));
        EXPECT_LT(FarthestTextureShift(base), 0.02) << bits;
        EXPECT_EQ(base.Convert().Textures.size(), 1u);
    }
}

// Both orders are tried, since the mesh that comes second is the one that gets cut. The area from
// above is the same either way, whichever mesh supplies the overlap.
TEST(StitchMeshes, JoinsTurnedSheetsUnderEveryOption) {
    for (int bits = 0; bits < 16; ++bits) {
        SCOPED_TRACE(bits);
        ExpectDisc(Stitched(FirstSquare(), TurnedSquare(), Options(bits, 0.3)), AreaOfBothSquares);
        ExpectDisc(Stitched(TurnedSquare(), FirstSquare(), Options(bits, 0.3)), AreaOfBothSquares);
    }
}

TEST(StitchMeshes, BordersMayRunThroughVerticesAndAlongEdges) {
    // The areas are 128 less what the squares share, or plus the gap. Shifted by 5 they share 3 *
    // 8 = 24, which gives 104; by (5, 5) it is 3 * 3 = 9, so 119; by (5.5, 0.5) it is 2.5 * 7.5 =
    // 18.75, so 109.25. Squares 0.2 apart gain 0.2 * 8 = 1.6, because the seam fills the gap. With
    // 48 cells the edges are 1/6 long, shorter than the tolerance; with 1 cell they are as long as
    // the square.
    const struct {
        const char* name;
        int cells;
        GPointDouble centre;
        double area;
    } cases[] = {{"the same sheet", 8, {0, 0, 0}, 64},      {"the same, lifted", 8, {0, 0, 0.1}, 64},
                 {"one grid", 8, {5, 0, 0}, 104},           {"one grid, lifted", 8, {5, 0, 0.1}, 104},
                 {"corner over corner", 8, {5, 5, 0}, 119}, {"half a cell along", 8, {5.5, 0.5, 0}, 109.25},
                 {"abutting", 8, {8, 0, 0}, 128},           {"abutting, other cells", 11, {8, 0, 0}, 128},
                 {"a gap apart", 8, {8.2, 0, 0}, 129.6},    {"a gap apart, other cells", 11, {8.2, 0, 0}, 129.6},
                 {"much finer", 48, {5, 3, 0.05}, 113},     {"much coarser", 1, {5, 3, 0.05}, 113}};
    for (const auto& c : cases) {
        // The second origin is as large as map coordinates get. There, neighbouring doubles are
        // about 1e-9 apart, so places that agree exactly near zero may differ by rounding.
        for (const GPointDouble& origin : {GPointDouble(), GPointDouble(2.6e6, 5.4e6, 400)}) {
            SCOPED_TRACE(c.name);
            ExpectDisc(Stitched(Square(8, 8, origin), Square(8, c.cells, origin + GVector3(c.centre)), Options(8, 0.3)),
                       c.area);
        }
    }
}

TEST(StitchMeshes, ClosesASphereFromTwoCaps) {
    // Nothing, both kinds of reshaping, the mean surface alone, and all four switches at once.
    for (const int bits : {0, 3, 4, 15}) {
        SCOPED_TRACE(bits);
        const Mesh sphere =
            Stitched(Shapes::Without(Shapes::Sphere(4), [](const GPointDouble& p) { return p.z < -0.2; }),
                     Shapes::Without(Shapes::Globe(3000), [](const GPointDouble& p) { return p.z + 0.2 * p.x > 0.3; }),
                     Options(bits, 0.05));
        ExpectSolid(sphere);
        // The flat triangles lie inside the ball, so the volume is a little below 4.19. The margin
        // of 0.04 is about one percent of it.
        EXPECT_NEAR(sphere.ComputeVolume(), 4.0 / 3.0 * std::numbers::pi, 0.04);
    }
}

// The border of one runs along the sharp edges of the other, or along its rim, and turns at corners.
TEST(StitchMeshes, PartsOfABoxThatMeetAtItsEdgesCloseIt) {
    using Condition = bool (*)(const GPointDouble& centre);
    // Each entry picks faces of a cube of side 10 by the centres of their triangles. The top meets
    // the rest along one square loop, the three sides along a loop that turns at six corners of
    // the cube, and the ring has two separate loops.
    const std::pair<const char*, Condition> parts[] = {
        {"the top", [](const GPointDouble& p) { return p.z > 9.99; }},
        {"three sides", [](const GPointDouble& p) { return p.x < 0.01 || p.y < 0.01 || p.z < 0.01; }},
        {"a ring", [](const GPointDouble& p) { return p.z > 0.01 && p.z < 9.99; }},
    };
    for (const auto& [name, isPart] : parts) {
        // With (1, 4) or (3, 1) the edges along the seam differ in length, so vertices of one part
        // fall within edges of the other. Equal numbers give borders that match vertex by vertex.
        for (const auto& [cells, otherCells] : {std::pair(1, 1), {1, 4}, {3, 1}, {3, 4}, {3, 3}}) {
            SCOPED_TRACE(name);
            // The exact complement, so the parts share no surface and only touch at their borders.
            const auto isRest = [&](const GPointDouble& p) { return !isPart(p); };
            const GPolyhedron part = Shapes::Without(Shapes::GriddedCube(cells, 10.0), isRest),
                              rest = Shapes::Without(Shapes::GriddedCube(otherCells, 10.0), isPart);
            for (const bool isFirst : {true, false}) {
                // Copies, since stitching changes its inputs, and both parts are needed again for
                // the other order.
                const Mesh box = Stitched(GPolyhedron(isFirst ? part : rest), GPolyhedron(isFirst ? rest : part),
                                          Options(isFirst ? 8 : 0, 0.05));
                ExpectSolid(box);
                EXPECT_NEAR(box.ComputeVolume(), 1000.0, 1.0);
            }
        }
    }
}

// The sides of a box are dealt out to two meshes, which may share some, and which lie a trace apart.
TEST(StitchMeshes, SidesOfABoxCloseIt) {
    // Bit i keeps the side that isOn lists at place i: x = 0, x = 20, y = 0, y = 20, z = 0, z =
    // 20. For example 5, which is 101 in binary, keeps x = 0 and y = 0. A triangle's centre lies
    // on just one side, so the first match settles it.
    const auto withSides = [](int sides, int cells) {
        return Shapes::Without(Shapes::GriddedCube(cells, 20.0), [sides](const GPointDouble& p) {
            const std::array isOn{p.x<1e-6, p.x> 19.999, p.y<1e-6, p.y> 19.999, p.z<1e-6, p.z> 19.999};
            return !(sides >> (std::ranges::find(isOn, true) - isOn.begin()) & 1);
        });
    };
    // The first number runs 1, 5, 9, ..., 61, so that part has the side x = 0 each time, and x =
    // 20 never. The second starts at the complement 63 - first, the least that completes the box.
    for (const auto& [cells, otherCells] : {std::pair(1, 1), {3, 4}})
        for (int first = 1; first < 63; first += 4)
            for (int second = 63 - first; second < 63; ++second) {
                // Skips pairs that leave a side out. For first = 5, the second may be 58, the
                // exact complement, or 59, which shares x = 0; but 5 | 60 is 61, where y isn't the
                // matter but x = 20 is missing.
                if ((first | second) != 63) continue;
                SCOPED_TRACE(std::to_string(cells) + " " + std::to_string(first) + " " + std::to_string(second));
                // The shift is 0.0067 long, about a fifth of the tolerance. Without
                // KeepTriangleOrientation the stitcher may turn parts over, so it must also find
                // out how the sides face.
                const Mesh box =
                    Stitched(withSides(first, cells),
                             Shapes::Moved(withSides(second, otherCells), {0.002, -0.004, 0.005}), {0.035});
                ExpectSolid(box);
                // Six sides of 20 by 20. A shared side that stayed twice would add 400.
                EXPECT_NEAR(box.ComputeSurface(), 2400.0, 1.0);
            }
}

// Beside its sharp edge, each flank passed for the back of the other one, and was turned over.
TEST(StitchMeshes, SidesOfAWedgeCloseIt) {
    // A bottom of 20 by 10, a back 4 high at x = 20, and a slope that rises from nothing at x = 0.
    // The bottom and the slope meet there at only 11 degrees, so their normals are almost
    // opposite.
    const GPolyhedron wedge =
        Shapes::FromArrays({{0, 0, 0}, {20, 0, 0}, {20, 0, 4}, {0, 10, 0}, {20, 10, 0}, {20, 10, 4}},
                           {{0, 3, 4}, {0, 4, 1}, {0, 2, 5}, {0, 5, 3}, {1, 4, 5}, {1, 5, 2}, {0, 1, 2}, {3, 5, 4}});
    const auto withSides = [&](int sides) {
        return Shapes::Without(wedge, [sides](const GPointDouble& p) {
            // The last entry is true for any place, so whatever isn't on one of the four upright
            // or level sides counts as the slope, bit 4.
            const std::array isOn{p.z<1e-6, p.x> 19.999, p.y<1e-6, p.y> 9.999, true};
            return !(sides >> (std::ranges::find(isOn, true) - isOn.begin()) & 1);
        });
    };
    for (int first = 1; first < 31; ++first)
        for (int second = 31 - first; second < 31; ++second) {
            if ((first | second) != 31) continue;
            SCOPED_TRACE(std::to_string(first) + " " + std::to_string(second));
            const Mesh joined = Stitched(withSides(first), withSides(second), {0.01});
            ExpectSolid(joined);
            // Half of 20 * 4, times a depth of 10. The volume has a sign for each face, so a flank
            // that was turned over would spoil it.
            EXPECT_NEAR(joined.ComputeVolume(), 400.0, 1e-6);
        }
}

// Near the thin edge at their back, the two sides lie within the tolerance of each other.
TEST(StitchMeshes, TheSidesOfABladeCloseIt) {
    const auto isTop = [](const GPointDouble& p) { return p.y > 0.999; };
    // The condition is asked on the straight cube, before it is bent, so y > 0.999 still means one
    // whole side. Bending squares x, and makes the body 2 * (0.001 + 0.8 * x) thick: 0.002 at the
    // back and 1.6 at the front. It is thinner than the tolerance of 0.02 in the last 0.11 before
    // the thin edge.
    const auto part = [](const auto& isGone) {
        return Shapes::Mapped(Shapes::Without(Shapes::GriddedCube(6, 1.0), isGone), [](const GPointDouble& p) {
            const double x = p.x * p.x;
            return GPointDouble(10.0 * x, (2.0 * p.y - 1.0) * (0.001 + 0.8 * x), 20.0 * p.z);
        });
    };
    ExpectSolid(Stitched(part(isTop), part(std::not_fn(isTop)), {0.02}));
    ExpectSolid(Stitched(part(std::not_fn(isTop)), part(isTop), {0.02}));
}

// At the seam, a few triangles lie back on others, and leave a small gap between them.
TEST(StitchMeshes, RaggedHalvesOfABallCloseIt) {
    for (const unsigned seed : {250, 433, 1697, 1722}) {
        SCOPED_TRACE(seed);
        Random random(seed);
        // Drops triangles beyond about 1.5 on the given side of the middle, with a new random
        // limit for each, so the border is ragged. The two halves share a band between 2 and 4
        // wide.
        const auto half = [&](double side) {
            return Shapes::Without(Shapes::Sphere(3, 10.0),
                                   [&](const GPointDouble& p) { return side * p.x > 1.5 + random.Number(-0.5, 0.5); });
        };
        const auto scanned = [&](const GPointDouble& p) {
            const auto noise = [&] { return random.Gaussian(0.03); };
            // The braces matter: an initializer list is evaluated from left to right, while
            // arguments in parentheses have no set order. With those, the same seed could give
            // other coordinates on another compiler. The fixed shift is 0.24 long, about half of
            // the tolerance.
            return p + GVector3(0.11, 0.17, 0.13) + GVector3{noise(), noise(), noise()};
        };
        // The first half draws its random numbers before the second one does. Exchanging the two
        // would change all shapes that the seeds stand for.
        const Mesh base = half(1.0), other = Shapes::Mapped(half(-1.0), scanned);
        for (const int bits : {8, 11}) ExpectSolid(Stitched(base.Clone(), other.Clone(), Options(bits, 0.5)));
    }
}

// There smoothing mostly refuses, since its flips would make the two sides cross. What closes without it does so still.
TEST(StitchMeshes, AThinPlateIsStitchedWhereItCannotBeSmoothed) {
    const GPolyhedron plate = Shapes::Box({12.0, 12.0, 1.0}, 6);
    int closedCount = 0;
    for (unsigned seed = 1; seed <= 12; ++seed) {
        // The plate is 1 thick. With 0.6 its two faces are just told apart by distance; with 1.2
        // each lies within the tolerance of the other, and only the way they face separates them.
        for (const double tolerance : {0.6, 1.2}) {
            SCOPED_TRACE(std::to_string(seed) + " " + std::to_string(tolerance));
            Random random(seed);
            const auto half = [&](double side) {
                return Shapes::Without(
                    plate, [&](const GPointDouble& p) { return side * (p.x - 6.0) > 1.0 + random.Number(-0.5, 0.5); });
            };
            const auto scanned = [&](const GPointDouble& p) {
                const auto noise = [&] { return random.Number(-0.3, 0.3); };
                return p + GVector3{noise(), noise(), noise()};
            };
            const Mesh base = half(1.0), other = Shapes::Mapped(half(-1.0), scanned);
            Mesh plain = base.Clone(), rest = other.Clone();
            // Only cases that close without reshaping count: with Options(8) the stitch must
            // succeed and leave no free edge. It works on clones, because the same two halves go
            // into the next stitch with reshaping switched on.
            if (Stitch(plain, rest, Options(8, tolerance)) != ExitCode::Success || CountFreeEdges(plain)) continue;
            ExpectSolid(Stitched(base, other, Options(11, tolerance)));
            ++closedCount;
        }
    }
    // Every case could be skipped above, and the test would then pass without having checked
    // anything.
    EXPECT_GT(closedCount, 0);
}

// The tolerance is twice the plate's thickness, so a few triangles mostly find no room.
TEST(StitchMeshes, AGapThatStaysOpenLeavesTheRestOfTheSeamClosed) {
    const GPolyhedron plate = Shapes::Box({40.0, 30.0, 1.0}, 12);
    constexpr unsigned Count = 12;
    std::size_t openCount = 0;
    for (unsigned seed = 1; seed <= Count; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        // The limits are 23 and 17 on the two sides, each give or take 2, so the halves share
        // between 2 and 10 of the plate's length.
        const auto half = [&](double side) {
            return Shapes::Without(
                plate, [&](const GPointDouble& p) { return side * (p.x - 20.0) > 3.0 + random.Number(-2.0, 2.0); });
        };
        const auto scanned = [&](const GPointDouble& p) {
            const auto noise = [&] { return random.Number(-0.2, 0.2); };
            return p + GVector3(0.2, 0.3, 0.24) + GVector3{noise(), noise(), noise()};
        };
        Mesh base = half(1.0), other = Shapes::Mapped(half(-1.0), scanned);
        const ExitCode code = Stitch(base, other, Options(8, 2.0));
        // The exit code has to tell the truth about the result: any free edge must come with
        // SurfaceLost, and a closed plate with Success.
        EXPECT_EQ(code, CountFreeEdges(base) ? ExitCode::SurfaceLost : ExitCode::Success);
        // A smooth plate has 2 * 40 * 30 + 2 * 70 * 1 = 2540. The noise makes the stitched one
        // uneven and so larger, and a result below that would have lost part of a face.
        EXPECT_GT(base.ComputeSurface(), plate.GetSurface());
        openCount += CountFreeEdges(base);
    }
    // Over all seeds together, so one bad seam may be made up for by others, but an average of 25
    // open edges fails.
    EXPECT_LT(openCount, 25 * Count);  // half of the seam
}

// Their outlines run side by side, and slivers may stay between them.
TEST(StitchMeshes, AThinStripAtTheOutlineIsNoOpenSeam) {
    const GPolyhedron sheet = Shapes::Sheet(20, 20, [](double x, double) { return std::sin(0.3 * x); });
    // The cut runs slanting across the grid, so both borders have teeth. Each part goes 1.3 beyond
    // the middle line, which gives a shared band 2.6 wide.
    const auto part = [&](double side) {
        return Shapes::Without(sheet, [side](const GPointDouble& p) {
            return side * ((p.x - 10.0) * std::cos(1.0) + (p.y - 10.0) * std::sin(1.0)) > 1.3;
        });
    };
    // The shift is 0.0054 long, about a quarter of the tolerance. The outlines therefore run
    // beside each other along the whole band, and must not be reported as SurfaceLost.
    Mesh base(part(1.0)), overlapping(Shapes::Moved(part(-1.0), {0.003, -0.002, 0.004}));
    EXPECT_EQ(Stitch(base, overlapping, {0.02}), ExitCode::Success);
    EXPECT_EQ(base.CountPieces(true), 1u);
}

// Faces that meet at a sharp edge look more away from each other than the same way.
TEST(StitchMeshes, PartsThatMeetAtSharpEdgesKeepTheirSide) {
    // The corners of a flat box, about 90 by 6 by 50. Each part has six of its twelve triangles,
    // on exactly the same corners, so no surface overlaps to show how the parts face. Only the
    // shared edges do.
    const std::vector<GPointDouble> corners{{4, -3, 50}, {4, -3, 0}, {90, -3, 50}, {0, 3, 0},
                                            {90, 3, 50}, {90, 3, 0}, {90, -3, 0},  {0, 3, 50}};
    const Mesh front = Shapes::FromArrays(corners, {{0, 1, 2}, {0, 3, 1}, {2, 4, 0}, {5, 6, 1}, {2, 6, 5}, {6, 2, 1}}),
               back = Shapes::FromArrays(corners, {{0, 4, 7}, {1, 3, 5}, {0, 7, 3}, {3, 7, 4}, {4, 5, 3}, {5, 4, 2}});
    // Without bit 8 either part may be turned over, and a wrong choice would leave the two facing
    // against each other.
    ExpectSolid(Stitched(front, back, Options(0, 0.1)));
}

// Cuts a body of side 10 across each axis in two parts that share a band, and joins them again.
void ExpectHalvesToCloseIt(const GPolyhedron& part, int eulerNumber, int bits = 8) {
    for (const std::size_t axis : {0, 1, 2}) {
        const auto half = [&](double side) {
            // With side 1, this keeps triangles whose centres are below 5.6 on the axis; with -1,
            // those above 4.4. Triangles between the two limits are in both parts. Large triangles
            // stick out far beyond the limits, as only their centres are asked.
            return Shapes::Without(part, [=](const GPointDouble& p) { return side * (p[axis] - 5.0) > 0.6; });
        };
        for (const double side : {1.0, -1.0}) {
            // The sign tells which part is the base, the number the axis: -2 means the cut across
            // y with the upper part as the base.
            SCOPED_TRACE(side * double(axis + 1));
            const Mesh whole = Stitched(half(side), half(-side), Options(bits, 0.01));
            ExpectSolid(whole, eulerNumber);
            EXPECT_NEAR(whole.ComputeSurface(), part.GetSurface(), 1e-3 * part.GetSurface());
        }
    }
}

// A block with a bore and a pocket in one corner. Along the bore's long triangles both parts have sawteeth for borders;
// the corners of the pocket have more surface around them than a plane.
TEST(StitchMeshes, HalvesOfAMachinedPartCloseIt) {
    // Subtracts one body from another. A result without any mesh makes at(0) throw, so a failed
    // subtraction can't pass for a part.
    const auto less = [](const Mesh& body, const Mesh& tool) {
        return Boolean::MeshSubtract::Compute({.MeshA = body, .MeshB = tool}).Output.Meshes.at(0);
    };
    // The drill goes from z = -2 to 12 and sticks out of the cube at both ends, so none of its end
    // faces coincides with one of the cube's.
    const Mesh drill = Shapes::Moved(Shapes::Cylinder(1.5, 14.0), {3, 3, -2});
    const Mesh part = less(less(Shapes::Cube(10.0), drill), Shapes::Cube(7.0, {6, 6, 5}));
    // A bore right through the body gives it an Euler number of 0, against 2 for a body without
    // one. A seam that closed the bore would change that.
    for (const int bits : {8, 3}) ExpectHalvesToCloseIt(part.Convert(), 0, bits);
}

// What lies on one side of a plane across x, with new vertices on the plane.
GPolyhedron Clipped(const GPolyhedron& mesh, double x, double side) {
    // Clips triangle by triangle. Each is walked around once, collecting the corners on the wanted
    // side and the crossings with the plane, and the resulting polygon is cut into a fan. With
    // side -1 the part below x stays, with 1 the part above.
    Shapes::Arrays arrays;
    // Finds points again by their exact coordinates, so that neighbouring triangles share vertices
    // and the clipped mesh stays connected.
    std::map<GPointDouble, unsigned> numbers;
    for (const Triangle* const t : mesh.Triangles) {
        std::vector<unsigned> corners;
        const auto add = [&](const GPointDouble& p) {
            const auto [known, isNew] = numbers.emplace(p, unsigned(arrays.points.size()));
            if (isNew) arrays.points.push_back(p);
            corners.push_back(known->second);
        };
        for (int k = 0; k < 3; ++k) {
            GPointDouble a = t->Corner(k), b = t->Corner((k + 1) % 3);
            // Rounding makes the crossing depend on the end it is computed from. Taken from the
            // lower end each time, it comes out the same to the last bit for both neighbours, as
            // the lookup above needs.
            if (a.x > b.x) std::swap(a, b);  // the same point for both triangles at the edge
            // A corner exactly on the plane belongs to both sides, so parts clipped at the same x
            // have the same border there.
            if (side * (t->Corner(k).x - x) >= 0.0) add(t->Corner(k));
            // The product is negative only if the ends are on different sides. An edge that merely
            // ends on the plane gives zero, and no second copy of its corner. For an edge from x =
            // 2 to 6 and a plane at 5, the point lies at (5 - 2) / (6 - 2) = 0.75 of the way.
            if ((a.x - x) * (b.x - x) < 0.0) add(a + (x - a.x) / (b.x - a.x) * (b - a));
        }
        // Three corners give one triangle, four give two. One or two, as where a triangle only
        // touches the plane from the far side, give none. The order of the corners is kept, so the
        // pieces face as the triangle did.
        for (std::size_t i = 2; i < corners.size(); ++i)
            arrays.triangles.push_back({corners[0], corners[i - 1], corners[i]});
    }
    return Shapes::FromArrays(arrays.points, arrays.triangles);
}

TEST(StitchMeshes, ASeamBesideACornerHasNoFolds) {
    // The slanted box has its farthest corner at 2 + 0.4 * 0.5 = 2.2. The first part ends 0.0003
    // or 0.0005 before it, a tenth of the tolerance, so only a tiny tip is missing; the second
    // part supplies it and overlaps by about 0.1.
    constexpr double Far = 10.0, Corner = 2.2;
    const Mesh part = Shapes::Mapped(Shapes::Box({2.0, 0.5, 0.4}), [](const GPointDouble& p) {
        return GPointDouble(p.x + 0.4 * p.y - 0.2 * p.z, p.y, p.z);
    });
    const auto between = [&](double from, double to) {
        using Segmentation::MeshSeparateWithBoundingBox;
        return MeshSeparateWithBoundingBox::Compute({part, GBBox({from, -Far, -Far}, {to, Far, Far})})
            .Output.InsideMesh;
    };
    for (const double distance : {0.0003, 0.0005}) {
        const Mesh whole = Stitched(between(-Far, Corner - distance), between(Corner - 0.1, Far), {0.004});
        ExpectSolid(whole);
        // Slanting moves layers along x without changing their size, so the volume is still 2 *
        // 0.5 * 0.4.
        EXPECT_NEAR(whole.ComputeVolume(), 0.4, 1e-3);
    }
}

// A vertex on the diagonal of a face leaves a triangle without height. A cut across that has an edge without length, or
// leaves a triangle with a repeated corner, as here.
TEST(StitchMeshes, ACutAcrossAFlatTriangleLosesNothing) {
    Shapes::Arrays cube = Shapes::ToArrays(Shapes::Cube(10.0));
    std::erase_if(cube.triangles, [](const Shapes::Corners& c) { return std::ranges::min(c) >= 4; });  // the top
    cube.points.push_back({3, 3, 10});
    // The new point 8 at (3, 3) lies on the line from corner 4 to corner 7. So {4, 8, 7} has no
    // height, yet it links {4, 5, 8} and {5, 7, 8} on one side to {4, 7, 6} on the other.
    cube.triangles.insert(cube.triangles.end(), {{4, 5, 8}, {5, 7, 8}, {4, 8, 7}, {4, 7, 6}});
    const GPolyhedron part = Shapes::FromArrays(cube.points, cube.triangles);
    // Both cuts pass the flat triangle beyond x = 3. At 4, its edge 8-7 is cut at 1/7 and its edge
    // 4-7 at 4/10 of the length, and both places are (4, 4, 10). Depending on rounding they are
    // one vertex twice, or two vertices almost without distance.
    for (const double x : {4.0, 6.0})
        ExpectSolid(Stitched(Clipped(part, x, -1.0), Clipped(part, x - 0.1, 1.0), {0.02}));
}

// A cut passes corners of the bore by a thousandth of the tolerance, and the sewing leaves a hole beside it.
TEST(StitchMeshes, ClosesTheGapsOfTheSewing) {
    // The bore is only 2 deep, from z = 8 up. With 12 corners on a radius of 2, two of them stand
    // at x = 5 + 2 * cos(60 degrees) = 6, just beside the cuts below.
    const Mesh drill = Shapes::Moved(Shapes::Cylinder(2.0, 4.0, 12), {5, 5, 8});
    const Mesh part =
        Boolean::MeshSubtract::Compute({.MeshA = Shapes::GriddedCube(1, 10.0), .MeshB = drill}).Output.Meshes.at(0);
    for (const double distance : {2e-5, 1e-4, 2e-4}) {
        SCOPED_TRACE(distance);
        const double x = 6.0 - distance;
        ExpectSolid(Stitched(Clipped(part.Convert(), x, -1.0), Clipped(part.Convert(), x - 1.0, 1.0), Options(0, 0.1)));
    }
}

// Near the corner of a plate, the border of the first part passes vertices of the second one too closely.
TEST(StitchMeshes, WhereOneBorderHasNoWayTheOtherOneMay) {
    // Slants the cube and flattens it to a tenth, about 1 thick. Its farthest corner comes to x =
    // 10 + 3 = 13, so the cuts below leave little of the plate beyond them.
    const GPolyhedron plate = Shapes::Mapped(Shapes::GriddedCube(2, 10.0), [](const GPointDouble& p) {
        return GPointDouble(p.x + 0.3 * p.y - 0.2 * p.z, p.y + 0.1 * p.x, 0.1 * (p.z - 0.15 * p.y));
    });
    for (const double x : {12.016, 12.262, 12.508}) {
        SCOPED_TRACE(x);
        Mesh base = Clipped(plate, x, -1.0),
             other = Shapes::Moved(Clipped(plate, x - 0.6, 1.0), {0.009, -0.007, 0.011});
        for (Mesh* const mesh : {&base, &other})
            mesh->Convert().AddTexture(new Texture::KylTextureStatic(IO::FilePath("x.png")));
        // Only the second part's triangles use the texture, though both meshes carry it. The
        // base's stay without.
        other.Convert().TextureNumberSet(0, /*all=*/true);
        const Mesh whole = Stitched(base, other, Options(8, 0.04));
        ExpectSolid(whole);
        const auto hasTexture = [](const Triangle* t) { return t->Texture == 0; };
        EXPECT_EQ(whole.Convert().Textures.size(), 1u);
        EXPECT_TRUE(std::ranges::any_of(whole.GetTriangles(), hasTexture));
        // Joining the texture lists must not hand the texture to triangles that had none, and the
        // check before this one makes sure that the others kept theirs.
        EXPECT_FALSE(std::ranges::all_of(whole.GetTriangles(), hasTexture));
    }
}

// The border of the first part runs along inner edges, where the sewing can leave faces out.
TEST(StitchMeshes, OverlappingPartsOfASolidCloseIt) {
    const Mesh across = Shapes::Box({5, 1, 1}, 2, {0, 2, 0}), along = Shapes::Box({1, 5, 1}, 2, {2, 0, 0});
    const Mesh cross = Boolean::MeshUnion::Compute({.MeshA = along, .MeshB = across}).Output.Meshes.at(0);
    // With 3 as its end, the first part is cut right along a side of the upright bar, which
    // reaches from x = 2 to 3. Its border then follows the inner edges where the two bars meet.
    // The second part starts at 1.9, so all of that bar is in both.
    const auto between = [&](double from, double to) {
        using Segmentation::MeshSeparateWithBoundingBox;
        return MeshSeparateWithBoundingBox::Compute({cross, GBBox({from, -9, -9}, {to, 9, 9})}).Output.InsideMesh;
    };
    for (const double shift : {0.0025, 0.005, 0.0075}) {
        // The direction is 1.05 long, so the shifts are about 0.0026, 0.0052 and 0.0079, all
        // within the tolerance of 0.01.
        const Mesh other = Shapes::Moved(between(1.9, 9).Convert(), GVector3(0.7, 0.5, 0.6) * shift);
        ExpectSolid(Stitched(between(-9, 3), other.Clone(), Options(8, 0.01)));
        // An open piece beside the solid makes no difference.
        const Mesh both =
            Stitched(Shapes::Together(between(-9, 3).Convert(), Square(1, 1, {0, 0, 5})), other, Options(8, 0.01));
        // The outline of the extra square of side 1 is all that may be open. A longer border would
        // mean that the piece kept the solid from closing.
        EXPECT_NEAR(BorderLength(both), 4.0, 1e-9);
    }
}

// Faces with a bore have long triangles that stand against each other like teeth, where a cut between them ends.
TEST(StitchMeshes, PartsThatFitEdgeToEdgeJoinAsTheyWere) {
    const Mesh drill = Shapes::Moved(Shapes::Cylinder(2.0, 14.0, 90, 1), {4, 6, -2});
    const Mesh part =
        Boolean::MeshSubtract::Compute({.MeshA = Shapes::GriddedCube(1, 10.0), .MeshB = drill}).Output.Meshes.at(0);
    for (const double overlap : {0.0, 1.0})
        for (const double x : {2.7, 3.3, 4.1, 5.2, 6.4}) {
            SCOPED_TRACE(std::to_string(overlap) + " " + std::to_string(x));
            // These two limits decide by centres. With an overlap of 0 each triangle is in exactly
            // one part, and with 1 those whose centres lie in the last stretch before x are in
            // both.
            const auto isRight = [&](const GPointDouble& p) { return p.x > x; };
            const auto isLeft = [&](const GPointDouble& p) { return p.x <= x - overlap; };
            // A new one for each stitch, since it must have arrived at 1.0 by the end, also where
            // phases were skipped.
            Thermometer gauge;
            StitchMeshes::Input input = Options(0, 0.1);
            input.ProgressBar = &gauge;
            const Mesh whole =
                Stitched(Shapes::Without(part.Convert(), isRight), Shapes::Without(part.Convert(), isLeft), input);
            ExpectSolid(whole, 0);
            // The same number of triangles shows that none was cut, added or left twice.
            EXPECT_EQ(whole.GetTriangleCount(), part.GetTriangleCount());
            EXPECT_EQ(gauge.GetPosition(), 1.0);
        }
}

// All but one of the second part's vertices are in the first one's places.
TEST(StitchMeshes, PartsThatNearlyFitEdgeToEdgeAreSewn) {
    // The left part has border vertices at y = 0, 1 and 2 on the line x = 1. The right one has
    // these as well, and one at y = 0.5 that is 0.0001 off the line and has no partner. Joining
    // equal vertices alone would leave the border open there.
    const GPolyhedron left = Shapes::Sheet(1, 2),
                      right =
                          Shapes::FromArrays({{1, 0, 0}, {2, 0, 0}, {2, 2, 0}, {1, 2, 0}, {1, 1, 0}, {1.0001, 0.5, 0}},
                                             {{0, 1, 5}, {5, 1, 4}, {4, 1, 2}, {4, 2, 3}});
    // The parts make up a square of side 2, with an outline of 8. An open slit along the seam
    // would add its length twice for every stretch it covers.
    for (const int bits : {0, 8})
        EXPECT_NEAR(BorderLength(Stitched(Shapes::Moved(left, {}), Shapes::Moved(right, {}), Options(bits, 0.01))), 8.0,
                    1e-3);
}

// Both parts get a border edge there that is only a few rounding errors long.
TEST(StitchMeshes, APyramidThatIsCutBesideItsTipClosesAgain) {
    const GPolyhedron pyramid = Shapes::FromArrays({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {5, 5, 10}},
                                                   {{0, 2, 1}, {0, 3, 2}, {0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}});
    // At a distance d from the tip, the cut through a side face is 2 * d long: 4e-6, 2e-9 and 2e-7
    // here. All are shorter than the width of about 1e-5 within which vertices at a border become
    // one for a body of this size. Both parts are cut at the same x, so they must still meet after
    // that.
    for (const double x : {5.0 - 2e-6, 5.0 - 1e-9, 5.0 + 1e-7})
        ExpectSolid(Stitched(Clipped(pyramid, x, -1.0), Clipped(pyramid, x, 1.0), Options(8, 0.02)));
}

// As a scanner sees a cube from one side: a grid across the direction of view, with some noise, but for what it sees at
// a glancing angle.
Mesh ScanOfCube(double side, int cells, const GVector3& towards, Random& random) {
    // The view points from the cube to the scanner. As up is Cross(view, right), Cross(right, up)
    // is the view again, which the order of the triangles' corners below relies on.
    const GVector3 view = towards.Normalized(), right = Cross(view, GVector3(0.3, 0.2, 1.0)).Normalized(),
                   up = Cross(view, right);
    // The grid is twice as wide as the cube. For a side of 10 and 24 cells the step is 0.83, and
    // the points run from -10 to 9.17 in both directions.
    const double step = 2.0 * side / cells;
    std::vector<GPointDouble> points;
    for (int i = 0; i < cells * cells; ++i) {
        const GPointDouble from =
            GPointDouble() + step * ((i % cells - cells / 2) * right + (i / cells - cells / 2) * up);
        // The stretch of the ray inside the cube, which is centred on the origin. It is narrowed
        // by the pair of faces across each axis in turn, and is empty if nearest passes farthest.
        // Starting from -side and side cuts nothing off, as no point of the cube is more than 0.87
        // * side from the centre.
        double nearest = -side, farthest = side;  // of the cube, along the view
        for (const int axis : {0, 1, 2}) {
            // The inner braces choose the form of minmax that returns values; with two plain
            // arguments it would return references to numbers that are gone by the next line. No
            // component of the view may be 0, since it is divided by.
            const auto [low, high] =
                std::minmax({(-side / 2 - from[axis]) / view[axis], (side / 2 - from[axis]) / view[axis]});
            nearest = std::max(nearest, low), farthest = std::min(farthest, high);
        }
        // The far end is taken because the view points towards the scanner, so that is where the
        // surface is seen. Rays that miss become NaN, which keeps the numbering of the grid
        // intact.
        const double height = nearest < farthest ? farthest + random.Gaussian(0.03 * step) : std::nan("");
        points.push_back(from + height * view);
    }
    std::vector<Shapes::Corners> triangles;
    const auto add = [&](unsigned a, unsigned b, unsigned c) {
        const GVector3 normal = Cross(points[b] - points[a], points[c] - points[a]);
        // Comparisons with NaN are false, so a triangle with a corner that missed the cube drops
        // out here without a check of its own. The factor is the cosine of 75 degrees: surface
        // that is tilted more than that isn't seen.
        if (Dot(normal, view) > 0.26 * normal.Length()) triangles.push_back({a, b, c});
    };
    for (unsigned row = 0; row + 1 < unsigned(cells); ++row) {
        for (unsigned column = 0; column + 1 < unsigned(cells); ++column) {
            // A cell with b to the right of a, and c above it. Both triangles run counterclockwise
            // as seen from the scanner, so they face outwards.
            const unsigned a = row * cells + column, b = a + 1, c = a + cells, d = c + 1;
            add(a, b, c), add(b, d, c);
        }
    }
    // Only after the triangles are chosen: had the missed points been at the origin before, they
    // would have formed triangles reaching into the cube. None of these points is used now, and
    // the next step takes them out.
    for (GPointDouble& p : points)
        if (!std::isfinite(p.x)) p = {};
    Mesh mesh = Shapes::FromArrays(points, triangles);
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
    return mesh;
}

// From six sides, one after the other. Every second scan has other cells.
Mesh CubeOfScans(int cells, int otherCells, unsigned seed) {
    constexpr double side = 10.0;
    Random random(seed);
    Mesh part = ScanOfCube(side, cells, {1.0, 0.2, 0.3}, random);
    bool isOther = false;
    // The first scan has the usual cells, and the flag makes the second, fourth and sixth use the
    // others. Each is stitched to all that came before, so faults in one seam carry on into the
    // next.
    for (const GVector3& towards : std::initializer_list<GVector3>{
             {-0.4, 1.0, 0.2}, {-1.0, -0.3, 0.25}, {0.3, -1.0, 0.1}, {0.1, 0.2, 1.0}, {0.2, 0.1, -1.0}}) {
        isOther = !isOther;
        const Mesh scan = ScanOfCube(side, isOther ? otherCells : cells, towards, random);
        // The tolerance is one step of the scans with the usual cells, as suits borders that are
        // ragged by about a cell.
        part = Stitched(part, scan, Options(8, 2.0 * side / cells));
    }
    return part;
}

// Beside its edges, their borders are ragged and run over each other.
TEST(StitchMeshes, ScansOfACubeJoin) {
    for (const unsigned seed : {7, 8, 12, 19}) {
        SCOPED_TRACE(seed);
        // Only one piece is asked for here, not a closed body.
        EXPECT_EQ(CubeOfScans(24, 24, seed).CountPieces(true), 1u);
    }
}

// New triangles beside its edges are longer than the tolerance, and cut the edges off by more than that.
TEST(StitchMeshes, ScansOfACubeJoinAtATightTolerance) {
    for (const unsigned seed : {2, 4, 5, 9}) {
        SCOPED_TRACE(seed);
        Random random(seed);
        // In a statement of its own, before the other scan is made from the same generator. As two
        // arguments of one call, the scans could be made in either order.
        const Mesh scan = ScanOfCube(10.0, 16, {1.0, 0.2, 0.3}, random);
        // The steps are 1.25 and 1.11, so the tolerance is less than a third of the points'
        // distance. The result isn't used, because the checks within Stitched are the test.
        Stitched(scan, ScanOfCube(10.0, 18, {0.4, 1.0, 0.2}, random), Options(8, 0.375));
    }
}

// Both end a little before the edges of the face, so the gap runs all round it.
TEST(StitchMeshes, AFaceAndTheRestOfABoxClose) {
    constexpr int cells = 24;
    constexpr double side = 20.0, cell = side / cells;
    const auto isTop = [](const GPointDouble& p) { return p.z > side - 1e-6; };
    const GPolyhedron box = Shapes::GriddedCube(cells, side);
    for (const unsigned seed : {1, 2, 3, 4}) {
        SCOPED_TRACE(seed);
        Random random(seed);
        // Keeps a coordinate away from both ends by up to 0.25, with new margins for each call.
        // Vertices farther inside stay where they are, as a cell is 0.83 wide.
        const auto before = [&](double x) {
            const double low = random.Number(0.0, 0.3 * cell), high = side - random.Number(0.0, 0.3 * cell);
            return std::clamp(x, low, high);
        };
        // The top shrinks in x and y, and the others only lower their upper rim. Along an edge
        // they end up at most 0.35 apart, and 0.43 at a corner, against a tolerance of 0.83.
        const Mesh top = Shapes::Mapped(Shapes::Without(box, std::not_fn(isTop)),
                                        [&](const GPointDouble&p) {
                                            return GPointDouble{before(p.x), before(p.y), p.z};
                                        }),
                   rest = Shapes::Mapped(Shapes::Without(box, isTop), [&](const GPointDouble&p) {
                       return GPointDouble(p.x, p.y, isTop(p) ? before(p.z) : p.z);
                   });
        ExpectSolid(Stitched(top, rest, Options(8, cell)));
    }
}

// Neither border comes near the other mesh, so nothing is cut.
TEST(StitchMeshes, LidsAndSidesOfABoxClose) {
    constexpr double side = 20.0, gap = 0.3;
    const auto isLid = [](const GPointDouble& p) { return p.z < 1e-6 || p.z > side - 1e-6; };
    const GPolyhedron box = Shapes::GriddedCube(20, side);
    // Once along the axes, once almost so, and once well away from them.
    for (const double turn : {0.0, 0.001, 0.7}) {
        for (const int bits : {0, 8}) {
            SCOPED_TRACE(std::to_string(turn) + " " + std::to_string(bits));
            Random random(1);
            const auto before = [&](double x) {
                const double low = random.Number(0.0, gap), high = side - random.Number(0.0, gap);
                return std::clamp(x, low, high);
            };
            // Turns about the y axis, after the margins were taken along the sides of the box.
            const auto turned = [&](const GPointDouble& p) {
                return GPointDouble(p.x * std::cos(turn) - p.z * std::sin(turn), p.y,
                                    p.x * std::sin(turn) + p.z * std::cos(turn));
            };
            const Mesh lids = Shapes::Mapped(Shapes::Without(box, std::not_fn(isLid)),
                                             [&](const GPointDouble&p) {
                                                 return turned({before(p.x), before(p.y), p.z});
                                             }),
                       sides = Shapes::Mapped(Shapes::Without(box, isLid), [&](const GPointDouble&p) {
                           return turned({p.x, p.y, before(p.z)});
                       });
            ExpectSolid(Stitched(lids.Clone(), sides.Clone(), Options(bits, 2.0 * gap)));
            // Lids and sides each recede by up to 0.3 along their own directions, so at a corner
            // they are at most 0.52 apart, within 0.6. Either may be the base.
            ExpectSolid(Stitched(sides, lids, Options(bits, 2.0 * gap)));
        }
    }
}

// Some of their edges are cut, others only lie side by side.
TEST(StitchMeshes, HalvesOfABoxThatHardlyOverlapClose) {
    constexpr double side = 5.0;
    for (int seed = 0; seed < 12; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        // Coordinates at the ends stay exactly where they are, so vertices on the faces and edges
        // of the box only slide along them and the box keeps its shape. Inner coordinates move by
        // up to 0.23.
        const auto along = [&](double x) { return x == 0.0 || x == side ? x : x + random.Number(-0.23, 0.23); };
        const auto shifted = [&](const GPointDouble& p) { return GPointDouble{along(p.x), along(p.y), along(p.z)}; };
        const GPolyhedron first = Shapes::Mapped(Shapes::GriddedCube(5, side), shifted),
                          second = Shapes::Mapped(Shapes::GriddedCube(6, side), shifted);
        // The two parts split at the same middle by the centres of their own triangles. With cells
        // of 1 and 0.83, and vertices shifted at random, they overlap in some places and leave
        // gaps in others.
        const auto isRight = [](const GPointDouble& p) { return p.x > side / 2.0; };
        ExpectSolid(
            Stitched(Shapes::Without(first, isRight), Shapes::Without(second, std::not_fn(isRight)), Options(8, 1.0)));
    }
}

// It has more than 50 edges.
TEST(StitchMeshes, ASlotThatBothScansHaveStays) {
    const auto scan = [](double from, double to, double cell) {
        const GPolyhedron sheet = Shapes::Patch(int((to - from) / cell), 19, [=](double u, double v) {
            // Rows 0 to 9 stay, and rows 10 to 19 move up by 1. That leaves a row 2 wide between y
            // = 9 and 11, where the triangles with centres between x = 5 and 45 are taken out.
            const double row = 19.0 * v, x = from + u * (to - from);
            return GPointDouble(x, row < 9.5 ? row : row + 1.0, 0.05 * std::sin(row));
        });
        return Shapes::Mapped(
            Shapes::Without(
                sheet, [](const GPointDouble& p) { return std::abs(p.x - 25.0) < 20.0 && p.y > 9.0 && p.y < 11.0; }),
            [](const GPointDouble& p) { return GPointDouble(p.x, p.y + 0.2 * std::sin(9.0 * p.x), p.z); });
    };
    // With 10 the scans cover 0 to 30 and 20 to 50, so each has one end of the slot. With 46 they
    // cover 0 to 48 and 2 to 50, and both have it whole.
    for (const double overlap : {10.0, 46.0}) {  // across the slot, and with all of it
        const Mesh both =
            Stitched(scan(0.0, 25.0 + overlap / 2.0, 1.0), scan(25.0 - overlap / 2.0, 50.0, 0.75), Options(8, 1.0));
        // The slot takes 40 * 2 = 80 from the sheet's 1000. The margin of 20 is a quarter of that,
        // so a slot that was filled would fail.
        EXPECT_NEAR(AreaFromAbove(both), 50.0 * 20.0 - 40.0 * 2.0, 20.0) << overlap;
    }
}

// Scraps of the fine scans must not stay beside the seam as pieces of their own.
TEST(StitchMeshes, CoarseAndFineScansCloseACube) {
    for (const unsigned seed : {0, 7, 9, 13}) {
        SCOPED_TRACE(seed);
        ExpectSolid(CubeOfScans(12, 30, seed));
    }
}

// Where two scans only meet at edges of the part, few places tell how they face.
TEST(StitchMeshes, CoarseScansThatFaceAlikeStaySo) {
    for (unsigned seed = 0; seed < 4; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        Mesh part = ScanOfCube(10.0, 24, {0.3, -1.0, 0.1}, random);
        Mesh other = ScanOfCube(10.0, 27, {-0.4, 1.0, 0.2}, random);
        // The exit code is left aside, as the scans share little more than edges. What matters is
        // that, free to turn either of them, the stitcher leaves them as they face.
        Stitch(part, other, Options(0, 20.0 / 24));
        // The cube is centred on the origin, so an outward normal points along its corner's
        // position. A few triangles crumpled by noise may differ, but a whole scan turned over has
        // far more than ten.
        const auto facesInwards = [](const Triangle* t) { return Dot(t->GetNormal(1), GVector3(t->Corner(0))) < 0.0; };
        EXPECT_LT(std::ranges::count_if(part.GetTriangles(), facesInwards), 10);
    }
}

// Noise has crumpled two faces of a scanned part there.
TEST(StitchMeshes, ATriangleThatIsTurnedOverBesideASharpEdgeIsTold) {
    const Mesh left = Shapes::FromArrays({{-50, -44.9, -14.3},
                                          {-50.2, -48.5, -15.9},
                                          {-50.2, -48.7, -13.2},
                                          {-50.1, -44.9, -11.5},
                                          {-50.1, -45.1, -8.8}},
                                         {{0, 1, 2}, {0, 2, 3}, {3, 2, 4}}),
               front = Shapes::FromArrays({{-46.7, -49.8, -10.8},
                                           {-48.4, -49.8, -12.5},
                                           {-46.9, -50.4, -14},
                                           {-49.9, -50.5, -13.8},
                                           {-49.8, -50.1, -10.5}},
                                          {{0, 1, 2}, {2, 1, 3}, {0, 4, 1}, {1, 4, 3}});
    for (const bool isFirst : {true, false}) {
        Mesh base = isFirst ? left.Clone() : front.Clone(), overlapping = isFirst ? front.Clone() : left.Clone();
        const ExitCode code = Stitch(base, overlapping, Options(8, 2.5));
        // Edges with their direction, as places. Neighbours that face alike run along their common
        // edge in opposite directions, so each entry occurs once. Places are used instead of
        // vertices, so that triangles that merely lie along each other are compared as well.
        std::set<std::array<double, 6>> edges;
        for (const Triangle* const t : base.GetTriangles())
            for (const int k : {0, 1, 2}) {
                const GPointDouble &a = t->Corner(k), &b = t->Corner((k + 1) % 3);
                edges.insert({a.x, a.y, a.z, b.x, b.y, b.z});
            }
        // Fewer entries than three for each triangle means that some edge is run along twice the
        // same way. Then, and only then, SurfaceTwisted is due.
        const bool isAnyTurned = edges.size() < 3 * base.GetTriangleCount();
        EXPECT_EQ(code, isAnyTurned ? ExitCode::SurfaceTwisted : ExitCode::Success) << isFirst;
    }
}

// Cuts a triangle into slivers that all meet in the vertex nearest to a place.
Mesh WithFan(const Mesh& mesh, const GPointDouble& place, unsigned count) {
    const auto distance = [&](const MeshVertex* v) { return (v->Position - place).SquareLength(); };
    const MeshVertex* const tip = std::ranges::min(mesh.Convert().Vertices, {}, distance);
    // Any triangle at the tip will do, but its edge opposite the tip must have a neighbour, as
    // that one is divided along with it.
    const Triangle& t = *tip->TriUsing;
    // The corner after the tip, so edge k is the one opposite it, and Neighbor[k] is the triangle
    // beyond.
    const int k = (t.FindVertexIndex(tip) + 1) % 3;
    const MeshVertex *const from = t.Vertex[k], *const to = t.Vertex[(k + 1) % 3];
    const Triangle& beyond = *t.Neighbor[k];
    // The triangle beyond runs along the edge the other way, from its "to" to its "from", so the
    // corner that follows "from" is its far one. That holds only if both face alike.
    const unsigned otherTip = beyond.Vertex[(beyond.FindVertexIndex(from) + 1) % 3]->TableIndex;

    Shapes::Arrays arrays = Shapes::ToArrays(mesh.Convert());
    unsigned last = from->TableIndex;
    for (unsigned i = 1; i <= count; ++i) {
        // The number that the next point will get, read before it is added. The last piece ends in
        // the vertex that is already there, so 130 pieces need 129 new points.
        const unsigned next = i < count ? unsigned(arrays.points.size()) : to->TableIndex;
        if (i < count) arrays.points.push_back(from->Position + double(i) / count * (to->Position - from->Position));
        arrays.triangles.push_back({tip->TableIndex, last, next});
        // The other side of the edge is divided at the same points, with the direction reversed,
        // so no crack arises.
        arrays.triangles.push_back({otherTip, next, last});
        last = next;
    }
    // Puts the last of the new triangles in the place of each of the two that were divided. So all
    // other triangles keep their numbers, and the second of the two is still where its index says.
    for (const Triangle* const cut : {&t, &beyond})
        arrays.triangles[cut->TableIndex] = arrays.triangles.back(), arrays.triangles.pop_back();
    return Shapes::FromArrays(arrays.points, arrays.triangles);
}

// Where many triangles meet in one vertex, there is no room for new ones. Elsewhere along the seam there is.
TEST(StitchMeshes, AFanLeavesOtherPlacesOfTheSeamAlone) {
    constexpr int cells = 24;
    for (const unsigned seed : {2, 3, 7, 8}) {
        SCOPED_TRACE(seed);
        Random random(seed);
        const auto scan = [&](const GVector3& towards) { return ScanOfCube(10.0, cells, towards, random); };
        Mesh part = scan({1.0, 0.2, 0.3});
        part = Stitched(part, scan({-0.4, 1.0, 0.2}), Options(8, 10.0 / cells));
        // The place is on the cube's edge between x = -5 and z = 5, where the next scan, from the
        // side of negative x, will have its seam.
        part = WithFan(part, {-4.95, 2.13, 4.82}, 130);
        Mesh other = scan({-1.0, -0.3, 0.25});
        // An open seam is allowed, as there may be no room beside the fan, but triangles that
        // cross aren't. The search below checks that independently of the exit code.
        EXPECT_NE(Stitch(part, other, Options(8, 10.0 / cells)), ExitCode::SurfaceTwisted);
        EXPECT_TRUE(Data::Surface::Details::FindCrossingPairs(part.Convert(), nullptr).empty());
    }
}

// The cut leaves slivers, one of which the border of the other part passes along.
TEST(StitchMeshes, ASolidThatIsCutBesideItsVerticesClosesAgain) {
    const Mesh part = Shapes::Mapped(Shapes::Sphere(1, 10.0), [](const GPointDouble& p) {
        return GPointDouble(p.x + 0.2 * p.y - 0.13 * p.z, p.y, 0.6 * p.z + 0.1 * p.x);
    });
    const auto between = [&](double from, double to) {
        using Segmentation::MeshSeparateWithBoundingBox;
        return MeshSeparateWithBoundingBox::Compute({part, GBBox({from, -100, -100}, {to, 100, 100})})
            .Output.InsideMesh;
    };
    for (const MeshVertex* const v : part.GetVertices()) {
        // Cuts just beside each vertex in turn, by less than a thousandth of the tolerance, which
        // leaves slivers at that vertex. Cuts near the two ends, where little of the body would be
        // left, are skipped.
        const double x = v->Position.x + 1.7e-5;
        if (std::abs(x) < 8.0) ExpectSolid(Stitched(between(x - 1.0, 100), between(-100, x), Options(8, 0.02)));
    }
}

// A pin beside the part is a closed piece of the base that the other half cuts.
TEST(StitchMeshes, SmallBodiesThatBothHalvesHaveStay) {
    // The pin reaches from x = 4.6 to 5.2, and stands 2 beside the cube. The first half, up to
    // 5.5, has it whole and closed; the second, from 4.73, has it cut open. It is small and
    // touched by the other mesh, as crumbs are, but its surface is in both, so it has to stay.
    const Mesh whole = Shapes::Together(Shapes::GriddedCube(2, 10.0), Shapes::GriddedCube(6, 0.6, {4.6, 12, 5}));
    const Mesh mesh =
        Stitched(Clipped(whole.Convert(), 5.5, -1.0), Clipped(whole.Convert(), 4.73, 1.0), Options(0, 0.01));
    EXPECT_TRUE(mesh.IsClosed());
    EXPECT_NEAR(mesh.ComputeVolume(), whole.ComputeVolume(), 1e-6);
}

// Both halves have the same holes, and their borders run into those that the cut made.
TEST(StitchMeshes, HolesAcrossTheSeamKeepTheirShape) {
    const Shapes::Arrays ball = Shapes::ToArrays(Shapes::Sphere(2));
    const auto top = unsigned(std::ranges::max_element(ball.points, {}, &GPointDouble::z) - ball.points.begin());
    for (const bool isTouched : {false, true}) {  // by a second hole, in a corner
        Shapes::Arrays holed = ball;
        int seen = 0;
        // Counts only triangles at the top vertex, since the right side isn't evaluated for
        // others. The first of them goes, and with isTouched the fourth, too. The counter is
        // captured by reference, because the algorithm may copy the predicate.
        std::erase_if(holed.triangles, [&](const auto& corners) {
            return std::ranges::find(corners, top) != corners.end() && (++seen == 1 || (isTouched && seen == 4));
        });
        const Mesh whole = Shapes::FromArrays(holed.points, holed.triangles);
        // The holes lie at the top, around x = 0, so these cuts run through them or pass close by.
        // The second part starts 0.15 lower, and within that band both have the same borders.
        for (const double x : {-0.13, -0.06, 0.03, 0.11, 0.17, 0.24}) {
            SCOPED_TRACE(std::to_string(isTouched) + " " + std::to_string(x));
            const Mesh mesh =
                Stitched(Clipped(whole.Convert(), x, -1.0), Clipped(whole.Convert(), x - 0.15, 1.0), Options(8, 0.002));
            EXPECT_NEAR(BorderLength(mesh), BorderLength(whole), 1e-6);
            EXPECT_NEAR(mesh.ComputeSurface(), whole.ComputeSurface(), 1e-6);
        }
    }
}

// Its normals say little, so what both halves have must be known by its places.
TEST(StitchMeshes, HalvesOfRoughGroundWithHolesJoinAsTheyWere) {
    for (const unsigned seed : {1, 13, 21, 30, 31, 38}) {
        SCOPED_TRACE(seed);
        Random random(seed);
        const auto upTo = [&](double most) { return std::uniform_real_distribution<double>(0.0, most)(random); };
        // Heights between 0 and 2 on cells of 1 make slopes in all directions. Of the 480
        // triangles, about 14 are then left out as holes.
        const Mesh whole = Shapes::Without(Shapes::Sheet(20, 12, [&](double, double) { return upTo(2.0); }),
                                           [&](const GPointDouble&) { return upTo(1.0) < 0.03; });
        const Mesh mesh =
            Stitched(Clipped(whole.Convert(), 11.3, -1.0), Clipped(whole.Convert(), 8.6, 1.0), Options(8, 0.02));
        EXPECT_NEAR(BorderLength(mesh), BorderLength(whole), 1e-6);
        EXPECT_NEAR(mesh.ComputeSurface(), whole.ComputeSurface(), 1e-6);
    }
}

// Around each notch of a rim, the border passes close to vertices of the other scan.
TEST(StitchMeshes, ScansOfHillsWithRaggedRimsNeitherFoldNorLoseATab) {
    const auto scan = [](double angle, double x) {
        // A rotation as one formula for both coordinates: turned(a, b) gives x, and turned(b, -a)
        // gives y. With the signs exchanged the same function turns back, which the rim below uses
        // to get a and b again.
        const auto turned = [=](double a, double b) { return a * std::cos(angle) - b * std::sin(angle); };
        const auto place = [=](double u, double v) {
            const double a = 30 * u - 15, b = 30 * v - 15, px = x + turned(a, b), py = turned(b, -a);
            // The height depends on the final place alone, so scans at any angle lie on the same
            // hills, and differ only by their triangles.
            return GPointDouble(px, py, std::sin(px / 6) * std::cos(py / 6));
        };
        return Shapes::Without(Shapes::Patch(30, 30, place), [=](const GPointDouble& p) {
            const double a = turned(p.x - x, -p.y), b = turned(p.y, p.x - x);
            // The rim waves between 13 and 15 from the middle, in the scan's own directions, which
            // leaves tabs and notches.
            return std::abs(a) > 14 - std::sin(3 * b) || std::abs(b) > 14 - std::sin(3 * a);
        });
    };
    for (const int i : {3, 7, 11, 18, 28, 37}) {
        SCOPED_TRACE(i);
        const Mesh former = scan(0, 0);
        Mesh mesh = former.Clone(), other = scan(0.1 + 0.02 * i, 16 + 0.1 * i);
        const ExitCode code = Stitch(mesh, other, {0.5});
        // Every place of the first scan must still have surface near it, so no tab may be lost.
        EXPECT_LT(DistanceFromTo(former, mesh), 0.5);
        // The ground is nowhere steep, so a normal that points down means a fold. As the normal
        // has twice the triangle's area for its length, a limit of -1 still allows a fold of half
        // a unit's area, seen from above, where the exit code has warned.
        for (const Triangle* const t : mesh.GetTriangles())
            EXPECT_GT(t->GetNormal(0).z, code == ExitCode::Success ? -1e-4 : -1.0);
    }
}

// Large walls at a border turn as sharply as small folds do.
TEST(StitchMeshes, WallsAtTheBorderStay) {
    for (const double lean : {-5.0, 0.0, 5.0}) {
        // A level square of 10 by 10 with a triangular wall 5 high on its side x = -5. It leans
        // outwards by 45 degrees, stands upright, or leans back over the square, where it looks
        // most like a folded border triangle.
        const Mesh whole = Shapes::FromArrays({{-5, -5, 0}, {5, -5, 0}, {5, 5, 0}, {-5, 5, 0}, {-5.0 + lean, 5, 5}},
                                              {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}});
        // Both have the strip from -0.5 to 0.5. The wall that leans inwards ends at x = 0, so the
        // second part gets only its tip.
        const Mesh mesh =
            Stitched(Clipped(whole.Convert(), 0.5, -1.0), Clipped(whole.Convert(), -0.5, 1.0), Options(8, 0.01));
        EXPECT_NEAR(mesh.ComputeSurface(), whole.ComputeSurface(), 1e-6) << lean;
    }
}

// As files have them: the triangles of the lid are coarser than those of the sides, and some face inwards.
TEST(StitchMeshes, HalvesOfABoxWithCracksCloseIt) {
    const auto isLid = [](const GPointDouble& p) { return p.z > 9.99; };
    // An edge of the lid is 2.5 long and has two edges of 1.25 along it, with a vertex in the
    // middle that the lid lacks.
    const Mesh loose = Shapes::Together(
        Shapes::Without(Shapes::GriddedCube(8, 10.0), isLid),
        Shapes::Without(Shapes::GriddedCube(4, 10.0), [&](const GPointDouble& p) { return !isLid(p); }));
    // Vertices in the same place become one, as in a file. Those within the lid's edges have no
    // partner, so the crack stays.
    const Mesh cracked = MeshRepair::Details::MergeDoubleVertices::Compute({&loose, 1e-12}).Output.Mesh;
    for (Triangle* const t : cracked.Convert().Triangles)
        if (isLid(t->Corner(0)) && isLid(t->Corner(1)) && isLid(t->Corner(2))) t->Invert(Triangle::InvertPart::Normal);
    // Makes sure that there really is a crack, without which the test would show nothing.
    ASSERT_FALSE(cracked.IsClosed());
    ExpectHalvesToCloseIt(cracked.Convert(), 2);
}

TEST(StitchMeshes, SmallMeshes) {
    const GPolyhedron upper =
        Shapes::Without(Shapes::Globe(3000), [](const GPointDouble& p) { return p.z + 0.2 * p.x > 0.3; });
    const GPolyhedron lower = Shapes::Without(Shapes::Sphere(4), [](const GPointDouble& p) { return p.z < -0.2; });
    ExpectSameWhenSmall(lower, [&](const Mesh& base, double unit) {
        // The second mesh and the tolerance shrink along with the first one, so all proportions
        // stay the same, and so must the result. A fixed length anywhere in the stitcher would
        // show here.
        const Mesh other = Shapes::Mapped(upper, [&](const GPointDouble& p) { return p * unit; });
        return CornersOf(Stitched(base, other, Options(3, 0.05 * unit)));
    });
}

TEST(StitchMeshes, PatchesAHoleAndLeavesACrackAlone) {
    const auto inHole = [](const GPointDouble& p) { return std::hypot(p.x, p.y) < 2.0; };
    // The patch covers the hole of radius 2 and lies on the base all round it. What lies on the
    // base goes and the rest closes the hole, so the full 12 * 12 comes back.
    ExpectDisc(Stitched(Shapes::Without(Square(12, 12, {}), inHole), Square(8, 11, {0, 0, 0.1}, 0.4), Options(0, 0.3)),
               144);

    const Mesh cracked = Stitched(Shapes::Together(Square(8, 8, {}), Square(8, 8, {8, 0, 0})),
                                  Square(4, 5, {4, 0, 0}, 0.4), Options(0, 0.3));
    // Two squares with 128 triangles each. The third mesh lies on them entirely and leaves nothing
    // behind, and the line where they abut gets no new triangles.
    EXPECT_EQ(cracked.GetTriangleCount(), 256u);
}

TEST(StitchMeshes, OrientsOrKeepsApartWhatFacesTheOtherWay) {
    Mesh turned = TurnedSquare();
    turned.FlipTriangleRotation(true, true);
    ExpectDisc(Stitched(FirstSquare(), turned.Clone(), Options(0, 0.3)), AreaOfBothSquares);
    // Kept as they face, the two don't count as overlapping, so nothing is cut: 400 + 196.
    EXPECT_NEAR(Stitched(FirstSquare(), turned, Options(8, 0.3)).ComputeSurface(), 596.0, 1e-9);

    Mesh coarse = Square(8, 1, {7, 0, 0.1});  // only its corners lie on the other one
    coarse.FlipTriangleRotation(true, true);
    // Built before the line below, which uses up the coarse square. Here only one of two pieces
    // faces the wrong way, so turning the whole mesh can't help; each piece has to be turned for
    // itself.
    const Mesh onlyOneTurned = Shapes::Together(coarse.Convert(), Square(8, 1, {-7, 0, 0.1}));
    ExpectDisc(Stitched(Square(8, 8, {}), coarse, Options(0, 0.3)), 120.0);
    // Three squares of 64, less two overlaps of 1 by 8.
    ExpectDisc(Stitched(Square(8, 8, {}), onlyOneTurned, Options(0, 0.3)), 176.0);

    Mesh back = Square(20, 20, {0, 0, -0.02});  // of a thin wall, with the same outline
    back.FlipTriangleRotation(true, true);
    // The back lies 0.02 behind the front, far within the tolerance, and its outline is the same.
    // As it faces the other way, the front must not be drawn towards it.
    EXPECT_LT(FarthestFrom(Stitched(FirstSquare(), back, Options(8, 0.3)), VerticesOf(FirstSquare())), 1e-9);
}

TEST(StitchMeshes, TheSeamStaysOpenWhereTheMeshesPart) {
    // The second square lies 0.1 higher, twice the tolerance, so all triangles of both are still
    // there, uncut.
    EXPECT_EQ(Stitched(FirstSquare(), TurnedSquare(), Options(0, 0.05)).GetTriangleCount(), 2u * (400 + 289));
    // The gap grows as 0.1 + 0.1 * y and passes the tolerance of 0.3 at y = 2. So the seam can
    // close on one side of that, and has to stay open beyond, where the overlap remains twice and
    // adds to the surface.
    const auto rising = [](const GPointDouble& p) { return p + GVector3(0, 0, 0.1 * std::max(p.y, 0.0)); };
    const Mesh partly = Stitched(FirstSquare(), Shapes::Mapped(TurnedSquare().Convert(), rising), Options(0, 0.3));
    EXPECT_EQ(partly.CountPieces(true), 1u);
    EXPECT_EQ(CountPinchedVertices(partly), 0u);
    EXPECT_GT(partly.ComputeSurface(), AreaOfBothSquares);
}

TEST(StitchMeshes, TheOutlineIsNoGapWhateverTheTolerance) {
    // The tolerance goes up to far more than the meshes' size, and to infinity. The outline of the
    // result must still not be taken for a gap and filled.
    for (const double tolerance : {0.3, 1e3, std::numeric_limits<double>::infinity()})
        ExpectDisc(Stitched(Square(8, 8, {}), Square(8, 8, {5, 0, 0.1}), Options(8, tolerance)), 104);
}

// There the two part, and neither has a gap.
TEST(StitchMeshes, TheFootOfASlopeOnTheBaseIsNoGap) {
    for (const double slope : {0.3, 0.8, 0.9, 1.0}) {
        // Starts 0.02 above the base and climbs at 17 to 57 degrees. Its foot is within the
        // tolerance of 0.2, but at 17 degrees it has left it after about 0.6 of its length of 4.
        // So the two should stay separate pieces.
        const GPolyhedron ramp = Shapes::Patch(13, 9, [&](double u, double v) {
            return GPointDouble(4 * u * std::cos(slope), 6 * v - 3, 4 * u * std::sin(slope) + 0.02);
        });
        EXPECT_EQ(Stitched(Square(10, 20, {}), Shapes::Moved(ramp, {}), Options(8, 0.2)).CountPieces(true), 2u);
    }
}

TEST(StitchMeshes, TheMeanSurfaceLiesHalfWay) {
    const auto heightInOverlap = [](int bits) {
        const Mesh mesh = Stitched(FirstSquare(), Square(20, 23, {5, 0, 0.1}), Options(bits, 0.3));
        // Measures downwards from a point 1 above the base, at x = 2, far from both borders. The
        // distance taken from 1 is the height of the surface there: 0 where the base stays, 0.05
        // half way to the other sheet at 0.1.
        return 1.0 - DistancesTo(mesh, {{2, 0, 1}})[0];
    };
    EXPECT_NEAR(heightInOverlap(3), 0.0, 1e-9);
    EXPECT_NEAR(heightInOverlap(4), 0.05, 1e-3);
    EXPECT_NEAR(heightInOverlap(7), 0.05, 1e-3);
}

// The normals at the corners of large triangles would bend faces far beyond that.
TEST(StitchMeshes, TheMeanSurfaceIsWithinTheTolerance) {
    constexpr double Tolerance = 0.02;
    const GPolyhedron ball = Shapes::Sphere(1, 5.0);
    // Both halves come from the same coarse ball, so in the overlap there is nothing to even out.
    // Any move away from its flat faces comes from the method itself.
    const Mesh halves = Stitched(Clipped(ball, 0.6, -1.0), Clipped(ball, 0.4, 1.0), Options(12, Tolerance));
    EXPECT_LT(FarthestFrom(ball, VerticesOf(halves)), Tolerance);
}

TEST(StitchMeshes, ReshapingLeavesFewerThinTriangles) {
    const auto countThin = [](int bits) {
        const Mesh mesh = Stitched(FirstSquare(), TurnedSquare(), Options(bits, 0.3));
        return std::ranges::count_if(mesh.Convert().Triangles,
                                     [](const Triangle* t) { return t->GetRadiusAspectRatio() > 6.0; });
    };
    // Compared with each other rather than with fixed numbers: flips alone must beat the plain
    // cut, and flips with smoothing must beat flips alone.
    EXPECT_LT(countThin(2), countThin(0));
    EXPECT_LT(countThin(3), countThin(2));
}

TEST(StitchMeshes, OnlySmallTouchedCrumbsAndFoldsAreRemoved) {
    const auto solidsLeft = [](double side, const GPointDouble& at) {
        const GPolyhedron base = Shapes::Together(FirstSquare().Convert(), Shapes::Cube(side, at));
        // Takes off 1 for the joined sheets, so that what is left is the number of small cubes.
        return Stitched(GPolyhedron(base), TurnedSquare(), Options(0, 0.3)).CountPieces(true) - 1;
    };
    // This cube reaches from z = -0.1 to 0.4, and the second sheet at 0.1 goes right through it.
    // The one in the next line floats at 3, touched by nothing, and has to stay.
    EXPECT_EQ(solidsLeft(0.5, {15, 0, -0.1}), 0u);
    EXPECT_EQ(solidsLeft(0.5, {15, 0, 3}), 1u);

    Shapes::Arrays folded = Shapes::ToArrays(Shapes::Sheet(4, 4));
    folded.points.push_back({0.5, 0.4, 0.1});
    // Hangs on the border edge between the first two vertices, but its tip lies inwards, 0.1 above
    // the sheet. So the triangle is folded back over its neighbour. Of the 32 + 1 + 2 triangles at
    // the start, 34 remain.
    folded.triangles.push_back({1, 0, unsigned(folded.points.size() - 1)});
    EXPECT_EQ(Stitched(Shapes::FromArrays(folded.points, folded.triangles), Square(1, 1, {50, 0, 0}), Options(8, 0.3))
                  .GetTriangleCount(),
              34u);
}

TEST(StitchMeshes, LeavesTheOverlapBehindAndOctreesAsTheyWere) {
    Mesh base = FirstSquare(), overlapping = TurnedSquare();
    base.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    ASSERT_EQ(Stitch(base, overlapping, Options(7, 0.3)), ExitCode::Success);
    ExpectSound(base);
    EXPECT_TRUE(base.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
    EXPECT_FALSE(overlapping.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
    EXPECT_EQ(base.CountSelectedTriangles(), base.GetTriangleCount());
    const double overlap = 596.0 - AreaOfBothSquares;
    // The second mesh keeps whole triangles, also those that the border only crosses, so it has
    // more than the overlap of 68.7. The border runs 14.65 through cells 0.82 wide, and what
    // sticks out beyond it is less than 14.
    EXPECT_GT(overlapping.ComputeSurface(), overlap);
    EXPECT_LT(overlapping.ComputeSurface(), overlap + 14.0);
}

TEST(StitchMeshes, IsTheSameOnAnyNumberOfThreads) {
    // Enough triangles, 5000 and 3698, for the work to be shared out. The corners are compared
    // exactly, without any margin for rounding.
    const auto [one, eight] = OnOneAndEightThreads([] {
        return CornersOf(Stitched(Square(20, 50, {}), Square(14, 43, {12, 0, 0.1}, Turn), Options(7, 0.3)));
    });
    EXPECT_EQ(one, eight);
}

TEST(StitchMeshes, RefusesAndStops) {
    Mesh sheet = FirstSquare(), other = TurnedSquare(), empty, alsoEmpty;
    // NaN belongs here as well, as it is neither above 0 nor below.
    for (const double tolerance : {0.0, -1.0, std::nan("")})
        EXPECT_EQ(Stitch(sheet, other, {tolerance}), ExitCode::BadToleranceDistance);
    EXPECT_EQ(Stitch(empty, alsoEmpty, {1.0}), ExitCode::BothMeshesEmpty);
    EXPECT_EQ(Stitch(sheet, sheet, {1.0}), ExitCode::StitchingFailed);
    EXPECT_EQ(Stitch(sheet, empty, {1.0}), ExitCode::OneMeshEmpty);
    // Has to be the last of these calls, because it exchanges the handles: the sheet's 2 * 20 * 20
    // triangles are in "empty" afterwards, and "sheet" has none.
    EXPECT_EQ(Stitch(empty, sheet, {1.0}), ExitCode::OneMeshEmpty);
    EXPECT_TRUE(sheet.IsEmpty());
    EXPECT_EQ(empty.GetTriangleCount(), 800u);

    // The stops fall into different stretches of the work, and after each the meshes may be half
    // stitched but must be sound.
    for (const double stopAt : {0.05, 0.35, 0.55, 0.75}) {
        Mesh base = FirstSquare(), overlapping = TurnedSquare();
        // The callback refers to the gauge that is still being constructed. That works because it
        // only uses it once progress is reported.
        Thermometer gauge({}, [&](double fraction, const General::KylString&) {
            if (fraction >= stopAt) gauge.RequestStop();
        });
        StitchMeshes::Input input = Options(7, 0.3);
        input.ProgressBar = &gauge;
        EXPECT_EQ(Stitch(base, overlapping, input), ExitCode::StitchingFailed);
        ExpectSound(base);
        ExpectSound(overlapping);
    }
}

TEST(StitchMeshes, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        for (const int bits : {8, 7}) {
            for (const double shift : {0.0, 0.13}) {
                // Without a shift, both meshes lie exactly on each other. The other shift is well
                // beyond the tolerance of 0.02 of the size.
                Mesh base = mesh.Clone(), overlapping = mesh.Clone();
                overlapping.Translate(GVector3(1.0, 0.6, 0.05) * (shift * c.size));
                const ExitCode code = Stitch(base, overlapping, Options(bits, 0.02 * c.size));
                // SurfaceLost and SurfaceTwisted count as stitched, since they come with a
                // finished result, and such input may well have faults of its own.
                const bool isStitched = code == ExitCode::Success || code >= ExitCode::SurfaceLost;
                if (!c.Succeeds(isStitched, {"empty"})) continue;
                // The base may have taken in the doubled edges of both copies, so it is allowed
                // twice as many as the other mesh.
                ExpectSound(base, 2 * c.doubledEdges);
                ExpectSound(overlapping, c.doubledEdges);
                EXPECT_GE(base.ComputeSurface(), 0.95 * mesh.ComputeSurface());
            }
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Fusion
